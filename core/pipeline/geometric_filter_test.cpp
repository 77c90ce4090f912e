/*
 * Checks the filter against fixed bytes for a small stroke and against PlainFilter, which works
 * out each pixel by itself from the page. Filtered joins the bands of one run into a whole page,
 * so that one expected result serves several band heights and thread counts. Results have to agree
 * to the byte, which is why PlainFilter adds its floats in the same order as BlurRow.
 */
#include "core/pipeline/geometric_filter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

namespace qxhr {
namespace {

// The filtered page in bands of `cut` lines.
std::vector<uint8_t> Filtered(const GeometricImage& page, const GeometricSettings& settings, int32_t cut,
                              int32_t threads) {
  Workers workers;
  workers.SetCount(threads);
  GeometricFilter filter(page, settings, workers);
  std::vector<uint8_t> lines;
  for (int32_t top = 0; top < filter.height(); top += cut) {
    const int32_t bottom = std::min(top + cut, filter.height());
    EXPECT_EQ(filter.MakeLines(top, bottom), 0u);
    // Copied at once, because the next MakeLines reuses the buffer.
    lines.insert(lines.end(), filter.lines(),
                 filter.lines() + filter.line_bytes() * static_cast<size_t>(bottom - top));
  }
  return lines;
}

TEST(GeometricFilter, ThinsAndBlursAStroke) {
  GeometricImage page(4, 3, 1);
  for (int32_t y = 0; y < 3; ++y) page.Row(y, 0)[1] = page.Row(y, 0)[2] = 255;
  const struct {
    GeometricSettings settings;
    std::vector<uint8_t> lines;  // the first two
  } kCases[] = {
      {{.upscale = {2, 2}}, {0, 0, 255, 185, 255, 70, 0, 0, 0, 0, 70, 255, 185, 255, 0, 0}},
      {{.merge = {2, 2}}, {0, 0, 255, 0, 255, 0, 0, 0, 0, 0, 0, 255, 0, 255, 0, 0}},
      {{.blur_sigma = 0, .upscale = {2, 2}}, {0, 0, 255, 255, 255, 0, 0, 0, 0, 0, 0, 255, 255, 255, 0, 0}},
  };
  for (const auto& c : kCases) {
    std::vector<uint8_t> lines = Filtered(page, c.settings, 64, 1);
    // Each case doubles the page of 4 x 3, either by upscaling or by merging.
    EXPECT_EQ(lines.size(), 8u * 6);
    lines.resize(16);
    EXPECT_EQ(lines, c.lines);
  }
}

// Every pixel by itself, as the filter is defined.
class PlainFilter {
 public:
  PlainFilter(const GeometricImage& page, const GeometricSettings& settings) : page_(page), s_(settings) {}

  uint8_t Pixel(int32_t x, int32_t y, int32_t ink) const {
    const int32_t from_x = x / s_.merge[0], from_y = y / s_.merge[1];
    return s_.is_merged && (x + y) % 2 == 0 ? Page(from_x, from_y, ink) : Blurred(from_x, from_y, ink);
  }

 private:
  uint8_t Page(int32_t x, int32_t y, int32_t ink) const {
    const int32_t width = page_.width() * s_.upscale[0], height = page_.height() * s_.upscale[1];
    // A remainder keeps the sign of a negative number, so the width is added: with a width of 4,
    // -1 becomes 3.
    x = (x % width + width) % width;
    y = (y % height + height) % height;
    return page_.Row(y / s_.upscale[1], ink)[x / s_.upscale[0]];
  }
  uint8_t Eroded(int32_t x, int32_t y, int32_t ink) const {
    uint8_t least = std::min({Page(x, y, ink), Page(x, y - 1, ink), Page(x, y + 1, ink)});
    for (int32_t i = 1; i <= (s_.half_width ? 2 : 1); ++i)
      least = std::min({least, Page(x - i, y, ink), Page(x + i, y, ink)});
    return least;
  }
  // Needs a sigma above 0, because the weight divides by its square. Sigma 0 is covered by the
  // fixed bytes above.
  uint8_t Blurred(int32_t x, int32_t y, int32_t ink) const {
    const int32_t lines = s_.blur_size / 2, pixels = s_.half_width ? s_.blur_size - 1 : lines;
    const auto weight = [&](int32_t dx, int32_t dy) {
      return std::exp(-((s_.half_width ? 0.25 : 1) * dx * dx + dy * dy) /
                      (2.0 * s_.blur_sigma * s_.blur_sigma));
    };
    double all = 0;
    for (int32_t dy = -lines; dy <= lines; ++dy)
      for (int32_t dx = -pixels; dx <= pixels; ++dx) all += weight(dx, dy);
    float sum = 0;
    for (int32_t dy = -lines; dy <= lines; ++dy)
      for (int32_t dx = -pixels; dx <= pixels; ++dx)
        sum += static_cast<float>(weight(dx, dy) / all) * Eroded(x + dx, y + dy, ink);
    return static_cast<uint8_t>(sum + 0.5F);
  }

  const GeometricImage& page_;
  const GeometricSettings s_;
};

TEST(GeometricFilter, EqualsThePlainOneHoweverItIsCut) {
  // Starts from the default seed, so each run draws the same pages.
  std::mt19937 random;
  // The sizes reach special paths: 600 pixels take a second run in BlurRow, an upscale of 9 needs
  // two steps of Widen for a pixel, and with a merge of 3 the bands cut through the lines of one
  // row.
  const struct {
    int32_t width, height, inks;
    GeometricSettings settings;
  } kCases[] = {
      {600, 5, 2, {}},
      {31, 40, 3, {.blur_size = 7, .blur_sigma = 2, .upscale = {2, 1}, .merge = {1, 3}}},
      {20, 30, 1, {.blur_size = 5, .half_width = true, .upscale = {9, 2}, .merge = {2, 1}}},
      {2, 1, 2, {.blur_size = 9, .blur_sigma = 3}},  // the window is larger than the page
      {17, 9, 4, {.is_merged = false}},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(testing::Message() << c.width << " x " << c.height);
    GeometricImage page(c.width, c.height, c.inks);
    // About three in four bytes are full ink, so that some of it survives thinning. One call fills
    // the whole page, as its rows have no gaps.
    std::generate_n(page.Row(0, 0), page.line_bytes() * static_cast<size_t>(c.height),
                    [&] { return static_cast<uint8_t>(random() % 4 ? 255 : random()); });
    Workers nobody;
    const GeometricFilter size(page, c.settings, nobody);
    const PlainFilter plain(page, c.settings);
    std::vector<uint8_t> expected;
    // Line, then ink, then pixel: the order in which the filter lays out its rows.
    for (int32_t y = 0; y < size.height(); ++y)
      for (int32_t ink = 0; ink < c.inks; ++ink)
        for (int32_t x = 0; x < size.width(); ++x) expected.push_back(plain.Pixel(x, y, ink));
    // Bands of 64 lines run with one thread and with eight; those of 7 and 1 also begin on odd
    // lines, where the checkerboard has to go on unbroken.
    for (const auto& [cut, threads] : {std::pair(64, 1), {64, 8}, {7, 3}, {1, 2}})
      EXPECT_EQ(Filtered(page, c.settings, cut, threads), expected) << cut << " " << threads;
  }
}

}  // namespace
}  // namespace qxhr
