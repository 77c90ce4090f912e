// How error diffusion spreads a pixel's error: the weights of every resolution ratio and tone.
#pragma once

#include <array>
#include <cstdint>

namespace qxhr {

// Weights in 64ths of the error for one tone. A weight is a sum of 16, 8, 4 and 2, and its share is the sum
// of error >> 2, 3, 4 and 5: each rounds down by itself.
struct ToneSpread {
  int next_from;                 // first pixel of the next line, relative to this one
  std::array<uint8_t, 17> next;  // from there on, up to pixel + 1
  std::array<uint8_t, 15> cur;   // the pixels behind this one

  constexpr int Total() const {
    int sum = 0;
    for (const int weight : next) sum += weight;
    for (const int weight : cur) sum += weight;
    return sum;
  }
};

// By the distance from an even tone: none; far; near for the common dot or gap; near for the rare one.
enum EdTone { kToneFlat, kToneFar, kToneCommon, kToneRare1, kToneRare2, kToneRare3, kTones };
using EdSpread = std::array<ToneSpread, kTones>;

// Page resolutions, across : down. Halftone types 5 and 6 differ at equal ones only.
enum EdRatio { kRatio11Ht6, kRatio11Ht5, kRatio21, kRatio41, kRatio12, kEdRatios };

constexpr int32_t Share(int32_t error, int weight) {
  return (weight & 16 ? error >> 2 : 0) + (weight & 8 ? error >> 3 : 0) + (weight & 4 ? error >> 4 : 0) +
         (weight & 2 ? error >> 5 : 0);
}

inline constexpr std::array<EdSpread, kEdRatios> kEdSpreads = {{
    // kRatio11Ht6
    {{
        {-2, {8, 12, 16}, {16, 6}},
        {-3, {2, 4, 6, 12, 4}, {16, 8, 6, 6}},
        {-3, {2, 4, 6, 12, 4}, {16, 8, 6, 6}},
        {-6, {2, 2, 2, 2, 4, 8, 8, 8}, {8, 8, 4, 4, 2, 2}},
        {-7, {2, 2, 2, 4, 4, 4, 4, 8, 2}, {8, 6, 6, 4, 4, 2, 2}},
        {-10, {2, 2, 2, 2, 2, 2, 2, 2, 2, 4, 4}, {4, 4, 4, 4, 4, 4, 4, 4, 2, 2}},
    }},
    // kRatio11Ht5
    {{
        {-2, {8, 12, 16}, {16, 6}},
        {-3, {2, 4, 8, 16, 8}, {16, 8, 2}},
        {-2, {6, 8, 16}, {16, 8, 8, 2}},
        {-4, {2, 2, 4, 8, 12, 8}, {12, 10, 4, 2}},
        {-6, {2, 2, 2, 4, 4, 6, 12, 4}, {12, 4, 4, 4, 2, 2}},
        {-9, {2, 2, 2, 2, 2, 4, 4, 4, 4, 6, 4}, {6, 4, 4, 2, 2, 2, 2, 2, 2}},
    }},
    // kRatio21
    {{
        {-4, {4, 4, 6, 8, 8, 6}, {8, 6, 4, 4}},
        {-4, {6, 6, 6, 6, 8, 6}, {8, 6, 6, 6}},
        {-4, {4, 4, 8, 8, 8, 4}, {8, 8, 8, 4}},
        {-10, {2, 2, 2, 2, 2, 2, 4, 4, 4, 4, 4, 4}, {4, 4, 4, 4, 2, 2, 2, 2, 2, 2}},
        {-12, {2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 4, 4, 4, 4}, {4, 4, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2}},
        {-15,
         {2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2},
         {2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2}},
    }},
    // kRatio41
    {{
        {-2, {2, 4, 8, 4}, {16, 8, 8, 8}},
        {-4, {2, 2, 2, 8, 14, 4}, {12, 8, 8, 4}},
        {-2, {4, 4, 12, 4}, {16, 8, 8, 8}},
        {-10, {2, 2, 2, 2, 2, 2, 2, 2, 2, 4, 8, 6}, {8, 4, 2, 2, 2, 2, 2, 2, 2, 2}},
        {-11, {2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 4, 6, 4}, {6, 4, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2}},
        {-15,
         {2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2},
         {2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2}},
    }},
    // kRatio12
    {{
        {-2, {8, 8, 16, 8}, {10, 8}},
        {-3, {2, 4, 8, 16, 8}, {16, 8, 2}},
        {-2, {2, 16, 16, 4}, {16, 8, 2}},
        {-3, {4, 4, 8, 16, 8}, {16, 4, 2, 2}},
        {-4, {2, 2, 4, 4, 16, 4}, {16, 8, 4, 2, 2}},
        {-8, {2, 2, 2, 2, 2, 4, 4, 6, 6, 6}, {6, 6, 4, 2, 2, 2, 2, 2}},
    }},
}};

// A misprinted weight would show in the totals.
constexpr bool TotalsAreRight() {
  constexpr int kTotal[kTones] = {58, 64, 64, 64, 64, 62};
  for (const EdSpread& spread : kEdSpreads)
    for (int tone = 0; tone < kTones; ++tone)
      if (spread[tone].Total() != kTotal[tone]) return false;
  return true;
}
static_assert(TotalsAreRight());

}  // namespace qxhr
