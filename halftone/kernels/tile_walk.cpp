// Tiles in byte form.
#include "halftone/kernels/tile_walk.h"

#include <cstring>

#include "halftone/kernels/separation.h"

namespace qxhr {

constexpr int32_t kEntryRange = 4096;

std::optional<ByteTile> MakeByteTile(const DitherTile& tile, const int32_t* levels, int32_t step) {
  for (int32_t v = 0; v < 256; ++v) {
    const int32_t level = levels[v * step];
    if (level < 0 || level >= kEntryRange || (v > 0 && level < levels[(v - 1) * step])) return std::nullopt;
  }

  std::array<uint8_t, kEntryRange> largest;  // by entry
  for (int32_t entry = 0, v = 0; entry < kEntryRange; ++entry) {
    while (v < 255 && levels[(v + 1) * step] <= entry) ++v;
    largest[entry] = static_cast<uint8_t>(v);
  }

  const size_t count = static_cast<size_t>(tile.height) * tile.stride;
  ByteTile bytes(count);
  for (size_t i = 0; i < count; ++i) {
    const int32_t entry = tile.entries[i];
    if ((entry & kEntryRange) || IsAbove(levels[0], entry)) return std::nullopt;
    bytes[i] = largest[entry % kEntryRange];
  }
  return bytes;
}

namespace {

// The walk is taken by value: every dot size goes the same way.
void CopyTileBytes(const ByteTile& tile, TileWalk walk, uint8_t* bytes, int32_t count) {
  while (count > 0) {
    const TileWalk::Piece piece = walk.Take(count);
    std::memcpy(bytes, tile.data() + piece.start, static_cast<size_t>(piece.count));
    bytes += piece.count;
    count -= piece.count;
  }
}

}  // namespace

void TileBlock::Read(const ByteTiles& tiles, TileWalk& walk, const uint8_t* row, const uint8_t* intents,
                     int32_t count) {
  std::memcpy(values_, row, count);
  const int32_t groups = (count + 3) & ~3;
  for (size_t size = 0; size < tiles[0].size(); ++size)
    CopyTileBytes(tiles[0][size], walk, tiles_[size], groups);

  if (!intents || tiles[1].empty()) {
    std::memset(second_, 0, sizeof(second_));
  } else {
    std::memcpy(second_, intents, count);
    const __m128i bit = _mm_set1_epi8(kIntentSecondLevels);
    alignas(16) uint8_t others[kPixels];
    for (int32_t i = 0; i < kPixels; i += 16)
      _mm_store_si128(reinterpret_cast<__m128i*>(second_ + i),
                      _mm_cmpeq_epi8(_mm_and_si128(Load(second_ + i), bit), bit));
    for (size_t size = 0; size < tiles[1].size(); ++size) {
      CopyTileBytes(tiles[1][size], walk, others, groups);
      for (int32_t i = 0; i < kPixels; i += 16) {
        const __m128i take = Load(second_ + i);
        const __m128i mixed = _mm_or_si128(_mm_and_si128(take, Load(others + i)),
                                           _mm_andnot_si128(take, Load(tiles_[size] + i)));
        _mm_store_si128(reinterpret_cast<__m128i*>(tiles_[size] + i), mixed);
      }
    }
  }
  for (int32_t left = groups; left > 0;) left -= walk.Take(left).count;
}

}  // namespace qxhr
