// A rectangle of pixels in somebody else's memory: what the raster writer takes a band and cuts it by.
#pragma once

#include <cstddef>
#include <cstdint>
#include <exception>

namespace qxhr {

struct ImageViewError : std::exception {
  enum Code : int32_t { kUnknownFormat = 0, kRowsOutside = 4 };
  explicit ImageViewError(Code its_code) : code(its_code) {}
  const Code code;
};

class ImageView {
 public:
  ImageView() = default;
  // `stride`: bytes from a row to the next. The format decides how many bytes a pixel has.
  ImageView(int32_t format, int32_t width, int32_t rows, size_t stride, const uint8_t* data)
      : format_(format),
        width_(width),
        rows_(rows),
        pixel_bytes_(PixelBytes(format)),
        stride_(stride),
        data_(data) {}

  int32_t format() const { return format_; }
  int32_t width() const { return width_; }
  int32_t rows() const { return rows_; }
  int32_t pixel_bytes() const { return pixel_bytes_; }
  size_t stride() const { return stride_; }
  size_t bytes() const { return static_cast<size_t>(width_) * static_cast<size_t>(pixel_bytes_) * rows_; }
  const uint8_t* Row(int32_t row) const { return data_ + static_cast<size_t>(row) * stride_; }

  ImageView SubRows(int32_t first, int32_t count) const {
    if (first < 0 || count < 0 || first > rows_ || count > rows_ - first)
      throw ImageViewError(ImageViewError::kRowsOutside);
    return ImageView(format_, width_, count, stride_, Row(first));
  }

 private:
  static int32_t PixelBytes(int32_t format) {
    constexpr int32_t kBytes[] = {4, 4, 1, 8, 8, 2};
    if (format >= 0 && format < 6) return kBytes[format];
    if (format > 100) return format - (format > 200 ? 200 : 100);
    throw ImageViewError(ImageViewError::kUnknownFormat);
  }

  int32_t format_ = 0;
  int32_t width_ = 0;
  int32_t rows_ = 0;
  int32_t pixel_bytes_ = 0;
  size_t stride_ = 0;
  const uint8_t* data_ = nullptr;
};

}  // namespace qxhr
