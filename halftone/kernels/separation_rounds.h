// The kernels that every page runs through, about five times as fast as the plain rule in separation_core.h
// and equal to it in every byte: 256 steps of two columns at a time, one simple pass over small arrays after
// another. Entry -1 of an array is the last step of the round before. For 8-bit planes and integer expansion.
#pragma once

#include "halftone/kernels/round_vectors.h"
#include "halftone/kernels/separation_core.h"

namespace qxhr::separation {

template <class S, int N, bool SameLine>
class Rounds {
 public:
  explicit Rounds(const SeparationCall& call)
      : call_(call), in_(call.input), noise_rounds_(call.seed), separator_(call), writer_(call) {
    noise_[-1] = static_cast<uint16_t>(call.seed >> 16);
    has_intents_ = HasIntents(0) || HasIntents(1);
    for (int line = 0; line < kLines; ++line) {
      intent_rows_[line] = GetIntentRow8(call.planes, line);
      if (!has_intents_ && in_.intent_offset != 0 && intent_rows_[line]) ClearIntents(intent_rows_[line]);
      for (int i = 0; i < N; ++i) rows_[line][i] = GetPlaneRow8(call.planes, i, line);
    }
  }

  void Run() {
    const int32_t end = call_.planes->span_end;
    for (column_ = call_.planes->span_first; column_ < end; column_ += 2 * kRound) {
      columns_ = std::min(2 * kRound, end - column_);
      steps_ = (columns_ + 1) / 2;
      noise_rounds_.Fill(noise_);
      ReadPixels();
      if (!FillFlatRound()) {
        ChooseBases();
        CompareBlocks();
        FindNodes();
        has_intents_ ? MixNodes<true>() : MixNodes<false>();
        WritePlanes();
        SeparateMixedBlocks();
      }
      KeepLast();
    }
  }

 private:
  static constexpr int kChannels = S::kChannels;
  static constexpr int kLines = SameLine ? 1 : 2;
  static constexpr int kNodes = S::kUnitNodes;
  static constexpr int kNodeBytes = (N + 3) / 4 * 4;
  static constexpr int kInkBytes = kNodeBytes == 12 ? 16 : kNodeBytes;  // of a step, as stored

  // Most pages have a plane of intents, but nothing in it. Looks at the bytes between them, too.
  bool HasIntents(int line) const {
    if (call_.planes->span_first >= call_.planes->span_end) return false;
    const int32_t h = in_.h_expansion;
    const int32_t first = call_.planes->span_first / h, last = (call_.planes->span_end - 1) / h;
    const uint8_t* from = in_.intent_lines[line] + static_cast<ptrdiff_t>(first) * in_.intent_offset;
    const size_t more = static_cast<size_t>(last - first) * static_cast<size_t>(in_.intent_offset);
    return *from != 0 || std::memcmp(from, from + 1, more) != 0;
  }
  void ClearIntents(uint8_t* row) const {
    const int32_t first = call_.planes->span_first, columns = std::max(call_.planes->span_end - first, 0);
    std::memset(row + first, 0,
                static_cast<size_t>(std::min((columns + 1) / 2 * 2, call_.planes->row_length - first)));
  }

  // One byte per output column, so that a 16-bit word is a step's left and right pixel. Starts at column
  // `done`.
  void Expand(const uint8_t* from, ptrdiff_t offset, int32_t done, Steps<uint16_t>& to) const {
    uint8_t* byte = reinterpret_cast<uint8_t*>(to.at(0));
    const int32_t h = in_.h_expansion;
    const int32_t column = column_ + done;
    from += column / h * offset;
    for (int32_t i = done, left = h - column % h; i < columns_; from += offset, left = h)
      for (const int32_t stop = std::min(i + left, columns_); i < stop; ++i) byte[i] = *from;
    if (columns_ % 2 != 0) byte[columns_] = byte[columns_ - 1];
  }

  void ReadPixels() {
    const ptrdiff_t offset = static_cast<ptrdiff_t>(in_.pixel_offset) * in_.element_size;
    for (int line = 0; line < kLines; ++line) {
      const uint8_t* from[kChannels + 1];
      for (int c = 0; c < kChannels; ++c)
        from[c] = in_.channel_lines[line * kChannels + c] + in_.element_size - 1;
      from[kChannels] = in_.intent_lines[line];
      const uint8_t* pixel = *std::min_element(from, from + kChannels);
      const bool intents_inside = has_intents_ && in_.intent_offset == offset && from[kChannels] > pixel &&
                                  from[kChannels] < pixel + offset;
      const int32_t done = in_.h_expansion != 1 ? 0
                           : offset == 3        ? ReadPacked<3>(pixel, from, false, line)
                           : offset == 4        ? ReadPacked<4>(pixel, from, intents_inside, line)
                                                : 0;
      for (int c = 0; c < kChannels; ++c) Expand(from[c], offset, done, pixels_[line][c]);
      if (has_intents_) ReadIntents(line, intents_inside ? done : 0);
    }
  }

