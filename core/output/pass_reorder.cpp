/*
 * Spreads the pixels of incoming rows over several heads and gathers them in a block with room for
 * kBlockLines lines a head. SetUp picks the split for a format and sizes the block. Then the
 * caller alternates: Add takes as many rows as fit and moves its argument past them, and TakeBlock
 * hands out the result and lets the next Add start afresh. Rows are shared out among threads,
 * which works without locks because no two rows write to the same line of the same head.
 */
#include "core/output/pass_reorder.h"

#include <algorithm>
#include <atomic>

#include "core/output/pixel_split.h"

namespace qxhr {
namespace {

constexpr int32_t kRowsPerThread = 4;

// `order` gives the head for each row phase and way. At 2 bits and 600 x 600, even rows go to
// heads 0 and 1, odd rows to 3 and 2. Within a split each head number must appear exactly once, or
// two rows would overwrite each other.
constexpr PassSplit kSplits[] = {
    {2, 300, 600, 1, 2, {{{0}, {1}}}},
    {2, 300, 1200, 1, 4, {{{0}, {2}, {1}, {3}}}},
    {2, 600, 600, 2, 2, {{{0, 1}, {3, 2}}}},
    {2, 600, 1200, 2, 4, {{{0, 2}, {4, 6}, {1, 3}, {5, 7}}}},
    {2, 900, 600, 3, 2, {{{0, 2, 4}, {1, 3, 5}}}},
    {2, 900, 1200, 3, 4, {{{0, 2, 4}, {6, 8, 10}, {1, 3, 5}, {7, 9, 11}}}},
    {2, 1200, 600, 4, 2, {{{0, 1, 4, 5}, {3, 2, 7, 6}}}},
    {2, 1200, 1200, 4, 4, {{{0, 2, 4, 6}, {8, 10, 12, 14}, {1, 3, 5, 7}, {9, 11, 13, 15}}}},
    {1, 1200, 1200, 2, 4, {{{0, 2}, {4, 6}, {1, 3}, {5, 7}}}},
    {1, 1800, 1200, 3, 4, {{{0, 2, 4}, {6, 8, 10}, {1, 3, 5}, {7, 9, 11}}}},
    {1, 2400, 1200, 4, 4, {{{0, 2, 4, 6}, {8, 10, 12, 14}, {1, 3, 5, 7}, {9, 11, 13, 15}}}},
};

template <class Condition>
const PassSplit* Find(Condition condition) {
  const auto* found = std::find_if(std::begin(kSplits), std::end(kSplits), condition);
  return found == std::end(kSplits) ? nullptr : found;
}

constexpr int32_t DivideUp(int32_t value, int32_t divisor) { return (value + divisor - 1) / divisor; }
// For example, 9 bytes become 12 and 8 stay 8.
constexpr int32_t FourAligned(int32_t bytes) { return DivideUp(bytes, 4) * 4; }

}  // namespace

const PassSplit* FindPassSplit(int bits_per_pixel, int32_t resolution_x, int32_t resolution_y) {
  return Find([&](const PassSplit& split) {
    return split.bits_per_pixel == bits_per_pixel && split.resolution_x == resolution_x &&
           split.resolution_y == resolution_y;
  });
}

// Some pairs fit two entries, such as 3 by 4 at both depths. The first is returned; their `order`
// is the same, but its depth and resolution may not be the caller's.
const PassSplit* FindPassSplit(int32_t ways_x, int32_t ways_y) {
  return Find([&](const PassSplit& split) { return split.ways_x == ways_x && split.ways_y == ways_y; });
}

const PassSplit* PassReorder::Format::Split() const {
  const PassSplit* split = FindPassSplit(bits_per_pixel, resolution_x, resolution_y);
  // A known format still counts as unsupported if its number of heads differs from ways_x times
  // ways_y.
  return split && split->heads() == heads ? split : nullptr;
}

Result PassReorder::SetUp(const Format& format) {
  // Comes before the checks, so a refused format doesn't leave the previous one in force.
  Reset();
  const PassSplit* split = format.Split();
  if (!split || format.width <= 0 || format.ink_count <= 0) return QXHR_ERR_PARAM;

  format_ = format;
  // 33 pixels of 2 bits are 66 bits, so 9 bytes, padded to 12.
  padded_bytes_ = FourAligned(DivideUp(format.width * format.bits_per_pixel, 8));
  out_line_bytes_ = FourAligned(DivideUp(format.line_bytes, split->ways_x));
  block_.resize(static_cast<size_t>(split->heads()) * static_cast<size_t>(format.ink_count) * kBlockLines *
                static_cast<size_t>(out_line_bytes_));
  split_ = split;
  return 0;
}

Result PassReorder::Add(InkRows& rows) {
  if (!IsSetUp() || rows.first_line < 0 || rows.ink_count > format_.ink_count ||
      rows.line_bytes < padded_bytes_)
    return QXHR_ERR_INTERNAL;
  if (rows_ == 0) {
    // Behind a gap the block begins with the blank lines that keep every line in its head.
    rows_ = rows.first_line % split_->ways_y;
    block_top_ = rows.first_line - rows_;
    // Gaps, absent inks and a last line that isn't full are blank only because of this; the code
    // below just skips them.
    std::fill(block_.begin(), block_.end(), 0);
  }
  const int32_t gap = std::max(rows.first_line - block_top_ - rows_, 0);
  // A gap that reaches past the block fills it up and no row is taken. After TakeBlock the next
  // Add starts near the row itself, so the rest of the gap takes no blocks.
  rows_ = std::min(rows_ + gap, BlockRows());

  const int32_t count = std::min(rows.line_count, BlockRows() - rows_);
  std::atomic<int32_t> next = 0;
  // Every row goes to lines of its own. The caller's thread works too, so a thread that cannot start only
  // costs time, and the result says nothing else.
  workers_.Run(std::clamp(count / kRowsPerThread, 1, workers_.count()), [&](int) {
    // Each thread fetches the next free row; numbers from `count` on only end its loop.
    for (int32_t row; (row = next++) < count;) {
      const uint8_t* line = rows.data + int64_t{row} * rows.line_bytes;
      for (int32_t ink = 0; ink < rows.ink_count; ++ink)
        SplitRow(line + ink * rows.plane_bytes, rows_ + row, ink);
    }
    return Result{0};
  });
  // If line_count is still above 0 afterwards, the block is full: take it and call again with the
  // same rows.
  rows_ += count;
  rows.data += int64_t{count} * rows.line_bytes;
  rows.first_line += count;
  rows.line_count -= count;
  return 0;
}

void PassReorder::SplitRow(const uint8_t* line, int32_t block_row, int32_t ink) {
  const int bits = format_.bits_per_pixel;
  const size_t plane_bytes = static_cast<size_t>(kBlockLines) * static_cast<size_t>(out_line_bytes_);
  const size_t head_bytes = plane_bytes * static_cast<size_t>(format_.ink_count);
  uint8_t* first = block_.data() + static_cast<size_t>(ink) * plane_bytes +
                   static_cast<size_t>(block_row / split_->ways_y) * static_cast<size_t>(out_line_bytes_);

  const auto& heads = split_->order[static_cast<size_t>(block_row % split_->ways_y)];
  std::array<uint8_t*, 4> outputs{};
  for (size_t way = 0; way < static_cast<size_t>(split_->ways_x); ++way)
    outputs[way] = first + heads[way] * head_bytes;

  // A quarter of the width counts for both depths; with one bit a pixel that takes the line's padding along.
  const int32_t row_bytes = std::min(padded_bytes_, DivideUp(format_.width, 4));
  // Pixels are rounded up before bytes: 33 pixels in two ways give 17 each at most, which at 2
  // bits need 5 bytes.
  const int32_t out_bytes = DivideUp(DivideUp(format_.width, split_->ways_x) * bits, 8);
  SplitPixels(bits, split_->ways_x, {line, static_cast<size_t>(row_bytes)}, static_cast<size_t>(out_bytes),
              outputs.data());
}

InkRows PassReorder::TakeBlock() {
  // Six rows with ways_y 4 give two lines, the second partly blank. The result points into block_,
  // so it has to be used up before the next Add clears it.
  const InkRows block{block_.data(),   block_top_ / split_->ways_y,   DivideUp(rows_, split_->ways_y),
                      out_line_bytes_, kBlockLines * out_line_bytes_, format_.ink_count};
  rows_ = 0;
  return block;
}

}  // namespace qxhr
