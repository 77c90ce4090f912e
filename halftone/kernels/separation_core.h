// The rule of every separation kernel, as templates over colour space, sample depth, ink count and the rules
// that a job adds. A colour is looked up at a random offset in its grid cell: the ink values of 1, 2 or 4
// whole nodes along the cell's diagonal are averaged; nothing is interpolated. The table files instantiate
// this.
#pragma once

#include <emmintrin.h>

#include <algorithm>
#include <array>
#include <cstring>

#include "halftone/kernels/black_generation.h"
#include "halftone/kernels/pixel_reader.h"
#include "halftone/kernels/plane_writer.h"

namespace qxhr::separation {

// One look-up may serve the whole block. Only these three pairs are compared.
template <class S, unsigned R>
bool IsUniform(const Block& b) {
  const int of_class = b.top_left.Class();
  if (b.top_right.Class() != of_class || b.bottom_left.Class() != of_class ||
      b.bottom_right.Class() != of_class)
    return false;
  if constexpr (R & kDirectStage)
    if ((b.top_left.intent | b.top_right.intent | b.bottom_left.intent | b.bottom_right.intent) &
        kIntentDirect)
      return false;
  const Channels limit = Channels{} + S::kBlockLimit;
  return IsWithin(b.top_left.value, b.bottom_right.value, limit) &&
         IsWithin(b.top_right.value, b.top_left.value, limit) &&
         IsWithin(b.top_right.value, b.bottom_left.value, limit);
}

// `Bytes` bytes, 0 to 16 and whole words; the rest is 0. A wider load could leave the table, and one put
// together in memory would have to wait for its parts.
template <int Bytes>
__m128i LoadWords(const void* from) {
  const char* bytes = static_cast<const char*>(from);
  if constexpr (Bytes == 16) {
    return _mm_loadu_si128(static_cast<const __m128i*>(from));
  } else if constexpr (Bytes >= 8) {
    const __m128i first = _mm_loadl_epi64(static_cast<const __m128i*>(from));
    return Bytes == 8 ? first : _mm_unpacklo_epi64(first, LoadWords<Bytes - 8>(bytes + 8));
  } else if constexpr (Bytes == 4) {
    int32_t word;
    std::memcpy(&word, bytes, sizeof(word));
    return _mm_cvtsi32_si128(word);
  } else {
    return _mm_setzero_si128();
  }
}

// One call's noise, look-ups and memory of the step before.
template <class S, int N, unsigned R>
class Separator {
 public:
  using Vector = InkVector<S, N>;
  using Inks = typename Vector::Type;
  using Lane = typename Vector::Lane;

  explicit Separator(const SeparationCall& call)
      : call_(call), luts_{(*call.luts)[0], (*call.luts)[1]}, noise_(call.seed), fresh_base_(DrawBase()) {
    if constexpr (R & kThreshold)
      for (int k = 0; k < 2; ++k)
        thresholds_[k] = {static_cast<uint32_t>(luts_[k]->threshold_levels[0]),
                          static_cast<uint32_t>(luts_[k]->threshold_levels[2])};
  }

  // Neighbouring steps use offsets half a cell apart, by their position in the row.
  void BeginStep(bool odd) {
    if (!odd) fresh_base_ = DrawBase();
    base_ = odd ? fresh_base_ ^ (S::kCell / 2) : fresh_base_;
  }
  void EndStep() { noise_ = NextNoise(noise_); }
  void SetStep(uint32_t noise, uint32_t base) {  // for LookUpAlone in any order
    noise_ = noise;
    base_ = base;
  }

  // One look-up of the block's mean, in the class of its top left pixel.
  template <bool Smooth>
  void LookUpUnit(const Block& block, Inks& inks) {
    const Pixel& first = block.top_left;
    Pixel mean = first;
    const int32_t draw = static_cast<int32_t>(noise_ >> 23 & 3);
    mean.value =
        (first.value + block.top_right.value + block.bottom_left.value + block.bottom_right.value + draw) >>
        2;
    const Coordinates at = Locate(mean);
    LookUp<S::kUnitNodes>(at, mean, base_ / S::kUnitNodes, Draw<S::kUnitNodes>(), inks);
    if (Smooth && previous_.is_unit && previous_.of_class == first.Class() &&
        IsWithin(first.value, previous_.value, Channels{8, 8, 20, 8} * S::kStep))
      inks = (inks + previous_.inks + static_cast<Lane>(noise_ >> 20 & 1)) >> 1;

    const Inks smoothed = inks;
    if constexpr (R & kThreshold) ApplyThreshold(at, mean, inks);
    previous_.inks = smoothed;
    previous_.value = first.value;
    previous_.of_class = first.Class();
    previous_.is_unit = true;
    if constexpr (R & kThreshold)
      previous_.is_even =
          !IsAnySet((first.value != block.bottom_right.value) | (first.value != block.top_right.value) |
                    (first.value != block.bottom_left.value));
    if constexpr (R & kBlank) Blank(mean, inks);
  }

