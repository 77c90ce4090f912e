/*
 * Prepares one step of a transform for the sample widths of a given pair of buffers, so that rows
 * can work from lookups. PrepareStep branches on the kind: a table gets cells that place samples
 * between its nodes, a matrix gets sampled curves and rounded rows, grey steps are sampled into a
 * table of their own, and the rest becomes a chain. PrepareSearch samples the CMYK to Lab
 * direction for a search through it. The caller must set the bits of `step.in` and `step.out`
 * before PrepareStep, since table sizes and rounding depend on them. `step.table` points either
 * into the source, which must then outlive the step, or to `own_table`.
 */
#include "halftone/icc/step.h"

#include <algorithm>
#include <cmath>

#include "halftone/icc/error.h"
#include "halftone/icc/transform.h"

namespace qxhr::icc {
namespace {

// Quality 0 takes the nearest node for three or four inputs. Tetrahedra need RGB input and quality
// 1, or a higher quality with CMM_OPTION_KEEP_GREYS. Everything else is linear, such as CMYK input
// at quality 1 or six outputs at any quality.
Method MethodOf(const Transform& transform, const SampledTable& table) {
  const int n = table.inputs(), m = table.outputs;
  const bool usual = m == 1 || m == 3 || m == 4;
  const bool fast = transform.options.flags & CMM_OPTION_KEEP_GREYS;
  if (transform.quality == 0 && usual && (n == 3 || n == 4)) return Method::kNearest;
  if ((transform.quality == 1 || (transform.quality != 0 && fast)) && usual && table.in_space == kRgb) {
    return Method::kTetrahedral;
  }
  return Method::kLinear;
}

// Where an axis has its nodes, in samples of `bits`.
std::vector<int32_t> NodeSamples(const SampledTable& table, int input, int bits) {
  const double full = std::exp2(table.value_bits);
  const int32_t count = table.grid[input], last = static_cast<int32_t>(full) - 1;
  // One node has no way to a next one, and the spacing below would divide by zero.
  if (count < 2) throw CmmError(CMM_ERR_PARAM);
  std::vector<int32_t> nodes(count);
  if (table.positions.empty()) {
    // The last node comes out at `full`, one past the largest value; the end is set right below.
    for (int32_t j = 0; j < count; ++j) nodes[j] = static_cast<int32_t>(full / (count - 1) * j);
  } else {
    nodes = table.positions[input];
    // Looks for a neighbour that is equal or smaller, so duplicates are refused too.
    const bool rises = std::ranges::adjacent_find(nodes, std::greater_equal()) == nodes.end();
    if (!rises || nodes.front() != 0 || nodes.back() != last) throw CmmError(CMM_ERR_PARAM);
  }
  for (int32_t& node : nodes) node = static_cast<int32_t>(node * (std::exp2(bits) / full) + 0.5);
  nodes.front() = 0;
  // Pinned, because scaling can miss the ends: with 17 even nodes and 8 bits the steps are 0, 16,
  // ... 240 and then 256, which has to be 255.
  nodes.back() = (1 << bits) - 1;
  return nodes;
}

std::vector<Cell> CellsOf(const SampledTable& table, int input, Method method, int bits) {
  const bool nearest = method == Method::kNearest;  // reads the high byte alone
  const std::vector<int32_t> nodes = NodeSamples(table, input, nearest ? 8 : bits);
  const int32_t top = nodes.back();
  const auto last = static_cast<uint16_t>(nodes.size() - 1);
  std::vector<Cell> cells(top + 1);
  for (uint16_t c = 0; c < last; ++c) {
    // Nodes that round to the same sample give a width of 0; the inner loop then skips the cell
    // and its division.
    const int32_t width = nodes[c + 1] - nodes[c];
    for (int32_t m = 0; m < width; ++m) {
      // With 17 even nodes and 8 bits, sample 20 lies 4 of 16 behind node 1. That makes 255 * 4 /
      // 16 = 63 for the nearest method and 63.75, rounded to 64, for the others.
      const int32_t fraction =
          nearest ? 255 * m / width : static_cast<int32_t>(static_cast<double>(m) / width * top + 0.5);
      cells[nodes[c] + m] = {c, static_cast<uint16_t>(fraction)};
    }
  }
  // The largest sample sits on the last node. The nearest method may name that node itself, {16,
  // 0} of 17; the others read a next node as well, so they get the one before with the full
  // fraction, {15, 255}.
  if (nearest) {
    cells[top] = {last, 0};
  } else {
    cells[top] = {static_cast<uint16_t>(last - 1), static_cast<uint16_t>(top)};
  }
  return cells;
}

void PrepareTable(const Transform& transform, const SampledTable& table, Step& step) {
  step.table = &table;
  step.method = MethodOf(transform, table);
  step.inputs = table.inputs();
  step.outputs = table.outputs;
  if (table.values.empty()) return;  // more inputs than rows read
  const auto alike = [](const auto& axes) {
    return std::ranges::adjacent_find(axes, std::not_equal_to()) == axes.end();
  };
  // Even axes have no positions, which count as alike, so equal grid counts are enough to share
  // one set of cells.
  const int axes = alike(table.grid) && alike(table.positions) ? 1 : step.inputs;
  for (int k = 0; k < axes; ++k) {
    step.cells.push_back(CellsOf(table, k, step.method, step.in.bits));
  }
}

// One entry for each value of `in_bits`, or for all of 16 where the curve ends below.
std::vector<uint16_t> Sampled(const Curve& curve, size_t entries, int in_bits, int out_bits) {
  // Two nodes from 0 to 65535 are a straight line, used for a curve that is neither table nor
  // function. Reading it still converts from `in_bits` to `out_bits`.
  Clut table{.grid = {2}, .outputs = 1, .values = {0, 0xFFFF}};
  if (curve.kind == Curve::kTable) {
    table.grid = {static_cast<int32_t>(curve.table.size())};
    table.values = curve.table;
  }
  ClutReader reader(table);
  std::vector<uint16_t> sampled(entries);
  for (int32_t i = 0; i < static_cast<int32_t>(entries); ++i) {
    int32_t value = 0;
    if (curve.kind == Curve::kFunction) {
      value = EvaluateFunction(curve.function, i, in_bits, out_bits);
    } else {
      reader.Multilinear({in_bits, out_bits, &i, &value});
    }
    // Clamped first, as a value outside 16 bits would wrap around in the cast.
    sampled[i] = static_cast<uint16_t>(std::clamp(value, 0, 0xFFFF));
  }
  return sampled;
}

// The matrix as rows apply it: entries in steps of 2^-14, or coarser where one reaches 2.
Matrix3 InSteps(Matrix3 rows) {
  double largest = 0;
  for (const auto& row : rows) {
    for (double x : row) largest = std::max(largest, std::abs(x));
  }
  const int coarser = largest < 2 ? 0 : largest < 4 ? 1 : 2;
  for (auto& row : rows) {
    for (double& x : row) {
      // The shift by two drops a remainder, so half of its divisor is added before. Where the
      // largest entry is 5, 0.1 gives 1638.4 + 0.5 + 2, shifted to 410 steps of 2^-12; without the
      // 2 it would be 409.
      const double steps = x * 16384 + (x < 0 ? -0.5 : 0.5) + (coarser == 2 ? 2 : 0);
      x = (ToInteger(steps) >> coarser) / std::exp2(14 - coarser);
    }
  }
  return rows;
}

void PrepareMatrix(const Transform& transform, std::span<const CmmStage> stages, Step& step) {
  // White is 32768 in the connection space, and 65535 on a device.
  const bool to_pcs = stages.back().out == kXyz, from_pcs = stages.front().in == kXyz;
  const int between = to_pcs || from_pcs ? 15 : 16, out_bits = to_pcs ? 15 : 16;
  MatrixStep& matrix = step.matrix;
  matrix.lab_in = from_pcs && transform.Use().in == kLab;
  matrix.lab_out = to_pcs && transform.Use().out == kLab;

  const size_t samples = size_t{1} << step.in.bits;
  std::vector<uint16_t> identity(0x10000), widened(samples);
  for (size_t i = 0; i < identity.size(); ++i) identity[i] = static_cast<uint16_t>(i);
  // Times 257 spreads bytes over the full range: 255 becomes 65535.
  for (size_t i = 0; i < samples; ++i) widened[i] = static_cast<uint16_t>(step.in.bits == 8 ? i * 257 : i);
  // Where no stage has curves, these change the scale beside the connection space as sampled ones do.
  matrix.in_curves.assign(3, to_pcs ? Sampled({}, samples, step.in.bits, between) : widened);
  matrix.out_curves.assign(3, from_pcs ? Sampled({}, identity.size(), between, out_bits) : identity);

  const Matrix3* first = nullptr;
  for (const CmmStage& stage : stages) {
    if (const Curves* curves = stage.As<Curves>()) {
      for (int k = 0; k < 3; ++k) {
        // Curves at the front work on samples, later ones on the 16-bit values behind the matrix,
        // so the two tables differ in size and bits.
        if (&stage == &stages.front()) {
          matrix.in_curves[k] = Sampled((*curves)[k], samples, step.in.bits, between);
        } else {
          matrix.out_curves[k] = Sampled((*curves)[k], identity.size(), between, out_bits);
        }
      }
    } else if (const Matrix* next = stage.As<Matrix>()) {
      // From device to device there is a matrix into XYZ and one out of it; their product lets
      // rows multiply once.
      matrix.rows = first ? MultiplyMatrices(*first, next->rows) : next->rows;
      first = &next->rows;
    }
  }
  // Rounded after the product, so that the factors' own rounding doesn't add up.
  matrix.rows = InSteps(matrix.rows);
  if (step.in.bits == 8 && step.out.bits == 8) return;  // whole steps, unbalanced
  if (to_pcs) matrix.rows = BalanceRgbToXyz(matrix.rows);
  if (from_pcs) matrix.rows = BalanceXyzToRgb(matrix.rows);
}

}  // namespace

void PrepareStep(const Transform& transform, const TransformStep& source, Step& step) {
  if (source.kind == StepKind::kTable) return PrepareTable(transform, source.table, step);

  const std::span<const CmmStage> stages = source.stages;
  step.inputs = SpaceChannels(stages.front().in);
  step.outputs = SpaceChannels(stages.back().out);
  if (source.kind == StepKind::kMatrix) {
    step.method = Method::kMatrix;
    PrepareMatrix(transform, stages, step);
  } else if (source.kind == StepKind::kGrey) {
    step.method = Method::kDirect;
    // One node for each possible sample, 256 or 65536, so a row looks values up without
    // interpolating.
    step.own_table = std::make_unique<Clut>(
        SampleStages({.grid = {1 << step.in.bits}, .positions = {}}, stages, transform.Use()));
    step.table = step.own_table.get();
  } else {
    step.method = Method::kExact;
    step.chain.emplace(stages, transform.Use());
  }
}

void PrepareSearch(const Transform& transform, const TransformStep& source, int32_t pixel_flags, Step& step) {
  // A copy, since stages are added below and the source stays as it is.
  std::vector<CmmStage> stages = source.stages;
  const auto add_curves = [&](int32_t flag, const CMM_CURVE_SET* set, Space space) {
    // Needs both the flag and a set of curves; otherwise the chain stays without them.
    if (!(pixel_flags & flag) || !set) return;
    Curves curves = set->curves;
    for (Curve& curve : curves) curve.mode = kLutOutput;  // rows know no other
    stages.push_back({space, space, transform.lab_encoding, std::move(curves)});
  };
  // A table step has no stages of its own, so they are made here in the order a colour meets them:
  // curves on the inks, table, curves on Lab. For other kinds the pixel flags have no effect.
  if (source.kind == StepKind::kTable) {
    add_curves(CMM_PIXEL_INPUT_CURVES, transform.inputCurves, kCmyk);
    stages.push_back({kCmyk, kLab, transform.lab_encoding, static_cast<const Clut&>(source.table)});
    add_curves(CMM_PIXEL_OUTPUT_CURVES, transform.outputCurves, kLab);
  }
  step.method = Method::kSearch;
  // Channels as the row sees them, Lab in and inks out, although the table below runs from four
  // inks to Lab.
  step.inputs = 3;
  step.outputs = 4;
  // 17 nodes an ink make 17^4 = 83521 nodes.
  step.own_table = std::make_unique<Clut>(
      SampleStages({.grid = std::vector<int32_t>(4, 17), .positions = {}}, stages, transform.Use()));
  step.table = step.own_table.get();
}

}  // namespace qxhr::icc
