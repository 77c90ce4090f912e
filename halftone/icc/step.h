// One step of a transform, twice: as transform.cpp makes it of the profiles, for any buffer, and prepared for
// the samples of one. Rows (rows.h) read the second alone.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "halftone/icc/chain.h"
#include "halftone/icc/colour_spaces.h"
#include "halftone/icc/sampler.h"
#include "halftone/icc/stages.h"

namespace qxhr::icc {

enum class StepKind { kTable, kMatrix, kGrey, kExact };

struct TransformStep {
  StepKind kind = StepKind::kTable;
  SampledTable table;            // kTable alone
  InkMax ink_max;                // of the combined four-ink path
  std::vector<CmmStage> stages;  // every other kind
};

enum StepFlag : uint32_t {
  kDither = 0x1,       // bytes are rounded with noise
  kLimitInk = 0x8,     // of four-ink output
  kThreshold = 0x100,  // one-channel bytes become 0 or 255
};

// How a row gets from samples to values.
enum class Method {
  kNearest,      // one node of the table, noise decides which
  kTetrahedral,  // between four nodes
  kLinear,       // between all nodes around
  kDirect,       // a node for each sample: grey steps
  kMatrix,
  kExact,   // every stage for every pixel
  kSearch,  // the other way round: which inks give a Lab colour
};

// Where a sample lies on an axis: behind a node, in 255ths or (16-bit samples) 65535ths of the way to the
// next.
struct Cell {
  uint16_t node, fraction;
};

using ChannelCurves = std::vector<std::vector<uint16_t>>;  // one for each channel, or none at all

// Between device and device, or device and XYZ of 16 bits with 1.0 at 32768.
struct MatrixStep {
  Matrix3 rows{};
  ChannelCurves in_curves, out_curves;   // by sample; by 16-bit value
  bool lab_in = false, lab_out = false;  // the buffer has Lab instead of XYZ
};

struct Step {
  int32_t pixels = 0;  // a row
  BufferSide in, out;
  Method method = Method::kLinear;
  int inputs = 3, outputs = 3;
  uint32_t flags = 0;
  int32_t threshold = -1;               // -1: none
  std::array<int32_t, 5> ink_limits{};  // four inks and their sum, in percent
  int32_t lab_encoding = 4;             // 2: L* 100 is 0xFF00
  ChannelCurves in_curves, out_curves;  // by sample; by 16-bit value

  const Clut* table = nullptr;            // the transform's, or `own_table`
  std::unique_ptr<const Clut> own_table;  // kDirect: a node for every sample; kSearch: what the inks give
  std::vector<std::vector<Cell>> cells;   // by input and sample; one for all inputs with equal axes
  MatrixStep matrix;
  std::optional<Chain> chain;  // kExact

  uint32_t noise = 0;  // both run on from row to row
  uint32_t row = 0;
};

struct Transform;
// Fills in what the rows need between the sides that `step` names: method, channels, tables. The prepared
// step borrows the transform's. Throws CMM_ERR_PARAM for grid positions that don't rise from end to end.
void PrepareStep(const Transform& transform, const TransformStep& source, Step& step);
// The same for the way back through a step from CMYK to Lab. With `pixel_flags` (CMM_PIXEL_*) that ask for
// the transform's curves, these count as part of the step: the rows apply none.
void PrepareSearch(const Transform& transform, const TransformStep& source, int32_t pixel_flags, Step& step);

}  // namespace qxhr::icc
