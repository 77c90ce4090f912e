// Corrects the sampled table of a CMYK-to-CMYK transform, so that black stays black and pure inks stay pure.
// JoinFourInk (transform.h) calls it once, with a table of the output profile: 17 nodes an axis, CMYK to Lab.
#pragma once

#include <cstdint>

#include "halftone/icc/sampler.h"

namespace qxhr::icc {

// What a table from CMYK to XYZ holds becomes Lab; other tables are left alone.
void ConvertToLab(SampledTable& table, int lab_version);

// Black becomes a ramp from the first node on, and takes the place of the grey in the other inks.
void ReplaceGreyByBlack(SampledTable& link, const InkMax& limit);

// Black keeps its lightness; the other inks are looked for again, for the same colour on the output profile.
// `link` has 9 nodes an axis and gets 17.
void PreserveBlack(const SampledTable& output_to_lab, SampledTable& link, const InkMax& limit);

// Cyan, magenta or yellow (0, 1, 2) alone stays without other inks. Throws CMM_ERR_CURVE unless `link` is
// CMYK to CMYK.
void KeepInkPure(int ink, SampledTable& link);

}  // namespace qxhr::icc