  // A pixel of a mixed block, by itself. EndMixedBlock follows the last of them.
  void LookUpAlone(const Pixel& pixel, Inks& inks) {
    if ((R & kDirectStage) && pixel.IsDirect()) {
      LookUpDirect(pixel.value[S::kChannels - 1], inks);
      return;
    }
    LookUp<S::kAloneNodes>(Locate(pixel), pixel, base_ / S::kAloneNodes, Draw<S::kAloneNodes>(), inks);
    if constexpr (R & kBlank) Blank(pixel, inks);
  }
  void EndMixedBlock() {
    previous_.is_unit = false;
    if constexpr (R & kThreshold) saved_is_valid_ = false;
  }

 private:
  using Coordinates = std::array<uint32_t, S::kChannels>;
  static constexpr int kNodeWords = (N + S::kInksPerWord - 1) / S::kInksPerWord;

  uint32_t DrawBase() const { return noise_ >> (32 - S::kDepth) & (S::kCell - 2); }

  // The rounding of a mean of K nodes.
  template <int K>
  Lane Draw() const {
    return static_cast<Lane>(noise_ >> (K == 4 ? 21 : 22) & (K - 1));
  }

  // Grid coordinates always come from class 0's map.
  Coordinates Locate(const Pixel& pixel) const {
    Coordinates at;
    const auto& map = luts_[0]->axis_map;
    for (int c = 0; c < S::kChannels; ++c) {
      const int32_t value = pixel.value[c];
      if constexpr (S::kDepth == 8) {
        at[c] = static_cast<uint32_t>(map[value]);
      } else {
        const int32_t i = value >> 8;
        at[c] = static_cast<uint32_t>(i == 255 ? map[255]
                                               : map[i] + ((map[i + 1] - map[i]) * (value & 255) >> 8));
      }
    }
    return at;
  }

  static void LoadInks(const uint32_t* packed, Inks& inks) {
    constexpr int kBytes = kNodeWords * 4;
    const __m128i zero = _mm_setzero_si128();
    const __m128i low = LoadWords<std::min(kBytes, 16)>(packed);
    __m128i wide[4];
    if constexpr (S::kDepth == 8) {
      wide[0] = _mm_unpacklo_epi8(low, zero);
      wide[1] = _mm_unpackhi_epi8(low, zero);
    } else {
      const __m128i high = LoadWords<std::max(kBytes - 16, 0)>(packed + 4);
      wide[0] = _mm_unpacklo_epi16(low, zero);
      wide[1] = _mm_unpackhi_epi16(low, zero);
      wide[2] = _mm_unpacklo_epi16(high, zero);
      wide[3] = _mm_unpackhi_epi16(high, zero);
    }
    std::memcpy(&inks, wide, sizeof(inks));
  }

  void AddNode(const Coordinates& at, uint32_t offset, const Pixel& pixel, Inks& sum) const {
    uint32_t node = 0;
    for (int c = 0; c < S::kChannels; ++c) node = node << S::kGridBits | (at[c] + offset) >> S::kDepth;
    const SepLut& lut = *luts_[pixel.Class()];
    Inks inks;
    LoadInks(lut.node_table + static_cast<size_t>(node) * kNodeWords, inks);
    if constexpr (R & kBlackGeneration)
      if (call_.black_generation->gen_flags != 0) GenerateBlack(lut, pixel, inks);
    sum += inks;
  }

  void GenerateBlack(const SepLut& lut, const Pixel& pixel, Inks& inks) const {
    std::array<uint32_t, N> values;
    for (int i = 0; i < N; ++i) values[i] = inks[Vector::Position(i)];
    ConvertBlackGenSample<N>(*call_.black_generation, lut,
                             std::max({pixel.value[0], pixel.value[1], pixel.value[2]}), values);
    for (int i = 0; i < N; ++i) inks[Vector::Position(i)] = static_cast<Lane>(values[i]);
  }

  // The mean of K nodes, a K-th of a cell apart.
  template <int K>
  void LookUp(const Coordinates& at, const Pixel& pixel, uint32_t offset, Lane draw, Inks& mean) const {
    constexpr Lane kShift = K / 2;  // 1, 2 or 4 nodes
    mean = Inks{} + draw;
    for (int k = 0; k < K; ++k) AddNode(at, offset + k * (S::kCell / K), pixel, mean);
    mean >>= kShift;
  }

