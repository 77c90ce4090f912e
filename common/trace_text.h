// How the call traces of core and modules write values and the host's records. The records are written before
// anything is checked: at most 10 of them, 20 codes and 20 custom parameters of a list are read.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "common/param_reader.h"
#include "qxhr/qxhr.h"

namespace qxhr {

// "0a ff ", 32 bytes at most. Null: "NULL".
std::string BytesText(const uint8_t* values, int32_t count);
// The rest of a line and more lines: 16 elements in each, 160 at most. `indent` begins all but the first.
std::string RowsText(int32_t count, const char* indent, const std::function<std::string(int32_t)>& element);

std::string BaseInfoText(const BASE_INFO* base);
std::string ImageInfoText(int32_t count, const IMAGE_INFO* images);
// `holds_bytes` says of a public parameter whether `num` counts bytes: in the host's records that is up to
// the print-mode file.
std::string ConvInfoText(int32_t count, const CONV_INFO* conversions,
                         const std::function<bool(int32_t)>& holds_bytes = IsBlockParam);

}  // namespace qxhr
