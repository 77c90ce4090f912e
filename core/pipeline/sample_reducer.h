// 16-bit samples to 8 bits, with a noise that hides the steps between the 256 levels. One object an image;
// the noise follows the page's pixels, however the page is cut into bands.
#pragma once

#include <cstdint>
#include <vector>

#include "common/platform.h"
#include "core/pipeline/band_records.h"

namespace qxhr {

constexpr uint32_t kNearestLevel = 128;  // in place of a noise

// One little-endian sample; `noise` is 0 to 255.
constexpr uint8_t ReduceSample(const uint8_t* from, uint32_t noise) {
  const uint32_t sample = from[0] | from[1] << 8;
  return static_cast<uint8_t>((sample + noise - (sample >> 8)) >> 8);
}

class SampleReducer {
 public:
  // The bitmap then describes the 8-bit copy, its samples side by side; null planes stay null and their bytes
  // 0.
  Result Reduce(const IMAGE_INFO& image, const QxhrRect& band, BandBitmap& bitmap, Workers& workers);

 private:
  std::vector<uint8_t> samples_;
  std::vector<uint8_t> noise_;
};

}  // namespace qxhr
