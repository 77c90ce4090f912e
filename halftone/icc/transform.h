// From one to five profiles to a transform: which way each profile is used, and whether its stages are kept
// or sampled into a table. cmm.cpp builds one for CMM_CreateTransform, and three more to join two CMYK
// profiles.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "halftone/icc/cmm.h"
#include "halftone/icc/colour_spaces.h"
#include "halftone/icc/stages.h"
#include "halftone/icc/step.h"

// Curves that a transform leaves to its rows: one table for each channel.
struct CMM_CURVE_SET {
  qxhr::icc::Curves curves;
};

namespace qxhr::icc {

// Keeps nothing of its profiles. Its callers release what CMM_TRANSFORM shows.
struct Transform : CMM_TRANSFORM {
  Space in_space = kNoSpace, out_space = kNoSpace;
  CMM_TRANSFORM_OPTIONS options{};
  int32_t quality = 0;
  int32_t lab_encoding = 4;  // major version of the last profile
  std::vector<TransformStep> steps;

  // What a chain of its stages is given and must give, where its rows apply no curves themselves.
  ChainUse Use() const;
};

// Arguments are checked before (cmm.cpp). Writes intent 1 over a single profile's 3.
std::unique_ptr<Transform> BuildTransform(std::span<CMM_PROFILE_REF> refs, int32_t quality,
                                          const CMM_TRANSFORM_OPTIONS& options);

// Corrects the table of two joined CMYK profiles as its options say, with what `extra` tells about the output
// profile; afterwards `link` holds those of the three that it still needs.
struct FourInkExtras {
  std::unique_ptr<Transform> output_to_pcs, exact_output_to_pcs, exact_link;
};
void JoinFourInk(Transform& link, FourInkExtras extra);

}  // namespace qxhr::icc