  void LookUpDirect(int32_t value, Inks& inks) const {
    if constexpr (S::kDepth == 8) {
      LoadInks(call_.direct_inks + value * kNodeWords, inks);
    } else {
      const int32_t entry = value >> 8;
      LoadInks(call_.direct_inks + entry * kNodeWords, inks);
      if (entry == 255) return;
      const Lane part = value & 255;
      Inks next;
      LoadInks(call_.direct_inks + (entry + 1) * kNodeWords, next);
      inks = (inks * (256 - part) + next * part) >> 8;
    }
  }

  // Light inks 0 and 2: a small value takes that of a second look-up at an offset without noise, so that no
  // single dots appear. The offset shrinks with every second look-up of a call.
  void ApplyThreshold(const Coordinates& at, const Pixel& mean, Inks& inks) {
    static constexpr int kLights[2] = {Vector::Position(0), Vector::Position(2)};
    bool hit[2];
    for (int i = 0; i < 2; ++i) {
      const uint32_t ink = inks[kLights[i]];
      hit[i] = ink != 0 && ink <= thresholds_[mean.Class()][i];
    }
    if (!hit[0] && !hit[1]) {
      saved_is_valid_ = false;
      return;
    }
    const bool repeats = previous_.is_unit && previous_.is_even && !IsAnySet(previous_.value != mean.value) &&
                         previous_.of_class == mean.Class();
    if (!saved_is_valid_ || !repeats) {
      fixed_offset_ /= S::kUnitNodes;
      LookUp<S::kUnitNodes>(at, mean, fixed_offset_, 0, saved_);
      saved_is_valid_ = true;
    }
    for (int i = 0; i < 2; ++i)
      if (hit[i]) inks[kLights[i]] = saved_[kLights[i]];
  }

  void Blank(const Pixel& pixel, Inks& inks) const {
    const int32_t plane = call_.planes->blank_plane;
    if (plane >= 0 && plane < N && pixel.MayBeBlanked()) inks[Vector::Position(plane)] = 0;
  }

  struct Previous {  // the last unit; its inks as smoothed, before any rule
    Inks inks{};
    Channels value{};
    int of_class = 0;
    bool is_unit = false;  // the step before was a unit
    bool is_even = false;  // of four equal pixels
  };

  const SeparationCall& call_;
  const std::array<const SepLut*, 2> luts_;
  uint32_t noise_;
  uint32_t fresh_base_;
  uint32_t base_ = 0;
  Previous previous_;

  std::array<std::array<uint32_t, 2>, 2> thresholds_{};  // by class, for inks 0 and 2
  uint32_t fixed_offset_ = S::kChannels == 3 ? 192 : 64;
  Inks saved_{};
  bool saved_is_valid_ = false;
};

// The input pixel behind each output column.
class ColumnWalk {
 public:
  ColumnWalk(int32_t pixel, int32_t expansion) : pixel_(pixel), expansion_(expansion), left_(expansion) {}
  int32_t Next() {
    const int32_t pixel = pixel_;
    if (--left_ == 0) {
      left_ = expansion_;
      ++pixel_;
    }
    return pixel;
  }

