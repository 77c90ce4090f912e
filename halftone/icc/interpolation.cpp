/*
 * Reads colours from between the nodes of a table. In the integer reads, Position brings an input
 * to 0 to 0x10000, Locate finds its cell and a 16-bit weight, the weights are cut to 15 bits to
 * mix the corners, and ToBits sets the width asked for; FourInputs does without the first and last
 * step. The constructor works out strides and corner offsets once, and Multilinear alone also
 * writes to the reader's buffers. Interpolate and ResampleCurve work in doubles and need no
 * reader.
 */
#include "halftone/icc/interpolation.h"

#include <algorithm>

#include "common/tetrahedron.h"

namespace qxhr::icc {
namespace {

constexpr uint32_t kOne = 0x10000;  // the top of an input's range; 0xFFFF counts as it
constexpr int kWeightBits = 15;
constexpr int64_t kHalf = 1 << (kWeightBits - 1);

uint32_t Position(int64_t value, int bits) {
  if (value <= 0) return 0;
  // Bytes are multiplied by 257 so that 255 lands on 65535, which then counts as the full 0x10000.
  // Without that last step the top of the range would miss its node by a hair.
  const int64_t x = bits > 16   ? (value + (int64_t{1} << (bits - 17))) >> (bits - 16)
                    : bits == 8 ? value * 257
                                : value << (16 - bits);
  return x >= kOne - 1 ? kOne : static_cast<uint32_t>(x);
}

int32_t ToBits(int64_t value, int bits) {
  return static_cast<int32_t>(bits < 16 ? (value + (1 << (15 - bits))) >> (16 - bits) : value << (bits - 16));
}

}  // namespace

std::vector<size_t> Strides(const Clut& clut) {
  std::vector<size_t> strides(clut.grid.size());
  size_t stride = clut.outputs;
  // Three inputs of 3 nodes with 3 outputs get strides of 27, 9 and 3.
  for (size_t j = strides.size(); j-- > 0; stride *= clut.grid[j]) strides[j] = stride;
  return strides;
}

ClutReader::ClutReader(const Clut& clut)
    : clut_(&clut),
      widening_(clut.widening()),
      strides_(Strides(clut)),
      corners_(size_t{1} << clut.inputs()),
      weights_(clut.inputs()),
      values_(corners_.size()) {
  for (size_t j = 0; j < strides_.size(); ++j) {
    const size_t bit = size_t{1} << j;
    // Each input doubles the corners: from 0 alone to 0 and strides_[0], then the same two again
    // with strides_[1] added.
    for (size_t c = 0; c < bit; ++c) corners_[c + bit] = corners_[c] + strides_[j];
  }
}

ClutReader::Cell ClutReader::Locate(int input, uint32_t x) const {
  const uint32_t cells = clut_->grid[input] - 1;
  const uint64_t place = uint64_t{x} * cells;
  // The end of the range lies on the last node, which has no cell above it, so it becomes the top
  // of the last cell; otherwise the upper corners would lie past the axis.
  if (place >> 16 >= cells) return {(cells - 1) * strides_[input], 0xFFFF};
  return {static_cast<size_t>(place >> 16) * strides_[input], static_cast<uint32_t>(place & 0xFFFF)};
}

void ClutReader::Multilinear(const ValueIo& io) {
  const int32_t* node = clut_->values.data();
  for (int j = 0; j < clut_->inputs(); ++j) {
    const Cell cell = Locate(j, Position(io.in[j], io.in_bits));
    node += cell.base;
    weights_[j] = cell.weight;
  }
  for (int k = 0; k < clut_->outputs; ++k, ++node) {
    for (size_t c = 0; c < corners_.size(); ++c) values_[c] = int64_t{node[corners_[c]]} << widening_;
    size_t left = corners_.size();
    for (const uint32_t weight : weights_) {  // first input first: neighbours differ in it
      // The two sum to 0x8000 for odd and even weights alike, so equal corners pass unchanged;
      // 0xFFFF gives 0x8000 and 0. Halving in place works because c never passes 2 * c, the first
      // value still to be read.
      const int64_t upper = (weight + 1) >> 1, lower = (kOne - weight) >> 1;
      left /= 2;
      for (size_t c = 0; c < left; ++c) {
        values_[c] = (upper * values_[2 * c + 1] + lower * values_[2 * c] + kHalf) >> kWeightBits;
      }
    }
    io.out[k] = ToBits(values_[0], io.out_bits);
  }
}

void ClutReader::Tetrahedral(const ValueIo& io) const {
  const int32_t* node = clut_->values.data();
  std::array<uint32_t, 3> weights;
  for (int j = 0; j < 3; ++j) {
    const Cell cell = Locate(j, Position(io.in[j], io.in_bits));
    node += cell.base;
    weights[j] = cell.weight;
  }
  auto [weight, offset] = TetrahedronWeights(weights, {strides_[0], strides_[1], strides_[2]}, kOne);
  weight[0] >>= 1;
  for (int c = 1; c < 4; ++c) weight[c] = (weight[c] + 1) >> 1;  // all four may sum to 0x8001
  for (int k = 0; k < clut_->outputs; ++k, ++node) {
    int64_t sum = 0;
    for (int c = 0; c < 4; ++c) sum += int64_t{weight[c]} * node[offset[c]];
    io.out[k] = ToBits(((sum << widening_) + kHalf) >> kWeightBits, io.out_bits);
  }
}

void ClutReader::FourInputs(const int32_t* in, int32_t* out) const {
  constexpr uint32_t kFull = 1 << kWeightBits;
  const int32_t* node = clut_->values.data();
  uint32_t w[4];
  for (int j = 0; j < 4; ++j) {
    const uint32_t x = std::clamp<int32_t>(in[j], 0, kOne);
    const Cell cell = Locate(j, x);
    node += cell.base;
    // Locate gives 0xFFFF at most, which would leave the end node a 32768th short, so the full
    // weight is set here. All inputs are read before the first output is written, so `in` and
    // `out` may be one array.
    w[j] = x == kOne ? kFull : cell.weight >> 1;
  }
  // Every product is cut, so the sixteen weights sum to a little less than 0x8000.
  const auto pairs = [](uint32_t a, uint32_t b) {
    return std::array{(kFull - a) * (kFull - b) >> kWeightBits, a * (kFull - b) >> kWeightBits,
                      (kFull - a) * b >> kWeightBits, a * b >> kWeightBits};
  };
  const auto first = pairs(w[0], w[1]), second = pairs(w[2], w[3]);
  std::array<uint32_t, 16> weights;
  // Bits 0 and 1 of the corner's number stand for the first two inputs, bits 2 and 3 for the
  // others, to match corners_.
  for (int c = 0; c < 16; ++c) weights[c] = first[c & 3] * second[c >> 2] >> kWeightBits;
  for (int k = 0; k < clut_->outputs; ++k, ++node) {
    int64_t sum = 0;
    for (int c = 0; c < 16; ++c) sum += int64_t{weights[c]} * node[corners_[c]];
    out[k] = static_cast<int32_t>(((sum << widening_) + kHalf) >> kWeightBits);
  }
}

std::array<double, 3> Interpolate(const Clut& clut, std::span<const double> in) {
  const std::vector<size_t> strides = Strides(clut);
  const double full = static_cast<double>((int64_t{1} << clut.value_bits) - 1);
  std::array<double, 3> out{};
  for (size_t corner = 0; corner < size_t{1} << in.size(); ++corner) {
    const int32_t* node = clut.values.data();
    double weight = 1;
    for (size_t j = 0; j < in.size(); ++j) {
      const int cells = clut.grid[j] - 1;
      const double place = in[j] > 0 ? std::min(in[j], 1.0) * cells : 0;  // also for what is no number
      // At 1.0 the last cell is kept with a fraction of 1, so that its upper node exists.
      const int cell = std::min(static_cast<int>(place), cells - 1);
      const bool upper = corner >> j & 1;
      node += strides[j] * (cell + upper);
      weight *= upper ? place - cell : 1 - (place - cell);
    }
    for (size_t k = 0; k < out.size(); ++k) out[k] += weight * (node[k] / full);
  }
  return out;
}

uint16_t ResampleCurve(std::span<const int32_t> curve, int positions, int index, bool past_end) {
  if (curve.empty() || positions < 2) return 0;
  const size_t last = curve.size() - 1;
  const double place = static_cast<double>(index) * static_cast<double>(last + past_end) / (positions - 1);
  const auto i = static_cast<size_t>(place);
  // From the last entry on the curve is flat, which also keeps i + 1 inside it below.
  if (i >= last) return static_cast<uint16_t>(curve[last]);
  const double fraction = place - static_cast<double>(i);
  return static_cast<uint16_t>(static_cast<int32_t>(curve[i] * (1 - fraction) + curve[i + 1] * fraction));
}

}  // namespace qxhr::icc
