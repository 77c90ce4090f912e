// Where switching images turn inks off (kParamSwitchPositions). The core checks that such images lie where
// they are needed, the halftone module applies them.
#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "common/param_reader.h"

namespace qxhr {

struct SwitchPosition {
  int32_t image;
  int32_t conversion;
  int32_t ink;
  int32_t value;  // the ink prints where the image's sample shares a bit with it
};

inline std::vector<SwitchPosition> ReadSwitchPositions(const ParamReader& params) {
  const std::span<const uint8_t> bytes = params.Bytes(kParamSwitchPositions);
  std::vector<SwitchPosition> positions(bytes.size() / sizeof(SwitchPosition));
  if (!positions.empty())
    std::memcpy(positions.data(), bytes.data(), positions.size() * sizeof(SwitchPosition));
  return positions;
}

}  // namespace qxhr
