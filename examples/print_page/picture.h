// The sample host's pictures.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct Picture {
  int width = 0, height = 0;
  std::vector<uint8_t> rgb;  // three bytes a pixel, row by row

  Picture(int w, int h) : width(w), height(h), rgb(size_t(w) * h * 3, 255) {}
  uint8_t* Pixel(int x, int y) { return &rgb[(size_t(y) * width + x) * 3]; }
};

Picture ReadPng(const std::string& path);
void WritePng(const std::string& path, const Picture& picture);

// Text, lines, gradients and something like a photograph.
Picture TestPicture();

// What the sample printer makes of a page's commands in that print mode, one pixel a dot.
Picture PrintedPicture(const std::vector<uint8_t>& commands, int print_mode, int width, int height);
