// The small tools of the fast separation kernels (separation_rounds.h): 16 bytes at a time, arrays by step,
// and the noise of a whole round.
#pragma once

#include <emmintrin.h>

#include <array>
#include <cstring>

#include "halftone/kernels/ink_planes.h"

namespace qxhr::separation {

constexpr int kRound = 256;  // steps of a round
constexpr int kGroup = 16;   // steps whose inks are turned into planes together

using Bytes = __m128i;
inline Bytes Load(const void* at) { return _mm_loadu_si128(static_cast<const Bytes*>(at)); }
inline void Store(void* at, Bytes value) { _mm_storeu_si128(static_cast<Bytes*>(at), value); }
inline Bytes Distance(Bytes a, Bytes b) { return _mm_or_si128(_mm_subs_epu8(a, b), _mm_subs_epu8(b, a)); }
inline Bytes SwapPairs(Bytes a) { return _mm_or_si128(_mm_slli_epi16(a, 8), _mm_srli_epi16(a, 8)); }
// a where the mask is set, else b.
inline Bytes Select(Bytes mask, Bytes a, Bytes b) {
  return _mm_xor_si128(_mm_and_si128(mask, _mm_xor_si128(a, b)), b);
}

// 16 records of M bytes become M vectors of 16. Each round interleaves the first half of the bytes with the
// second, which moves the highest bit of a byte's place to the end.
template <int M>
[[gnu::always_inline]] inline void Turn(Bytes (&bytes)[M]) {
  const auto half = [](const Bytes(&from)[M], int i) {
    return i % 2 == 0 ? from[i / 2] : _mm_unpackhi_epi64(from[i / 2], from[i / 2]);
  };
#pragma GCC unroll 4
  for (int round = 0; round < 4; ++round) {
    Bytes turned[M];
#pragma GCC unroll 16
    for (int i = 0; i < M; ++i)
      turned[i] = M % 2 != 0   ? _mm_unpacklo_epi8(half(bytes, i), half(bytes, i + M))
                  : i % 2 == 0 ? _mm_unpacklo_epi8(bytes[i / 2], bytes[(i + M) / 2])
                               : _mm_unpackhi_epi8(bytes[i / 2], bytes[(i + M) / 2]);
#pragma GCC unroll 16
    for (int i = 0; i < M; ++i) bytes[i] = turned[i];
  }
}

// Hides where a pointer comes from. gcc 12 else derives the address of one array from the place in another,
// and then drops the store as one that nobody can see.
template <class T>
void Detach(T*& pointer) {
  __asm__("" : "+r"(pointer));
}

// Values by step, with room for entry -1.
template <class T>
class Steps {
 public:
  T& operator[](int i) { return values_[i + kBefore]; }
  const T& operator[](int i) const { return values_[i + kBefore]; }
  T* at(int i) { return values_ + (i + kBefore); }
  const T* at(int i) const { return values_ + (i + kBefore); }
  void KeepLast() { values_[kBefore - 1] = values_[kBefore + kRound - 1]; }

 private:
  static constexpr int kBefore = 16 / sizeof(T);
  alignas(16) T values_[kBefore + kRound] = {};
};

// kGroup steps of the noise generator in one.
struct NoiseJump {
  uint32_t factor = 1, sum = 0;
};
inline constexpr NoiseJump kNoiseJump = [] {
  NoiseJump jump;
  for (int i = 0; i < kGroup; ++i) jump = {jump.factor * 69069, jump.sum * 69069 + 62003};
  return jump;
}();

// The upper halves of the noise states; the rules read no lower bit than 20.
class NoiseRounds {
 public:
  explicit NoiseRounds(uint32_t seed) {
    for (int i = 0; i < kGroup; ++i, seed = NextNoise(seed)) states_[i] = seed;
  }
  void Fill(Steps<uint16_t>& noise) {
    for (int i = 0; i < kRound; i += kGroup) {
      typedef uint16_t Upper __attribute__((vector_size(2 * kGroup)));
      const Upper upper = __builtin_convertvector(states_ >> 16, Upper);
      std::memcpy(noise.at(i), &upper, sizeof(upper));
      states_ = states_ * kNoiseJump.factor + kNoiseJump.sum;
    }
  }

 private:
  typedef uint32_t States __attribute__((vector_size(4 * kGroup)));
  States states_;
};

// All ones where a noise bit is 0, by bits 20 to 22. 64 bytes an entry, so that the bits address it at once.
struct alignas(16) NoiseMasks {
  uint8_t bit[4][16];
};
inline constexpr std::array<NoiseMasks, 8> kNoiseMasks = [] {
  std::array<NoiseMasks, 8> masks{};
  for (int bits = 0; bits < 8; ++bits)
    for (int b = 0; b < 3; ++b)
      for (uint8_t& byte : masks[bits].bit[b]) byte = bits >> b & 1 ? 0 : 0xFF;
  return masks;
}();
alignas(16) inline constexpr uint8_t kNoneOrAll[32] = {
    0,    0,    0,    0,    0,    0,    0,    0,    0,    0,    0,    0,    0,    0,    0,    0,
    0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};

}  // namespace qxhr::separation
