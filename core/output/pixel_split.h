// Deals the pixels of a row out in turn: output j gets the pixels j, j + ways, j + 2 x ways, ...
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace qxhr {

// 1 or 2 bits per pixel, 1 to 4 ways, leftmost pixel in the highest bits. Every output gets `out_bytes`;
// pixels behind the row's end are 0.
void SplitPixels(int bits_per_pixel, int ways, std::span<const uint8_t> row, size_t out_bytes,
                 uint8_t* const* outputs);

}  // namespace qxhr
