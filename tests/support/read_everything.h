// Asks a container, whatever its bytes are, every question that the engine could ask: for the fuzz target and
// for tests with damaged files. Answers may be codes; a crash, or a tree that changes when it is saved, is a
// fault.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>
#include <vector>

#include "common/instance_file_maker.h"
#include "common/pmi_document.h"

namespace qxhr {

// A print-mode file with one of everything that such a file may hold.
inline std::vector<uint8_t> OneOfEverything() {
  PmValueInfo change;
  change.id = 9;
  change.has_count_check = true;
  PrintModeFile file;
  file.selector = 1;
  file.modes.push_back({.number = 3,
                        .common_group = 1,
                        .variant_group = 1,
                        .step_table = 1,
                        .mask = 1,
                        .values = {TdffIntsOf(9, {1, 2, 3})},
                        .definitions = {change}});
  file.common_groups.push_back(TdffChunkOf(1, {TdffTextOf(1570, "shared")}));
  file.variant_groups.push_back(TdffChunkOf(1, {TdffArrayOf<int32_t>(10, kTdffPair, {1, 2})}));
  file.step_tables.push_back(TdffChunkOf(1, {TdffChunkOf(1, {TdffIntsOf(1, {100, 2})})}));
  file.value_ids = {9, 1570, 10};
  file.rule_groups = {{{{{9, {1}}}, {{8, {2}}}}}};
  file.Define(IntParam(9, 5));
  return file.Image();
}

inline void ReadPrintModes(const std::vector<uint8_t>& image) {
  PmiDocument document;
  if (document.OpenMemory(image)) return;
  std::string type;
  TdffValue value;
  std::vector<int32_t> ids;
  std::vector<std::vector<TdffRule>> rules;
  std::vector<ParamIDInfo> definitions;
  std::vector<PmValueInfo> changes;
  int32_t number = 0;
  document.GetTypeString(type);
  document.GetDocumentCode(number);
  document.GetPmInfoIdList(ids);
  document.GetPmInfoValueIdList(ids);
  document.GetRules(rules);
  document.EnumParamIDInfo(definitions);
  for (int32_t i = 0; i < document.CountPrintModes(); ++i) {
    int32_t mode = 0;
    if (document.GetPrintModeByIndex(i, mode)) throw std::logic_error("counted, but not there");
    for (const int32_t id : ids) document.GetPrintModeValue(mode, id, value);
    document.GetCommonGroupParam1570(mode, value);
    document.LookupStepTable(mode, 1, 200, number);
    document.EnumPmValueInfo(mode, changes);
  }
}

inline void ReadEverything(const std::vector<uint8_t>& image) {
  TdffFile file;
  if (file.OpenMemory(image)) return;
  uint32_t count = 0;
  TdffItemInfo info;
  TdffValue value;
  if (file.root().GetItemCount({}, count) == 0) {
    for (uint32_t i = 0; i < count; ++i)
      if (file.root().GetItemInfo({}, i, info) == 0) file.root().GetValue({info.tag}, value);
  }
  ReadPrintModes(image);

  TdffValue tree, saved_tree;
  std::vector<uint8_t> saved;
  if (file.OpenMemory(image, TdffMode::kEdit) || file.root().GetValue({}, tree)) return;
  if (file.SaveMemory(saved, kTdffBigEndian)) return;
  if (file.OpenMemory(saved) || file.root().GetValue({}, saved_tree) || saved_tree != tree)
    throw std::logic_error("saved otherwise than loaded");
}

}  // namespace qxhr
