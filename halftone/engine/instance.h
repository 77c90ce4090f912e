// What stands behind an engine instance; engine.cpp and values.cpp share it.
#pragma once

#include "halftone/engine/process.h"

namespace qxhr {

// Lives in its own pool, with everything it points at.
struct OZR_CPR_INSTANCE {
  OzrPool* pool;
  OZR_CPR_HOST_FUNC host;
  EngineJob job = {};
  OzrProcess* process = nullptr;  // null until the job has started
};

}  // namespace qxhr
