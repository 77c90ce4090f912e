/*
 * Builds print-mode files and settings files in memory and writes them to disk. The small makers
 * turn numbers, lists, texts and bytes into parameter definitions, which a PrintModeFile collects
 * beside its modes, groups and rules. Image() nests all of this into a tree of tagged chunks and
 * has TdffImage turn the tree into bytes. Nothing reaches the disk before WriteWholeFile, so a
 * file has to be complete before Image() is called; later changes need a new image.
 */
#include "common/instance_file_maker.h"

#include <algorithm>
#include <cstdio>

#include "common/file_io.h"
#include "qxhr/params.h"
#include "qxhr/qxhr.h"

namespace qxhr {
namespace {

// Whether the parameter may be empty follows from the sign of its type alone, not from the value
// given.
ParamIDInfo Param(int32_t id, int32_t type, TdffValue value) {
  ParamIDInfo info;
  info.id = id;
  info.type = type;
  info.name = std::to_string(id);
  info.empty_allowed = type < 0;  // lists
  info.default_value = std::move(value);
  return info;
}

// One half of a rule, its conditions or its actions. Without items the chunk is still made, so a
// rule has both halves in any case.
TdffValue RuleItems(int32_t tag, const std::vector<TdffRule::Item>& items) {
  TdffValue part = TdffChunkOf(tag, {});
  for (const TdffRule::Item& item : items) part.items.push_back(TdffIntsOf(item.id, item.values));
  return part;
}

// A rule's tag is its place in the group, from 0 up: the size is read before the rule is added.
// Putting a rule in between therefore renumbers those behind it.
TdffValue RuleGroup(int32_t number, const std::vector<TdffRule>& rules) {
  TdffValue group = TdffChunkOf(number, {});
  for (const TdffRule& rule : rules)
    group.items.push_back(TdffChunkOf(
        static_cast<int32_t>(group.items.size()),
        {RuleItems(kPmiRuleConditions, rule.conditions), RuleItems(kPmiRuleActions, rule.actions)}));
  return group;
}

TdffValue ModeItem(const PrintModeFile::Mode& mode) {
  std::vector<TdffValue> items = {TdffIntsOf(kPmiModeCommonGroup, {mode.common_group}),
                                  TdffIntsOf(kPmiModeStepTable, {mode.step_table}),
                                  TdffIntsOf(kPmiModeVariantGroup, {mode.variant_group})};
  // Here presence counts, not the value: a mask of 0 is written, an unset one leaves no item. The
  // three items above are written even with their defaults, such as a step table of -1.
  if (mode.mask) items.push_back(TdffIntsOf(kPmiModeMask, {*mode.mask}));
  if (mode.base_mode) items.push_back(TdffIntsOf(kPmiBaseMode, {*mode.base_mode}));
  items.insert(items.end(), mode.values.begin(), mode.values.end());
  return TdffChunkOf(mode.number, std::move(items));
}

template <class Info>
TdffValue Definitions(int32_t tag, const std::vector<Info>& infos) {
  TdffValue chunk = TdffChunkOf(tag, {});
  for (const Info& info : infos) chunk.items.push_back(TdffItemOf(info));
  return chunk;
}

}  // namespace

// A replaced definition keeps its place in the list. Only the first one with the id is looked for,
// so ids have to be there once at most.
void PrintModeFile::Define(ParamIDInfo info) {
  const auto there = std::ranges::find(definitions, info.id, &ParamIDInfo::id);
  if (there == definitions.end())
    definitions.push_back(std::move(info));
  else
    *there = std::move(info);
}

std::vector<uint8_t> PrintModeFile::Image() const {
  TdffValue mode_items = TdffChunkOf(kPmiModes, {});
  TdffValue mode_definitions = TdffChunkOf(kPmiModeDefinitions, {});
  for (const Mode& mode : modes) {
    mode_items.items.push_back(ModeItem(mode));
    // What a mode changes in definitions is not stored with the mode but in a chunk of its own,
    // tied to it by the mode's number. Modes that change nothing get no entry there.
    if (!mode.definitions.empty())
      mode_definitions.items.push_back(Definitions(mode.number, mode.definitions));
  }
  // Groups are numbered by their place too. An empty group is written as an empty chunk, so the
  // groups behind it keep their numbers.
  TdffValue rules = TdffChunkOf(kPmiRuleGroups, {});
  for (const auto& group : rule_groups)
    rules.items.push_back(RuleGroup(static_cast<int32_t>(rules.items.size()), group));

  std::vector<TdffValue> root = {TdffTextOf(kPmiType, type), TdffIntsOf(kPmiCode, {code})};
  if (selector) root.push_back(TdffIntsOf(kPmiDefaultSelector, {*selector}));
  root.push_back(
      TdffChunkOf(kPmiModeTables,
                  {std::move(mode_items), TdffChunkOf(kPmiCommonGroups, common_groups),
                   TdffChunkOf(kPmiStepTables, step_tables), TdffChunkOf(kPmiVariantGroups, variant_groups),
                   TdffIntsOf(kPmiInfoIds, info_ids), TdffIntsOf(kPmiValueIds, value_ids)}));
  root.push_back(std::move(rules));
  root.push_back(TdffChunkOf(kPmiDefinitions,
                             {std::move(mode_definitions), Definitions(kPmiParamDefinitions, definitions)}));
  return TdffImage(root);
}

ParamIDInfo IntParam(int32_t id, int32_t value) { return Param(id, kParamSint32, TdffIntsOf(0, {value})); }

ParamIDInfo IntsParam(int32_t id, const std::vector<int32_t>& values) {
  return Param(id, kParamSint32Array, TdffIntsOf(0, values));
}

// An empty text does not go through TdffTextOf: it is put together here as a text value with no
// content.
ParamIDInfo TextParam(int32_t id, std::string_view text) {
  return Param(id, kParamString, text.empty() ? TdffValue{0, kTdffText, {}, {}} : TdffTextOf(0, text));
}

ParamIDInfo BytesParam(int32_t id, std::vector<uint8_t> bytes) {
  return Param(id, kParamUint08Array, TdffBytesOf(0, std::move(bytes)));
}

PrintModeFile SmallestPrintModeFile() {
  // Used for the mode's number and for kParamPrintModeIndex, so that the index names a mode that
  // the file has.
  constexpr int32_t kMode = 1;
  constexpr struct {
    int32_t id, value;
  } kInts[] = {
      {kParamReinitialise, 0},
      {kParamPrintModeIndex, kMode},
      {kParamPrintModeCount, 0},
      {kParamIdBound, 0},
      {kParamLogLevel, 0},
      {kParamImageInfoMax, 4},
      {kParamConvInfoMax, 4},
      {kParamOutGroupInfoMax, 3},
      {kParamConvChannelInfoMax, 2},
      {kParamAreaInfoMax, 16},
      {kParamBandBitmapMax, 4},
      {kParamRepeatSupported, 1},
      {kParamThreadCount, 1},
      {kParamSpoolBufferSize, 0},
      {kParamCoreVersionNumber, 0},
      {kParamSpoolType, 0},
      {kParamMergeOutputGroups, 0},
      {kParamPageResX, 720},
      {kParamPageResY, 720},
      {kParamPrintResX, 720},
      {kParamPrintResY, 720},
      {kParamBannerMode, 0},
      {kParamPaperSizeId, 0},
      {kParamPaperWidth, 0},
      {kParamPaperHeight, 0},
      {kParamOutGroupCount, 1},
      {kParamFirstLayerDone, 0},
      {kParamJobInkAmountCalcMode, 0},
      {kParamJobInkAmountSkipPixel, 0},
      {kParamHalftoneResX, 720},
      {kParamHalftoneResY, 720},
      {kParamHalftoneBitsPerColor, 1},
      {kParamLayerCounter, 0},
      {kParamColorReproduction, 0},
      {kParamDataSent, 0},
  };
  constexpr int32_t kTexts[] = {kParamSettingsFolder,   kParamPrintModeFile,   kParamHalftoneModule,
                                kParamHalftoneResource, kParamNozzleMapModule, kParamNozzleMapResource,
                                kParamPathUc,           kParamCommandResource, kParamLogRoot,
                                kParamPathYs,           kParamPathYr,          kParamPathSl,
                                kParamPathSr,           kParamPathTm,          kParamPathTr,
                                kParamImageDumpRoot,    kParamCoreVersion,     kParamInkModule,
                                kParamInkResource,      kParamPathJm};
  // The six inksets further down share this list and so agree with each other. Another set of inks
  // also needs changes in the supported ink and channel codes, which repeat the four numbers.
  const std::vector<int32_t> inks = {200, 201, 202, 203};

  PrintModeFile file;
  // Fields not named keep their defaults: groups 0, step table -1, no mask and no base mode. As
  // `value_ids` stays empty as well, the mode owes no further values; whoever adds ids there has
  // to give this mode a value for each.
  file.modes.push_back(
      {.number = kMode,
       .values = {TdffIntsOf(kParamModeSpoolTypes, {}), TdffIntsOf(kParamModeColorReproductions, {0, 1})}});
  // push_back does not look for an id that is there already, unlike Define, so the lists here must
  // not name a parameter twice. Callers change single values afterwards with Define.
  for (const auto& param : kInts) file.definitions.push_back(IntParam(param.id, param.value));
  for (const int32_t id : kTexts) file.definitions.push_back(TextParam(id));
  for (const int32_t id : {kParamPrintInksetAll, kParamPrintInksetColor, kParamSourceInksetAll,
                           kParamSourceInksetColor, kParamHalftoneInInksetAll, kParamHalftoneOutInksetAll})
    file.definitions.push_back(IntsParam(id, inks));
  file.definitions.push_back(IntsParam(kParamPrintInksetTintedWhite, {}));
  file.definitions.push_back(IntsParam(kParamAllowedSpoolTypes, {0, 1, 2, 3, 5, 6, 7}));
  file.definitions.push_back(
      IntsParam(kParamSupportedInkCodes, {QXHR_INKS_ALL, QXHR_INKS_COLOUR, 200, 201, 202, 203}));
  file.definitions.push_back(
      IntsParam(kParamSupportedDataTypes, {QXHR_DATA_RGB, QXHR_DATA_CMYK, QXHR_DATA_INKS, QXHR_DATA_MONO}));
  file.definitions.push_back(IntsParam(kParamSupportedDataTypes2, {}));
  file.definitions.push_back(IntsParam(kParamSupportedChannelCounts, {1, 2, 3, 4}));
  file.definitions.push_back(
      IntsParam(kParamSupportedChannelCodes, {QXHR_CH_RGB, QXHR_CH_CMYK, QXHR_INKS_ALL, 200, 201, 202, 203}));
  file.definitions.push_back(IntsParam(kParamSupportedResolutions, {}));
  return file;
}

// The lines keep the order of the pairs. Nothing is escaped, so keys and values must not hold line
// breaks.
std::string SettingsText(const std::vector<std::pair<std::string, std::string>>& keys) {
  std::string text;
  for (const auto& [key, value] : keys) text.append(key).append("=").append(value).append("\n");
  return text;
}

// The flush belongs to the check: stdio may hold the bytes in its buffer, and a full disk would
// then show only after this function had returned true.
bool WriteWholeFile(const std::string& path, std::span<const uint8_t> bytes) {
  FileIO file(path, kFileWrite);
  return file.Open() && file.Write(bytes.data(), bytes.size()) == bytes.size() &&
         std::fflush(file.stream()) == 0;
}

bool WriteWholeFile(const std::string& path, std::string_view text) {
  return WriteWholeFile(path, std::span(reinterpret_cast<const uint8_t*>(text.data()), text.size()));
}

}  // namespace qxhr
