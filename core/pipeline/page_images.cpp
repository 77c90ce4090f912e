#include "core/pipeline/page_images.h"

#include <cstdlib>

namespace qxhr {

bool HasObjectTypes(const IMAGE_INFO& image) {
  return std::abs(image.data_type) == QXHR_DATA_MONO && image.p_data_ch_code[0] == QXHR_CH_OBJECT_TYPES;
}

bool IsPicture(const IMAGE_INFO& image) {
  const int32_t code = image.p_data_ch_code[0];
  const bool is_mask = code == QXHR_CH_CONVERSION || code == QXHR_CH_MARKED_MONO;
  return !HasObjectTypes(image) && !is_mask;
}

std::array<IMAGE_INFO, kMaxImages> ModuleImages(const HSCtrl& page) {
  std::array<IMAGE_INFO, kMaxImages> images = page.images;
  for (IMAGE_INFO& image : images) {
    if (HSCtrl::HostSampleBytes(image) == 1) continue;
    image.data_type = -image.data_type;
    image.bytes_for_next_pixel = image.data_ch_num;
  }
  return images;
}

}  // namespace qxhr
