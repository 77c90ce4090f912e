/*
 * Turns a chain of colour stages into a table by running it at each node of a grid. SampleStages
 * gets the nodes from the request, visits them through ForEachNode in the order of the table's
 * layout and brings the results to the table's width with NodeScale; for a gamut check it stores
 * one distance per node instead. PlaceGridByResponse fills request.positions, so it has to run
 * before the sampling that uses them. NeutraliseGreyAxis reworks a finished table, and FindInkMax
 * searches the last table of a chain.
 */
#include "halftone/icc/sampler.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "halftone/icc/error.h"

namespace qxhr::icc {
namespace {

// From a stage's value to a node's, and back.
class NodeScale {
 public:
  // value_bits must be below kStageBits, as ToNode shifts by shift_ - 1.
  explicit NodeScale(const GridRequest& request)
      : shift_(kStageBits - request.value_bits),
        most_((1 << request.value_bits) - 1),
        least_(request.type == SampleType::kSigned32 ? -most_ : 0) {}

  int32_t ToNode(int32_t value) const {
    // The stage value 1 << kStageBits comes to 256 in 8 bits and is held at 255. Cut neither
    // rounds nor clamps.
    return static_cast<int32_t>(
        std::clamp<int64_t>((int64_t{value} + (1 << (shift_ - 1))) >> shift_, least_, most_));
  }
  int32_t ToStage(int32_t value) const { return value << shift_; }
  int32_t Cut(int32_t value) const { return value >> shift_; }

 private:
  int shift_, most_, least_;
};

// The inputs' values at the nodes of their axes.
std::vector<std::vector<int32_t>> Coordinates(const GridRequest& request) {
  std::vector<std::vector<int32_t>> axes(request.grid.size());
  for (size_t j = 0; j < axes.size(); ++j) {
    // Needs at least two nodes per axis. The division cuts, so with four nodes the last lies just
    // below 1 << kStageBits.
    const int32_t step = (1 << kStageBits) / (request.grid[j] - 1);
    for (int32_t i = 0; i < request.grid[j]; ++i) {
      axes[j].push_back(request.positions.empty()
                            ? step * i
                            : request.positions[j][i] << (kStageBits - request.value_bits));
    }
  }
  return axes;
}

// Calls `visit` with the colour of every node, the last input varying fastest.
template <class Visit>
void ForEachNode(const GridRequest& request, Visit visit) {
  const auto axes = Coordinates(request);
  std::vector<int32_t> index(axes.size());
  for (;;) {
    Colour colour{};
    for (size_t j = 0; j < axes.size(); ++j) colour[j] = axes[j][index[j]];
    visit(colour);
    // Counts like an odometer. On a grid of 2 by 3, index (0, 2) overflows its last axis, which
    // returns to 0 and moves the first one on: (1, 0). When the first axis overflows too, j is 0
    // and all nodes are done.
    size_t j = axes.size();
    while (j > 0 && ++index[j - 1] == request.grid[j - 1]) index[--j] = 0;
    if (j == 0) return;
  }
}

// How far colours move from the connection space through the last profile and back, in 16-bit Lab.
class GamutCheck {
 public:
  GamutCheck(const GridRequest& request, std::span<const CmmStage> stages, const ChainUse& use)
      : scale_(request), stages_(stages), first_(request.first_plan_stages), chain_(stages, use) {}

  // Works on its own copy, since the chain runs in place. The distance is cut: differences of 1, 1
  // and 1 give 1.73 and return 1.
  int32_t operator()(Colour colour) {
    Colour before = colour;  // for a single profile the caller's Lab
    for (int32_t& value : before) value = scale_.Cut(value);
    if (first_ > 0) {
      chain_.Run(colour, 0, first_);
      before = Lab(colour, stages_[first_].in, stages_[first_].version);
    }
    chain_.Run(colour, first_, stages_.size());
    const Colour after = Lab(colour, stages_.back().out, stages_.back().version);
    double sum = 0;
    for (int k = 0; k < 3; ++k) sum += std::pow(before[k] - after[k], 2.0);
    return static_cast<int32_t>(std::sqrt(sum));
  }

 private:
  Colour Lab(Colour colour, Space space, int version) const {
    // XYZ is rounded and clamped as well, so XyzToLab starts from the value that a table would
    // hold.
    for (int32_t& value : colour) value = scale_.ToNode(value);
    if (space != kXyz) return colour;
    for (int32_t& value : colour) value = scale_.ToStage(value);
    XyzToLab(colour, version);
    for (int32_t& value : colour) value = scale_.Cut(value);
    return colour;
  }

