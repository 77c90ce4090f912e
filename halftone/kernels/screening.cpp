// Screening: the plain kernels, and the byte form that halftones 8-bit planes 16 pixels at a time.
#include "halftone/kernels/screening.h"

#include <emmintrin.h>

#include <cstring>

#include "halftone/kernels/dot_packing.h"
#include "halftone/kernels/separation.h"
#include "halftone/kernels/tile_walk.h"

namespace qxhr {
namespace {

// Restores the codes before the span in its first byte and clears those behind it in its last one.
template <int Bits>
void PutEdgeBits(uint8_t* out, uint8_t kept, int32_t first, int32_t count) {
  constexpr int32_t kPerByte = 8 / Bits;
  // One bit, first 3: three bits lie before the span, the mask is 0x1F, and 0xAA kept with 0xFF
  // computed gives 0xBF.
  const int32_t before = first % kPerByte * Bits;
  uint8_t& first_byte = out[first / kPerByte];
  first_byte = static_cast<uint8_t>((kept & ~(0xFF >> before)) | (first_byte & 0xFF >> before));
  const int32_t end = first + count;
  // A span that ends on a byte border has no byte to trim, and out[end / kPerByte] would already
  // lie behind it. For end 5 at one bit the mask is 0xF8.
  if (end % kPerByte != 0) out[end / kPerByte] &= static_cast<uint8_t>(0xFF00 >> end % kPerByte * Bits);
}

// Works in whole output bytes, starting with the one that holds `first`, so up to 7 samples on
// either side of the span are read too; PutEdgeBits then puts both edges right.
template <int Bits, class Sample, bool Skip>
void Screen(const ScreenCall& call) {
  // An empty span must not get as far as PutEdgeBits, which would clear codes in a byte that is
  // not its own.
  if (call.count <= 0) return;
  constexpr int32_t kPerByte = 8 / Bits;
  constexpr int32_t kLevels = Bits == 1 ? 1 : 3;
  const Sample* row = static_cast<const Sample*>(call.row);
  const Sample* intents = static_cast<const Sample*>(call.intent_row);
  const int32_t end = call.first + call.count;
  const int32_t start = call.first / kPerByte * kPerByte;
  const uint8_t kept = call.out[start / kPerByte];
  TileWalk walk(*call.tile, call.tile_offset, start, call.line);

  for (int32_t x = start; x < end; x += kPerByte) {
    unsigned codes = 0;
    for (int32_t group = x; group < x + kPerByte; group += 4) {
      // Taken before the blank test, because the walk has to advance over skipped groups as well.
      const uint16_t* entries = call.tile->entries + walk.Take(4).start;
      codes <<= 4 * Bits;
      if (Skip && !(row[group] | row[group + 1] | row[group + 2] | row[group + 3])) continue;
      for (int i = 0; i < 4; ++i) {
        const bool second = intents && (intents[group + i] & kIntentSecondLevels);
        const int32_t* levels = call.level_tables[second] + row[group + i] * kLevels;
        // Each level above the threshold adds one, so three levels fill two bits without a carry.
        // Levels 50, 150 and 300 against 100 give code 2, which for i = 1 lands as 2 << 4.
        for (int k = 0; k < kLevels; ++k) codes += unsigned{IsAbove(levels[k], entries[i])} << (3 - i) * Bits;
      }
    }
    call.out[x / kPerByte] = static_cast<uint8_t>(codes);
  }
  PutEdgeBits<Bits>(call.out, kept, call.first, call.count);
}

// The codes of the plain kernels, from tiles in byte form. With those a blank pixel never makes a dot, so
// that skipping blanks changes nothing.
template <int Bits>
void ScreenBytes(const ScreenCall& call, const ByteTiles& tiles) {
  constexpr int32_t kPerByte = 8 / Bits;
  constexpr int32_t kPixels = TileBlock::kPixels;
  const uint8_t* row = static_cast<const uint8_t*>(call.row);
  const uint8_t* intents = static_cast<const uint8_t*>(call.intent_row);
  const int32_t start = call.first / kPerByte * kPerByte;
  // One bit, first 5, count 6: start is 0 and end 16, so that only whole bytes are made and
  // copied.
  const int32_t end = (call.first + call.count + kPerByte - 1) / kPerByte * kPerByte;
  const uint8_t kept = call.out[start / kPerByte];
  TileWalk walk(*call.tile, call.tile_offset, start, call.line);
  TileBlock block;
  uint8_t packed[kPixels / kPerByte];

  for (int32_t x = start; x < end; x += kPixels) {
    const int32_t count = std::min(kPixels, end - x);
    block.Read(tiles, walk, row + x, intents ? intents + x : nullptr, count);
    // The last round may pass `count`; `packed` takes the surplus and the memcpy leaves it out.
    for (int32_t i = 0; i < count; i += 16) {
      if constexpr (Bits == 1) {
        PackDots(_mm_xor_si128(block.NoDot(0, i), _mm_set1_epi8(-1)), packed + i / kPerByte);
      } else {
        __m128i codes = _mm_set1_epi8(3);
        // NoDot gives -1 in the byte of a pixel without a dot, so each size that stays off lowers
        // the code by one: 3 - 1 - 1 = 1 when a single size prints.
        for (int32_t size = 0; size < 3; ++size) codes = _mm_add_epi8(codes, block.NoDot(size, i));
        PackCodes(codes, packed + i / kPerByte);
      }
    }
    std::memcpy(call.out + x / kPerByte, packed, count / kPerByte);
  }
  PutEdgeBits<Bits>(call.out, kept, call.first, call.count);
}

}  // namespace

const ScreenKernelRow ScreenTable[] = {
    {1, Screen<1, uint8_t, true>, Screen<1, uint16_t, true>, ScreenBytes<1>},
    {2, Screen<2, uint8_t, true>, Screen<2, uint16_t, true>, ScreenBytes<2>},
    {kLayeredDots, Screen<2, uint8_t, true>, Screen<2, uint16_t, true>, ScreenBytes<2>},
    {-1, nullptr, nullptr, nullptr},
};
const ScreenKernelRow ScreenTableNoSkip[] = {
    {1, Screen<1, uint8_t, false>, Screen<1, uint16_t, false>, ScreenBytes<1>},
    {2, Screen<2, uint8_t, false>, Screen<2, uint16_t, false>, ScreenBytes<2>},
    {kLayeredDots, Screen<2, uint8_t, false>, Screen<2, uint16_t, false>, ScreenBytes<2>},
    {-1, nullptr, nullptr, nullptr},
};

const ScreenKernelRow* FindScreenKernel(const ScreenKernelRow* table, int32_t bit_per_color) {
  for (; table->bit_per_color != -1; ++table)
    if (table->bit_per_color == bit_per_color) return table;
  return nullptr;
}

void ScreenPlane::Set(const ScreenKernelRow* kernel, int32_t sample_size, const LevelTables& level_tables,
                      const DitherTile* tile, DitherOffset tile_offset) {
  kernel_ = sample_size == 1 ? kernel->kernel8 : kernel->kernel16;
  // Stays null on each early return below, which leaves Halftone with the plain kernel.
  fast_ = nullptr;
  tables_ = {};
  tables_.level_tables = level_tables;
  tables_.tile = tile;
  tables_.tile_offset = tile_offset;

  byte_tiles_ = {};
  if (sample_size != 1 || !kernel->fast8) return;
  const int32_t sizes = DotBits(kernel->bit_per_color) == 1 ? 1 : 3;
  // Compares addresses, not contents. With one shared table the second list stays empty.
  const int tables = level_tables[0] == level_tables[1] ? 1 : 2;
  for (int table = 0; table < tables; ++table)
    for (int32_t size = 0; size < sizes; ++size) {
      // The start at + size and the step of `sizes` pick out one dot size: size 1 of 3 has its
      // levels at indices 1, 4, 7 and so on.
      auto bytes = MakeByteTile(*tile, level_tables[table] + size, sizes);
      if (!bytes) return;
      byte_tiles_[table].push_back(std::move(*bytes));
    }
  // Set last, since the byte form needs the tiles of every size; a partly filled byte_tiles_ is
  // never read.
  fast_ = kernel->fast8;
}

void ScreenPlane::Halftone(uint8_t* out, const void* row, const void* intent_row, int32_t first,
                           int32_t count, int32_t line) const {
  // ScreenBytes does not test for an empty span itself and relies on this.
  if (!out || !row || count <= 0) return;
  ScreenCall call = tables_;
  call.out = out;
  call.row = row;
  call.intent_row = intent_row;
  call.first = first;
  call.count = count;
  call.line = line;
  if (fast_)
    fast_(call, byte_tiles_);
  else
    kernel_(call);
}

}  // namespace qxhr
