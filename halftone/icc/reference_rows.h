// One row, worked out step by step: decides everything at run time and shares nothing with the templates of
// rows.cpp, which must give the same bytes. For the test that compares them, and as the benchmark's measure.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include "halftone/icc/lab_samples.h"
#include "halftone/icc/step.h"

namespace qxhr::icc {

// Keeps a reference to the step, which must outlive it, and advances the step's noise. A
// comparison with another row function therefore needs both to start from the same noise. The
// step's row count is read but not advanced; that is up to the caller.
class ReferenceRow {
 public:
  explicit ReferenceRow(Step& step)
      : step_(step), byte_rule_(RuleOf(step)), full_(step.in.bits == 8 ? 255 : 65535) {
    if (step.table) strides_ = Strides(*step.table);
  }

  void Translate(const void* in, void* out) {
    const ModelLayout &from = LayoutOf(step_.in.model), &to = LayoutOf(step_.out.model);
    const int in_bits = step_.in.bits, out_bits = step_.out.bits;
    const bool draws = step_.method == Method::kNearest || Dithers();
    for (int32_t p = 0; p < step_.pixels; ++p) {
      // When pixels grow, the last one goes first, so that a row translated in place doesn't
      // overwrite samples still to be read.
      const int64_t i = step_.in.samples < step_.out.samples ? step_.pixels - 1 - p : p;
      const int64_t first_in = i * step_.in.samples, first_out = i * step_.out.samples;
      for (int k = 0; k < step_.inputs; ++k) ReadSample(k, Get(in, in_bits, first_in + from.order[k]));
      if (draws) {
        // One draw serves all channels of a pixel. The upper bits of the noise give 0 to 127, and
        // every other pixel adds 128, in a chequered pattern over p and the row, which keeps
        // noise_ within 0 to 255. The pattern follows p, the order of work, and not the position
        // i.
        step_.noise = step_.noise * 13 + 1;
        noise_ = static_cast<int>((p + step_.row) % 2 * 128 + (step_.noise >> 25));
      }
      Evaluate();
      if (to.alpha >= 0) {
        // All colours have been read above, so alpha may now take the place of one of them in a
        // row translated in place.
        int32_t alpha = from.alpha >= 0 ? Get(in, in_bits, first_in + from.alpha) : 0;
        if (in_bits < out_bits) alpha *= 257;
        // Rounding can overshoot: (65535 + 128) >> 8 is 256, hence the cap.
        if (in_bits > out_bits) alpha = std::min((alpha + 128) >> 8, 255);
        Put(out, out_bits, first_out + to.alpha, alpha);
      }
      for (int j = 0; j < step_.outputs; ++j) {
        Put(out, out_bits, first_out + to.order[j], Finished(j, values_[j]));
      }
    }
  }

 private:
  enum class Noise { kNone, kSigned, kUnsigned };
  enum class Half { kAdded, kCut, kCutForLab };  // of a byte's step, before the low byte goes
  struct ToByte {
    Noise noise;
    Half half;
  };

  // Picks how a 16-bit result becomes a byte, by the number of inputs and outputs and the input's
  // width. The tables cover 1, 3 and 4 inputs only. Four byte inputs and three outputs lead to
  // kBytesIn[2][1], which is kLab.
  static ToByte RuleOf(const Step& step) {
    constexpr ToByte kRound = {Noise::kNone, Half::kAdded}, kCut = {Noise::kNone, Half::kCut},
                     kSigned = {Noise::kSigned, Half::kAdded}, kLab = {Noise::kUnsigned, Half::kCutForLab},
                     kSignedCut = {Noise::kSigned, Half::kCut};
    // [1, 3 or 4 inputs][1, 3, 4 or other outputs]
    constexpr ToByte kBytesIn[3][4] = {
        {kRound, kRound, kRound, kRound},
        {kSigned, kLab, kSigned, kSigned},
        {kSigned, kLab, kSigned, kLab},
    };
    constexpr ToByte kWordsIn[3][4] = {
        {kCut, kCut, kCut, kRound},
        {kSigned, kLab, kSigned, kSigned},
        {kSigned, kLab, kSigned, kSignedCut},
    };
    if (step.method == Method::kMatrix) return {Noise::kUnsigned, Half::kAdded};
    if (step.method == Method::kNearest || step.method == Method::kExact) return kRound;
    const int row = step.inputs == 1 ? 0 : step.inputs - 2;
    const int column = step.outputs == 1 ? 0 : step.outputs == 3 ? 1 : step.outputs == 4 ? 2 : 3;
    return (step.in.bits == 8 ? kBytesIn : kWordsIn)[row][column];
  }

