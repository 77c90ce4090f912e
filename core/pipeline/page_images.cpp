#include "core/pipeline/page_images.h"

namespace qxhr {

PageImages::PageImages(const HSCtrl& page) : count(page.image_count), images(page.images) {
  for (size_t i = 0; i < static_cast<size_t>(count); ++i) {
    IMAGE_INFO& image = images[i];
    is_16_bit[i] = image.data_type < 0;
    if (!is_16_bit[i]) continue;
    image.data_type = -image.data_type;
    image.bytes_for_next_pixel = image.data_ch_num;
  }
}

}  // namespace qxhr
