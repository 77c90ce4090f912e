// The print-mode file: what the printer can do, and what changes with the print mode.
#include "common/instance_files.h"
#include "examples/sample_printer/sample_printer.h"
#include "qxhr/params.h"
#include "qxhr/qxhr.h"

namespace qxhr {
namespace {

constexpr int32_t kCommonGroup = 1;  // of values that all print modes share
constexpr int32_t kA4 = 1;           // paper size

// Public identifiers that the engine does not know by itself, by its own rule: page x 100 + index.
constexpr int32_t PublicId(int32_t id) { return id / 256 * 100 + id % 256; }

ParamIDInfo Public(ParamIDInfo param) {
  param.public_id = PublicId(param.id);
  return param;
}

ParamIDInfo WithRange(ParamIDInfo param, int32_t low, int32_t high) {
  param.value_check = 1;
  param.value_ranges = {{low, high}};
  return param;
}

std::vector<TdffValue> InkLists(const SampleMode& mode) {
  const std::vector<int32_t> sorted = {kSampleBlack, kSampleCyan, kSampleMagenta, kSampleYellow};
  if (mode != kMixedInkLists)
    return {TdffIntsOf(kParamPrintInksetAll, sorted), TdffIntsOf(kParamSourceInksetAll, sorted),
            TdffIntsOf(kParamJobInkOrder, sorted), TdffIntsOf(kParamInkModuleInkOrder, sorted),
            TdffIntsOf(kParamInkModuleAmountIndex, {0, 1, 2, 3})};
  return {
      TdffIntsOf(kParamPrintInksetAll, {kSampleYellow, kSampleBlack, kSampleMagenta, kSampleCyan}),
      TdffIntsOf(kParamSourceInksetAll, {kSampleMagenta, kSampleYellow, kSampleBlack, kSampleCyan}),
      TdffIntsOf(kParamJobInkOrder, {kSampleCyan, kSampleBlack, kSampleYellow, kSampleMagenta}),
      TdffIntsOf(kParamInkModuleInkOrder, {kSampleMagenta, kSampleCyan, kSampleBlack, kSampleYellow}),
      TdffIntsOf(kParamInkModuleAmountIndex, {3, 0, 1, 2})};  // where each of them stands in the list before
}

PrintModeFile::Mode ModeOf(const SampleMode& mode) {
  PrintModeFile::Mode entry{.number = mode.number(), .common_group = kCommonGroup, .values = InkLists(mode)};
  const std::pair<int32_t, int32_t> values[] = {
      {kParamHalftoneType, mode.halftone},
      {kParamHalftoneBitsPerColor, mode.bits},
      {kParamNozzleMapEngine, mode.interleaved},
      {kParamNozzleMapResourceId, mode.bits},
      {kParamDsm, mode.bits == 1 ? kSampleOneSize : kSampleThreeSizes}};
  for (const auto& [id, value] : values) entry.values.push_back(TdffIntsOf(id, {value}));
  return entry;
}

void DefineColours(PrintModeFile& file) {
  file.Define(IntsParam(kParamInksetRgb, {0, 1, 2}));
  file.Define(IntsParam(kParamInksetCmyk, {4, 5, 6, 7}));
  // The halftone engine's order of the inks.
  const std::vector<int32_t> engine_order = {kSampleCyan, kSampleMagenta, kSampleYellow, kSampleBlack};
  file.Define(IntsParam(kParamHalftoneInInksetAll, engine_order));
  file.Define(IntsParam(kParamHalftoneOutInksetAll, engine_order));
  file.Define(IntsParam(kParamPrintInksetColor, {kSampleCyan, kSampleMagenta, kSampleYellow}));
  file.Define(IntsParam(kParamSourceInksetColor, {kSampleCyan, kSampleMagenta, kSampleYellow}));
  for (int32_t id = kParamBrightness; id <= kParamBlueStrength; ++id)
    file.Define(WithRange(IntParam(id, 0), -50, 50));
  const std::pair<int32_t, int32_t> values[] = {
      {kParamGamma, -1},        {kParamMediaType, 0},       {kParamHalftoneType, 3},
      {kParamOutputType, 1},    {kParamInputTypeRgb, 3},    {kParamInputTypeRgb4, 3},
      {kParamInputTypeCmyk, 4}, {kParamInputTypeInks, 104}, {kParamColorReproduction, kSampleFromRgb}};
  for (const auto& [id, value] : values) file.Define(IntParam(id, value));
}

// How much of each ink the host wants, in the order of the printer's ink list.
void DefineInkValues(PrintModeFile& file) {
  file.Define(WithRange(IntsParam(kParamInkValues, {1024, 1024, 1024, 1024}), 0, 1536));
  file.Define(WithRange(IntsParam(kParamInkPercents, {100, 100, 100, 100}), 0, 150));
  file.Define(IntParam(kParamColorInksPercent, 100));
}

void DefinePaper(PrintModeFile& file) {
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

void DefineJob(PrintModeFile& file) {
  file.Define(IntsParam(kParamSupportedDataTypes, {QXHR_DATA_RGB, -QXHR_DATA_RGB, QXHR_DATA_CMYK,
                                                   -QXHR_DATA_CMYK, QXHR_DATA_INKS, -QXHR_DATA_INKS}));
  file.Define(Public(TextParam(kParamJobName)));
  file.Define(IntParam(kParamJobNameLength, 0));
  file.Define(IntParam(kParamDotCountMode, 0));
  file.Define(Public(WithRange(IntParam(kParamJobInkAmountCalcMode, 0), 0, 2)));
  file.Define(Public(IntsParam(kParamJobInkAmountData, {})));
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

std::vector<SampleMode> SampleModes() {
  std::vector<SampleMode> modes;
  for (const int32_t halftone : {SampleMode::kScreening, SampleMode::kDiffusion, SampleMode::kFineDiffusion})
    for (const int32_t bits : {1, 2})
      for (const int32_t interleaved : {0, 1}) modes.push_back({halftone, bits, interleaved});
  return modes;
}

std::vector<uint8_t> SamplePrintModes() {
  PrintModeFile file = SmallestPrintModeFile();
  DefineColours(file);
  DefineInkValues(file);
  DefinePaper(file);
  DefineJob(file);

  file.modes.clear();
  for (const SampleMode& mode : SampleModes()) file.modes.push_back(ModeOf(mode));
  file.Define(IntParam(kParamPrintModeIndex, file.modes.back().number));  // the best one
  file.common_groups = {TdffChunkOf(
      kCommonGroup, {TdffIntsOf(kParamModeColorReproductions, {kSampleFromRgb, kSampleFromCmyk}),
                     TdffIntsOf(kParamModeSpoolTypes, {QXHR_SPOOL_COMMANDS, QXHR_SPOOL_STAGED,
                                                       QXHR_SPOOL_INK_AMOUNTS, QXHR_SPOOL_HALFTONE})})};
  for (const TdffValue& value : file.modes[0].values) file.value_ids.push_back(value.tag);
  file.info_ids = {kParamHalftoneType};
  return file.Image();
}

}  // namespace qxhr
