/*
 * Runs the corrections on small artificial tables and compares nodes before and after. Table
 * builds such a table from a function of the inks and At reads one node back, so the expected
 * numbers follow from a short formula in each test. Print plays the output profile where black has
 * to keep its lightness. The corrections overwrite their argument, which is why the tests with a
 * link copy it first.
 */
#include "halftone/icc/four_inks.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <numeric>

#include "halftone/icc/ink_search.h"

namespace qxhr::icc {
namespace {

using testing::ElementsAre;

// A table from CMYK whose values are a function of the inks at each node, 0 to 0xFFFF.
template <size_t N>
SampledTable Table(int grid, Space out, const std::function<std::array<int32_t, N>(const Inks&)>& value) {
  SampledTable table;
  table.grid.assign(4, grid);
  table.outputs = N;
  table.in_space = kCmyk;
  table.out_space = out;
  for (int node = 0; node < grid * grid * grid * grid; ++node) {
    Inks inks;
    // Takes the digits of the node number from the last axis on, so K varies fastest, as the
    // corrections expect. On a grid of 9, index 4 gives 0xFFFF * 4 / 8 = 32767.
    for (int axis = 3, rest = node; axis >= 0; --axis, rest /= grid)
      inks[axis] = 0xFFFF * (rest % grid) / (grid - 1);
    const auto values = value(inks);
    table.values.insert(table.values.end(), values.begin(), values.end());
  }
  return table;
}

// What the table holds at `index` on each axis.
Inks At(const SampledTable& table, const Inks& index) {
  const std::vector<size_t> strides = Strides(table);
  // Strides already count values, so the sum is the place of the node's first value.
  const size_t node = std::inner_product(index.begin(), index.end(), strides.begin(), size_t{0});
  return {table.values[node], table.values[node + 1], table.values[node + 2], table.values[node + 3]};
}

// Each ink darkens its own axis, black all three.
Triple Print(const Inks& inks) {
  Triple lab;
  // Dividing by 16 first keeps the product within 32 bits. Paper comes to 65519 and full black
  // alone to 32760.
  for (int i = 0; i < 3; ++i) lab[i] = (0xFFFF - inks[i] / 4 * 3) / 16 * (0xFFFF - inks[3] / 2) / 4096;
  return lab;
}

TEST(FourInks, ConvertsTablesToLab) {
  struct Case {
    const char* name;
    Triple xyz;
    int version;
    Triple lab;
  };
  // 32767 stands for 1 in X, Y and Z. The grey has a Y of 0.18 and so an L of about 49.5, which is
  // 32440 of 65535. Twice the white leaves the lookup table and is clamped back to white.
  for (const Case& c : {
           Case{"white", {31594, 32767, 27029}, 4, {65535, 32767, 32767}},
           Case{"white of version 2", {31594, 32767, 27029}, 2, {65280, 32639, 32639}},
           Case{"grey", {5687, 5898, 4865}, 4, {32440, 32767, 32767}},
           Case{"black", {0, 0, 0}, 4, {0, 32767, 32767}},
           Case{"below black", {-500, -1, -30000}, 4, {0, 32767, 32767}},
           Case{"brighter than white", {63188, 65534, 54058}, 4, {65535, 32767, 32767}},
       }) {
    SCOPED_TRACE(c.name);
    SampledTable table = Table<3>(2, kXyz, [&](const Inks&) { return c.xyz; });
    ConvertToLab(table, c.version);
    EXPECT_EQ(table.out_space, kLab);
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(table.values[i], c.lab[i], 40);
    const std::vector<int32_t> converted = table.values;
    // The table is in Lab by now, so this call must leave it alone.
    ConvertToLab(table, c.version);
    EXPECT_EQ(table.values, converted);
  }
}

TEST(FourInks, BlackStaysBlack) {
  const SampledTable printer = Table<3>(17, kLab, Print);
  // A link that prints black with all four inks.
  SampledTable link = Table<4>(9, kCmyk, [](const Inks& inks) {
    // Full black becomes 16383 of each other ink and 32767 of black. Print gives that a lightness
    // of 39936, which black alone meets at about 51180.
    Inks mixed;
    for (int i = 0; i < 3; ++i) mixed[i] = std::min(inks[i] + inks[3] / 4, 0xFFFF);
    mixed[3] = inks[3] / 2;
    return mixed;
  });
  const SampledTable before = link;
  constexpr int32_t kLimit = 180000;
  PreserveBlack(printer, link, {.inks = {}, .total = kLimit});

  ASSERT_EQ(link.grid, std::vector<int32_t>(4, 17));
  const InkSearch search(printer, kLimit);
  for (int k = 0; k <= 8; ++k) {
    // The grid has grown from 9 to 17 nodes, so index 2 * k lies where k was.
    const Inks black = At(link, {0, 0, 0, 2 * k});
    EXPECT_THAT(black, ElementsAre(0, 0, 0, testing::_));
    EXPECT_NEAR(search.LabOf(black)[0], search.LabOf(At(before, {0, 0, 0, k}))[0], 100) << k;
    EXPECT_EQ(At(link, {4, 2, 8, 0})[3], 0);

    const Inks colour = At(link, {4, 2, 6, 2 * k}), was = At(before, {2, 1, 3, k});
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(search.LabOf(colour)[i], search.LabOf(was)[i], 800) << k;
  }
  for (size_t i = 0; i < link.values.size(); i += 4) {
    // The extra 4 leaves one unit of rounding for each ink.
    ASSERT_LE(std::accumulate(&link.values[i], &link.values[i] + 4, 0), kLimit + 4) << i;
  }
}

TEST(FourInks, BlackTakesThePlaceOfGrey) {
  // Black sets in late, and every other ink grows with it.
  SampledTable link = Table<4>(9, kCmyk, [](const Inks& inks) {
    // Black is 0 up to node 4 and 16382 at node 5. The other inks gain a quarter of it, so the
    // average change comes out near 0.25.
    const int32_t black = std::max(0, inks[3] - 0x8000) * 2, grey = black / 4;
    return Inks{inks[0] / 2 + grey, inks[1] / 2 + grey, inks[2] / 2 + grey, black};
  });
  const SampledTable before = link;
  ReplaceGreyByBlack(link, {.inks = {}, .total = 200000});
  for (int k = 0; k < 9; ++k) {
    EXPECT_EQ(At(link, {0, 0, 0, k}), At(before, {0, 0, 0, k}));
    const Inks was = At(before, {4, 4, 4, k}), is = At(link, {4, 4, 4, k});
    const int32_t more = is[3] - was[3];
    // Only nodes 1 to 4 gain black: the ramp replaces their zeros, while node 0 stays without and
    // the nodes from 5 on keep theirs.
    EXPECT_EQ(more > 0, k > 0 && k < 5) << k;
    EXPECT_NEAR(is[0], was[0] - more / 4, 600) << k;
  }
  // The last node held 3 * 49150 + 65534 = 212984, so it is scaled down to the limit.
  EXPECT_NEAR(
      std::accumulate(&link.values[link.values.size() - 4], &link.values[link.values.size() - 4] + 4, 0),
      200000, 4);
}

TEST(FourInks, PureInksStayPure) {
  SampledTable link = Table<4>(9, kCmyk, [](const Inks& inks) {
    return Inks{inks[0] / 2, inks[1] + inks[0] / 8, inks[2] + inks[0] / 8, inks[3]};
  });
  const SampledTable before = link;
  KeepInkPure(0, link);
  // A solid of one half would need twice the ink, but the boost stops at 1.1, and 32767 becomes
  // 36043.
  EXPECT_THAT(At(link, {8, 0, 0, 0}), ElementsAre(36043, 0, 0, 0));  // a tenth more than before, at most
  EXPECT_THAT(At(link, {4, 0, 0, 0}), ElementsAre(18021, 0, 0, 0));
  const Inks beside = At(link, {8, 1, 0, 0}), was = At(before, {8, 1, 0, 0});
  EXPECT_NEAR(beside[1], was[1] * 7 / 16, 1);  // fades over four nodes
  // Four nodes away is the reach itself, where nothing changes any more. The next node has no
  // cyan, and the fading starts only at the first step of the ink.
  EXPECT_EQ(At(link, {8, 4, 0, 0}), At(before, {8, 4, 0, 0}));
  EXPECT_EQ(At(link, {0, 1, 1, 1}), At(before, {0, 1, 1, 1}));
}

}  // namespace
}  // namespace qxhr::icc