  // Pixels of PixelBytes that hold all channels, 16 at a time; the last ones are left to Expand, since a load
  // may reach into the next pixel. Returns the columns read.
  template <int PixelBytes>
  int32_t ReadPacked(const uint8_t* pixel, const uint8_t* const* from, bool with_intents, int line) {
    ptrdiff_t place[kChannels + 1] = {};
    for (int c = 0; c < kChannels + with_intents; ++c) {
      place[c] = from[c] - pixel;
      if (place[c] >= PixelBytes) return 0;
    }
    pixel += static_cast<ptrdiff_t>(column_) * PixelBytes;
    const int32_t left = call_.planes->span_end - column_;
    int32_t i = 0;
    for (; i < columns_ && i + 16 < left; i += 16) {
      Bytes pixels[PixelBytes];
#pragma GCC unroll 4
      for (int j = 0; j < PixelBytes; ++j) pixels[j] = Load(pixel + i * PixelBytes + 16 * j);
      Turn(pixels);
#pragma GCC unroll 4
      for (int c = 0; c < kChannels; ++c) Store(pixels_[line][c].at(i / 2), pixels[place[c]]);
      if (with_intents) Store(classes_[line].at(i / 2), pixels[place[kChannels]]);
    }
    return i;
  }

  void ReadIntents(int line, int32_t done) {
    Steps<uint16_t>& classes = classes_[line];
    Expand(in_.intent_lines[line], in_.intent_offset, done, classes);
    if (uint8_t* row = intent_rows_[line]) {
      const int32_t room = call_.planes->row_length - column_;
      std::memcpy(row + column_, classes.at(0), std::min(2 * steps_, room));
    }
    const Bytes low = _mm_set1_epi8(3), one = _mm_set1_epi8(1);
    for (int i = 0; i < steps_; i += 8)
      Store(classes.at(i), _mm_and_si128(_mm_cmpeq_epi8(_mm_and_si128(Load(classes.at(i)), low), one), one));
  }

  // Blank paper, mostly: one colour in all the round, which lies on a node, so that no noise shows, and has
  // been smoothed into the steps before already.
  bool FillFlatRound() {
    if (columns_ < 2 * kRound) return false;
    const auto& map = (*call_.luts)[0]->axis_map;
    uint32_t node = 0;
    for (int c = 0; c < kChannels; ++c) {
      const int32_t at = map[pixels_[0][c][0] & 0xFF];
      if (at % S::kCell != 0 || !IsFlat(c)) return false;
      node = node << S::kGridBits | static_cast<uint32_t>(at / S::kCell);
    }
    if (has_intents_ && !IsFlat(kChannels)) return false;
    const SepLut& lut = *(*call_.luts)[classes_[0][0] & 1];
    const Bytes inks = LoadWords<kNodeBytes>(lut.node_table + static_cast<size_t>(node) * (kNodeBytes / 4));
    const bool follows_unit = _mm_extract_epi16(mixed_last_, 7) == 0;
    const Bytes same = _mm_cmpeq_epi8(_mm_xor_si128(running_, running_mask_), inks);
    if (follows_unit && _mm_movemask_epi8(same) != 0xFFFF) return false;

    alignas(16) uint8_t values[16];
    Store(values, inks);
    for (int line = 0; line < kLines; ++line)
      for (int i = 0; i < N; ++i)
        if (rows_[line][i])
          std::memset(rows_[line][i] + column_, values[InkVector<S, N>::Position(i)], 2 * kRound);
    mixed_last_ = running_mask_ = _mm_setzero_si128();
    running_ = inks;
    return true;
  }

  // Whether a channel, or the class behind the last one, has one value in all the round.
  bool IsFlat(int c) const {
    const auto& first = c < kChannels ? pixels_[0][c] : classes_[0];
    const uint8_t value = first[0] & 0xFF;
    const Bytes flat = _mm_set1_epi8(static_cast<char>(value));
    for (int line = 0; line < kLines; ++line) {
      const auto& steps = c < kChannels ? pixels_[line][c] : classes_[line];
      for (int i = 0; i < kRound; i += 8)
        if (_mm_movemask_epi8(_mm_cmpeq_epi8(Load(steps.at(i)), flat)) != 0xFFFF) return false;
    }
    return true;
  }

