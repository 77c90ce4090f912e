// Parameters that the core and the nozzle mapping both go by. They must read them alike: else both move the
// paper, or neither does.
#pragma once

#include <cstdint>

#include "common/param_reader.h"

namespace qxhr {

// Heads that print a page, each with a nozzle-mapping instance of its own. From two on, the core moves the
// paper.
inline int32_t HeadCount(const ParamReader& params) {
  const int32_t split = params.IntOr(kParamHeadCount, 0);
  if (split != 0) return split;
  const int32_t stacked = params.IntOr(kParamStackedLayerCount, 0);
  return stacked != 0 ? stacked : 1;
}

constexpr int32_t kRollPaper = 3;  // pages may go on there, one below the other

inline int32_t PaperSource(const ParamReader& params) {
  const int32_t kind = params.IntOr(kParamPaperSourceKind, 0);
  return kind == kRollPaper ? kind : params.IntOr(kParamPaperSource, 0);
}

}  // namespace qxhr
