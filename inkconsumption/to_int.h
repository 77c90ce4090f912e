// Numbers of the model become counts and amounts: truncated toward zero, the nearest limit when they are out
// of range, 0 for no number.
#pragma once

#include <cmath>
#include <limits>

namespace velora {

template <class Int>
Int ToInt(double value) {
  using Limits = std::numeric_limits<Int>;
  const double end = std::ldexp(1.0, Limits::digits);  // the first value above the range
  if (std::isnan(value)) return 0;
  if (value >= end) return Limits::max();
  if (value <= -end) return Limits::min();
  return static_cast<Int>(value);
}

}  // namespace velora
