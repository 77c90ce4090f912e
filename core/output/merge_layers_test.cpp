/*
 * Checks merged rasters pixel by pixel against a plain lookup in the same pass split. Heads of
 * random bytes are merged for seven splits, two depths and widths of 1 to 19, so that rows end at
 * each possible place in a byte; PixelAt reads both sides.
 */
#include "core/output/merge_layers.h"

#include <gtest/gtest.h>

#include <random>

#include "core/output/pass_reorder.h"

namespace qxhr {
namespace {

int PixelAt(const uint8_t* row, int bits, int32_t x) {
  const int32_t per_byte = 8 / bits;
  // The leftmost pixel has the highest bits: with 2 bits a pixel, x = 1 is shifted down by 4.
  return row[x / per_byte] >> (per_byte - 1 - x % per_byte) * bits & ((1 << bits) - 1);
}

// Pixel by pixel, for rows that end anywhere in a byte. What stands behind their ends is no pixel.
TEST(MergeLayers, TakesAPixelOfEachHeadInTurn) {
  constexpr int32_t kInks = 2, kLines = 2;
  std::mt19937 random(4);
  for (const int bits : {1, 2}) {
    for (const auto& [ways_x, ways_y] : {std::pair{1, 4}, {2, 2}, {2, 4}, {3, 2}, {3, 4}, {4, 2}, {4, 4}}) {
      for (int32_t width = 1; width < 20; ++width) {
        SCOPED_TRACE(testing::Message() << bits << " bits, " << ways_x << " x " << ways_y << ", " << width);
        const int32_t line_bytes = (width * bits + 7) / 8, ink_bytes = kLines * line_bytes;
        const PassSplit& split = *FindPassSplit(ways_x, ways_y);
        std::vector<std::vector<uint8_t>> heads(static_cast<size_t>(split.heads()));
        std::vector<const uint8_t*> layers;
        for (std::vector<uint8_t>& head : heads) {
          // The bits behind a row's last pixel are random as well, so a missing mask would show.
          for (int32_t i = 0; i < kInks * ink_bytes; ++i) head.push_back(static_cast<uint8_t>(random()));
          // Taken once the head is complete, as growth could move its bytes.
          layers.push_back(head.data());
        }

        MergedRows rows;
        ASSERT_EQ(
            MergeLayers({layers, {0, 0, width, kLines}, ways_x, ways_y, kInks, bits, line_bytes, ink_bytes},
                        rows),
            0u);
        for (int32_t ink = 0; ink < kInks; ++ink)
          for (int32_t y = 0; y < kLines * ways_y; ++y) {
            const uint8_t* merged = &rows.bytes[static_cast<size_t>(ink) * rows.ink_bytes +
                                                static_cast<size_t>(y * rows.line_bytes)];
            // Runs to the end of the merged line's last byte, where the pixels from width * ways_x
            // on have to be 0.
            for (int32_t x = 0; x < rows.line_bytes * 8 / bits; ++x) {
              const size_t head =
                  split.order[static_cast<size_t>(y % ways_y)][static_cast<size_t>(x % ways_x)];
              const uint8_t* row = layers[head] + ink * ink_bytes + y / ways_y * line_bytes;
              ASSERT_EQ(PixelAt(merged, bits, x), x < width * ways_x ? PixelAt(row, bits, x / ways_x) : 0)
                  << "pixel " << x << " of line " << y;
            }
          }
      }
    }
  }
}

}  // namespace
}  // namespace qxhr