  // Which blocks differ too much for one look-up, which follow the step before smoothly, and the means.
  void CompareBlocks() {
    static constexpr uint8_t kNear[4] = {8, 8, 20, 8};
    const Bytes zero = _mm_setzero_si128(), low = _mm_set1_epi16(0xFF);
    Bytes mixed_before = mixed_last_;
    for (int i = 0; i < steps_; i += 8) {
      Differences found = {zero, zero};
      const Bytes draw = _mm_and_si128(_mm_srli_epi16(Load(noise_.at(i)), 7), _mm_set1_epi16(3));
#pragma GCC unroll 4
      for (int c = 0; c < kChannels; ++c) {
        const Bytes a = Load(pixels_[0][c].at(i));
        const Bytes b = SameLine ? a : Load(pixels_[kLines - 1][c].at(i));
        Compare(a, b, Load(pixels_[0][c].at(i - 1)), S::kBlockLimit, kNear[c], found);
        const Bytes sum = _mm_add_epi16(_mm_add_epi16(_mm_and_si128(a, low), _mm_srli_epi16(a, 8)),
                                        _mm_add_epi16(_mm_and_si128(b, low), _mm_srli_epi16(b, 8)));
        Store(means_[c].at(i), _mm_srli_epi16(_mm_add_epi16(sum, draw), 2));
      }
      if (has_intents_)
        Compare(Load(classes_[0].at(i)), Load(classes_[kLines - 1].at(i)), Load(classes_[0].at(i - 1)), 0, 0,
                found);
      const Bytes unit = _mm_cmpeq_epi16(found.in_block, zero);
      const Bytes mixed = _mm_cmpeq_epi16(unit, zero);
      const Bytes before = _mm_or_si128(_mm_slli_si128(mixed, 2), _mm_srli_si128(mixed_before, 14));
      Store(mixed_.at(i), mixed);
      Store(smooth_.at(i),
            _mm_cmpeq_epi16(_mm_or_si128(found.to_step_before, _mm_or_si128(mixed, before)), zero));
      mixed_before = mixed;
    }
    mixed_last_ = mixed_before;
  }

  struct Differences {  // not 0 where a limit is exceeded
    Bytes in_block, to_step_before;
  };
  static void Compare(Bytes a, Bytes b, Bytes a_before, int block_limit, int near_limit, Differences& found) {
    const Bytes largest = _mm_max_epu8(Distance(a, SwapPairs(b)), Distance(a, SwapPairs(a)));
    found.in_block =
        _mm_or_si128(found.in_block, _mm_subs_epu8(largest, _mm_set1_epi8(static_cast<char>(block_limit))));
    // The left pixels only: the right ones may differ by anything.
    const Bytes limit = _mm_set1_epi16(static_cast<int16_t>(0xFF00 | near_limit));
    found.to_step_before = _mm_or_si128(found.to_step_before, _mm_subs_epu8(Distance(a, a_before), limit));
  }

  // The offset in the grid cell: a fresh one, and for the next step the same half a cell on.
  void ChooseBases() {
    const Bytes odd = _mm_set1_epi32(column_ & 2 ? 0x0000FFFF : static_cast<int32_t>(0xFFFF0000));
    const Bytes bits = _mm_set1_epi16(0xFE), half = _mm_set1_epi16(0x80);
    for (int i = 0; i < steps_; i += 8) {
      const Bytes fresh = _mm_and_si128(_mm_srli_epi16(Load(noise_.at(i)), 8), bits);
      const Bytes before = _mm_and_si128(_mm_srli_epi16(Load(noise_.at(i - 1)), 8), bits);
      Store(bases_.at(i), Select(odd, _mm_xor_si128(before, half), fresh));
    }
  }

