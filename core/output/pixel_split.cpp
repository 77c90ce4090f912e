#include "core/output/pixel_split.h"

#include <algorithm>
#include <cstring>

namespace qxhr {
namespace {

// Bits whose position modulo `step` is below `group`.
constexpr uint64_t Every(int group, int step) {
  uint64_t mask = 0;
  for (int bit = 0; bit < 64; ++bit)
    if (bit % step < group) mask |= uint64_t{1} << bit;
  return mask;
}

// Moves groups of kGroup bits, each at the low end of kStep bits, together at the low end of the word: first
// every second one to its neighbour, then every second pair, and so on.
template <int kGroup, int kStep>
uint64_t Gather(uint64_t word) {
  constexpr uint64_t kMask = Every(kGroup, kStep);
  word &= kMask;
  if constexpr (kStep < 64) {
    return Gather<2 * kGroup, 2 * kStep>(word | word >> (kStep - kGroup));
  } else {
    return word;
  }
}

// The first byte in the highest bits.
uint64_t Load(const uint8_t* bytes) {
  uint64_t word;
  std::memcpy(&word, bytes, sizeof(word));
  return __builtin_bswap64(word);
}

// The lowest kBytes bytes of a word.
template <size_t kBytes>
void Store(uint64_t word, uint8_t* bytes) {
  word = __builtin_bswap64(word << (64 - 8 * kBytes));
  std::memcpy(bytes, &word, kBytes);
}

template <int kBits, int kWays>
void Split(std::span<const uint8_t> row, size_t out_bytes, uint8_t* const* outputs) {
  constexpr size_t kIn = kWays == 3 ? 6 : 8;  // bytes that hold a whole number of turns
  constexpr size_t kOut = kIn / kWays;
  const auto pixels = [](uint64_t word, int way) {
    return Gather<kBits, kBits * kWays>(word >> (64 - 8 * kIn) >> ((kWays - 1 - way) * kBits));
  };

  size_t in = 0;
  size_t out = 0;
  for (; in + 8 <= row.size() && out + kOut <= out_bytes; in += kIn, out += kOut) {
    const uint64_t word = Load(row.data() + in);
    for (int way = 0; way < kWays; ++way) Store<kOut>(pixels(word, way), outputs[way] + out);
  }
  for (; out < out_bytes; in += kIn, out += kOut) {
    uint8_t rest[8] = {};
    if (in < row.size()) std::memcpy(rest, row.data() + in, std::min(sizeof(rest), row.size() - in));
    for (int way = 0; way < kWays; ++way) {
      uint8_t bytes[kOut];
      Store<kOut>(pixels(Load(rest), way), bytes);
      std::memcpy(outputs[way] + out, bytes, std::min(kOut, out_bytes - out));
    }
  }
}

void Copy(std::span<const uint8_t> row, size_t out_bytes, uint8_t* const* outputs) {
  const size_t length = std::min(row.size(), out_bytes);
  std::memcpy(outputs[0], row.data(), length);
  std::memset(outputs[0] + length, 0, out_bytes - length);
}

}  // namespace

void SplitPixels(int bits_per_pixel, int ways, std::span<const uint8_t> row, size_t out_bytes,
                 uint8_t* const* outputs) {
  constexpr decltype(&Copy) kSplits[2][4] = {{Copy, Split<1, 2>, Split<1, 3>, Split<1, 4>},
                                             {Copy, Split<2, 2>, Split<2, 3>, Split<2, 4>}};
  kSplits[bits_per_pixel - 1][ways - 1](row, out_bytes, outputs);
}

}  // namespace qxhr
