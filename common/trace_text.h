// How the call traces of core and modules write values and the host's records. The records are written before
// anything is checked: at most 10 of them, 20 codes and 20 custom parameters of a list are read.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "qxhr/qxhr.h"

namespace qxhr {

// "0a ff ", 32 bytes at most. Null: "NULL".
std::string BytesText(const uint8_t* values, int32_t count);
// The rest of a line and more lines: 16 elements in each, 160 at most. `indent` begins all but the first.
std::string RowsText(int32_t count, const char* indent, const std::function<std::string(int32_t)>& element);

std::string BaseInfoText(const BASE_INFO* base);
std::string ImageInfoText(int32_t count, const IMAGE_INFO* images);
std::string ConvInfoText(int32_t count, const CONV_INFO* conversions);

}  // namespace qxhr
