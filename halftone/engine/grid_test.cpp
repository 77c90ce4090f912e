/*
 * Checks the grid arithmetic against independent, plainer calculations. Straight curves make an
 * 8-bit level and its amount proportional, so expected inks can be worked out without a real
 * gradation. Random tables from a fixed seed are regridded, and InkAt takes the packed nodes apart
 * with its own shifts. Four-input results must equal PlainMix4 exactly, truncations included, so a
 * change of rounding in the mixer has to be made there as well.
 */
#include "halftone/engine/grid.h"

#include <gtest/gtest.h>

#include <random>

#include "common/byte_reader.h"

namespace qxhr {
namespace {

// Level i has the amount 256 * i, and the inverse holds 32 * i because it counts in 1/32 of a
// level. The extra last entry repeats the end, so that the curve stays level there.
InkCurves Straight() {
  InkCurves curves;
  for (int i = 0; i < 256; ++i) curves.gradation[i] = 256 * i, curves.inverse[i] = 32 * i;
  curves.inverse[256] = curves.inverse[255];
  return curves;
}

// Divides before scaling, so 16-bit positions are whole multiples of 256 and fall on entries of
// the axis map. Five nodes give 0, 63, 127, 191, 255; fewer than two would divide by zero.
std::vector<int32_t> EvenPositions(int nodes, int32_t step) {
  std::vector<int32_t> positions;
  for (int i = 0; i < nodes; ++i) positions.push_back(i * 255 / (nodes - 1) * step);
  return positions;
}

// The fixed seed gives the same table in each run, and the modulus keeps values from 0 to the
// width's top, 65280 rather than 65535 for 16 bits.
template <class Sample>
LutWorkTable<Sample> RandomTable(int dimensions, int nodes, std::vector<int32_t> codes) {
  LutWorkTable<Sample> table;
  table.positions = EvenPositions(nodes, Width<Sample>::kStep);
  table.dimensions = dimensions;
  table.ink_codes = std::move(codes);
  table.nodes.resize(static_cast<size_t>(std::pow(nodes, dimensions)) * table.inks());
  std::mt19937 random(1);
  for (Sample& value : table.nodes) value = static_cast<Sample>(random() % (Width<Sample>::kTop + 1));
  return table;
}

// Spells out the packed layout instead of calling Width::Unpack, so a mistake in the packing can't
// cancel itself out. Ink 5 of an 8-bit node, for example, is in its second word at bits 16 to 23.
template <class Sample>
int32_t InkAt(const std::vector<uint32_t>& nodes, size_t node, size_t inks, size_t ink) {
  const size_t words = Width<Sample>::WordsPerNode(inks);
  if (sizeof(Sample) == 2)
    return static_cast<int32_t>(nodes[node * words + ink / 2] >> (ink % 2 * 16) & 0xFFFF);
  constexpr int shift[] = {0, 16, 8, 24};
  return static_cast<int32_t>(nodes[node * words + ink / 4] >> shift[ink % 4] & 0xFF);
}

TEST(Grid, AxisMapsReachBothEndsAndPassRepeatedPositions) {
  // 17 even nodes of 16 bits lie 4080 apart, between two entries of the map.
  const AxisMap even = BuildAxisCoordTable<uint16_t>(EvenPositions(16, 256));
  // Nodes are 17 entries apart, so entry 254 is 16/17 of the way from node 14, at 238, to the
  // last: 61681 of 65536.
  EXPECT_EQ(even[0], 0);
  EXPECT_EQ(even[17], 1 << 16);
  EXPECT_EQ(even[254], (14 << 16) + 61681);
  EXPECT_EQ(even[255], 15 << 16);
  std::vector<int32_t> uneven(17);
  for (int i = 0; i < 17; ++i) uneven[i] = i * 4080;
  const AxisMap between = BuildAxisCoordTable<uint16_t>(uneven);
  EXPECT_EQ(between[255], 16 << 16);
  // A place that would pass the next node stops there until the next map entry. That costs less
  // than one entry, 256 / 4080 or about 0.063 of a cell, hence the tolerance.
  for (uint32_t value = 0; value <= 65280; ++value) {
    const GridPlace place = LocateOnAxis<uint16_t>(between, value, 17);
    ASSERT_LE(place.fraction, 0x10000u);
    ASSERT_NEAR(place.node + place.fraction / 65536.0, value / 4080.0, 0.07) << value;
  }

  // Where positions repeat, the source map takes the last of the equal nodes and the fine map the
  // first: input 0 is at node 1 in one and node 0 in the other.
  const std::vector<int32_t> repeated = {0, 0, 128, 255, 255};
  const AxisMap source = BuildAxisCoordTable<uint8_t>(repeated);
  EXPECT_EQ(source[0], 1 << 7);
  EXPECT_EQ(source[64], (1 << 7) + 64);
  const AxisMap fine = BuildAxisCoordTableFine<uint8_t>(repeated);
  EXPECT_EQ(fine[0], 0);
  EXPECT_EQ(fine[64], (1 << 8) + 128);
  EXPECT_EQ(fine[255], 3 << 8);
  EXPECT_EQ(BuildAxisCoordTableFine<uint8_t>(InitGridAxisTable(3, 64, 1))[255], 63 << 8);
}

// One point of a four-input table, straight from the definition: a tetrahedron of the first three inputs in
// the two planes of the fourth, and deeper inks for inputs beyond the end.
template <class Sample>
int64_t PlainMix4(const LutWorkTable<Sample>& table, const std::array<int64_t, 4>& in, size_t ink) {
  // Inputs may lie beyond the top; they are clamped for the lookup, and their excess is gathered
  // in squares.
  constexpr int bits = Width<Sample>::kBits;
  constexpr int64_t full = 1 << bits, top = Width<Sample>::kTop;
  const int64_t n = static_cast<int64_t>(table.positions.size());
  const AxisMap map = BuildAxisCoordTable<Sample>(table.positions);
  std::array<int64_t, 4> node, fraction;
  uint64_t squares = 0;
  for (int c = 0; c < 4; ++c) {
    if (in[c] > top) squares += static_cast<uint64_t>((in[c] - top) * (in[c] - top));
    const GridPlace place = LocateOnAxis<Sample>(map, static_cast<uint32_t>(std::min(in[c], top)), n);
    node[c] = place.node, fraction[c] = place.fraction;
  }
  std::array<int, 3> axis = {0, 1, 2};
  // The walk from the cell's near corner to its far one takes the axis with the largest fraction
  // first. Ties don't matter, as the corner between two equal fractions gets no weight.
  std::stable_sort(axis.begin(), axis.end(), [&](int a, int b) { return fraction[a] > fraction[b]; });
  std::array<int64_t, 2> sums{};
  for (int plane = 0; plane < 2; ++plane) {
    std::array<int64_t, 4> corner = {node[0], node[1], node[2], node[3] + plane};
    for (int step = 0; step < 4; ++step) {
      // Weights are the drops between sorted fractions: 100, 40 and 10 of 128 give 28, 60, 30 and
      // 10, which add up to 128.
      const int64_t near = step == 0 ? full : fraction[axis[step - 1]],
                    far = step == 3 ? 0 : fraction[axis[step]];
      const int64_t value =
          table.nodes[(((corner[0] * n + corner[1]) * n + corner[2]) * n + corner[3]) * table.inks() + ink];
      // With 8 bits, full products are kept until the end; with 16, each one loses its low bits
      // before the sum, as in Width::Share. Shifting the sum instead could differ by a few units.
      sums[plane] += sizeof(Sample) == 1 ? value * 256 * (near - far) : value * (near - far) >> 16;
      if (step < 3) ++corner[axis[step]];
    }
  }
  // For 8 bits, the shift by 14 removes both 7-bit fractions, the one by 3 leaves 1/32 levels, and
  // the rest rounds: an amount of 2700 becomes 337, then 353 >> 5 = 11.
  int64_t mixed;
  if (sizeof(Sample) == 1)
    mixed = ((((sums[1] * fraction[3] + sums[0] * (full - fraction[3])) >> 14) >> 3) + 16) >> 5;
  else
    mixed = (sums[0] * (full - fraction[3]) >> 16) + (sums[1] * fraction[3] >> 16);
  const auto excess = static_cast<int64_t>(std::sqrt(static_cast<double>(squares)));
  return table.ink_codes[ink] <= 3 ? std::min(top, mixed * (top + excess) / top) : mixed;
}

template <class Sample>
void ExpectPlainMix(int32_t duty_factor) {
  // Code 7 is an ink that must not be deepened, and five inks leave the last word of a node partly
  // empty in both widths.
  LutWorkTable<Sample> table = RandomTable<Sample>(4, 5, {1, 2, 3, 0, 7});
  table.duty_factor = duty_factor;
  const std::vector<int32_t> positions = EvenPositions(8, Width<Sample>::kStep);
  // The temporary curves live until the end of this statement, which is enough because the
  // returned nodes don't refer to them.
  const auto nodes =
      RegridLut(table, nullptr, Straight(), BuildAxisCoordTable<Sample>(table.positions), positions);
  std::array<int64_t, 4> in;
  for (size_t node = 0; node < 8 * 8 * 8 * 8; ++node) {
    // The base-8 digits of the node number are its position indices, the last input's digit first.
    for (size_t c = 0, rest = node; c < 4; ++c, rest /= 8)
      in[3 - c] = duty_factor == kFullDuty ? positions[rest % 8]
                                           : (int64_t{duty_factor} * positions[rest % 8] + 512) >> 10;
    for (size_t ink = 0; ink < 5; ++ink)
      ASSERT_EQ(InkAt<Sample>(nodes, node, 5, ink), PlainMix4(table, in, ink)) << node << " ink " << ink;
  }
}
TEST(Grid, FourInputTablesMixAsDefined) {
  // 1024 leaves the positions as they are, 700 stays inside the table (255 becomes 174), and 2000
  // goes past its end (498), which brings in the deepening.
  for (const int32_t duty_factor : {1024, 700, 2000}) {
    SCOPED_TRACE(duty_factor);
    ExpectPlainMix<uint8_t>(duty_factor);
    ExpectPlainMix<uint16_t>(duty_factor);
  }
}

TEST(Grid, ThreeInputTableKeepsItsNodesAndTakesTheGreyAxisFromTheDirectTable) {
  LutWorkTable<uint8_t> table = RandomTable<uint8_t>(3, 6, {1, 2, 3, 10});
  table.paper_off = 3;
  const DirectLutWork direct = {{10, 20, 30, 40, 110, 120, 130, 140}, {0, 255}, 180};
  const AxisMap map = BuildAxisCoordTable<uint8_t>(table.positions);
  // Regridding onto the table's own positions puts each new node on an old one, so the values must
  // come back unchanged.
  const auto plain = RegridLut(table, nullptr, Straight(), map, table.positions);
  const auto grey = RegridLut(table, &direct, Straight(), map, table.positions);
  for (size_t node = 0; node < 216; ++node)
    for (size_t ink = 0; ink < 4; ++ink) {
      const bool white = node == 215 && ink == 3;  // the blank ink stays away from the paper's white
      const size_t i = node / 36;
      // Nodes with three equal indices i are numbered i * (36 + 6 + 1).
      const bool on_axis = node == i * 43;
      EXPECT_EQ(InkAt<uint8_t>(plain, node, 4, ink), white ? 0 : table.nodes[node * 4 + ink]);
      if (on_axis && !white)
        EXPECT_NEAR(InkAt<uint8_t>(grey, node, 4, ink), 10 * (ink + 1) + 100 * i / 5, 1) << node;
      else
        EXPECT_EQ(InkAt<uint8_t>(grey, node, 4, ink), InkAt<uint8_t>(plain, node, 4, ink));
    }
  // Position 255 has no direct row at or after it, and the last row isn't stretched to cover it.
  const DirectLutWork ends_early = {{1, 2, 3, 4, 5, 6, 7, 8}, {0, 254}, 180};
  EXPECT_THROW(RegridLut(table, &ends_early, Straight(), map, table.positions), BadResource);
}

TEST(Grid, ASampleOnANodeGivesTheNodesInksInOrder) {
  for (const int dimensions : {3, 4}) {
    const LutWorkTable<uint8_t> table = RandomTable<uint8_t>(dimensions, 4, {1, 2, 3, 0, 7});
    const auto nodes =
        RegridLut(table, nullptr, Straight(), BuildAxisCoordTable<uint8_t>(table.positions), table.positions);
    const uint8_t sample[] = {85, 0, 255, 170};
    // The inputs lie on nodes 1, 0, 3 and 2 of the axis 0, 85, 170, 255. The 255 also tests the
    // end of the axis, which is reached as the full fraction of the last cell.
    const size_t node = dimensions == 3 ? 16 + 3 : 64 + 3 * 4 + 2;
    std::array<uint8_t, 5> inks;
    ConvertSample8(std::span(sample).first(dimensions), nodes.data(), table.positions, Straight(), inks);
    for (size_t i = 0; i < 5; ++i)
      EXPECT_EQ(inks[i], table.nodes[node * 5 + i]) << dimensions << " ink " << i;
  }
}

}  // namespace
}  // namespace qxhr
