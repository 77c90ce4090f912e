/*
 * Cuts 16-bit samples down to bytes, adding noise to each so that the dropped lower byte decides
 * how often the next level is taken. The noise follows from the pixel's place on the page, so
 * bands and threads may divide it anywhere without a seam. Each thread fills a noise row of its
 * own and writes separate rows of one shared copy, to which the bitmap is pointed at the end.
 */
#include "core/pipeline/sample_reducer.h"

#include <array>
#include <span>

namespace qxhr {
namespace {

constexpr uint32_t kSeed = 111;     // of the page's first pixel
constexpr int32_t kFewestRows = 8;  // of a thread
constexpr size_t kLanes = 8;  // independent generators, so that one step need not wait for the one before

// Any number of steps of the noise generator at once: s * factor + offset, modulo 2^32.
struct Steps {
  uint32_t factor = 1;
  uint32_t offset = 0;
  uint32_t operator()(uint32_t state) const { return state * factor + offset; }
};

// Squares the step again and again and joins the powers that the bits of `count` name: 5 steps are
// 1 and 4 together. 0 steps leave a state as it is.
constexpr Steps StepsOf(uint64_t count) {
  Steps all;
  for (Steps power{48828125, 1}; count > 0; count >>= 1) {
    if (count & 1) all = {all.factor * power.factor, all.offset * power.factor + power.offset};
    power = {power.factor * power.factor, power.offset * power.factor + power.offset};
  }
  return all;
}

// One byte a pixel: the generator's highest ones.
void FillNoise(uint32_t state, std::span<uint8_t> noise) {
  // The length of `noise` must be a multiple of kLanes, as each round writes a whole set. Byte 11
  // is lane 3 after one jump: 3 + 8 steps from `state`.
  constexpr Steps kAllLanes = StepsOf(kLanes);
  std::array<uint32_t, kLanes> lanes;
  for (size_t i = 0; i < kLanes; ++i) lanes[i] = StepsOf(i)(state);
  for (size_t x = 0; x < noise.size(); x += kLanes) {
    for (size_t i = 0; i < kLanes; ++i) {
      noise[x + i] = static_cast<uint8_t>(lanes[i] >> 24);
      lanes[i] = kAllLanes(lanes[i]);
    }
  }
}

void ReduceChannel(const uint8_t* from, int32_t from_step, uint8_t* to, int32_t to_step, int32_t width,
                   const uint8_t* noise) {
  for (int32_t x = 0; x < width; ++x, from += from_step, to += to_step) *to = ReduceSample(from, noise[x]);
}

}  // namespace

Result SampleReducer::Reduce(const IMAGE_INFO& image, const QxhrRect& band, BandBitmap& bitmap,
                             Workers& workers) {
  const int32_t width = band.right - band.left, height = band.bottom - band.top;
  const auto channels = static_cast<size_t>(image.data_ch_num);
  const uint64_t page_width = static_cast<uint64_t>(image.image_size_x);
  const size_t pitch = static_cast<size_t>(width) * channels;
  const size_t noise_size = (static_cast<size_t>(width) + kLanes - 1) / kLanes * kLanes;
  samples_.assign(pitch * static_cast<size_t>(height), 0);
  noise_.resize(noise_size * static_cast<size_t>(workers.count()));

  const auto reduce_rows = [&](int32_t first, int32_t end, int thread) -> Result {
    const std::span<uint8_t> noise =
        std::span(noise_).subspan(noise_size * static_cast<size_t>(thread), noise_size);
    for (int32_t row = first; row < end; ++row) {
      const uint64_t line = static_cast<uint64_t>(band.top) + static_cast<uint64_t>(row);
      FillNoise(StepsOf(line * page_width + static_cast<uint64_t>(band.left))(kSeed), noise);
      for (size_t c = 0; c < channels; ++c)
        if (const uint8_t* from = bitmap.At(c, 0, row))
          ReduceChannel(from, bitmap.bytes_for_next_pixel,
                        samples_.data() + static_cast<size_t>(row) * pitch + c, image.data_ch_num, width,
                        noise.data());
    }
    return 0;
  };
  const Result result = workers.Share(height, kFewestRows, reduce_rows);

  // Only now, since At() reads the 16-bit planes while rows are reduced. The new planes point into
  // samples_, which the next call overwrites.
  for (size_t c = 0; c < channels; ++c)
    if (bitmap.planes[c]) bitmap.planes[c] = samples_.data() + c;
  bitmap.bytes_for_next_line = static_cast<int32_t>(pitch);
  bitmap.bytes_for_next_pixel = image.data_ch_num;
  return result;
}

}  // namespace qxhr
