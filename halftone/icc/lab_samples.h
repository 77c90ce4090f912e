// Lab as pixel buffers hold it, from and to the XYZ of matrix steps: 16 bits, with 1.0 at 32768.
#pragma once

#include <array>
#include <cstdint>

namespace qxhr::icc {

using Triple = std::array<int32_t, 3>;

// `encoding` 2 has L* 100 at 0xFF00, any other at 0xFFFF.
Triple LabWordsFromXyz(const Triple& xyz, int32_t encoding);
Triple XyzFromLabWords(const Triple& lab, int32_t encoding);
Triple XyzFromLabBytes(const Triple& lab);

}  // namespace qxhr::icc
