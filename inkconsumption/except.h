// What the module throws; an export answers the code. Every exception is logged where it is made.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>

#include "inkconsumption/log.h"

namespace velora {

enum ResultCode : int32_t {
  kSuccess = 0,
  kInvalidResource = 1,
  kInvalidArgument = 2,
  kNotAllowed = 4,
  kOtherFailure = -1
};

class Except : public std::runtime_error {
 public:
  Except(ResultCode code, const std::string& message) : std::runtime_error(message), code_(code) {
    Log(LogLevel::kError, "Error Code:{}, What:{}", static_cast<int32_t>(code), message);
  }
  ResultCode code() const { return code_; }

 private:
  ResultCode code_;
};

// Built from a format and its arguments. Identifiers stand in messages as decimal numbers.
template <ResultCode kCode>
class ExceptOf : public Except {
 public:
  template <class... Args>
  explicit ExceptOf(fmt::format_string<Args...> format, Args&&... args)
      : Except(kCode, fmt::format(format, std::forward<Args>(args)...)) {}
};

using InvalidResource = ExceptOf<kInvalidResource>;  // the file, or a value that it must supply
using InvalidArgument = ExceptOf<kInvalidArgument>;  // what the host hands over, or must set

}  // namespace velora
