// One instance of the module: its values, its calculator and its place in the call order. The exports find it
// behind the host's handle. The core sets and asks for 32-bit numbers alone; the other types, the version and
// the reload are contract all the same.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "inkconsumption/calculator.h"
#include "inkconsumption/call_order.h"
#include "inkconsumption/param_dict.h"

namespace velora {

class Velora {
 public:
  explicit Velora(const char* resource_path);
  Velora(const Velora&) = delete;
  Velora& operator=(const Velora&) = delete;

  // False when the call is not allowed now. The state moves before the call does its work and stays moved
  // when that fails.
  bool Enter(Operation operation);

  void AddDotCount(int32_t num, const VL_DOT_COUNT* records);
  void EndPage() { calculator_->EndPage(); }
  void EndJob() { dictionary_.Set(VLIDS32_VL_INK_AMOUNT, calculator_->EndJob()); }

  // An identifier's type byte says what `data` points to; without data or elements the value is removed.
  void SetValue(uint32_t id, const void* data, int32_t count);
  // Copies at most *count elements, and tells how many there are.
  void GetValue(uint32_t id, void* data, int32_t* count) const;

 private:
  const std::string resource_path_;
  ParamDict dictionary_;
  std::unique_ptr<Calculator> calculator_;  // reads the dictionary
  State state_ = State::kInit;
};

}  // namespace velora
