// A transform tied to one buffer layout: prepares each step for the buffers' samples and takes rows through
// all of them. cmm.cpp makes one for CMM_CreatePixelTransform.
#pragma once

#include <cstdint>
#include <vector>

#include "halftone/icc/cmm.h"
#include "halftone/icc/rows.h"
#include "halftone/icc/transform.h"

namespace qxhr::icc {

class PixelTransform {
 public:
  // Borrows the transform. `flags` are CMM_PIXEL_*; throws CmmError for a format that doesn't fit.
  PixelTransform(const Transform& transform, const CMM_BUFFER_FORMAT& format, int32_t flags);

  // In place only when both sides have samples of one width. Throws CMM_ERR_PARAM when no row translates
  // the transform.
  void Translate(int32_t rows, const void* in, void* out);

 private:
  struct Stretch {  // from one buffer to the next
    Step step;
    RowFunction row = nullptr;
    std::vector<uint16_t> swapped;  // a big-endian input row in the machine's order
    std::vector<uint16_t> behind;   // what the next step reads; empty behind the last
  };
  static void TranslateRow(Stretch& stretch, const void* in, void* out);

  CMM_BUFFER_FORMAT format_;
  std::vector<Stretch> stretches_;
};

}  // namespace qxhr::icc

struct CMM_PIXEL_TRANSFORM : qxhr::icc::PixelTransform {
  using PixelTransform::PixelTransform;
};
