/*
 * Turns the tag tree of a print-mode file into typed answers and writes definitions back as items
 * of that tree. A question builds a path of tags, fetches the value below the root and converts
 * it. The helpers for definitions and rules throw when they meet damage, and the TdffCatch around
 * them makes an error code of it. Opening clears the old state and then reads the selector, by
 * which the list of visible print modes is filtered at the first question. That list stays until
 * the document is cleared.
 */
#include "common/pmi_document.h"

#include <algorithm>
#include <utility>

#include "qxhr/params.h"

namespace qxhr {
namespace {

// Another item where a chunk belongs is damage; read as an empty chunk it would switch checks and rules off.
const std::vector<TdffValue>& ItemsOf(const TdffValue& chunk) {
  if (chunk.type != kTdffChunk) throw TdffException(TDFF_ERR_PARAM);
  return chunk.items;
}

// A single 32-bit number; `otherwise` when the definition does not tell the field, or leaves it empty.
int32_t IntField(const TdffValue& definition, int32_t tag, int32_t otherwise = 0) {
  const TdffValue* field = definition.Find(tag);
  // The count is looked at before the kind of data, so a field without elements gives `otherwise`
  // whatever its type is.
  if (!field || field->count() == 0) return otherwise;
  if (field->count() > 1) throw TdffException(TDFF_ERR_INSUFFICENT_BUFFER);
  const auto number = field->Int();
  if (!number) throw TdffException(TDFF_ERR_PARAM);
  return *number;
}

// Takes any count of numbers, unlike IntField. A missing field gives an empty list; one that does
// not hold numbers throws.
std::vector<int32_t> IntsField(const TdffValue& definition, int32_t tag) {
  const TdffValue* field = definition.Find(tag);
  if (!field) return {};
  auto numbers = field->Ints();
  if (!numbers) throw TdffException(TDFF_ERR_PARAM);
  return *std::move(numbers);
}

// A number without a partner at the end is left out.
std::vector<IntRange> RangesField(const TdffValue& definition, int32_t tag) {
  const std::vector<int32_t> numbers = IntsField(definition, tag);
  std::vector<IntRange> ranges;
  // Testing i + 1 keeps the pairs whole: {1, 2, 3} gives the single range 1 to 2. It also holds
  // for an empty list, where size() - 1 would wrap around.
  for (size_t i = 0; i + 1 < numbers.size(); i += 2) ranges.push_back({numbers[i], numbers[i + 1]});
  return ranges;
}

// Copies the field out. A missing one gives a default TdffValue, so the callers need no null
// check.
TdffValue ValueField(const TdffValue& definition, int32_t tag) {
  const TdffValue* field = definition.Find(tag);
  return field ? *field : TdffValue{};
}

void ReadLimits(const TdffValue& definition, ParamLimits& limits) {
  ItemsOf(definition);  // throws when it is no chunk
  limits.value_check = IntField(definition, kPmiFieldValueCheck);
  limits.value_ranges = RangesField(definition, kPmiFieldValueRanges);
  limits.value_list = IntsField(definition, kPmiFieldValueList);
  limits.count_check = IntField(definition, kPmiFieldCountCheck);
  limits.count_ranges = RangesField(definition, kPmiFieldCountRanges);
  limits.empty_allowed = IntField(definition, kPmiFieldEmptyAllowed) != 0;
}

void Read(const TdffValue& definition, ParamIDInfo& info) {
  info = {};
  ReadLimits(definition, info);
  info.id = definition.tag;
  info.public_id = IntField(definition, kPmiFieldPublicId, kNoPublicId);
  info.type = IntField(definition, kPmiFieldType);
  info.access = IntField(definition, kPmiFieldAccess);
  // Without a stored count check the sign of the type decides: negative types may be empty, others
  // not. This has to follow ReadLimits, whose empty_allowed it replaces.
  if (!definition.Find(kPmiFieldCountCheck)) info.empty_allowed = info.type < 0;  // arrays
  info.name = ValueField(definition, kPmiFieldName).Text().value_or("");
  info.default_value = ValueField(definition, kPmiFieldValue);
}

void Read(const TdffValue& definition, PmValueInfo& info) {
  info = {};
  ReadLimits(definition, info);
  info.id = definition.tag;
  info.value = ValueField(definition, kPmiFieldValue);
  // The flags have no tags of their own but follow from what was read. A stored check of 0 is the
  // same as no check, and the ranges next to it then don't count.
  info.has_value_check = info.value_check != 0;
  info.has_count_check = info.count_check != 0;
  info.has_value = info.value.count() > 0;
}

// Replaces `infos` with one entry for each item below `path`, in stored order. Damage in one
// definition fails the whole call; the entries read before it and the unfinished one stay in the
// list.
template <class Info>
uint32_t ReadAll(const TdffNode& root, const TdffPath& path, std::vector<Info>& infos) {
  infos.clear();
  TdffValue definitions;
  if (const uint32_t error = root.GetValue(path, definitions)) return error;
  return TdffCatch([&] {
    for (const TdffValue& definition : ItemsOf(definitions)) Read(definition, infos.emplace_back());
  });
}

// `info` keeps its old content when nothing is found at `path`, but is reset and perhaps half
// filled when the definition turns out to be damaged.
template <class Info>
uint32_t ReadOne(const TdffNode& root, const TdffPath& path, Info& info) {
  TdffValue definition;
  if (const uint32_t error = root.GetValue(path, definition)) return error;
  return TdffCatch([&] { Read(definition, info); });
}

// The inverse of RangesField: {{-5, 0}, {10, 20}} is written as -5, 0, 10, 20.
TdffValue RangesOf(int32_t tag, const std::vector<IntRange>& ranges) {
  std::vector<int32_t> numbers;
  for (const IntRange& range : ranges) numbers.insert(numbers.end(), {range.low, range.high});
  return TdffIntsOf(tag, numbers);
}

// Apart from AddCountLimits, so that a PmValueInfo can store the one part without the other.
void AddValueLimits(const ParamLimits& limits, std::vector<TdffValue>& fields) {
  fields.push_back(TdffIntsOf(kPmiFieldValueCheck, {limits.value_check}));
  fields.push_back(RangesOf(kPmiFieldValueRanges, limits.value_ranges));
  fields.push_back(TdffIntsOf(kPmiFieldValueList, limits.value_list));
}

void AddCountLimits(const ParamLimits& limits, std::vector<TdffValue>& fields) {
  fields.push_back(TdffIntsOf(kPmiFieldCountCheck, {limits.count_check}));
  fields.push_back(RangesOf(kPmiFieldCountRanges, limits.count_ranges));
  fields.push_back(TdffIntsOf(kPmiFieldEmptyAllowed, {limits.empty_allowed}));
}

// Takes its own copy because the tag changes: whatever tag the value had, readers look for it
// under kPmiFieldValue.
void AddValue(TdffValue value, std::vector<TdffValue>& fields) {
  value.tag = kPmiFieldValue;
  fields.push_back(std::move(value));
}

// A row of a step table: {limit, value} as two numbers or as one pair.
uint32_t ReadStep(TdffValue row, uint32_t& limit, int32_t& value) {
  // A pair has both numbers in one element. Relabelled as plain 32-bit numbers, the same data
  // reads as two. `row` is passed by value, so the caller's type is not touched.
  if (row.type == kTdffPair || row.type == kTdffUnsignedPair) row.type = kTdffUint32;
  const auto numbers = row.Ints();
  if (!numbers || numbers->size() != 2) return TDFF_ERR_PARAM;
  // Limits compare as unsigned: a stored -1 becomes 0xFFFFFFFF, which only that same threshold
  // reaches.
  limit = static_cast<uint32_t>(numbers->front());
  value = numbers->back();
  return 0;
}

// What a rule compares or sets: {parameter: numbers}.
std::vector<TdffRule::Item> RuleItems(const TdffValue& rule, int32_t tag) {
  const TdffValue* part = rule.Find(tag);
  // A rule must have both parts, or one without conditions would pass for a rule that always
  // applies. A part that is there but has no items is accepted as an empty list.
  if (!part) throw TdffException(TDFF_ERR_NOTSUPPORT);
  std::vector<TdffRule::Item> items;
  for (const TdffValue& item : ItemsOf(*part)) {
    auto values = item.Ints();
    if (!values) throw TdffException(TDFF_ERR_PARAM);
    items.push_back({item.tag, *std::move(values)});
  }
  return items;
}

}  // namespace

// Writes every field, empty ones too. Were the count check left out, Read would derive
// empty_allowed from the type instead of taking the stored one.
TdffValue TdffItemOf(const ParamIDInfo& info) {
  std::vector<TdffValue> fields = {TdffIntsOf(kPmiFieldType, {info.type}),
                                   TdffIntsOf(kPmiFieldAccess, {info.access})};
  AddValueLimits(info, fields);
  AddCountLimits(info, fields);
  fields.push_back(TdffTextOf(kPmiFieldName, info.name));
  AddValue(info.default_value, fields);
  fields.push_back(TdffIntsOf(kPmiFieldPublicId, {info.public_id}));
  return TdffChunkOf(info.id, std::move(fields));
}

// Writes just the flagged parts, because Read derives the flags from what it finds. A flag that is
// set beside a check of 0 comes back cleared.
TdffValue TdffItemOf(const PmValueInfo& info) {
  std::vector<TdffValue> fields;
  if (info.has_value_check) AddValueLimits(info, fields);
  if (info.has_count_check) AddCountLimits(info, fields);
  if (info.has_value) AddValue(info.value, fields);
  return TdffChunkOf(info.id, std::move(fields));
}

// The file

uint32_t PmiDocument::OpenFile(const std::string& path, TdffMode mode) {
  // Has to come first: GetDefaultSelector leaves selector_ alone when the file has no mask, so the
  // mask of the previous document would stay in force.
  Clear();
  const uint32_t error = file_.OpenFile(path, mode);
  GetDefaultSelector(selector_);  // without one every print mode is visible
  return error;
}

uint32_t PmiDocument::OpenMemory(std::vector<uint8_t> image, TdffMode mode) {
  Clear();
  const uint32_t error = file_.OpenMemory(std::move(image), mode);
  GetDefaultSelector(selector_);
  return error;
}

void PmiDocument::Clear() {
  file_.Reset();
  // All bits are set, so this meets every mask except 0.
  selector_ = -1;
  print_modes_.reset();
}

// Writes `value` only on success, which lets callers preset a default, as OpenFile does with
// selector_.
uint32_t PmiDocument::GetInt(const TdffPath& path, int32_t& value) const {
  TdffValue stored;
  if (const uint32_t error = root().GetValue(path, stored)) return error;
  const auto number = stored.Int();
  if (!number) return TDFF_ERR_PARAM;
  value = *number;
  return 0;
}

uint32_t PmiDocument::GetIds(int32_t tag, std::vector<int32_t>& ids) const {
  TdffValue stored;
  if (const uint32_t error = root().GetValue({kPmiModeTables, tag}, stored)) return error;
  auto numbers = stored.Ints();
  if (!numbers) return TDFF_ERR_PARAM;
  ids = *std::move(numbers);
  return 0;
}

uint32_t PmiDocument::GetTypeString(std::string& type) const {
  TdffValue stored;
  if (const uint32_t error = root().GetValue({kPmiType}, stored)) return error;
  const auto text = stored.Text();
  if (!text) return TDFF_ERR_PARAM;
  type = *text;
  return 0;
}

// The tag decides the place: the first two stand at the root and leave print_mode unused, the
// other two in that print mode's chunk. Any other tag is refused, even if the file has a number
// under it.
uint32_t PmiDocument::GetIntValue(int32_t tag, int32_t& value, int32_t print_mode) const {
  switch (tag) {
    case kPmiFirstInt:
    case kPmiSecondInt:
      return GetInt({tag}, value);
    case kPmiModeFirstInt:
    case kPmiModeSecondInt:
      return GetPrintModeInt(print_mode, tag, value);
    default:
      return TDFF_ERR_PARAM;
  }
}

// Print modes

// Reads the masks alone: a damaged value in one print mode must not hide the others.
uint32_t PmiDocument::ListPrintModes() {
  const TdffPath table = {kPmiModeTables, kPmiModes};
  uint32_t count = 0;
  if (const uint32_t error = root().GetItemCount(table, count)) return error;
  // Collected apart and moved over at the end, so a failure half-way leaves print_modes_ unset and
  // the next question lists anew.
  std::vector<int32_t> visible;
  for (uint32_t i = 0; i < count; ++i) {
    TdffItemInfo mode;
    if (const uint32_t error = root().GetItemInfo(table, i, mode)) return error;
    if (mode.tag < 0) return TDFF_ERR_UNKNOWN;
    int32_t mask = 0;
    // A mask that is missing or unreadable shows the print mode; a readable one must share a bit
    // with the selector. With selector 2, mask 1 gives 0 and is hidden, while mask 2 is listed.
    if (GetPrintModeInt(mode.tag, kPmiModeMask, mask) || (mask & selector_) != 0) visible.push_back(mode.tag);
  }
  print_modes_ = std::move(visible);
  return 0;
}

int32_t PmiDocument::CountPrintModes() {
  // The optional tells a list that is empty from one not made yet. Once made it is not filtered
  // again, so SetSelector belongs between the open and the first question.
  if (!print_modes_ && ListPrintModes()) return -1;
  return static_cast<int32_t>(print_modes_->size());
}

uint32_t PmiDocument::GetPrintModeByIndex(int32_t index, int32_t& print_mode) {
  if (!print_modes_)
    if (const uint32_t error = ListPrintModes()) return error;
  if (print_modes_->empty()) return TDFF_ERR_UNKNOWN;
  if (index < 0 || static_cast<size_t>(index) >= print_modes_->size()) return TDFF_ERR_PARAM;
  print_mode = (*print_modes_)[static_cast<size_t>(index)];
  return 0;
}

uint32_t PmiDocument::GetPrintModeValue(int32_t print_mode, int32_t id, TdffValue& value) const {
  int32_t group = 0;
  uint32_t error = root().GetValue({kPmiModeTables, kPmiModes, print_mode, id}, value);
  // Only "not defined" leads on to the next level; a damaged value ends the search with its own
  // error, so no shared value covers it up. A group of 0 or less skips the level and keeps the
  // error.
  if (error == TDFF_ERR_NOTSUPPORT && GetCommonGroupIndex(print_mode, group) == 0 && group > 0)
    error = GetCommonGroupValue(group, id, value);
  // Also reached without a common group, as `error` is then still that of the print mode's own
  // look-up.
  if (error == TDFF_ERR_NOTSUPPORT && GetVariantGroupIndex(print_mode, group) == 0 && group > 0)
    error = GetVariantGroupValue(group, id, value);
  return error;
}

uint32_t PmiDocument::GetPrintModeInt(int32_t print_mode, int32_t tag, int32_t& value) const {
  return GetInt({kPmiModeTables, kPmiModes, print_mode, tag}, value);
}

uint32_t PmiDocument::GetCommonGroupIndex(int32_t print_mode, int32_t& group) const {
  return GetPrintModeInt(print_mode, kPmiModeCommonGroup, group);
}

uint32_t PmiDocument::GetVariantGroupIndex(int32_t print_mode, int32_t& group) const {
  return GetPrintModeInt(print_mode, kPmiModeVariantGroup, group);
}

uint32_t PmiDocument::GetStepTableIndex(int32_t print_mode, int32_t& table) const {
  return GetPrintModeInt(print_mode, kPmiModeStepTable, table);
}

uint32_t PmiDocument::GetCommonGroupValue(int32_t group, int32_t id, TdffValue& value) const {
  return root().GetValue({kPmiModeTables, kPmiCommonGroups, group, id}, value);
}

uint32_t PmiDocument::GetVariantGroupValue(int32_t group, int32_t id, TdffValue& value) const {
  return root().GetValue({kPmiModeTables, kPmiVariantGroups, group, id}, value);
}

uint32_t PmiDocument::GetCommonGroupParam1570(int32_t print_mode, TdffValue& value) const {
  int32_t group = 0;
  if (const uint32_t error = GetCommonGroupIndex(print_mode, group)) return error;
  return GetCommonGroupValue(group, kParamModeColorReproductions, value);
}

uint32_t PmiDocument::LookupStepTable(int32_t print_mode, int32_t key, uint32_t threshold,
                                      int32_t& value) const {
  int32_t table = 0;
  if (const uint32_t error = GetStepTableIndex(print_mode, table)) return error;
  // Table 0 is a real one, unlike group 0 of the common and variant groups.
  if (table < 0) return TDFF_ERR_NOTSUPPORT;
  uint32_t rows = 0;
  uint32_t error = root().GetItemCount({kPmiModeTables, kPmiStepTables, table, key}, rows);
  // Rows are fetched by their tags, 1 to the count, not by their position in the file.
  for (uint32_t i = 1; i <= rows; ++i) {
    TdffValue row;
    uint32_t limit = 0;
    int32_t found = 0;
    error = root().GetValue({kPmiModeTables, kPmiStepTables, table, key, static_cast<int32_t>(i)}, row);
    if (!error) error = ReadStep(std::move(row), limit, found);
    // Damaged rows are passed over like those whose limit is too high. With limits 300, 150 and
    // 50, a threshold of 200 passes the first row and stops at the second. The first match wins,
    // so the limits have to fall from row to row for it to be the nearest.
    if (error || limit > threshold) continue;
    value = found;
    return 0;
  }
  // No row matched: this is the error of the count or of the last row tried, and 0 if that row was
  // readable. So 0 alone does not tell that `value` was set.
  return error;
}

uint32_t PmiDocument::GetRules(std::vector<std::vector<TdffRule>>& groups) const {
  groups.clear();
  TdffValue stored;
  if (const uint32_t error = root().GetValue({kPmiRuleGroups}, stored)) return error;
  // The file may store the groups in any order; sorted by tag, each can be compared with the
  // number of groups read so far.
  std::ranges::sort(stored.items, {}, &TdffValue::tag);
  return TdffCatch([&] {
    for (const TdffValue& group : ItemsOf(stored)) {
      // Tags must run 0, 1, 2 without a gap or a repeat: both 0, 2 and 0, 0 fail at the second
      // group, where 1 is expected.
      if (group.tag != static_cast<int32_t>(groups.size())) throw TdffException(TDFF_ERR_NOTSUPPORT);
      std::vector<TdffRule>& rules = groups.emplace_back();
      for (const TdffValue& rule : ItemsOf(group))
        rules.push_back({RuleItems(rule, kPmiRuleConditions), RuleItems(rule, kPmiRuleActions)});
    }
  });
}

// Definitions

uint32_t PmiDocument::EnumParamIDInfo(std::vector<ParamIDInfo>& infos) const {
  return ReadAll(root(), {kPmiDefinitions, kPmiParamDefinitions}, infos);
}

uint32_t PmiDocument::GetParamIDInfo(int32_t id, ParamIDInfo& info) const {
  return ReadOne(root(), {kPmiDefinitions, kPmiParamDefinitions, id}, info);
}

uint32_t PmiDocument::EnumPmValueInfo(int32_t print_mode, std::vector<PmValueInfo>& infos) const {
  return ReadAll(root(), {kPmiDefinitions, kPmiModeDefinitions, print_mode}, infos);
}

uint32_t PmiDocument::GetPmValueInfo(int32_t print_mode, int32_t id, PmValueInfo& info) const {
  return ReadOne(root(), {kPmiDefinitions, kPmiModeDefinitions, print_mode, id}, info);
}

// Needs a document opened with TdffMode::kEdit. The path ends at the table because the item brings
// the parameter's id as its tag.
uint32_t PmiDocument::SetParamIDInfo(const ParamIDInfo& info) {
  return file_.root().PutItem({kPmiDefinitions, kPmiParamDefinitions}, TdffItemOf(info));
}

uint32_t PmiDocument::SetPmValueInfo(int32_t print_mode, const PmValueInfo& info) {
  return file_.root().PutItem({kPmiDefinitions, kPmiModeDefinitions, print_mode}, TdffItemOf(info));
}

}  // namespace qxhr
