// One template makes all rows. What differs is how samples become values (the classes with an operator()
// here) and how wide both are; the table at the end is filled from the template.
#include "halftone/icc/rows.h"

#include <algorithm>
#include <limits>
#include <span>

#include "common/tetrahedron.h"
#include "halftone/icc/ink_search.h"
#include "halftone/icc/lab_samples.h"

namespace qxhr::icc {
namespace {

constexpr int kAny = 0;  // as many outputs as the step has, counted at run time

// An int for both widths, so that kTop<In> + 1 gives 256 or 65536 and does not wrap.
template <class Sample>
constexpr int kTop = std::numeric_limits<Sample>::max();

// What the rows that read a table share.
template <int N, int M>
class Table {
 public:
  static constexpr int kInputs = N, kOutputs = M;

  // Keeps pointers into the step's table and cells, so the step must outlive the object. A single
  // cell list serves all inputs. Without cells the pointers stay null, which suits Direct, as it
  // never reads them.
  explicit Table(const Step& step) : values_(step.table->values.data()), outputs_(step.outputs) {
    const std::vector<size_t> strides = Strides(*step.table);
    for (int k = 0; k < N; ++k) {
      strides_[k] = strides[k];
      if (!step.cells.empty()) cells_[k] = step.cells[step.cells.size() == 1 ? 0 : k].data();
    }
  }

 protected:
  int outputs() const { return M == kAny ? outputs_ : M; }

  const int32_t* values_;
  std::array<size_t, N> strides_;
  std::array<const Cell*, N> cells_{};

 private:
  int outputs_;
};

// The pixel's noise moves it to the lower or the upper node of each axis, the nearer one more often.
template <int N, int M>
struct Nearest : Table<N, M> {
  using Table<N, M>::Table;
  static constexpr Method kMethod = Method::kNearest;

  template <class In>
  void operator()(const In* samples, uint32_t noise, int32_t* values) const {
    const int32_t* node = this->values_;
    for (int k = 0; k < N; ++k) {
      // These cells are indexed by a byte, so a 16-bit sample counts by its upper half;
      // Tetrahedral and Linear index theirs with the whole sample.
      const Cell cell = this->cells_[k][samples[k] >> (sizeof(In) == 1 ? 0 : 8)];
      // From node to node counts 255, and one noise value serves all axes. Node 2 with fraction
      // 100 gives 610: noise up to 157 stays below 768 and picks node 2, noise from 158 picks node
      // 3.
      node += ((cell.node * 255 + cell.fraction + noise) >> 8) * this->strides_[k];
    }
    // With M equal to kAny this would copy nothing, so the class is listed below with fixed counts
    // only.
    std::copy_n(node, M, values);
  }
};

template <int N, int M>
struct Tetrahedral : Table<N, M> {
  using Table<N, M>::Table;
  static constexpr Method kMethod = Method::kTetrahedral;

  template <class In>
  void operator()(const In* samples, uint32_t, int32_t* values) const {
    const int32_t* node = this->values_;
    std::array<uint32_t, N> fractions;
    for (int k = 0; k < N; ++k) {
      const Cell cell = this->cells_[k][samples[k]];
      node += cell.node * this->strides_[k];
      fractions[k] = cell.fraction;
    }
    const Tetrahedron t = TetrahedronWeights(fractions, this->strides_, kTop<In>);
    for (int j = 0; j < M; ++j) {
      // Half the divisor, so that the division rounds. With byte weights that add up to 255 and
      // four corners of 1000, (255000 + 128) / 255 gives 1000 back. Word weights times 16-bit
      // values outgrow int32_t.
      int64_t sum = (kTop<In> + 1) / 2;
      for (int c = 0; c < 4; ++c) sum += int64_t{t.weight[c]} * node[t.offset[c] + j];
      values[j] = static_cast<int32_t>(sum / kTop<In>);
    }
  }
};

// Sums of 16-bit samples need more than a double's 53 bits: the order of the operations is part of the
// result. So the compiler works out several outputs side by side, never several corners.
template <int N, int M>
struct Linear : Table<N, M> {
  using Table<N, M>::Table;
  static constexpr Method kMethod = Method::kLinear;

  template <class In>
  void operator()(const In* samples, uint32_t, int32_t* values) {
    const int32_t* node = this->values_;
    for (int k = 0; k < N; ++k) {
      const Cell cell = this->cells_[k][samples[k]];
      node += cell.node * this->strides_[k];
      upper_[k] = cell.fraction;
      // The two weights of an axis add up to kTop<In>, so each axis in Mix scales the sum by
      // kTop<In>; Rounded takes these factors out again.
      lower_[k] = kTop<In> - cell.fraction;
    }
    for (int j = 0; j < this->outputs(); j += kTogether) {
      const Sums sums = Mix<N>(node + j);
      for (int i = 0; i < kTogether; ++i) values[j + i] = Rounded<In>(sums[i]);
    }
  }

