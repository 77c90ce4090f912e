// The black ink of a job that computes it from the room the others leave.
#pragma once

#include <algorithm>
#include <array>

#include "halftone/kernels/separation.h"

namespace qxhr::separation {

// Computed black, ink limit and dark scaling of one node's inks; `largest` is the largest channel value that
// led to the node.
template <int N>
void ConvertBlackGenSample(const BlackGenParams& params, const SepLut& lut, int32_t largest,
                           std::array<uint32_t, N>& inks) {
  std::array<uint32_t, N> amount;
  for (int i = 0; i < N; ++i) amount[i] = static_cast<uint32_t>(lut.gradation[inks[i]]);
  uint32_t& black = amount[params.gen_plane];
  const auto word = [](int32_t value) { return static_cast<uint32_t>(value); };

  if (params.gen_flags & 1) {
    uint32_t sum = 0;
    for (int i = 0; i < N; ++i)
      sum += std::min(amount[i] * word(params.reduction_rate[i]), word(params.reduction_w_min[i]));
    const uint32_t rest =
        sum < word(params.w_max) - word(params.w_min) ? word(params.w_max) - sum : word(params.w_min);
    uint32_t scaled = rest * word(params.rate);
    if (scaled > word(params.w_max_limit))
      scaled = word(params.w_max_limit);
    else if (scaled < word(params.w_min_limit))
      scaled = word(params.w_min_limit);
    black = (scaled + 2048) >> 12;
  }
  if ((params.gen_flags & 2) && largest <= params.range_max) {
    uint32_t colour_factor = 0, black_factor = 0;
    if (params.range_max != 0) {
      const int32_t at = (largest * 255 + (params.range_max >> 1)) / params.range_max;
      colour_factor = word(params.reduction_color_row[at]);
      black_factor = word(params.reduction_white_row[at]);
    }
    for (int i = 0; i < N; ++i)
      amount[i] = (amount[i] * (i == params.gen_plane ? black_factor : colour_factor) + 2048) >> 12;
  }
  for (int i = 0; i < N; ++i) inks[i] = ReadAxisCurve(amount[i], lut.inverse_gradation.data());
}

}  // namespace qxhr::separation