  // Some rules have no noise at all, and steps with these round or cut even when dither was asked
  // for.
  bool Dithers() const {
    return step_.out.bits == 8 && step_.flags & kDither && byte_rule_.noise != Noise::kNone;
  }

  void ReadSample(int input, int32_t sample) {
    if (!step_.in_curves.empty()) sample = step_.in_curves[input][sample];
    samples_[input] = sample;
    if (step_.cells.empty()) return;
    // Nearest looks its cells up by 256 levels, so a word gives only its upper byte.
    const int32_t level = step_.method == Method::kNearest && step_.in.bits > 8 ? sample >> 8 : sample;
    // A lone row of cells is shared by all inputs.
    cells_[input] = step_.cells[step_.cells.size() > 1 ? input : 0][level];
  }

  void Evaluate() {
    if (step_.method == Method::kMatrix) return Matrixed();
    if (step_.method == Method::kExact) return Exact();
    size_t base = 0;
    for (int k = 0; k < step_.inputs; ++k) {
      const Cell cell = cells_[k];
      // Nearest lets the noise choose between the two nodes, the upper one more often the larger
      // the fraction. At node 1 with fraction 128, noise 100 gives 483 >> 8 = 1 and noise 200
      // gives 583 >> 8 = 2.
      const size_t node = step_.method == Method::kDirect    ? samples_[k]
                          : step_.method == Method::kNearest ? (255 * cell.node + cell.fraction + noise_) >> 8
                                                             : cell.node;
      base += node * strides_[k];
    }
    const int32_t* node = &step_.table->values[base];
    const bool one_node = step_.method == Method::kDirect || step_.method == Method::kNearest;
    for (int j = 0; j < step_.outputs; ++j) {
      values_[j] = one_node                               ? node[j]
                   : step_.method == Method::kTetrahedral ? Tetrahedral(node + j)
                                                          : Linear(node + j);
    }
  }

  // Bit k of a corner's number: input k at the upper node.
  double Corner(const int32_t* node, int corner) const {
    for (int k = 0; k < step_.inputs; ++k) node += (corner >> k & 1) * strides_[k];
    return *node;
  }

  // Halves the corners input by input, eight to four to two to one for three inputs, blending
  // pairs that differ only in the current input. The weights add up to full_ and aren't divided
  // out at once, so the sum ends up scaled by full_ once for each input; the last factor goes
  // together with the rounding. Nodes 0 and 65535 at fraction 128 of 255 give 32896.
  int32_t Linear(const int32_t* node) const {
    std::array<double, 16> values;
    int left = 1 << step_.inputs;
    for (int c = 0; c < left; ++c) values[c] = Corner(node, c);
    for (int k = 0; k < step_.inputs; ++k) {
      left /= 2;
      const int upper = cells_[k].fraction, lower = full_ - upper;
      for (int c = 0; c < left; ++c) values[c] = values[2 * c] * lower + values[2 * c + 1] * upper;
    }
    double sum = values[0];
    for (int k = 1; k < step_.inputs; ++k) sum *= 1.0 / full_;
    return static_cast<int32_t>((sum + (full_ + 1) / 2) * (1.0 / full_));
  }

  int32_t Tetrahedral(const int32_t* node) const {
    // Two corners between the base and the opposite one, and the inputs from the largest fraction to the
    // least.
    struct Order {
      int first, second;
      int largest, middle, least;
    };
    // Entries 2 and 5 are empty because they would need contradictory comparisons, such as f[0] <
    // f[2] while f[0] >= f[1] >= f[2].
    constexpr Order kOrders[8] = {{1, 3, 0, 1, 2}, {1, 5, 0, 2, 1}, {}, {4, 5, 2, 0, 1}, {2, 3, 1, 0, 2}, {},
                                  {2, 6, 1, 2, 0}, {4, 6, 2, 1, 0}};
    const std::array<int, 3> f = {cells_[0].fraction, cells_[1].fraction, cells_[2].fraction};
    // Fractions 200, 100 and 50 give entry 0: the path goes from the base over corners 1 and 3 to
    // 7, with weights 55, 100, 50 and 50, which add up to 255. Equal fractions may fall in either
    // order, as the corner between them gets weight 0.
    const Order& o = kOrders[4 * (f[0] < f[1]) + 2 * (f[0] < f[2]) + (f[1] < f[2])];
    const double sum = Corner(node, 0) * (full_ - f[o.largest]) +
                       Corner(node, o.first) * (f[o.largest] - f[o.middle]) +
                       Corner(node, o.second) * (f[o.middle] - f[o.least]) + Corner(node, 7) * f[o.least];
    return static_cast<int32_t>((sum + (full_ + 1) / 2) / full_);
  }

