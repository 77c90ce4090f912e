/*
 * Reworks tables whose inputs are CMYK, in place. ConvertToLab recodes output values,
 * ReplaceGreyByBlack trades the other inks for black at an average rate measured in the table
 * itself, and KeepInkPure clears the axis of one ink and lets that change fade into the nodes
 * around it. PreserveBlack depends most on order: it first finds the blacks of the black axis,
 * then uses them to search new inks for the other nodes and the vertex ramps, and refines the grid
 * last. Both functions that move black also scale nodes down to the ink limit.
 */
#include "halftone/icc/four_inks.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "halftone/icc/chain.h"
#include "halftone/icc/error.h"
#include "halftone/icc/ink_search.h"

namespace qxhr::icc {
namespace {

constexpr int32_t kFull = 0xFFFF;

// A node of a table from CMYK to CMYK; K, the last input, varies fastest.
Inks Node(const Clut& link, size_t node) {
  Inks inks;
  std::copy_n(link.values.begin() + 4 * node, 4, inks.begin());
  return inks;
}
void SetNode(Clut& link, size_t node, const Inks& inks) {
  std::copy(inks.begin(), inks.end(), link.values.begin() + 4 * node);
}

void LimitTotalInk(Clut& link, const InkMax& limit) {
  for (size_t node = 0; node < link.values.size() / 4; ++node) {
    Inks inks = Node(link, node);
    const int64_t sum = std::accumulate(inks.begin(), inks.end(), int64_t{0});
    if (sum <= limit.total) continue;
    // One factor for all four inks keeps their proportions: four times 65535 under a limit of
    // 200000 become 50000 each. The product needs 64 bits, and rounding down keeps the sum within
    // the limit.
    for (int32_t& ink : inks) ink = static_cast<int32_t>(int64_t{ink} * limit.total / sum);
    SetNode(link, node, inks);
  }
}

}  // namespace

void ConvertToLab(SampledTable& table, int lab_version) {
  // A table converted before is in Lab and returns here, so a second call does nothing.
  if (table.in_space != kCmyk || table.out_space != kXyz) return;
  constexpr int32_t kOne = 0x7FFF;  // of X, Y and Z, and of the companded values
  std::array<int32_t, 4096> companded;
  for (int i = 0; i < 4096; ++i) companded[i] = static_cast<int32_t>(LabF(i / 4095.0) * kOne);
  const auto compand = [&](double value) {
    const int32_t v = std::max(0, ToInteger(value));
    // Values above white lie past the lookup table and are computed directly.
    if (v > kOne) return static_cast<int32_t>(LabF(v / double{kOne}) * kOne);
    // The upper bits of v * 4095 choose the entry, the lower ones give a 14-bit weight towards the
    // next. Even v = 0x7FFF ends at i = 4094, so i + 1 stays inside the table.
    const int32_t place = v * 4095, i = place >> 15, weight = (place & 0x7FFF) >> 1;
    return ((0x4000 - weight) * companded[i] + weight * companded[i + 1]) >> 14;
  };
  for (size_t i = 0; i < table.values.size(); i += 3) {
    int32_t* value = &table.values[i];
    const int32_t x = compand(value[0] / kD50[0]), y = compand(value[1]), z = compand(value[2] / kD50[2]);
    // L is 116 y - 16 on a scale where 100 is 0xFFFF, hence 594 / 256 for 2.32 and 10486 for the
    // 16. White comes to 65544 and relies on the clamp below. Equal x, y and z leave a and b in
    // the middle, at 0x7FFF.
    const Triple lab = {((y * 594 + 128) >> 8) - 10486, ((x - y) * 500 >> 7) + kOne,
                        ((y - z) * 200 >> 7) + kOne};
    for (int k = 0; k < 3; ++k) {
      // In version 2, 100 is 0xFF00: 65535 * 256 / 257 = 65280.
      value[k] = lab_version == 2 ? std::clamp(lab[k] * 256 / 257, 0, 0xFF00) : std::clamp(lab[k], 0, kFull);
    }
  }
  table.out_space = kLab;
}

void ReplaceGreyByBlack(SampledTable& link, const InkMax& limit) {
  const int blacks = link.grid[3];
  const size_t nodes = link.values.size() / 4;
  const auto columns = static_cast<double>(nodes / blacks);

  // How much the other inks change for a step of black, on average over all columns.
  std::array<double, 3> change{};
  // Rounds to 8 bits, so that tiny changes count as none and do not give wild quotients.
  const auto rounded = [](int32_t difference) { return (difference + 128) >> 8; };
  for (size_t column = 0; column < nodes; column += blacks) {
    for (int ink = 0; ink < 3; ++ink) {
      double sum = 0;
      int count = 0;
      for (int k = 1; k < blacks; ++k) {
        const Inks lower = Node(link, column + k - 1), upper = Node(link, column + k);
        const double black = rounded(upper[3] - lower[3]), other = rounded(upper[ink] - lower[ink]);
        if (black == 0 || other == 0) continue;
        sum += other / black;
        ++count;
      }
      // A column without a usable step adds nothing but still counts in the division by columns,
      // which draws the average towards 0.
      if (count) change[ink] += sum / count;
    }
  }
  for (double& sum : change) sum /= columns;

  for (size_t column = blacks; column < nodes; column += blacks) {  // pure black stays
    constexpr double kVisibleSlope = 768;
    // Finds the first node where black has risen by more than 768 a node on average from paper, or
    // else takes the last. Below it a straight ramp replaces the black: with 0 up to node 4 and
    // 16382 at node 5, the ramp rises by 3276.4 a node and node 2 gets about 6553.
    int start = 1;
    const auto slope = [&](int k) { return Node(link, column + k)[3] / static_cast<double>(k); };
    while (start < blacks - 1 && slope(start) <= kVisibleSlope) ++start;
    const double ramp = slope(start);
    for (int k = 0; k < blacks; ++k) {
      Inks inks = Node(link, column + k);
      // From start on black is merely capped, so for a black up to 0xFFFF the amounts below are 0.
      const int32_t black = k < start ? ToInteger(k * ramp) : std::min(inks[3], kFull);
      Triple removed;
      bool enough = true;
      for (int ink = 0; ink < 3; ++ink) {
        const double amount = change[ink] * (black - inks[3]);
        removed[ink] = ToInteger(amount + 0.5);
        enough &= inks[ink] >= ToInteger(amount);
      }
      // If one ink has less than it should lose, all three lose the same, the smallest of them: of
      // 300, 5000 and 7000, each gives up 300.
      if (!enough) removed.fill(std::min({inks[0], inks[1], inks[2]}));
      for (int ink = 0; ink < 3; ++ink) inks[ink] = std::clamp(inks[ink] - removed[ink], 0, kFull);
      inks[3] = black;
      SetNode(link, column + k, inks);
    }
  }
  LimitTotalInk(link, limit);
}

namespace {

// The corrections of PreserveBlack, in the order of its calls.
class BlackKeeper {
 public:
  BlackKeeper(const Clut& printer, SampledTable& link, const InkMax& limit)
      : printer_(printer), link_(link), search_(printer, limit.total) {}

