// The way of a line through a threshold tile, and the tile in the form that 8-bit planes are compared with.
#pragma once

#include <emmintrin.h>

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "halftone/kernels/screening.h"

namespace qxhr {

// Groups of four entries never wrap inside; the tile repeats shifted, both ways.
class TileWalk {
 public:
  TileWalk() = default;
  // Starts at sample x, a multiple of 4, of a source line.
  TileWalk(const DitherTile& tile, DitherOffset offset, int32_t x, int32_t line)
      : tile_(&tile), end_(static_cast<ptrdiff_t>(tile.height) * tile.stride) {
    const int64_t down = int64_t{line} + offset.y;
    const int64_t across = int64_t{x} + offset.x;
    column_ = static_cast<int32_t>((across + down / tile.height * tile.x_shift) % tile.width);
    row_ = static_cast<ptrdiff_t>((down + across / tile.width * tile.y_shift) % tile.height) * tile.stride;
  }

  // The next entries in one piece: `count` (a multiple of 4) or fewer. Moves behind them.
  struct Piece {
    ptrdiff_t start;
    int32_t count;
  };
  Piece Take(int32_t count) {
    const int32_t left = (tile_->width - column_ + 3) & ~3;
    const Piece piece = {row_ + column_, std::min(count, left)};
    column_ += piece.count;
    if (column_ >= tile_->width) {
      column_ -= tile_->width;
      row_ += static_cast<ptrdiff_t>(tile_->y_shift) * tile_->stride;
      if (row_ >= end_) row_ -= end_;
    }
    return piece;
  }

 private:
  const DitherTile* tile_ = nullptr;
  ptrdiff_t end_ = 0;
  int32_t column_ = 0;
  ptrdiff_t row_ = 0;
};

// True when a dot level lies above a tile entry; an entry may carry a bias of 8192.
constexpr bool IsAbove(int32_t level, int32_t entry) { return (entry - level) >> 12 & 1; }

// `levels`: 256 values, `step` apart. Nothing when they do not allow the form: they fall somewhere, or level
// 0 already lies above an entry.
std::optional<ByteTile> MakeByteTile(const DitherTile& tile, const int32_t* levels, int32_t step);

// Some pixels of a line beside the tile bytes that they are compared with.
class TileBlock {
 public:
  static constexpr int32_t kPixels = 256;

  // Reads `count` pixels, kPixels at most, and moves the walk on by whole groups of four. `intents` may be
  // null.
  void Read(const ByteTiles& tiles, TileWalk& walk, const uint8_t* row, const uint8_t* intents,
            int32_t count);

  // For pixels i to i + 15: the input, all ones where it makes no dot of a size, and 4 where the second level
  // table rules.
  __m128i Values(int32_t i) const { return Load(values_ + i); }
  __m128i NoDot(int32_t size, int32_t i) const {
    return _mm_cmpeq_epi8(_mm_subs_epu8(Load(values_ + i), Load(tiles_[size] + i)), _mm_setzero_si128());
  }
  __m128i SecondTable(int32_t i) const { return _mm_and_si128(Load(second_ + i), _mm_set1_epi8(4)); }

 private:
  static __m128i Load(const uint8_t* at) { return _mm_load_si128(reinterpret_cast<const __m128i*>(at)); }

  alignas(16) uint8_t values_[kPixels] = {};
  alignas(16) uint8_t second_[kPixels] = {};  // all ones or 0
  bool has_second_ = false;
  alignas(16) uint8_t tiles_[3][kPixels] = {};
};

}  // namespace qxhr
