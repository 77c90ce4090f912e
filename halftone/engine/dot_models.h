// Dot models: how much of each dot size every ink prints at each input level.
#pragma once

#include <cstdint>
#include <vector>

#include "halftone/engine/resources.h"

namespace qxhr {

struct DotModelInk {
  int32_t ink_code = 0;
  int32_t level_count = 0;           // input levels; usable tables say 256
  int32_t full_amount = 0;           // the amount of full coverage; usable tables say 4080
  int32_t amount_stride = 0;         // bytes from one amount to the next
  std::vector<int32_t> size_weight;  // relative ink of one dot, by dot size: 1 to 6 sizes
  DoubleGamma double_gamma;
  ByteReader amounts;  // 16-bit amount of level l and size k at amount_stride x (l + 256 x k)
};

struct DotModelSet {
  int32_t cumulative = -1;  // 0 or 1; -1: the resource does not say
  std::vector<DotModelInk> inks;
  const DotModelInk* Find(int32_t ink_code) const;  // null: the set lacks the ink
};

// Throws BadResource.
DotModelSet OZR_LoadDotModelSet(EngineResourceCache& cache, int32_t list_id);

}  // namespace qxhr
