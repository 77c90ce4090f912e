// What several rooms ask about a spool type (QXHR_SPOOL_* in qxhr.h).
#pragma once

#include <cstdint>

#include "qxhr/qxhr.h"

namespace qxhr {

// The host's function takes whole bands, ink by ink (QxhrBandFunc), instead of commands and data for a
// printer.
constexpr bool TakesBands(int32_t spool_type) {
  return spool_type == QXHR_SPOOL_INK_AMOUNTS || spool_type == QXHR_SPOOL_HALFTONE;
}

}  // namespace qxhr
