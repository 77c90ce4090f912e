// Softens the edges of a page made of ink amounts before it is halftoned: strokes get thinner, then blurred,
// and page and blurred page take turns in a checkerboard. Image in, rows out; geometric_ctrl.h decides for
// which pages.
#pragma once

#include <array>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <vector>

#include "common/platform.h"
#include "common/result.h"

namespace qxhr {

// One byte a pixel and ink. A line has a row for each ink, one behind the other without gaps.
class GeometricImage {
 public:
  GeometricImage() = default;
  GeometricImage(int32_t width, int32_t height, int32_t inks);  // blank; lines never written cost nothing

  int32_t width() const { return width_; }
  int32_t height() const { return height_; }
  int32_t inks() const { return inks_; }
  size_t line_bytes() const { return static_cast<size_t>(width_) * static_cast<size_t>(inks_); }
  uint8_t* Row(int32_t y, int32_t ink) const {
    return bytes_.get() + static_cast<size_t>(y) * line_bytes() + int64_t{ink} * width_;
  }

 private:
  struct Free {
    void operator()(uint8_t* bytes) const { std::free(bytes); }
  };
  int32_t width_ = 0, height_ = 0, inks_ = 0;
  std::unique_ptr<uint8_t[], Free> bytes_;
};

struct GeometricSettings {
  int32_t blur_size = 3;    // lines of the window; odd
  int32_t blur_sigma = 1;   // lines; 0: no blur
  bool half_width = false;  // of the filtered pixels: the window takes twice as many in a line
  std::array<int32_t, 2> upscale = {1, 1};  // filtered pixels for one of the page, across and down
  std::array<int32_t, 2> merge = {1, 1};    // pixels of the checkerboard for a filtered one
  bool is_merged = true;                    // false: the blurred page alone
};

class GeometricFilter {
 public:
  // Borrows the page and the crew.
  GeometricFilter(const GeometricImage& page, const GeometricSettings& settings, Workers& workers);

  int32_t width() const { return width_ * settings_.merge[0]; }  // of the page that comes out
  int32_t height() const { return height_ * settings_.merge[1]; }
  size_t line_bytes() const { return static_cast<size_t>(width()) * static_cast<size_t>(page_.inks()); }

  // Makes lines `top` to `bottom`. They are the same for any cut and any crew.
  Result MakeLines(int32_t top, int32_t bottom);
  uint8_t* lines() { return lines_.data(); }  // laid out like the page; until the next call

 private:
  struct Lane {  // what one thread works in: rows of one ink
    std::vector<uint8_t> columns, wide_columns, wide, blurred;
  };

  void SetWeights();
  template <class Work>
  Result ForRows(int32_t first, int32_t end, const Work& work);
  void ErodeRow(int32_t y, int32_t ink, uint8_t* to, Lane& lane) const;
  void BlurRow(const uint8_t* window, size_t pitch, uint8_t* to) const;
  void MergeRow(int32_t y, int32_t ink, int32_t top, int32_t bottom, Lane& lane);

  // Of the page's line y after upscaling; beyond its ends the page begins again.
  const uint8_t* PageRow(int32_t y, int32_t ink) const {
    return page_.Row((y % height_ + height_) % height_ / settings_.upscale[1], ink);
  }

  const GeometricImage& page_;
  const GeometricSettings settings_;
  const int32_t width_, height_;  // after upscaling
  const int32_t window_lines_, window_pixels_;
  std::vector<float> weights_;        // of the window, line by line
  std::vector<uint8_t> page_pixels_;  // 255 for a pixel that an even line takes from the page, else 0
  std::vector<uint8_t> eroded_;       // the lines that a band's windows need, with their borders
  std::vector<uint8_t> lines_;
  Workers& workers_;
  std::vector<Lane> lanes_;  // of the crew
};

}  // namespace qxhr
