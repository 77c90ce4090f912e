// The print-mode file: what the printer can do, and what changes with the print mode.
#include <algorithm>
#include <numeric>

#include "examples/sample_printer/sample_printer.h"
#include "halftone/engine/ink_sets.h"
#include "halftone/engine/resource_maker.h"
#include "qxhr/params.h"
#include "qxhr/qxhr.h"

namespace qxhr {
namespace {

constexpr int32_t kCommonGroup = 1;  // of values that all print modes share
constexpr int32_t kA4 = 1;           // paper size

// Public identifiers that the engine does not know by itself, by its own rule: page x 100 + index.
constexpr int32_t PublicId(int32_t id) { return id / 256 * 100 + id % 256; }

// Gives a definition its public number: id 515 is 2 x 256 + 3 and becomes 203. Numbers stay
// distinct only while the index within a page is below 100, as 1 x 256 + 100 and 2 x 256 + 0 would
// both give 200. Takes and returns the whole definition, so it can wrap WithRange inside a call of
// Define.
ParamIDInfo Public(ParamIDInfo param) {
  param.public_id = PublicId(param.id);
  return param;
}

ParamIDInfo WithRange(ParamIDInfo param, int32_t low, int32_t high) {
  param.value_check = 1;
  param.value_ranges = {{low, high}};
  return param;
}

// ---- Inks

constexpr size_t kInkCount = std::size(kSampleInks);

std::vector<int32_t> AllInks() {
  std::vector<int32_t> codes;
  for (const SampleInkRow& ink : kSampleInks) codes.push_back(ink.code);
  return codes;
}

std::vector<int32_t> ColourInks() {
  std::vector<int32_t> codes = AllInks();
  std::erase(codes, kSampleBlack);
  return codes;
}

std::vector<int32_t> CodesOf(const std::vector<int32_t>& engine_codes) {
  std::vector<int32_t> codes;
  for (const int32_t code : engine_codes)
    codes.push_back(FindSampleInk(&SampleInkRow::engine_code, code).code);
  return codes;
}

// These inks, then all others.
std::vector<int32_t> BeginningWith(std::vector<int32_t> inks) {
  // Missing inks are appended in the order of kSampleInks, so the result holds every ink once,
  // provided the given ones are distinct. The lists of kMixedInkLists thus differ in order but not
  // in length.
  for (const int32_t ink : AllInks())
    if (std::ranges::count(inks, ink) == 0) inks.push_back(ink);
  return inks;
}

// Where each of the inks stands in the other list.
std::vector<int32_t> PlacesOf(const std::vector<int32_t>& inks, const std::vector<int32_t>& list) {
  std::vector<int32_t> places;
  // An ink that the list lacks would get the list's length, one past its last index, so the list
  // has to hold each ink asked for. Inks 9, 5 in the list 5, 7, 9 give 2, 0.
  for (const int32_t ink : inks)
    places.push_back(static_cast<int32_t>(std::ranges::find(list, ink) - list.begin()));
  return places;
}

// ---- What changes with the print mode

struct Value {
  int32_t id;  // parameter
  std::vector<int32_t> values;
};

// One row a parameter, with its value in every mode that says nothing else. The file gives each mode all of
// them: one that a mode lacked would keep the last mode's value.
std::vector<Value> DefaultsOf(const SampleMode& mode) {
  // With one order for all these lists, the amount index is simply 0, 1, 2 and so on.
  const std::vector<int32_t> inks = AllInks();
  return {
      {kParamPrintInksetAll, inks},
      {kParamSourceInksetAll, inks},
      {kParamJobInkOrder, inks},
      {kParamInkModuleInkOrder, inks},
      {kParamInkModuleAmountIndex, PlacesOf(inks, inks)},  // of the module's order in the job's
      {kParamHalftoneType, {mode.halftone}},
      {kParamHalftoneBitsPerColor, {mode.bits}},
      {kParamNozzleMapEngine, {mode.interleaved}},
      {kParamNozzleMapResourceId, {mode.bits}},
      {kParamDsm, {mode.bits == 1 ? kSampleOneSize : kSampleThreeSizes}},
      {kParamGeometricAllowed, {0}},
      {kParamGeometric, {0}},
      {kParamStackedLayerCount, {0}},
      {kParamNozzleMapForm, {0}},
      {kParamInkAdjustPercents, {}},
      {kParamInkLimitPercent, {-1}},
      {kParamLayerInkCodes, inks},  // that count for the limit
      {kParamLayerInks, {}},
      {kParamLayerTypes, {}},
      {kParamLayer1Percent, {0}},
      {kParamLayer1Level, {0}},
  };
}

// One row a mode: its number, whose digits SampleMode tells, and what differs from the defaults.
struct ModeRow {
  int32_t number;
  std::vector<Value> special{};
};
std::vector<ModeRow> ModeRows() {
  // Both orders have names because the index list has to be made from the very orders that the
  // mode sets. The module's second and third inks, cyan and black, get places 0 and 1 of the job's
  // order.
  const std::vector<int32_t> job_order = BeginningWith({kSampleCyan, kSampleBlack, kSampleYellow}),
                             module_order = BeginningWith({kSampleMagenta, kSampleCyan, kSampleBlack});
  return {
      {310},
      {311},
      {320},
      {321},
      {510},
      {511},
      {kSoftEdges.number(),
       {{kParamModeSpoolTypes, {QXHR_SPOOL_DIRECT_6}},
        {kParamGeometricAllowed, {1}},
        {kParamGeometric, {1}}}},
      {520},
      {521},
      {610},
      {611},
      {620},
      {kMixedInkLists.number(),
       {{kParamPrintInksetAll, BeginningWith({kSampleYellow, kSampleBlack, kSampleMagenta})},
        {kParamSourceInksetAll, BeginningWith({kSampleMagenta, kSampleYellow, kSampleBlack})},
        {kParamJobInkOrder, job_order},
        {kParamInkModuleInkOrder, module_order},
        {kParamInkModuleAmountIndex, PlacesOf(module_order, job_order)}}},
      {kTwoLayers.number(),
       {{kParamModeSpoolTypes,
         {QXHR_SPOOL_COMMANDS, QXHR_SPOOL_STAGED, QXHR_SPOOL_INK_AMOUNTS, QXHR_SPOOL_HALFTONE}},
        {kParamStackedLayerCount, {2}},
        {kParamNozzleMapForm, {1}},  // commands name the head
        {kParamInkAdjustPercents, std::vector(kInkCount, 50)}}},
      {kInkLayers.number(),
       {{kParamInkLimitPercent, {250}},
        {kParamLayerInkCodes, ColourInks()},
        {kParamLayerInks, {kSampleBlack}},
        {kParamLayerTypes, {1}},
        {kParamLayer1Percent, {10}}}},
  };
}
constexpr int32_t kBestMode = 621;  // what a host prints with that selects none

PrintModeFile::Mode ModeOf(const ModeRow& row) {
  std::vector<Value> values = DefaultsOf(SampleModeOf(row.number));
  for (const Value& special : row.special) {
    // A special value replaces the whole default list with the same id; entries aren't merged. An
    // id without a default, such as kParamModeSpoolTypes, joins at the end, so the other modes
    // don't carry it.
    const auto common = std::ranges::find(values, special.id, &Value::id);
    if (common == values.end())
      values.push_back(special);
    else
      *common = special;
  }
  PrintModeFile::Mode mode{.number = row.number, .common_group = kCommonGroup};
  for (const Value& value : values) mode.values.push_back(TdffIntsOf(value.id, value.values));
  return mode;
}

// ---- What the printer can do in all modes

void DefineColours(PrintModeFile& file) {
  file.Define(IntsParam(kParamInksetRgb, {0, 1, 2}));
  file.Define(IntsParam(kParamInksetCmyk, {4, 5, 6, 7}));
  // Both halftone lists below come from the engine's own ink set, so they keep its plane order and
  // its output order; only the codes are translated. value() throws if the set isn't found.
  const InkSetDefinition engine_inks = OZR_LookupInkSet(kSampleInkSet, 1, 0).value();
  file.Define(IntsParam(kParamHalftoneInInksetAll, CodesOf(engine_inks.plane_list)));
  file.Define(IntsParam(kParamHalftoneOutInksetAll, CodesOf(engine_inks.output_order)));
  file.Define(IntsParam(kParamPrintInksetColor, ColourInks()));
  file.Define(IntsParam(kParamSourceInksetColor, ColourInks()));
  // Takes in every id from kParamBrightness to kParamBlueStrength, so an unrelated id put between
  // them would also be defined here, with 0 and the range -50 to 50.
  for (int32_t id = kParamBrightness; id <= kParamBlueStrength; ++id)
    file.Define(WithRange(IntParam(id, 0), -50, 50));
  const std::pair<int32_t, int32_t> values[] = {{kParamGamma, -1},
                                                {kParamMediaType, 0},
                                                {kParamHalftoneType, 3},
                                                {kParamOutputType, kSampleInkSet},
                                                {kParamInputTypeRgb, 3},
                                                {kParamInputTypeRgb4, 3},
                                                {kParamInputTypeCmyk, 4},
                                                {kParamInputTypeInks, 104},
                                                {kParamColorReproduction, kSampleFromRgb}};
  for (const auto& [id, value] : values) file.Define(IntParam(id, value));
}

// How much of each ink the host wants, in the order of the printer's ink list.
void DefineInkValues(PrintModeFile& file) {
  // The two lists have the same proportions: 1536 / 1024 and 150 / 100 are both 1.5, so their
  // limits belong together. Each has one entry for each ink.
  file.Define(WithRange(IntsParam(kParamInkValues, std::vector(kInkCount, 1024)), 0, 1536));
  file.Define(WithRange(IntsParam(kParamInkPercents, std::vector(kInkCount, 100)), 0, 150));
  file.Define(IntParam(kParamColorInksPercent, 100));
}

// The A4 rule at the end counts in 360 dpi, unlike the margins: 210 mm / 25.4 x 360 gives 2976 and
// 297 mm gives 4209, both rounded down.
void DefinePaper(PrintModeFile& file) {
  // 3 / 25.4 x 600 = 70.9, rounded up, so this is 3 mm at 600 dpi only.
  constexpr int32_t kMargin = 71;  // 3 mm
  for (const int32_t id : {kParamPageResX, kParamPageResY, kParamPrintResX, kParamPrintResY,
                           kParamHalftoneResX, kParamHalftoneResY})
    file.Define(IntParam(id, kSampleResolution));
  for (const int32_t id : {kParamTopMargin, kParamBottomMargin, kParamLeftMargin, kParamRightMargin})
    file.Define(IntParam(id, kMargin));
  file.Define(IntsParam(kParamSupportedResolutions, {300, 300, 400, 400, 600, 600, 1200, 1200}));
  file.Define(IntParam(kParamPaperSourceKind, 0));
  file.Define(IntParam(kParamPrintBidirectional, 1));
  file.Define(IntParam(kParamPrintUnit, 0));
  // A host that names the paper need not know its size; the numbers are for 360 dpi.
  file.rule_groups = {{{.conditions = {{kParamPaperSizeId, {kA4}}},
                        .actions = {{kParamPaperWidth, {2976}}, {kParamPaperHeight, {4209}}}}}};
}

// Several layers of dots, and inks that are limited or made of others.
void DefineLayers(PrintModeFile& file) {
  // The values in this function match what DefaultsOf gives a mode, except for
  // kParamLayerInkCodes, which is empty here and holds all inks there.
  for (const int32_t id :
       {kParamStackedLayerCount, kParamNozzleMapForm, kParamLayer1Percent, kParamLayer1Level})
    file.Define(IntParam(id, 0));
  file.Define(Public(IntParam(kParamInkLimitPercent, -1)));
  for (const int32_t id : {kParamInkAdjustPercents, kParamLayerInkCodes, kParamLayerInks, kParamLayerTypes})
    file.Define(IntsParam(id, {}));
  file.Define(Public(IntParam(kParamInkLimitPeak, 0)));
  // Further images that choose a pixel's conversion, or switch inks off.
  file.Define(Public(BytesParam(kParamSwitchPositions)));
}

// Hosts may bring a paper's profile and a calibration that was made for it.
void DefineCalibration(PrintModeFile& file) {
  file.Define(Public(BytesParam(kParamMediaProfile)));
  file.Define(Public(BytesParam(kParamCalibration)));
  file.Define(Public(IntParam(kParamCalibrationMatches, 0)));
  file.Define(IntsParam(kParamEditTables1, {kRgbTable, kCmykTable}));
  file.Define(BytesParam(kParamInkOrder));
  file.Define(BytesParam(kParamEditRecord));
}

// Hosts that get the rows themselves (spool types 6 and 7).
void DefineRows(PrintModeFile& file) {
  // The letters and AllInks both walk kSampleInks, so entry i of kParamInkIds belongs to entry i
  // of kParamCandidateInks. Sorting or filtering one list alone would break the match.
  std::vector<int32_t> letters;
  for (const SampleInkRow& ink : kSampleInks) letters.push_back(ink.letter);
  file.Define(IntsParam(kParamCandidateInks, AllInks()));
  file.Define(IntsParam(kParamInkIds, letters));
  file.Define(BytesParam(kParamJobNameUtf16));
  const std::pair<int32_t, int32_t> values[] = {
      {kParamGeometricTargetResX, kSampleResolution},  // edges are softened in this resolution
      {kParamGeometricTargetResY, kSampleResolution},
      {kParamGeometricBlurSize, 7},
      {kParamGeometricBlurSigma, 2}};
  for (const auto& [id, value] : values) file.Define(IntParam(id, value));
  // Of these, the modes set only the first two: kSoftEdges to 1, the others to 0.
  for (const int32_t id : {kParamGeometricAllowed, kParamGeometric, kParamInkFilterMode, kParamOutputInkCount,
                           kParamRowBytes, kParamPageDataSize, kParamPageUsesColor, kParamPageUsesInk218,
                           kParamPageUsesInk217, kParamOutputResX, kParamOutputResY})
    file.Define(IntParam(id, 0));
}

void DefineJob(PrintModeFile& file) {
  file.Define(
      IntsParam(kParamSupportedDataTypes, {QXHR_DATA_RGB, -QXHR_DATA_RGB, QXHR_DATA_CMYK, -QXHR_DATA_CMYK,
                                           QXHR_DATA_INKS, -QXHR_DATA_INKS, QXHR_DATA_MONO}));
  std::vector<int32_t> channels = AllInks();
  channels.insert(channels.begin(), {QXHR_CH_RGB, QXHR_CH_CMYK, QXHR_INKS_ALL});
  channels.insert(channels.end(), {QXHR_CH_CONVERSION, QXHR_CH_MARKED_MONO});
  file.Define(IntsParam(kParamSupportedChannelCodes, channels));
  // Counts run from 1 to the number of inks, but at least to 4, so that the four channels of CMYK
  // fit even with fewer inks: 3 inks give 1 to 4, 10 give 1 to 10.
  std::vector<int32_t> counts(std::max<size_t>(kInkCount, 4));
  std::iota(counts.begin(), counts.end(), 1);
  file.Define(IntsParam(kParamSupportedChannelCounts, counts));
  file.Define(TextParam(kParamMakerName, QXHR_VENDOR_NAME));  // else hosts get no ink amounts
  file.Define(Public(TextParam(kParamJobName)));
  file.Define(IntParam(kParamJobNameLength, 0));
  file.Define(IntParam(kParamDotCountMode, 0));
  file.Define(Public(WithRange(IntParam(kParamJobInkAmountCalcMode, 0), 0, 2)));
  file.Define(Public(IntsParam(kParamJobInkAmountData, {})));
  // The two orders and the index are empty here and filled by each mode. They have to change
  // together, since the index tells where the module's inks stand in the job's order.
  file.Define(Public(IntsParam(kParamJobInkOrder, {})));
  file.Define(IntsParam(kParamInkModuleInkOrder, {}));
  file.Define(IntsParam(kParamInkModuleAmountIndex, {}));
  file.Define(BytesParam(kParamJobDotCountValue));
  file.Define(BytesParam(kParamJobRawDotCount));
  // What the printer commands and the modules ask for.
  for (const int32_t id : {kParamNozzleMapEngine, kParamNozzleMapResourceId, kParamDotRatioX, kParamDotRatioY,
                           kParamCommandPageLength, kParamCommandPaperWidth, kParamCommandPaperHeight,
                           kParamPageWidthDots, kParamPageHeightDots, kParamPageEndState, kParamDsm})
    file.Define(IntParam(id, 0));
}

}  // namespace

// Leaves out kSoftEdges and kInkLayers, though SamplePrintModes puts both in its file. A new row
// in ModeRows shows up in this list unless it is excluded here, too.
std::vector<SampleMode> SampleModes() {
  std::vector<SampleMode> modes;
  for (const ModeRow& row : ModeRows())
    if (row.number != kSoftEdges.number() && row.number != kInkLayers.number())
      modes.push_back(SampleModeOf(row.number));
  return modes;
}

PrintModeFile SamplePrintModes() {
  PrintModeFile file = SmallestPrintModeFile();
  DefineColours(file);
  DefineInkValues(file);
  DefinePaper(file);
  DefineJob(file);
  DefineRows(file);
  DefineLayers(file);
  DefineCalibration(file);

  // Drops modes that came with the smallest file, so that modes[0] below is the first of ModeRows.
  file.modes.clear();
  for (const ModeRow& row : ModeRows()) file.modes.push_back(ModeOf(row));
  file.Define(IntParam(kParamPrintModeIndex, kBestMode));
  // Each mode names this group through kCommonGroup. kSoftEdges and kTwoLayers also carry a
  // shorter list of spool types of their own.
  file.common_groups = {TdffChunkOf(
      kCommonGroup,
      {TdffIntsOf(kParamModeColorReproductions, {kSampleFromRgb, kSampleFromCmyk}),
       TdffIntsOf(kParamModeSpoolTypes, {QXHR_SPOOL_COMMANDS, QXHR_SPOOL_STAGED, QXHR_SPOOL_INK_AMOUNTS,
                                         QXHR_SPOOL_HALFTONE, QXHR_SPOOL_DIRECT_6, QXHR_SPOOL_DIRECT_7})})};
  // Takes the ids from the first mode, 310, which has no special values, so these are just the ids
  // of DefaultsOf. With a row like kSoftEdges in front, kParamModeSpoolTypes would join them.
  for (const TdffValue& value : file.modes[0].values) file.value_ids.push_back(value.tag);
  file.info_ids = {kParamHalftoneType};
  return file;
}

// Cuts down and extends the full sample file instead of building another, so a change to
// SamplePrintModes shows up here, too.
PrintModeFile SampleVsl3PrintModes() {
  constexpr int32_t kSelected = 320;
  PrintModeFile file = SamplePrintModes();
  // Mode 320 has to survive, as it becomes the selected mode below in place of kBestMode.
  std::erase_if(file.modes, [](const PrintModeFile::Mode& mode) {
    return mode.number != kSelected && mode.number != SampleMode().number() &&
           mode.number != kTwoLayers.number() && mode.number != kInkLayers.number();
  });
  // Encoded like the modes' own values, so tag and data can be compared as they are. Modes with 0
  // layers get 1, while kTwoLayers keeps its 2.
  const TdffValue no_layers = TdffIntsOf(kParamStackedLayerCount, {0});
  for (PrintModeFile::Mode& mode : file.modes) {
    // Of the modes left, kTwoLayers brings its own spool types, none of them VSL3. Without them
    // the common group's list, changed below, is the only one.
    std::erase_if(mode.values, [](const TdffValue& value) { return value.tag == kParamModeSpoolTypes; });
    for (TdffValue& value : mode.values)
      if (value.tag == no_layers.tag && value.data == no_layers.data)
        value = TdffIntsOf(kParamStackedLayerCount, {1});  // else there are no tables
  }
  file.Define(IntParam(kParamPrintModeIndex, kSelected));
  for (TdffValue& value : file.common_groups[0].items)
    if (value.tag == kParamModeSpoolTypes) value = TdffIntsOf(kParamModeSpoolTypes, {QXHR_SPOOL_VSL3});

  for (const int32_t id : {kParamImageResX, kParamImageResY, kParamPrintableWidth, kParamPrintableHeight,
                           kParamSpotColorMode, kParamPrintWidth, kParamPrintHeight, kParamUnidirectional})
    file.Define(IntParam(id, 0));
  for (const int32_t id :
       {kParamScreenTable, kParamPageTemplate1, kParamPageTemplate2, kParamPageCommand1, kParamPageCommand2})
    file.Define(BytesParam(id));
  return file;
}

}  // namespace qxhr
