// What a job's settings do to its colour tables before they are laid out for the kernels: gamma, brightness,
// contrast, saturation and colour strengths of RGB tables, the duty factor, and the tone of monochrome
// photos.
#pragma once

#include <cstdint>

#include "halftone/engine/colour_tables.h"
#include "halftone/engine/dot_levels.h"
#include "halftone/engine/grid.h"

namespace qxhr {

// `adjust` false leaves only the gamma. CMYK tables stay as they are. `direct` may be null. Throws
// BadResource for values out of range.
template <class Sample>
void AdjustLutWork(const EngineJob& job, bool adjust, LutWorkTable<Sample>& table, DirectLutWork* direct);

// Scales the inks of an RGB table; a CMYK table keeps the factor for its inputs (RegridLut).
template <class Sample>
void ApplyDutyFactor(const EngineJob& job, LutWorkTable<Sample>& table, DirectLutWork* direct);

// 255 x (level / 255)^(ratio / 1000), by the printer's own integer logarithms.
int32_t GammaLevel(int32_t level, int32_t ratio);

// Tone, tint and ink limit of a monochrome photo's table of 256 rows.
void AdjustMonoPhoto(const EngineJob& job, const MonoToneTable& source, GreyLut& table);

}  // namespace qxhr
