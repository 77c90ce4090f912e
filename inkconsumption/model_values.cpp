/*
 * Joins the host's settings for the current page to the model tables that depend on them. Most
 * table lookups start from a position, that of the print unit or of the DSM in its list, and pick
 * the entry there. Lengths start as dots and a resolution and end in millimetres.
 */
#include "inkconsumption/model_values.h"

#include "qxhr/vl.h"

namespace velora {
namespace {

// 25.4 in two steps; the order of the operations decides the last bit.
double InchesToMm(double inches) { return inches * 127 / 5; }

}  // namespace

// A unit's own DSM wins over the host's. One that the model doesn't accept becomes the first
// accepted: host 1 with accepted {2} gives 2.
int32_t ModelValues::GetDsm() const {
  const Ints& of_units = Get<int32_t>(VLIDS32_TB_UNIT_DSM);
  const int32_t dsm =
      of_units.empty() ? ValueOr<int32_t>(VLIDS32_VL_PRINT_DSM, 0) : of_units.at(GetPrintUnitIndex());
  const Ints& accepted = Required<int32_t>(VLIDS32_TB_DSM_VALUES);
  if (std::find(accepted.begin(), accepted.end(), dsm) != accepted.end()) return dsm;
  Log(LogLevel::kWarn, "{}:{} is invalid. Regard as {}.", uint32_t{VLIDS32_VL_PRINT_DSM}, dsm, accepted[0]);
  return accepted[0];
}

bool ModelValues::IsBidirectional() const { return ValueOr<int32_t>(VLIDS32_VL_PRINT_BI_DIRECTION, 0) == 1; }

size_t ModelValues::GetPrintUnitIndex() const {
  const Ints& unit = Get<int32_t>(VLIDS32_VL_PRINT_UNIT);
  if (!unit.empty()) return PositionOf(Get<int32_t>(VLIDS32_TB_PRINT_UNITS), unit[0]);
  Log(LogLevel::kWarn, "{} is not set. consider as 0.", uint32_t{VLIDS32_VL_PRINT_UNIT});
  return 0;
}

double ModelValues::GetDsmDouble(uint32_t table) const {
  const Doubles& list = Required<double>(table);
  return list.at(PositionOf(Get<int32_t>(VLIDS32_TB_DSM_VALUES), GetDsm()));
}

double ModelValues::GetImageSizeMm(uint32_t size_id, uint32_t resolution_id, char axis) const {
  const int32_t size = ValueOr<int32_t>(size_id, -1);
  // An unset size is a length of 0 and needs no resolution; a set one does: 3000 dots at 300 are
  // 10 inches, 254 mm.
  if (size < 0) {
    Log(LogLevel::kWarn, "{} is not set. consider as 0.", size_id);
    return 0.0;
  }
  const int32_t resolution = ValueOr<int32_t>(resolution_id, 0);
  if (resolution <= 0) throw InvalidArgument("Source resolution {} is not set.", axis);
  return InchesToMm(static_cast<double>(size) / resolution);
}

double ModelValues::GetImageWidthMm() const {
  return GetImageSizeMm(VLIDS32_VL_IMAGE_SIZE_X, VLIDS32_VL_SOURCE_RESOLUTION_X, 'x');
}

double ModelValues::GetImageLengthMm() const {
  return GetImageSizeMm(VLIDS32_VL_IMAGE_SIZE_Y, VLIDS32_VL_SOURCE_RESOLUTION_Y, 'y');
}

double ModelValues::GetPassHeightMm() const {
  // A double, so a resolution of 0 gives a height that isn't finite instead of an integer division
  // by zero.
  const double dots = GetUnitValue<int32_t>(VLIDS32_TB_PASS_DOTS);
  const bool other = !Get<int32_t>(VLIDS32_TB_PASS_RES_ALT).empty();
  return InchesToMm(dots / GetUnitValue<int32_t>(other ? VLIDS32_TB_PASS_RES_ALT : VLIDS32_TB_PASS_RES));
}

}  // namespace velora
