// What stands behind an engine instance; engine.cpp and values.cpp share it.
#pragma once

#include "halftone/engine/plane_tables.h"
#include "halftone/engine/process.h"
#include "halftone/engine/slut.h"

namespace qxhr {

// Lives in its own pool, with everything it points at.
struct OZR_CPR_INSTANCE {
  OzrPool* pool;
  OZR_CPR_HOST_FUNC host;
  EngineJob job = {};
  OzrProcess* process = nullptr;                // null until the job has started
  const Slut* slut = nullptr;                   // of a started kModeSlut job
  const PlaneTableSet* plane_tables = nullptr;  // of a started kModePlaneTables job
};

}  // namespace qxhr
