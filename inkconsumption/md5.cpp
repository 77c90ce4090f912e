/*
 * Computes the MD5 digest of a byte sequence held in memory. Md5 feeds whole 64-byte blocks to
 * AddBlock, then one or two more made of the remaining bytes, the padding and the length. The four
 * state words carry the result from block to block, so blocks must be added in order.
 */
#include "inkconsumption/md5.h"

#include <algorithm>
#include <bit>

#include "common/byte_reader.h"
#include "common/byte_writer.h"

namespace velora {
namespace {

using Block = std::span<const uint8_t, 64>;
using Words = std::array<uint32_t, 4>;

// floor(2^32 * |sin(step + 1)|)
constexpr uint32_t kSines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391,
};
constexpr int kShifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

void AddBlock(Words& state, Block block) {
  const qxhr::ByteReader words(block);
  // A copy: the old state is needed again for the sum at the end.
  auto [a, b, c, d] = state;
  for (uint32_t step = 0; step < 64; ++step) {
    const uint32_t round = step / 16;
    uint32_t mix = 0, word = 0;
    switch (round) {
      case 0:
        mix = (b & c) | (~b & d), word = step;
        break;
      case 1:
        mix = (b & d) | (c & ~d), word = 5 * step + 1;
        break;
      case 2:
        mix = b ^ c ^ d, word = 3 * step + 5;
        break;
      case 3:
        mix = c ^ (b | ~d), word = 7 * step;
        break;
    }
    // The word number wraps at 16 and becomes a byte offset: step 17 gives 5 * 17 + 1 = 86, so
    // word 6 at offset 24. MD5 takes words with the least significant byte first.
    const uint32_t sum = a + mix + kSines[step] + words.U32(word % 16 * 4);
    // The order matters: each variable is passed on before it is overwritten, and b is changed
    // last.
    a = d;
    d = c;
    c = b;
    b += std::rotl(sum, kShifts[round][step % 4]);
  }
  state = {state[0] + a, state[1] + b, state[2] + c, state[3] + d};
}

}  // namespace

std::array<uint8_t, 16> Md5(std::span<const uint8_t> bytes) {
  Words state = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
  // Taken before the loop, which shortens bytes to the remainder of at most 63.
  const uint64_t bits = uint64_t{bytes.size()} * 8;
  for (; bytes.size() >= 64; bytes = bytes.subspan(64)) AddBlock(state, bytes.first<64>());

  // The rest, a 1 bit, zeros, and the length in bits at the end of the last block.
  std::array<uint8_t, 128> tail{};
  *std::copy(bytes.begin(), bytes.end(), tail.begin()) = 0x80;
  // The 1 bit's byte and the length need 9 bytes: a rest of 55 just fills one block, 56 needs a
  // second. Empty input still gets one block.
  const size_t length = bytes.size() < 56 ? 64 : 128;
  qxhr::PutNumber(std::span(tail).subspan(length - 8, 8), static_cast<int64_t>(bits));
  for (size_t at = 0; at < length; at += 64) AddBlock(state, Block(tail.data() + at, 64));

  std::array<uint8_t, 16> digest;
  for (size_t i = 0; i < 4; ++i) qxhr::PutNumber(std::span(digest).subspan(4 * i, 4), state[i]);
  return digest;
}

}  // namespace velora
