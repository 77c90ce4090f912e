#include "halftone/engine/tiles.h"

#include <map>

#include "halftone/engine/error.h"
#include "halftone/engine/shared_tables.h"

namespace qxhr {

namespace {

constexpr int32_t kTileSetFailed = 910002, kOffsetsFailed = 910003;
constexpr int32_t kMargin = 4;  // the kernels read groups of four entries without a wrap

std::shared_ptr<const TileData> CreateDitherTile(const ThresholdScreen& screen) {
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
    for (int32_t x = 0; x < stride; ++x) out[x] = x < width ? row[x] : next[x - width];
  }
  data->tile = {width, height, screen.x_shift % width, screen.y_shift % height, data->entries.data(), stride};
  return data;
}

std::shared_ptr<const TileData> SharedTile(const ThresholdScreen& screen) {
  static SharedTables<TileData> tiles;
  TableKey key;
  for (const int32_t value : {screen.width, screen.height, screen.x_shift, screen.y_shift, screen.entry_bits,
                              screen.cell_width, screen.cell_height})
    key.Add(value);
  return tiles.Get(std::move(key), screen.data.Bytes(0, screen.data.size()),
                   [&] { return CreateDitherTile(screen); });
}

}  // namespace

DitherRecord BuildDitherSet(const EngineJob& job, const ScreenSet& screens) {
  if (job.setting.DitherOrderType != 0) Refuse(kTileSetFailed);  // the kernels read plain rows
  DitherRecord record;
  std::map<const ThresholdScreen*, std::shared_ptr<const TileData>> tiles;
  for (const int32_t slot : job.ink_set.dither_index) {
    const ThresholdScreen* screen = slot >= 0 ? screens.screens[slot].get() : nullptr;
    if (!screen) Refuse(kTileSetFailed);
    auto& tile = tiles[screen];
    if (!tile) tile = SharedTile(*screen);
    record.tiles.push_back(tile);
    const DitherOffset offset = {screens.phases.X(slot, screen->width),
                                 screens.phases.Y(slot, screen->height)};
    if (offset.x < 0 || offset.y < 0) Refuse(kOffsetsFailed);
    record.offsets.push_back(offset);
  }
  return record;
}

}  // namespace qxhr
