// The page's images as the halftone module sees them: always 8 bits a sample. The host's 16-bit samples are
// reduced band by band (core/pipeline/sample_reducer.h).
#pragma once

#include <array>

#include "core/page/page_description.h"

namespace qxhr {

constexpr int32_t kObjectTypeChannel = 3;  // channel code

// Images that only say how others print: object types, and masks that choose conversions or switch inks off.
bool HasObjectTypes(const IMAGE_INFO& image);
bool IsPicture(const IMAGE_INFO& image);  // none of these

struct PageImages {
  PageImages() = default;
  explicit PageImages(const HSCtrl& page);  // borrows the page's channel codes

  int32_t count = 0;
  std::array<IMAGE_INFO, kMaxImages> images{};
};

}  // namespace qxhr
