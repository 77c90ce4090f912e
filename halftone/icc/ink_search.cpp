/*
 * Inverts a printer table: given a Lab colour, it seeks the cyan, magenta, yellow and black that
 * print it. With black fixed, Slice reduces the table to three inputs, a scan picks the nearest
 * node, and Invert tests the tetrahedra of the cells around it for one that encloses the colour.
 * Where none does, candidates are compared by DistanceAt, which reads all four inputs through the
 * shared reader. The search without a given black repeats this from no black upwards and stops at
 * the first good match.
 */
#include "halftone/icc/ink_search.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

namespace qxhr::icc {
namespace {

constexpr int kNodes = 17, kNodeInk = 4096;

int64_t Distance(const Triple& a, const Triple& b) {
  int64_t sum = 0;
  for (int i = 0; i < 3; ++i) {
    // Halving sets the unit: 128 apart on one axis gives 64 * 64 = 4096, the bound that the search
    // for black takes as a match.
    const int64_t half = (a[i] - b[i]) >> 1;
    sum += half * half;
  }
  return sum;
}

// Of the tetrahedron between four colours, in units that are small beside a cell's.
int64_t Volume(const Triple& a, const Triple& b, const Triple& c, const Triple& d) {
  int64_t u[3], v[3], w[3];
  for (int i = 0; i < 3; ++i) u[i] = b[i] - a[i], v[i] = c[i] - a[i], w[i] = d[i] - a[i];
  const int64_t box = u[0] * (v[1] * w[2] - v[2] * w[1]) + u[1] * (v[2] * w[0] - v[0] * w[2]) +
                      u[2] * (v[0] * w[1] - v[1] * w[0]);
  // The box is six times the volume, a factor that cancels when volumes are compared or divided.
  // Edges of 3000 along the axes give 27000000000 >> 17 = 205993; a box below 131072 counts as 0.
  return std::abs(box) >> 17;
}

template <size_t N>
bool HasRepeats(const std::array<Triple, N>& colours) {
  for (size_t i = 0; i < N; ++i) {
    if (std::find(colours.begin() + i + 1, colours.end(), colours[i]) != colours.end()) return true;
  }
  return false;
}

// The ink at a node of a lattice that takes every `step`th one; at the end of the coarse lattice it is
// 0xFFFF.
int32_t InkAt(int node, int step) {
  return step == 1 ? node * kNodeInk : static_cast<int32_t>(node / step * (65535.0 * step / 16) + 0.5);
}

}  // namespace

class InkSearch::Slice {
 public:
  // Black is the table's fastest input, so moving the base pointer by 3 * segment_ is enough. A
  // black of 2048 gives segment 0 and upper 0x4000; segments end at 15 so that a node above
  // exists. The initializer of segment_ reads black_, which must stay declared before it.
  Slice(const Clut& printer, double black)
      : black_(static_cast<int32_t>(black)), segment_(std::min(black_ / kNodeInk, kNodes - 2)) {
    upper_ = static_cast<int32_t>((black / kNodeInk - segment_) * 0x8000);
    nodes_ = printer.values.data() + 3 * segment_;
  }
  int32_t black() const { return black_; }

  Triple operator()(int c, int m, int y) const {
    const int32_t* lower = nodes_ + 3 * kNodes * ((c * kNodes + m) * kNodes + y);
    Triple lab;
    for (int i = 0; i < 3; ++i) {
      lab[i] = (int64_t{lower[i]} * (0x8000 - upper_) + int64_t{lower[i + 3]} * upper_ + 0x4000) >> 15;
    }
    return lab;
  }

