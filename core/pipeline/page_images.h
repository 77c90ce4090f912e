// What images are to the halftone module.
#pragma once

#include <array>

#include "core/page/page_description.h"

namespace qxhr {

// Images that only say how others print: object types, and masks that choose conversions or switch inks off.
bool HasObjectTypes(const IMAGE_INFO& image);
bool IsPicture(const IMAGE_INFO& image);  // none of these

// The page's images as the module is told of them: always 8 bits a sample, since the host's 16-bit samples
// are reduced band by band (core/pipeline/sample_reducer.h). They borrow the page's channel codes.
std::array<IMAGE_INFO, kMaxImages> ModuleImages(const HSCtrl& page);

}  // namespace qxhr
