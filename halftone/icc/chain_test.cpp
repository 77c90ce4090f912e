/*
 * Feeds single colours through short stage lists and compares the first three channels with
 * expected fixed-point values. RunChain builds a fresh Chain for each colour, so no case depends
 * on another. The tests go from the conversions between stages to curves, tables, matrices and
 * black-point scaling, and call EvaluateFunction and MultiplyMatrices directly where a chain would
 * add nothing.
 */
#include "halftone/icc/chain.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

namespace qxhr::icc {
namespace {

using testing::ElementsAre;

constexpr int32_t kOne = 1 << 28;

// The mode decides whether the entries are spread up to the last one or over one interval more;
// with 2 they are spread over one more.
Curve Table(std::vector<int32_t> table, uint8_t mode = 1) {
  return {.kind = Curve::kTable, .mode = mode, .table = std::move(table), .function = {}};
}
// Default curves hand the colour on as it is, so between two such stages only the conversion
// shows.
CmmStage Unchanged(Space space, int version) { return {space, space, version, Curves(3)}; }

std::array<int32_t, 3> RunChain(const std::vector<CmmStage>& stages, Colour colour,
                                const ChainUse& use = {}) {
  Chain(stages, use).Run(colour);
  return {colour[0], colour[1], colour[2]};
}

TEST(Chain, ConvertsWhatStagesPassOn) {
  // White on the 28-bit scale: 0xFFFF in version 4, 0xFF00 in version 2, each with 12 bits below.
  constexpr int32_t kFull = 0xFFFF << 12, kOldFull = 0xFF00 << 12;
  // D50 times 0xFFFF << 11, as XYZ has 27 bits: 0.9642 * 134215680 rounds to 129410759.
  constexpr int32_t kX = 129410759, kY = 0xFFFF << 11, kZ = 110715857;  // white
  // Neutral is 128 / 255 of white. For version 2 that comes to exactly 0x8000: 134742016 * 256 /
  // 257 = 0x8000 << 12.
  constexpr int32_t kNoChroma = 134742016, kOldNoChroma = 0x8000 << 12;
  const CmmStage xyz = Unchanged(kXyz, 4), lab = Unchanged(kLab, 4), old_lab = Unchanged(kLab, 2);
  const CmmStage grey_to_lab{kGrey, kLab, 4, Curves(1)}, grey_to_old_lab{kGrey, kLab, 2, Curves(1)};
  const CmmStage grey_to_xyz{kGrey, kXyz, 4, Curves(1)}, lab_to_grey{kLab, kGrey, 4, Curves(1)};
  struct Case {
    const char* name;
    std::vector<CmmStage> stages;
    Colour in;
    std::array<int32_t, 3> out;
    ChainUse use = {};
  };
  for (const Case& c : {
           Case{"XYZ to Lab", {xyz, lab}, {kX, kY, kZ}, {kFull, kNoChroma, kNoChroma}},
           Case{"XYZ to Lab of version 2",
                {xyz, old_lab},
                {kX, kY, kZ},
                {kOldFull, kOldNoChroma, kOldNoChroma}},
           Case{"Lab to XYZ", {lab, xyz}, {kFull, kNoChroma, kNoChroma}, {kX, kY, kZ}},
           Case{"Lab of both versions", {old_lab, lab}, {0xFF00 << 12, 257 * 256, 0}, {kFull, 257 * 257, 0}},
           Case{"the other way", {lab, old_lab}, {kFull, 257 * 257, 0}, {0xFF00 << 12, 257 * 256, 0}},
           Case{"Lab for the caller", {xyz}, {kFull, kNoChroma, kNoChroma}, {kX, kY, kZ}, {.in = kLab}},
           Case{"grey to Lab", {grey_to_lab}, {1000}, {1000, 0x8080808, 0x8080808}},
           Case{"grey to Lab of version 2", {grey_to_old_lab}, {1000}, {1000, 0x8000800, 0x8000800}},
           Case{"grey to XYZ", {grey_to_xyz}, {1 << 20}, {505518, 1 << 19, 432490}},
           Case{"Lab to grey and back",
                {lab_to_grey, grey_to_lab},
                {kOne / 2},
                {kOne / 2, 0x8080808, 0x8080808}},
       }) {
    SCOPED_TRACE(c.name);
    const auto out = RunChain(c.stages, c.in, c.use);
    // The arithmetic goes through doubles and is truncated at the end, so one unit either way is
    // accepted.
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(out[i], c.out[i], 1);
  }
}

TEST(Chain, ReadsCurvesOfEveryLength) {
  std::vector<int32_t> steps(256);
  // A straight line in 16 bits: entry 255 is 257 * 255 = 65535. Read in the two modes, half of the
  // range lands on entry 128 or about halfway between 127 and 128.
  for (int i = 0; i < 256; ++i) steps[i] = 257 * i;
  struct Case {
    const char* name;
    Curve curve;
    int32_t in, out;
    bool gamut_check = false;
  };
  for (const Case& c : {
           Case{"identity", {}, 12345, 12345},
           Case{"two entries", Table({0, 65535}), kOne / 2, 134217728},
           Case{"two falling entries", Table({65535, 0}), 0, 268431360},
           Case{"end of two falling entries", Table({65535, 0}), kOne, 0},
           Case{"one entry", Table({300}), kOne / 3, 300 << 12},
           Case{"middle", Table({0, 1000, 65535}), kOne / 2, 1000 << 12},
           Case{"end", Table({0, 1000, 65535}), kOne, 65535 << 12},
           Case{"spread over one entry more", Table(steps, 2), kOne / 2, 128 * 257 << 12},
           Case{"spread over the entries", Table(steps), kOne / 2, (127 * 257 + 128) << 12},
           Case{"below 0", Table({0, 1000, 65535}), -kOne / 2, -(1000 << 12)},
           Case{"below 0 in a gamut check", Table({0, 1000, 65535}), -kOne / 2, 1000 << 12, true},
           Case{"far below 0",
                {},
                std::numeric_limits<int32_t>::min() + 1,
                std::numeric_limits<int32_t>::min() + 1},
       }) {
    SCOPED_TRACE(c.name);
    const std::vector<CmmStage> stages = {{kRgb, kRgb, 4, Curves(3, c.curve)}};
    // The tolerance of 1 << 12 is one step on the 16-bit scale of the entries.
    EXPECT_NEAR(RunChain(stages, {c.in}, {.gamut_check = c.gamut_check})[0], c.out, 1 << 12);
  }
}

TEST(Chain, LeavesTableCurvesToTheRows) {
  const Curves tables(3, Table({65535, 0})), mixed = {Table({65535, 0}), {}, {}};
  const CmmStage first{kRgb, kRgb, 4, tables}, last{kRgb, kRgb, 4, mixed};
  // The falling curve of the first stage is skipped, so the last stage still sees full and turns
  // it into 0. Had the first one run, the result would be full.
  EXPECT_EQ(RunChain({first, last}, {kOne}, {.pass_first_curves = true})[0], 0);
  // Here the first stage runs and gives 0. The last one has two curves that are no tables, so it
  // runs despite the request and turns 0 into 65535 << 12.
  EXPECT_EQ(RunChain({first, last}, {kOne}, {.pass_last_curves = true})[0], 268431360);  // not all are tables
}

TEST(Chain, EvaluatesFunctionsBothWays) {
  const CurveFunction srgb{
      .type = 3, .g = 2.4, .a = 1 / 1.055, .b = 0.055 / 1.055, .c = 1 / 12.92, .d = 0.04045};
  // The straight part gives 0.5 * 0.05 + 0.05 = 0.075, the curved one (0.9 * 0.5 + 0.05)^2 + 0.1 =
  // 0.35.
  const CurveFunction offset{.type = 4, .g = 2, .a = 0.9, .b = 0.05, .c = 0.5, .d = 0.1, .e = 0.1, .f = 0.05};
  // The knee is at -b / a = 0.2. Below it the curve is flat at 0.125; at 0.6 it is 0.5^2 + 0.125 =
  // 0.375.
  const CurveFunction from_zero{.type = 2, .g = 2, .a = 1.25, .b = -0.25, .c = 0.125};
  struct Case {
    const char* name;
    CurveFunction function;
    double in, out;
  };
  for (const Case& c : {
           Case{"gamma", {.type = 0, .g = 2}, 0.5, 0.25},
           Case{"clipped line", {.type = 1, .g = 1, .a = 2, .b = -0.5}, 0.5, 0.5},
           Case{"line without slope", {.type = 2, .g = 1, .a = 0, .b = 0.25, .c = 0.25}, 0.1, 0.5},
           Case{"below the knee", from_zero, 0.1, 0.125},
           Case{"above the knee", from_zero, 0.6, 0.375},
           Case{"straight part", srgb, 0.04, 0.0030960},
           Case{"curved part", srgb, 0.5, 0.2140411},
           Case{"straight part with offset", offset, 0.05, 0.075},
           Case{"curved part with offset", offset, 0.5, 0.35},
           Case{"too bright", {.type = 4, .g = 1, .a = 1, .b = 0.5, .e = 0.5}, 0.9, 1},
       }) {
    SCOPED_TRACE(c.name);
    constexpr double kFull = 0xFFFF;
    const auto in = static_cast<int32_t>(c.in * kFull + 0.5), out = static_cast<int32_t>(c.out * kFull + 0.5);
    EXPECT_NEAR(EvaluateFunction(c.function, in, 16, 16), out, 1);
    // Where several inputs share an output, the way back cannot return the one that was sent.
    if (c.out == 1 || c.function.a == 0 || c.in == 0.1) continue;  // many colours end there
    CurveFunction back = c.function;
    back.inverse = true;
    // Rounding the output by one step is magnified on the way back, by 12.92 in the straight part
    // of sRGB, hence 13.
    EXPECT_NEAR(EvaluateFunction(back, out, 16, 16), in, 13);
  }
  EXPECT_EQ(
      EvaluateFunction({.type = 3, .g = 1, .a = 1, .b = 0.5, .c = 0, .d = 0.5, .inverse = true}, 100, 16, 16),
      0)
      << "a straight part without slope has no inverse";
}

// Four inks have a way of their own to Lab, which needs equal grids; other tables are multilinear.
TEST(Chain, ReadsTablesOfFourInks) {
  // Three yellow nodes make the grid uneven, and kCmyk as output is no connection space. Only two
  // nodes together with Lab take the special way for four inks, and the same results are expected
  // from the others.
  for (const int32_t yellows : {2, 3}) {
    for (const Space out : {kLab, kCmyk}) {
      Clut clut{.grid = {2, 2, yellows, 2}, .outputs = 3, .values = {}};
      for (int node = 0; node < 8 * yellows; ++node) {
        // Cyan is the slowest index and black the fastest. Yellow has no part in the values, so
        // its number of nodes must not change the result.
        const int c = node / (4 * yellows), m = node / (2 * yellows) % 2, k = node % 2;
        clut.values.insert(clut.values.end(), {c * 40000, m * 40000, k * 40000});
      }
      // Half of cyan gives 20000 and full black 40000. The slightly negative magenta has to count
      // as 0 and not be carried on below the first node.
      const auto result = RunChain({{kCmyk, out, 4, clut}}, {kOne / 2, -5, kOne / 3, kOne});
      SCOPED_TRACE(testing::Message() << yellows << " nodes, space " << out);
      EXPECT_NEAR(result[0], 20000 << 12, 4 << 12);
      EXPECT_EQ(result[1], 0);
      EXPECT_NEAR(result[2], 40000 << 12, 4 << 12);
    }
  }
}

TEST(Chain, MatricesKeepWhite) {
  const Matrix rgb_to_xyz{.rows = {{{0.436, 0.385, 0.143}, {0.222, 0.717, 0.061}, {0.014, 0.097, 0.714}}}};
  const Matrix xyz_to_rgb{.rows = Inverse(rgb_to_xyz.rows, Determinant(rgb_to_xyz.rows))};
  const CmmStage to_xyz{kRgb, kXyz, 4, rgb_to_xyz}, to_rgb{kXyz, kRgb, 4, xyz_to_rgb};
  const auto white = RunChain({to_xyz}, {kOne, kOne, kOne});
  // XYZ has one bit less, so D50 is compared at half of kOne.
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(white[i], kD50[i] * kOne / 2, 2);
  for (const int32_t rgb : RunChain({to_xyz, to_rgb}, {kOne, kOne, kOne})) EXPECT_NEAR(rgb, kOne, 16);

  // A matrix and its inverse give nearly the identity. The row sums may be off by two steps of
  // 2^-14, the precision in which the product is kept.
  const Matrix3 product = MultiplyMatrices(rgb_to_xyz.rows, xyz_to_rgb.rows);
  for (int i = 0; i < 3; ++i) {
    EXPECT_NEAR(product[i][0] + product[i][1] + product[i][2], 1, 2.0 / 0x4000);
    EXPECT_NEAR(product[i][i], 1, 0.01);
  }
}

TEST(Chain, MovesBlackAndLeavesWhite) {
  const BlackPointScale raise{.source = {},
                              .destination = {.l = 0, .y = 6554}};  // to a tenth of white's light
  const CmmStage stage{kXyz, kXyz, 4, raise};
  constexpr int32_t kWhite = 0xFFFF << 11;
  // 6554 of 65535 is 0.1, so the scale is 0.9 and black rises to a tenth of white, while white in
  // the next check stays put.
  EXPECT_NEAR(RunChain({stage}, {})[1], kWhite / 10, 2000);
  EXPECT_NEAR(RunChain({stage}, {0, kWhite, 0})[1], kWhite, 1);
  // The stage works on Lab by way of XYZ, and a Y of 0.1 is L* 116 * 0.4642 - 16 = 37.84.
  EXPECT_NEAR(RunChain({Unchanged(kLab, 4), {kLab, kLab, 4, raise}}, {0, 0x8080808, 0x8080808})[0],
              37.84 / 100 * kOne, kOne / 1000);
}

}  // namespace
}  // namespace qxhr::icc
