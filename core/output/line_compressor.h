// The code that a VSL3 printer takes its pixels in: every byte of the pixels is a plane of its own, and every
// line of a plane becomes a stream of bits. The raster writer's threads call it, a group of lines each.
#pragma once

#include <cstdint>
#include <vector>

#include "common/result.h"
#include "core/output/image_view.h"

namespace qxhr {

// What the pixels hold.
enum RasterFormat : int32_t {
  kRasterCmyk = 0,
  kRasterRgb = 1,  // and a fourth byte
  kRasterGrey = 2,
  kRasterInks = 100  // + the number of inks
};

// Appends the lines as one group: a head, the length of every line's code, the codes. `merged`: the pixels
// hold the channels of several images. QXHR_ERR_PARAM for no pixels and for formats that such printers don't
// know.
Result CompressLines(const ImageView& lines, bool merged, std::vector<uint8_t>& group);

}  // namespace qxhr
