// Parameters whose writing does more than store a value.
#include <algorithm>
#include <cstring>
#include <limits>

#include "core/params/param_store.h"

namespace qxhr {

// Ties the ids from `first` to `last`, both included, to the method that writes them. The id is
// passed along so that one method can serve several parameters.
struct CPRTInfoSet::SpecialParam {
  int32_t first, last;
  Result (CPRTInfoSet::*write)(int32_t id, const void* values, int32_t count, bool is_public);
};

// Searched from the top, and the first range that holds the id wins, so ranges shouldn't overlap.
const CPRTInfoSet::SpecialParam CPRTInfoSet::kSpecialParams[] = {
    {kParamReinitialise, kParamReinitialise, &CPRTInfoSet::SetReinitialise},
    {kParamPrintModeIndex, kParamPrintModeIndex, &CPRTInfoSet::SetPrintMode},
    {kParamSecondPrintModeFolder, kParamSecondPrintModeFolder, &CPRTInfoSet::SetSecondFolder},
    {kParamGeometric, kParamGeometric, &CPRTInfoSet::SetGeometric},
    {kParamJobTextFirst, kParamJobTextLast, &CPRTInfoSet::SetJobText},
    {kParamJobInkAmountCalcMode, kParamJobInkAmountCalcMode, &CPRTInfoSet::SetInkAmountMode},
    {kParamJobName, kParamJobName, &CPRTInfoSet::SetJobName},
    {kParamPrinterIdBlock, kParamPrinterIdBlock, &CPRTInfoSet::SetPrinterId},
    {kParamInkValues, kParamInkValues, &CPRTInfoSet::SetInkUnits},
    {kParamInkPercents, kParamInkPercents, &CPRTInfoSet::SetInkPercents},
    {kParamColorInksPercent, kParamInk219Percent, &CPRTInfoSet::SetInkSummary},
    {kParamCalibration, kParamCalibration, &CPRTInfoSet::SetCalibrationData},
    {kParamMediaProfile, kParamMediaProfile, &CPRTInfoSet::SetCalibrationData},
    {kParamEditRecord, kParamEditRecord, &CPRTInfoSet::SetEditRecord},
    {kParamSwitchPositions, kParamSwitchPositions, &CPRTInfoSet::SetSwitchPositions},
};

// The way in for writes. The message is cleared first, so that one left afterwards belongs to this
// write. A special writer that stores its own id has to call table_->SetValue, as this method
// would lead back to the writer.
Result CPRTInfoSet::SetValue(int32_t id, const void* values, int32_t count, bool is_public) {
  message_.clear();
  if (!table_) return QXHR_ERR_INTERNAL;
  for (const SpecialParam& special : kSpecialParams)
    if (id >= special.first && id <= special.last)
      return (this->*special.write)(id, values, count, is_public);
  return table_->SetValue(id, values, count, is_public);
}

// Acts as a command: a value that is off does nothing, one that is on runs Initialize. The access
// flag is ignored, and this method doesn't store the value itself.
Result CPRTInfoSet::SetReinitialise(int32_t id, const void* values, int32_t count, bool) {
  if (!values || count == 0) return QXHR_ERR_PARAM_NOT_SUPPORT;
  if (count != 1) return QXHR_ERR_PARAM_OUTRANGE;
  if (!IsOn(id, values)) return 0;
  std::vector<IntSetting> kept;  // the instance's spool type decides which print modes there are
  // Read here because Initialize sets the parameters anew. The spool type is handed to it as a
  // setting, whereas the counters are put back after it, even when it fails.
  if (const auto spool_type = Int(kParamSpoolType)) kept.emplace_back(kParamSpoolType, *spool_type);
  std::vector<IntSetting> progress;  // of repeat mode, whose pages go on
  for (const int32_t counter : {kParamFirstLayerDone, kParamLayerCounter})
    if (const auto value = Int(counter)) progress.emplace_back(counter, *value);
  const Result r = Initialize(nullptr, kept);
  for (const auto& [counter, value] : progress) StoreNumber(counter, value);
  return r;
}

Result CPRTInfoSet::SetPrintMode(int32_t id, const void* values, int32_t count, bool is_public) {
  if (!values || count == 0) return QXHR_ERR_PARAM_NOT_SUPPORT;
  if (Result r = table_->CheckValue(id, values, count, is_public)) return r;  // before anything changes
  const std::vector<int32_t> mode = ToInts(id, values, 1);
  if (mode.empty()) return QXHR_ERR_PARAM_OUTRANGE;
  // The index is stored only after the mode has been applied. Until then the store holds the old
  // index, which SelectPrintMode needs to find its way back.
  if (Result r = SelectPrintMode(mode[0])) return r;
  return table_->SetValue(id, values, count, is_public);
}

Result CPRTInfoSet::SetSecondFolder(int32_t id, const void* values, int32_t count, bool is_public) {
  if (Result r = table_->CheckValue(id, values, count, is_public)) return r;
  const bool given = values && count > 0;
  // SetSecondPmiFolder reads up to the terminating zero, so one must lie within `count`: the four
  // bytes "abcd" alone are refused. Null or a count of 0 closes the extension instead.
  if (given && !std::memchr(values, 0, static_cast<size_t>(count))) return QXHR_ERR_PARAM_OUTRANGE;
  if (Result r = SetSecondPmiFolder(given ? static_cast<const char*>(values) : nullptr)) return r;
  return table_->SetValue(id, values, count, is_public);
}

Result CPRTInfoSet::SetGeometric(int32_t id, const void* values, int32_t count, bool is_public) {
  // Only switching on needs kParamGeometricAllowed; switching off goes straight to the table.
  if (count > 0 && IsOn(id, values) && IntOr(kParamGeometricAllowed, 0) == 0) return QXHR_ERR_PARAM_OUTRANGE;
  return table_->SetValue(id, values, count, is_public);
}

// Hosts write these whatever their access class says.
Result CPRTInfoSet::SetJobText(int32_t id, const void* values, int32_t count, bool) {
  // Passes false in place of the caller's access flag, which is what lifts the access check.
  return SetStringClamped(id, values, count, false);
}

// A text longer than the longest allowed count is cut to it.
Result CPRTInfoSet::SetStringClamped(int32_t id, const void* values, int32_t count, bool is_public) {
  int32_t longest = 0;
  // The highest upper bound among the count ranges decides. Without ranges it stays 0, and the
  // text goes to the table uncut.
  if (const ParamEntry* entry = table_->GetItem(id))
    for (const IntRange& range : entry->limits.count_ranges) longest = std::max(longest, range.high);
  if (!values || longest < 1 || longest >= count || !HoldsBytes(id))
    return table_->SetValue(id, values, count, is_public);
  std::string cut(static_cast<const char*>(values), static_cast<size_t>(longest));
  // The cut falls inside the text, so its last byte becomes the terminator. With a longest count
  // of 32, a text of 40 bytes keeps 31 characters and the zero.
  cut.back() = '\0';
  return table_->SetValue(id, cut.data(), longest, is_public);
}

// The dot counting of the output follows the ink-amount mode.
Result CPRTInfoSet::SetInkAmountMode(int32_t id, const void* values, int32_t count, bool is_public) {
  // Checked before the dot count mode is written, so that a refused value doesn't change the other
  // parameter.
  if (Result r = table_->CheckValue(id, values, count, is_public)) return r;
  const std::vector<int32_t> mode = ToInts(id, values, count);
  if (mode.empty()) return QXHR_ERR_PARAM_OUTRANGE;
  if (Result r = StoreNumber(kParamDotCountMode, mode[0])) return r;
  return table_->SetValue(id, values, count, is_public);
}

Result CPRTInfoSet::SetJobName(int32_t id, const void* values, int32_t count, bool is_public) {
  if (Result r = SetStringClamped(id, values, count, is_public)) return r;
  int32_t stored = 0;
  // Taken from the stored count, as the name may have been cut. The count includes the terminator:
  // 9 stored bytes give a length of 8, and an empty parameter gives 0 instead of -1.
  table_->GetNum(id, &stored, false);
  StoreNumber(kParamJobNameLength, std::max(stored - 1, 0));
  return 0;
}

// Hosts may send the block in a wrapper: 20 n 20 n-2 01 ..., of which the first two bytes go.
Result CPRTInfoSet::SetPrinterId(int32_t id, const void* values, int32_t count, bool is_public) {
  const auto* bytes = static_cast<const uint8_t*>(values);
  // 20 0A 20 08 01 ... is a wrapper, since 0x0A - 0x08 = 2, and is stored from the second 20 on.
  // The count test goes first so that the five bytes looked at exist.
  const bool wrapped = bytes && count > 5 && bytes[0] == 0x20 && bytes[2] == 0x20 && bytes[4] == 0x01 &&
                       bytes[1] - bytes[3] == 2;
  return wrapped ? table_->SetValue(id, bytes + 2, count - 2, is_public)
                 : table_->SetValue(id, values, count, is_public);
}

Result CPRTInfoSet::SetCalibrationData(int32_t id, const void* values, int32_t count, bool is_public) {
  // CheckCalibration gets only the id, so the data must be in the store before it runs. Its result
  // is the result of the write.
  if (Result r = table_->SetValue(id, values, count, is_public)) return r;
  return CheckCalibration(id);
}

// Of the core's callers only to empty it; the halftone module writes past this.
Result CPRTInfoSet::SetEditRecord(int32_t id, const void* values, int32_t count, bool is_public) {
  // Checked before the release, so that a refused write leaves the present record alone.
  if (Result r = table_->CheckValue(id, values, count, is_public)) return r;
  ReleaseEditRecord();
  return table_->SetValue(id, values, count, is_public);
}

// The host counts in 4-byte units, the parameter holds bytes.
Result CPRTInfoSet::SetSwitchPositions(int32_t id, const void* values, int32_t count, bool is_public) {
  // The bound keeps count * 4 within int32_t; 3 positions become 12 bytes.
  if (count > std::numeric_limits<int32_t>::max() / 4 || count < 0 || !HoldsBytes(id))
    return QXHR_ERR_PARAM_OUTRANGE;
  return table_->SetValue(id, values, count * 4, is_public);
}

}  // namespace qxhr
