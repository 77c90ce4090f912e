/*
 * Checks PixelTransform on tiny transforms whose results can be worked out by hand. Most tests
 * build a table that passes its inputs through unchanged, wrap it with WithSteps and send one row
 * through the Translate helper, so that a difference in the output comes from layout, byte order,
 * curves or ink limits. Tests in place or with several rows build the PixelTransform themselves.
 * The last test tells apart what the constructor refuses and what only Translate does. Expected
 * words of swapped formats assume a little-endian machine.
 */
#include "halftone/icc/pixel_transform.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "halftone/icc/error.h"

namespace qxhr::icc {
namespace {

using testing::ElementsAre;
using Words = std::vector<uint16_t>;
using Bytes = std::vector<uint8_t>;

// Two nodes an axis; output k is input k of the same colour, or 0 where there is none.
TransformStep TableStep(Space in, Space out) {
  const int inputs = SpaceChannels(in);
  TransformStep step;
  step.table.in_space = in;
  step.table.out_space = out;
  step.table.grid.assign(inputs, 2);
  step.table.outputs = SpaceChannels(out);
  for (int node = 0; node < 1 << inputs; ++node) {
    for (int k = 0; k < step.table.outputs; ++k) {
      // The first input is the highest bit of the node number, so the last input varies fastest.
      // For RGB, node 4 is binary 100 and holds 0xFFFF in output 0 alone. Interpolating between
      // such nodes gives back the input.
      step.table.values.push_back(k < inputs && node >> (inputs - 1 - k) & 1 ? 0xFFFF : 0);
    }
  }
  return step;
}

Transform WithSteps(Space in, Space out, std::vector<TransformStep> steps) {
  Transform transform{};
  transform.in_space = in;
  transform.out_space = out;
  transform.quality = 2;
  transform.steps = std::move(steps);
  return transform;
}

enum Format {
  kRgb8 = 0,
  kRgb16 = 4,
  kRgb16Swapped = 3,
  kArgb8 = 2,
  kArgb16 = 8,
  kRgba8 = 18,
  kRgba16 = 25,
  kCmyk8 = 9,
  kCmyk16Swapped = 10,
  kCmyk16 = 11,
  kLab8 = 12,
  kLab16 = 14,
  kXyz16 = 30,
  kSixInks8 = 40
};

// Translates a single row, so the strides of 1 are only ever multiplied by zero. The output starts
// out as 77 throughout, which shows the samples that nobody wrote.
template <class Out, class In>
std::vector<Out> Translate(const Transform& transform, Format from, int in_samples, Format to,
                           int out_samples, const std::vector<In>& in, int32_t flags = 0) {
  const auto pixels = static_cast<int32_t>(in.size()) / in_samples;
  std::vector<Out> out(pixels * out_samples, 77);
  PixelTransform(transform, {pixels, 1, 1, 1, from, in_samples, to, out_samples}, flags)
      .Translate(1, in.data(), out.data());
  return out;
}

TEST(PixelTransform, KeepsAlphaAndSamplesBesideThePixel) {
  const Transform rgb = WithSteps(kRgb, kRgb, {TableStep(kRgb, kRgb)});
  // Widening multiplies by 257, for alpha as for colours: 1, 2, 3 and 255 become 257, 514, 771 and
  // 65535. Alpha moves from last to first, and the fifth sample lies beside the pixel.
  EXPECT_THAT((Translate<uint16_t>(rgb, kRgba8, 4, kArgb16, 5, Bytes{1, 2, 3, 255})),
              ElementsAre(65535, 257, 514, 771, 77));
  // Without alpha in the input, the output's alpha is written as 0 and not left at 77.
  EXPECT_THAT((Translate<uint8_t>(rgb, kRgb8, 3, kRgba8, 4, Bytes{1, 2, 3})), ElementsAre(1, 2, 3, 0));

  // In place the alpha sample is read before a colour takes its place.
  Bytes pixel = {1, 2, 3, 9};
  PixelTransform(rgb, {1, 1, 4, 4, kRgba8, 4, kArgb8, 4}, 0).Translate(1, pixel.data(), pixel.data());
  EXPECT_THAT(pixel, ElementsAre(9, 1, 2, 3));
}

TEST(PixelTransform, SwapsBytesOfThePixelsAlone) {
  const Transform rgb = WithSteps(kRgb, kRgb, {TableStep(kRgb, kRgb)});
  const Words in = {0x0100, 0x0200, 0xFFFF, 0x1234};
  // 0x0100 in big-endian order reads as 1. The fourth input word is no part of the colour and goes
  // nowhere.
  EXPECT_THAT((Translate<uint16_t>(rgb, kRgb16Swapped, 4, kRgb16, 3, in)), ElementsAre(1, 2, 0xFFFF));
  // The other way, the three colours are swapped on writing while the fourth word keeps its 77.
  EXPECT_THAT((Translate<uint16_t>(rgb, kRgb16, 4, kRgb16Swapped, 4, in)),
              ElementsAre(0x0001, 0x0002, 0xFFFF, 77));
  // The swap works on a copy of the row, never on the caller's input.
  EXPECT_EQ(in[0], 0x0100);
}

TEST(PixelTransform, LimitsInk) {
  struct Case {
    std::array<int32_t, 5> limits;
    Bytes in, out;
  };
  // In turn: full limits change nothing; a total of 200 halves four full inks to 127; single
  // limits of 50 and 0 cut the first ink to 127 and the last to 0; negative limits count as none.
  // In the third case the inks add up to 279, far below a total of 400 percent, so 7 and 8 stay as
  // they are. The fifth sample must survive throughout.
  for (const Case& c : {Case{{100, 100, 100, 100, 400}, {255, 255, 255, 255, 9}, {255, 255, 255, 255, 77}},
                        {{100, 100, 100, 100, 200}, {255, 255, 255, 255, 9}, {127, 127, 127, 127, 77}},
                        {{50, 100, 100, 0, 400}, {255, 7, 8, 9, 9}, {127, 7, 8, 0, 77}},
                        {{-1, 100, 100, 100, -1}, {255, 255, 255, 255, 9}, {255, 255, 255, 255, 77}}}) {
    Transform cmyk = WithSteps(kCmyk, kCmyk, {TableStep(kCmyk, kCmyk)});
    cmyk.options.flags = CMM_OPTION_INK_LIMIT;
    std::ranges::copy(c.limits, cmyk.options.inkLimits);
    EXPECT_EQ((Translate<uint8_t>(cmyk, kCmyk8, 5, kCmyk8, 5, c.in)), c.out);
    // The same limits behind an exact step of four curves: limiting follows the row function, so
    // it must not depend on the method.
    cmyk.steps = {TransformStep{
        .kind = StepKind::kExact, .table = {}, .ink_max = {}, .stages = {{kCmyk, kCmyk, 2, Curves(4)}}}};
    EXPECT_EQ((Translate<uint8_t>(cmyk, kCmyk8, 5, kCmyk8, 5, c.in)), c.out) << "exact";
  }
}

TEST(PixelTransform, RowsGoThroughAllSteps) {
  // The colour between the steps has more samples than the caller's pixels.
  const Transform transform = WithSteps(kRgb, kRgb, {TableStep(kRgb, kCmyk), TableStep(kCmyk, kRgb)});
  // Two pixels take eight words between the steps but six at either end, so a buffer sized by the
  // caller's pixels would be too short. Only the first step may swap bytes; a second swap would
  // spoil the values.
  EXPECT_THAT((Translate<uint16_t>(transform, kRgb16Swapped, 3, kRgb16, 3,
                                   Words{0x0100, 0x0200, 0x0300, 0x0400, 0x0500, 0x0600})),
              ElementsAre(1, 2, 3, 4, 5, 6));
}

TEST(PixelTransform, RowsInPlaceGrowBackwards) {
  const Transform transform = WithSteps(kRgb, kCmyk, {TableStep(kRgb, kCmyk)});
  Bytes rows = {1, 2, 3, 4, 5, 6, 0, 0};  // two rows of one pixel
  // Row 1 is read from bytes 3 to 5 and written to 4 to 7. Were row 0 translated first, its fourth
  // ink would land on byte 3 and destroy the 4 stored there.
  PixelTransform(transform, {1, 2, 3, 4, kRgb8, 3, kCmyk8, 4}, 0).Translate(2, rows.data(), rows.data());
  EXPECT_THAT(rows, ElementsAre(1, 2, 3, 0, 4, 5, 6, 0));
}

TEST(PixelTransform, AppliesCurveSetsOnRequest) {
  Transform transform = WithSteps(kRgb, kRgb, {TableStep(kRgb, kRgb)});
  // Falls in a straight line from 0xFFFF to 0, so it turns v into 0xFFFF - v, or 255 - v for
  // bytes.
  const Curve falling{.kind = Curve::kTable, .mode = 1, .table = {0xFFFF, 0}, .function = {}};
  CMM_CURVE_SET curves{Curves(3, falling)};
  transform.inputCurves = &curves;
  const Words in = {0, 100, 0xFFFF};
  // Having curves in the transform isn't enough; without the pixel flag they are left out.
  EXPECT_EQ((Translate<uint16_t>(transform, kRgb16, 3, kRgb16, 3, in)), in);
  EXPECT_THAT((Translate<uint16_t>(transform, kRgb16, 3, kRgb16, 3, in, CMM_PIXEL_INPUT_CURVES)),
              ElementsAre(0xFFFF, 0xFFFF - 100, 0));
  EXPECT_THAT((Translate<uint8_t>(transform, kRgb8, 3, kRgb8, 3, Bytes{0, 200, 255}, CMM_PIXEL_INPUT_CURVES)),
              ElementsAre(255, 55, 0));
}

TEST(PixelTransform, FindsInksForLab) {
  Transform printer = WithSteps(kCmyk, kLab, {TableStep(kCmyk, kLab)});  // its Lab is its first three inks
  // The search only comes near the exact inks, hence the tolerance of 64. Output pixels have five
  // samples, and the fifth must keep its 77.
  const auto expect_inks = [&](Format from, const auto& lab, const Words& inks, int32_t curves = 0) {
    const Words found = Translate<uint16_t>(printer, from, 3, kCmyk16, 5, lab, CMM_PIXEL_BACKWARDS | curves);
    for (size_t i = 0; i < inks.size(); ++i) EXPECT_NEAR(found[i], inks[i], 64) << i;
  };
  const Words words = {0, 20000, 0xFFFF, 300, 5000, 60000};
  const Bytes bytes = {0, 100, 255};
  expect_inks(kLab16, words, {0, 20000, 0xFFFF, 0, 77, 300, 5000, 60000, 0, 77});
  // With the default encoding a byte widens by 257, so 100 is looked for as 25700.
  expect_inks(kLab8, bytes, {0, 100 * 257, 0xFFFF, 0});
  // In encoding 2 a byte widens by 256 instead: 100 stands for 25600 and 255 for 0xFF00.
  printer.lab_encoding = 2;
  expect_inks(kLab8, bytes, {0, 100 * 256, 0xFF00, 0});

  const Curve falling{.kind = Curve::kTable, .mode = 1, .table = {0xFFFF, 0}, .function = {}};
  CMM_CURVE_SET curves{Curves(4, falling)};
  printer.inputCurves = &curves;
  expect_inks(kLab16, words, {0, 20000, 0xFFFF, 0});
  // With the curves on, the search must find inks that give the wanted Lab after falling: 20000
  // takes 0xFFFF - 20000. The fourth ink has no effect on this Lab and stays 0.
  expect_inks(kLab16, words, {0xFFFF, 0xFFFF - 20000, 0, 0}, CMM_PIXEL_INPUT_CURVES);
}

TEST(PixelTransform, MatrixStepsReachTheConnectionSpace) {
  // Half of each colour, in a profile of its own and between two.
  const Matrix3 half = {{{0.5, 0, 0}, {0, 0.5, 0}, {0, 0, 0.5}}};
  const CmmStage curves{kRgb, kRgb, 2, Curves(3)}, to_xyz{kRgb, kXyz, 2, Matrix{.rows = half, .offsets = {}}},
      from_xyz{kXyz, kRgb, 2, Matrix{.rows = half, .offsets = {}}};
  const auto step = [](std::vector<CmmStage> stages) {
    return TransformStep{.kind = StepKind::kMatrix, .table = {}, .ink_max = {}, .stages = std::move(stages)};
  };
  const Words white(3, 0xFFFF);
  // Half of 0xFFFF rounds to 32768, which is 1.0 in the 16-bit XYZ encoding of ICC. X and Z come
  // out at the D50 white, 0.9642 * 32768 = 31595 and 0.8249 * 32768 = 27031 after rounding.
  EXPECT_THAT(
      (Translate<uint16_t>(WithSteps(kRgb, kXyz, {step({curves, to_xyz})}), kRgb16, 3, kXyz16, 3, white)),
      ElementsAre(31595, 32768, 27031));
  EXPECT_THAT((Translate<uint16_t>(WithSteps(kXyz, kRgb, {step({from_xyz, curves})}), kXyz16, 3, kRgb16, 3,
                                   Words{31595, 32768, 27031})),
              ElementsAre(0xFFFF, 0xFFFF, 65529));  // the white is approached in five passes
  Transform lab = WithSteps(kRgb, kLab, {step({curves, to_xyz})});
  lab.options.flags = CMM_OPTION_TO_PCS | CMM_OPTION_LAB;
  // The same white as Lab has full lightness and both colour axes at their middle.
  EXPECT_THAT((Translate<uint16_t>(lab, kRgb16, 3, kLab16, 3, white)), ElementsAre(0xFFFF, 32768, 32768));
}

TEST(PixelTransform, RefusesWhatItCannotTranslate) {
  // `created` and `translated` are the codes expected from the constructor and from Translate, 0
  // for success. `samples` holds for both sides of the format.
  struct Case {
    const char* name;
    Transform transform{};
    Format from, to;
    int32_t flags, created, translated, samples = 4;
  };
  constexpr auto kSixColours = static_cast<Space>(10);
  Transform crooked = WithSteps(kRgb, kRgb, {TableStep(kRgb, kRgb)});
  // The second axis ends one short of 0xFFFF, which is enough to be refused.
  crooked.steps[0].table.positions = {{0, 0xFFFF}, {0, 0xFFFE}, {0, 0xFFFF}};
  Transform flat = WithSteps(kRgb, kRgb, {TableStep(kRgb, kRgb)});
  // A single node leaves no second one to interpolate towards.
  flat.steps[0].table.grid[2] = 1;
  for (const Case& c : {
           Case{"positions end early", crooked, kRgb8, kRgb8, 0, CMM_ERR_PARAM, 0},
           Case{"one node on the last axis", flat, kRgb8, kRgb8, 0, CMM_ERR_PARAM, 0},
           Case{"another space", WithSteps(kRgb, kRgb, {TableStep(kRgb, kRgb)}), kRgb8, kCmyk8, 0,
                CMM_ERR_FORMAT, 0},
           Case{"no row for six inks", WithSteps(kSixColours, kRgb, {TableStep(kSixColours, kRgb)}),
                kSixInks8, kRgb8, 0, 0, CMM_ERR_PARAM, 6},
           Case{"backwards into three samples", WithSteps(kCmyk, kLab, {TableStep(kCmyk, kLab)}), kLab16,
                kCmyk16, CMM_PIXEL_BACKWARDS, CMM_ERR_GEOMETRY, 0, 3},
           Case{"backwards from RGB", WithSteps(kCmyk, kLab, {TableStep(kCmyk, kLab)}), kRgb16, kCmyk16,
                CMM_PIXEL_BACKWARDS, CMM_ERR_FORMAT, 0},
       }) {
    SCOPED_TRACE(c.name);
    const CMM_BUFFER_FORMAT format{1, 1, 8, 8, c.from, c.samples, c.to, c.samples};
    // Two nested tries keep the phases apart: a throw from Translate must not pass for a failed
    // construction, and after a failed construction `translated` stays 0.
    int32_t created = 0, translated = 0;
    try {
      PixelTransform pixels(c.transform, format, c.flags);
      try {
        // Six words hold one pixel of the widest format used here, the six inks.
        Words in(6), out(6);
        pixels.Translate(1, in.data(), out.data());
      } catch (const CmmError& e) {
        translated = e.code();
      }
    } catch (const CmmError& e) {
      created = e.code();
    }
    EXPECT_EQ(created, c.created);
    EXPECT_EQ(translated, c.translated);
  }
}

}  // namespace
}  // namespace qxhr::icc
