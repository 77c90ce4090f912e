// Which four corners of a grid's cell mix a point inside it, and by how much. Every table with three inputs
// is read this way; what the sums are rounded to is their reader's business.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <utility>

namespace qxhr {

struct Tetrahedron {
  std::array<uint32_t, 4> weight;
  std::array<size_t, 4> offset;  // of the four corners from the base node
};

// The path from the base node to the opposite corner runs along the axis with the largest fraction first;
// equal fractions keep the lower axis first.
inline Tetrahedron TetrahedronWeights(const std::array<uint32_t, 3>& x, const std::array<size_t, 3>& stride,
                                      uint32_t full) {
  int a = 0, b = 1, c = 2;
  if (x[b] > x[a]) std::swap(a, b);
  if (x[c] > x[b]) std::swap(b, c);
  if (x[b] > x[a]) std::swap(a, b);
  return {{full - x[a], x[a] - x[b], x[b] - x[c], x[c]},
          {0, stride[a], stride[a] + stride[b], stride[0] + stride[1] + stride[2]}};
}

}  // namespace qxhr
