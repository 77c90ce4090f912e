/*
 * Moves ready-made ink rows to any pixel position in the destination planes. Copy works out once
 * which destination bytes the rectangle touches and which source bit belongs at the start of the
 * first one. CopyBits then fills these bytes line by line, and the edge masks clear what lies
 * outside the rectangle.
 */
#include "core/output/plane_copier.h"

#include <algorithm>
#include <cstring>

#include "core/output/bit_span.h"

namespace qxhr {
namespace {

// `count` bytes of a line of `size` bytes, from any bit on; bits outside the line are 0.
void CopyBits(const uint8_t* line, int64_t size, int64_t first_bit, uint8_t* out, int64_t count) {
  // first_bit is negative when the source begins further right. Taking off the shift first makes
  // the division exact: -3 gives shift 5 and byte -1, where -3 / 8 would give 0.
  const int shift = static_cast<int>(first_bit & 7);
  const int64_t first = (first_bit - shift) / 8;
  if (shift == 0 && first >= 0 && first + count <= size) {
    std::memcpy(out, line + first, static_cast<size_t>(count));
    return;
  }
  const auto byte = [line, size](int64_t at) { return at >= 0 && at < size ? line[at] : 0; };
  // Each output byte joins two neighbours: with shift 5, the low 3 bits of one and the high 5 bits
  // of the next.
  for (int64_t i = 0; i < count; ++i)
    out[i] = static_cast<uint8_t>((byte(first + i) << 8 | byte(first + i + 1)) >> (8 - shift));
}

}  // namespace

Result PlaneRangeCopier::Copy(const PlaneRange& range) const {
  if (!range.source.data() || !range.source_inks.data() || !range.destination || !range.inks.data())
    return QXHR_ERR_PARAM;
  const int32_t width = range.rect.right - range.rect.left;
  if (width <= 0) return 0;

  const BitSpan span = CalcBitSpan(bits_, range.rect.left, width);
  // A negative whole_bytes means that the rectangle begins and ends inside one byte, which then
  // gets both masks below.
  const int64_t bytes =
      span.whole_bytes < 0 ? 1 : span.whole_bytes + (span.head ? 1 : 0) + (span.tail ? 1 : 0);
  const int64_t first_bit = int64_t{span.first_byte} * 8 - int64_t{range.source_offset} * bits_;
  const int64_t block_bytes = static_cast<int64_t>(range.source_inks.size()) * range.plane_stride;

  for (size_t ink = 0; ink < range.inks.size(); ++ink) {
    const auto found = std::find(range.source_inks.begin(), range.source_inks.end(), range.inks[ink]);
    if (found == range.source_inks.end()) continue;
    const uint8_t* plane = range.source[static_cast<size_t>(found - range.source_inks.begin())];
    if (!plane) return QXHR_ERR_PARAM;

    for (int32_t block = 0; block < range.blocks; ++block) {
      uint8_t* out = range.destination + block * block_bytes +
                     static_cast<int64_t>(ink) * range.plane_stride + span.first_byte;
      for (int32_t line = 0; line < range.rect.bottom - range.rect.top; ++line, out += range.pitch) {
        CopyBits(plane + int64_t{line} * range.source_pitch, range.source_pitch, first_bit, out, bytes);
        out[0] &= span.head_mask;
        out[bytes - 1] &= span.tail_mask;
      }
    }
  }
  return 0;
}

}  // namespace qxhr
