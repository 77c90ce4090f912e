// Puts the rasters of several heads together again: the inverse of pass_reorder.h.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "common/result.h"

namespace qxhr {

struct LayerRows {
  std::span<const uint8_t* const> layers;  // one raster per head
  QxhrRect rect;                           // pixels and lines that every one of them covers
  int32_t ways_x;
  int32_t ways_y;
  int32_t ink_count;
  int bits_per_pixel;
  int32_t line_stride;
  int32_t ink_stride;
};

struct MergedRows {
  QxhrRect rect;
  int32_t line_bytes;
  size_t ink_bytes;  // the inks' lines stand one after the other
  std::vector<uint8_t> bytes;
};

// QXHR_ERR_PARAM when no resolution is split that way.
Result MergeLayers(const LayerRows& in, MergedRows& out);

}  // namespace qxhr
