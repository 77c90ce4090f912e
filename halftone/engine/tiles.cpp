/*
 * Turns a job's threshold screens into tiles for the halftoning kernels or into plain tables for a
 * printer. Both ways look up an ink's screen by its slot, share the result among inks with the
 * same screen and add a start offset for each ink. Tiles are also shared between jobs through a
 * static store, while printer tables are compared only within their set. A missing screen or a
 * negative offset is refused.
 */
#include "halftone/engine/tiles.h"

#include <algorithm>
#include <map>

#include "common/shared_tables.h"
#include "halftone/engine/error.h"

namespace qxhr {

namespace {

constexpr int32_t kTileSetFailed = 910002, kOffsetsFailed = 910003;
constexpr int32_t kRowPairs = 1;  // DitherOrderType
constexpr int32_t kMargin = 4;    // the kernels read groups of four entries without a wrap

std::shared_ptr<const TileData> CreateDitherTile(const ThresholdScreen& screen) {
  // The stride is even and leaves 3 or 4 entries behind the width: 12 for a width of 8, 10 for 7.
  // Three are enough, as a group of four that starts in the last column reads three beyond it.
  const int32_t width = screen.width, height = screen.height, stride = (width + kMargin) & ~1;
  // The kernels wrap a column with one subtraction and a row with one more.
  if (width < kMargin || height < 1 || screen.x_shift < 0 || screen.y_shift < 0 || screen.y_shift > height)
    Refuse(kTileSetFailed);
  const std::vector<uint16_t> thresholds = screen.Thresholds();
  auto data = std::make_shared<TileData>();
  data->entries.resize(static_cast<size_t>(height) * stride);
  for (int32_t y = 0; y < height; ++y) {
    // Behind its end a row goes on in the neighbouring tile, which lies y_shift rows further.
    const uint16_t* row = &thresholds[static_cast<size_t>(y) * width];
    const uint16_t* next = &thresholds[static_cast<size_t>((y + screen.y_shift) % height) * width];
    uint16_t* out = &data->entries[static_cast<size_t>(y) * stride];
    // The margin never exceeds 4 and the width is at least 4, so x - width stays within the
    // neighbour's row.
    for (int32_t x = 0; x < stride; ++x) out[x] = x < width ? row[x] : next[x - width];
  }
  // The tile points into the entries of the same object, so they must not be resized from here on,
  // and a copied TileData would still point to the first one's entries.
  data->tile = {width, height, screen.x_shift % width, screen.y_shift % height, data->entries.data(), stride};
  return data;
}

std::shared_ptr<const TileData> SharedTile(const ThresholdScreen& screen) {
  // The key needs shape and data: screens of one shape may hold different thresholds.
  static SharedTables<TileData, ScreenShape> tiles;
  return tiles.Get(screen, screen.data.Bytes(0, screen.data.size()),
                   [&] { return CreateDitherTile(screen); });
}

const ThresholdScreen& ScreenOf(const ScreenSet& screens, int32_t slot) {
  const ThresholdScreen* screen = slot >= 0 ? screens.screens[slot].get() : nullptr;
  if (!screen) Refuse(kTileSetFailed);
  return *screen;
}

DitherOffset OffsetOf(const ScreenSet& screens, int32_t slot) {
  const ThresholdScreen& screen = ScreenOf(screens, slot);
  const DitherOffset offset = {screens.phases.X(slot, screen.width), screens.phases.Y(slot, screen.height)};
  if (offset.x < 0 || offset.y < 0) Refuse(kOffsetsFailed);
  return offset;
}

// With row pairs, the entries of two rows alternate: rows a b and c d become a c b d. An odd
// height would leave a row without a partner.
PrinterScreen BuildPrinterScreen(const ThresholdScreen& screen, int32_t order) {
  PrinterScreen table = {screen.width, screen.height, screen.x_shift, screen.y_shift, screen.Thresholds()};
  if (order != kRowPairs) return table;
  if (screen.width % 2 != 0 || screen.height % 2 != 0) Refuse(kTileSetFailed);
  const auto width = static_cast<size_t>(screen.width);
  const std::vector<uint16_t> rows = std::move(table.entries);
  table.entries = {};
  table.entries.reserve(rows.size());
  for (size_t pair = 0; pair < rows.size(); pair += 2 * width)
    for (size_t x = 0; x < width; ++x)
      table.entries.insert(table.entries.end(), {rows[pair + x], rows[pair + width + x]});
  return table;
}

}  // namespace

DitherRecord BuildDitherSet(const EngineJob& job, const ScreenSet& screens) {
  if (job.setting.DitherOrderType != 0) Refuse(kTileSetFailed);  // the kernels read plain rows
  DitherRecord record;
  std::map<const ThresholdScreen*, std::shared_ptr<const TileData>> tiles;
  for (const int32_t slot : job.ink_set.dither_index) {
    const ThresholdScreen& screen = ScreenOf(screens, slot);
    // Inks that share a screen object find their tile here without a second look at its data.
    auto& tile = tiles[&screen];
    if (!tile) tile = SharedTile(screen);
    record.tiles.push_back(tile);
    record.offsets.push_back(OffsetOf(screens, slot));
  }
  return record;
}

PrinterScreens BuildPrinterScreens(const EngineJob& job, const ScreenSet& screens) {
  PrinterScreens set;
  std::map<const ThresholdScreen*, size_t> known;
  for (const int32_t code : job.ink_set.halftone_order) {
    const int32_t slot = job.ink_set.dither_index[static_cast<size_t>(job.ink_set.InkIndex(code))];
    const ThresholdScreen& screen = ScreenOf(screens, slot);
    const auto [place, is_new] = known.try_emplace(&screen, set.tables.size());
    if (is_new) {
      PrinterScreen table = BuildPrinterScreen(screen, job.setting.DitherOrderType);
      // Screens at different addresses can still give the same table. If none is equal, the search
      // ends at the table count, which is just the place where push_back puts the new one.
      const auto equal = std::find(set.tables.begin(), set.tables.end(), table);
      place->second = static_cast<size_t>(equal - set.tables.begin());
      if (equal == set.tables.end()) set.tables.push_back(std::move(table));
    }
    set.index.push_back(place->second);
    set.offsets.push_back(OffsetOf(screens, slot));
  }
  return set;
}

}  // namespace qxhr
