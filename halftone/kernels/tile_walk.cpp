// Tiles in byte form.
#include "halftone/kernels/tile_walk.h"

#include <cstring>

#include "halftone/kernels/separation.h"

namespace qxhr {

constexpr int32_t kEntryRange = 4096;

// Turns the question whether a level is above an entry into a byte comparison: each byte is the
// largest input that makes no dot there. With levels of 16 x v, entry 100 becomes 6, since 96 <=
// 100 < 112, and inputs from 7 on make a dot.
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
    // A byte compare cannot say that input 0 makes a dot, so such a tile is refused, and so is an
    // entry with bit 12 set. A bias of 8192 passes, and the remainder drops it.
    if ((entry & kEntryRange) || IsAbove(levels[0], entry)) return std::nullopt;
    bytes[i] = largest[entry % kEntryRange];
  }
  return bytes;
}

namespace {

// A block's way through the tile: every dot size goes the same one.
class BlockWay {
 public:
  BlockWay(TileWalk& walk, int32_t count) {
    for (; count > 0; count -= pieces_[size_++].count) pieces_[size_] = walk.Take(count);
  }
  void Copy(const ByteTile& tile, uint8_t* bytes) const {
    for (int32_t i = 0; i < size_; bytes += pieces_[i++].count)
      std::memcpy(bytes, tile.data() + pieces_[i].start, static_cast<size_t>(pieces_[i].count));
  }

 private:
  TileWalk::Piece pieces_[TileBlock::kPixels / 4];  // a piece has four entries at least
  int32_t size_ = 0;
};

}  // namespace

void TileBlock::Read(const ByteTiles& tiles, TileWalk& walk, const uint8_t* row, const uint8_t* intents,
                     int32_t count) {
  std::memcpy(values_, row, count);
  // The walk is moved once, and every dot size copies along the same pieces. A count of 5 takes 8
  // entries, so a count that is no multiple of 4 suits just the end of a line.
  const BlockWay way(walk, (count + 3) & ~3);
  for (size_t size = 0; size < tiles[0].size(); ++size) way.Copy(tiles[0][size], tiles_[size]);

  if (!intents || tiles[1].empty()) {
    // Wiped just once after a block with intents; later blocks without them find it clear.
    if (has_second_) std::memset(second_, 0, sizeof(second_));
    has_second_ = false;
  } else {
    has_second_ = true;
    std::memcpy(second_, intents, count);
    const __m128i bit = _mm_set1_epi8(kIntentSecondLevels);
    alignas(16) uint8_t others[kPixels];
    for (int32_t i = 0; i < kPixels; i += 16)
      _mm_store_si128(reinterpret_cast<__m128i*>(second_ + i),
                      _mm_cmpeq_epi8(_mm_and_si128(Load(second_ + i), bit), bit));
    for (size_t size = 0; size < tiles[1].size(); ++size) {
      way.Copy(tiles[1][size], others);
      for (int32_t i = 0; i < kPixels; i += 16) {
        // Bytes of all ones take the second table's tile, bytes of 0 keep the first's.
        const __m128i take = Load(second_ + i);
        const __m128i mixed = _mm_or_si128(_mm_and_si128(take, Load(others + i)),
                                           _mm_andnot_si128(take, Load(tiles_[size] + i)));
        _mm_store_si128(reinterpret_cast<__m128i*>(tiles_[size] + i), mixed);
      }
    }
  }
}

}  // namespace qxhr
