#include "core/output/merge_layers.h"

#include "core/output/pass_reorder.h"

namespace qxhr {
namespace {

// Pixel `x` of `from` into the blank pixel `to_x` of `to`.
void MovePixel(int bits, const uint8_t* from, int32_t x, uint8_t* to, int32_t to_x) {
  const int32_t per_byte = 8 / bits;
  const auto shift = [&](int32_t pixel) { return (per_byte - 1 - pixel % per_byte) * bits; };
  const int value = from[x / per_byte] >> shift(x) & ((1 << bits) - 1);
  to[to_x / per_byte] |= static_cast<uint8_t>(value << shift(to_x));
}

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
  out.bytes.assign(out.ink_bytes * static_cast<size_t>(in.ink_count), 0);

  for (int32_t ink = 0; ink < in.ink_count; ++ink) {
    for (int32_t line = 0; line < lines * in.ways_y; ++line) {
      const auto& heads = split->order[static_cast<size_t>(line % in.ways_y)];
      uint8_t* to =
          out.bytes.data() + static_cast<size_t>(ink) * out.ink_bytes + int64_t{line} * out.line_bytes;
      for (int32_t way = 0; way < in.ways_x; ++way) {
        const uint8_t* from = in.layers[heads[static_cast<size_t>(way)]] + int64_t{ink} * in.ink_stride +
                              int64_t{line / in.ways_y} * in.line_stride;
        for (int32_t x = 0; x < width; ++x) MovePixel(in.bits_per_pixel, from, x, to, way + x * in.ways_x);
      }
    }
  }
  return 0;
}

}  // namespace qxhr
