// Print-mode files: their tags, and the questions that the core asks of one. Everything else (single keys,
// counts, raw values) is there through root(). All operations answer a TdffError code; TDFF_ERR_NOTSUPPORT
// means not defined. The file is read once, when it is opened. All questions and changes are contract,
// although the core uses few of them: none goes for want of a caller.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "common/tdff.h"

namespace qxhr {

// Tags at the root and of the tables below it.
enum PmiTag : int32_t {
  kPmiType = 0x40000001,             // text: "PMID", "QXMI", or what another resource calls itself
  kPmiCode = 0x40000003,             // the same in a print-mode file and its extension
  kPmiDefaultSelector = 0x40000004,  // mask
  kPmiFirstInt = 0x40000005,
  kPmiSecondInt = 0x40000006,
  kPmiModeTables = 0x40000007,
  kPmiModes = 0x40001001,          // below kPmiModeTables: one chunk a print mode
  kPmiCommonGroups = 0x40001002,   // values that several print modes share
  kPmiStepTables = 0x40001003,     // {key {row 1.. {limit, value}}}
  kPmiVariantGroups = 0x40001004,  // a second level of shared values
  kPmiInfoIds = 0x4000100A,        // parameters that the host may read of every print mode
  kPmiValueIds = 0x4000100B,       // parameters that change with the print mode
  kPmiThirdIds = 0x4000100C,
  kPmiRuleGroups = 0x40000008,  // {group 0.. {rule {conditions, actions}}}
  kPmiRuleConditions = 0x400032BC,
  kPmiRuleActions = 0x400032BD,
  kPmiDefinitions = 0x4000000A,
  kPmiParamDefinitions = 0x400011F4,  // below kPmiDefinitions: {parameter {fields}}
  kPmiModeDefinitions = 0x400011F5,   // {print mode {parameter {fields}}}
};

// Tags in a print mode's own chunk, next to its values (whose tags are parameter identifiers).
enum PmiModeTag : int32_t {
  kPmiBaseMode = 0x40003001,  // in extensions: the print mode whose values this one uses
  kPmiModeMask = 0x40003002,
  kPmiModeFirstInt = 0x40003050,
  kPmiModeSecondInt = 0x40003051,
  kPmiModeCommonGroup = 0x40003064,   // 0 or less: none
  kPmiModeStepTable = 0x40003065,     // negative: none
  kPmiModeVariantGroup = 0x40003066,  // 0 or less: none
};

// Fields of a parameter's definition.
enum PmiFieldTag : int32_t {
  kPmiFieldType = 0x40003258,
  kPmiFieldAccess = 0x40003259,
  kPmiFieldValueCheck = 0x4000325A,
  kPmiFieldValueRanges = 0x4000325B,
  kPmiFieldValueList = 0x4000325C,
  kPmiFieldValue = 0x4000325D,
  kPmiFieldName = 0x4000325E,
  kPmiFieldCountCheck = 0x4000325F,
  kPmiFieldCountRanges = 0x40003260,
  kPmiFieldEmptyAllowed = 0x40003261,
  kPmiFieldPublicId = 0x40003262,
};

constexpr int32_t kNoPublicId = -9999;
constexpr int32_t kNoPrintMode = -1;

struct IntRange {
  int32_t low = 0;
  int32_t high = 0;
  bool operator==(const IntRange&) const = default;
};

// Which values and how many of them a parameter takes.
struct ParamLimits {
  int32_t value_check = 0;  // 1: every value lies in one of the ranges, 2: in the list; 0: no check
  std::vector<IntRange> value_ranges;
  std::vector<int32_t> value_list;
  int32_t count_check = 0;  // 1: the number of values lies in one of the ranges
  std::vector<IntRange> count_ranges;
  bool empty_allowed = false;
};

// A parameter's definition.
struct ParamIDInfo : ParamLimits {
  int32_t id = 0;
  int32_t public_id = kNoPublicId;
  int32_t type = 0;  // ParamType of qxhr/params.h
  int32_t access = 0;
  std::string name;
  TdffValue default_value;  // elements as stored; no data: none
};

// What a print mode changes in a parameter's definition. Each part counts only when its flag is set.
struct PmValueInfo : ParamLimits {
  int32_t id = 0;
  bool has_value_check = false;
  bool has_count_check = false;
  bool has_value = false;
  TdffValue value;
};

struct TdffRule {
  struct Item {
    int32_t id = 0;  // parameter
    std::vector<int32_t> values;
    bool operator==(const Item&) const = default;
  };
  std::vector<Item> conditions;
  std::vector<Item> actions;
  bool operator==(const TdffRule&) const = default;
};

class PmiDocument {
 public:
  // Both apply the document's own selector mask. TdffMode::kEdit is needed for changing and saving.
  uint32_t OpenFile(const std::string& path, TdffMode mode = TdffMode::kRead);
  uint32_t OpenMemory(std::vector<uint8_t> image, TdffMode mode = TdffMode::kRead);
  uint32_t SaveFile(const std::string& path, uint16_t byte_order = kTdffLittleEndian) {
    return file_.SaveFile(path, byte_order);
  }
  uint32_t SaveMemory(std::vector<uint8_t>& image, uint16_t byte_order = kTdffLittleEndian) {
    return file_.SaveMemory(image, byte_order);
  }
  void Clear();

