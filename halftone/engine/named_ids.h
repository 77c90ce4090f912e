// The named-id text: which resources a job uses.
#pragma once

#include <cstdint>
#include <string>

#include "halftone/engine/resources.h"

namespace qxhr {

// The row of the named-id text that fits the job: resource ids (-1: none) and names.
struct NamedIdSelection {
  int32_t color_luts = -1;
  int32_t ink_correction = -1;
  int32_t correction_selection = -1;
  int32_t dot_models = -1;
  int32_t black_dot_models = -1;
  int32_t dither_list = -1;
  int32_t phase_list = -1;
  std::string ink_set;
  std::string micro;
  int32_t ink_set_number = -1;  // stands in for ink code 0 in the output order
  DoubleGamma double_gamma;
};

// There must be exactly one row; throws BadResource.
NamedIdSelection SelectNamedIds(const ByteReader& text, const OZR_CPR_HALFTONE& halftone);

}  // namespace qxhr
