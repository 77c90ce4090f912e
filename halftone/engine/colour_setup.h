// The colour tables of a job, built at its start: loaded from the resource, adjusted, and laid out on the
// kernels' grid. Also the job's dot levels, screens and duty, gathered in OzrResourceSet.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "halftone/engine/context.h"
#include "halftone/engine/dot_levels.h"
#include "halftone/engine/tiles.h"
#include "halftone/kernels/converter.h"

namespace qxhr {

// A finished separation table. Instances with equal inputs share it.
struct SharedSepLut {
  SepLut lut;                      // as the kernels read it, without thresholds
  std::vector<uint32_t> nodes;     // what lut.node_table shows
  std::vector<int32_t> positions;  // of the nodes on every axis
  DoubleGamma double_gamma;
};

struct OzrResourceSet {
  std::shared_ptr<const SharedSepLut> colors;  // RGB and CMYK separation
  SepLut lut;                                  // colors->lut with this instance's light-ink thresholds
  std::optional<GreyLut> grey;                 // grey jobs
  DitherRecord dither;
  DotLevelSet levels;
  std::optional<DotLevelSet> black_levels;  // for lines printed in two passes
  DoubleGamma job_gamma;                    // what the job's row says of both
};

// Throws BadResource. `lut_kind` and `grid_size` are the converter's.
OzrResourceSet BuildResourceSet(const EngineJob& job, const HalftoneContext& context, int32_t lut_kind,
                                int32_t grid_size);

}  // namespace qxhr
