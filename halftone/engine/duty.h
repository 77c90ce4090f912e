// The two forms of a job's 32 duty values: one percentage per ink, or one factor for the whole colour table
// behind a mark of 16 characters. Job start, the engine's values and the colour set-up tell them apart here.
#pragma once

#include <algorithm>
#include <cstring>

#include "halftone/kernels/records.h"

namespace qxhr {

enum class DutyForm : int32_t { kFactor = 0, kPerInk = 1, kBadFactor = 2 };

inline constexpr char kDutyFactorMark[] = "DUTY_FACTOR_MODE";

inline int32_t DutyFactor(const DutyValues& duty) { return duty[4]; }  // kFullDuty = 1.0

inline DutyForm CheckDutyFactorMode(const DutyValues& duty) {
  const bool marked = std::memcmp(duty.data(), kDutyFactorMark, 16) == 0 &&
                      std::all_of(duty.begin() + 5, duty.end(), [](int32_t value) { return value == -1; });
  if (!marked) return DutyForm::kPerInk;
  return DutyFactor(duty) >= 128 && DutyFactor(duty) <= 8192 ? DutyForm::kFactor : DutyForm::kBadFactor;
}

}  // namespace qxhr
