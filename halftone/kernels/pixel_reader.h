// What separation reads: colour spaces, pixels and the reader of input lines.
#pragma once

#include <emmintrin.h>

#include <cstddef>
#include <cstring>
#include <type_traits>

#include "halftone/kernels/separation.h"

namespace qxhr::separation {

// A colour space of 3 or 4 channels with planes of 8 or 16 bits.
template <int Channels, int Depth>
struct Space {
  static constexpr int kChannels = Channels;
  static constexpr int kDepth = Depth;
  static constexpr int kCell = 1 << Depth;   // one grid cell in coordinate units
  static constexpr int kStep = kCell / 256;  // one step of an 8-bit value
  static constexpr int kGridBits = Channels == 3 ? 6 : 5;
  static constexpr int kUnitNodes = Channels == 3 ? 2 : 4;  // averaged for a look-up that serves a block
  static constexpr int kAloneNodes = kUnitNodes / 2;        // and for a pixel of a mixed block
  static constexpr int kBlockLimit = 25 * kStep;            // largest difference inside a block
  static constexpr int kInksPerWord = 32 / Depth;
  using Sample = std::conditional_t<Depth == 8, uint8_t, uint16_t>;
};

// Channel values side by side; a missing fourth channel is 0. Comparisons give -1 or 0 by channel.
typedef int32_t Channels __attribute__((vector_size(16)));

inline bool IsAnySet(Channels mask) { return _mm_movemask_epi8(reinterpret_cast<__m128i>(mask)) != 0; }
inline bool IsWithin(Channels a, Channels b, Channels limit) {
  const Channels apart = a - b;
  return !IsAnySet((apart > limit) | (-apart > limit));
}

struct Pixel {
  Channels value;
  uint32_t intent;

  int Class() const { return (intent & 3) == 1; }
  bool IsDirect() const { return intent & kIntentDirect; }
  bool MayBeBlanked() const {
    return !IsAnySet(value != 0) && !(intent & (kIntentDirect | kIntentKeepBlank));
  }
};

// The pixels behind two output columns of two lines.
struct Block {
  Pixel top_left, top_right, bottom_left, bottom_right;
};

template <class S>
class PixelReader {
 public:
  PixelReader(const LinePairInput& in, bool normalize)
      : in_(in), wide_(in.element_size == 2), normalize_(wide_ && normalize) {}

  Pixel Read(int line, int32_t pixel) const { return {ReadValues(line, pixel), ReadIntent(line, pixel)}; }
  Channels ReadValues(int line, int32_t pixel) const {
    const ptrdiff_t at = static_cast<ptrdiff_t>(pixel) * in_.pixel_offset * in_.element_size;
    const uint8_t* const* lines = in_.channel_lines + line * S::kChannels;
    const int32_t fourth = S::kChannels == 4 ? Value(lines[S::kChannels - 1] + at) : 0;
    return Channels{Value(lines[0] + at), Value(lines[1] + at), Value(lines[2] + at), fourth};
  }

 private:
  static uint16_t Load16(const uint8_t* at) {
    uint16_t value;
    std::memcpy(&value, at, sizeof(value));
    return value;
  }
  // Bytes beside 8-bit planes, samples of the input's width beside 16-bit ones.
  uint32_t ReadIntent(int line, int32_t pixel) const {
    const ptrdiff_t at = static_cast<ptrdiff_t>(pixel) * in_.intent_offset;
    if (S::kDepth == 16 && wide_) return Load16(in_.intent_lines[line] + at * 2);
    return in_.intent_lines[line][at];
  }
  int32_t Value(const uint8_t* at) const {
    if constexpr (S::kDepth == 8) return wide_ ? at[1] : at[0];  // the high byte of a 16-bit sample
    if (!wide_) return *at << 8;
    const int32_t value = Load16(at);
    return normalize_ ? value - (value >> 8) : value;
  }

  const LinePairInput& in_;
  const bool wide_;
  const bool normalize_;
};

}  // namespace qxhr::separation
