#include "halftone/module/ht_engine.h"

#include "common/file_io.h"
#include "common/guard.h"

namespace qxhr {

void CheckEngine(int32_t code, const char* failure) {
  if (code != 0)
    throw QxhrException(EngineResult(code),
                        failure ? MessageText("HT: %s(%d:0)", failure, code) : std::string());
}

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
  Traced("OZR_CPR_GetDefaultValue", [] { return 0; });  // the option is made with them
}

HtEngine::~HtEngine() {
  if (!instance_) return;
  CatchAll([&]() -> Result {  // the trace needs memory
    if (inks_ > 0) Traced("OZR_CPR_EndJob", [] { return 0; });
    Traced("OZR_CPR_DeleteInstance", [&] { return instance_.reset(), 0; });
    return 0;
  });
}

int32_t HtEngine::Create(const JobRecords& records, const OZR_CPR_HOST_FUNC& host) {
  OZR_CPR_OPTION option{.color_adj = records.color_adj,
                        .printer_id = records.printer_id,
                        .calib_table = records.calib_table,
                        .multi_duty = records.multi_duty};
  const bool has_object_types = records.image.intent_offset != 0;  // nothing else selects these colours
  if (has_object_types) option.user_spec_color = records.user_colors;
  const auto create = [&] {
    log_.DumpPrinterId(records.printer_id);
    OZR_CPR_INSTANCE* instance = nullptr;
    const int32_t code =
        OZR_CPR_CreateInstanceEx(&instance, &records.image, &records.halftone, &option, &host, mode_);
    instance_.reset(instance);
    return code;
  };
  channels_ = records.lines.channel_count;
  planes_ = records.plane_count;
  if (mode_ == kModeSlut) ink_element_ = records.table_element;
  return Traced("OZR_CPR_CreateInstanceEx", create, [&] {
    log_.Record(records);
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
  inks_ = static_cast<int32_t>(OZR_CPR_GetOutputColorOrder(instance_.get()).size());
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

int32_t HtEngine::ConvertSample(const uint8_t* sample, uint8_t* inks) {
  return OZR_CPR_ConvertSample(instance_.get(), sample, inks);
}

int32_t HtEngine::GetSlut(uint32_t* size, void** slut) {
  constexpr int32_t kNoSlut = 1160001, kNoPlace = 210002;
  return Traced("OZR_CPR_GetSlut", [&] {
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
  int32_t first = 0, count = 0;  // of the samples written
  return Traced(
      "OZR_CPR_ConvertColor",
      [&] { return OZR_CPR_ConvertColor(instance_.get(), rows, &first, &count, lines); },
      [&] { log_.ColorCall(rows, planes_, lines, channels_); });
}

int32_t HtEngine::EndPage() {
  return Traced("OZR_CPR_EndPage", [] { return 0; });
}

}  // namespace qxhr