 private:
  static constexpr int kTogether = M == kAny ? 1 : M;
  using Sums = std::array<double, kTogether>;

  // Between the corners of the cell that differ in the first `Axes` inputs, the first of them innermost.
  template <int Axes>
  Sums Mix(const int32_t* node) const {
    Sums sums;
    if constexpr (Axes == 0) {
      std::copy_n(node, kTogether, sums.begin());
    } else {
      const Sums low = Mix<Axes - 1>(node), high = Mix<Axes - 1>(node + this->strides_[Axes - 1]);
      for (int i = 0; i < kTogether; ++i) sums[i] = low[i] * lower_[Axes - 1] + high[i] * upper_[Axes - 1];
    }
    return sums;
  }

  template <class In>
  static int32_t Rounded(double sum) {
    constexpr double kShare = 1.0 / kTop<In>;
    for (int k = 1; k < N; ++k) sum *= kShare;
    // One factor is left when the half is added. For one byte input between nodes of 100 and 200
    // at fraction 51, 100 * 204 + 200 * 51 = 30600; plus 128, over 255, that is 120.5, cut to 120.
    return static_cast<int32_t>((sum + (kTop<In> + 1) / 2) * kShare);
  }

  std::array<double, N> lower_, upper_;
};

template <int N, int M>
struct Direct : Table<N, M> {
  using Table<N, M>::Table;
  static constexpr Method kMethod = Method::kDirect;

  template <class In>
  void operator()(const In* samples, uint32_t, int32_t* values) const {
    // There are no cells here, so the table needs a node for each value that the sample can take:
    // 256 or 65536.
    std::copy_n(this->values_ + samples[0] * this->strides_[0], this->outputs(), values);
  }
};

class Matrixed {
 public:
  static constexpr Method kMethod = Method::kMatrix;
  static constexpr int kInputs = 3, kOutputs = 3;

  explicit Matrixed(const Step& step) : matrix_(step.matrix), lab_encoding_(step.lab_encoding) {}

  template <class In>
  void operator()(const In* samples, uint32_t, int32_t* values) const {
    Triple x = {samples[0], samples[1], samples[2]};
    // Byte Lab has a conversion of its own that takes no encoding, and it skips the input curves;
    // word Lab goes through them.
    if (matrix_.lab_in) x = sizeof(In) == 1 ? XyzFromLabBytes(x) : XyzFromLabWords(x, lab_encoding_);
    if (!matrix_.lab_in || sizeof(In) > 1) {
      for (int k = 0; k < 3; ++k) x[k] = matrix_.in_curves[k][x[k]];
    }
    Triple y;
    for (int k = 0; k < 3; ++k) {
      const auto& row = matrix_.rows[k];
      const double sum = x[0] * row[0] + x[1] * row[1] + x[2] * row[2] + 0.5;
      // The clamp precedes the cast because a negative double has no defined size_t value. A sum
      // of -3.2 reads entry 0, one of 70000 entry 65535.
      y[k] = matrix_.out_curves[k][static_cast<size_t>(std::clamp(sum, 0.0, 65535.0))];
    }
    if (matrix_.lab_out) y = LabWordsFromXyz(y, lab_encoding_);
    std::ranges::copy(y, values);
  }

 private:
  const MatrixStep& matrix_;
  int32_t lab_encoding_;
};

// Every stage for every pixel; rounds straight to the samples' width.
class Exact {
 public:
  static constexpr Method kMethod = Method::kExact;
  static constexpr int kInputs = kAny, kOutputs = kAny;

  explicit Exact(Step& step)
      : chain_(*step.chain),
        inputs_(step.inputs),
        outputs_(step.outputs),
        in_shift_(kStageBits - step.in.bits),
        out_shift_(kStageBits - step.out.bits) {}

  template <class In>
  void operator()(const In* samples, uint32_t, int32_t* values) {
    // Zeroed because the chain gets the whole Colour, with the channels beyond inputs_; its result
    // comes back in the same place.
    Colour colour{};
    for (int k = 0; k < inputs_; ++k) colour[k] = samples[k] << in_shift_;
    chain_.Run(colour);
    for (int k = 0; k < outputs_; ++k) {
      values[k] = static_cast<int32_t>((int64_t{colour[k]} + (1 << (out_shift_ - 1))) >> out_shift_);
    }
  }

 private:
  Chain& chain_;
  int inputs_, outputs_, in_shift_, out_shift_;
};

// From Lab to the inks that the table gives it for.
class Searched {
 public:
  static constexpr Method kMethod = Method::kSearch;
  static constexpr int kInputs = 3, kOutputs = 4;

