/*
 * Moves pictures between PNG files and memory with libpng's simplified API, and renders a page of
 * printer commands as an RGB picture. PrintedPicture has a PrintedPage lay the dots, then starts
 * from white and darkens each pixel by the inks found there.
 */
#include "examples/print_page/picture.h"

#include <png.h>

#include <stdexcept>

#include "examples/sample_printer/sample_printer.h"

Picture ReadPng(const std::string& path) {
  png_image png{};
  png.version = PNG_IMAGE_VERSION;
  if (!png_image_begin_read_from_file(&png, path.c_str()))
    throw std::runtime_error(path + ": " + png.message);
  png.format = PNG_FORMAT_RGB;
  Picture picture(static_cast<int>(png.width), static_cast<int>(png.height));
  // Transparent pixels are blended onto white, since the format asked for has no alpha channel.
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

Picture PrintedPicture(const std::vector<uint8_t>& commands, int print_mode, int width, int height) {
  const qxhr::SampleMode mode = qxhr::SampleModeOf(print_mode);
  qxhr::PrintedPage page(qxhr::SamplePrintHead(mode));
  page.Print(commands);

  // Two bits a dot give a largest size of 3, one bit gives 1.
  const int largest = (1 << mode.bits) - 1;  // dot
  Picture picture(width, height);
  // Inks multiply. With a largest size of 3, a dot of size 1 takes light from 255 to 170, and a
  // second such ink takes it to 113.
  for (const qxhr::SampleInkRow& ink : qxhr::kSampleInks)
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x)
        if (const int dot = page.Dot(ink.letter, x, y))
          for (int i = 0; i < 3; ++i)
            if (uint8_t& light = picture.Pixel(x, y)[i]; ink.swallows[i])
              light = static_cast<uint8_t>(light * (largest - dot) / largest);
  return picture;
}
