// Halftoned rows that are finer than one print head can lay down, split into one raster of 300 x 300 dpi per
// head: every X-th pixel of every Y-th line. Rows go in as they come; a block of 16 lines per head comes out
// when its rows are complete.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "common/platform.h"
#include "common/result.h"
#include "core/output/band_buffer.h"

namespace qxhr {

// How a resolution is split. order[line mod Y][pixel mod X] is the head that gets a pixel.
struct PassSplit {
  int bits_per_pixel;
  int32_t resolution_x;
  int32_t resolution_y;
  int32_t ways_x;
  int32_t ways_y;
  std::array<std::array<uint8_t, 4>, 4> order;
  int32_t heads() const { return ways_x * ways_y; }
};
// Null: not split, or not at all.
const PassSplit* FindPassSplit(int bits_per_pixel, int32_t resolution_x, int32_t resolution_y);
const PassSplit* FindPassSplit(int32_t ways_x, int32_t ways_y);  // the order is the same for all of them

class PassReorder {
 public:
  static constexpr int32_t kBlockLines = 16;

  struct Format {
    int bits_per_pixel = 0;
    int32_t resolution_x = 0;
    int32_t resolution_y = 0;
    int32_t width = 0;  // pixels
    int32_t ink_count = 0;
    int32_t line_bytes = 0;  // of one ink
    int32_t heads = 0;
    bool operator==(const Format&) const = default;

    const PassSplit* Split() const;  // null: the heads can't share such rows
  };

  explicit PassReorder(Workers& workers) : workers_(workers) {}
  void Reset() { split_ = nullptr, rows_ = 0; }  // drops what is buffered
  bool IsSetUp() const { return split_ != nullptr; }
  Result SetUp(const Format& format);  // at the first band

  // Takes rows until the block is full; what is left in `rows` belongs to the next one. Lines that were left
  // out are blank.
  Result Add(InkRows& rows);
  bool IsFull() const { return IsSetUp() && rows_ == BlockRows(); }
  bool HasRows() const { return rows_ > 0; }

  // What the first head gets, its lines at 300 dpi; the other heads' rows lie behind it, laid out alike.
  // Valid until the next Add. Ends the block, full or not.
  InkRows TakeBlock();

 private:
  int32_t BlockRows() const { return kBlockLines * split_->ways_y; }
  void SplitRow(const uint8_t* line, int32_t block_row, int32_t ink);

  Workers& workers_;
  const PassSplit* split_ = nullptr;
  Format format_;
  int32_t padded_bytes_ = 0;    // of an input row: 4-aligned, as the halftone module makes them
  int32_t out_line_bytes_ = 0;  // of a head's line
  std::vector<uint8_t> block_;  // heads, inks, lines
  int32_t block_top_ = 0;       // page line of the block's first row
  int32_t rows_ = 0;            // in the block
};

}  // namespace qxhr
