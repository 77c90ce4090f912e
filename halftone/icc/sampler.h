// Runs a stage list once for every node of a grid and keeps the results as one table: what most transforms
// translate their pixels with. transform.cpp says which grid; black points and four-ink corrections sample
// lists of their own.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "halftone/icc/chain.h"
#include "halftone/icc/colour_spaces.h"
#include "halftone/icc/interpolation.h"
#include "halftone/icc/stages.h"

namespace qxhr::icc {

// Where each input's nodes lie, on the scale of the table's value bits; empty: evenly spaced.
using GridPositions = std::vector<std::vector<int32_t>>;

struct SampledTable : Clut {
  Space in_space = kNoSpace, out_space = kNoSpace;
  GridPositions positions;
  // Results for black (input 3) from 0 to 1 in 16 steps, with inputs 0, 1, 2 each at 0 or at 1/16: set
  // 4 c0 + 2 c1 + c2.
  std::array<std::array<std::array<int32_t, 4>, 17>, 8> vertex_ramps{};
};

struct GridRequest {
  std::vector<int32_t> grid;  // nodes along each input
  GridPositions positions;
  SampleType type = SampleType::kSigned32;
  int value_bits = 16;
  bool vertex_ramps = false;     // four inputs and outputs
  bool neutral_greys = false;    // of tables from RGB to RGB
  size_t first_plan_stages = 0;  // of the first of two profiles; a gamut check compares with the colour there
};

// With `use.gamut_check` the table has one output: how far each colour moves through the profile and back.
SampledTable SampleStages(const GridRequest& request, std::span<const CmmStage> stages,
                          const ChainUse& use = {});

// Lets the nodes beside the grey axis lean evenly, so that greys between nodes stay grey. Leaves a table
// alone whose greys aren't neutral.
void NeutraliseGreyAxis(Clut& table);

// The most inked node of an output profile's table: the limit of the combined four-ink path.
struct InkMax {
  std::array<int32_t, 4> inks{};
  int32_t total = 0;
};
InkMax FindInkMax(std::span<const CmmStage> stages);  // CMM_ERR_CURVE when no stage is a table

// Fills the request's positions for a list from RGB to RGB: nodes lie closest where greys change most.
void PlaceGridByResponse(GridRequest& request, std::span<const CmmStage> stages);

// `count` nodes on the scale 0 to 255: evenly spaced, or by a response that rises over 256 entries of 16
// bits.
std::vector<int32_t> UniformNodes(int count);
std::vector<int32_t> PlaceNodesByCurve(int count, std::span<const int32_t> response);

}  // namespace qxhr::icc