  explicit Searched(const Step& step)
      : search_(*step.table, std::numeric_limits<int32_t>::max()),
        byte_unit_(step.lab_encoding == 2 ? 256 : 257) {}

  template <class In>
  void operator()(const In* samples, uint32_t, int32_t* values) const {
    // Brings bytes to 16 bits: 255 becomes 65280 with encoding 2 and 65535 otherwise.
    const int32_t unit = sizeof(In) == 1 ? byte_unit_ : 1;
    std::ranges::copy(search_.Find({samples[0] * unit, samples[1] * unit, samples[2] * unit}), values);
  }

 private:
  InkSearch search_;
  int32_t byte_unit_;  // of 8-bit Lab, in 16 bits
};

// How a 16-bit value becomes a byte: half a step is added, or the pixel's noise.
template <class In, class Values>
struct ByteRule {
  static constexpr int N = Values::kInputs, M = Values::kOutputs;
  static constexpr bool kBytesIn = sizeof(In) == 1;
  static constexpr bool kMixesNodes =
      Values::kMethod == Method::kTetrahedral || Values::kMethod == Method::kLinear;

  static constexpr bool kCanDither = (kMixesNodes && N > 1) || Values::kMethod == Method::kMatrix;
  // The noise runs from 0 to 255 if this holds, else from -128 to 127. With the first, 0x1280
  // becomes 0x12 or 0x13 by the draw; with the second it is 0x12 for each draw.
  static constexpr bool kUnsignedNoise = M == 3 || (kBytesIn && N == 4 && M == kAny);
  static constexpr bool kKeepsLab = kMixesNodes && kCanDither && kUnsignedNoise;
  // These shapes drop the low byte when they do not dither: 0x12C0 becomes 0x12, where adding 128
  // would give 0x13.
  static constexpr bool kCuts = !kBytesIn && (N == 1 ? M != kAny : N == 4 && M == kAny);

  static int Half(const Step& step) {
    const bool lab = step.lab_encoding == 4 && step.out.model == kModelLab;
    return kCuts || (kKeepsLab && lab) ? 0 : 128;
  }
  static int Noise(uint32_t noise) { return kUnsignedNoise ? noise : static_cast<int8_t>(noise); }
  static bool Thresholds(const Step& step) {
    // A threshold of -1 turns thresholding off even when its flag is set.
    return kMixesNodes && M == 1 && step.flags & kThreshold && step.threshold != -1;
  }
};

// A checkerboard in the top bit, a generator below it.
class NoiseSource {
 public:
  explicit NoiseSource(const Step& step) : state_(step.noise), parity_(step.row) {}
  uint32_t Draw() {
    // Wraps modulo 2^32. A draw has 8 bits, the top one flipping each time from the row's number
    // on: row 0 starts within 0 to 127 and goes on within 128 to 255, row 1 the other way round.
    state_ = state_ * 13 + 1;
    return (parity_++ & 1) << 7 | state_ >> 25;
  }
  uint32_t state() const { return state_; }

