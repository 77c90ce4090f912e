// The rules of screening and error diffusion told pixel by pixel: slow, and meant to be read. Tests hold
// every halftoning kernel against it. It shares nothing with the kernels but their records.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include "halftone/kernels/diffusion.h"

namespace qxhr::reference {

// The thresholds under pixels `start` (a multiple of 4) to `end` - 1 of a line. Groups of four never wrap
// inside; the next tile to the right lies y_shift rows lower.
inline std::vector<int32_t> TileEntries(const DitherTile& tile, DitherOffset offset, int32_t start,
                                        int32_t end, int32_t line) {
  const int32_t down = line + offset.y, across = start + offset.x;
  int32_t column = (across + down / tile.height * tile.x_shift) % tile.width;
  int32_t row = (down + across / tile.width * tile.y_shift) % tile.height;
  std::vector<int32_t> entries;
  for (int32_t x = start; x < end; x += 4) {
    for (int i = 0; i < 4; ++i) entries.push_back(tile.entries[row * tile.stride + column + i]);
    column += 4;
    if (column >= tile.width) {
      column -= tile.width;
      row += tile.y_shift;
      if (row >= tile.height) row -= tile.height;
    }
  }
  return entries;
}

// How many of a pixel's dot levels lie above the threshold. Both may be off by a multiple of 8192.
inline int CountLevelsAbove(int32_t threshold, const int32_t* levels, int count) {
  return static_cast<int>(std::count_if(levels, levels + count, [&](int32_t level) {
    return static_cast<uint32_t>(threshold - level) >> 12 & 1;
  }));
}

inline void PutCode(uint8_t* out, int32_t x, int bits, int code) {
  const int shift = 8 - bits - x * bits % 8;
  uint8_t& byte = out[x * bits / 8];
  byte = static_cast<uint8_t>((byte & ~(((1 << bits) - 1) << shift)) | code << shift);
}

// Levels of input value v: one a value for one bit, three for two bits.
template <class Sample>
const int32_t* LevelsOf(const LevelTables& tables, int bits, const Sample* row, const Sample* intents,
                        int32_t x) {
  const bool second = intents && (intents[x] & 0x40);
  return tables[second ? 1 : 0] + (bits == 1 ? 1 : 3) * int32_t{row[x]};
}

template <class Sample>
void Screen(const ScreenCall& call, int bits, bool skip_blank) {
  if (call.count <= 0) return;
  const auto* row = static_cast<const Sample*>(call.row);
  const auto* intents = static_cast<const Sample*>(call.intent_row);
  const int32_t in_byte = 8 / bits, end = call.first + call.count;
  const int32_t start = call.first / in_byte * in_byte;
  const std::vector<int32_t> entries = TileEntries(*call.tile, call.tile_offset, start, end, call.line);
  for (int32_t x = call.first; x < end; ++x) {
    const Sample* group = row + x / 4 * 4;
    const bool blank = std::all_of(group, group + 4, [](Sample v) { return v == 0; });
    const int32_t* levels = LevelsOf(call.level_tables, bits, row, intents, x);
    const int code = CountLevelsAbove(entries[x - start], levels, bits == 1 ? 1 : 3);
    PutCode(call.out, x, bits, skip_blank && blank ? 0 : code);
  }
  for (int32_t x = end; x % in_byte != 0; ++x) PutCode(call.out, x, bits, 0);  // dots before the span stay
}

// Where the error of a pixel goes, in 32nds: 6 is error / 8 + error / 16, each rounded down.
struct Shares {
  std::vector<int> next;  // pixels of the next line, the last one at x + 1
  std::vector<int> here;  // pixels of this line, from x + 1 on
};
// By tone: no amount or a full one; middle tones; light or dark ones; and of these the pixels that stand out
// from their neighbours, from the outer to the inner tones.
enum Tone { kFlat, kMiddle, kUsual, kRare1, kRare2, kRare3 };
using Spread = std::array<Shares, 6>;

inline const Spread& SpreadOf(int ht_type, int aspect_code) {
  static const Spread even6 = {{
      {{4, 6, 8, 0}, {8, 3}},
      {{1, 2, 3, 6, 2}, {8, 4, 3, 3}},
      {},  // these count as middle tones
      {{1, 1, 1, 1, 2, 4, 4, 4}, {4, 4, 2, 2, 1, 1}},
      {{1, 1, 1, 2, 2, 2, 2, 4, 1}, {4, 3, 3, 2, 2, 1, 1}},
      {{1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 0}, {2, 2, 2, 2, 2, 2, 2, 2, 1, 1}},
  }};
  static const Spread even5 = {{
      {{4, 6, 8, 0}, {8, 3}},
      {{1, 2, 4, 8, 4}, {8, 4, 1}},
      {{3, 4, 8, 0}, {8, 4, 4, 1}},
      {{1, 1, 2, 4, 6, 4}, {6, 5, 2, 1}},
      {{1, 1, 1, 2, 2, 3, 6, 2}, {6, 2, 2, 2, 1, 1}},
      {{1, 1, 1, 1, 1, 2, 2, 2, 2, 3, 2}, {3, 2, 2, 1, 1, 1, 1, 1, 1}},
  }};
  static const Spread twice_as_wide = {{
      {{2, 2, 3, 4, 4, 3}, {4, 3, 2, 2}},
      {{3, 3, 3, 3, 4, 3}, {4, 3, 3, 3}},
      {{2, 2, 4, 4, 4, 2}, {4, 4, 4, 2}},
      {{1, 1, 1, 1, 1, 1, 2, 2, 2, 2, 2, 2}, {2, 2, 2, 2, 1, 1, 1, 1, 1, 1}},
      {{1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2}, {2, 2, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1}},
      {{1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0}, {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1}},
  }};
  static const Spread four_times_as_wide = {{
      {{1, 2, 4, 2}, {8, 4, 4, 4}},
      {{1, 1, 1, 4, 7, 2}, {6, 4, 4, 2}},
      {{2, 2, 6, 2}, {8, 4, 4, 4}},
      {{1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 4, 3}, {4, 2, 1, 1, 1, 1, 1, 1, 1, 1}},
      {{1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 3, 2}, {3, 2, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1}},
      {{1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0}, {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1}},
  }};
  static const Spread twice_as_high = {{
      {{4, 4, 8, 4}, {5, 4}},
      {{1, 2, 4, 8, 4}, {8, 4, 1}},
      {{1, 8, 8, 2}, {8, 4, 1}},
      {{2, 2, 4, 8, 4}, {8, 2, 1, 1}},
      {{1, 1, 2, 2, 8, 2}, {8, 4, 2, 1, 1}},
      {{1, 1, 1, 1, 1, 2, 2, 3, 3, 3}, {3, 3, 2, 1, 1, 1, 1, 1}},
  }};
  static const Spread* const by_aspect[] = {&twice_as_wide, &four_times_as_wide, &twice_as_high};
  if (aspect_code != 1) return *by_aspect[aspect_code - 2];
  return ht_type == 6 ? even6 : even5;
}

inline constexpr int32_t kFullDot = 16320;

struct Diffusion {
  int bits;
  int dot;  // the code that it places; 1 with one bit a pixel
  int ht_type;
  int aspect_code;
};

inline Tone ToneOf(const Diffusion& kind, int32_t amount, bool has_dot) {
  const bool dark = amount >= 8192;
  const int32_t rest = dark ? kFullDot - amount : amount;
  if (rest == 0) return kFlat;
  if (rest > 576) return kMiddle;
  if (has_dot == dark) return kind.ht_type == 6 && kind.aspect_code == 1 ? kMiddle : kUsual;
  return rest > 320 ? kRare1 : rest > 128 ? kRare2 : kRare3;
}

inline int32_t PartOf(int32_t error, int weight) {
  int32_t sum = 0;
  for (int bit = 0; bit < 4; ++bit) sum += weight >> bit & 1 ? error >> (5 - bit) : 0;
  return sum;
}

// One line of one plane.
inline void Diffuse(const Diffusion& kind, const EdCall& call) {
  if (call.count <= 0) return;
  const int bits = kind.bits, dot = kind.dot;
  const Spread& spread = SpreadOf(kind.ht_type, kind.aspect_code);
  const int32_t first = call.first, end = first + call.count, in_byte = 8 / bits;
  const int32_t start = first / in_byte * in_byte;
  const std::vector<int32_t> entries = TileEntries(*call.tile, call.tile_offset, start, end, call.line);

  // Cells `first` - kEdMargin to `end` + kEdMargin - 1, so that cell x stands at x - first + kEdMargin.
  const auto size = static_cast<size_t>(call.count + 2 * kEdMargin);
  const auto at = [&](int32_t x) { return static_cast<size_t>(x - first + kEdMargin); };
  const auto cell = [&](int32_t x) -> int32_t& { return call.error_row[x * call.error_step]; };
  std::vector<int32_t> carried(size), next(size), behind(size);
  for (int32_t x = first; x < end; ++x) carried[at(x)] = cell(x);

  for (int32_t x = start; x < first; ++x) PutCode(call.out, x, bits, 0);
  for (int32_t x = first; x < end; ++x) {
    const int32_t* levels = LevelsOf(call.level_tables, bits, call.row, call.intent_row, x);
    const int32_t level = levels[dot - 1];
    const int32_t amount = level < 8 ? 0 : 4 * level;
    const int32_t tone = (amount + 32) / 64;
    int32_t error = amount + carried[at(x)];

    const int tile_code = CountLevelsAbove(entries[x - start], levels, bits == 1 ? 1 : 3);
    int code = 0;
    if (bits == 2 && call.row[x] != 0 && tile_code > dot) {
      code = tile_code;
    } else {
      const bool second = bits == 1 ? tile_code == 1 : call.row[x] != 0 && tile_code == dot;
      if (call.threshold_tables[(second ? 256 : 0) + tone] < error) code = dot;
    }
    if (code != 0) error -= kFullDot;
    PutCode(call.out, x, bits, code);

    const auto& [to_next, to_here] = spread[ToneOf(kind, amount, code != 0)];
    const int left = 2 - static_cast<int>(to_next.size());
    for (size_t i = 0; i < to_next.size(); ++i) next[at(x + left) + i] += PartOf(error, to_next[i]);
    for (size_t i = 0; i < to_here.size(); ++i) {
      carried[at(x + 1) + i] += PartOf(error, to_here[i]);
      if (i >= 2) behind[at(x + 1) + i] += PartOf(error, to_here[i]);
    }
  }
  for (int32_t x = end; x % in_byte != 0; ++x) PutCode(call.out, x, bits, 0);

  // The row now carries the errors of the next line. Far before the span they add to what stood there; behind
  // it the cells keep their old values and what reached them from three or more pixels away.
  for (int32_t x = first - kEdMargin; x < end + kEdMargin; ++x) {
    if (x < first - 3) {
      cell(x) += next[at(x)];
    } else if (x < end) {
      cell(x) = next[at(x)];
    } else {
      cell(x) += behind[at(x)];
    }
  }
}

}  // namespace qxhr::reference
