/*
 * Fills the parameter table from the print-mode file and then serves reads and writes of it by
 * internal identifier. Initialize comes before the rest: it defines the parameters, lays paths and
 * settings over the file's values, and selects a print mode last. StoreNumbers and StoreFromFile
 * write straight to the table, while SetNumbers, SetNumber, SetBytes and SetText go through
 * SetValue and so set off a parameter's special behaviour. A host's custom values pass
 * CheckCustomValues before CustomValues, which ignores the errors that the check has ruled out.
 */
#include "core/params/param_store.h"

#include <strings.h>

#include <algorithm>
#include <cstring>

#include "common/edit_record.h"
#include "common/file_io.h"
#include "core/params/code_list.h"
#include "core/params/pmi_resource.h"

namespace qxhr {
namespace {

constexpr int32_t kPublicInksetAll = 528;  // names 786 when the print-mode file gives it to no parameter
constexpr Result kOutOfRange = QXHR_ERR_PARAM_OUTRANGE;

}  // namespace

bool CPRTInfoSet::IsCodeList(int32_t id) {
  return id == kParamSourceInksetAll || id == kParamSourceInksetColor || id == kParamPrintInksetAll ||
         id == kParamPrintInksetColor;
}

// Returns at the first error and undoes nothing, so the table then holds what was stored up to
// that point.
Result CPRTInfoSet::Initialize(const std::vector<PathSetting>* paths, const std::vector<IntSetting>& values) {
  if (!table_ || !pmi_) return QXHR_ERR_INTERNAL;
  if (paths) paths_ = *paths;
  pmi_->CloseExtension();
  // Has to run before the table's Reset: the buffers are found through the record in the table,
  // and without it their addresses are lost.
  ReleaseEditRecord();
  public_ids_.clear();
  base_limits_.clear();
  table_->Reset();

  std::vector<ParamIDInfo> infos;
  if (pmi_->main().EnumParamIDInfo(infos) || infos.empty()) {
    message_ = "Initialize Parameter Error! : EnumParamIDInfo() failed.\n";
    return QXHR_ERR_FILE_DATA;
  }
  for (const ParamIDInfo& info : infos)
    if (Result r = DefineParam(info)) return r;
  // Settings come after the definitions, whose values they replace, and before the print mode,
  // whose index may be one of them.
  if (Result r = StoreSettings(values)) return r;

  if (Result r = StoreNumber(kParamIdBound, kParamIdEnd)) return r;
  int32_t modes = 0;
  // Without a buffer even a successful call answers QXHR_ERR_BUFFER_SHORT, so the result is
  // dropped. After a failure modes is still 0.
  EnumPmIndex(nullptr, &modes);
  // EnumPmIndex may have stored this number already, but it ignores a failure to do so; this write
  // reports it.
  if (Result r = StoreNumber(kParamPrintModeCount, modes)) return r;
  const auto mode = Int(kParamPrintModeIndex);
  return modes > 0 && mode ? SelectPrintMode(*mode) : 0;
}

// The buffers in the record belong to it; only a record that the halftone module wrote has its size.
void CPRTInfoSet::ReleaseEditRecord() {
  uint8_t* record = nullptr;
  int32_t size = 0;
  table_->GetValueAddress(kParamEditRecord, &record, false);
  table_->GetNum(kParamEditRecord, &size, false);
  if (!record || size != static_cast<int32_t>(sizeof(EditRecord))) return;
  FreeEditTableRecord(reinterpret_cast<EditRecord*>(record));
}

Result CPRTInfoSet::DefineParam(const ParamIDInfo& info) {
  ParamEntry* entry = table_->GetItem(info.id);
  if (!entry) {
    message_ = MessageText(
        "Initialize ParameterID Error! : Not found parameter id information in PMI resource. (id = %d) \n",
        info.id);
    return QXHR_ERR_PARAM_OUTRANGE;
  }
  // Type and limits must be in place before the two stores below, since StoreFromFile takes the
  // element size from the entry's type.
  entry->id = info.id;
  entry->public_id = info.public_id == kNoPublicId ? BuiltInPublicId(info.id) : info.public_id;
  entry->type = info.type;
  entry->access = info.access;
  entry->name = info.name;
  entry->limits = info;
  if (Result r = table_->ResetValue(info.id)) return r;
  if (Result r = StoreFromFile(info.id, info.default_value, true)) {
    message_ = MessageText("Initialize ParameterID Error! : Set default value(id = %s) failed.\n",
                           info.name.c_str());
    return r;
  }
  // The same value goes in twice, as default and as current value. If the second is out of range,
  // the file contradicts itself, so the code becomes QXHR_ERR_FILE_DATA: a default of 9 with the
  // range 0 to 5 ends here. Other codes pass unchanged and without a message.
  if (Result r = StoreFromFile(info.id, info.default_value, false)) {
    if (r != QXHR_ERR_PARAM_OUTRANGE) return r;
    message_ = MessageText("Initialize ParameterID Error! : Set value(id = %s) failed.\n", info.name.c_str());
    return QXHR_ERR_FILE_DATA;
  }
  if (entry->public_id > 0) public_ids_.emplace_back(entry->public_id, info.id);
  return 0;
}

Result CPRTInfoSet::StoreSettings(const std::vector<IntSetting>& values) {
  for (const auto& [id, path] : paths_) {
    // An empty path leaves the value from the print-mode file in force.
    if (path.empty()) continue;
    if (Result r = StoreFromFile(id, TdffTextOf(id, path), false)) {
      message_ = MessageText("Initialize Parameter Error! : SetValue(id=%Xh, path=%s) failed. id \n",
                             static_cast<unsigned>(id), path.c_str());
      return r;
    }
  }
  for (const auto& [id, value] : values) {
    if (Result r = StoreNumber(id, value)) {
      message_ = MessageText("Initialize Parameter Error! : SetValue(id=%Xh, value=%d) failed. id \n",
                             static_cast<unsigned>(id), value);
      return r;
    }
  }
  return 0;
}

Result CPRTInfoSet::StoreNumbers(int32_t id, std::span<const int64_t> numbers) {
  if (!table_) return QXHR_ERR_INTERNAL;
  std::vector<uint8_t> elements;
  if (Result r = table_->ToElements(id, numbers, elements)) return r;
  return table_->SetValue(id, elements.data(), static_cast<int32_t>(numbers.size()), false);
}

Result CPRTInfoSet::StoreFromFile(int32_t id, const TdffValue& value, bool as_default) {
  // Pointers in a file would be freed as the halftone module's own.
  if (id == kParamEditRecord && !value.data.empty()) return QXHR_ERR_FILE_DATA;
  // Storing a default leaves the current record alone, so its buffers are freed only when the
  // value itself is replaced.
  if (id == kParamEditRecord && !as_default) ReleaseEditRecord();
  std::vector<uint8_t> elements;
  if (Result r = table_->ToElements(id, value, elements)) return r;
  const int32_t size = FindParamType(table_->GetItem(id)->type)->element_size;
  // The table counts in elements, not bytes: 12 bytes of a 4-byte type are 3 elements.
  const int32_t count = static_cast<int32_t>(elements.size()) / size;
  return as_default ? table_->SetDefault(id, elements.data(), count)
                    : table_->SetValue(id, elements.data(), count, false);
}

Result CPRTInfoSet::ConvertParamID(int32_t public_id, int32_t* id) const {
  // Searched in the file's order, so the first of two parameters with the same public identifier
  // wins. When nothing is found, *id stays as it was.
  for (const auto& [known, internal] : public_ids_) {
    if (known != public_id) continue;
    *id = internal;
    return 0;
  }
  if (public_id != kPublicInksetAll) return QXHR_ERR_PARAM_OUTRANGE;
  *id = kParamPrintInksetAll;
  return 0;
}

Result CPRTInfoSet::GetValueNum(int32_t id, int32_t* count, bool is_public) const {
  if (!count) return QXHR_ERR_PARAM;
  if (!table_) return QXHR_ERR_INTERNAL;
  // Hosts get the number of codes left after filtering, found by asking GetValue without a buffer.
  // That answers QXHR_ERR_BUFFER_SHORT once it has counted, which is success here. Internal
  // callers get the stored number instead: for {3, -1, 5} a host sees 2 and the core 3.
  if (is_public && IsCodeList(id)) {
    const Result r = GetValue(id, nullptr, &(*count = 0), is_public);
    return r == QXHR_ERR_BUFFER_SHORT ? 0 : r;
  }
  if (Result r = table_->GetNum(id, count, is_public)) return r;
  // Counted in groups of four elements: 8 stored elements give 2.
  if (id == kParamSwitchPositions) *count /= 4;
  return 0;
}

Result CPRTInfoSet::GetValue(int32_t id, void* buffer, int32_t* count, bool is_public) const {
  if (!count) return QXHR_ERR_PARAM;
  if (!table_) return QXHR_ERR_INTERNAL;
  if (!IsCodeList(id)) {
    const int32_t room = *count;
    const Result r = table_->CopyValue(id, buffer, count, is_public);
    // A job ink order that can't be read is answered with the source ink set. CopyValue may have
    // changed *count, so the caller's room is put back first. The recursion ends after one step
    // because that ink set is a code list.
    if (id != kParamJobInkOrder || r == 0 || r == QXHR_ERR_BUFFER_SHORT) return r;
    *count = room;
    return GetValue(kParamSourceInksetAll, buffer, count, is_public);
  }

  int32_t stored = 0;
  if (Result r = table_->GetNum(id, &stored, is_public)) return r;
  if (*count < 0) return QXHR_ERR_PARAM_OUTRANGE;
  if (stored > kMaxCodes) return QXHR_ERR_BUFFER_SHORT;
  const ParamReader reader = Reader();
  const ParamReader::Raw raw = reader.Get(id);
  const size_t size = static_cast<size_t>(raw.element_size);
  std::vector<uint8_t> kept;
  int32_t kept_count = 0;
  for (int32_t i = 0; i < raw.count; ++i) {
    // Drops free entries for internal callers too, and with them elements that can't be read as a
    // number, which count as -1. The others are kept as raw bytes, so the caller gets them in the
    // parameter's own type.
    if (reader.Number(raw, i).value_or(-1) < 0) continue;
    const uint8_t* element = raw.data + static_cast<size_t>(i) * size;
    kept.insert(kept.end(), element, element + size);
    ++kept_count;
  }
  // *count is the room on entry and the number of codes on return, so the comparison must come
  // before the assignment. A null buffer never fits, even when no code is left.
  const bool fits = buffer && *count >= kept_count;
  *count = kept_count;
  if (!fits) return QXHR_ERR_BUFFER_SHORT;
  if (!kept.empty()) std::memcpy(buffer, kept.data(), kept.size());
  return 0;
}

std::vector<int32_t> CPRTInfoSet::InkCodes(int32_t id) const {
  std::vector<int32_t> codes = UsedCodes(Ints(id));
  if (codes.size() > kMaxCodes) codes.resize(kMaxCodes);
  return codes;
}

// Elements that the host gave for a parameter, as numbers; empty for text.
std::vector<int32_t> CPRTInfoSet::ToInts(int32_t id, const void* values, int32_t count) const {
  const ParamEntry* entry = table_->GetItem(id);
  std::vector<int32_t> ints;
  if (!values || !entry) return ints;
  // A BOOL is an int32 here, not the byte that the callback shows; so is what the file doesn't define.
  const bool is_int32 = entry->type == kParamBool || entry->type == 0;
  const ParamReader::Raw raw{static_cast<const uint8_t*>(values), count, 0,
                             is_int32 ? kParamSint32 : entry->type};
  for (int32_t i = 0; i < count; ++i)
    if (const auto number = ParamReader::Number(raw, i)) ints.push_back(static_cast<int32_t>(*number));
  return ints;
}

// Reads one element at most; null, or an element that isn't a number, counts as off.
bool CPRTInfoSet::IsOn(int32_t id, const void* values) const {
  const std::vector<int32_t> first = ToInts(id, values, 1);
  return !first.empty() && first[0] != 0;
}

Result CPRTInfoSet::SetNumbers(int32_t id, std::span<const int64_t> numbers) {
  if (!table_) return QXHR_ERR_INTERNAL;
  std::vector<uint8_t> elements;
  if (Result r = table_->ToElements(id, numbers, elements)) return r;
  return SetValue(id, elements.data(), static_cast<int32_t>(numbers.size()), false);
}

Result CPRTInfoSet::SetNumber(int32_t id, int64_t number) {
  if (!table_) return QXHR_ERR_INTERNAL;
  // Eight bytes on the stack hold one element of a number type of up to 64 bits.
  uint8_t element[sizeof(int64_t)];
  if (Result r = table_->ToElement(id, number, element)) return r;
  return SetValue(id, element, 1, false);
}

Result CPRTInfoSet::SetBytes(int32_t id, std::span<const uint8_t> bytes) {
  if (!table_) return QXHR_ERR_INTERNAL;
  std::vector<uint8_t> elements;
  if (Result r = table_->ToElements(id, TdffBytesOf(id, {bytes.begin(), bytes.end()}), elements)) return r;
  // The byte count can serve as the element count because ToElements has refused a parameter with
  // wider elements.
  return SetValue(id, elements.data(), static_cast<int32_t>(elements.size()), false);
}

Result CPRTInfoSet::SetText(int32_t id, const std::string& text) {
  return SetBytes(id, {reinterpret_cast<const uint8_t*>(text.c_str()), text.size() + 1});
}

Result CPRTInfoSet::EnumPmIndex(int32_t* modes, int32_t* count) {
  if (!count) return QXHR_ERR_PARAM_NOT_SUPPORT;
  if (!pmi_) return QXHR_ERR_INTERNAL;
  const int32_t room = *count;
  std::vector<int32_t> found;
  *count = 0;
  if (Result r = pmi_->EnumPmIndex(found)) return r;
  if (const auto spool_type = Int(kParamSpoolType)) {
    // A mode names the spool types that it supports; an empty list means all, no list none.
    std::erase_if(found, [&](int32_t mode) {
      TdffValue types;
      if (pmi_->GetCheckedValue(mode, kParamModeSpoolTypes, types)) return true;
      // A list that can't be read as numbers is treated like an empty one, so the mode stays in.
      const std::vector<int32_t> listed = types.Ints().value_or(std::vector<int32_t>());
      return !listed.empty() && !Contains(listed, *spool_type);
    });
  }
  *count = static_cast<int32_t>(found.size());
  // Written only when the number has changed; a failure is ignored, since the caller's answer
  // doesn't depend on it.
  if (table_ && IntOr(kParamPrintModeCount, -1) != *count) StoreNumber(kParamPrintModeCount, *count);
  if (!modes) return QXHR_ERR_BUFFER_SHORT;
  if (room < 0) return QXHR_ERR_PARAM_OUTRANGE;
  // Unlike GetValue, this fills what room there is: with room for 2 of 3 modes, the first two are
  // copied, *count becomes 3 and the answer is QXHR_ERR_BUFFER_SHORT.
  std::copy_n(found.begin(), std::min(room, *count), modes);
  return room < *count ? QXHR_ERR_BUFFER_SHORT : 0;
}

bool CPRTInfoSet::HoldsBytes(int32_t id) const {
  const ParamEntry* entry = table_->GetItem(id);
  return entry && (entry->type == kParamUint08Array || entry->type == kParamString);
}

bool CPRTInfoSet::TakesBytes(int32_t public_id) const {
  int32_t id;
  return ConvertParamID(public_id, &id) == 0 ? HoldsBytes(id) : IsBlockParam(public_id);
}

// In elements of the parameter's type.
Result CPRTInfoSet::CustomElements(int32_t id, const QXHR_CUSTOM_PARAM& custom,
                                   std::vector<uint8_t>& elements) const {
  // For texts and bytes the_value points to bytes and num counts bytes; otherwise both are in
  // whole numbers.
  if (HoldsBytes(id)) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(custom.the_value);
    elements.assign(bytes, bytes + custom.num);
    return 0;
  }
  const std::vector<int64_t> numbers(custom.the_value, custom.the_value + custom.num);
  const Result r = table_->ToElements(id, numbers, elements);
  // A number that doesn't fit came from the host, not from a file, so the code is changed to say
  // so.
  return r == QXHR_ERR_FILE_DATA ? kOutOfRange : r;
}

