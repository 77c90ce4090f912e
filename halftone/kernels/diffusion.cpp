// Error diffusion by the rule itself, one plane and line a call, and its selection tables. The fast form of
// EdPlaneSet (ed_lanes.h) gives the same dots and errors.
#include "halftone/kernels/diffusion.h"

#include <array>

#include "halftone/kernels/ed_core.h"
#include "halftone/kernels/separation.h"
#include "halftone/kernels/tile_walk.h"

namespace qxhr {
namespace {

// The errors around pixel x while a line is scanned: one row of cells serves this line and the next.
struct Running {
  // These are kept apart because the cells of x + 1 and beyond still belong to this line's input
  // while shares for the next line already arrive for them.
  int32_t next[4];  // next line, pixels x - 2 to x + 1
  int32_t cur[2];   // this line, pixels x + 1 and x + 2
};

template <int Ratio, int Tone>
void SpreadError(int32_t error, int32_t* cell, int32_t step, Running& running) {
  // Tone and ratio are template arguments, so the weights are constants and the loops unroll into
  // plain additions. A zero weight touches no cell.
  constexpr const ToneSpread& kTone = kEdSpreads[Ratio][Tone];
#pragma GCC unroll 32
  for (int i = 0; i < static_cast<int>(kTone.next.size()); ++i) {
    const int at = kTone.next_from + i;
    // Cells from x - 3 leftwards already hold the next line's errors and take their share
    // directly. Nearer ones wait in `running`, which ends at x + 1, so the weights must not reach
    // further right.
    if (kTone.next[i] != 0) (at < -2 ? cell[at * step] : running.next[at + 2]) += Share(error, kTone.next[i]);
  }
#pragma GCC unroll 32
  for (int i = 0; i < static_cast<int>(kTone.cur.size()); ++i) {
    // Cells from x + 3 on still hold this line's errors, so shares that reach that far are added
    // in place.
    if (kTone.cur[i] != 0) (i < 2 ? running.cur[i] : cell[(i + 1) * step]) += Share(error, kTone.cur[i]);
  }
}

template <int Ratio>
void SpreadByTone(EdTone tone, int32_t error, int32_t* cell, int32_t step, Running& running) {
  switch (tone) {
    case kToneFlat:
      return SpreadError<Ratio, kToneFlat>(error, cell, step, running);
    case kToneFar:
      return SpreadError<Ratio, kToneFar>(error, cell, step, running);
    case kToneCommon:
      return SpreadError<Ratio, kToneCommon>(error, cell, step, running);
    case kToneRare1:
      return SpreadError<Ratio, kToneRare1>(error, cell, step, running);
    case kToneRare2:
      return SpreadError<Ratio, kToneRare2>(error, cell, step, running);
    default:
      return SpreadError<Ratio, kToneRare3>(error, cell, step, running);
  }
}

// The pixel's code: 0, the dot code K, or with two bits a larger size that the tile asks for.
template <int Bits, int K>
int Decide(const EdCall& call, const int32_t* levels, int32_t value, int32_t entry, int32_t amount,
           int32_t sum) {
  // Rounds the amount to one of 256 steps: 8160 gives 8192 >> 6 = 128, and 16320 gives 255. The
  // second table, 256 further on, applies when the tile asks for this dot.
  const int32_t* thresholds = call.threshold_tables + ((amount + 32) >> 6);
  if constexpr (Bits == 1) return thresholds[IsAbove(levels[0], entry) ? 256 : 0] < sum;

  // Counts the sizes that the tile asks for. With K = 2, a count of 3 is printed at once, 2 uses
  // the second threshold table and 0 or 1 the first; those last cases print 2 or nothing, never
  // size 1.
  const int by_tile = value == 0 ? 0
                                 : int{IsAbove(levels[0], entry)} + int{IsAbove(levels[1], entry)} +
                                       int{IsAbove(levels[2], entry)};
  if (by_tile > K) return by_tile;
  return thresholds[by_tile == K ? 256 : 0] < sum ? K : 0;
}

template <int Bits, int K, int Ratio>
void Diffuse(const EdCall& call) {
  if (call.count <= 0) return;
  constexpr int32_t kPerByte = 8 / Bits;
  constexpr int32_t kLevels = Bits == 1 ? 1 : 3;
  const int32_t step = call.error_step;
  const int32_t end = call.first + call.count;
  // Starts at the byte that holds the first pixel: pixel 13 gives 8 with one bit and 12 with two.
  // That is a multiple of four, so `entries` is set before its first use. Skipped pixels leave
  // zero bits in that byte.
  const int32_t start = call.first / kPerByte * kPerByte;
  TileWalk walk(*call.tile, call.tile_offset, start, call.line);
  const uint16_t* entries = nullptr;

  int32_t* cell = call.error_row + static_cast<ptrdiff_t>(call.first) * step;
  Running running = {{0, 0, 0, 0}, {cell[0], cell[step]}};
  unsigned codes = 0;
  for (int32_t x = start; x < end; ++x) {
    if (x % 4 == 0) entries = call.tile->entries + walk.Take(4).start;
    if (x < call.first) continue;

    // Pixel x - 3 leaves the window and must be stored before SpreadByTone, which may add further
    // shares to it.
    cell[-3 * step] = running.next[0];
    const int32_t carried = running.cur[0];
    // The window moves on by one pixel. Cell x + 2 is complete for direct shares now, as later
    // ones reach it through `cur`.
    running = {{running.next[1], running.next[2], running.next[3], 0}, {running.cur[1], cell[2 * step]}};

    const int32_t value = call.row[x];
    const bool second = call.intent_row && (call.intent_row[x] & kIntentSecondLevels);
    const int32_t* levels = call.level_tables[second] + value * kLevels;
    const int32_t amount = EdAmount(levels[Bits == 1 ? 0 : K - 1]);
    int32_t error = amount + carried;
    const int code = Decide<Bits, K>(call, levels, value, entries[x % 4], amount, error);
    // Any printed code takes off one full dot, larger sizes too. An error of 10000 becomes 10000 -
    // 16320 = -6320 and makes the following dots less likely.
    if (code != 0) error -= kFullDot;
    SpreadByTone<Ratio>(ToneOf(amount, code != 0), error, cell, step, running);
    cell += step;

    const int32_t in_byte = x % kPerByte;
    // The leftmost pixel takes the highest bits: with two bits, pixel 1 of a byte is shifted by (4
    // - 1 - 1) * 2 = 4.
    codes |= static_cast<unsigned>(code) << (kPerByte - 1 - in_byte) * Bits;
    if (in_byte == kPerByte - 1 || x == end - 1) {
      call.out[x / kPerByte] = static_cast<uint8_t>(codes);
      codes = 0;
    }
  }
  // `cell` now stands at `end`, so the three waiting errors go to the last three pixels; the share
  // for the pixel after them is dropped.
  for (int i = 0; i < 3; ++i) cell[(i - 3) * step] = running.next[i];
}

template <int Bits, int K, EdRatio Ratio>
constexpr EdKernelRow MakeRow(int32_t aspect_code) {
  return {K - 1, aspect_code, Diffuse<Bits, K, Ratio>, Bits, Ratio};
}

// The rows of the dot codes K, four each; Ratio11 serves equal resolutions.
template <int Bits, EdRatio Ratio11, int... K>
constexpr auto kTable = [] {
  // The extra row stays zero, and its aspect code of 0 ends the table: three dot codes make 13
  // rows.
  std::array<EdKernelRow, 4 * sizeof...(K) + 1> rows{};
  int i = 0;
  ((rows[i++] = MakeRow<Bits, K, Ratio11>(1), rows[i++] = MakeRow<Bits, K, kRatio21>(2),
    rows[i++] = MakeRow<Bits, K, kRatio41>(3), rows[i++] = MakeRow<Bits, K, kRatio12>(4)),
   ...);
  return rows;
}();

}  // namespace

const EdKernelTable EdTable1BitHt6 = kTable<1, kRatio11Ht6, 1>.data();
const EdKernelTable EdTable1BitHt5 = kTable<1, kRatio11Ht5, 1>.data();
const EdKernelTable EdTable2BitHt6 = kTable<2, kRatio11Ht6, 1, 2, 3>.data();
const EdKernelTable EdTable2BitHt5 = kTable<2, kRatio11Ht5, 1, 2, 3>.data();

static const EdKernelRow* FindEdTable(HalftoneType type, bool one_bit) {
  switch (type) {
    case kHalftoneDiffusion5:
      return one_bit ? EdTable1BitHt5 : EdTable2BitHt5;
    case kHalftoneDiffusion6:
      return one_bit ? EdTable1BitHt6 : EdTable2BitHt6;
    default:
      return nullptr;
  }
}

const EdKernelRow* FindEdKernel(int32_t bit_per_color, int32_t ht_type, int32_t smallest_level,
                                int32_t aspect_code) {
  if (aspect_code == 0 || (bit_per_color != 1 && bit_per_color != 2)) return nullptr;
  const bool one_bit = bit_per_color == 1;
  // An unknown type gives a null table, which the loop's test turns into a null result.
  const EdKernelRow* row = FindEdTable(static_cast<HalftoneType>(ht_type), one_bit);
  for (; row && row->aspect_code != 0; ++row)
    if (row->aspect_code == aspect_code && (one_bit || row->smallest_level == smallest_level)) return row;
  return nullptr;
}

}  // namespace qxhr