  // Black alone prints as black alone, and as light as before.
  void MatchBlackAxis() {
    const auto lightness = [&](const std::array<double, 4>& inks) { return Interpolate(printer_, inks)[0]; };
    std::array<double, kNodes> ramp;
    for (int i = 0; i < kNodes; ++i) ramp[i] = lightness({0, 0, 0, i / double{kLast}});
    for (int i = 0; i < kNodes; ++i) {
      std::array<double, 4> inks;
      // As K varies fastest, nodes 0 to 8 are the axis on which the other inputs are 0.
      for (int k = 0; k < 4; ++k) inks[k] = Node(link_, i)[k] / double{kFull};
      const double l = lightness(inks);
      // The estimate from the inks serves where no step of the ramp encloses l.
      double black = l > ramp[0] ? 0 : l < ramp[kLast] ? 1 : (inks[0] + inks[1] + inks[2]) / 3 + inks[3];
      for (int j = 0; j < kLast; ++j) {
        // The strict comparison with ramp[j + 1] keeps the divisor above 0. An l midway between
        // ramp[2] and ramp[3] gives (0.5 * 3 + 0.5 * 2) / 8 = 0.3125.
        if (ramp[j + 1] >= l || l > ramp[j]) continue;
        const double lighter = (l - ramp[j + 1]) / (ramp[j] - ramp[j + 1]);
        black = ((1 - lighter) * (j + 1) + lighter * j) / kLast;
        break;
      }
      black_[i] = i == 0 ? 0 : static_cast<int32_t>(std::clamp(black, 0.0, 1.0) * kFull);
      SetNode(link_, i, {0, 0, 0, black_[i]});
    }
    // Spreads 9 nodes over 17 entries: even ones take a node's black, odd ones the mean of two, so
    // entry 5 lies between nodes 2 and 3.
    for (int i = 0; i < 17; ++i) {
      link_.vertex_ramps[0][i] = {0, 0, 0, (black_[(i + 1) / 2] + black_[i / 2]) / 2};
    }
  }

