// Copies a rectangle of rows that the host already halftoned into the band buffers, ink by ink. Used by the
// halftone stage's worker threads; keeps nothing between calls.
#pragma once

#include <cstdint>
#include <span>

#include "common/result.h"

namespace qxhr {

// Lines count from rect.top on both sides; bytes from one line or plane to the next.
struct PlaneRange {
  std::span<const uint8_t* const> source;  // one plane per source ink
  std::span<const int32_t> source_inks;
  int32_t source_offset = 0;  // pixel of the destination line that the source lines begin with
  int32_t source_pitch = 0;
  uint8_t* destination = nullptr;
  std::span<const int32_t> inks;  // one destination plane each
  int32_t pitch = 0;
  int32_t plane_stride = 0;
  int32_t blocks = 1;  // copies of all planes, (source inks x plane_stride) bytes apart
  QxhrRect rect{};     // pixels and lines of the destination
};

class PlaneRangeCopier {
 public:
  explicit PlaneRangeCopier(int bits_per_pixel) : bits_(bits_per_pixel) {}  // 1 or 2

  // Destination pixel x takes source pixel x - source_offset, 0 where the source line has none. Other pixels
  // of the two edge bytes become 0. Inks that the source lacks are left alone.
  Result Copy(const PlaneRange& range) const;

 private:
  int bits_;
};

}  // namespace qxhr
