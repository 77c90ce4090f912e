/*
 * Pins down table reads with tables whose answers are known: Identity gives back its inputs,
 * constant tables show what the rounding of weights does, and ramps of two nodes show the change
 * of widths. Multilinear and Tetrahedral must agree to the bit on the same cases, while
 * Interpolate and ResampleCurve have tests of their own.
 */
#include "halftone/icc/interpolation.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

namespace qxhr::icc {
namespace {

using testing::ElementsAre;

constexpr int32_t kOne = 1 << 28;

// Every node's outputs are its inputs.
Clut Identity(int inputs, int nodes) {
  Clut clut{.grid = std::vector<int32_t>(inputs, nodes), .outputs = inputs, .values = {}};
  const auto count = static_cast<int>(std::pow(nodes, inputs));
  for (int node = 0; node < count; ++node) {
    for (int k = 0; k < inputs; ++k) {
      // The last input varies fastest, as in Clut. The division below cuts, so the middle one of 3
      // nodes is 32767.
      const int index = node / static_cast<int>(std::pow(nodes, inputs - 1 - k)) % nodes;
      clut.values.push_back(65535 * index / (nodes - 1));
    }
  }
  return clut;
}

TEST(Interpolation, ReturnsNodesExactlyAndWhatLiesBetween) {
  constexpr int32_t kWhite = 65535 << 12;
  struct Case {
    const char* name;
    std::vector<int32_t> in, out;
  };
  // An eighth of the range is a quarter of the first of two cells: 32767 / 4 = 8191.75, hence
  // 8192, while three eighths give 24575.25. The hair below the end is 65534.5 in 16 bits and
  // rounds up to 65535.
  for (const Case& c : {
           Case{"nodes", {0, kOne / 2, kOne}, {0, 32767 << 12, kWhite}},
           Case{"a hair below the end counts as the end", {kOne - 6144, 0, 0}, {kWhite, 0, 0}},
           Case{"outside the range", {-5, kOne + 99999, 0}, {0, kWhite, 0}},
           Case{"a quarter of a cell", {kOne / 8, kOne * 3 / 8, 0}, {8192 << 12, 24575 << 12, 0}},
       }) {
    SCOPED_TRACE(c.name);
    const Clut clut = Identity(3, 3);
    ClutReader reader(clut);
    std::vector<int32_t> out(3);
    reader.Multilinear({28, 28, c.in.data(), out.data()});
    EXPECT_EQ(out, c.out);
    reader.Tetrahedral({28, 28, c.in.data(), out.data()});
    EXPECT_EQ(out, c.out);
  }
}

TEST(Interpolation, TakesAndGivesAnyWidth) {
  const Clut ramp{.grid = {2}, .outputs = 1, .values = {0, 65535}};
  const Clut bytes{
      .grid = {2}, .outputs = 1, .values = {0, 255}, .type = SampleType::kUnsigned8, .value_bits = 8};
  struct Case {
    const Clut& clut;
    int in_bits, out_bits;
    int32_t in, out;
  };
  // A byte of 128 becomes 128 * 257 = 32896, and mixing with 15-bit weights gives 32895. Byte
  // tables are widened by a shift, so their 255 comes out as 0xFF00 and not 0xFFFF.
  for (const Case& c : {Case{ramp, 8, 16, 128, 32895},
                        {ramp, 16, 15, 65535, 32768},
                        {ramp, 15, 16, 16384, 32768},
                        {ramp, 16, 8, 0x8100, 129},
                        {bytes, 8, 16, 255, 0xFF00}}) {
    int32_t out = -1;
    ClutReader(c.clut).Multilinear({c.in_bits, c.out_bits, &c.in, &out});
    EXPECT_EQ(out, c.out) << c.in_bits << " to " << c.out_bits << " bits";
  }
}

TEST(Interpolation, WhiteStaysWhiteBetweenNodes) {
  Clut white = Identity(3, 2);
  white.values.assign(white.values.size(), 65535);
  // Fractions of 3, 2 and 1: the four rounded weights sum to 0x8001, and white passes 65535.
  const std::array<int32_t, 3> in = {3 << 12, 2 << 12, 1 << 12};
  std::array<int32_t, 3> out;
  ClutReader(white).Tetrahedral({28, 16, in.data(), out.data()});
  EXPECT_THAT(out, ElementsAre(65537, 65537, 65537));

  // Four inputs cut every product of weights instead.
  Clut inks = Identity(4, 3);
  inks.values.assign(inks.values.size(), 65535);
  std::array<int32_t, 4> colour = {12345, 23456, 34567, 45678};
  ClutReader(inks).FourInputs(colour.data(), colour.data());
  // Cutting can only lose, so white may come out 2 to 26 too low but not too high.
  for (int32_t value : colour) EXPECT_NEAR(value, 65535 - 14, 12);
  // Inputs outside 0 to 0x10000 are clamped, and a full input must give its end node exactly.
  colour = {-1, 0x10000, 0x20000, 0};
  ClutReader(Identity(4, 3)).FourInputs(colour.data(), colour.data());
  EXPECT_THAT(colour, ElementsAre(0, 65535, 65535, 0));
}

TEST(Interpolation, DoublesStayInsideTheTable) {
  const Clut clut = Identity(3, 3);
  // A quarter lies halfway to the middle node, which is 32767 / 65535 and so a little under one
  // half; hence the tolerance.
  EXPECT_THAT(Interpolate(clut, std::array{1.0, 0.25, 0.0}),
              ElementsAre(1, testing::DoubleNear(0.25, 1e-5), 0));
  EXPECT_THAT(Interpolate(clut, std::array{7.0, -3.0, std::nan("")}), ElementsAre(1, 0, 0));
}

TEST(Interpolation, ResamplesCurves) {
  const std::vector<int32_t> curve = {0, 100, 400};
  EXPECT_EQ(ResampleCurve(curve, 5, 1, false), 50);
  EXPECT_EQ(ResampleCurve(curve, 5, 4, false), 400);
  EXPECT_EQ(ResampleCurve(curve, 5, 2, true), 250);  // over three cells, the last of them flat
  EXPECT_EQ(ResampleCurve({}, 5, 1, false), 0);
}

}  // namespace
}  // namespace qxhr::icc