  void RebuildNodes() {
    size_t node = 0;
    for (int c = 0; c < kNodes; ++c) {
      for (int m = 0; m < kNodes; ++m) {
        for (int y = 0; y < kNodes; ++y) {
          const double from_axis = std::sqrt(c * c + m * m + y * y);
          // node also advances on the black axis, whose nodes stay as MatchBlackAxis set them.
          for (int k = 0; k < kNodes; ++k, ++node) {
            if (from_axis > 0) Rebuild(node, from_axis, k);
          }
        }
      }
    }
  }

  void RebuildVertexRamps() {
    for (int set = 1; set < 8; ++set) {
      const int raised = (set & 1) + (set >> 1 & 1) + (set >> 2);
      // With all three bits set the entry's own black counts for 0.125, and seven eighths come
      // from the ramp of black alone. With fewer bits its own counts for less.
      const double own = 0.125 * std::sqrt(raised / 3.0);
      for (int i = 1; i < 17; ++i) {
        Inks& inks = link_.vertex_ramps[set][i];
        if (inks[3] <= 0) continue;
        const double black = (1 - own) * link_.vertex_ramps[0][i][3] + own * inks[3];
        // The inks are taken without asking whether the search reached the colour.
        const Triple found = search_.Find(search_.LabOf(inks), black).inks;
        inks = {found[0], found[1], found[2], static_cast<int32_t>(black)};
      }
    }
  }

 private:
  static constexpr int kNodes = 9, kLast = 8;

  // Looks for inks of the same colour, with a black between the axis's and the node's own: near the axis it
  // begins with the first, and every attempt goes on towards the second, whose inks are known. `from_axis` is
  // at least 1, so that few attempts get there.
  void Rebuild(size_t node, double from_axis, int k) {
    const Inks own = Node(link_, node);
    const Triple lab = search_.LabOf(own);
    // Without black in the input the result has none either, however near the search comes to the
    // colour.
    if (k == 0) {
      const Triple inks = search_.Find(lab, 0).inks;
      return SetNode(link_, node, {inks[0], inks[1], inks[2], 0});
    }
    for (int attempt = 0;; ++attempt) {
      // One step off the axis, share begins at 1 / (1 + e^3), about 0.05, and passes 0.98 at
      // attempt 18. From 8 steps off it is past that at once, so the node keeps its own inks.
      const double share = 1 / (1 + std::exp(4 - (0.4 * attempt + 1) * from_axis));
      if (share > 0.98) return SetNode(link_, node, {own[0], own[1], own[2], std::max(0, own[3])});
      const double black = std::max(0.0, black_[k] * (1 - share) + own[3] * share);
      const auto [inks, reached] = search_.Find(lab, black);
      if (reached) return SetNode(link_, node, {inks[0], inks[1], inks[2], static_cast<int32_t>(black)});
    }
  }

