// Reads the resource file that holds the whole model of a printer. Its digest covers every byte; nothing of a
// damaged file gets into a dictionary.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "inkconsumption/param_dict.h"

namespace velora {

inline constexpr uint8_t kResourceSignature[16] = {0x89, 'Q', 'X',  'V',  'L',  'R',
                                                   'S',  'C', 0x0D, 0x0A, 0x1A, 0x0A};
inline constexpr int32_t kModuleVersion = 10301;  // a file may ask for a later one; then it is refused

ParamDict LoadResource(const std::string& path);
ParamDict ReadResource(std::span<const uint8_t> file);

}  // namespace velora
