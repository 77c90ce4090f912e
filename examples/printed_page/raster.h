// What a VSL3 printer does by itself: takes a page's pixels in compressed blocks and makes dots of them with
// the table block that came before. PrintedPage hands it the commands and lays the dots.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <vector>

#include "common/byte_reader.h"
#include "examples/printed_page/raster_code.h"
#include "halftone/engine/slut_reader.h"

namespace qxhr {

class VslRaster {
 public:
  using PlaceDot = std::function<void(uint8_t ink, int64_t x, int64_t y, uint8_t size)>;

  // One command with its data: ESC t, o, p or d. Answers the bytes it took. BadResource for blocks that are
  // not whole and for lines that came before.
  size_t Take(const ByteReader& command, const PlaceDot& place);

  struct Line {
    RasterGroup::Kind kind;
    int32_t resolution;
    int32_t left;  // pixels
    size_t pixel_bytes;
    std::vector<uint8_t> pixels;
  };
  const std::map<int32_t, Line>& lines() const { return lines_; }  // by their place on the paper
  size_t table_bytes() const { return table_bytes_; }

 private:
  // How one ink becomes dots.
  struct Ink {
    uint8_t name;
    BlockDots dots;
    uint32_t screen, right, down;  // number of its screen, and where its dots begin in it
  };
  struct Colours {
    BlockColours nodes;
    std::array<double, 256> places;  // of an input among the nodes of an axis
  };

  void ReadTables(const ByteReader& block);
  void AddLines(const RasterGroup& group);
  void Halftone(int32_t y, const Line& line, const PlaceDot& place) const;
  std::vector<uint8_t> Levels(const Line& line) const;
  void Mix(const Colours& colours, const uint8_t* pixel, size_t inputs, uint8_t* levels) const;

  std::vector<Ink> inks_;
  std::vector<BlockScreen> screens_;
  uint32_t layers_ = 0;
  std::map<RasterGroup::Kind, Colours> colours_;
  size_t table_bytes_ = 0;

  // The block whose data come now.
  int32_t resolution_ = 0, left_ = 0, next_line_ = 0, missing_ = 0;
  size_t width_ = 0;
  std::map<int32_t, Line> lines_;
};

}  // namespace qxhr
