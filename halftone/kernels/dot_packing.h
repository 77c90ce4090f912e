// Output bytes from 16 pixels at a time; the first pixel stands in the highest bits.
#pragma once

#include <emmintrin.h>

#include <cstdint>
#include <cstring>

namespace qxhr {

// A byte's highest bit tells whether its pixel has a dot.
inline void PackDots(__m128i pixels, uint8_t* out) {
  // Turned round by eights, since movemask puts the first byte into the lowest bit.
  pixels = _mm_shufflehi_epi16(_mm_shufflelo_epi16(pixels, 0x1B), 0x1B);
  pixels = _mm_or_si128(_mm_slli_epi16(pixels, 8), _mm_srli_epi16(pixels, 8));
  const uint16_t word = static_cast<uint16_t>(_mm_movemask_epi8(pixels));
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
