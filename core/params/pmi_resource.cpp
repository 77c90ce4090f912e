/*
 * Reads the container files that describe print modes and answers queries about them. Load reads
 * and type-checks each given file in memory before a document is opened from it. Modes up to
 * kLastMainPrintMode are looked up in main_, larger ones in extension_ with a fallback to the base
 * mode in main_. The documents report TdffError codes, which TdffErrorToResult turns into results
 * at the edge of the class, while GetValue hands them on raw. The lists of ids that a caller may
 * ask for come from main_ alone, so the main document has to be open before modes of the extension
 * can be used.
 */
#include "core/params/pmi_resource.h"

#include <algorithm>
#include <limits>

#include "common/file_io.h"
#include "core/params/code_list.h"
#include "qxhr/params.h"

namespace qxhr {
namespace {

// Indexed by kind, so the order must stay that of DocumentKind.
constexpr const char* kTypeStrings[] = {"PMID", "QXMI", "JAR", "QRSP", "NMR"};  // by DocumentKind

// `opened`: the error of opening the document.
Result CheckKind(uint32_t opened, const PmiDocument& document, int kind) {
  // The open error goes first, as the type string can only be asked of an opened document.
  if (opened) return MainCode(TdffErrorToResult(opened));
  // A kind outside the table is not compared: each container that opens passes, and 0 is returned.
  if (kind < 0 || kind >= static_cast<int>(std::size(kTypeStrings))) return 0;
  std::string type;
  if (document.GetTypeString(type) || type != kTypeStrings[kind]) return QXHR_ERR_FILE_TYPE;
  return 0;
}

// Only a failed type check gets the kFromPrintModes mark; a file that can't be read keeps its
// plain code. On success `image` holds the bytes, so the caller opens the same contents that were
// checked.
Result ReadAndCheck(const std::string& path, int kind, std::vector<uint8_t>& image) {
  if (Result r = ReadNonEmptyFile(path, image)) return r;
  if (Result r = CheckTdffResourceTypeInMemory(image, kind)) return r | kFromPrintModes;
  return 0;
}

}  // namespace

Result ReadNonEmptyFile(const std::string& path, std::vector<uint8_t>& bytes) {
  // The limit keeps the size within int32_t. A file that isn't read whole counts as the wrong
  // type, not as one that can't be opened.
  const ReadOutcome read = ReadWholeFile(path, bytes, std::numeric_limits<int32_t>::max());
  if (read == ReadOutcome::kNotOpened) return QXHR_ERR_FILE_OPEN;
  return read == ReadOutcome::kWhole && !bytes.empty() ? 0 : QXHR_ERR_FILE_TYPE;
}

Result TdffErrorToResult(uint32_t tdff_error) {
  if (tdff_error == 0) return 0;
  constexpr struct {
    uint32_t error, main_code;
  } kCodes[] = {
      {TDFF_ERR_FILE, QXHR_ERR_FILE_DATA},
      {TDFF_ERR_FILE_OPEN, QXHR_ERR_FILE_OPEN},
      {TDFF_ERR_FILE_READ, QXHR_ERR_FILE_TYPE},
      {TDFF_ERR_FILE_WRITE, QXHR_ERR_FILE_WRITE},
      {TDFF_ERR_ALLOC_MEM, QXHR_ERR_MEMORY},
      {TDFF_ERR_PARAM, QXHR_ERR_PARAM},
      {TDFF_ERR_INSUFFICENT_BUFFER, QXHR_ERR_BUFFER_SHORT},
      {TDFF_ERR_NOTSUPPORT, QXHR_ERR_PARAM_OUTRANGE},
  };
  // Stays for errors whose class isn't in the table.
  Result main_code = QXHR_ERR_INTERNAL;
  // Bits 8 to 15 hold the class and the low byte a detail: 0x1234 is looked up as 0x1200, but goes
  // into the result whole.
  for (const auto& code : kCodes)
    if (code.error == (tdff_error & 0xFF00)) main_code = code.main_code;
  return main_code | kFromContainer | tdff_error;
}

Result CheckTdffResourceType(const std::string& path, int kind) {
  PmiDocument document;
  return CheckKind(document.OpenFile(path), document, kind);
}

Result CheckTdffResourceTypeInMemory(std::span<const uint8_t> image, int kind) {
  PmiDocument document;
  return CheckKind(document.OpenMemory({image.begin(), image.end()}), document, kind);
}

Result PmiResource::Load(const std::string* main_path, const std::string* extension_path) {
  std::vector<uint8_t> main, extension;
  // Both files are read and checked before a document is touched, so an unreadable extension also
  // leaves main_ as it was.
  if (main_path)
    if (Result r = ReadAndCheck(*main_path, kPrintModes, main)) return r;
  if (extension_path)
    if (Result r = ReadAndCheck(*extension_path, kPrintModeExtension, extension)) return r;

  if (main_path)
    if (uint32_t error = main_.OpenMemory(std::move(main))) return TdffErrorToResult(error);
  if (!extension_path) return 0;
  PmiDocument checked;  // the open one stays in use when this one is refused
  // Opened from a copy, because the bytes are moved into extension_ once the codes agree.
  uint32_t error = checked.OpenMemory(extension);
  int32_t main_code = 0, extension_code = 0;
  // A code that can't be read ends as QXHR_ERR_FILE_TYPE, two different codes as
  // QXHR_ERR_FILE_DATA.
  if (!error && (main_.GetDocumentCode(main_code) || checked.GetDocumentCode(extension_code)))
    error = TDFF_ERR_FILE_READ;
  if (!error && main_code != extension_code) error = TDFF_ERR_FILE;
  if (!error) error = extension_.OpenMemory(std::move(extension));
  return TdffErrorToResult(error);
}

int32_t PmiResource::CountPrintModes() {
  // A negative count is taken as zero, so that it doesn't reduce the other document's: -1 and 3
  // give 3.
  return std::max(main_.CountPrintModes(), 0) + std::max(extension_.CountPrintModes(), 0);
}

Result PmiResource::EnumPmIndex(std::vector<int32_t>& modes) {
  modes.clear();
  for (PmiDocument* document : {&main_, &extension_}) {
    const int32_t count = document->CountPrintModes();
    for (int32_t i = 0; i < count; ++i) {
      int32_t mode = 0;
      if (uint32_t error = document->GetPrintModeByIndex(i, mode)) return TdffErrorToResult(error);
      modes.push_back(mode);
    }
  }
  // No print mode at all is an error here, unlike in CountPrintModes, which returns 0.
  return modes.empty() ? QXHR_ERR_INTERNAL : 0;
}

// For mode 100000000 with base mode 12, the extension is asked first, then main_ for mode 12. Each
// error of the first lookup leads to the base mode, not only a missing value. The base is looked
// up in main_ directly, so bases don't chain.
uint32_t PmiResource::GetValue(int32_t mode, int32_t id, TdffValue& value) {
  if (mode <= kLastMainPrintMode) return main_.GetPrintModeValue(mode, id, value);
  if (extension_.GetPrintModeValue(mode, id, value) == 0) return 0;
  int32_t base = 0;
  if (uint32_t error = extension_.GetPrintModeInt(mode, kPmiBaseMode, base)) return error;
  return main_.GetPrintModeValue(base, id, value);
}

Result PmiResource::GetCheckedValue(int32_t mode, int32_t id, TdffValue& value) {
  if (uint32_t error = GetValue(mode, id, value)) return TdffErrorToResult(error);
  const bool fits = value.type == kTdffInt32 || value.type == kTdffUint32 || value.type == kTdffText;
  return fits ? 0 : TdffErrorToResult(TDFF_ERR_NOTSUPPORT);
}

Result PmiResource::GetPmInfoValue(int32_t mode, int32_t id, TdffValue& value) {
  std::vector<int32_t> ids;
  // The list is the main file's for modes of the extension too.
  if (main_.GetPmInfoIdList(ids) || ids.empty()) return QXHR_ERR_INTERNAL;
  if (!Contains(ids, id)) return TdffErrorToResult(TDFF_ERR_NOTSUPPORT);
  return GetCheckedValue(mode, id, value);
}

Result PmiResource::GetColorReproductions(int32_t mode, std::vector<int32_t>& values) {
  constexpr int32_t kId = kParamModeColorReproductions;
  TdffValue value;
  PmiDocument* document = &main_;
  int32_t base = mode;
  // Only a probe for whether the extension mode has a list of its own; the value is overwritten
  // below. If it has none, the common group is sought under its base mode in main_.
  if (mode > kLastMainPrintMode && extension_.GetPrintModeValue(mode, kId, value) == 0) {
    document = &extension_;
  } else if (mode > kLastMainPrintMode) {
    if (uint32_t error = extension_.GetPrintModeInt(mode, kPmiBaseMode, base))
      return TdffErrorToResult(error);
  }
  uint32_t error = document->GetCommonGroupParam1570(base, value);
  // No common group value: the mode's own is taken, with GetValue's fallback to the base mode.
  if (error) error = GetValue(mode, kId, value);
  if (error) return TdffErrorToResult(error);
  const auto ints = value.Ints();
  if (!ints) return TdffErrorToResult(TDFF_ERR_NOTSUPPORT);
  values = *ints;
  return 0;
}

Result PmiResource::EnumPmValueInfo(int32_t mode, std::vector<PmValueInfo>& infos) {
  infos.clear();
  // Starts as "not supported" so that a mode of the main file goes straight to the lookup in
  // main_. An extension mode gets there only when it has no definitions itself; other errors end
  // the search.
  uint32_t error = TDFF_ERR_NOTSUPPORT;
  int32_t base = mode;
  if (mode > kLastMainPrintMode) {
    error = extension_.EnumPmValueInfo(mode, infos);
    if (error == TDFF_ERR_NOTSUPPORT)
      if (uint32_t missing = extension_.GetPrintModeInt(mode, kPmiBaseMode, base))
        return missing == TDFF_ERR_NOTSUPPORT ? 0 : TdffErrorToResult(missing);
  }
  if (error == TDFF_ERR_NOTSUPPORT) error = main_.EnumPmValueInfo(base, infos);
  return error == TDFF_ERR_NOTSUPPORT ? 0 : TdffErrorToResult(error);
}

Result PmiResource::EnumPmInfoValue(int32_t mode, std::vector<TdffValue>& values) {
  values.clear();
  std::vector<int32_t> ids;
  if (uint32_t error = main_.GetPmInfoValueIdList(ids)) return TdffErrorToResult(error);
  // One id without a usable value fails the whole call. The tag carries the id on to
  // ApplyModeValues.
  for (const int32_t id : ids) {
    TdffValue value;
    if (Result r = GetCheckedValue(mode, id, value)) return r;
    value.tag = id;
    values.push_back(std::move(value));
  }
  return 0;
}

}  // namespace qxhr
