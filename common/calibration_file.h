// What a host hands over as a calibration (kParamCalibration). The core checks it, the halftone module reads
// it.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string_view>

#include "common/table_codec.h"

namespace qxhr {

enum class CalibrationForm {
  kTooShort,
  kUnknown,
  kHeaded,      // a heading that names the paper's profile, then a device link
  kPackedTable  // a device link alone, packed
};

inline CalibrationForm FormOfCalibration(std::span<const uint8_t> bytes) {
  constexpr size_t kSmallest = 769;
  const auto starts_with = [&](const auto& start) {
    return std::ranges::equal(bytes.first(std::size(start)), start);
  };
  if (bytes.size() < kSmallest) return CalibrationForm::kTooShort;
  if (starts_with(std::string_view("QECC"))) return CalibrationForm::kHeaded;
  if (starts_with(kPackedTableStart)) return CalibrationForm::kPackedTable;
  return CalibrationForm::kUnknown;
}

}  // namespace qxhr
