/*
 * Drives one instance of the OZR_CPR engine and writes nearly all calls to it in the module's log.
 * Create makes the instance, StartJob learns the number of inks, then pages are started, converted
 * or halftoned, and ended; the destructor ends the job and deletes the instance. Engine codes are
 * returned as they are, and CheckEngine turns a code other than 0 into an exception where a caller
 * wants one. The counts kept by Create and StartJob tell later trace lines how many rows and
 * channels to show.
 */
#include "halftone/module/ht_engine.h"

#include <algorithm>

#include "common/file_io.h"
#include "common/guard.h"

namespace qxhr {

// With a null `failure` the exception carries its result but an empty message. Otherwise
// "StartJob" and code 5 give "HT: StartJob(5:0)".
void CheckEngine(int32_t code, const char* failure) {
  if (code != 0)
    throw QxhrException(EngineResult(code),
                        failure ? MessageText("HT: %s(%d:0)", failure, code) : std::string());
}

// `results` also runs when the code reports an error. Nothing is caught here: if `work` throws,
// the closing lines are missing from the trace and the exception goes to the caller.
template <class Work, class Arguments, class Results>
int32_t HtEngine::Traced(const char* function, const Work& work, const Arguments& arguments,
                         const Results& results) {
  log_.Enter(function);
  arguments();
  log_.Call();
  const int32_t code = work();
  log_.Back();
  results();
  log_.ReturnFromEngine(code);
  return code;
}

HtEngine::HtEngine(ApiLog& log, EngineMode mode) : log_(log), mode_(mode) {
  // Fetched for the trace only and then dropped; Create builds its own option.
  OZR_CPR_OPTION option;  // every option begins as this one
  Traced("OZR_CPR_GetDefaultValue", [&] { return OZR_CPR_GetDefaultValue(option); });
}

HtEngine::~HtEngine() {
  if (!instance_) return;
  CatchAll([&]() -> Result {  // the trace needs memory
    // The job has to end before its instance goes. Without inks from StartJob there is no job to
    // end.
    if (inks_ > 0) Traced("OZR_CPR_EndJob", [&] { return OZR_CPR_EndJob(instance_.get()); });
    // The deletion happens inside the work, so its trace lines enclose it; 0 is the code they
    // show.
    Traced("OZR_CPR_DeleteInstance", [&] { return instance_.reset(), 0; });
    return 0;
  });
}

int32_t HtEngine::Create(const EngineInputs& inputs, const OZR_CPR_HOST_FUNC& host) {
  OZR_CPR_OPTION option{.color_adj = inputs.color_adj,
                        .printer_id = inputs.printer_id,
                        .calib_table = inputs.calib_table,
                        .multi_duty = inputs.multi_duty};
  // An offset of 0 means that the image has no such plane; the user's colours are then left out of
  // the option.
  const bool has_object_types = inputs.image.intent_offset != 0;  // nothing else selects these colours
  if (has_object_types) option.user_spec_color = inputs.user_colors;
  const auto create = [&] {
    log_.DumpPrinterId(inputs.printer_id);
    OZR_CPR_INSTANCE* instance = nullptr;
    const int32_t code =
        OZR_CPR_CreateInstanceEx(&instance, &inputs.image, &inputs.halftone, &option, &host, mode_);
    // Taken over before the code is looked at, so an instance that comes with an error is still
    // deleted.
    instance_.reset(instance);
    return code;
  };
  // Kept for the trace lines of Halftone and ConvertColor, which no longer have `inputs`.
  channels_ = inputs.channel_count();
  planes_ = inputs.plane_count;
  if (mode_ == kModeSlut) ink_element_ = inputs.table_element;
  return Traced("OZR_CPR_CreateInstanceEx", create, [&] {
    log_.Record(inputs);
    log_.Number("mode", mode_, 1);
    log_.Number("area_num", 1, 1);
  });
}

int32_t HtEngine::SetValue(int32_t kind, const void* value) {
  return Traced(
      "OZR_CPR_SetValue", [&] { return OZR_CPR_SetValue(instance_.get(), kind, value); },
      [&] {
        log_.Number("area_no", 0);
        log_.AdjustmentValue(kind, value);
      });
}

int32_t HtEngine::StartJob() {
  OZR_CPR_JOB_SETTING setting{.InkElement = ink_element_};
  const int32_t code = Traced(
      "OZR_CPR_StartJob", [&] { return OZR_CPR_StartJob(instance_.get(), &setting); },
      [&] { log_.Record(setting); });
  // Read whatever the code says. The destructor, Halftone's trace and GetOutputBufferSize depend
  // on this number.
  inks_ = static_cast<int32_t>(OZR_CPR_GetOutputColorOrder(instance_.get()).size());
  // In the slut mode a second call follows and its code becomes the result. The summary it fetches
  // goes to the trace alone.
  if (code != 0 || mode_ != kModeSlut) return code;
  OZR_CPR_SLUT_GENERAL_VALUE summary;
  return Traced(
      "OZR_CPR_GetSlutGeneralValue", [&] { return OZR_CPR_GetSlutGeneralValue(instance_.get(), summary); },
      Nothing(), [&] { log_.Record(summary); });
}

std::vector<uint8_t> HtEngine::InkOrder() {
  std::vector<uint8_t> order;
  const auto read = [&] {
    order = OZR_CPR_GetOutputColorOrder(instance_.get());
    // The trace shows the number of inks in the place of a code, so 4 is no error here.
    return static_cast<int32_t>(order.size());
  };
  Traced("OZR_CPR_GetOutputColorOrder", read, Nothing(), [&] { log_.Bytes("buffer", order); });
  return order;
}

int32_t HtEngine::GetDoubleGamma(DoubleGammaValues& values) {
  return Traced(
      "OZR_CPR_GetDoubleGamma", [&] { return OZR_CPR_GetDoubleGamma(instance_.get(), values); },
      [&] {
        log_.Number("area_no", 0);
        log_.Number("ink_code", -1);
      },
      [&] {
        log_.Numbers("dg_lut0", {&values.lut_0, 1});
        log_.Numbers("dg_lut255", {&values.lut_255, 1});
        log_.Numbers("dg_sml0", values.sml_0);
        log_.Numbers("dg_sml255", values.sml_255);
        log_.Numbers("dg_dec0", values.dec_0);
        log_.Numbers("dg_dec255", values.dec_255);
      });
}

// Not traced, unlike the other engine calls.
int32_t HtEngine::ConvertSample(const uint8_t* sample, uint8_t* inks) {
  return OZR_CPR_ConvertSample(instance_.get(), sample, inks);
}

int32_t HtEngine::GetSlut(uint32_t* size, void** slut) {
  constexpr int32_t kNoSlut = 1160001, kNoPlace = 210002;
  return Traced("OZR_CPR_GetSlut", [&] {
    // Both failures leave `size` and `slut` untouched. On success the caller gets a pointer to the
    // engine's block, not a copy, and must not free it.
    if (!size || !slut) return kNoPlace;
    const std::span<const uint8_t> block = OZR_CPR_GetSlut(instance_.get());
    if (block.empty()) return kNoSlut;
    *size = static_cast<uint32_t>(block.size());
    *slut = const_cast<uint8_t*>(block.data());
    return 0;
  });
}

int32_t HtEngine::StartPage() {
  return Traced("OZR_CPR_StartPage", [&] { return OZR_CPR_StartPage(instance_.get()); });
}

int32_t HtEngine::Halftone(uint8_t* const* rows, const ConvertCall& lines) {
  return Traced(
      "OZR_CPR_Halftone", [&] { return OZR_CPR_Halftone(instance_.get(), rows, nullptr, lines); },
      [&] { log_.HalftoneCall(rows, inks_, lines, channels_); });
}

int32_t HtEngine::ConvertColor(uint8_t* const* rows, const ConvertCall& lines) {
  // The engine needs a place for these two numbers; nobody reads them afterwards.
  int32_t first = 0, count = 0;  // of the samples written
  return Traced(
      "OZR_CPR_ConvertColor",
      [&] { return OZR_CPR_ConvertColor(instance_.get(), rows, &first, &count, lines); },
      [&] { log_.ColorCall(rows, planes_, lines, channels_); });
}

int32_t HtEngine::EndPage() {
  return Traced("OZR_CPR_EndPage", [&] { return OZR_CPR_EndPage(instance_.get()); });
}

std::vector<uint8_t> HtEngine::GetOutputColorOrderRough(int32_t output_type) {
  std::vector<uint8_t> order;
  Traced("OZR_CPR_GetOutputColorOrderRough", [&] {
    // Needs no instance, only the output type, so it can be asked before Create.
    order = OZR_CPR_GetOutputColorOrderRough(output_type);
    return static_cast<int32_t>(order.size());
  });
  return order;
}

int32_t HtEngine::GetOutputBufferSize(int32_t* sizes) {
  // Null `sizes` is passed on, and the trace then lists no numbers. Otherwise the array needs a
  // place for each of the `inks_`.
  const size_t inks = sizes ? static_cast<size_t>(inks_) : 0;
  return Traced(
      "OZR_CPR_GetOutputBufferSize", [&] { return OZR_CPR_GetOutputBufferSize(instance_.get(), sizes); },
      Nothing(),
      [&] {
        log_.Numbers("buffer", {sizes, inks});
      });
}

int32_t HtEngine::GetInkBufferSize(int32_t* size) {
  return Traced("OZR_CPR_GetInkBufferSize", [&] { return OZR_CPR_GetInkBufferSize(instance_.get(), size); });
}

// ---- Calls that change nothing

constexpr int32_t kNotSupported = -1, kNoDotCounts = 92003;

int32_t HtEngine::SetBRSFunc(const OzrScreenFunction* function) {
  // Returns without a trace, since the engine isn't called.
  if (!function) return kNotSupported;
  return Traced("OZR_CPR_SetBRSFunc", [&] { return OZR_CPR_SetBRSFunc(instance_.get(), *function); });
}

int32_t HtEngine::SetDataShiftFunc(const OzrShiftFunctions* shift) {
  if (!shift) return kNotSupported;
  return Traced("OZR_CPR_SetDataShiftFunc",
                [&] { return OZR_CPR_SetDataShiftFunc(instance_.get(), *shift); });
}

// Only the trace notices this call: the argument is ignored and the code is the same for any
// value.
int32_t HtEngine::SetABRFunc(const void*) {
  return Traced("OZR_SetABRFunc", [] { return kNotSupported; });
}

int32_t HtEngine::ResetSwitchingPos(const HTIF_SWITCH_POS* positions) {
  return Traced(
      "OZR_CPR_ResetSwitchingPos", [] { return kNotSupported; }, [&] { log_.Record(positions); });
}

template <class Count, class Arguments>
int32_t HtEngine::NoDotCount(const char* function, Count* dots, int32_t inks, const Arguments& arguments) {
  // Three zeros for each ink, so 4 inks clear 12 values, and the caller's array must hold that
  // many. With null `dots` or no inks the list is empty and the copy writes nothing. The code
  // returned is kNoDotCounts in either case.
  const std::vector<int32_t> none(dots && inks > 0 ? 3 * static_cast<size_t>(inks) : 0);
  std::ranges::copy(none, dots);
  return Traced(
      function, [] { return kNoDotCounts; }, arguments, [&] { log_.Numbers("dot_count", none); });
}

int32_t HtEngine::GetDotCount(int32_t* dots, int32_t unit, int32_t inks) {
  return NoDotCount("OZR_CPR_GetDotCount", dots, inks, [&] { log_.Number("unit", unit); });
}

int32_t HtEngine::GetDotCount64(int64_t* dots, int32_t inks) {
  return NoDotCount("OZR_CPR_GetDotCount64", dots, inks, Nothing());
}

}  // namespace qxhr