  // Byte offsets of each step's nodes in the table. The 16-bit fields of a coordinate are the channels.
  void FindNodes() {
    const auto& map = (*call_.luts)[0]->axis_map;
    constexpr int kInner = kNodeBytes, kOuter = kNodeBytes * (kChannels == 3 ? 64 : 1024);
    const Bytes outer =
        kChannels == 3 ? _mm_set_epi16(0, 1, 1, 64, 0, 1, 1, 64) : _mm_set_epi16(1, 32, 1, 32, 1, 32, 1, 32);
    const Bytes inner = _mm_set1_epi32(kInner << 16 | kOuter);
    uint32_t* to = nodes_;
    for (int i = 0; i < steps_; i += 2) {
      Detach(to);
      uint64_t at[2] = {};
#pragma GCC unroll 4
      for (int c = 0; c < kChannels; ++c)
        for (int step = 0; step < 2; ++step)
          at[step] |= static_cast<uint64_t>(static_cast<uint32_t>(map[means_[c][i + step]])) << 16 * c;
      int32_t pair;
      std::memcpy(&pair, bases_.at(i), 4);
      const Bytes bases = _mm_unpacklo_epi16(_mm_cvtsi32_si128(pair), _mm_cvtsi32_si128(pair));
      const Bytes place = _mm_add_epi16(_mm_set_epi64x(at[1], at[0]),
                                        _mm_srli_epi16(_mm_unpacklo_epi32(bases, bases), kNodes / 2));
      Bytes cells[kNodes];
#pragma GCC unroll 4
      for (int k = 0; k < kNodes; ++k)
        cells[k] = _mm_madd_epi16(
            _mm_srli_epi16(_mm_add_epi16(place, _mm_set1_epi16(static_cast<int16_t>(256 / kNodes * k))), 8),
            outer);
#pragma GCC unroll 2
      for (int k = 0; k < kNodes; k += 2, to += 4)
        Store(to, _mm_madd_epi16(_mm_packs_epi32(cells[k], cells[k + 1]), inner));
    }
  }

  // Two of three equal bits, where the third is the mask's.
  static Bytes Majority(Bytes x, Bytes y, Bytes mask) { return Select(_mm_xor_si128(mask, y), x, y); }

  // The nodes' mean, rounded by the noise: all inks of a step as packed bytes.
  static Bytes Mean(const uint8_t* table, const uint32_t* at, const NoiseMasks& masks) {
    const Bytes a = LoadWords<kNodeBytes>(table + at[0]), b = LoadWords<kNodeBytes>(table + at[2]);
    const Bytes mask22 = Load(masks.bit[2]);
    if constexpr (kNodes == 2) {
      const Bytes mean = _mm_avg_epu8(_mm_xor_si128(a, mask22), _mm_xor_si128(b, mask22));
      return _mm_xor_si128(mean, mask22);
    } else {
      const Bytes c = LoadWords<kNodeBytes>(table + at[4]), d = LoadWords<kNodeBytes>(table + at[6]);
      const Bytes p = _mm_avg_epu8(a, b), q = _mm_avg_epu8(c, d);
      const Bytes carry = Majority(_mm_xor_si128(a, b), _mm_xor_si128(c, d), Load(masks.bit[1]));
      const Bytes excess = _mm_and_si128(Majority(_mm_xor_si128(p, q), carry, mask22), _mm_set1_epi8(1));
      return _mm_sub_epi8(_mm_avg_epu8(p, q), excess);
    }
  }

  // Looks the nodes up and smooths each step with the one before. `running_` holds a step's inks, inverted by
  // its mask, so that the rounding average rounds as the noise says.
  template <bool HasClasses>
  void MixNodes() {
    const uint8_t* tables[2] = {reinterpret_cast<const uint8_t*>((*call_.luts)[0]->node_table),
                                reinterpret_cast<const uint8_t*>((*call_.luts)[1]->node_table)};
    Bytes running = running_, mask_before = running_mask_;
    const uint32_t* nodes = nodes_;
    for (int pair = 0; pair < steps_; pair += 2, nodes += 2 * kNodes)
#pragma GCC unroll 2
      for (int i = pair; i < pair + 2; ++i) {
        const uint8_t* table = HasClasses ? tables[classes_[0][i] & 1] : tables[0];
        const NoiseMasks& masks = kNoiseMasks[noise_[i] >> 4 & 7];
        const Bytes mask = Load(masks.bit[0]);
        const Bytes fresh = _mm_xor_si128(Mean(table, nodes + (i - pair), masks), mask);
        const Bytes before = _mm_xor_si128(running, _mm_xor_si128(mask, mask_before));
        const Bytes smooth = Load(kNoneOrAll + (smooth_[i] & 16));  // no branch: both are common
        running = _mm_avg_epu8(Select(smooth, before, fresh), fresh);
        mask_before = mask;
        StoreInks(i, _mm_xor_si128(running, mask));
      }
    running_ = running;
    running_mask_ = mask_before;
  }

  void StoreInks(int i, Bytes inks) {
    uint8_t* to = inks_ + i * kInkBytes;
    Detach(to);
    if constexpr (kInkBytes == 16) {
      Store(to, inks);
    } else if constexpr (kInkBytes == 8) {
      _mm_storel_epi64(reinterpret_cast<Bytes*>(to), inks);
    } else {
      const int32_t word = _mm_cvtsi128_si32(inks);
      std::memcpy(to, &word, 4);
    }
  }

