// Selecting a print mode, and the parameters that follow from it and from the page.
#include <algorithm>

#include "common/file_io.h"
#include "common/guard.h"
#include "common/platform.h"
#include "common/tdff.h"
#include "core/params/code_list.h"
#include "core/params/param_store.h"
#include "core/params/pmi_resource.h"

namespace qxhr {
namespace {

// Wildcards in a rule's condition.
enum : int32_t { kAnyValue = -1, kNotNegative = -2, kNegative = -3 };

// Equality is tested first, so -2 matches 0, 7 and also -2 itself, but not -1. A condition of -1
// matches everything and can't single out the value -1.
bool Matches(int32_t condition, int64_t value) {
  if (condition == value || condition == kAnyValue) return true;
  return (condition == kNotNegative && value >= 0) || (condition == kNegative && value < 0);
}

std::vector<int64_t> Widen(const std::vector<int32_t>& values) { return {values.begin(), values.end()}; }

// Name of a parameter for a message, or its identifier where the file defines none.
std::string NameOf(const ParamTable& table, int32_t id) {
  const ParamEntry* entry = table.GetItem(id);
  // An entry with id 0 stands for an undefined parameter; 0x1F is then shown as "1Fh".
  return entry && entry->id ? entry->name : MessageText("%Xh", static_cast<unsigned>(id));
}

}  // namespace

// Applies a mode and goes back to the previous one on failure. It doesn't store the mode's number:
// SetPrintMode does so afterwards, which is why kParamPrintModeIndex still names the mode to
// return to.
Result CPRTInfoSet::SelectPrintMode(int32_t mode) {
  if (mode < 0) return QXHR_ERR_PARAM_OUTRANGE;
  if (!pmi_ || !table_) return QXHR_ERR_INTERNAL;
  const auto previous = Int(kParamPrintModeIndex);
  const Result r = CatchAll([&] { return ApplyPrintMode(mode); });
  if (r && previous) {  // also when it is the same: half of it may have been set
    // ApplyPrintMode may write a message of its own on the way back, so the first one is set
    // aside. The result of going back is dropped and the caller gets the original error.
    std::string reason = std::move(message_);
    ApplyPrintMode(*previous);
    message_ = std::move(reason);
  }
  return r;
}

Result CPRTInfoSet::ApplyPrintMode(int32_t mode) {
  // The previous mode's limits are undone before new ones are set, so that they don't pile up.
  // This entry is dereferenced unchecked, which relies on base_limits_ holding only ids whose
  // entry was found in ApplyCustomDefinitions.
  for (const auto& [id, limits] : base_limits_) table_->GetItem(id)->limits = limits;
  base_limits_.clear();
  // Definitions come before values, so that the mode's values are stored under the mode's own
  // limits.
  if (Result r = ApplyCustomDefinitions(mode)) return r;
  return ApplyModeValues(mode);
}

Result CPRTInfoSet::ApplyCustomDefinitions(int32_t mode) {
  std::vector<PmValueInfo> infos;
  if (Result r = pmi_->EnumPmValueInfo(mode, infos)) return r;
  for (const PmValueInfo& info : infos) {
    ParamEntry* entry = table_->GetItem(info.id);
    if (!entry) return QXHR_ERR_FILE_DATA;
    // Saved before the limits change, so a failure further down can still be undone. If an id is
    // listed twice, the front holds its first custom limits and the back the original ones;
    // restoring from the front ends with the original.
    base_limits_.emplace(base_limits_.begin(), info.id, entry->limits);  // undone last to first
    ParamLimits& limits = entry->limits;
    // Value and count checks are replaced separately; a part that the mode doesn't give keeps its
    // present limits.
    if (info.has_value_check) {
      limits.value_check = info.value_check;
      limits.value_ranges = info.value_ranges;
      limits.value_list = info.value_list;
    }
    if (info.has_count_check) {
      limits.count_check = info.count_check;
      limits.count_ranges = info.count_ranges;
      limits.empty_allowed = info.empty_allowed;
    }
    if (!info.has_value) continue;
    // The last argument chooses the default (true) or the current value (false). The default is
    // set and the parameter reset to it before the value itself is stored.
    if (StoreFromFile(info.id, info.value, true)) {
      message_ = MessageText("Initialize Custom Parameter Error! : Set default value(id = %s) failed.\n",
                             NameOf(*table_, info.id).c_str());
      return QXHR_ERR_FILE_DATA;
    }
    if (table_->ResetValue(info.id)) return QXHR_ERR_FILE_DATA;  // a refused default leaves the value
    if (StoreFromFile(info.id, info.value, false)) {
      message_ = MessageText("Initialize Custom Parameter Error! : Set value(id = %s) failed. \n",
                             NameOf(*table_, info.id).c_str());
      return QXHR_ERR_FILE_DATA;
    }
  }
  return 0;
}

Result CPRTInfoSet::ApplyModeValues(int32_t mode) {
  std::vector<TdffValue> values;
  if (Result r = pmi_->EnumPmInfoValue(mode, values)) {
    message_ = "PMI Error! : EnumPmInfoValue() failed.\n";
    return r;
  }
  // The value is stored first and then also becomes the default, so a later return to defaults
  // keeps what the mode prescribes.
  for (const TdffValue& value : values) {
    const int32_t id = value.tag;
    if (Result r = StoreFromFile(id, value, false)) {
      message_ = MessageText("PMI Error! : Set value(id = %s) failed.\n", NameOf(*table_, id).c_str());
      // The value came from the file and not from the host, so a value out of range is reported as
      // bad file data.
      return r == QXHR_ERR_PARAM_OUTRANGE ? Result{QXHR_ERR_FILE_DATA} : r;
    }
    if (Result r = StoreFromFile(id, value, true)) {
      message_ =
          MessageText("PMI Error! : Set default value(id = %s) failed.\n", NameOf(*table_, id).c_str());
      return r;
    }
  }
  return 0;
}

// Tells whether the selected print mode knows a colour reproduction, without changing anything.
// With no mode selected none is known, and the answer is QXHR_ERR_PARAM_OUTRANGE.
Result CPRTInfoSet::CheckPmListValue(int32_t color_reproduction) const {
  if (!pmi_ || !table_) return QXHR_ERR_INTERNAL;
  const auto mode = Int(kParamPrintModeIndex);
  if (!mode) return QXHR_ERR_PARAM_OUTRANGE;
  std::vector<int32_t> known;
  if (Result r = pmi_->GetColorReproductions(*mode, known)) return r;
  return Contains(known, color_reproduction) ? 0 : QXHR_ERR_PARAM_OUTRANGE;
}

// The print mode's ink set goes first; kParamHalftoneOutInksetAll replaces it when there is no
// mode, no usable value or an empty one. A value that isn't made of integers gives an empty list
// instead of that replacement.
std::vector<int32_t> CPRTInfoSet::ModeInkCodes() const {
  TdffValue value;
  const auto mode = Int(kParamPrintModeIndex);
  if (!pmi_ || !mode || pmi_->GetCheckedValue(*mode, kParamPrintInksetAll, value) || value.data.empty())
    return Ints(kParamHalftoneOutInksetAll);
  return UsedCodes(value.Ints().value_or(std::vector<int32_t>()));
}

Result CPRTInfoSet::SetSecondPmiFolder(const char* folder) {
  if (!pmi_ || !table_) return QXHR_ERR_INTERNAL;
  if (folder) {
    std::string path = NativePath(folder);
    // A bare name without a slash is refused. Passing this test also means the path isn't empty,
    // which back() below needs. "a/b" becomes "a/b/qxmc_pmi.tdf".
    if (path.find('/') == std::string::npos) return QXHR_ERR_FILE_OPEN;
    if (path.back() != '/') path += '/';
    path += "qxmc_pmi.tdf";
    if (Result r = pmi_->Load(nullptr, &path)) return r;
  } else {
    pmi_->CloseExtension();
  }
  // Opening or closing the extension changes the number of modes, so the stored count is renewed.
  // A failed load returns earlier and leaves it alone.
  return StoreNumber(kParamPrintModeCount, pmi_->CountPrintModes());
}

Result CPRTInfoSet::LoadLayerSettings(int32_t out_group_num) {
  if (!pmi_ || !table_) return QXHR_ERR_INTERNAL;
  if (IntOr(kParamUseLayerSettings, 0) == 0) return 0;
  // Zero groups count as one. The number must equal the configured kParamOutGroupCount, which is
  // itself taken as 1 when unset.
  const int32_t groups = std::max(out_group_num, 1);
  if (out_group_num < 0 || groups != IntOr(kParamOutGroupCount, 1)) return QXHR_ERR_PARAM_OUTRANGE;

  int32_t block = 0x400012BC;
  // One group uses the block number as it stands. With several, layer order 0 gives 0x400012BD and
  // order 1 gives 0x400012BE; other orders have no block.
  if (groups > 1) {
    const auto order = Int(kParamLayerOrder);
    if (!order || *order < 0 || *order > 1) return QXHR_ERR_INTERNAL;
    block += 1 + *order;
  }
  const std::string path = Reader().Text(kParamHalftoneResource);
  if (path.empty()) return QXHR_ERR_INTERNAL;
  constexpr int32_t kLayerSettings = 0x40000019;
  TdffFile resource;
  TdffValue value;
  uint32_t error = resource.OpenFile(path);
  if (!error) error = resource.root().GetValue({kLayerSettings, block}, value);
  if (error) return TdffErrorToResult(error);
  // An empty block is no error and leaves kParamLayerSettings as it is.
  return value.count() == 0 ? 0 : StoreFromFile(kParamLayerSettings, value, false);
}

Result CPRTInfoSet::ApplyDependentParams() {
  if (!table_) return QXHR_ERR_INTERNAL;
  // Rules go first because their actions write parameters; the two tables are then filled from the
  // state that the rules leave.
  if (Result r = ApplyRules()) return r;
  if (Result r = FillFrom(kParamCalibrationTable, kParamCalibrationTableData, kParamCalibrationTableFile))
    return r;
  return FillFrom(kParamSecondTable, kParamSecondTableData, kParamSecondTableFile);
}

// A byte array takes the bytes of another parameter, else those of a file, else its default.
Result CPRTInfoSet::FillFrom(int32_t target, int32_t data, int32_t path) {
  const ParamEntry* entry = table_->GetItem(target);
  const ParamReader::Raw bytes = Reader().Get(data);
  if (bytes.count > 0) {
    const ParamTypeInfo* type = FindParamType(entry->type);
    // The count is in elements, so both parameters must have elements of the same size; otherwise
    // the target would be read with a wrong length.
    if (!type || type->element_size != bytes.element_size) return QXHR_ERR_RESOURCE;
    return table_->SetValue(target, bytes.data, bytes.count, false);
  }
  const std::string file = Reader().Text(path);
  // With neither data nor a file the default is restored, so that a table from earlier doesn't
  // stay in force.
  if (file.empty()) return entry->id ? table_->RestoreDefault(target) : 0;  // printers without such a table
  std::vector<uint8_t> contents;
  if (Result r = ReadNonEmptyFile(file, contents)) return r;
  return table_->SetBytesUnchecked(target, contents);
}

// In each group the first rule whose conditions hold is carried out and the rest are passed over.
// Fires reads the store afresh, so a group sees what the groups before it have stored. The rules
// are the main file's, whichever document the print mode belongs to.
Result CPRTInfoSet::ApplyRules() {
  if (!pmi_) return QXHR_ERR_INTERNAL;
  std::vector<std::vector<TdffRule>> groups;
  if (uint32_t error = pmi_->main().GetRules(groups)) return TdffErrorToResult(error);
  for (const std::vector<TdffRule>& group : groups) {
    const auto rule = std::find_if(group.begin(), group.end(), [&](const TdffRule& r) { return Fires(r); });
    if (rule == group.end()) continue;
    // Exactly this shape, width before height, is treated apart: the general path below would
    // overwrite a size that the host has set.
    const bool sizes_paper = rule->conditions.size() == 1 && rule->conditions[0].id == kParamPaperSizeId &&
                             rule->actions.size() == 2 && rule->actions[0].id == kParamPaperWidth &&
                             rule->actions[1].id == kParamPaperHeight;
    if (sizes_paper) {
      if (Result r = ApplyPaperSizeRule(*rule)) return r;
      continue;
    }
    for (const TdffRule::Item& action : rule->actions) {
      if (action.id == kParamEditRecord) return QXHR_ERR_FILE_DATA;  // see StoreFromFile
      if (Result r = StoreNumbers(action.id, Widen(action.values))) return r;
    }
  }
  return 0;
}

// All conditions must hold, so a rule without conditions fires each time. An undefined parameter,
// or one with more elements than the condition has values, makes it fail; surplus condition values
// are ignored.
bool CPRTInfoSet::Fires(const TdffRule& rule) const {
  return std::all_of(rule.conditions.begin(), rule.conditions.end(), [&](const TdffRule::Item& condition) {
    const ParamEntry* entry = table_->GetItem(condition.id);
    if (!entry || entry->id == 0 || entry->count > static_cast<int32_t>(condition.values.size()))
      return false;
    ParamReader::Raw raw = Reader().Get(condition.id);
    // Text is compared byte by byte: an "A" matches a condition value of 65.
    if (raw.type == kParamString) raw.type = kParamUint08Array;
    for (int32_t i = 0; i < raw.count; ++i) {
      const auto value = ParamReader::Number(raw, i);
      if (!value || !Matches(condition.values[static_cast<size_t>(i)], *value)) return false;
    }
    return true;
  });
}

// A known paper gives the size that the host left open, in 1/360 inch.
Result CPRTInfoSet::ApplyPaperSizeRule(const TdffRule& rule) {
  constexpr int32_t kResolutions[] = {kParamPageResX, kParamPageResY};
  constexpr int64_t kRuleUnits = 360;
  for (size_t i = 0; i < 2; ++i) {
    const TdffRule::Item& action = rule.actions[i];
    const auto size = Int(action.id);
    if (!size) return QXHR_ERR_INTERNAL;
    // Width and height are treated separately: a size the host has set stays, while the other can
    // still come from the rule.
    if (*size > 0) continue;
    const auto resolution = Int(kResolutions[i]);
    if (!resolution) return QXHR_ERR_INTERNAL;
    if (action.values.empty()) return QXHR_ERR_FILE_DATA;
    // A width of 2976 units at 720 dpi gives 2976 * 720 / 360 = 5952 dots. The product is formed
    // in 64 bits since it can exceed int32_t, and fractions of a dot are dropped.
    const int64_t dots = int64_t{action.values[0]} * *resolution / kRuleUnits;
    const Result r = StoreNumber(action.id, static_cast<int32_t>(dots));
    // The size was the file's, so a refusal by the limits is a fault of the file and not of the
    // host.
    if (r == QXHR_ERR_PARAM_OUTRANGE) return QXHR_ERR_FILE_DATA;
    if (r) return r;
  }
  return 0;
}

}  // namespace qxhr
