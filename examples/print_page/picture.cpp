#include "examples/print_page/picture.h"

#include <png.h>

#include <algorithm>
#include <stdexcept>

Picture ReadPng(const std::string& path) {
  png_image png{};
  png.version = PNG_IMAGE_VERSION;
  if (!png_image_begin_read_from_file(&png, path.c_str()))
    throw std::runtime_error(path + ": " + png.message);
  png.format = PNG_FORMAT_RGB;
  Picture picture(static_cast<int>(png.width), static_cast<int>(png.height));
  const png_color paper = {255, 255, 255};
  if (!png_image_finish_read(&png, &paper, picture.rgb.data(), 0, nullptr))
    throw std::runtime_error(path + ": " + png.message);
  return picture;
}

void WritePng(const std::string& path, const Picture& picture) {
  png_image png{};
  png.version = PNG_IMAGE_VERSION;
  png.width = static_cast<png_uint_32>(picture.width);
  png.height = static_cast<png_uint_32>(picture.height);
  png.format = PNG_FORMAT_RGB;
  png.flags = PNG_IMAGE_FLAG_FAST;
  if (!png_image_write_to_file(&png, path.c_str(), 0, picture.rgb.data(), 0, nullptr))
    throw std::runtime_error(path + ": " + png.message);
}

Picture PaintPage(const qxhr::PrintedPage& page, int width, int height, int bits) {
  // What an ink swallows: cyan red light, magenta green light, yellow blue light, black all of it.
  constexpr struct {
    uint8_t ink;
    bool red, green, blue;
  } kInks[] = {{'C', 1, 0, 0}, {'M', 0, 1, 0}, {'Y', 0, 0, 1}, {'K', 1, 1, 1}};
  const int largest = (1 << bits) - 1;

  Picture picture(width, height);
  for (const auto& ink : kInks) {
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        const int dot = page.Dot(ink.ink, x, y);
        if (dot == 0) continue;
        uint8_t* pixel = picture.Pixel(x, y);
        const bool swallows[] = {ink.red, ink.green, ink.blue};
        for (int i = 0; i < 3; ++i)
          if (swallows[i]) pixel[i] = static_cast<uint8_t>(pixel[i] * (largest - dot) / largest);
      }
    }
  }
  return picture;
}