  NodeScale scale_;
  std::span<const CmmStage> stages_;
  size_t first_;
  Chain chain_;
};

void SampleVertexRamps(SampledTable& table, const NodeScale& scale, std::span<const CmmStage> stages) {
  constexpr int kSixteenth = kStageBits - 4;
  Chain chain(stages);
  for (int set = 0; set < 8; ++set) {
    for (int black = 0; black <= 16; ++black) {
      Colour colour{(set >> 2 & 1) << kSixteenth, (set >> 1 & 1) << kSixteenth, (set & 1) << kSixteenth,
                    black << kSixteenth};
      chain.Run(colour);
      for (int k = 0; k < 4; ++k) table.vertex_ramps[set][black][k] = scale.ToNode(colour[k]);
    }
  }
}

// Three corners of a cell on the grey axis, the same number of inputs up in each, with their values in 8
// bits. Moves what their channels sum to onto the channels' mean.
void Balance(std::array<std::array<int32_t, 3>, 8>& cell, const std::array<int, 3>& corners) {
  std::array<int32_t, 3> sums{};
  for (int corner : corners) {
    for (int k = 0; k < 3; ++k) sums[k] += cell[corner][k];
  }
  const auto mean = static_cast<int32_t>((sums[0] + sums[1] + sums[2]) / 3.0 + 0.5);
  for (int k = 0; k < 3; ++k) {
    // Sums of 300, 310 and 320 have the mean 310. The first channel's excess is -10: each corner
    // gains 3 and one corner the last 1, as the remainder has the sign of the excess.
    const int32_t excess = sums[k] - mean;
    for (int corner : corners) cell[corner][k] -= excess / 3;
    // The rest comes from the corner that is furthest on the wrong side of its grey.
    const auto below_grey = [&](int corner) { return cell[corner >> k & 1 ? 7 : 0][k] - cell[corner][k]; };
    const auto [nearest, furthest] = std::pair(std::ranges::min_element(corners, {}, below_grey),
                                               std::ranges::max_element(corners, {}, below_grey));
    cell[excess < 0 ? *furthest : *nearest][k] -= excess % 3;

    // What a corner cannot hold goes to the first of the others that can.
    for (int corner : corners) {
      int32_t& value = cell[corner][k];
      // At 260 the rest is 5: this corner keeps 255 and the first other one at 250 or less takes
      // the 5. If none can, it is dropped.
      const int32_t rest = value - std::clamp(value, 0, 255);
      if (rest == 0) continue;
      value -= rest;
      for (int other : corners) {
        int32_t& taker = cell[other][k];
        if (other == corner || (rest < 0 ? taker + rest <= 0 : taker + rest > 255)) continue;
        taker += rest;
        break;
      }
    }
  }
}

}  // namespace

SampledTable SampleStages(const GridRequest& request, std::span<const CmmStage> stages, const ChainUse& use) {
  const NodeScale scale(request);
  SampledTable table;
  table.grid = request.grid;
  table.positions = request.positions;
  table.type = request.type;
  table.value_bits = request.value_bits;
  table.in_space = use.in == kLab ? kLab : stages.front().in;
  table.out_space = use.gamut_check ? kGrey : use.out == kLab ? kLab : stages.back().out;
  table.outputs = SpaceChannels(table.out_space);
  table.values.reserve(std::accumulate(table.grid.begin(), table.grid.end(), size_t{1} * table.outputs,
                                       std::multiplies<size_t>()));
  if (use.gamut_check) {
    GamutCheck distance(request, stages, use);
    ForEachNode(request, [&](const Colour& colour) { table.values.push_back(distance(colour)); });
    return table;
  }

  Chain chain(stages, use);
  // The chain may overwrite the colour, as ForEachNode makes a new one for each node.
  ForEachNode(request, [&](Colour& colour) {
    chain.Run(colour);
    for (int k = 0; k < table.outputs; ++k) table.values.push_back(scale.ToNode(colour[k]));
  });
  if (request.vertex_ramps) SampleVertexRamps(table, scale, stages);
  if (request.neutral_greys && table.in_space == kRgb && table.out_space == kRgb) NeutraliseGreyAxis(table);
  return table;
}

void NeutraliseGreyAxis(Clut& table) {
  const int shift = table.type == SampleType::kUnsigned8 ? 0 : 8;
  const std::vector<size_t> strides = Strides(table);
  // One step up on all three axes at once. The loops go by grid[0] alone, so the three axes must
  // have equally many nodes.
  const size_t diagonal = strides[0] + strides[1] + strides[2];
  for (int i = 0; i < table.grid[0]; ++i) {
    const int32_t* grey = &table.values[i * diagonal];
    // A single grey whose channels differ in the upper 8 bits leaves the whole table as it was,
    // since nothing is written yet.
    if (grey[0] >> shift != grey[1] >> shift || grey[0] >> shift != grey[2] >> shift) return;
  }
  for (int i = 0; i + 1 < table.grid[0]; ++i) {
    std::array<int32_t*, 8> nodes;
    std::array<std::array<int32_t, 3>, 8> cell;
    for (int c = 0; c < 8; ++c) {
      nodes[c] = &table.values[i * diagonal];
      for (int j = 0; j < 3; ++j) nodes[c] += (c >> j & 1) * strides[j];
      for (int k = 0; k < 3; ++k) cell[c][k] = nodes[c][k] >> shift;
    }
    // First the corners with one input up, then those with two. Corners 0 and 7 are the greys to
    // compare with; neighbouring cells share just such a grey, so no cell disturbs another's
    // corners.
    Balance(cell, {1, 2, 4});
    Balance(cell, {3, 5, 6});
    for (int c = 0; c < 8; ++c) {
      // In 16 bits the low byte is lost, on the greys too; 255 becomes 0xFFFF, as 0xFF00 would
      // fall short of the end.
      for (int k = 0; k < 3; ++k) nodes[c][k] = shift && cell[c][k] == 255 ? 0xFFFF : cell[c][k] << shift;
    }
  }
}

InkMax FindInkMax(std::span<const CmmStage> stages) {
  const Clut* table = nullptr;
  for (const CmmStage& stage : stages) {
    if (const Clut* clut = stage.As<Clut>()) table = clut;
  }
  // The last table of the chain counts, and it must have four outputs; a chain without a table
  // throws too.
  if (!table || table->outputs != 4) throw CmmError(CMM_ERR_CURVE);
  InkMax max;
  for (size_t node = 0; node < table->values.size(); node += 4) {
    const int32_t* inks = &table->values[node];
    const int32_t total = inks[0] + inks[1] + inks[2] + inks[3];
    // Of nodes with equal totals the first stays.
    if (total > max.total) max = {{inks[0], inks[1], inks[2], inks[3]}, total};
  }
  return max;
}

void PlaceGridByResponse(GridRequest& request, std::span<const CmmStage> stages) {
  const auto response = GreyResponse(stages);
  std::array<int32_t, 256> mean{};
  for (size_t i = 0; i < mean.size(); ++i) mean[i] = (response[0][i] + response[1][i] + response[2][i]) / 3;
  // Level stretches pass as rising. One channel that falls anywhere makes the nodes uniform on all
  // axes.
  const bool rises =
      std::ranges::all_of(response, [](const auto& curve) { return std::ranges::is_sorted(curve); });

  request.positions.clear();
  for (int32_t count : request.grid) {
    std::vector<int32_t> nodes = rises ? PlaceNodesByCurve(count, mean) : UniformNodes(count);
    if (request.type != SampleType::kUnsigned8) {
      for (int32_t& node : nodes) node <<= 8;
      // 255 shifted is 0xFF00, so the last node is moved to the end of the range.
      nodes.back() = 0xFFFF;
    }
    request.positions.push_back(std::move(nodes));
  }
}

std::vector<int32_t> UniformNodes(int count) {
  std::vector<int32_t> nodes(count);
  // Needs a count of at least 2. Five nodes come to 0, 64, 128, 192 and 256, the last of which
  // then becomes 255.
  for (int i = 0; i < count; ++i) nodes[i] = static_cast<int32_t>(256.0 / (count - 1) * i + 0.5);
  nodes.back() = 255;
  return nodes;
}

std::vector<int32_t> PlaceNodesByCurve(int count, std::span<const int32_t> response) {
  // Where the response reaches a level of 8 bits.
  const auto reaches = [&](int32_t level) {
    const int32_t y = level << 8;
    for (int32_t k = 0; k + 1 < static_cast<int32_t>(response.size()); ++k) {
      const int32_t low = response[k], high = response[k + 1];
      // Flat pieces are passed over, as they would divide by zero. Level 64 is y = 16384; between
      // 16000 at k = 10 and 17000 the fraction is 98, and (2560 + 98 + 128) >> 8 gives 10.
      if (low <= y && y <= high && low < high)
        return std::min((256 * k + (y - low) * 256 / (high - low) + 128) >> 8, 255);
    }
    return 0;
  };
  std::vector<int32_t> nodes = UniformNodes(count);
  for (int i = 1; i + 1 < count; ++i) nodes[i] = reaches(nodes[i]);

  // Nodes that crowd both neighbours, or repeat, go where they are missing most.
  const int32_t crowded = 256 / (count - 1) / 4;
  std::vector<int32_t> kept = {nodes[0]};
  bool removed = false;
  for (int i = 1; i < count; ++i) {
    // A node can go only if the one before it stayed, so two in a row are never dropped; the last
    // node always stays.
    removed = !removed && i + 1 < count && std::abs(nodes[i] - nodes[i - 1]) < crowded &&
              std::abs(nodes[i + 1] - nodes[i]) < crowded;
    if (!removed) kept.push_back(nodes[i]);
  }
  // Levels that the response does not reach came back as 0, so the nodes may be out of order or
  // repeat.
  std::ranges::sort(kept);
  kept.erase(std::unique(kept.begin(), kept.end()), kept.end());
  while (kept.size() < nodes.size()) {
    size_t widest = 1;
    for (size_t i = 2; i < kept.size(); ++i) {
      if (kept[i] - kept[i - 1] > kept[widest] - kept[widest - 1]) widest = i;
    }
    // The ends 0 and 255 were kept, so there is a gap to split. One from 64 to 128 gets 96.
    kept.insert(kept.begin() + widest, (kept[widest - 1] + kept[widest] + 1) >> 1);
  }
  // A gap of 1 has no room, as 5 and 6 give 6 again; nodes that repeat like this are replaced by
  // uniform ones.
  return std::ranges::adjacent_find(kept, std::greater_equal()) == kept.end() ? kept : UniformNodes(count);
}

}  // namespace qxhr::icc
