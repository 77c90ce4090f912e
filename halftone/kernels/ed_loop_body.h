// The body of the inner loop (ed_loop.h), for the two files that compile it. Everything here is local to
// them, so that the linker never mixes their code.
#include <immintrin.h>

#include <utility>

#include "halftone/kernels/ed_loop.h"

namespace qxhr {
namespace {

typedef int32_t Lanes __attribute__((vector_size(4 * kEdLanes)));
typedef int32_t Line __attribute__((vector_size(2 * kEdLanes), aligned(4), may_alias));

inline __attribute__((always_inline)) void LoadLanes(const int32_t* from, Lanes& lanes) {
  __builtin_memcpy(&lanes, from, sizeof(lanes));
}
inline __attribute__((always_inline)) void StoreLanes(const Lanes& lanes, int32_t* to) {
  __builtin_memcpy(to, &lanes, sizeof(lanes));
}
// b becomes a where the mask is set.
inline __attribute__((always_inline)) void Blend(const Lanes& mask, const Lanes& a, Lanes& b) {
  b = (mask & a) | (~mask & b);
}

inline __attribute__((always_inline)) int SignBits(const Lanes& lanes) {
#ifdef __AVX2__
  return _mm256_movemask_ps(reinterpret_cast<__m256>(lanes));
#else
  __m128 half[2];
  __builtin_memcpy(half, &lanes, sizeof(half));
  return _mm_movemask_ps(half[0]) | _mm_movemask_ps(half[1]) << 4;
#endif
}

constexpr int Weight(int ratio, EdTone tone, bool next_line, int at) {
  const ToneSpread& spread = kEdSpreads[ratio][tone];
  const int i = next_line ? at - spread.next_from : at - 1;
  return i < 0 ? 0 : next_line ? spread.next[i] : spread.cur[i];
}

// A pixel's share of the error quarter by quarter: part[i] is error >> (2 + i).
template <int kWeight>
inline __attribute__((always_inline)) void Weigh(const Lanes (&part)[4], Lanes& share) {
  share = Lanes{};
  if constexpr (kWeight & 16) share += part[0];
  if constexpr (kWeight & 8) share += part[1];
  if constexpr (kWeight & 4) share += part[2];
  if constexpr (kWeight & 2) share += part[3];
}

struct Tones {
  Lanes flat, near;  // masks
};

template <int Ratio, bool Flat, bool Near, bool NextLine, int At>
inline __attribute__((always_inline)) void ShareOf(const Lanes (&part)[4], const Tones& tones, Lanes& share) {
  constexpr int kFar = Weight(Ratio, kToneFar, NextLine, At);
  constexpr int kFlat = Weight(Ratio, kToneFlat, NextLine, At);
  constexpr int kCommon = Weight(Ratio, kToneCommon, NextLine, At);
  Weigh<kFar>(part, share);
  Lanes other;
  if constexpr (Near && kCommon != kFar) {
    Weigh<kCommon>(part, other);
    Blend(tones.near, other, share);
  }
  if constexpr (Flat && kFlat != kFar) {
    Weigh<kFlat>(part, other);
    Blend(tones.flat, other, share);
  }
}

template <int Ratio, bool Flat, bool Near>
int32_t RunSteps(EdSums& sums, const EdSteps& steps) {
  Lanes next_pixel, ahead[4], below[5];
  LoadLanes(sums.next_pixel, next_pixel);
  for (int i = 0; i < 4; ++i) LoadLanes(sums.ahead[i], ahead[i]);
  for (int i = 0; i < 5; ++i) LoadLanes(sums.below[i], below[i]);

  const int32_t* entries = steps.entries;
  int32_t* cells[2] = {steps.cells[0], steps.cells[1]};
  uint8_t* const dots = steps.dots;
  const int32_t count = steps.count;
  int32_t step = 0;
  for (; step < count; ++step, entries += kEdLanes, cells[0] += 4, cells[1] += 4) {
    Lanes entry;
    LoadLanes(entries, entry);
    const Line line[2] = {*reinterpret_cast<const Line*>(cells[0]), *reinterpret_cast<const Line*>(cells[1])};
    Lanes carried = __builtin_shufflevector(line[0], line[1], 0, 1, 2, 3, 4, 5, 6, 7) + ahead[0];
#ifdef __AVX2__
    __asm__("" : "+x"(carried));  // gcc would first add next_pixel, which is ready last
#endif
    carried += next_pixel;

    const Lanes dot = carried > (entry >> 16 << 2);
    if constexpr (Near) {
      // Near and (dot other than dark): the sum carries into bit 14.
      const Lanes rare = ((entry & (kEdNear | kEdDark)) ^ (dot & kEdDark)) + kEdNear;
      if (SignBits(rare << 17) != 0) break;
    }
    Lanes part[4];  // the error's quarter, eighth and so on
    part[0] = (carried >> 2) + (entry & 0xFFF) - (dot & 4080);
    for (int i = 1; i < 4; ++i) part[i] = part[0] >> i;
    const Tones tones = {entry << 16 >> 31, entry << 19 >> 31};

    Lanes share;
    ShareOf<Ratio, Flat, Near, false, 1>(part, tones, next_pixel);
    ahead[0] = ahead[1];
    ShareOf<Ratio, Flat, Near, false, 2>(part, tones, share);
    ahead[1] = ahead[2] + share;
    ShareOf<Ratio, Flat, Near, false, 3>(part, tones, share);
    ahead[2] = ahead[3] + share;
    ShareOf<Ratio, Flat, Near, false, 4>(part, tones, ahead[3]);

    ShareOf<Ratio, Flat, Near, true, -4>(part, tones, share);
    const Lanes leaving = below[0] + share;
    *reinterpret_cast<Line*>(cells[0] - 16) = __builtin_shufflevector(leaving, leaving, 0, 1, 2, 3);
    *reinterpret_cast<Line*>(cells[1] - 16) = __builtin_shufflevector(leaving, leaving, 4, 5, 6, 7);
    ShareOf<Ratio, Flat, Near, true, -3>(part, tones, share);
    below[0] = below[1] + share;
    ShareOf<Ratio, Flat, Near, true, -2>(part, tones, share);
    below[1] = below[2] + share;
    ShareOf<Ratio, Flat, Near, true, -1>(part, tones, share);
    below[2] = below[3] + share;
    ShareOf<Ratio, Flat, Near, true, 0>(part, tones, share);
    below[3] = below[4] + share;
    ShareOf<Ratio, Flat, Near, true, 1>(part, tones, below[4]);
    dots[step] = static_cast<uint8_t>(SignBits(dot));
  }

  StoreLanes(next_pixel, sums.next_pixel);
  for (int i = 0; i < 4; ++i) StoreLanes(ahead[i], sums.ahead[i]);
  for (int i = 0; i < 5; ++i) StoreLanes(below[i], sums.below[i]);
  return step;
}

template <int... Ratio>
constexpr EdLoops MakeLoops(std::integer_sequence<int, Ratio...>) {
  return {{{{RunSteps<Ratio, false, false>, RunSteps<Ratio, false, true>},
            {RunSteps<Ratio, true, false>, RunSteps<Ratio, true, true>}}...}};
}
constexpr EdLoops kLoops = MakeLoops(std::make_integer_sequence<int, kEdRatios>());

}  // namespace
}  // namespace qxhr
