/*
 * Checks the kernel tiles and the store they are shared through. A small fixture builds screens
 * whose entries tell their own place, so that a wrong row or column shows in the value. Further
 * tests damage one input at a time and expect a refusal, and count how often the store builds.
 */
#include "halftone/engine/tiles.h"

#include <gtest/gtest.h>

#include "common/shared_tables.h"
#include "halftone/engine/ink_sets.h"

namespace qxhr {
namespace {

// Entry i has the bytes i and 1, read as 256 + i. The phases take six bytes per slot; on the 8 by
// 4 screen the expected offsets are x = 8 * 1 / 2 + slot and y = 4 * 1 / 4 + 0.
struct FourInks {
  EngineJob job;
  std::vector<uint8_t> thresholds, phases;
  ThresholdScreen screen;
  FourInks(int32_t width, int32_t height) {
    job.ink_set = *OZR_LookupInkSet(1, 1, 0);
    for (int i = 0; i < width * height; ++i)
      thresholds.insert(thresholds.end(), {static_cast<uint8_t>(i), 1});
    screen.width = width;
    screen.height = height;
    for (int slot = 0; slot < 4; ++slot)
      for (const int value : {1, 2, slot, 1, 4, 0}) phases.push_back(static_cast<uint8_t>(value));
  }
  // Makes readers, screen and set anew, so changes to the fields between two calls take effect.
  DitherRecord Build() {
    ScreenSet set;
    screen.data = ByteReader(thresholds);
    const auto shared = std::make_shared<const ThresholdScreen>(screen);
    std::fill_n(set.screens.begin(), 4, shared);
    set.phases = PhaseTable(ByteReader(phases), 4);
    return BuildDitherSet(job, set);
  }
};

TEST(Tiles, RowsGoOnInTheShiftedNeighbour) {
  FourInks inks(8, 4);
  inks.screen.y_shift = 1;
  const DitherRecord record = inks.Build();
  const DitherTile& tile = record.tiles[0]->tile;
  ASSERT_GE(tile.stride, 11);
  EXPECT_EQ(tile.entries[3 * tile.stride + 7], 256 + 31);
  EXPECT_EQ(tile.entries[0 * tile.stride + 8], 256 + 8);  // row 1 of the tile to the right
  // Behind row 3 comes row (3 + 1) % 4 = 0, and column 10 is its column 2.
  EXPECT_EQ(tile.entries[3 * tile.stride + 10], 256 + 2);
  // One screen gives one tile, also to another instance; phases go by slot (black has slot 0).
  EXPECT_EQ(record.tiles[0], record.tiles[3]);
  // The first record is still alive here and keeps the tile in the store.
  EXPECT_EQ(record.tiles[0], inks.Build().tiles[0]);
  EXPECT_EQ(record.offsets[0].x, 4 + 1);
  EXPECT_EQ(record.offsets[3].x, 4 + 0);
  EXPECT_EQ(record.offsets[3].y, 1);
}

TEST(Tiles, RefusesScreensThatTheKernelsWouldLeave) {
  struct Case {
    const char* name;
    std::function<void(FourInks&)> damage;
  };
  for (const Case& c : {
           Case{"too narrow", [](FourInks& i) { i.screen.width = 3; }},
           Case{"shift above the height", [](FourInks& i) { i.screen.y_shift = 5; }},
           Case{"negative shift", [](FourInks& i) { i.screen.x_shift = -4; }},
           Case{"row pairs", [](FourInks& i) { i.job.setting.DitherOrderType = 1; }},
           Case{"data ends early", [](FourInks& i) { i.thresholds.pop_back(); }},
           Case{"phase divides by 0", [](FourInks& i) { i.phases[1] = 0; }},
       }) {
    SCOPED_TRACE(c.name);
    FourInks inks(8, 4);
    // The undamaged build must pass first, or the refusal below would prove nothing about the
    // damage.
    EXPECT_NO_THROW(inks.Build());
    c.damage(inks);
    EXPECT_THROW(inks.Build(), BadResource);
  }
}

TEST(SharedTables, LiveAsLongAsAnInstanceUsesThem) {
  SharedTables<int, int32_t> tables;
  int built = 0;
  const auto get = [&](int32_t input, std::vector<uint8_t> resource) {
    return tables.Get(input, resource, [&] { return std::make_shared<const int>(++built); });
  };
  auto first = get(7, {1});
  EXPECT_EQ(get(7, {1}), first);
  EXPECT_NE(get(8, {1}), first);
  EXPECT_NE(get(7, {2}), first);
  first.reset();
  // Inputs 7, 8 and the other resource took builds 1 to 3. With the last holder gone, the first
  // table has to be built again as the fourth.
  EXPECT_EQ(*get(7, {1}), 4);
}

}  // namespace
}  // namespace qxhr
