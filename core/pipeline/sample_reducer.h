// 16-bit samples to 8 bits, with a noise that hides the steps between the 256 levels. One object an image;
// the noise follows the page's pixels, however the page is cut into bands.
#pragma once

#include <cstdint>
#include <vector>

#include "common/platform.h"
#include "qxhr/qxhr.h"

namespace qxhr {

class SampleReducer {
 public:
  void StartPage();

  // The bitmap then describes the 8-bit copy, its samples side by side; null planes stay null and their bytes
  // 0. `next_line`: where the band before ended. `sample_step`: bytes from pixel to pixel in the host's
  // planes.
  Result Reduce(const IMAGE_INFO& image, int32_t sample_step, const QxhrRect& band, int32_t next_line,
                BANDBMP_INFO2& bitmap, Workers& workers);

 private:
  std::vector<uint8_t> samples_;
  std::vector<uint8_t> noise_;
  uint32_t state_ = 0;
};

}  // namespace qxhr
