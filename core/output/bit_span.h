// Where a range of pixels lies in a row of 1 or 2 bits per pixel, leftmost pixel in the highest bits.
#pragma once

#include <cstdint>

namespace qxhr {

struct BitSpan {
  int32_t first_byte = 0;
  bool head = false;        // begins inside a byte
  int32_t whole_bytes = 0;  // between the two partial ends; -1: the range begins and ends in one byte
  bool tail = false;        // ends inside a byte
  uint8_t head_mask = 0xFF;
  uint8_t tail_mask = 0xFF;
};

constexpr BitSpan CalcBitSpan(int bits_per_pixel, int32_t start, int32_t width) {
  const int64_t first_bit = int64_t{start} * bits_per_pixel;
  const int64_t end_bit = first_bit + int64_t{width} * bits_per_pixel;
  const int head_bits = static_cast<int>(first_bit % 8);
  const int tail_bits = static_cast<int>(end_bit % 8);

  BitSpan span;
  span.first_byte = static_cast<int32_t>(first_bit / 8);
  span.head = head_bits != 0;
  span.tail = tail_bits != 0;
  if (span.head) span.head_mask = static_cast<uint8_t>(0xFF >> head_bits);
  if (span.tail) span.tail_mask = static_cast<uint8_t>(0xFF00 >> tail_bits);

  const int64_t whole_bits = end_bit - tail_bits - (first_bit + (span.head ? 8 - head_bits : 0));
  span.whole_bytes = static_cast<int32_t>(whole_bits / 8);
  if (whole_bits < 0) {
    span.whole_bytes = -1;
    span.head_mask = span.tail_mask = span.head_mask & span.tail_mask;
  }
  return span;
}

}  // namespace qxhr
