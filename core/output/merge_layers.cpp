/*
 * Interleaves the rasters of several heads into one of finer resolution, with ways_x pixels and
 * ways_y lines for each one of a head. MergeLayers asks the pass split which heads feed a line,
 * collects one source row per way and has the RowMerger weave them, byte by byte, through a table
 * of spread pixels.
 */
#include "core/output/merge_layers.h"

#include <array>

#include "core/output/pass_reorder.h"

namespace qxhr {
namespace {

// Puts rows together, a pixel of each in turn.
class RowMerger {
 public:
  RowMerger(int bits, int32_t width, int32_t ways) : bits_(bits), ways_(ways), last_(width * bits / 8) {
    // 3 pixels of 2 bits leave the mask FC. Rows that end with a full byte give 0, which isn't
    // used then, as the output is full before.
    last_mask_ = static_cast<uint8_t>(0xFF00 >> width * bits % 8);
    for (uint32_t byte = 0; byte < spread_.size(); ++byte)
      for (int at = 0; at < 8; at += bits) spread_[byte] |= (byte >> at & ((1u << bits) - 1)) << at * ways;
  }

  void Merge(const std::array<const uint8_t*, 4>& rows, uint8_t* to, const uint8_t* end) const {
    for (int32_t at = 0; to < end; ++at) {
      const uint8_t mask = at < last_ ? 0xFF : last_mask_;
      uint32_t pixels = 0;
      // Way 0 is shifted furthest and so comes first: with 1 bit and 2 ways, the bytes FF and 00
      // give AAAA.
      for (int32_t way = 0; way < ways_; ++way)
        pixels = pixels << bits_ | spread_[rows[static_cast<size_t>(way)][at] & mask];
      // The highest byte goes first, and the output row may end before the others: one pixel of 2
      // bits with 2 ways fills just 1 byte of 2.
      for (int32_t way = ways_ - 1; way >= 0 && to < end; --way)
        *to++ = static_cast<uint8_t>(pixels >> 8 * way);
    }
  }

 private:
  const int bits_;
  const int32_t ways_;
  const int32_t last_;                  // the byte in which the rows end
  uint8_t last_mask_;                   // their pixels in it
  std::array<uint32_t, 256> spread_{};  // the pixels of every byte, with room for the other rows'
};

}  // namespace

Result MergeLayers(const LayerRows& in, MergedRows& out) {
  const PassSplit* split = FindPassSplit(in.ways_x, in.ways_y);
  if (!split || in.layers.size() != static_cast<size_t>(split->heads())) return QXHR_ERR_PARAM;

  const int32_t width = in.rect.right - in.rect.left;
  const int32_t lines = in.rect.bottom - in.rect.top;
  const int32_t per_byte = 8 / in.bits_per_pixel;
  out.rect = {in.rect.left * in.ways_x, in.rect.top * in.ways_y, in.rect.right * in.ways_x,
              in.rect.bottom * in.ways_y};
  out.line_bytes = (width * in.ways_x + per_byte - 1) / per_byte;
  out.ink_bytes = static_cast<size_t>(lines * in.ways_y) * static_cast<size_t>(out.line_bytes);
  out.bytes.resize(out.ink_bytes * static_cast<size_t>(in.ink_count));

  const RowMerger merger(in.bits_per_pixel, width, in.ways_x);
  uint8_t* to = out.bytes.data();
  for (int32_t ink = 0; ink < in.ink_count; ++ink) {
    for (int32_t line = 0; line < lines * in.ways_y; ++line, to += out.line_bytes) {
      // Output line y draws on line y / ways_y of the heads that the split lists for y % ways_y.
      const auto& heads = split->order[static_cast<size_t>(line % in.ways_y)];
      const int64_t place = int64_t{ink} * in.ink_stride + int64_t{line / in.ways_y} * in.line_stride;
      std::array<const uint8_t*, 4> rows{};
      for (size_t way = 0; way < static_cast<size_t>(in.ways_x); ++way)
        rows[way] = in.layers[heads[way]] + place;
      merger.Merge(rows, to, to + out.line_bytes);
    }
  }
  return 0;
}

}  // namespace qxhr