Result CPRTInfoSet::CheckCustomValues(const QXHR_CUSTOM_PARAM& custom) const {
  int32_t id;
  std::vector<uint8_t> elements;
  if (!table_) return QXHR_ERR_INTERNAL;
  if (Result r = ConvertParamID(custom.id, &id)) return r;
  if (Result r = table_->CheckCount(id, custom.num)) return r;  // the host's list may be shorter
  if (Result r = CustomElements(id, custom, elements)) return r;
  return table_->CheckValue(id, elements.data(), custom.num, false);
}

// Expects values that CheckCustomValues has accepted, because the results of the conversions below
// are not looked at.
std::vector<int32_t> CPRTInfoSet::CustomValues(const QXHR_CUSTOM_PARAM& custom, int32_t* count) const {
  *count = custom.num;
  int32_t id = 0;
  ConvertParamID(custom.id, &id);
  const bool is_block = IsBlockParam(custom.id);
  if (!is_block && !HoldsBytes(id)) return {custom.the_value, custom.the_value + custom.num};
  std::vector<uint8_t> elements;
  CustomElements(id, custom, elements);
  // Bytes that are no block are widened, one int32 for each, and *count stays the host's num.
  if (!is_block) return {elements.begin(), elements.end()};
  *count = static_cast<int32_t>(elements.size());
  // Rounded up to whole int32s: a block of 5 bytes takes 2, *count says 5, and the last 3 bytes
  // are 0.
  std::vector<int32_t> packed((elements.size() + 3) / 4);
  std::copy(elements.begin(), elements.end(), reinterpret_cast<uint8_t*>(packed.data()));
  return packed;
}

int CPRTInfoSet::CheckMakerName() const {
  const std::string text = Reader().Text(kParamMakerName);
  // Tests the stored count, not the text: a text that is just its NUL has a count of 1 and isn't
  // reported as empty.
  if (Reader().Get(kParamMakerName).count == 0) return kMakerNameEmpty;
  const std::string_view name = QXHR_VENDOR_NAME;
  // Looks for the name at each offset, ignoring case. The sum on the left keeps a text shorter
  // than the name from wrapping an unsigned difference.
  for (size_t i = 0; i + name.size() <= text.size(); ++i)
    if (strncasecmp(text.c_str() + i, name.data(), name.size()) == 0) return kMakerNameFound;
  return kMakerNameOther;
}

int32_t ParamCallback_GetValueOfStore(void* store, int32_t id, void** value, int32_t* element_size,
                                      int32_t* type) {
  // A null store reads as a parameter without a value.
  if (!store) return 0;
  return ParamCallback_GetValue(static_cast<CPRTInfoSet*>(store)->table(), id, value, element_size, type);
}

}  // namespace qxhr