 private:
  uint32_t state_, parity_;
};

// The alpha or pad sample of a pixel.
template <class Out, class In>
Out Alpha(In alpha) {
  // Times 257 takes 255 to 65535 exactly. On the way down 65535 + 128 shifts to 256, hence the
  // cap.
  if constexpr (sizeof(In) == sizeof(Out)) return alpha;
  if constexpr (sizeof(In) < sizeof(Out)) return alpha * 257;
  return static_cast<Out>(std::min((alpha + 128) >> 8, 255));
}

template <class In, class Out, class Values>
void TranslateRow(Step& step, const void* in_row, void* out_row) {
  using Rule = ByteRule<In, Values>;
  constexpr int N = Values::kInputs, M = Values::kOutputs;
  constexpr bool kToBytes = sizeof(Out) == 1, kExact = Values::kMethod == Method::kExact;
  const int inputs = N == kAny ? step.inputs : N, outputs = M == kAny ? step.outputs : M;
  const bool dithers = kToBytes && Rule::kCanDither && step.flags & kDither;
  const bool draws = dithers || Values::kMethod == Method::kNearest;
  const bool thresholds = kToBytes && !dithers && Rule::Thresholds(step);
  const int half = Rule::Half(step);

  Values evaluate(step);
  NoiseSource noise(step);
  std::array<In, N == kAny ? kMaxChannels : N> samples{};      // of the last pixel, and what it became:
  std::array<Out, M == kAny ? kMaxChannels : M> translated{};  // runs of equal pixels are common

  const auto translate = [&] {
    const uint32_t drawn = draws ? noise.Draw() : 0;
    const int rounding = dithers ? Rule::Noise(drawn) : half;
    // A copy, as samples has to keep the raw values that the next pixel is compared with.
    auto curved = samples;
    if (!step.in_curves.empty()) {
      for (int k = 0; k < inputs; ++k) curved[k] = static_cast<In>(step.in_curves[k][samples[k]]);
    }
    std::array<int32_t, translated.size()> values;
    evaluate(curved.data(), drawn, values.data());
    for (int j = 0; j < outputs; ++j) {
      // Table values can lie outside the range, and the result may index a curve next. Exact
      // values already have the output's width.
      int32_t value = std::clamp(values[j], 0, kExact ? kTop<Out> : 65535);
      if (!step.out_curves.empty()) value = step.out_curves[j][value];
      // Signed noise can take a small value below 0, and 65535 + 128 shifts to 256, so both ends
      // are clamped again.
      if (kToBytes && !kExact) value = std::clamp((value + rounding) >> 8, 0, 255);
      if (thresholds) value = value > step.threshold ? 255 : 0;
      translated[j] = static_cast<Out>(value);
    }
  };

  const ModelLayout from = LayoutOf(step.in.model), to = LayoutOf(step.out.model);
  // From 3 to 4 samples, pixel 10 goes to samples 40 to 43 while pixels 0 to 9 still wait unread
  // in 0 to 29.
  const bool backwards = step.in.samples < step.out.samples;  // in place, wider pixels grow over those before
  for (int32_t p = 0; p < step.pixels; ++p) {
    const ptrdiff_t i = backwards ? step.pixels - 1 - p : p;
    const In* in = static_cast<const In*>(in_row) + i * step.in.samples;
    Out* out = static_cast<Out*>(out_row) + i * step.out.samples;
    // Read before the output is written, which in place may cover it. A source without alpha gives
    // 0.
    const Out alpha = from.alpha >= 0 ? Alpha<Out>(in[from.alpha]) : Out{0};
    // The first pixel is never a repeat: samples starts as zeros, which a pixel of zeros would
    // match before anything was translated. With noise each pixel needs its own draw.
    bool repeats = p > 0 && !draws;
    for (int k = 0; k < inputs; ++k) {
      const In sample = in[from.order[k]];
      repeats &= sample == samples[k];
      samples[k] = sample;
    }
    if (!repeats) translate();
    for (int j = 0; j < outputs; ++j) out[to.order[j]] = translated[j];
    if (to.alpha >= 0) out[to.alpha] = alpha;
  }
  // The next row can go on from this state; the checkerboard starts from step.row instead.
  if (draws) step.noise = noise.state();
}

struct Member {
  Method method;
  int inputs, outputs, in_bytes, out_bytes;
  RowFunction row;
};

template <class Values, class In, class Out>
constexpr Member kMember = {Values::kMethod, Values::kInputs, Values::kOutputs,
                            sizeof(In),      sizeof(Out),     &TranslateRow<In, Out, Values>};

// Within each pairing of widths the order of Values is kept, so kAny has to come last in the lists
// below.
template <class... Values>
constexpr std::array kFamily = {kMember<Values, uint8_t, uint8_t>..., kMember<Values, uint8_t, uint16_t>...,
                                kMember<Values, uint16_t, uint8_t>...,
                                kMember<Values, uint16_t, uint16_t>...};

template <template <int, int> class Values, int N, int... M>
constexpr std::span<const Member> kTableRows = kFamily<Values<N, M>...>;

constexpr std::span<const Member> kFamilies[] = {
    kTableRows<Nearest, 3, 1, 3, 4>,      kTableRows<Nearest, 4, 1, 3, 4>,
    kTableRows<Tetrahedral, 3, 1, 3, 4>,  kTableRows<Direct, 1, 1, 3, 4, kAny>,
    kTableRows<Linear, 1, 1, 3, 4, kAny>, kTableRows<Linear, 3, 1, 3, 4, kAny>,
    kTableRows<Linear, 4, 1, 3, 4, kAny>, kFamily<Matrixed, Exact, Searched>,
};

}  // namespace

// Takes the first match: linear from 3 to 3 channels gets the row with fixed counts, from 3 to 6
// the one with kAny.
RowFunction FindRow(const Step& step) {
  // Exact rows hold any number of bits; the others have all of a sample's.
  const auto fits = [&](int bits, int bytes) {
    // An exact step of 5 bits gets a byte row and one of 12 a word row; with the other methods 12
    // bits find none.
    return step.method == Method::kExact ? (bits + 7) / 8 == bytes : bits == 8 * bytes;
  };
  for (const auto& family : kFamilies) {
    for (const Member& member : family) {  // exact counts stand before kAny
      if (member.method == step.method && (member.inputs == kAny || member.inputs == step.inputs) &&
          (member.outputs == kAny || member.outputs == step.outputs) && fits(step.in.bits, member.in_bytes) &&
          fits(step.out.bits, member.out_bytes)) {
        return member.row;
      }
    }
  }
  return nullptr;
}

}  // namespace qxhr::icc
