// The print-mode information of an instance: the printer model's file and, optionally, an extension that adds
// print modes. Answers which print modes exist and what a parameter is worth in each. Also the place where a
// container's document type is checked, and where container errors become results.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "common/pmi_document.h"
#include "common/result.h"

namespace qxhr {

// What a container says it is (its type string).
enum DocumentKind {
  kPrintModes = 0,          // "PMID"
  kPrintModeExtension = 1,  // "QXMI"
  kHalftoneResource = 2,    // "JAR"
  kResponseResource = 3,    // "QRSP"
  kNozzleMapResource = 4,   // "NMR"
};

// 0 when the container has the type string of `kind`; QXHR_ERR_FILE_TYPE when it has another.
Result CheckTdffResourceType(const std::string& path, int kind);
Result CheckTdffResourceTypeInMemory(std::span<const uint8_t> image, int kind);

// QXHR_ERR_FILE_OPEN, or QXHR_ERR_FILE_TYPE for an empty file and one that can't be read to its end.
Result ReadNonEmptyFile(const std::string& path, std::vector<uint8_t>& bytes);

// A container error code (common/tdff.h) as a result: main code, kFromContainer, and the error as detail.
Result TdffErrorToResult(uint32_t tdff_error);

// Print modes up to this number belong to the main file, larger ones to the extension.
constexpr int32_t kLastMainPrintMode = 99999999;

class PmiResource {
 public:
  // Reads, checks and opens the files; a null path leaves that document as it is. An extension needs the main
  // document to be open, and to carry its code; one that fails changes nothing.
  Result Load(const std::string* main_path, const std::string* extension_path);
  void CloseExtension() { extension_.Clear(); }

  PmiDocument& main() { return main_; }

  // Of both documents: the main file's print modes first.
  int32_t CountPrintModes();
  Result EnumPmIndex(std::vector<int32_t>& modes);

  // A value of a print mode, as stored. A print mode of the extension that lacks it has that of its base
  // mode. TdffError codes.
  uint32_t GetValue(int32_t mode, int32_t id, TdffValue& value);
  // The same for values of 32-bit integers or text; others count as missing.
  Result GetCheckedValue(int32_t mode, int32_t id, TdffValue& value);
  // The same for the ids that the host may ask for.
  Result GetPmInfoValue(int32_t mode, int32_t id, TdffValue& value);
  // The colour reproductions that a print mode knows: its common group's, else its own.
  Result GetColorReproductions(int32_t mode, std::vector<int32_t>& values);

  // What a print mode changes in the parameters' definitions; QXHR_OK and nothing when it changes none.
  Result EnumPmValueInfo(int32_t mode, std::vector<PmValueInfo>& infos);
  // The values that the parameter store takes over when the print mode is selected.
  Result EnumPmInfoValue(int32_t mode, std::vector<TdffValue>& values);  // tag: parameter

 private:
  PmiDocument main_;
  PmiDocument extension_;
};

}  // namespace qxhr
