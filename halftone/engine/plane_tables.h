// The tables of a kModePlaneTables job as plain little-endian bytes: for a caller that separates and
// halftones by itself. Inks stand in the order of the ink list. Built at job start and kept with the
// instance. Contract, though no page of the module's asks for them.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "halftone/engine/colour_setup.h"

namespace qxhr {

using TableBytes = std::vector<uint8_t>;

// One for each distinct set of dot sizes and amounts.
struct PlaneLevelTable {
  TableBytes amounts;  // 16 bits; one or three dot sizes per level
  DoubleGamma dec, sml;
};

struct PlaneTableSet {
  // Empty for device inks. Nodes hold a value per ink and end on four bytes.
  int32_t dimensions = 0;     // 3, 4 or, for grey, 1
  int32_t node_grid = 0;      // nodes per axis of the working grid
  int32_t resource_grid = 0;  // and of the resource's own
  TableBytes nodes, resource_nodes;
  TableBytes direct;     // inks of the grey axis; empty when the resource has none of its own
  TableBytes places;     // of the working grid's nodes on the resource's grid, 4 bytes each
  TableBytes gradation;  // with 8-bit planes: amount of a level, and the level of an amount
  TableBytes inverse_gradation;
  TableBytes axis_map;       // input value to place on the working grid, 4 bytes each
  TableBytes pre_table;      // the caller's own, with the job's duty factor
  TableBytes identity_ramp;  // grey only

  PrinterScreens screens;

  std::vector<PlaneLevelTable> levels;
  std::array<std::vector<int32_t>, 2> level_index;  // by dot model, then position in the halftone order
  std::array<TableBytes, 2> level_curves;           // by dot model: 256 16-bit places in the levels per ink
  std::vector<int32_t> diffused_size;  // by position: the smallest dot size in use, 0 for none; 3 at most
};

// Throws BadResource for jobs that the tables have no form for.
PlaneTableSet BuildPlaneTables(const EngineJob& job, const HalftoneContext& context,
                               const OzrResourceSet& set);

}  // namespace qxhr
