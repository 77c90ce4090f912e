// What functions inside the engine throw when a caller must learn more than "unusable profile" (that is
// BadResource) or "no memory"; cmm.cpp turns it into the function's result.
#pragma once

#include <cstdint>
#include <stdexcept>

#include "halftone/icc/cmm.h"

namespace qxhr::icc {

class CmmError : public std::runtime_error {
 public:
  explicit CmmError(int32_t code) : std::runtime_error("colour transform"), code_(code) {}
  int32_t code() const { return code_; }

 private:
  int32_t code_;
};

}  // namespace qxhr::icc
