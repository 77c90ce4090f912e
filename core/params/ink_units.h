// Ink amounts exist in percent (for people) and in 1/1024 (for halftoning).
#pragma once

#include <cstdint>
#include <limits>

namespace qxhr {

constexpr int32_t kFullPercent = 100;
constexpr int32_t kFullUnits = 1024;

// Special inks; the last two have a percent parameter of their own.
constexpr int32_t kInk217 = 217;
constexpr int32_t kInk218 = 218;
constexpr int32_t kInk219 = 219;

// Public identifiers of the parameters that scale inks in percent: one value an ink, or one for all that it
// names.
enum CustomInkParam : int32_t { kAllInks = 624, kColourInks = 625, kOnlyInk218 = 626, kOnlyInk219 = 627 };

// To the nearest number, halves up; what no int32 can hold becomes the nearest that it can, NaN becomes 0.
inline int32_t RoundToInt(double value) {
  value += 0.5;
  if (value != value) return 0;
  if (value <= std::numeric_limits<int32_t>::min()) return std::numeric_limits<int32_t>::min();
  if (value >= std::numeric_limits<int32_t>::max()) return std::numeric_limits<int32_t>::max();
  return static_cast<int32_t>(value);
}

inline int32_t UnitsToPercent(int32_t units) { return RoundToInt(units * 100.0 / kFullUnits); }
inline int32_t PercentToUnits(int32_t percent) { return RoundToInt(percent * 1024.0 / kFullPercent); }

}  // namespace qxhr
