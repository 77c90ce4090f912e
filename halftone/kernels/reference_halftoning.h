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

// Where the error of a pixel goes. A share is a sum of the error shifted right by 2, 3, 4 or 5.
enum Shifts : uint32_t { s2 = 1 << 2, s3 = 1 << 3, s4 = 1 << 4, s5 = 1 << 5 };
struct Share {
  enum Row { kNext, kThis } row;
  int from, to;  // distance from the pixel, both included
  uint32_t shifts;
};
// By tone: no amount or a full one; middle tones; light or dark ones; and of these the pixels that stand out
// from their neighbours, from the outer to the inner tones.
enum Tone { kFlat, kMiddle, kUsual, kRare1, kRare2, kRare3 };
using Spread = std::array<std::vector<Share>, 6>;

inline constexpr Share::Row kNext = Share::kNext, kThis = Share::kThis;

inline const Spread& SpreadOf(int ht_type, int aspect_code) {
  static const Spread even6 = {{
      {{kNext, -2, -2, s3},
       {kNext, -1, -1, s3 | s4},
       {kNext, 0, 0, s2},
       {kThis, 1, 1, s2},
       {kThis, 2, 2, s4 | s5}},
      {{kNext, -3, -3, s5},
       {kNext, -2, -2, s4},
       {kNext, -1, -1, s4 | s5},
       {kNext, 0, 0, s3 | s4},
       {kNext, 1, 1, s4},
       {kThis, 1, 1, s2},
       {kThis, 2, 2, s3},
       {kThis, 3, 4, s4 | s5}},
      {},  // like the middle tones, see below
      {{kNext, -6, -3, s5},
       {kNext, -2, -2, s4},
       {kNext, -1, 1, s3},
       {kThis, 1, 2, s3},
       {kThis, 3, 4, s4},
       {kThis, 5, 6, s5}},
      {{kNext, -7, -5, s5},
       {kNext, -4, -1, s4},
       {kNext, 0, 0, s3},
       {kNext, 1, 1, s5},
       {kThis, 1, 1, s3},
       {kThis, 2, 3, s4 | s5},
       {kThis, 4, 5, s4},
       {kThis, 6, 7, s5}},
      {{kNext, -10, -2, s5}, {kNext, -1, 0, s4}, {kThis, 1, 8, s4}, {kThis, 9, 10, s5}},
  }};
  static const Spread even5 = {{
      even6[kFlat],
      {{kNext, -3, -3, s5},
       {kNext, -2, -2, s4},
       {kNext, -1, -1, s3},
       {kNext, 0, 0, s2},
       {kNext, 1, 1, s3},
       {kThis, 1, 1, s2},
       {kThis, 2, 2, s3},
       {kThis, 3, 3, s5}},
      {{kNext, -2, -2, s4 | s5},
       {kNext, -1, -1, s3},
       {kNext, 0, 0, s2},
       {kThis, 1, 1, s2},
       {kThis, 2, 3, s3},
       {kThis, 4, 4, s5}},
      {{kNext, -4, -3, s5},
       {kNext, -2, -2, s4},
       {kNext, -1, -1, s3},
       {kNext, 0, 0, s3 | s4},
       {kNext, 1, 1, s3},
       {kThis, 1, 1, s3 | s4},
       {kThis, 2, 2, s3 | s5},
       {kThis, 3, 3, s4},
       {kThis, 4, 4, s5}},
      {{kNext, -6, -4, s5},
       {kNext, -3, -2, s4},
       {kNext, -1, -1, s4 | s5},
       {kNext, 0, 0, s3 | s4},
       {kNext, 1, 1, s4},
       {kThis, 1, 1, s3 | s4},
       {kThis, 2, 4, s4},
       {kThis, 5, 6, s5}},
      {{kNext, -9, -5, s5},
       {kNext, -4, -1, s4},
       {kNext, 0, 0, s4 | s5},
       {kNext, 1, 1, s4},
       {kThis, 1, 1, s4 | s5},
       {kThis, 2, 3, s4},
       {kThis, 4, 9, s5}},
  }};
  static const std::vector<Share> widest = {{kNext, -15, 0, s5}, {kThis, 1, 15, s5}};
  static const Spread twice_as_wide = {{
      {{kNext, -4, -3, s4},
       {kNext, -2, -2, s4 | s5},
       {kNext, -1, 0, s3},
       {kNext, 1, 1, s4 | s5},
       {kThis, 1, 1, s3},
       {kThis, 2, 2, s4 | s5},
       {kThis, 3, 4, s4}},
      {{kNext, -4, -1, s4 | s5},
       {kNext, 0, 0, s3},
       {kNext, 1, 1, s4 | s5},
       {kThis, 1, 1, s3},
       {kThis, 2, 4, s4 | s5}},
      {{kNext, -4, -3, s4}, {kNext, -2, 0, s3}, {kNext, 1, 1, s4}, {kThis, 1, 3, s3}, {kThis, 4, 4, s4}},
      {{kNext, -10, -5, s5}, {kNext, -4, 1, s4}, {kThis, 1, 4, s4}, {kThis, 5, 10, s5}},
      {{kNext, -12, -3, s5}, {kNext, -2, 1, s4}, {kThis, 1, 2, s4}, {kThis, 3, 12, s5}},
      widest,
  }};
  static const Spread four_times_as_wide = {{
      {{kNext, -2, -2, s5},
       {kNext, -1, -1, s4},
       {kNext, 0, 0, s3},
       {kNext, 1, 1, s4},
       {kThis, 1, 1, s2},
       {kThis, 2, 4, s3}},
      {{kNext, -4, -2, s5},
       {kNext, -1, -1, s3},
       {kNext, 0, 0, s3 | s4 | s5},
       {kNext, 1, 1, s4},
       {kThis, 1, 1, s3 | s4},
       {kThis, 2, 3, s3},
       {kThis, 4, 4, s4}},
      {{kNext, -2, -1, s4}, {kNext, 0, 0, s3 | s4}, {kNext, 1, 1, s4}, {kThis, 1, 1, s2}, {kThis, 2, 4, s3}},
      {{kNext, -10, -2, s5},
       {kNext, -1, -1, s4},
       {kNext, 0, 0, s3},
       {kNext, 1, 1, s4 | s5},
       {kThis, 1, 1, s3},
       {kThis, 2, 2, s4},
       {kThis, 3, 10, s5}},
      {{kNext, -11, -2, s5},
       {kNext, -1, -1, s4},
       {kNext, 0, 0, s4 | s5},
       {kNext, 1, 1, s4},
       {kThis, 1, 1, s4 | s5},
       {kThis, 2, 2, s4},
       {kThis, 3, 12, s5}},
      widest,
  }};
  static const Spread twice_as_high = {{
      {{kNext, -2, -1, s3}, {kNext, 0, 0, s2}, {kNext, 1, 1, s3}, {kThis, 1, 1, s3 | s5}, {kThis, 2, 2, s3}},
      even5[kMiddle],
      {{kNext, -2, -2, s5},
       {kNext, -1, 0, s2},
       {kNext, 1, 1, s4},
       {kThis, 1, 1, s2},
       {kThis, 2, 2, s3},
       {kThis, 3, 3, s5}},
      {{kNext, -3, -2, s4},
       {kNext, -1, -1, s3},
       {kNext, 0, 0, s2},
       {kNext, 1, 1, s3},
       {kThis, 1, 1, s2},
       {kThis, 2, 2, s4},
       {kThis, 3, 4, s5}},
      {{kNext, -4, -3, s5},
       {kNext, -2, -1, s4},
       {kNext, 0, 0, s2},
       {kNext, 1, 1, s4},
       {kThis, 1, 1, s2},
       {kThis, 2, 2, s3},
       {kThis, 3, 3, s4},
       {kThis, 4, 5, s5}},
      {{kNext, -8, -4, s5},
       {kNext, -3, -2, s4},
       {kNext, -1, 1, s4 | s5},
       {kThis, 1, 2, s4 | s5},
       {kThis, 3, 3, s4},
       {kThis, 4, 8, s5}},
  }};
  switch (aspect_code) {
    case 2:
      return twice_as_wide;
    case 3:
      return four_times_as_wide;
    case 4:
      return twice_as_high;
    default:
      return ht_type == 6 ? even6 : even5;
  }
}

