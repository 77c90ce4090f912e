// Which screens the halftone module takes for each conversion, so that layers printed over one another don't
// fall on the same dots.
#pragma once

#include <array>

#include "common/result.h"
#include "core/page/page_description.h"

namespace qxhr {

class CPRTInfoSet;

// A sub-type for every conversion of the page. Moves the job's layer counter on by the layers that were used.
Result AssignLayerSubtypes(const HSCtrl& page, CPRTInfoSet& store,
                           std::array<int32_t, kMaxConversions>& subtypes);

}  // namespace qxhr