 private:
  int32_t black_, segment_, upper_;  // weight of the segment's upper node, to 0x8000
  const int32_t* nodes_;
};

Triple InkSearch::LabOf(const Inks& inks) const {
  Triple lab;
  reader_.FourInputs(inks.data(), lab.data());
  return lab;
}

int64_t InkSearch::DistanceAt(const Triple& inks, int32_t black, const Triple& lab) const {
  return Distance(LabOf({inks[0], inks[1], inks[2], black}), lab);
}

InkSearch::Found InkSearch::Find(const Triple& lab, double black) const {
  const Slice slice(printer_, black);
  // The nearest node under the ink limit: among every second one, then among that one's neighbours.
  std::array<int, 3> nearest{};
  // The second pass looks at the first one's winner again, so it can't end up worse. If black
  // alone reaches the limit, both passes skip all nodes and `nearest` stays at paper, {0, 0, 0}.
  for (const int step : {2, 1}) {
    Region region;
    for (int i = 0; i < 3; ++i) {
      region[i] = step == 2 ? Range{0, kNodes - 1}
                            : Range{std::max(nearest[i] - 1, 0), std::min(nearest[i] + 1, kNodes - 1)};
    }
    int64_t least = std::numeric_limits<int64_t>::max();
    for (int c = region[0].first; c <= region[0].last; c += step) {
      for (int m = region[1].first; m <= region[1].last; m += step) {
        for (int y = region[2].first; y <= region[2].last; y += step) {
          // More yellow only adds ink, so the rest of this row is over the limit too. With black
          // 60000 and limit 65536, one step of one ink passes (64096) and two don't (68192).
          if (slice.black() + kNodeInk * (c + m + y) >= limit_) break;
          const int64_t distance = Distance(slice(c, m, y), lab);
          if (distance < least) least = distance, nearest = {c, m, y};
        }
      }
    }
  }

  Region region, coarse;
  for (int i = 0; i < 3; ++i) {
    region[i] = {std::max(nearest[i] - 1, 0), std::min(nearest[i] + 1, kNodes - 1)};
    // Both ends round up to multiples of 4: nearest 5 gives 4 to 6 and coarse 4 to 8, but nearest
    // 6 gives 5 to 7 and coarse 8 to 8, which has no cell.
    coarse[i] = {(region[i].first + 3) / 4 * 4, (region[i].last + 3) / 4 * 4};
  }
  bool flat = false;
  const Found found = Invert(slice, 1, region, lab, &flat);
  // The coarse lattice is tried only after a miss among cells with repeated colours. Invert sets
  // `flat` but doesn't clear it, hence it starts false.
  if (found.reached || !flat) return found;
  const Found wider = Invert(slice, 4, coarse, lab, &flat);
  const auto distance = [&](const Found& f) { return DistanceAt(f.inks, slice.black(), lab); };
  return distance(wider) < distance(found) ? wider : found;
}

Inks InkSearch::Find(const Triple& lab) const {
  constexpr int64_t kAlike = 64 * 64;  // half a step of a* or b*
  Inks nearest{};
  int64_t least = std::numeric_limits<int64_t>::max();
  for (int node = 0; node < kNodes && least > kAlike; ++node) {
    const int32_t black = std::min(node * kNodeInk, 0xFFFF);
    const Triple inks = Find(lab, black).inks;  // dark nodes lie too close to tell whether it is reached
    const int64_t distance = DistanceAt(inks, black, lab);
    if (distance < least) least = distance, nearest = {inks[0], inks[1], inks[2], black};
  }
  return nearest;
}

// Sets `flat` when colours repeat in a cell: its inks cannot be told apart there.
InkSearch::Found InkSearch::Invert(const Slice& slice, int step, const Region& region, const Triple& lab,
                                   bool* flat) const {
  // Corners of a cell, bit 0 for cyan; one path from the lowest to the highest corner each.
  constexpr int kTetrahedra[6][4] = {{0, 1, 3, 7}, {0, 1, 5, 7}, {0, 4, 5, 7},
                                     {0, 2, 3, 7}, {0, 2, 6, 7}, {0, 4, 6, 7}};
  // Room for two cells an axis with six tetrahedra each. Find passes no wider region, and a wider
  // one would overrun this.
  std::array<Triple, 8 * std::size(kTetrahedra)> candidates;
  size_t count = 0;
  for (int c = region[0].first; c < region[0].last; c += step) {
    for (int m = region[1].first; m < region[1].last; m += step) {
      for (int y = region[2].first; y < region[2].last; y += step) {
        std::array<Triple, 8> colours, inks;
        for (int i = 0; i < 8; ++i) {
          const Triple node = {c + (i & 1) * step, m + (i >> 1 & 1) * step, y + (i >> 2) * step};
          colours[i] = slice(node[0], node[1], node[2]);
          for (int k = 0; k < 3; ++k) inks[i][k] = InkAt(node[k], step);
        }
        *flat |= HasRepeats(colours);
        for (const auto& corner : kTetrahedra) {
          std::array<Triple, 4> v;
          for (int i = 0; i < 4; ++i) v[i] = colours[corner[i]];
          // The part with the colour in place of corner i is that corner's weight. Inside, the
          // parts sum to the whole, or to less once cut; outside they exceed it. The added one
          // lets a colour barely outside pass.
          const int64_t whole = Volume(v[0], v[1], v[2], v[3]) + 1;
          const std::array parts = {Volume(lab, v[1], v[2], v[3]), Volume(v[0], lab, v[2], v[3]),
                                    Volume(v[0], v[1], lab, v[3]), Volume(v[0], v[1], v[2], lab)};
          int64_t sum = parts[0] + parts[1] + parts[2] + parts[3];
          if (sum == 0) sum = whole + 1;  // too small to tell inside from outside
          Triple mixed;
          for (int k = 0; k < 3; ++k) {
            int64_t ink = 0;
            for (int i = 0; i < 4; ++i) ink += inks[corner[i]][k] * parts[i];
            mixed[k] = static_cast<int32_t>(std::min<int64_t>(ink / sum, 0xFFFF));
          }
          if (whole >= sum && !HasRepeats(v)) return {mixed, true};
          candidates[count++] = mixed;
        }
      }
    }
  }

  Triple best;
  for (int i = 0; i < 3; ++i) {
    // This middle stands only when the region has no cell: 8 to 8 in steps of 4 gives node 8.
    const int middle = (region[i].first + region[i].last + step) / (2 * step) * step;
    best[i] = std::min(middle * kNodeInk, 0xFFFF);
  }
  int64_t least = std::numeric_limits<int64_t>::max();
  for (size_t i = 0; i < count; ++i) {
    const int64_t distance = DistanceAt(candidates[i], slice.black(), lab);
    if (distance < least) least = distance, best = candidates[i];
  }
  return {best, false};
}

}  // namespace qxhr::icc
