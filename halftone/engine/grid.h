// Integer arithmetic on colour grids: where an input value lies on an axis, the mixture of the nodes around a
// point, and a table moved onto other node positions. The colour set-up builds the kernels' tables with it.
// One template for both sample widths: 8-bit tables are mixed in ink amounts (through the gradation and
// back), 16-bit tables as they are.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <span>
#include <vector>

#include "common/tetrahedron.h"
#include "halftone/kernels/ink_planes.h"
#include "halftone/kernels/records.h"

namespace qxhr {

inline constexpr int kMaxGridNodes = 32;  // per axis of a colour table in the resources

using AxisMap = std::array<int32_t, 256>;  // input value (its high byte for 16 bits) -> place on the axis

// Ink amount (0 to 65280) of each 8-bit level, and the level in 1/32 of every 256th amount.
struct InkCurves {
  std::array<int32_t, 256> gradation{};
  std::array<int32_t, 257> inverse{};

  uint32_t Level(uint64_t amount) const {
    return ReadAxisCurve(static_cast<uint32_t>(std::min<uint64_t>(amount, kFullAmount)), inverse.data());
  }
};

// What the sample width decides.
template <class Sample>
struct Width;

template <>
struct Width<uint8_t> {
  static constexpr int32_t kStep = 1;  // input values between two entries of an axis map
  static constexpr int32_t kTop = 255;
  static constexpr int kBits = 7;      // fraction of a source grid's map
  static constexpr int kFineBits = 8;  // fraction of the map that the kernels read
  static constexpr size_t WordsPerNode(size_t inks) { return (inks + 3) / 4; }
  static void Pack(uint32_t* words, const int32_t* values, size_t count) {
    PackQuads8(words, values, static_cast<int32_t>(count));
  }
  static uint16_t Unpack(const uint32_t* words, size_t i) {
    return reinterpret_cast<const uint8_t*>(words)[QuadByte(static_cast<int>(i))];
  }

  const InkCurves* curves;
  uint32_t Amount(int32_t value) const { return static_cast<uint32_t>(curves->gradation[value]); }
  uint32_t Share(uint8_t value, uint32_t weight) const { return Amount(value) * weight; }
  uint32_t Mixed(uint32_t shares) const { return curves->Level(shares >> kBits); }
  uint32_t Between(uint32_t a, uint32_t b, uint32_t fraction) const {
    return curves->Level((uint64_t{b} * fraction + uint64_t{a} * ((1 << kBits) - fraction)) >> (2 * kBits));
  }
  uint32_t FromAmount(uint64_t amount) const { return curves->Level(amount); }
};

template <>
struct Width<uint16_t> {
  static constexpr int32_t kStep = 256;
  static constexpr int32_t kTop = 65280;
  static constexpr int kBits = 16;
  static constexpr int kFineBits = 16;
  static constexpr size_t WordsPerNode(size_t inks) { return (inks + 1) / 2; }
  static void Pack(uint32_t* words, const int32_t* values, size_t count) {
    std::fill_n(words, WordsPerNode(count), 0);
    for (size_t i = 0; i < count; ++i) words[i / 2] |= static_cast<uint32_t>(values[i]) << (i % 2 * 16);
  }
  static uint16_t Unpack(const uint32_t* words, size_t i) { return words[i / 2] >> (i % 2 * 16) & 0xFFFF; }

  const InkCurves* curves;  // not read: 16-bit tables hold amounts
  uint32_t Amount(int32_t value) const { return static_cast<uint32_t>(value); }
  uint32_t Share(uint16_t value, uint32_t weight) const { return (uint32_t{value} * weight) >> 16; }
  uint32_t Mixed(uint32_t shares) const { return shares; }
  uint32_t Between(uint32_t a, uint32_t b, uint32_t fraction) const {
    return ((a * (0x10000 - fraction)) >> 16) + ((b * fraction) >> 16);
  }
  uint32_t FromAmount(uint64_t amount) const { return static_cast<uint32_t>(amount); }
};

// A colour table while it is adjusted and moved: positions.size() nodes per axis, the last input fastest.
template <class Sample>
struct LutWorkTable {
  std::vector<Sample> nodes;
  std::vector<int32_t> positions;  // the same on every axis, from 0 to Width::kTop, never falling
  int dimensions = 0;              // 3 or 4
  std::vector<int32_t> ink_codes;  // of the channels
  int32_t gamma = 0;               // hundredths
  int paper_off = -1;              // channel of an ink that stays away from the paper's white, -1: none
  int32_t duty_factor = kFullDuty;

