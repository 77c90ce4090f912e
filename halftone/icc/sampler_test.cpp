/*
 * Runs the sampler on small stage lists whose results can be worked out by hand, and node
 * placement on plain response curves. Curved keeps the colour space and at most bends its
 * channels, Cube makes a table with two nodes an axis. Several tests index the flat values by the
 * rule that the last input moves fastest.
 */
#include "halftone/icc/sampler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "halftone/icc/error.h"

namespace qxhr::icc {
namespace {

using testing::Each;
using testing::ElementsAre;

// Without a table colours pass unchanged; with one, the table's last entry is the channel's end
// (mode 1 is kLutOutput).
CmmStage Curved(Space space, std::vector<int32_t> table = {}) {
  const Curve curve{
      .kind = table.empty() ? Curve::kIdentity : Curve::kTable, .mode = 1, .table = table, .function = {}};
  return {space, space, 4, Curves(SpaceChannels(space), curve)};
}

// Two nodes an axis, RGB to RGB.
Clut Cube(std::vector<int32_t> values, SampleType type = SampleType::kSigned32, int value_bits = 16) {
  return {
      .grid = {2, 2, 2}, .outputs = 3, .values = std::move(values), .type = type, .value_bits = value_bits};
}

TEST(Sampler, KeepsWhatTheTypeHolds) {
  // The first node holds a value below zero, one in range and one above 0xFFFF. The signed type
  // keeps -1232 where the unsigned ones stop at 0, and 8 bits keep the high byte: 0x1234 becomes
  // 0x12.
  Clut source = Cube(std::vector<int32_t>(24));
  source.values[0] = -77 << 4;
  source.values[1] = 0x1234;
  source.values[2] = 0x10400;
  const std::vector<CmmStage> stages = {{kRgb, kRgb, 4, source}};
  struct Case {
    SampleType type;
    int bits;
    std::array<int32_t, 3> first;
  };
  for (const Case& c : {Case{SampleType::kSigned32, 16, {-1232, 0x1234, 0xFFFF}},
                        {SampleType::kUnsigned16, 16, {0, 0x1234, 0xFFFF}},
                        {SampleType::kUnsigned8, 8, {0, 0x12, 0xFF}}}) {
    const SampledTable table =
        SampleStages({.grid = {2, 3, 4}, .positions = {}, .type = c.type, .value_bits = c.bits}, stages);
    EXPECT_EQ(table.values.size(), 72u);
    EXPECT_TRUE(std::equal(c.first.begin(), c.first.end(), table.values.begin())) << c.bits << " bits";
  }
}

TEST(Sampler, TakesNodesWhereTheyLieAndTheLastInputFastest) {
  const std::vector<CmmStage> stages = {Curved(kRgb)};
  const SampledTable table =
      SampleStages({.grid = {2, 2, 3}, .positions = {{0, 0xFFFF}, {0, 0xFFFF}, {0, 0x300, 0xFFFF}}}, stages);
  // Four nodes of three values: blue runs through 0, 0x300 and 0xFFFF first, then green steps up
  // while blue starts again.
  EXPECT_EQ(std::vector(table.values.begin(), table.values.begin() + 12),
            (std::vector<int32_t>{0, 0, 0, 0, 0, 0x300, 0, 0, 0xFFFF, 0, 0xFFFF, 0}));
}

TEST(Sampler, GamutCheckMeasuresWhatTheLastProfileChanges) {
  // Each stage halves a channel: L* at 0xFFFF is 0x8000 after the first and 0x4000 after the
  // second. With no first-plan stages the end is compared with the input, with one it is compared
  // with 0x8000.
  const std::vector<int32_t> half = {0, 0x4000, 0x8000};
  const std::vector<CmmStage> stages = {Curved(kLab, half), Curved(kLab, half)};
  for (const auto& [first_plan, distance] : {std::pair(size_t{0}, 0xFFFF - 0x4000), {1, 0x4000}}) {
    GridRequest request{.grid = {2, 2, 2}, .positions = {}};
    request.first_plan_stages = first_plan;
    const SampledTable table = SampleStages(request, stages, {.in = kLab, .gamut_check = true});
    EXPECT_EQ(table.outputs, 1);
    EXPECT_EQ(table.out_space, kGrey);
    ASSERT_EQ(table.values.size(), 8u);
    EXPECT_EQ(table.values[0], 0);
    EXPECT_NEAR(table.values[4], distance, 3);  // L* alone
  }
}

TEST(Sampler, VertexRampsGoAlongBlack) {
  GridRequest request{.grid = {2, 2, 2, 2}, .positions = {}};
  request.vertex_ramps = true;
  const auto ramps = SampleStages(request, std::vector{Curved(kCmyk)}).vertex_ramps;
  // One step of 16 is 4096. Input 0 is the highest bit of the set number, so set 4 lifts it alone
  // and set 3 lifts inputs 1 and 2.
  EXPECT_THAT(ramps[0][1], ElementsAre(0, 0, 0, 4096));
  EXPECT_THAT(ramps[4][16], ElementsAre(4096, 0, 0, 65535));
  EXPECT_THAT(ramps[3][0], ElementsAre(0, 4096, 4096, 0));
}

TEST(Sampler, NeutralisesTheCornersBesideTheGreyAxis) {
  const std::vector<int32_t> values = {0,   0, 0, 0,   0, 255, 0,   255, 0, 0,   255, 255,
                                       250, 0, 0, 255, 0, 255, 255, 255, 0, 255, 255, 255};
  // Red lacks 5 where one input is up: all channels come to a sum of 253.
  const std::vector<int32_t> balanced = {0,   0, 0, 1,   0, 253, 1,   253, 0, 0,   255, 255,
                                         251, 0, 0, 255, 0, 255, 255, 255, 0, 255, 255, 255};
  Clut bytes = Cube(values, SampleType::kUnsigned8, 8);
  NeutraliseGreyAxis(bytes);
  EXPECT_EQ(bytes.values, balanced);

  std::vector<int32_t> wide_values = values, wide_balanced = balanced;
  for (int32_t& value : wide_values) value = value == 255 ? 0xFFFF : (value << 8) + 3;  // below one of 8 bits
  for (int32_t& value : wide_balanced) value = value == 255 ? 0xFFFF : value << 8;
  Clut wide = Cube(wide_values);
  NeutraliseGreyAxis(wide);
  EXPECT_EQ(wide.values, wide_balanced);

  Clut tinted = Cube(values, SampleType::kUnsigned8, 8);
  // Black now has a blue of 1, so that corner isn't neutral and the table must come back
  // untouched.
  tinted.values[2] = 1;
  const Clut before = tinted;
  NeutraliseGreyAxis(tinted);
  EXPECT_EQ(tinted.values, before.values);
}

TEST(Sampler, FindsTheFirstOfTheMostInkedNodes) {
  // Both nodes add up to 200, 90 + 10 + 0 + 100 and 100 + 100 + 0 + 0, so the tie shows that the
  // first is kept.
  const Clut table{.grid = {2}, .outputs = 4, .values = {90, 10, 0, 100, 100, 100, 0, 0}};
  const InkMax max = FindInkMax(std::vector<CmmStage>{{kLab, kCmyk, 2, table}, Curved(kCmyk)});
  EXPECT_THAT(max.inks, ElementsAre(90, 10, 0, 100));
  EXPECT_EQ(max.total, 200);
  EXPECT_THROW(FindInkMax(std::vector{Curved(kCmyk)}), CmmError);
}

TEST(NodePlacement, FollowsTheResponse) {
  std::vector<int32_t> even(256), step(256, 0xFFFF);
  for (int i = 0; i < 256; ++i) even[i] = 257 * i;
  std::fill_n(step.begin(), 128, 0);
  EXPECT_THAT(PlaceNodesByCurve(9, even), ElementsAre(0, 32, 64, 96, 128, 159, 191, 223, 255));
  EXPECT_THAT(PlaceNodesByCurve(2, step), ElementsAre(0, 255));
  // Three nodes fall together at the step; one of them moves to the widest gap.
  EXPECT_THAT(PlaceNodesByCurve(5, step), ElementsAre(0, 64, 127, 128, 255));
}

TEST(NodePlacement, IsEvenWhereOneChannelDips) {
  // The curve hardly rises over its first third, so the second node moves past the even 0x4000. In
  // dip the entries fall from 100 to 50, and one such channel puts all three inputs back on even
  // spacing.
  const Curve rise{.kind = Curve::kTable, .mode = 1, .table = {0, 100, 0x8000, 0xFFFF}, .function = {}};
  Curve dip = rise;
  dip.table[2] = 50;
  GridRequest request{.grid = {5, 5, 5}, .positions = {}};
  PlaceGridByResponse(request, std::vector<CmmStage>{{kRgb, kRgb, 2, Curves{rise, rise, rise}}});
  EXPECT_GT(request.positions[0][1], 0x5000);
  PlaceGridByResponse(request, std::vector<CmmStage>{{kRgb, kRgb, 2, Curves{rise, dip, rise}}});
  EXPECT_THAT(request.positions, Each(ElementsAre(0, 0x4000, 0x8000, 0xC000, 0xFFFF)));
}

}  // namespace
}  // namespace qxhr::icc