  void WritePlanes() {
    const int32_t columns = std::min(2 * steps_, call_.planes->row_length - column_);
    for (int32_t at = 0; at < columns; at += 2 * kGroup) {
      Bytes inks[kInkBytes];
#pragma GCC unroll 16
      for (int i = 0; i < kInkBytes; ++i) inks[i] = Load(inks_ + at / 2 * kInkBytes + 16 * i);
      Turn(inks);
#pragma GCC unroll 16
      for (int i = 0; i < N; ++i)
        WriteColumns(i, column_ + at, columns - at, inks[InkVector<S, N>::Position(i)]);
    }
  }

  void WriteColumns(int ink, int32_t column, int32_t room, Bytes steps) {
    const Bytes left = _mm_unpacklo_epi8(steps, steps), right = _mm_unpackhi_epi8(steps, steps);
    for (int line = 0; line < kLines; ++line) {
      uint8_t* row = rows_[line][ink];
      if (!row) continue;
      if (room >= 2 * kGroup) {
        Store(row + column, left);
        Store(row + column + 16, right);
      } else {
        uint8_t both[2 * kGroup];
        Store(both, left);
        Store(both + 16, right);
        std::memcpy(row + column, both, room);
      }
    }
  }

  void SeparateMixedBlocks() {
    for (int group = 0; group < steps_; group += 8) {
      if (_mm_movemask_epi8(Load(mixed_.at(group))) == 0) continue;
      for (int i = group; i < std::min(group + 8, steps_); ++i)
        if (mixed_[i]) SeparateMixedBlock(i);
    }
  }

  // The step's four pixels by themselves, over what the passes left there.
  void SeparateMixedBlock(int i) {
    separator_.SetStep(static_cast<uint32_t>(noise_[i]) << 16, bases_[i]);
    typename InkVector<S, N>::Type inks[2];
    for (int line = 0; line < kLines; ++line) {
      for (int side = 0; side < 2; ++side) {
        Pixel pixel = {};
        for (int c = 0; c < kChannels; ++c) pixel.value[c] = pixels_[line][c][i] >> 8 * side & 0xFF;
        pixel.intent = classes_[line][i] >> 8 * side & 0xFF;
        separator_.LookUpAlone(pixel, inks[side]);
      }
      writer_.Write(line, column_ + 2 * i, inks[0], inks[1]);
    }
  }

  void KeepLast() {
    noise_.KeepLast();
    classes_[0].KeepLast();
    for (auto& channel : pixels_[0]) channel.KeepLast();
  }

  const SeparationCall& call_;
  const LinePairInput& in_;
  NoiseRounds noise_rounds_;
  Separator<S, N, kPlain> separator_;
  PlaneWriter<S, N, kPlain> writer_;
  uint8_t* rows_[kLines][N];
  uint8_t* intent_rows_[kLines];
  bool has_intents_;

  int32_t column_ = 0;   // first column of the round
  int32_t columns_ = 0;  // columns and steps of the round
  int32_t steps_ = 0;
  Steps<uint16_t> noise_, bases_;
  Steps<uint16_t> pixels_[kLines][kChannels];  // left pixel in the low byte
  Steps<uint16_t> classes_[kLines];            // 0 or 1, likewise
  Steps<uint16_t> means_[kChannels];
  Steps<uint16_t> mixed_, smooth_;               // all ones or 0
  alignas(16) uint32_t nodes_[kRound * kNodes];  // node k of two steps side by side
  alignas(16) uint8_t inks_[kRound * kInkBytes];
  Bytes mixed_last_ = _mm_set1_epi16(-1);  // as if a mixed block stood before the first
  Bytes running_ = _mm_setzero_si128();
  Bytes running_mask_ = _mm_setzero_si128();
};

template <class S, int N, bool SameLine>
void SeparateRounds(const SeparationCall& call) {
  const LinePairInput& in = call.input;
  if (SetOutputSpan(call.planes, int64_t{in.first} * in.h_expansion, int64_t{in.end} * in.h_expansion) &&
      in.first < in.end)
    Rounds<S, N, SameLine>(call).Run();
}

// A plain family with these members in place of the slow ones.
template <class S, int... Inks>
inline constexpr SeparationKernelRow kFastTable[] = {
    {Inks, SeparateRounds<S, Inks, true>, SeparateRounds<S, Inks, false>, SeparateHalf<S, Inks, kPlain>}...,
    {-1, nullptr, nullptr, nullptr}};

}  // namespace qxhr::separation
