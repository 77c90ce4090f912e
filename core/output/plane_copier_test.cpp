/*
 * Compares the copier with a slow reader of single pixels over many alignments of source and
 * rectangle. The byte spans on which the copier relies are checked first, with masks worked out by
 * hand, and the last test covers inks that only the destination has.
 */
#include "core/output/plane_copier.h"

#include <gtest/gtest.h>

#include <random>

#include "core/output/bit_span.h"

namespace qxhr {
namespace {

// The reference for a copy: pixels outside the line read as 0, just as the copier has to deliver
// them. At 2 bits, pixel 1 of 0x1B is 0x1B >> 4 & 3 = 1.
int PixelAt(const std::vector<uint8_t>& line, int bits, int x) {
  const int per_byte = 8 / bits;
  if (x < 0 || x >= static_cast<int>(line.size()) * per_byte) return 0;
  return line[static_cast<size_t>(x / per_byte)] >> ((per_byte - 1 - x % per_byte) * bits) &
         ((1 << bits) - 1);
}

TEST(BitSpan, KnowsPartialBytesAtBothEnds) {
  // Pixels 3 to 12: the low 5 bits of the first byte (31), the high 5 of the second (248), and no
  // whole byte between them.
  const BitSpan apart = CalcBitSpan(1, 3, 10);
  EXPECT_EQ(apart.head_mask, 31);
  EXPECT_EQ(apart.tail_mask, 248);
  EXPECT_EQ(apart.whole_bytes, 0);
  // Pixels 2 to 4 lie within one byte, 00111000 or 56, which -1 tells apart from two edge bytes
  // that touch.
  const BitSpan inside = CalcBitSpan(1, 2, 3);
  EXPECT_EQ(inside.whole_bytes, -1);
  EXPECT_EQ(inside.head_mask, 56);
  const BitSpan aligned = CalcBitSpan(2, 4, 8);
  EXPECT_FALSE(aligned.head || aligned.tail);
  EXPECT_EQ(aligned.whole_bytes, 2);
}

// Pixel by pixel, for every place of the rectangle and of the source within a byte.
TEST(PlaneRangeCopier, PutsEveryPixelInItsPlace) {
  std::mt19937 random(2);
  std::vector<uint8_t> source(5);
  for (uint8_t& byte : source) byte = static_cast<uint8_t>(random());
  const int32_t ink = 200;
  for (const int bits : {1, 2}) {
    // Offsets beyond `left` ask for pixels before the source line. At 2 bits its 5 bytes hold 20
    // pixels, so a `right` above 20 can also run past its end.
    for (int offset = 0; offset < 12; ++offset) {
      for (int left = 0; left < 12; ++left) {
        for (int right = left + 1; right < 24; ++right) {
          std::vector<uint8_t> line(8, 0xAA);
          const uint8_t* const planes[] = {source.data()};
          PlaneRange range;
          range.source = planes;
          range.source_inks = range.inks = {&ink, 1};
          range.source_offset = offset;
          range.source_pitch = 5;
          range.destination = line.data();
          range.pitch = range.plane_stride = 8;
          range.rect = {left, 0, right, 1};
          ASSERT_EQ(PlaneRangeCopier(bits).Copy(range), 0u);
          const int per_byte = 8 / bits;
          // Widened to whole bytes, because the copier clears the rest of the edge bytes: at 1
          // bit, pixels 3 to 12 are checked as 0 to 15.
          const int first = left / per_byte * per_byte;
          const int end = (right + per_byte - 1) / per_byte * per_byte;
          for (int x = first; x < end; ++x) {
            const int expected = x >= left && x < right ? PixelAt(source, bits, x - offset) : 0;
            ASSERT_EQ(PixelAt(line, bits, x), expected)
                << bits << " " << offset << " " << left << " " << right;
          }
          ASSERT_EQ(line[static_cast<size_t>(end / per_byte)], 0xAA);  // nothing behind the rectangle
        }
      }
    }
  }
}

TEST(PlaneRangeCopier, LeavesInksAloneThatTheSourceLacks) {
  const uint8_t source[] = {0xFF};
  const uint8_t* const planes[] = {source};
  const int32_t source_inks[] = {201};
  const int32_t inks[] = {200, 201};
  uint8_t rows[] = {7, 7};
  PlaneRange range;
  range.source = planes;
  range.source_inks = source_inks;
  range.inks = inks;
  // With a stride of 1, each byte of `rows` is a plane: the first for ink 200, the second for 201.
  range.source_pitch = range.pitch = range.plane_stride = 1;
  range.destination = rows;
  range.rect = {0, 0, 8, 1};
  EXPECT_EQ(PlaneRangeCopier(1).Copy(range), 0u);
  EXPECT_EQ(rows[0], 7);
  EXPECT_EQ(rows[1], 0xFF);
}

}  // namespace
}  // namespace qxhr
