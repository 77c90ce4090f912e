// The host may scale the amount of each ink. The scale exists per ink position in 1/1024 (for halftoning) and
// in percent (for user interfaces), and as three summary percents; whichever is written, all follow.
#include <algorithm>

#include "core/params/code_list.h"
#include "core/params/ink_units.h"
#include "core/params/param_store.h"

namespace qxhr {

// The three writers check the host's value first, so that a refused one changes none of its mirrors.

Result CPRTInfoSet::SetInkUnits(int32_t id, const void* values, int32_t count, bool is_public) {
  if (Result r = table_->CheckValue(id, values, count, is_public)) return r;
  MirrorInkValues(kParamInkPercents, ToInts(id, values, count));
  if (Result r = table_->SetValue(id, values, count, is_public)) return r;
  if (values && count > 0) ForceListedInks();
  return 0;
}

Result CPRTInfoSet::SetInkPercents(int32_t id, const void* values, int32_t count, bool is_public) {
  if (Result r = table_->CheckValue(id, values, count, is_public)) return r;
  if (Result r = MirrorInkValues(kParamInkValues, ToInts(id, values, count))) return r;
  if (Result r = table_->SetValue(id, values, count, is_public)) return r;
  if (values && count > 0) ForceListedInks();
  return 0;
}

Result CPRTInfoSet::SetInkSummary(int32_t id, const void* values, int32_t count, bool is_public) {
  if (Result r = table_->CheckValue(id, values, count, is_public)) return r;
  const std::vector<int32_t> percent = ToInts(id, values, count);
  if (percent.empty()) return QXHR_ERR_PARAM_NOT_SUPPORT;
  std::vector<int32_t> inks{id == kParamInk218Percent ? kInk218 : kInk219};
  if (id == kParamColorInksPercent) inks = InkCodes(kParamPrintInksetColor);
  Result r = SetInksPercent(percent[0], inks);
  if (!r) r = table_->SetValue(id, values, count, is_public);
  ForceListedInks();
  return r;
}

int32_t CPRTInfoSet::ClampToRange(int32_t id, int32_t value) const {
  const ParamEntry* entry = table_->GetItem(id);
  int32_t low, high;
  if (!entry || entry->limits.value_check != kCheckRanges || table_->GetRange(id, &low, &high)) return value;
  return std::max(low, std::min(value, high));
}

// Fills `target` from values of the other representation, and the summary from both.
Result CPRTInfoSet::MirrorInkValues(int32_t target, Values values) {
  const bool to_percent = target == kParamInkPercents;
  std::vector<int64_t> mirrored;
  for (const int32_t value : values)
    mirrored.push_back(ClampToRange(target, to_percent ? UnitsToPercent(value) : PercentToUnits(value)));
  if (Result r = StoreNumbers(target, mirrored)) return r;
  if (to_percent)
    DeriveInkSummary(Ints(kParamInkPercents));
  else
    DeriveInkSummary(values);
  return 0;
}

// Summary values that their own limits refuse stay as they are.
void CPRTInfoSet::DeriveInkSummary(Values percents) {
  if (percents.empty()) return;
  const std::vector<int32_t> all = InkCodes(kParamPrintInksetAll);
  const std::vector<int32_t> colour = InkCodes(kParamPrintInksetColor);
  int64_t sum = 0;
  int32_t ink_218 = kFullPercent, ink_219 = kFullPercent;
  for (size_t i = 0; i < std::min(percents.size(), all.size()); ++i) {
    if (Contains(colour, all[i])) sum += percents[i];
    if (all[i] == kInk218) ink_218 = percents[i];
    if (all[i] == kInk219) ink_219 = percents[i];
  }
  const auto store = [&](int32_t id, int32_t percent) { StoreNumber(id, ClampToRange(id, percent)); };
  if (!colour.empty())
    store(kParamColorInksPercent, RoundToInt(static_cast<double>(sum) / static_cast<double>(colour.size())));
  store(kParamInk218Percent, ink_218);
  store(kParamInk219Percent, ink_219);
}

// Both arrays anew, one element for each of the printer's inks; only those of `codes` change.
Result CPRTInfoSet::SetInksPercent(int32_t percent, Values codes) {
  const std::vector<int32_t> all = InkCodes(kParamPrintInksetAll);
  if (all.empty()) return 0;
  const struct {
    int32_t id, full, value;
  } kArrays[] = {{kParamInkPercents, kFullPercent, percent},
                 {kParamInkValues, kFullUnits, PercentToUnits(percent)}};
  for (const auto& array : kArrays) {
    const std::vector<int32_t> current = Ints(array.id);
    std::vector<int64_t> values;
    for (size_t i = 0; i < all.size(); ++i)
      values.push_back(Contains(codes, all[i]) ? array.value : i < current.size() ? current[i] : array.full);
    if (Result r = StoreNumbers(array.id, values)) return r;
  }
  return 0;
}

// The inks of kParamFixedInks always print in full.
void CPRTInfoSet::ForceListedInks() {
  const std::vector<int32_t> inks = Ints(kParamFixedInks);
  if (!inks.empty()) SetInksPercent(kFullPercent, inks);
}

}  // namespace qxhr