  size_t inks() const { return ink_codes.size(); }
};

// The inks of the grey axis, in the order and with the blank rule of the work table beside it.
struct DirectLutWork {
  std::vector<int32_t> rows;  // one of all inks per position
  std::vector<int32_t> positions;
  int32_t gamma = 0;
};

// A place on one axis: between `node` and the next one, `fraction` of 1 << Width::kBits on the way.
struct GridPlace {
  uint32_t node;
  uint32_t fraction;
};

// Largest whole number whose square is at most s.
inline uint32_t SquareRoot(uint64_t s) {
  if (s == 0) return 0;
  uint64_t x = uint64_t{1} << (std::bit_width(s) + 1) / 2;
  for (uint64_t next; (next = (x + s / x) / 2) < x;) x = next;
  return static_cast<uint32_t>(x);
}

// Places on a source grid; the positions run from 0 to Width::kTop. Repeated positions have no interval.
template <class Sample>
AxisMap BuildAxisCoordTable(std::span<const int32_t> positions) {
  constexpr int bits = Width<Sample>::kBits;
  AxisMap map;
  size_t node = 0;
  for (int32_t i = 0; i < 256; ++i) {
    const int32_t value = i * Width<Sample>::kStep;
    while (node + 1 < positions.size() && positions[node + 1] <= value) ++node;
    map[i] = static_cast<int32_t>(node << bits);
    if (node + 1 == positions.size()) continue;
    const int64_t width = positions[node + 1] - positions[node];
    map[i] += static_cast<int32_t>((width / 2 + (int64_t{value - positions[node]} << bits)) / width);
  }
  return map;
}

// Places on the kernels' grid, whose positions run from 0 to Width::kTop and never fall.
template <class Sample>
AxisMap BuildAxisCoordTableFine(std::span<const int32_t> positions) {
  constexpr int bits = Width<Sample>::kFineBits;
  AxisMap map;
  size_t node = 0;
  for (int32_t i = 0; i < 256; ++i) {
    const int32_t value = i * Width<Sample>::kStep;
    while (positions[node] < value) ++node;
    map[i] = static_cast<int32_t>(node << bits);
    if (positions[node] == value) continue;
    map[i] -= static_cast<int32_t>((int64_t{positions[node] - value} << bits) /
                                   (positions[node] - positions[node - 1]));
  }
  return map;
}

// The kernels' own node positions for three (32 or 64 nodes) or four inputs (32), in units of `step`; empty
// for other counts.
std::vector<int32_t> InitGridAxisTable(int dimensions, int count, int32_t step);

template <class Sample>
GridPlace LocateOnAxis(const AxisMap& map, uint32_t value, uint32_t nodes) {
  constexpr int bits = Width<Sample>::kBits;
  constexpr uint32_t full = 1u << bits;
  const uint32_t entry = value / Width<Sample>::kStep;
  const auto at = static_cast<uint32_t>(map[entry]);
  if (at >> bits == nodes - 1) return {nodes - 2, full};
  if constexpr (sizeof(Sample) == 1) return {at >> bits, at & (full - 1)};
  // Between two entries the place may pass the next node; the cell ends there.
  const uint32_t ahead = ((static_cast<uint32_t>(map[entry + 1]) - at) * (value & 255)) >> 8;
  return {at >> bits, std::min((at & (full - 1)) + ahead, full)};
}

// A table that is read at any point between its nodes. Borrows the nodes.
template <class Sample>
class GridMixer {
 public:
  GridMixer(const Sample* nodes, size_t nodes_per_axis, size_t inks, Width<Sample> width)
      : nodes_(nodes), axis_(nodes_per_axis), inks_(inks), width_(width) {}

  void Mix3(const std::array<GridPlace, 3>& at, int32_t* out) const {
    const Corners c = Around(at, inks_);
    for (size_t i = 0; i < inks_; ++i) out[i] = static_cast<int32_t>(width_.Mixed(c.Shares(width_, i)));
  }

  // The first three inputs fix a row of nodes along the fourth; Mix4 then goes along that row.
  // `row` takes nodes per axis x inks sums.
  void MixRow(const std::array<GridPlace, 3>& at, uint32_t* row) const {
    const Corners c = Around(at, axis_ * inks_);
    for (size_t i = 0; i < axis_ * inks_; ++i) row[i] = c.Shares(width_, i);
  }
  void Mix4(const uint32_t* row, GridPlace at, int32_t* out) const {
    const uint32_t* node = row + at.node * inks_;
    for (size_t i = 0; i < inks_; ++i)
      out[i] = static_cast<int32_t>(width_.Between(node[i], node[i + inks_], at.fraction));
  }

 private:
  struct Corners {
    std::array<const Sample*, 4> node;
    std::array<uint32_t, 4> weight;
    uint32_t Shares(const Width<Sample>& width, size_t i) const {
      return width.Share(node[0][i], weight[0]) + width.Share(node[1][i], weight[1]) +
             width.Share(node[2][i], weight[2]) + width.Share(node[3][i], weight[3]);
    }
  };
  Corners Around(const std::array<GridPlace, 3>& at, size_t last_stride) const {
    const std::array<size_t, 3> stride = {axis_ * axis_ * last_stride, axis_ * last_stride, last_stride};
    const Tetrahedron t = TetrahedronWeights({at[0].fraction, at[1].fraction, at[2].fraction}, stride,
                                             1u << Width<Sample>::kBits);
    const Sample* base = nodes_ + at[0].node * stride[0] + at[1].node * stride[1] + at[2].node * stride[2];
    return {{base, base + t.offset[1], base + t.offset[2], base + t.offset[3]}, t.weight};
  }

  const Sample* nodes_;
  size_t axis_;
  size_t inks_;
  Width<Sample> width_;
};

// Samples the table at every combination of `positions` (the same on each axis), packed for the kernels, and
// lays the direct table, when there is one, over the grey axis. `source_map` is BuildAxisCoordTable of the
// table's own positions. Throws BadResource when the direct table ends before the last position.
template <class Sample>
std::vector<uint32_t> RegridLut(const LutWorkTable<Sample>& table, const DirectLutWork* direct,
                                const InkCurves& curves, const AxisMap& source_map,
                                std::span<const int32_t> positions);

// One 8-bit sample of three or four inputs through a packed 8-bit table on `positions`; an ink a byte.
void ConvertSample8(std::span<const uint8_t> sample, const uint32_t* nodes,
                    std::span<const int32_t> positions, const InkCurves& curves, std::span<uint8_t> inks);

}  // namespace qxhr
