/*
 * Creates an engine instance from the job's records, starts its job and passes later page and band
 * calls on to the process that the start built. Creation copies the records into a pool on the
 * host's allocator, and the start turns them into a process, a resource set and, for the table
 * modes, a table block or tables by ink. Steps that may throw run through one wrapper, so callers
 * get a code and no exception. The calls that need a started job test the process pointer, which
 * is set only once every step of the start has succeeded.
 */
#include "halftone/engine/engine.h"

#include <algorithm>
#include <array>

#include "halftone/engine/duty.h"
#include "halftone/engine/error.h"
#include "halftone/engine/ink_sets.h"
#include "halftone/engine/instance.h"

namespace qxhr {
namespace {

// Runs a step; false when it threw.
template <class Step>
bool Succeeds(Step&& step) noexcept {
  // The exception's type and message end here: the caller answers with the number of the step that
  // failed. A failed allocation counts as a failure like any other.
  try {
    step();
    return true;
  } catch (...) {
    return false;
  }
}

// Both checks come before the first assignment, so a refusal leaves these records as they were.
// The ink set must already be in the job, because the first check reads its kind.
void CopySettings(const OZR_CPR_IMAGE& image, const OZR_CPR_HALFTONE& halftone, const OZR_CPR_OPTION& option,
                  EngineJob& job) {
  if (job.ink_set.set_kind == InkSetDefinition::kDeviceSet &&
      (IsGreyIntent(halftone.intent_type) || !option.calib_table.empty() || !option.printer_id.empty()))
    throw BadResource("not for device inks");
  // An empty id is allowed and has no first byte to look at, hence the order of the tests.
  if (!option.printer_id.empty() && option.printer_id[0] != 0x20 && option.printer_id[0] != 0x30)
    Refuse(2060001);
  job.image = image;
  job.halftone = halftone;
  job.color_adj = option.color_adj;
  job.mtnd_adj = option.mtnd_adj;
  job.option_duty = job.params.multi_duty = option.multi_duty;
  // These three blocks are copied byte by byte, so the caller may drop its own buffers once
  // creation returns.
  job.printer_id.assign(option.printer_id.begin(), option.printer_id.end());
  job.calib_table.assign(option.calib_table.begin(), option.calib_table.end());
  job.user_spec_color.assign(option.user_spec_color.begin(), option.user_spec_color.end());
}

// ---- Job start

bool OneOf(int32_t value, std::initializer_list<int32_t> values) {
  return std::find(values.begin(), values.end(), value) != values.end();
}

// 16-bit planes exclude whatever works on bytes alone.
bool FitsInkElement(const EngineJob& job, int32_t ink_element) {
  const OzrJobParams& params = job.params;
  // One threshold other than zero is enough to exclude 16-bit planes, as is black generation in
  // any mode but -1.
  const bool thresholds =
      std::any_of(params.threshold.begin(), params.threshold.end(), [](int32_t t) { return t != 0; });
  return ink_element == 1 || (!IsDiffused(job.halftone.ht_type) && !thresholds &&
                              params.black_gen.gen_mode == -1 && params.blank == 0 && params.post_mode == 0);
}

// May correct the dot size of the caller's setting.
bool CheckSetting(const EngineJob& job, OZR_CPR_JOB_SETTING& setting) {
  if (!OneOf(setting.InkElement, {1, 2})) return false;
  // Halftoning leaves here, so its job never has the table fields checked: a DitherOutbit of 8
  // passes in this mode and is refused in the two table modes.
  if (job.mode == kModeHalftone) return FitsInkElement(job, setting.InkElement);
  if (job.mode == kModeSlut && !(OneOf(setting.SlutTableType, {0, 1, 2}) &&
                                 OneOf(setting.SlutGreyForm, {1, 2}) && OneOf(setting.SmlFormat, {2, 3})))
    return false;
  if (!(OneOf(setting.GridTableType, {0, 256}) && setting.DitherOutbit == 12 &&
        OneOf(setting.DitherOrderType, {0, 1}) && OneOf(setting.SmlDirectCalib, {0, 1}) &&
        OneOf(setting.SmlOrderType, {0, 1}) && OneOf(setting.SmlOutdot, {1, 3})))
    return false;
  // Runs after the range check, so a bad value such as 2 is refused and not overwritten. A 1
  // survives only for output type 0 with one bit per colour; otherwise it becomes 3, also in the
  // caller's record.
  if (job.halftone.output_type != 0 || job.halftone.bit_per_color != 1) setting.SmlOutdot = 3;
  return OneOf(setting.SmlExtra, {0, 1});
}

// Reduction rates work on black alone or on all inks; mode 1, every ink but black, does without them.
bool MatchBlackGeneration(BlackGenParams& params) {
  // Both bits are read before the next line clears one, since the result depends on the flags as
  // they came in. With mode 1 and flags 1, the flags become 0 and the answer is still true.
  // Without rates, mode 0 or 2 is refused, and mode -1 passes only when the ink bit is clear too.
  const bool rates = params.gen_flags & 1, ink = params.gen_flags & 2;
  if (params.gen_mode == 1) params.gen_flags &= ~1;
  return rates ? params.gen_mode >= 0 : params.gen_mode == 1 || (!ink && params.gen_mode == -1);
}

}  // namespace

// ---- Instances

int32_t OZR_CPR_GetDefaultValue(OZR_CPR_OPTION& option) {
  option = {};
  return 0;
}

// The set with one bit per colour wins over the layered one when both exist. Codes are cut to a
// byte, so a 257 would come out as 1.
std::vector<uint8_t> OZR_CPR_GetOutputColorOrderRough(int32_t output_type) {
  auto set = OZR_LookupInkSet(output_type, 1, 0);
  if (!set) set = OZR_LookupInkSet(output_type, kLayeredDots, 0);
  return set ? std::vector<uint8_t>(set->output_order.begin(), set->output_order.end())
             : std::vector<uint8_t>();
}

int32_t OZR_CPR_CreateInstanceEx(OZR_CPR_INSTANCE** out, const OZR_CPR_IMAGE* image,
                                 const OZR_CPR_HALFTONE* halftone, const OZR_CPR_OPTION* option,
                                 const OZR_CPR_HOST_FUNC* host, int32_t mode) {
  // A null option is no error, so it is not among these. After this line the output pointer is
  // cleared, and it stays null on every failure that follows.
  if (!out || !image || !halftone || !host) return 20001;
  *out = nullptr;
  if (!host->allocate || !host->release || !host->get_resource || !host->release_resource) {
    NoteEngineError(2030001);
    return 20002;
  }
  // Looked up before the pool exists, so an unknown set needs no cleaning up.
  const auto ink_set = OZR_LookupInkSet(halftone->output_type, halftone->bit_per_color, 0);
  if (!ink_set) return 20008;

  OzrPool* pool = OZR_PoolCreate(host->allocate, host->release);
  if (!pool) {
    NoteEngineError(2030002);
    return 20003;
  }
  OZR_CPR_INSTANCE* instance = nullptr;
  // Stands for an instance that could not be made; the copy step below replaces it with its own
  // result.
  int32_t result = 20004;
  if (Succeeds([&] { instance = PoolMake<OZR_CPR_INSTANCE>(pool, pool, *host); })) {
    instance->job.mode = mode;
    // The ink set goes first because CopySettings reads it. The default option is a temporary that
    // lives until the call returns, which is long enough as its blocks are copied.
    const auto copy = [&] {
      instance->job.ink_set = *ink_set;
      CopySettings(*image, *halftone, option ? *option : OZR_CPR_OPTION{}, instance->job);
    };
    result = Succeeds(copy) ? 0 : 20005;
  }
  // The caller sees the instance only when it is complete. Otherwise the pool takes it and
  // everything it holds along.
  if (result == 0)
    *out = instance;
  else
    OZR_PoolDestroy(pool);
  return result;
}

// The instance lies in its own pool, so destroying the pool ends both; neither may be touched
// afterwards.
void OZR_CPR_DeleteInstance(OZR_CPR_INSTANCE* instance) {
  if (instance) OZR_PoolDestroy(instance->pool);
}

int32_t OZR_CPR_StartJob(OZR_CPR_INSTANCE* instance, OZR_CPR_JOB_SETTING* setting) {
  if (!instance || !setting) return 60001;
  EngineJob& job = instance->job;
  if (!CheckSetting(job, *setting) || !MatchBlackGeneration(job.params.black_gen)) return 60002;
  // Stored after the check, so that the job gets the corrected dot size.
  job.setting = *setting;

  HalftoneContext context;
  OzrProcess* process = nullptr;
  OzrResourceSet* set = nullptr;
  const auto read_resources = [&] {
    context = CreateHalftoneContext(job.halftone, instance->host);
    // Replaces the set found at creation. The process is created from the job next, and the output
    // order reported later is also this one.
    job.ink_set = context.ink_set;
  };
  if (!Succeeds(read_resources)) return 60003;
  if (!Succeeds([&] { process = OZR_CreateProcess(job, instance->pool); })) return 60004;
  if (!Succeeds([&] { set = OZR_CreateResourceSet(job, context, *process, instance->pool); })) return 60005;
  switch (job.mode) {
    case kModeHalftone:
      if (!Succeeds([&] { OZR_CreateHalftoneProcess(job, *process, *set); })) return 60006;
      break;
    case kModeSlut:
      if (!Succeeds(
              [&] { instance->slut = PoolMake<Slut>(instance->pool, OZR_CreateSlut(job, context, *set)); }))
        return 60007;
      break;
    case kModePlaneTables:
      if (!Succeeds([&] {
            instance->plane_tables =
                PoolMake<PlaneTableSet>(instance->pool, BuildPlaneTables(job, context, *set));
          }))
        return 60008;
      break;
    // Creation accepts any mode, so an unknown one is noticed only here, and the process is not
    // handed to the instance.
    default:
      return 60009;
  }
  // From here on the other calls regard the job as started. Setting it earlier would let them use
  // a process whose start had failed.
  instance->process = process;
  job.printer_id.clear();
  job.calib_table.clear();
  return 0;
}

// ---- The started job

int32_t OZR_CPR_StartPage(OZR_CPR_INSTANCE* instance) {
  if (!instance) return 80001;
  if (!instance->process) return 80002;
  OZR_DoStartPage(*instance->process);
  return 0;
}

int32_t OZR_CPR_EndPage(const OZR_CPR_INSTANCE* instance) { return instance ? 0 : 81001; }

int32_t OZR_CPR_EndJob(const OZR_CPR_INSTANCE* instance) { return instance ? 0 : 70001; }

int32_t OZR_CPR_Halftone(OZR_CPR_INSTANCE* instance, uint8_t* const* output, int32_t* generate_flag,
                         const ConvertCall& lines) {
  if (!instance) return 90001;
  // A job that has not started and a failing process share one code; the process's own code is
  // dropped.
  return instance->process && OZR_DoHalftone(*instance->process, output, generate_flag, lines) == 0 ? 0
                                                                                                    : 90002;
}

int32_t OZR_CPR_ConvertColor(OZR_CPR_INSTANCE* instance, uint8_t* const* output, int32_t* start,
                             int32_t* size, const ConvertCall& lines) {
  if (!instance) return 90501;
  return instance->process && OZR_DoConvertColor(*instance->process, output, start, size, lines) == 0 ? 0
                                                                                                      : 90502;
}

std::span<const uint8_t> OZR_CPR_GetSlut(const OZR_CPR_INSTANCE* instance) {
  return instance && instance->slut ? std::span(instance->slut->block) : std::span<const uint8_t>();
}

int32_t OZR_CPR_GetSlutGeneralValue(const OZR_CPR_INSTANCE* instance, OZR_CPR_SLUT_GENERAL_VALUE& values) {
  if (!instance) return 1150000;
  if (!instance->slut) return 1150001;
  values = instance->slut->summary;
  return 0;
}

int32_t OZR_CPR_GetDoubleGamma(OZR_CPR_INSTANCE* instance, DoubleGammaValues& values) {
  if (!instance) return 92501;
  if (!instance->process) return 92502;
  // Unlike its neighbours, this passes the inner code on unchanged.
  return OZR_DoGetDoubleGamma(*instance->process, values);
}

int32_t OZR_CPR_ConvertSample(OZR_CPR_INSTANCE* instance, const uint8_t* sample, uint8_t* inks) {
  if (!instance || !sample || !inks) return 93002;
  return instance->process && OZR_DoConvertSample(*instance->process, sample, inks) == 0 ? 0 : 93007;
}

std::vector<uint8_t> OZR_CPR_GetOutputColorOrder(const OZR_CPR_INSTANCE* instance) {
  if (!instance || !instance->process) return {};
  const std::vector<int32_t>& order = instance->job.ink_set.output_order;
  return {order.begin(), order.end()};
}

int32_t OZR_CPR_GetOutputBufferSize(const OZR_CPR_INSTANCE* instance, int32_t* sizes) {
  if (!instance || !sizes) return 91001;
  // The order is empty until the job has started, so the test below also keeps a null process from
  // being dereferenced.
  const size_t inks = OZR_CPR_GetOutputColorOrder(instance).size();
  if (inks == 0) return 91002;
  const int32_t size = OZR_DotRowBytes(*instance->process);
  // The caller's array needs one entry for each ink of the output order. It is filled even when
  // the size turns out not to be positive.
  std::fill_n(sizes, inks, size);
  return size > 0 ? 0 : 91003;
}

int32_t OZR_CPR_GetInkBufferSize(const OZR_CPR_INSTANCE* instance, int32_t* size) {
  if (!instance || !size) return 91501;
  *size = instance->process ? OZR_AmountRowBytes(*instance->process) : 0;
  return *size > 0 ? 0 : 91502;
}

int32_t OZR_CPR_SetBRSFunc(OZR_CPR_INSTANCE* instance, OzrScreenFunction function) {
  if (!instance) return 3000001;
  return instance->process && !function ? 0 : 3000002;
}

int32_t OZR_CPR_SetDataShiftFunc(OZR_CPR_INSTANCE* instance, const OzrShiftFunctions& shift) {
  if (!instance) return 3010001;
  // Refused only when both functions are given: one alone counts as none.
  return instance->process && !(shift.functions[0] && shift.functions[1]) ? 0 : 3010002;
}

}  // namespace qxhr