  const Clut& printer_;
  SampledTable& link_;
  InkSearch search_;
  std::array<int32_t, kNodes> black_{};  // of the axis of black alone
};

// From 9 nodes an axis to 17.
void Refine(SampledTable& link) {
  const ClutReader reader(link);
  std::vector<int32_t> values(4 * 17 * 17 * 17 * 17);
  int32_t* out = values.data();
  Inks in;
  // Two steps of 4096 span one of the eight old steps, so every second position falls on an old
  // node.
  for (in[0] = 0; in[0] <= 0x10000; in[0] += 4096) {
    for (in[1] = 0; in[1] <= 0x10000; in[1] += 4096) {
      for (in[2] = 0; in[2] <= 0x10000; in[2] += 4096) {
        for (in[3] = 0; in[3] <= 0x10000; in[3] += 4096, out += 4) reader.FourInputs(in.data(), out);
      }
    }
  }
  link.values = std::move(values);
  link.grid.assign(4, 17);
}

}  // namespace

void PreserveBlack(const SampledTable& output_to_lab, SampledTable& link, const InkMax& limit) {
  // The node numbers in BlackKeeper hold for 9 nodes an axis only, so this is checked before link
  // changes.
  if (output_to_lab.grid != std::vector<int32_t>(4, 17) || link.grid != std::vector<int32_t>(4, 9)) {
    throw CmmError(CMM_ERR_CURVE);
  }
  BlackKeeper keeper(output_to_lab, link, limit);
  keeper.MatchBlackAxis();
  keeper.RebuildNodes();
  keeper.RebuildVertexRamps();
  // Works on the 9-node grid; nodes that Refine interpolates between limited ones stay within the
  // limit too, apart from rounding.
  LimitTotalInk(link, limit);
  Refine(link);
}

void KeepInkPure(int ink, SampledTable& link) {
  if (link.in_space != kCmyk || link.out_space != kCmyk) throw CmmError(CMM_ERR_CURVE);
  const std::vector<size_t> strides = Strides(link);
  const int last = link.grid[ink] - 1;
  // Strides count values, not nodes, so adding ink picks out that ink's own amount at full input.
  const double solid = link.values[last * strides[ink] + ink] / double{kFull};
  // Lifts the solid ink towards full, by a tenth at most: 0.95 gets a boost of about 1.053, 0.5
  // gets 1.1 and not 2.
  const double boost = solid > 0 ? std::clamp(1 / solid, 1.0, 1.1) : 1;

  for (int i = 0; i <= last; ++i) {
    int32_t* node = &link.values[i * strides[ink]];
    const double own = i == 0 ? 0 : std::clamp(boost * (node[ink] / double{kFull}), 0.0, 1.0);
    std::fill_n(node, 4, 0);
    node[ink] = static_cast<int32_t>(own * kFull);
  }

  // Around the axis the change fades out, as far as the ink is from paper and at most 4 nodes.
  for (int i = 1; i <= last; ++i) {
    const double reach = std::min(i, 4);
    // Three digits of base 4, one for each other axis. Step 0 would be the ink's own axis, which
    // is already done.
    for (int step = 1; step < 4 * 4 * 4; ++step) {
      const std::array steps = {step / 16, step / 4 % 4, step % 4};  // along the other three axes
      double squares = 0;
      size_t offset = i * strides[ink];
      for (int k = 0; k < 3; ++k) {
        squares += steps[k] * steps[k];
        offset += steps[k] * strides[(ink + 1 + k) % 4];
      }
      const double away = std::sqrt(squares);
      // What passes has fewer than i steps on each axis, so it stays inside the grid if the other
      // axes have at least as many nodes.
      if (away >= reach) continue;
      // Runs from 0 on the axis to 1 at reach: one node away with a reach of 4 gives (8 - 1) * 1 /
      // 16 = 0.4375. The other inks are scaled by it, while the boost of the ink itself sinks to
      // 1.
      const double kept = (2 * reach - away) * away / (reach * reach);
      for (int k = 0; k < 4; ++k) {
        const double factor = k == ink ? (1 - kept) * (boost - 1) + 1 : kept;
        int32_t& value = link.values[offset + k];
        value = std::clamp(ToInteger(value * factor), 0, kFull);
      }
    }
  }
}

}  // namespace qxhr::icc
