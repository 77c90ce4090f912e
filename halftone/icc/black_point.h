// The darkest colour of a profile, for black-point compensation: from the profile's own tag, from its tables,
// or estimated by sending greys through the profile and back. stages.cpp asks for both ends of a connection.
#pragma once

#include <cstdint>

#include "halftone/icc/profile.h"
#include "halftone/icc/stages.h"

namespace qxhr::icc {

// As the profile before the connection space, and as the one behind it.
BlackPoint SourceBlackPoint(const CMM_PROFILE& profile, int32_t intent);
BlackPoint DestinationBlackPoint(const CMM_PROFILE& profile, int32_t intent);

}  // namespace qxhr::icc
