// Result codes inside the core and the modules, and the exception that carries one up to the export.
// A code is main code | origin | detail; include/qxhr/qxhr.h names the main codes.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>

#include "qxhr/qxhr.h"

namespace qxhr {

using Result = uint32_t;

// The component that failed, in bits 16 to 23.
enum Origin : uint32_t {
  kFromHalftone = 0x00100000,
  kFromOutput = 0x00200000,
  kFromPrintModes = 0x00300000,
  kFromCommandResource = 0x00400000,
  kFromSettings = 0x00500000,
  kFromContainer = 0x00600000,
  kFromInkModule = 0x00C00000,
};

constexpr Result MainCode(Result r) { return r & 0xFF000000; }
constexpr Result OriginOf(Result r) { return r & 0x00FF0000; }

class QxhrException : public std::domain_error {
 public:
  QxhrException(Result code, const std::string& text) : std::domain_error(text), code_(code) {}
  Result code() const { return code_; }

 private:
  Result code_;
};

}  // namespace qxhr
