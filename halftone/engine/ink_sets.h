// The ink sets that the engine knows, by number.
#pragma once

#include <cstdint>
#include <optional>

#include "halftone/kernels/records.h"

namespace qxhr {

// `substitute` stands in for ink code 0 in the output order. Nothing when there is no such set or it does not
// work with these bits per colour.
std::optional<InkSetDefinition> OZR_LookupInkSet(int32_t id, int32_t bit_per_color, int32_t substitute);

}  // namespace qxhr
