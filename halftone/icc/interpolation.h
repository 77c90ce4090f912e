// Colour tables of any size, and a colour read from between their nodes. The stage chain, the samplers and
// the four-ink corrections read tables with this; rows of pixels have faster ways of their own (rows.cpp).
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace qxhr::icc {

// What a table's values are clamped to when it is made; they lie in int32_t all the same.
enum class SampleType : int32_t { kUnsigned8, kUnsigned16, kSigned32 };

// A node's values lie side by side, and the last input varies fastest.
struct Clut {
  std::vector<int32_t> grid;  // nodes along each input, at least 2
  int outputs = 0;
  std::vector<int32_t> values;
  SampleType type = SampleType::kSigned32;
  int value_bits = 16;

  int inputs() const { return static_cast<int>(grid.size()); }
  // By how much values count for more than they are beside 16-bit ones.
  int widening() const { return type == SampleType::kUnsigned8 ? 16 - value_bits : 0; }
};

// How far apart neighbouring nodes lie in the values, along each input.
std::vector<size_t> Strides(const Clut& clut);

struct ValueIo {
  int in_bits, out_bits;
  const int32_t* in;
  int32_t* out;
};

// Reads one table, which it borrows. Makes its working memory once, so it serves one thread at a time.
class ClutReader {
 public:
  explicit ClutReader(const Clut& clut);

  void Multilinear(const ValueIo& io);        // any number of inputs
  void Tetrahedral(const ValueIo& io) const;  // three inputs
  // Four inputs, 0 to 0x10000 each; results are 16 bits wide, like the nodes.
  void FourInputs(const int32_t* in, int32_t* out) const;

 private:
  struct Cell {
    size_t base;      // of the lower node, in values
    uint32_t weight;  // of the upper one, to 0xFFFF
  };
  Cell Locate(int input, uint32_t x) const;

  const Clut* clut_;
  int widening_;
  std::vector<size_t> strides_;
  std::vector<size_t> corners_;  // offsets in a cell; bit j of a corner's number: input j at the upper node
  std::vector<uint32_t> weights_;
  std::vector<int64_t> values_;  // at the corners
};

// Multilinear in doubles, 0 to 1 on both sides, of the first three outputs.
std::array<double, 3> Interpolate(const Clut& clut, std::span<const double> in);

// The value at `index` of `positions` points that lie evenly on a curve. With `past_end` they are spread over
// one entry more, for the L* of version 2.
uint16_t ResampleCurve(std::span<const int32_t> curve, int positions, int index, bool past_end);

}  // namespace qxhr::icc
