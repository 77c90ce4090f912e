// The inner loop of fast error diffusion: eight pixels a step, one of each of four planes on two lines. It is
// compiled twice, for AVX2 and for every processor, with the same results.
#pragma once

#include <cstdint>

#include "halftone/kernels/ed_spread.h"

namespace qxhr {

constexpr int kEdLanes = 8;
constexpr int kEdEntries = 2048;     // of a plane
constexpr int kEdPlaces = 256 + 32;  // of a lane

// A pixel, made ready: bits 0 to 11 amount / 4, then flags, and in the upper half the least error / 4 that
// makes no dot, less the amount.
constexpr int32_t kEdNear = 1 << 12;       // near an even tone but not on it: a rare dot or gap spreads wide
constexpr int32_t kEdDark = 1 << 13;       // such a pixel whose rare event is the gap
constexpr int32_t kEdFlat = 1 << 15;       // on an even tone
constexpr int32_t kEdIdle = 0x7FFF << 16;  // outside the span: no ink, never a dot

// The errors under way before the step of pixel x, by lane.
struct EdSums {
  alignas(32) int32_t
      next_pixel[kEdLanes];                // pixel x - 1's share for x; the other shares for x are in `ahead`
  alignas(32) int32_t ahead[4][kEdLanes];  // for this line's pixels x to x + 3, besides what their cells hold
  alignas(32) int32_t below[5][kEdLanes];  // for the next line's pixels x - 4 to x: all that they get
};

struct EdSteps {
  const int32_t* entries;  // plane after plane
  const uint16_t* places;  // of the first step's entries, kEdPlaces apart from lane to lane
  int32_t* cells[2];       // of the first step's pixel on either line, four planes side by side
  uint8_t* dots;           // a bit a lane, a byte a step
  int32_t count;
};

// Runs steps until one has a rare event, which is left undone. Returns the number of steps done.
using EdLoop = int32_t (*)(EdSums& sums, const EdSteps& steps);

struct EdLoops {
  EdLoop loop[kEdRatios][2][2];  // [ratio][with even tones][with near ones]
};
extern const EdLoops kEdLoopsAnywhere, kEdLoopsAvx2;

}  // namespace qxhr
