// Halftoning by a threshold tile. An engine keeps one ScreenPlane per screened ink and calls it per line;
// the plain kernels behind it are listed by bits per pixel in ScreenTable.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

namespace qxhr {

// Thresholds on the 0 to 4095 scale. 8192 may be added to every entry: the test is bit 12 of (entry - level).
// Each row continues for at least 3 entries behind `width`, since groups of four never wrap.
struct DitherTile {
  int32_t width = 0;  // at least 4
  int32_t height = 0;
  int32_t x_shift = 0;                // columns added for each tile passed downwards
  int32_t y_shift = 0;                // rows added for each tile passed to the right; below `height`
  const uint16_t* entries = nullptr;  // height * stride
  int32_t stride = 0;
};
struct DitherOffset {
  int32_t x = 0;
  int32_t y = 0;
};

// Dot levels by input value, 4080 = full coverage: one int32 a value for one bit, three for two bits. The
// second table serves pixels with kIntentSecondLevels. 256 rows for 8-bit planes, 65536 for 16-bit ones.
using LevelTables = std::array<const int32_t*, 2>;

struct ScreenCall {
  uint8_t* out = nullptr;            // packed codes, first pixel in the highest bits
  const void* row = nullptr;         // samples of the plane
  const void* intent_row = nullptr;  // samples of the same width, or null
  LevelTables level_tables{};
  const DitherTile* tile = nullptr;
  DitherOffset tile_offset;
  int32_t first = 0;  // span in samples
  int32_t count = 0;
  int32_t line = 0;  // source line number
};
using ScreenKernel = void (*)(const ScreenCall& call);

// For every tile entry the largest input value whose level is not above it: a larger value makes the dot.
using ByteTile = std::vector<uint8_t>;
// By level table and dot size. The second table's are missing when it is the first one again.
using ByteTiles = std::array<std::vector<ByteTile>, 2>;
using ByteScreenKernel = void (*)(const ScreenCall& call, const ByteTiles& tiles);

struct ScreenKernelRow {
  int32_t bit_per_color;  // -1 ends the table
  ScreenKernel kernel8;
  ScreenKernel kernel16;
  ByteScreenKernel fast8;  // makes the dots of kernel8 where the levels allow ByteTiles; null: there is none
};
extern const ScreenKernelRow ScreenTable[];        // blank groups of four pixels stay blank
extern const ScreenKernelRow ScreenTableNoSkip[];  // for grey, where 0 is black, and mono device-ink jobs

// Null when the table has no such row.
const ScreenKernelRow* FindScreenKernel(const ScreenKernelRow* table, int32_t bit_per_color);

// One screened ink of a job, with the look-up tables that make it fast.
class ScreenPlane {
 public:
  // Builds the tables: once per job, not per line. Everything shown stays alive and unchanged until the next
  // call. `sample_size`: bytes a plane sample, 1 or 2.
  void Set(const ScreenKernelRow* kernel, int32_t sample_size, const LevelTables& level_tables,
           const DitherTile* tile, DitherOffset tile_offset);

  // `row` and `intent_row` hold samples of `sample_size`; a null row or output is left out.
  void Halftone(uint8_t* out, const void* row, const void* intent_row, int32_t first, int32_t count,
                int32_t line) const;

 private:
  ScreenKernel kernel_ = nullptr;
  ByteScreenKernel fast_ = nullptr;
  ScreenCall tables_;
  ByteTiles byte_tiles_;  // for fast_
};

}  // namespace qxhr
