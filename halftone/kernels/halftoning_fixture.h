// A tile, levels and thresholds for the tests of halftoning.
#pragma once

#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

#include "halftone/kernels/diffusion.h"

namespace qxhr {

// A tile that owns its entries; every row goes on in the tile to its right.
class TestTile {
 public:
  // Column x of row y gets thresholds[y * width + x] plus the bias, so `thresholds` needs width *
  // height values and each sum must fit in 16 unsigned bits.
  TestTile(int32_t width, int32_t height, int32_t x_shift, int32_t y_shift, int32_t bias,
           const std::vector<int32_t>& thresholds)
      : entries_(static_cast<size_t>(height) * (width + 4)) {
    tile_ = {width, height, x_shift, y_shift, entries_.data(), width + 4};
    for (int32_t y = 0; y < height; ++y)
      for (int32_t x = 0; x < width + 4; ++x) {
        // The four columns past the width repeat the first ones from y_shift rows further down,
        // wrapping at the bottom. In a 16 x 16 tile with y_shift 4, column 17 of row 14 takes
        // column 1 of row 18 % 16 = 2.
        const int32_t from = (y + (x < width ? 0 : y_shift)) % height * width + x % width;
        entries_[y * (width + 4) + x] = static_cast<uint16_t>(thresholds[from] + bias);
      }
  }
  // tile_ points into entries_, so a copy would go on using the entries of its source.
  TestTile(const TestTile&) = delete;
  const DitherTile& get() const { return tile_; }

 private:
  std::vector<uint16_t> entries_;
  DitherTile tile_;
};

// The thresholds 0, 16 ... 4080 of a 16 x 16 tile in a mixed order.
inline std::vector<int32_t> MixedThresholds(std::mt19937& random) {
  std::vector<int32_t> thresholds(256);
  for (int i = 0; i < 256; ++i) thresholds[i] = i * 16;
  std::shuffle(thresholds.begin(), thresholds.end(), random);
  return thresholds;
}

// The three tables of a job.
inline std::vector<int32_t> EdThresholds() {
  using Points = std::vector<std::pair<int32_t, int32_t>>;
  const Points tables[3] = {{{0, 255},
                             {1, 0},
                             {16, 16},
                             {126, 159},
                             {127, 160},
                             {160, 203},
                             {192, 245},
                             {200, 255},
                             {224, 199},
                             {245, 214},
                             {254, 239},
                             {255, 0}},
                            {{0, -255}, {160, -255}, {192, -127}, {200, -95}, {224, 0}, {255, 0}},
                            {{0, 255}, {1, 0}, {126, 125}, {127, 127}, {245, 214}, {254, 239}, {255, 0}}};
  std::vector<int32_t> values;
  for (const Points& points : tables)
    for (int32_t i = 0, k = 1; i < 256; ++i) {
      // One step is enough, since i grows by one and the points rise strictly. The last point is
      // at 255, so k stays inside the table.
      if (i > points[k].first) ++k;
      const auto [x0, y0] = points[k - 1];
      const auto [x1, y1] = points[k];
      const int32_t sum = y0 * (x1 - i) + y1 * (i - x0), half = (x1 - x0) / 2;
      // Division cuts toward zero, so half the divisor is added away from zero first. In the
      // second table i = 212 gives -1140 / 24 = -47.5, which becomes -1152 / 24 = -48 and is
      // stored as -3072.
      values.push_back((sum + (sum > 0 ? half : -half)) / (x1 - x0) * 64);
    }
  return values;
}

}  // namespace qxhr
