// What a job reads from the engine's resources, each kind by the rules of its own file, for the builders of
// the job's tables. The records borrow the cached resource bytes, so they live as long as the context, which
// is only until the job has started: builders copy what they keep. Table data is read by the builders; a
// table that is too short throws BadResource there.
#pragma once

#include <optional>

#include "halftone/engine/colour_tables.h"
#include "halftone/engine/corrections.h"
#include "halftone/engine/dot_models.h"
#include "halftone/engine/named_ids.h"
#include "halftone/engine/screens.h"

namespace qxhr {

struct HalftoneContext {
  explicit HalftoneContext(const OZR_CPR_HOST_FUNC& host = {}) : cache(host) {}

  EngineResourceCache cache;
  NamedIdSelection selection;
  InkSetDefinition ink_set;
  ColorLutRecord lut;
  DotModelSet dot_models;
  std::optional<DotModelSet> black_dot_models;
  InkCorrections corrections;
  ScreenSet screens;
  std::optional<LevelTable> levels;
};

// Reads everything that the job's row names. Throws BadResource.
HalftoneContext CreateHalftoneContext(const OZR_CPR_HALFTONE& halftone, const OZR_CPR_HOST_FUNC& host);

}  // namespace qxhr