  const TdffNode& root() const { return file_.root(); }
  TdffNode& root() { return file_.root(); }

  uint32_t GetTypeString(std::string& type) const;
  uint32_t GetDocumentCode(int32_t& code) const { return GetInt({kPmiCode}, code); }
  uint32_t GetDefaultSelector(int32_t& mask) const { return GetInt({kPmiDefaultSelector}, mask); }
  // kPmiFirstInt, kPmiSecondInt, or of a print mode kPmiModeFirstInt, kPmiModeSecondInt.
  uint32_t GetIntValue(int32_t tag, int32_t& value, int32_t print_mode = kNoPrintMode) const;

  // Lists of parameter identifiers: kPmiInfoIds, kPmiValueIds, kPmiThirdIds.
  uint32_t GetPmInfoIdList(std::vector<int32_t>& ids) const { return GetIds(kPmiInfoIds, ids); }
  uint32_t GetPmInfoValueIdList(std::vector<int32_t>& ids) const { return GetIds(kPmiValueIds, ids); }
  uint32_t GetThirdPmIdList(std::vector<int32_t>& ids) const { return GetIds(kPmiThirdIds, ids); }

  // Visible print modes, in file order. They are listed at the first question after an open; those whose mask
  // shares no bit with the selector are left out.
  void SetSelector(int32_t mask) { selector_ = mask; }
  int32_t CountPrintModes();  // -1: there is no table of print modes
  uint32_t GetPrintModeByIndex(int32_t index, int32_t& print_mode);

  // A print mode's value of a parameter: its own, else its common group's, else its variant group's.
  uint32_t GetPrintModeValue(int32_t print_mode, int32_t id, TdffValue& value) const;
  uint32_t GetPrintModeInt(int32_t print_mode, int32_t tag, int32_t& value) const;
  uint32_t GetCommonGroupIndex(int32_t print_mode, int32_t& group) const;
  uint32_t GetVariantGroupIndex(int32_t print_mode, int32_t& group) const;
  uint32_t GetStepTableIndex(int32_t print_mode, int32_t& table) const;
  uint32_t GetCommonGroupValue(int32_t group, int32_t id, TdffValue& value) const;
  uint32_t GetVariantGroupValue(int32_t group, int32_t id, TdffValue& value) const;
  // kParamModeColorReproductions in the print mode's common group.
  uint32_t GetCommonGroupParam1570(int32_t print_mode, TdffValue& value) const;
  // The value of the first row whose limit is at most `threshold`; without one `value` stays as it is.
  uint32_t LookupStepTable(int32_t print_mode, int32_t key, uint32_t threshold, int32_t& value) const;

  // Rule groups 0, 1, 2 and so on. Of a group's rules the first one that applies counts.
  uint32_t GetRules(std::vector<std::vector<TdffRule>>& groups) const;

  // Definitions in file order, as far as they are told: missing fields stay empty.
  uint32_t EnumParamIDInfo(std::vector<ParamIDInfo>& infos) const;
  uint32_t GetParamIDInfo(int32_t id, ParamIDInfo& info) const;
  uint32_t EnumPmValueInfo(int32_t print_mode, std::vector<PmValueInfo>& infos) const;
  uint32_t GetPmValueInfo(int32_t print_mode, int32_t id, PmValueInfo& info) const;
  uint32_t SetParamIDInfo(const ParamIDInfo& info);
  uint32_t SetPmValueInfo(int32_t print_mode, const PmValueInfo& info);

 private:
  uint32_t GetInt(const TdffPath& path, int32_t& value) const;
  uint32_t GetIds(int32_t tag, std::vector<int32_t>& ids) const;
  uint32_t ListPrintModes();

  TdffFile file_;
  int32_t selector_ = -1;
  std::optional<std::vector<int32_t>> print_modes_;
};

// Definitions as they stand in a file.
TdffValue TdffItemOf(const ParamIDInfo& info);
TdffValue TdffItemOf(const PmValueInfo& info);

}  // namespace qxhr
