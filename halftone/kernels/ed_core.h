// What the plain and the fast error diffusion share: scales and the tone of a pixel.
#pragma once

#include <cstdint>

#include "halftone/kernels/ed_spread.h"

namespace qxhr {

constexpr int32_t kFullDot = 16320;  // error unit: 4080 of a dot level * 4
constexpr int32_t kHalfTone = 8192;

// The ink amount of a pixel in error units; the smallest levels count as none.
constexpr int32_t EdAmount(int32_t level) { return level < 8 ? 0 : 4 * level; }

// How far an amount is from an even tone, where no pixel differs from its neighbours.
constexpr int32_t FromEvenTone(int32_t amount) { return amount < kHalfTone ? amount : kFullDot - amount; }
constexpr int32_t kNearTone = 576;

constexpr EdTone ToneOf(int32_t amount, bool has_dot) {
  const int32_t distance = FromEvenTone(amount);
  if (distance == 0) return kToneFlat;
  if (distance > kNearTone) return kToneFar;
  if (has_dot == (amount >= kHalfTone)) return kToneCommon;
  return distance > 320 ? kToneRare1 : distance > 128 ? kToneRare2 : kToneRare3;
}

}  // namespace qxhr
