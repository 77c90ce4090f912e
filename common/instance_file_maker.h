// Writes the files that an instance reads: print-mode files and settings files. For the sample printer and
// the tests; the shipped libraries only read. Other resources: TdffImage (common/tdff.h) and the rooms' own
// makers.
//
//   PrintModeFile file = SmallestPrintModeFile();
//   file.Define(IntParam(kParamPrintResX, 720));
//   file.modes[0].values.push_back(TdffIntsOf(kParamHalftoneResX, {720}));
//   WriteWholeFile(folder + "modes.pmi", file.Image());
//   WriteWholeFile(folder + "printer.ini", SettingsText({{"PM", ".\\modes.pmi"}, {"HT", module}}));
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "common/pmi_document.h"

namespace qxhr {

// What a print-mode file says.
struct PrintModeFile {
  struct Mode {
    int32_t number = 0;  // in an extension from 100,000,000 up
    int32_t common_group = 0;
    int32_t variant_group = 0;
    int32_t step_table = -1;
    std::optional<int32_t> mask{};
    std::optional<int32_t> base_mode{};      // in an extension
    std::vector<TdffValue> values{};         // tag: parameter
    std::vector<PmValueInfo> definitions{};  // what the mode changes in parameters' definitions
  };

  std::string type = "PMID";  // an extension: "QXMI"
  int32_t code = 1;           // the same in both
  std::optional<int32_t> selector;
  std::vector<Mode> modes;
  std::vector<TdffValue> common_groups;  // TdffChunkOf(number, values); likewise the next two
  std::vector<TdffValue> variant_groups;
  std::vector<TdffValue> step_tables;
  std::vector<int32_t> info_ids;   // what the host may read of every mode
  std::vector<int32_t> value_ids;  // what changes with the mode: every mode needs a value for each
  std::vector<std::vector<TdffRule>> rule_groups;
  std::vector<ParamIDInfo> definitions;

  // Adds a parameter's definition, or replaces the one that is there.
  void Define(ParamIDInfo info);
  std::vector<uint8_t> Image() const;
};

// Definitions of parameters without checks, named after their number. Lists, texts and bytes may be empty.
ParamIDInfo IntParam(int32_t id, int32_t value);
ParamIDInfo IntsParam(int32_t id, const std::vector<int32_t>& values);
ParamIDInfo TextParam(int32_t id, std::string_view text = {});
ParamIDInfo BytesParam(int32_t id, std::vector<uint8_t> bytes = {});

// Print mode 1 and the parameters that creating an instance and starting a page ask for: a printer with four
// inks (codes 200 to 203) and 720 x 720 dpi that takes RGB, CMYK and single inks. The halftone module needs
// more (see examples/sample_printer).
PrintModeFile SmallestPrintModeFile();

// One "key=value" line each.
std::string SettingsText(const std::vector<std::pair<std::string, std::string>>& keys);

// False when the file cannot be written completely.
bool WriteWholeFile(const std::string& path, std::span<const uint8_t> bytes);
bool WriteWholeFile(const std::string& path, std::string_view text);

}  // namespace qxhr