inline constexpr int32_t kFullDot = 16320;

struct Diffusion {
  int bits;
  int dot;  // the code that it places; 1 with one bit a pixel
  int ht_type;
  int aspect_code;
};

// One line of one plane.
inline void Diffuse(const Diffusion& kind, const EdCall& call) {
  if (call.count <= 0) return;
  const auto [bits, dot, ht_type, aspect_code] = kind;
  const Spread& spread = SpreadOf(ht_type, aspect_code);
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

    const bool dark = amount >= 8192;
    const int32_t rest = dark ? kFullDot - amount : amount;
    const bool rare = (code != 0) != dark;
    const Tone pixel_tone = rest == 0    ? kFlat
                            : rest > 576 ? kMiddle
                            : !rare      ? (ht_type == 6 && aspect_code == 1 ? kMiddle : kUsual)
                            : rest > 320 ? kRare1
                            : rest > 128 ? kRare2
                                         : kRare3;
    for (const Share& share : spread[pixel_tone]) {
      int32_t part = 0;
      for (int shift = 2; shift <= 5; ++shift) part += share.shifts >> shift & 1 ? error >> shift : 0;
      for (int d = share.from; d <= share.to; ++d) {
        (share.row == kNext ? next : carried)[at(x + d)] += part;
        if (share.row == kThis && d >= 3) behind[at(x + d)] += part;
      }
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
