// The parameter store of an instance: fills the parameter table from the print-mode file and the settings,
// translates the host's public identifiers, and gives some parameters behaviour beyond storage (selecting a
// print mode, keeping mirrored values in step, checking calibration data). Everything in the core reads and
// writes parameters through it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "common/param_reader.h"
#include "common/result.h"
#include "core/params/param_table.h"
#include "qxhr/qxhr.h"

namespace qxhr {

class PmiResource;

// Answers of CPRTInfoSet::CheckMakerName.
enum { kMakerNameEmpty = 0, kMakerNameFound = 1, kMakerNameOther = 2 };

using PathSetting = std::pair<int32_t, std::string>;  // parameter, path
using IntSetting = std::pair<int32_t, int32_t>;       // parameter, value

class CPRTInfoSet {
 public:
  // Both belong to the instance and outlive the store.
  void Connect(ParamTable* table, PmiResource* pmi) { table_ = table, pmi_ = pmi; }
  ParamTable* table() const { return table_; }
  // Without a table every parameter counts as absent.
  ParamReader Reader() const { return ParamReader(table_, ParamCallback_GetValue); }

  // Builds the table. The paths are kept for the next time (kParamReinitialise), the values are not; null
  // keeps the paths of the last time.
  Result Initialize(const std::vector<PathSetting>* paths, const std::vector<IntSetting>& values);

  // --- by internal identifier, in elements of the parameter's own type; `is_public` for the host's own calls
  Result GetValueNum(int32_t id, int32_t* count, bool is_public) const;
  Result GetValue(int32_t id, void* buffer, int32_t* count, bool is_public) const;
  Result SetValue(int32_t id, const void* values, int32_t count, bool is_public);
  // Is the first one of such elements a number, and not 0?
  bool IsOn(int32_t id, const void* values) const;

  // --- the core's own reads and writes, whatever the parameter's element type is
  std::optional<int32_t> Int(int32_t id) const { return Reader().Int(id); }  // nothing: no value
  int32_t IntOr(int32_t id, int32_t otherwise) const { return Reader().IntOr(id, otherwise); }
  std::vector<int32_t> Ints(int32_t id) const { return Reader().Ints(id); }
  // Lists with room for 20 codes: negative ones mean "free", and hosts never see them.
  static bool IsCodeList(int32_t id);
  std::vector<int32_t> InkCodes(int32_t id) const;  // without the free entries
  // No numbers empty an array. QXHR_ERR_FILE_DATA when a number does not fit.
  Result SetNumbers(int32_t id, std::span<const int64_t> numbers);
  Result SetNumber(int32_t id, int64_t number);  // a single value needs no memory
  // QXHR_ERR_FILE_DATA when the print-mode file gave the parameter wider elements.
  Result SetBytes(int32_t id, std::span<const uint8_t> bytes);
  Result SetText(int32_t id, const std::string& text);  // with its NUL

  Result ConvertParamID(int32_t public_id, int32_t* id) const;
  // Print modes that the host may select with the instance's spool type. Keeps their number in
  // kParamPrintModeCount.
  Result EnumPmIndex(int32_t* modes, int32_t* count);
  // Values that the host gave a conversion: bytes where the print-mode file makes the parameter a text or
  // bytes, else int32 each.
  bool TakesBytes(int32_t public_id) const;
  Result CheckCustomValues(const QXHR_CUSTOM_PARAM& custom) const;
  // Checked ones as the modules want them (IsBlockParam). Blocks are packed; `count` is the record's.
  std::vector<int32_t> CustomValues(const QXHR_CUSTOM_PARAM& custom, int32_t* count) const;
  int CheckMakerName() const;  // does kParamMakerName hold the configured vendor name?

  // --- what follows from the print mode
  Result CheckPmListValue(int32_t color_reproduction) const;  // 0: the print mode knows it
  std::vector<int32_t> ModeInkCodes() const;                  // of the current print mode; may be empty
  Result LoadLayerSettings(int32_t out_group_num);
  // The conditional rules of the print-mode file; at page start, page end and repeats.
  Result ApplyDependentParams();

