// Output bytes from 16 pixels at a time; the first pixel stands in the highest bits.
#pragma once

#include <emmintrin.h>

#include <cstdint>
#include <cstring>

namespace qxhr {

// Bit i of `dots` is pixel i.
inline void PackDots(uint32_t dots, uint8_t* out) {
  dots = (dots >> 1 & 0x5555) | (dots & 0x5555) << 1;
  dots = (dots >> 2 & 0x3333) | (dots & 0x3333) << 2;
  dots = (dots >> 4 & 0x0F0F) | (dots & 0x0F0F) << 4;
  const uint16_t word = static_cast<uint16_t>(dots);
  std::memcpy(out, &word, sizeof(word));
}

// Two-bit codes, one a byte.
inline void PackCodes(__m128i codes, uint8_t* out) {
  const __m128i pairs =
      _mm_and_si128(_mm_or_si128(_mm_slli_epi16(codes, 2), _mm_srli_epi16(codes, 8)), _mm_set1_epi16(0x0F));
  const __m128i quads =
      _mm_and_si128(_mm_or_si128(_mm_slli_epi32(pairs, 4), _mm_srli_epi32(pairs, 16)), _mm_set1_epi32(0xFF));
  const __m128i words = _mm_packs_epi32(quads, quads);
  const int packed = _mm_cvtsi128_si32(_mm_packus_epi16(words, words));
  std::memcpy(out, &packed, sizeof(packed));
}

}  // namespace qxhr
