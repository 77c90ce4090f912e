// The colour tables of a job, built at its start: loaded from the resource, adjusted, and laid out on the
// kernels' grid. Also the job's dot levels, screens and duty, gathered in OzrResourceSet.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "halftone/engine/context.h"
#include "halftone/engine/dot_levels.h"
#include "halftone/engine/grid.h"
#include "halftone/engine/tiles.h"
#include "halftone/kernels/converter.h"

namespace qxhr {

// The adjusted colour table on the resource's own nodes: what the modes that hand tables out are made of.
struct ResourceGrid {
  int32_t dimensions = 0;        // 3 or 4
  int32_t nodes = 0;             // per axis
  std::vector<uint16_t> values;  // the last input fastest, by plane; levels for 8-bit planes, else amounts
  AxisMap source_map{};          // input value -> place among the nodes
};

// A finished separation table. Instances with equal inputs share it.
struct SharedSepLut {
  SepLut lut;                      // as the kernels read it, without thresholds
  std::vector<uint32_t> nodes;     // what lut.node_table shows; empty when a table block needs none
  std::vector<int32_t> positions;  // of the nodes on every axis
  bool has_direct = false;         // the grey axis of the nodes holds the resource's direct table
  DoubleGamma double_gamma;
  ResourceGrid grid;  // empty for kModeHalftone
};

struct OzrResourceSet {
  std::shared_ptr<const SharedSepLut> colors;  // RGB and CMYK separation
  SepLut lut;                                  // colors->lut with this instance's light-ink thresholds
  std::optional<GreyLut> grey;                 // grey jobs
  DitherRecord dither;                         // kModeHalftone only
  DotLevelSet levels;
  std::optional<DotLevelSet> black_levels;  // for lines printed in two passes
  DoubleGamma job_gamma;                    // what the job's row says of both
};

// The working grid's nodes, a value per ink plane, and the places of these nodes among the resource's own:
// one per position or, with another GridTableType than 0, per input value. A place is a node and a fraction:
// a byte each (the fraction of 128) for 8-bit planes, else 16 bits each.
std::vector<uint16_t> UnpackNodes(const SharedSepLut& table, size_t inks, int32_t ink_element);
std::vector<int32_t> PlacesOnResourceGrid(const SharedSepLut& table, const OZR_CPR_JOB_SETTING& setting);

// Throws BadResource. `lut_kind` and `grid_size` are the converter's.
OzrResourceSet BuildResourceSet(const EngineJob& job, const HalftoneContext& context, int32_t lut_kind,
                                int32_t grid_size);

}  // namespace qxhr