  // Why the last write or initialisation failed; may be empty.
  const std::string& message() const { return message_; }

 private:
  using Values = std::span<const int32_t>;

  // param_store.cpp
  Result DefineParam(const ParamIDInfo& info);
  Result StoreSettings(const std::vector<IntSetting>& values);
  Result StoreNumbers(int32_t id, std::span<const int64_t> numbers);  // past the special behaviour
  Result StoreNumber(int32_t id, int64_t number) { return StoreNumbers(id, {&number, 1}); }
  bool HoldsBytes(int32_t id) const;  // or a text
  Result CustomElements(int32_t id, const QXHR_CUSTOM_PARAM& custom, std::vector<uint8_t>& elements) const;
  // From the print-mode file, as value or as default.
  Result StoreFromFile(int32_t id, const TdffValue& value, bool as_default);
  std::vector<int32_t> ToInts(int32_t id, const void* values, int32_t count) const;
  void ReleaseEditRecord();

  // special_params.cpp: one function a row of its table
  Result SetReinitialise(int32_t id, const void* values, int32_t count, bool is_public);
  Result SetPrintMode(int32_t id, const void* values, int32_t count, bool is_public);
  Result SetSecondFolder(int32_t id, const void* values, int32_t count, bool is_public);
  Result SetGeometric(int32_t id, const void* values, int32_t count, bool is_public);
  Result SetJobText(int32_t id, const void* values, int32_t count, bool is_public);
  Result SetStringClamped(int32_t id, const void* values, int32_t count, bool is_public);
  Result SetInkAmountMode(int32_t id, const void* values, int32_t count, bool is_public);
  Result SetJobName(int32_t id, const void* values, int32_t count, bool is_public);
  Result SetPrinterId(int32_t id, const void* values, int32_t count, bool is_public);
  Result SetCalibrationData(int32_t id, const void* values, int32_t count, bool is_public);
  Result SetEditRecord(int32_t id, const void* values, int32_t count, bool is_public);
  Result SetSwitchPositions(int32_t id, const void* values, int32_t count, bool is_public);

  // print_mode.cpp
  Result SelectPrintMode(int32_t mode);
  Result ApplyPrintMode(int32_t mode);
  Result ApplyCustomDefinitions(int32_t mode);
  Result ApplyModeValues(int32_t mode);
  Result SetSecondPmiFolder(const char* folder);  // null: none
  Result ApplyRules();
  bool Fires(const TdffRule& rule) const;
  Result ApplyPaperSizeRule(const TdffRule& rule);
  Result FillFrom(int32_t target, int32_t data, int32_t path);

  // ink_amounts.cpp
  Result SetInkUnits(int32_t id, const void* values, int32_t count, bool is_public);
  Result SetInkPercents(int32_t id, const void* values, int32_t count, bool is_public);
  Result SetInkSummary(int32_t id, const void* values, int32_t count, bool is_public);
  int32_t ClampToRange(int32_t id, int32_t value) const;
  Result MirrorInkValues(int32_t target, Values values);
  void DeriveInkSummary(Values percents);
  Result SetInksPercent(int32_t percent, Values codes);
  void ForceListedInks();

  // calibration.cpp
  Result CheckCalibration(int32_t written);

  struct SpecialParam;
  static const SpecialParam kSpecialParams[];

  ParamTable* table_ = nullptr;
  PmiResource* pmi_ = nullptr;
  std::string message_;
  std::vector<PathSetting> paths_;
  std::vector<std::pair<int32_t, int32_t>> public_ids_;       // public, internal; in the file's order
  std::vector<std::pair<int32_t, ParamLimits>> base_limits_;  // of the parameters that the print mode changed
};

// The get-value callback with a CPRTInfoSet as context.
int32_t ParamCallback_GetValueOfStore(void* store, int32_t id, void** value, int32_t* element_size,
                                      int32_t* type);

}  // namespace qxhr
