// Undoes the code that VSL3 printers take their pixels in.
#pragma once

#include <cstdint>
#include <vector>

#include "common/byte_reader.h"

namespace qxhr {

struct RasterGroup {
  enum Kind : uint8_t { kCmyk = 0, kRgb = 1, kInks = 2, kMixed = 3, kGrey = 33 };
  uint8_t kind;
  size_t pixel_bytes;                       // with those that fill up a pixel of more than 4
  std::vector<std::vector<uint8_t>> lines;  // of whole pixels
};

// Lines of `width` pixels. BadResource unless the bytes are one whole group.
RasterGroup UnpackRaster(const ByteReader& group, size_t width);

}  // namespace qxhr
