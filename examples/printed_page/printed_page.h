// A printer of paper made of bytes: reads the printer commands of one page, or the rows that spool types 6
// and 7 send in their place, and lays every dot where the print head would. Tests compare the page with the
// rows that went in; the sample host draws its picture of it.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <vector>

#include "examples/printed_page/raster.h"

namespace qxhr {

class ByteReader;

// What the commands leave to the printer: where its nozzles are. The default prints the lines of a raster
// block one below the other.
struct PrintHead {
  int pitch = 1;       // page lines between two nozzles, that is between two raster lines of a block
  int dot_step = 1;    // page dots between two dots of a raster line
  int first_line = 0;  // page line under the first nozzle before the first paper move
  struct Row {
    uint8_t ink = 0;
    int line = 0;  // page lines from the head's first nozzle to this row's first nozzle
  };
  std::map<uint8_t, Row> rows;  // by colour code; a code that is not listed is an ink of its own at line 0
  std::vector<int>
      head_lines;  // by head number - 1, where a raster names one: page lines to its first nozzle
  std::vector<uint8_t> line_inks = {'K', 'C', 'M', 'Y'};  // of the rows that make a line of spool type 6 or 7
};

class PrintedPage {
 public:
  explicit PrintedPage(PrintHead head = {}) : head_(std::move(head)) {}

  // Prints commands up to the end of the page (a form feed) or of the bytes and answers how many bytes that
  // took. Whole commands only. Commands that place no dots are stepped over; BadResource for what is none.
  size_t Print(std::span<const uint8_t> commands);

  int width() const { return width_; }       // dots up to the last one printed
  int height() const { return height_; }     // lines up to the last one with a dot
  std::vector<uint8_t> inks() const;         // that printed a dot, ascending
  int Dot(uint8_t ink, int x, int y) const;  // 0: none, 1 to 3: its size (1 with one bit a dot)

  // Line y of one ink as the halftone stage hands it over: `bytes` bytes of 1 or 2 bits a dot.
  std::vector<uint8_t> Line(uint8_t ink, int y, int bytes, int bits = 1) const;

  // Dots that are wrong on any page: printed twice on one place, or outside the paper's left or top edge.
  int64_t doubled() const { return doubled_; }
  int64_t lost() const { return lost_; }
  int blocks() const { return blocks_; }               // raster blocks so far
  const VslRaster& raster() const { return raster_; }  // of a printer that halftones by itself

 private:
  struct Raster;
  void PrintLine(const Raster& raster, int line, std::span<const uint8_t> data);
  size_t PrintRows(const ByteReader& command);  // rows.cpp; both answer the bytes that were read
  size_t PrintRecord(const ByteReader& record);
  void Place(uint8_t ink, int64_t x, int64_t y, uint8_t size);

  PrintHead head_;
  VslRaster raster_;
  std::map<uint8_t, std::vector<std::vector<uint8_t>>> dots_;  // [ink][line][dot]
  int64_t x_ = 0, y_ = head_.first_line;                       // where the carriage and the paper stand
  uint8_t record_ink_ = 0;
  int record_line_ = -1;
  int width_ = 0, height_ = 0, blocks_ = 0;
  int64_t doubled_ = 0, lost_ = 0;
};

}  // namespace qxhr