 private:
  int32_t pixel_;
  const int32_t expansion_;
  int32_t left_;
};

// Integer expansion, two output columns a step. With SameLine only line 0 is read and only row 0 written; the
// bytes are those that two identical lines give.
template <class S, int N, unsigned R, bool SameLine>
void SeparatePairs(const SeparationCall& call) {
  const LinePairInput& in = call.input;
  const int64_t out_end = int64_t{in.end} * in.h_expansion;
  if (!SetOutputSpan(call.planes, int64_t{in.first} * in.h_expansion, out_end)) return;

  const PixelReader<S> reader(in, call.planes->image_normalize == 1);
  Separator<S, N, R> separator(call);
  PlaneWriter<S, N, R> writer(call);
  ColumnWalk walk(in.first, in.h_expansion);
  typename InkVector<S, N>::Type inks{}, other{};

  for (int32_t column = call.planes->span_first; column < out_end; column += 2) {
    const int32_t left = walk.Next();
    const int32_t next = walk.Next();
    const int32_t right = column + 1 < out_end ? next : left;
    separator.BeginStep(column & 2);

    Block block;
    block.top_left = block.top_right = reader.Read(0, left);
    if (right != left) block.top_right = reader.Read(0, right);
    block.bottom_left = block.top_left;
    block.bottom_right = block.top_right;
    if constexpr (!SameLine) {
      block.bottom_left = block.bottom_right = reader.Read(1, left);
      if (right != left) block.bottom_right = reader.Read(1, right);
    }

    if (SameLine || IsUniform<S, R>(block)) {
      separator.template LookUpUnit<true>(block, inks);
      writer.WritePair(0, column, inks);
      if (!SameLine) writer.WritePair(1, column, inks);
    } else {
      separator.LookUpAlone(block.top_left, inks);
      separator.LookUpAlone(block.top_right, other);
      writer.Write(0, column, inks, other);
      separator.LookUpAlone(block.bottom_left, inks);
      separator.LookUpAlone(block.bottom_right, other);
      writer.Write(1, column, inks, other);
      separator.EndMixedBlock();
    }
    writer.WriteIntents(0, column, block.top_left.intent, block.top_right.intent);
    if (!SameLine) writer.WriteIntents(1, column, block.bottom_left.intent, block.bottom_right.intent);
    separator.EndStep();
  }
}

// The inks of two neighbouring pixels of a line in one output pixel.
template <class S, int N>
void MixPair(const SeparationCall& call, const Pixel& left, const Pixel& right,
             const typename InkVector<S, N>::Type& right_inks, typename InkVector<S, N>::Type& inks) {
  if (S::kDepth == 16 || call.planes->ratio_interpolate == 0) {
    inks = (inks + right_inks) >> 1;
    return;
  }
  const SepLut& lut = *(*call.luts)[left.Class()];
  const int32_t* axes[2] = {lut.gradation.data(), (*call.luts)[right.Class()]->gradation.data()};
  for (int i = 0; i < N; ++i) {
    const int at = InkVector<S, N>::Position(i);
    const int32_t pair[2] = {static_cast<int32_t>(inks[at]), static_cast<int32_t>(right_inks[at])};
    inks[at] = static_cast<uint16_t>(InterpolateAxisCurve(pair, axes, lut.inverse_gradation.data()));
  }
}

// Half width: one output column for two input pixels.
template <class S, int N, unsigned R>
void SeparateHalf(const SeparationCall& call) {
  const LinePairInput& in = call.input;
  if (in.h_expansion != kHalfExpansion || !SetOutputSpan(call.planes, in.first / 2, in.end / 2)) return;

  const PixelReader<S> reader(in, call.planes->image_normalize == 1);
  Separator<S, N, R> separator(call);
  PlaneWriter<S, N, R> writer(call);
  typename InkVector<S, N>::Type inks{}, other{};

  for (int32_t column = in.first / 2; column < in.end / 2; ++column) {
    separator.BeginStep(column & 1);
    const Block block = {reader.Read(0, 2 * column), reader.Read(0, 2 * column + 1),
                         reader.Read(1, 2 * column), reader.Read(1, 2 * column + 1)};
    if (IsUniform<S, R>(block)) {
      separator.template LookUpUnit<false>(block, inks);
      writer.WriteOne(0, column, inks);
      writer.WriteOne(1, column, inks);
    } else {
      const Pixel* lines[2][2] = {{&block.top_left, &block.top_right},
                                  {&block.bottom_left, &block.bottom_right}};
      for (int row = 0; row < 2; ++row) {
        separator.LookUpAlone(*lines[row][0], inks);
        separator.LookUpAlone(*lines[row][1], other);
        MixPair<S, N>(call, *lines[row][0], *lines[row][1], other, inks);
        writer.WriteOne(row, column, inks);
      }
      separator.EndMixedBlock();
    }
    writer.WriteIntent(0, column, block.top_left.intent);
    writer.WriteIntent(1, column, block.bottom_left.intent);
    separator.EndStep();
  }
}

template <class S, unsigned R, int N>
constexpr SeparationKernelRow MakeRow() {
  if constexpr ((R & kThreshold) && N < 4)
    return {N, nullptr, nullptr, nullptr};  // the rule needs inks 0 and 2
  else if constexpr (R & kDirectStage)
    return {N, SeparatePairs<S, N, R, false>, SeparatePairs<S, N, R, false>, SepKernelNoop};
  else if constexpr (R & (kBlank | kBlackGeneration))
    return {N, SeparatePairs<S, N, R, true>, SeparatePairs<S, N, R, false>, SepKernelNoop};
  else
    return {N, SeparatePairs<S, N, R, true>, SeparatePairs<S, N, R, false>, SeparateHalf<S, N, R>};
}

// A family: one row per ink count.
template <class S, unsigned R, int... Inks>
inline constexpr SeparationKernelRow kTable[] = {MakeRow<S, R, Inks>()..., {-1, nullptr, nullptr, nullptr}};

}  // namespace qxhr::separation
