// The readers of the engine's resource formats, one file each. They throw BadResource for whatever breaks a
// format's rules. Only the context calls them, at job start.
#pragma once

#include <cstdint>

#include "halftone/engine/context.h"

namespace qxhr {

// named_ids.cpp: the row that fits the job; there must be exactly one.
NamedIdSelection SelectNamedIds(const ByteReader& text, const OZR_CPR_HALFTONE& halftone);

// colour_tables.cpp
ColorLutRecord ParseColorTable(const ByteReader& container);
ColorLutRecord OZR_LoadColorLutRecord(EngineResourceCache& cache, int32_t list_id);

// dot_models.cpp
DotModelSet OZR_LoadDotModelSet(EngineResourceCache& cache, int32_t list_id);

// screens.cpp
ScreenSet OZR_LoadScreenSet(EngineResourceCache& cache, int32_t dither_list_id, int32_t phase_list_id,
                            const InkSetDefinition& ink_set);

// corrections.cpp: table and flags, into the context.
void LoadCorrections(HalftoneContext& context);

}  // namespace qxhr
