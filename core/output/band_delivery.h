// Spool types 2 and 3: the host gets ink amounts or halftoned rows instead of bytes, one call a layer.
#pragma once

#include <cstdint>
#include <span>

#include "common/result.h"
#include "core/output/band_buffer.h"
#include "core/output/spooler.h"

namespace qxhr {

class ApiTrace;
class CPRTInfoSet;
class HSCtrl;

// `ink_codes`: the band's planes. QXHR_ERR_OUTPUT when the host refuses a layer; it gets no further ones.
Result DeliverBandData(const BandBufferList& band, std::span<const int32_t> ink_codes, const HSCtrl& page,
                       const CPRTInfoSet& store, const ApiTrace& trace, const Spooler& spooler);

}  // namespace qxhr
