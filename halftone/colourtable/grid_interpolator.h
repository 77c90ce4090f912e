// Colour tables between the nodes of an uneven grid. A cell of three axes is cut into six tetrahedra along
// its diagonal, and a place in one of them mixes its four corners; a fourth axis mixes two such results.
// Places beyond an axis' end count as that end.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace qxhr {

// The cell of an axis that holds a place. Repeated positions make no cell.
struct AxisCell {
  size_t node;    // at the cell's start
  double offset;  // from there
  double width;
};

class GridAxis {
 public:
  explicit GridAxis(std::vector<int32_t> positions) : positions_(std::move(positions)) {}

  bool IsUsable() const {
    return !positions_.empty() && std::ranges::is_sorted(positions_) &&
           positions_.front() < positions_.back();
  }
  size_t size() const { return positions_.size(); }
  int32_t operator[](size_t node) const { return positions_[node]; }

  AxisCell Find(int32_t place) const {
    place = std::clamp(place, positions_.front(), positions_.back());
    size_t end = 1;
    while (positions_[end] < place || positions_[end] == positions_[end - 1]) ++end;
    const int32_t start = positions_[end - 1];
    return {end - 1, static_cast<double>(place - start), static_cast<double>(positions_[end] - start)};
  }

 private:
  std::vector<int32_t> positions_;
};

// A grid's values, one an ink for every node; the last axis varies fastest.
struct GridValues {
  std::span<const int32_t> values;
  size_t inks;
};

class TetraInterpolator {
 public:
  // `last_nodes`: of a fourth axis behind these three; 1 without one.
  TetraInterpolator(std::span<const GridAxis> axes, GridValues grid, size_t last_nodes = 1)
      : axes_(axes), grid_(grid) {
    step_[2] = grid.inks * last_nodes;
    step_[1] = step_[2] * axes[2].size();
    step_[0] = step_[1] * axes[1].size();
  }

  // The four corners around a place and their shares.
  struct Corners {
    std::array<size_t, 4> first;  // value, of the first ink
    std::array<double, 4> weight;
  };
  Corners Find(const int32_t* place) const {
    std::array<AxisCell, 3> cell;
    for (size_t i = 0; i < 3; ++i) cell[i] = axes_[i].Find(place[i]);
    // Corners lie on the way from the near one to the far one, along axis a, then b, then c.
    constexpr std::array<std::array<size_t, 3>, 6> kOrders = {
        {{0, 2, 1}, {0, 1, 2}, {1, 0, 2}, {2, 0, 1}, {2, 1, 0}, {1, 2, 0}}};
    const auto falls = [&cell](size_t a, size_t b) {
      return cell[a].offset * cell[b].width >= cell[b].offset * cell[a].width;
    };
    size_t row = 0;
    while (!falls(kOrders[row][0], kOrders[row][1]) || !falls(kOrders[row][1], kOrders[row][2])) ++row;
    const auto [a, b, c] = kOrders[row];
    const auto& [ka, oa, da] = cell[a];
    const auto& [kb, ob, db] = cell[b];
    const auto& [kc, oc, dc] = cell[c];

    const size_t near = ka * step_[a] + kb * step_[b] + kc * step_[c];
    const size_t along_a = near + step_[a], along_ab = along_a + step_[b], far = along_ab + step_[c];
    const double weight_a = (oa * db - ob * da) * dc, weight_ab = (ob * dc - oc * db) * da;
    Corners corners{{near, along_a, along_ab, far}, {(da - oa) * db * dc, weight_a, weight_ab, oc * da * db}};
    if (row % 2 == 1) {  // sums keep their order, and so every bit
      std::swap(corners.first[1], corners.first[2]);
      std::swap(corners.weight[1], corners.weight[2]);
    }
    const double whole = da * db * dc;
    for (double& weight : corners.weight) weight /= whole;
    return corners;
  }

  double Mix(const Corners& corners, size_t value) const {
    double sum = 0;
    for (size_t i = 0; i < 4; ++i) sum += corners.weight[i] * grid_.values[corners.first[i] + value];
    return sum;
  }
  void Evaluate(const int32_t* place, std::span<double> inks) const {
    const Corners corners = Find(place);
    for (size_t ink = 0; ink < grid_.inks; ++ink) inks[ink] = Mix(corners, ink);
  }

 private:
  std::span<const GridAxis> axes_;
  GridValues grid_;
  std::array<size_t, 3> step_;  // values from a node to the next one of an axis
};

class SlicedInterpolator4 {
 public:
  SlicedInterpolator4(std::span<const GridAxis> axes, GridValues grid)
      : last_(axes[3]), inks_(grid.inks), slices_(axes, grid, axes[3].size()) {}

  void Evaluate(const int32_t* place, std::span<double> inks) const {
    const TetraInterpolator::Corners corners = slices_.Find(place);
    const AxisCell cell = last_.Find(place[3]);
    for (size_t ink = 0; ink < inks_; ++ink) {
      const double low = slices_.Mix(corners, cell.node * inks_ + ink);
      if (cell.offset == 0) {
        inks[ink] = low;
        continue;
      }
      const double high = slices_.Mix(corners, (cell.node + 1) * inks_ + ink);
      inks[ink] = (high - low) / cell.width * cell.offset + low;
    }
  }

 private:
  const GridAxis& last_;
  size_t inks_;
  TetraInterpolator slices_;
};

}  // namespace qxhr
