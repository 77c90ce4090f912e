// The body of the inner loop (ed_loop.h), for the two files that compile it. Everything here is local to
// them, so that the linker never mixes their code.
#include <immintrin.h>

#include <utility>

#include "halftone/kernels/ed_loop.h"

namespace qxhr {
namespace {

// Eight lanes of 32 bits: 0 to 3 are the planes on the first line, 4 to 7 the same planes on the
// second.
typedef int32_t Lanes __attribute__((vector_size(4 * kEdLanes)));
// One pixel's cells of four planes. They lie in plain int32_t arrays, hence the alignment of 4 and
// may_alias.
typedef int32_t Line __attribute__((vector_size(2 * kEdLanes), aligned(4), may_alias));
typedef Lanes SavedLanes __attribute__((may_alias));  // EdSums, next_pixel first
// RunSteps reads EdSums as ten vectors in a row. This catches a change of size there, but not a
// change of order.
static_assert(sizeof(EdSums) == 10 * sizeof(SavedLanes));

// Bit n of the result is the sign of lane n. In a comparison's mask a lane is all ones or all
// zeros, so one bit tells it all.
inline __attribute__((always_inline)) int SignBits(const Lanes& lanes) {
#ifdef __AVX2__
  return _mm256_movemask_ps(reinterpret_cast<__m256>(lanes));
#else
  __m128 half[2];
  __builtin_memcpy(half, &lanes, sizeof(half));
  return _mm_movemask_ps(half[0]) | _mm_movemask_ps(half[1]) << 4;
#endif
}

// `at` counts pixels from the current one, to the right if positive. On the next line the weights
// begin at next_from, and places before it get 0.
constexpr int Weight(int ratio, EdTone tone, bool next_line, int at) {
  const ToneSpread& spread = kEdSpreads[ratio][tone];
  const int i = next_line ? at - spread.next_from : at - 1;
  return i < 0 ? 0 : next_line ? spread.next[i] : spread.cur[i];
}

// The pixels of some tones, as masks: kFar, kCommon, kFlat or a sum of them.
enum Tones { kFar = 1, kCommon = 2, kFlat = 4, kAllTones = 7 };

template <int Takers, int Present>
inline __attribute__((always_inline)) void AddPart(const Lanes& part, const Lanes (&tones)[kAllTones],
                                                   Lanes& share) {
  // When every tone that can occur takes the part, no mask is needed. This also keeps Takers = 7
  // away from `tones`, whose last index is 6.
  if constexpr (Takers == Present)
    share += part;
  else if constexpr (Takers != 0)
    share += part & tones[Takers];
}

// A pixel's share of its error; part[i] is error >> (2 + i). Tones that take the same part add it together.
template <int Ratio, int Present, bool NextLine, int At>
inline __attribute__((always_inline)) void ShareOf(const Lanes (&part)[4], const Lanes (&tones)[kAllTones],
                                                   Lanes& share) {
  // The tones that can occur and whose weight has the given bit. Bits 16, 8, 4 and 2 stand for a
  // quarter, an eighth, a sixteenth and a thirty-second of the error. Weight 12 thus turns an
  // error of 1000 into 125 + 62 = 187, each part being rounded down by itself.
  constexpr auto kTakers = [](int weight) {
    return Present & ((Weight(Ratio, kToneFar, NextLine, At) & weight ? kFar : 0) |
                      (Weight(Ratio, kToneCommon, NextLine, At) & weight ? kCommon : 0) |
                      (Weight(Ratio, kToneFlat, NextLine, At) & weight ? kFlat : 0));
  };
  share = Lanes{};
  AddPart<kTakers(16), Present>(part[0], tones, share);
  AddPart<kTakers(8), Present>(part[1], tones, share);
  AddPart<kTakers(4), Present>(part[2], tones, share);
  AddPart<kTakers(2), Present>(part[3], tones, share);
}

template <int Ratio, bool Flat, bool Near>
int32_t RunSteps(EdSums& sums, const EdSteps& steps) {
  // Far pixels must always be allowed for, as idle entries have no flags and count as such. Rare
  // tones are missing because the loop stops before them.
  constexpr int kPresent = kFar | (Near ? kCommon : 0) | (Flat ? kFlat : 0);
  // One by one, since gcc would move them through memory in a loop.
  SavedLanes* const saved = reinterpret_cast<SavedLanes*>(&sums);
  Lanes next_pixel = saved[0];
  Lanes ahead[4] = {saved[1], saved[2], saved[3], saved[4]};
  Lanes below[5] = {saved[5], saved[6], saved[7], saved[8], saved[9]};

  const int32_t* const entries = steps.entries;
  const uint16_t* places = steps.places;
  int32_t* cells[2] = {steps.cells[0], steps.cells[1]};
  uint8_t* const dots = steps.dots;
  const int32_t count = steps.count;
  int32_t step = 0;
  for (; step < count; ++step, ++places, cells[0] += 4, cells[1] += 4) {
    // Both lines read the same entries of a plane, hence lane % 4, but each lane has its own
    // places.
    const auto at = [&](int lane) { return entries[lane % 4 * kEdEntries + places[lane * kEdPlaces]]; };
    const Lanes entry = {at(0), at(1), at(2), at(3), at(4), at(5), at(6), at(7)};
    const Line line[2] = {*reinterpret_cast<const Line*>(cells[0]), *reinterpret_cast<const Line*>(cells[1])};
    Lanes carried = __builtin_shufflevector(line[0], line[1], 0, 1, 2, 3, 4, 5, 6, 7) + ahead[0];
#ifdef __AVX2__
    __asm__("" : "+x"(carried));  // gcc would first add next_pixel, which is ready last
#endif
    carried += next_pixel;

    // The entry's upper half already has the amount taken off. With amount 4000 and threshold 8192
    // it is 1048, so a dot needs more than 4192 carried.
    const Lanes dot = carried > (entry >> 16 << 2);
    if constexpr (Near) {
      // Near and (dot other than dark): the sum carries into bit 14.
      const Lanes rare = ((entry & (kEdNear | kEdDark)) ^ (dot & kEdDark)) + kEdNear;
      // Bit 14 moves to the sign. The break must come before any sum, cell or dot is written,
      // since the caller does this step again from the same state.
      if (SignBits(rare << 17) != 0) break;
    }
    Lanes part[4];  // the error's quarter, eighth and so on
    // All in quarters, where a full dot is 4080. With 5000 carried, amount 4000 and a dot, it is
    // 1250 + 1000 - 4080 = -1830. Nothing but `carried` loses low bits here, as the other two are
    // multiples of 4.
    part[0] = (carried >> 2) + (entry & 0xFFF) - (dot & 4080);
    for (int i = 1; i < 4; ++i) part[i] = part[0] >> i;
    Lanes tones[kAllTones];
    // Moves flag bit 15, and below it bit 12, to the sign and spreads it over the lane. A near
    // pixel that gets here is a common one, the rare ones having left the loop.
    tones[kFlat] = Flat ? entry << 16 >> 31 : Lanes{};
    tones[kCommon] = Near ? entry << 19 >> 31 : Lanes{};
    tones[kCommon | kFlat] = tones[kCommon] | tones[kFlat];
    tones[kFar] = ~tones[kCommon | kFlat];
    tones[kFar | kCommon] = ~tones[kFlat];
    tones[kFar | kFlat] = ~tones[kCommon];

    Lanes share;
    ShareOf<Ratio, kPresent, false, 1>(part, tones, next_pixel);
    // The sums move on to pixel x + 1: each takes over its right neighbour's value before that one
    // is overwritten, plus this pixel's share for the same place.
    ahead[0] = ahead[1];
    ShareOf<Ratio, kPresent, false, 2>(part, tones, share);
    ahead[1] = ahead[2] + share;
    ShareOf<Ratio, kPresent, false, 3>(part, tones, share);
    ahead[2] = ahead[3] + share;
    ShareOf<Ratio, kPresent, false, 4>(part, tones, ahead[3]);

    ShareOf<Ratio, kPresent, true, -4>(part, tones, share);
    // Pixel x - 4 of the next line gets nothing more from this line's loop, so its sum goes to the
    // cell 16 values back. It replaces the error that this line has used up there.
    const Lanes leaving = below[0] + share;
    *reinterpret_cast<Line*>(cells[0] - 16) = __builtin_shufflevector(leaving, leaving, 0, 1, 2, 3);
    *reinterpret_cast<Line*>(cells[1] - 16) = __builtin_shufflevector(leaving, leaving, 4, 5, 6, 7);
    ShareOf<Ratio, kPresent, true, -3>(part, tones, share);
    below[0] = below[1] + share;
    ShareOf<Ratio, kPresent, true, -2>(part, tones, share);
    below[1] = below[2] + share;
    ShareOf<Ratio, kPresent, true, -1>(part, tones, share);
    below[2] = below[3] + share;
    ShareOf<Ratio, kPresent, true, 0>(part, tones, share);
    below[3] = below[4] + share;
    // Nothing has reached pixel x + 1 of the next line before, so this share begins its sum.
    ShareOf<Ratio, kPresent, true, 1>(part, tones, below[4]);
    dots[step] = static_cast<uint8_t>(SignBits(dot));
  }

  // Also after a break, the sums stand before the first step not done, so that the caller can go
  // on from there.
  saved[0] = next_pixel;
  saved[1] = ahead[0], saved[2] = ahead[1], saved[3] = ahead[2], saved[4] = ahead[3];
  saved[5] = below[0], saved[6] = below[1], saved[7] = below[2], saved[8] = below[3], saved[9] = below[4];
  return step;
}

template <int... Ratio>
constexpr EdLoops MakeLoops(std::integer_sequence<int, Ratio...>) {
  // The order must be that of EdLoops: ratio, then even tones, then near ones.
  return {{{{RunSteps<Ratio, false, false>, RunSteps<Ratio, false, true>},
            {RunSteps<Ratio, true, false>, RunSteps<Ratio, true, true>}}...}};
}
constexpr EdLoops kLoops = MakeLoops(std::make_integer_sequence<int, kEdRatios>());

}  // namespace
}  // namespace qxhr
