/*
 * Computes lines of the filtered page, one range at a time, in two passes over the upscaled rows
 * that the range needs. ErodeRow first puts thinned rows with wrapped borders into eroded_. Then
 * BlurRow weighs a window of them, and MergeRow widens the result and mixes it with the untouched
 * page into lines_. The first pass has to end before the second begins, because a window reads
 * rows that other threads eroded. No pixels carry over between calls, so ranges may come in any
 * order.
 */
#include "core/pipeline/geometric_filter.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>

namespace qxhr {
namespace {

// `to` may be one of the rows, since a pixel depends only on the same index in each; ErodeRow
// needs this in its second round.
void KeepLeast(uint8_t* to, const std::array<const uint8_t*, 3>& rows, int32_t width) {
  const auto [a, b, c] = rows;
  for (int32_t x = 0; x < width; ++x) to[x] = std::min(a[x], std::min(b[x], c[x]));
}

// Beyond its ends a row begins again.
void WrapBorders(uint8_t* row, int32_t width, int32_t border) {
  // The remainder serves borders longer than the row. With a border of 2, the row 10 20 30 40
  // becomes 30 40 10 20 30 40 10 20.
  for (int32_t i = 0; i < border; ++i) {
    row[-1 - i] = row[width - 1 - i % width];
    row[width + i] = row[i % width];
  }
}

// Every pixel `factor` times; the buffer gets room for `border` pixels at both ends.
uint8_t* Widen(const uint8_t* row, int32_t width, int32_t factor, int32_t border,
               std::vector<uint8_t>& buffer) {
  constexpr int32_t kStep = 8;  // bytes that are written at a time; the last ones may be too many
  buffer.resize(static_cast<size_t>(width * factor + 2 * border + kStep));
  uint8_t* const wide = buffer.data() + border;
  if (factor == 1) {
    std::copy_n(row, width, wide);
    return wide;
  }
  // Has to go from left to right, as each pixel overwrites the surplus of the one before: with a
  // factor of 3, eight bytes are written and the next pixel starts at the fourth. The last surplus
  // runs into the right border, so borders can be filled only afterwards.
  for (uint8_t* to = wide; width > 0; --width, to += factor) {
    const uint64_t pixels = uint64_t{0x0101010101010101} * *row++;
    for (int32_t i = 0; i < factor; i += kStep) std::memcpy(to + i, &pixels, kStep);
  }
  return wide;
}

}  // namespace

GeometricImage::GeometricImage(int32_t width, int32_t height, int32_t inks)
    : width_(width), height_(height), inks_(inks) {
  const uint64_t bytes = uint64_t{line_bytes()} * static_cast<uint64_t>(height);
  // Zero is no ink, so lines that never arrive stay blank. A size too large for a pointer
  // difference skips the allocation and ends in the same exception as a lack of memory.
  if (bytes <= PTRDIFF_MAX) bytes_.reset(static_cast<uint8_t*>(std::calloc(static_cast<size_t>(bytes), 1)));
  if (!bytes_) throw std::bad_alloc();
}

GeometricFilter::GeometricFilter(const GeometricImage& page, const GeometricSettings& settings,
                                 Workers& workers)
    : page_(page),
      settings_(settings),
      width_(page.width() * settings.upscale[0]),
      height_(page.height() * settings.upscale[1]),
      window_lines_(settings.blur_sigma == 0 ? 1 : settings.blur_size),
      window_pixels_(settings.half_width ? 2 * window_lines_ - 1 : window_lines_),
      workers_(workers) {
  SetWeights();
  page_pixels_.resize(static_cast<size_t>(width()) + 1);
  // There is one entry more than a line has pixels, because odd lines start reading at the second.
  // Without merging all entries stay 0 and every pixel comes from the blur.
  for (size_t x = 0; settings.is_merged && x < page_pixels_.size(); x += 2) page_pixels_[x] = 255;
}

void GeometricFilter::SetWeights() {
  // The weights are Gaussian and add up to 1, so an even area keeps its value. Size 3 and sigma 1
  // give 0.204 in the middle, 0.124 beside it and 0.075 in the corners. A pixel of half width
  // counts half the distance, hence a quarter of its square. Sigma 0 leaves a window of one pixel,
  // whose weight must not become 0 / 0.
  const double spread = 2.0 * settings_.blur_sigma * settings_.blur_sigma;
  const double across = settings_.half_width ? 0.25 : 1;
  std::vector<double> weights;
  for (int32_t y = -(window_lines_ / 2); y <= window_lines_ / 2; ++y)
    for (int32_t x = -(window_pixels_ / 2); x <= window_pixels_ / 2; ++x)
      weights.push_back(spread == 0 ? 1 : std::exp(-(across * x * x + y * y) / spread));
  double sum = 0;
  for (const double weight : weights) sum += weight;
  for (const double weight : weights) weights_.push_back(static_cast<float>(weight / sum));
}

Result GeometricFilter::MakeLines(int32_t top, int32_t bottom) {
  const int32_t first = top / settings_.merge[1], end = (bottom - 1) / settings_.merge[1] + 1;
  const int32_t above = window_lines_ / 2, border = window_pixels_ / 2;
  const size_t row_bytes = static_cast<size_t>(width_ + 2 * border);
  const size_t pitch = row_bytes * static_cast<size_t>(page_.inks());
  // Both buffers get their size before any thread points into them.
  eroded_.resize(static_cast<size_t>(end - first + 2 * above) * pitch);
  lines_.resize(static_cast<size_t>(bottom - top) * line_bytes());
  const auto eroded_row = [&](int32_t line, int32_t ink) {
    return eroded_.data() + static_cast<size_t>(line) * pitch + static_cast<size_t>(ink) * row_bytes;
  };

  const auto erode = [&](int32_t y, int32_t ink, Lane& lane) {
    ErodeRow(y, ink, eroded_row(y - first + above, ink) + border, lane);
  };
  const auto blur = [&](int32_t y, int32_t ink, Lane& lane) {
    lane.blurred.resize(static_cast<size_t>(width_));
    // eroded_ begins `above` lines before `first`, so line y - first is already the top of row y's
    // window. The border is not added either: the window starts left of the pixel.
    BlurRow(eroded_row(y - first, ink), pitch, lane.blurred.data());
    MergeRow(y, ink, top, bottom, lane);
  };
  if (Result r = ForRows(first - above, end + above, erode)) return r;
  return ForRows(first, end, blur);
}

// Does work(y, ink, lane) on all rows of the lines.
template <class Work>
Result GeometricFilter::ForRows(int32_t first, int32_t end, const Work& work) {
  lanes_.resize(static_cast<size_t>(workers_.count()));
  return workers_.Share(end - first, 1, [&](int32_t from, int32_t to, int share) -> Result {
    for (int32_t y = first + from; y < first + to; ++y)
      for (int32_t ink = 0; ink < page_.inks(); ++ink) work(y, ink, lanes_[static_cast<size_t>(share)]);
    return 0;
  });
}

// Less ink is the smaller number: each pixel takes the least of itself and its neighbours.
void GeometricFilter::ErodeRow(int32_t y, int32_t ink, uint8_t* to, Lane& lane) const {
  const uint8_t* row = PageRow(y, ink);
  lane.columns.resize(static_cast<size_t>(page_.width()));
  // Taking the least of a column before widening gives the same result with less work, as widening
  // only repeats pixels. Diagonal neighbours do not count.
  KeepLeast(lane.columns.data(), {PageRow(y - 1, ink), row, PageRow(y + 1, ink)}, page_.width());

  const int32_t reach = settings_.half_width ? 2 : 1;
  uint8_t* wide = Widen(row, page_.width(), settings_.upscale[0], reach, lane.wide);
  WrapBorders(wide, width_, reach);
  const uint8_t* least =
      Widen(lane.columns.data(), page_.width(), settings_.upscale[0], 0, lane.wide_columns);
  // With a reach of 1, the row 0 0 255 255 255 255 0 0 becomes 0 0 0 255 255 0 0 0. The second
  // round, for pixels of half width, works on its own output and takes one more from each side.
  for (int32_t distance = 1; distance <= reach; ++distance) {
    KeepLeast(to, {least, wide - distance, wide + distance}, width_);
    least = to;
  }
  WrapBorders(to, width_, window_pixels_ / 2);
}

// `window` is its first line's first pixel. The weighted pixels add up in the window's order: a float's sum
// depends on it.
void GeometricFilter::BlurRow(const uint8_t* window, size_t pitch, uint8_t* to) const {
  constexpr int32_t kRun = 512;  // pixels whose sums stay in the processor's first cache
  std::array<float, kRun> sums;
  for (int32_t first = 0; first < width_; first += kRun) {
    const int32_t count = std::min(kRun, width_ - first);
    sums.fill(0);
    const float* weight = weights_.data();
    for (int32_t line = 0; line < window_lines_; ++line)
      for (int32_t pixel = 0; pixel < window_pixels_; ++pixel) {
        const uint8_t* pixels = window + static_cast<size_t>(line) * pitch + first + pixel;
        const float share = *weight++;
        for (int32_t x = 0; x < count; ++x) sums[x] += share * pixels[x];
      }
    // Adding a half before the fraction is cut off rounds to the nearest value.
    for (int32_t x = 0; x < count; ++x)
      to[first + x] = static_cast<uint8_t>(static_cast<int32_t>(sums[x] + 0.5F));
  }
}

// Of row y, the lines of the checkerboard that lie between `top` and `bottom`. Its blur is in the lane.
void GeometricFilter::MergeRow(int32_t y, int32_t ink, int32_t top, int32_t bottom, Lane& lane) {
  const auto [across, down] = settings_.merge;
  const uint8_t* blurred = Widen(lane.blurred.data(), width_, across, 0, lane.wide);
  const uint8_t* page =
      Widen(PageRow(y, ink), page_.width(), settings_.upscale[0] * across, 0, lane.wide_columns);
  for (int32_t line = std::max(y * down, top); line < std::min((y + 1) * down, bottom); ++line) {
    uint8_t* to = lines_.data() + static_cast<size_t>(line - top) * line_bytes() + int64_t{ink} * width();
    // `line` counts from the top of the page, not of the band, so the checkerboard continues
    // across bands.
    const uint8_t* is_page = page_pixels_.data() + line % 2;
    const int32_t pixels = width();
    // A mask of 255 turns the blurred value into the page's, and 0 leaves it, without a branch for
    // each pixel.
    for (int32_t x = 0; x < pixels; ++x) to[x] = blurred[x] ^ ((blurred[x] ^ page[x]) & is_page[x]);
  }
}

}  // namespace qxhr