  // In whole numbers: the matrix must have steps of 2^-14.
  void Matrixed() {
    const MatrixStep& matrix = step_.matrix;
    Triple x = {samples_[0], samples_[1], samples_[2]}, y;
    if (matrix.lab_in) x = full_ == 255 ? XyzFromLabBytes(x) : XyzFromLabWords(x, step_.lab_encoding);
    for (int k = 0; k < 3; ++k) {
      // Lab bytes skip the input curves; Lab words and device colours go through them.
      if (!matrix.lab_in || full_ != 255) x[k] = matrix.in_curves[k][x[k]];
    }
    for (int r = 0; r < 3; ++r) {
      // Half of 2^14, so that the shift below rounds. The clamp then keeps the sum a valid index
      // into the output curves.
      int64_t sum = 1 << 13;
      for (int k = 0; k < 3; ++k) sum += x[k] * static_cast<int64_t>(matrix.rows[r][k] * (1 << 14));
      y[r] = matrix.out_curves[r][std::clamp<int64_t>(sum >> 14, 0, 65535)];
    }
    if (matrix.lab_out) y = LabWordsFromXyz(y, step_.lab_encoding);
    std::ranges::copy(y, values_.begin());
  }

  void Exact() {
    Colour colour{};
    for (int k = 0; k < step_.inputs; ++k) colour[k] = samples_[k] << (kStageBits - step_.in.bits);
    step_.chain->Run(colour);
    const int shift = kStageBits - step_.out.bits;
    // Rounds to the output's own width, which can overshoot by one at the top; Finished clamps
    // that.
    for (int j = 0; j < step_.outputs; ++j) values_[j] = (colour[j] + (1 << (shift - 1))) >> shift;
  }

  int32_t Finished(int output, int32_t value) const {
    const bool bytes = step_.out.bits <= 8;
    // Exact values already have the output's width, so neither curves nor the byte rules below
    // apply to them.
    if (step_.method == Method::kExact) return std::clamp(value, 0, bytes ? 255 : 65535);
    // Needed before the lookup, because the output curves have one entry for each 16-bit value.
    value = std::clamp(value, 0, 65535);
    if (!step_.out_curves.empty()) value = step_.out_curves[output][value];
    if (!bytes) return value;

    const bool lab = step_.lab_encoding == 4 && step_.out.model == kModelLab;
    const bool cut = byte_rule_.half == Half::kCut || (byte_rule_.half == Half::kCutForLab && lab);
    // Signed noise above 127 wraps to negative: 200 counts as -56.
    const int noise = byte_rule_.noise == Noise::kSigned && noise_ > 127 ? noise_ - 256 : noise_;
    // Without dither, 32896 is cut to 128 but rounds to 129, as (32896 + 128) >> 8.
    value = std::clamp((value + (Dithers() ? noise : cut ? 0 : 128)) >> 8, 0, 255);

    const bool between_nodes = step_.method == Method::kLinear || step_.method == Method::kTetrahedral;
    // A threshold of -1 switches the comparison off, and dither takes precedence over it.
    // Otherwise a single interpolated output becomes 255 or 0.
    const bool thresholds = step_.flags & kThreshold && step_.threshold != -1 && !Dithers();
    if (between_nodes && step_.outputs == 1 && thresholds) return value > step_.threshold ? 255 : 0;
    return value;
  }

  static int32_t Get(const void* row, int bits, int64_t sample) {
    return bits <= 8 ? static_cast<const uint8_t*>(row)[sample] : static_cast<const uint16_t*>(row)[sample];
  }
  static void Put(void* row, int bits, int64_t sample, int32_t value) {
    if (bits <= 8) {
      static_cast<uint8_t*>(row)[sample] = static_cast<uint8_t>(value);
    } else {
      static_cast<uint16_t*>(row)[sample] = static_cast<uint16_t>(value);
    }
  }

  Step& step_;
  ToByte byte_rule_;
  int full_;
  std::vector<size_t> strides_;
  std::array<int32_t, kMaxChannels> samples_, values_;  // of the pixel
  std::array<Cell, kMaxChannels> cells_;
  int noise_ = 0;
};

}  // namespace qxhr::icc
