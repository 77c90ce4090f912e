// The functions that the host calls. Each is a frame around one operation of the instance: null handle,
// trace, operation, result kept for QXHR_GetErrDetails, main code to the host.
#include "common/file_io.h"
#include "common/guard.h"
#include "core/api/instance.h"

using namespace qxhr;

namespace {

// A module's code without a main code is a failure too: the call order has not moved.
uint32_t HostCode(Result r) { return r != 0 && MainCode(r) == 0 ? Result{QXHR_ERR_INTERNAL} : MainCode(r); }

constexpr auto kNoTrace = [](ApiTrace&) {};
constexpr auto kNoResults = [](Result) {};

// `before` and `after` trace the call under `flag`; `after` is given the result.
template <class Before, class Operation, class After = decltype(kNoResults)>
uint32_t Frame(QxhrInstance* handle, uint32_t flag, const Before& before, const Operation& operation,
               const After& after = kNoResults) {
  if (!handle) return QXHR_ERR_PARAM_NOT_SUPPORT;
  Quietly([&] { before(handle->trace()); });
  const Result r = CatchAll([&] { return operation(*handle); });
  handle->KeepResult(r);
  Quietly([&] {
    after(r);
    handle->trace().ReturnCode(flag, r);
  });
  return HostCode(r);
}

// Most calls are traced before they run, with a fixed text.
template <class Operation>
uint32_t Traced(QxhrInstance* handle, const char* text, Operation&& operation) {
  return Frame(
      handle, kLogApi, [&](ApiTrace& trace) { trace.Call(kLogApi, text); }, operation);
}

ApiTrace::Value Describe(QxhrInstance& instance, int32_t given_id, bool is_public, const void* values,
                         const int32_t* count) {
  int32_t id = given_id & 0xFFFF;
  if (is_public && instance.store().ConvertParamID(given_id, &id)) id = -1;
  const ParamTable* table = instance.store().table();
  const ParamEntry* entry = table ? table->GetItem(id) : nullptr;
  if (!entry) return {given_id, {}, 0, values, count};
  return {given_id, entry->name, entry->type, values, count};
}

uint32_t GetParam(QxhrInstance* handle, uint32_t flag, const char* header, int32_t id, void* values,
                  int32_t* count) {
  const bool is_public = flag == kLogApi;
  return Frame(
      handle, flag, kNoTrace,
      [&](QxhrInstance& i) {
        return is_public ? i.GetValue(id, values, count) : i.PrvGetValue(id, values, count);
      },
      [&](Result r) {
        if (handle->trace().Has(flag))
          handle->trace().GetValue(flag, header, Describe(*handle, id, is_public, values, count), r);
      });
}

uint32_t SetParam(QxhrInstance* handle, uint32_t flag, const char* header, int32_t id, const void* values,
                  int32_t count) {
  const bool is_public = flag == kLogApi;
  return Frame(
      handle, flag,
      [&](ApiTrace& trace) {
        if (trace.Has(flag)) trace.SetValue(flag, header, Describe(*handle, id, is_public, values, &count));
      },
      [&](QxhrInstance& i) {
        return is_public ? i.SetValue(id, values, count) : i.PrvSetValue(id, values, count);
      });
}

// "\t name[0] = 1\n" and so on; the values only after a success.
std::string ListText(const char* name, const int32_t* values, const int32_t* count, Result r) {
  std::string text =
      count ? MessageText("\t p_data_num = %d\n", *count) : std::string("\t p_data_num = NULL\n");
  if (!values) return text + MessageText("\t %s = NULL\n", name);
  for (int32_t i = 0; count && r == 0 && i < *count; ++i)
    text += MessageText("\t %s[%d] = %d\n", name, i, values[i]);
  return text;
}

std::string GammaText(const char* name, const int32_t* values, int32_t count) {
  std::string text;
  for (int32_t i = 0; i < count; ++i) text += MessageText("\t %s[%d] = %d\n", name, i, values[i]);
  return text;
}

// `header` is the trace of the call. The log is opened only by the initialisation.
uint32_t Create(QxhrInstance** handle, const char* settings_path, int32_t spool_type, void* spool_func,
                void* user, const std::string& header) {
  auto instance = std::make_unique<QxhrInstance>();
  const Result r =
      CatchAll([&] { return instance->Initialize(settings_path, spool_type, spool_func, user); });
  Quietly([&] {
    instance->trace().Call(kLogApi, header);
    instance->trace().ReturnCode(kLogApi, r);
  });
  if (r) return HostCode(r);
  *handle = instance.release();
  return 0;
}

}  // namespace

uint32_t QXHR_CreateInstance(QxhrInstance** handle, const char* settings_path, void* spool_func, void* user) {
  if (!handle) return QXHR_ERR_PARAM_NOT_SUPPORT;
  return CatchAll([&] {
    return Create(handle, settings_path, QXHR_SPOOL_DEFAULT, spool_func, user,
                  MessageText("[QXHR_CreateInstance]\n\t p_ini_filepath = %s\n",
                              settings_path ? settings_path : "NULL"));
  });
}

uint32_t QXHR_CreateInstance2(QxhrInstance** handle, const char* settings_path, int32_t spool_func_type,
                              void* spool_func, void* user) {
  if (!handle) return QXHR_ERR_PARAM_NOT_SUPPORT;
  return CatchAll([&] {
    return Create(handle, settings_path, spool_func_type, spool_func, user,
                  MessageText("[CreateInstance2]\n\t p_ini_filepath = %s\n\t spool_func_type = %d\n",
                              settings_path ? settings_path : "NULL", spool_func_type));
  });
}

// An instance that failed to end stays, so that the reason can be read; what it held is gone all the same.
uint32_t QXHR_DeleteInstance(QxhrInstance* handle) {
  const uint32_t r =
      Traced(handle, "[QXHR_DeleteInstance]\n", [](QxhrInstance& i) { return i.DeleteInstance(); });
  if (r == 0) delete handle;
  return r;
}

uint32_t QXHR_StartJob(QxhrInstance* handle) {
  if (handle) handle->trace().CountJob();
  return Traced(handle, "[QXHR_StartJob]\n", [](QxhrInstance& i) { return i.StartJob(); });
}

uint32_t QXHR_EndJob(QxhrInstance* handle) {
  return Traced(handle, "[QXHR_EndJob]\n", [](QxhrInstance& i) { return i.EndJob(); });
}

uint32_t QXHR_StartPage(QxhrInstance* handle, BASE_INFO* base_info, int32_t image_info_num,
                        IMAGE_INFO* image_info, int32_t conv_info_num, CONV_INFO* conv_info) {
  return Frame(
      handle, kLogApi,
      [&](ApiTrace& trace) {
        trace.StartPage(base_info, image_info_num, image_info, conv_info_num, conv_info, handle->store());
      },
      [&](QxhrInstance& i) {
        return i.StartPage(base_info, image_info_num, image_info, conv_info_num, conv_info);
      });
}

uint32_t QXHR_EndPage(QxhrInstance* handle, int32_t terminate) {
  return Frame(
      handle, kLogApi,
      [&](ApiTrace& trace) {
        trace.Call(kLogApi, MessageText("[QXHR_EndPage]\n\t terminate = %d\n", terminate));
      },
      [&](QxhrInstance& i) { return i.EndPage(terminate); });
}

uint32_t QXHR_BandOut(QxhrInstance* handle, int32_t area_info_num, AREA_INFO* p_area_info,
                      int32_t bandbmp_info_num, BANDBMP_INFO* p_bandbmp_info) {
  if (!p_area_info || !p_bandbmp_info) return QXHR_ERR_PARAM_NOT_SUPPORT;
  return Frame(
      handle, kLogApi,
      [&](ApiTrace& trace) { trace.BandOut(area_info_num, p_area_info, bandbmp_info_num, p_bandbmp_info); },
      [&](QxhrInstance& i) {
        return i.BandOut(area_info_num, p_area_info, bandbmp_info_num, p_bandbmp_info);
      });
}

uint32_t QXHR_BandOut2(QxhrInstance* handle, int32_t area_info_num, AREA_INFO* p_area_info,
                       int32_t bandbmp_info_num, BANDBMP_INFO2* p_bandbmp_info, int32_t) {
  if (!p_area_info || !p_bandbmp_info) return QXHR_ERR_PARAM_NOT_SUPPORT;
  return Frame(
      handle, kLogApi,
      [&](ApiTrace& trace) {
        static const HSCtrl kNoPage;
        const HSCtrl& page = handle->Allows(Operation::kBandOut) ? handle->page() : kNoPage;
        trace.BandOut2(area_info_num, p_area_info, bandbmp_info_num, p_bandbmp_info, page);
      },
      [&](QxhrInstance& i) {
        return i.BandOut2(area_info_num, p_area_info, bandbmp_info_num, p_bandbmp_info);
      });
}

uint32_t QXHR_HtBandOutIA(QxhrInstance* handle, int32_t area_info_num, AREA_INFO* p_area_info,
                          int32_t bandbmp_info_num, BANDBMP_INFO2* p_bandbmp_info, int32_t) {
  if (!p_area_info || !p_bandbmp_info) return QXHR_ERR_PARAM_NOT_SUPPORT;
  return Traced(handle, "[QXHR_HtBandOutIA]\n", [&](QxhrInstance& i) {
    return i.HtBandOutIA(area_info_num, p_area_info, bandbmp_info_num, p_bandbmp_info);
  });
}

uint32_t QXHR_StartRepeatMode(QxhrInstance* handle) {
  if (handle) handle->trace().CountRepeatMode();
  return Traced(handle, "[QXHR_StartRepeatMode]\n", [](QxhrInstance& i) { return i.StartRepeatMode(); });
}

uint32_t QXHR_DoRepeat(QxhrInstance* handle) {
  if (handle) handle->trace().CountRepeat();
  return Traced(handle, "[QXHR_DoRepeat]\n", [](QxhrInstance& i) { return i.DoRepeat(); });
}

uint32_t QXHR_EndRepeatMode(QxhrInstance* handle) {
  if (handle) handle->trace().CountRepeatEnd();
  return Traced(handle, "[QXHR_EndRepeatMode]\n", [](QxhrInstance& i) { return i.EndRepeatMode(); });
}

uint32_t QXHR_GetValue(QxhrInstance* handle, int32_t param_id, void* p_value, int32_t* p_value_num) {
  return GetParam(handle, kLogApi, "[QXHR_GetValue]\n", param_id, p_value, p_value_num);
}

uint32_t QXHR_SetValue(QxhrInstance* handle, int32_t param_id, void* p_value, int32_t value_num) {
  return SetParam(handle, kLogApi, "[QXHR_SetValue]\n", param_id, p_value, value_num);
}

uint32_t QXHR_PrvGetValue(QxhrInstance* handle, int32_t param_id, void* p_value, int32_t* p_value_num) {
  return GetParam(handle, kLogPrivateApi, "[QXHR_PrvGetValue]\n", param_id, p_value, p_value_num);
}

uint32_t QXHR_PrvSetValue(QxhrInstance* handle, int32_t param_id, void* p_value, int32_t value_num) {
  return SetParam(handle, kLogPrivateApi, "[QXHR_PrvSetValue]\n", param_id, p_value, value_num);
}

uint32_t QXHR_EnumPmIndex(QxhrInstance* handle, int32_t* p_pm_index, int32_t* p_data_num) {
  return Frame(
      handle, kLogApi, kNoTrace, [&](QxhrInstance& i) { return i.EnumPmIndex(p_pm_index, p_data_num); },
      [&](Result r) {
        handle->trace().Call(kLogApi,
                             "[QXHR_EnumPmIndex]\n" + ListText("p_pm_index", p_pm_index, p_data_num, r));
      });
}

uint32_t QXHR_EnumPmInfoID(QxhrInstance* handle, int32_t* p_param_id, int32_t* p_data_num) {
  return Frame(
      handle, kLogApi, kNoTrace, [&](QxhrInstance& i) { return i.EnumPmInfoID(p_param_id, p_data_num); },
      [&](Result r) {
        handle->trace().Call(kLogApi,
                             "[QXHR_EnumPmInfoID]\n" + ListText("p_param_id", p_param_id, p_data_num, r));
      });
}

uint32_t QXHR_GetPmInfoValue(QxhrInstance* handle, int32_t pmindex, int32_t param_id, int32_t* p_value,
                             int32_t* p_data_num) {
  return Frame(
      handle, kLogApi, kNoTrace,
      [&](QxhrInstance& i) { return i.GetPmInfoValue(pmindex, param_id, p_value, p_data_num); },
      [&](Result r) {
        handle->trace().Call(
            kLogApi,
            MessageText("[QXHR_GetPmInfoValue]\n\t pmindex = %d\n\t param_id = %d\n", pmindex, param_id) +
                ListText("p_value", p_value, p_data_num, r));
      });
}

uint32_t QXHR_GetErrDetails(QxhrInstance* handle, int32_t* origin, int32_t* detail, char** text) {
  if (!handle) return QXHR_ERR_PARAM_NOT_SUPPORT;
  if (origin) *origin = handle->origin();
  if (detail) *detail = handle->detail();
  if (text) *text = handle->trace().logger()->last_error;
  return 0;
}

uint32_t QXHR_PrvPrepareReqResource(QxhrInstance* handle) {
  if (!handle) return QXHR_ERR_PARAM_NOT_SUPPORT;
  const Result r = CatchAll([&] { return handle->PrvPrepareReqResource(); });
  handle->KeepResult(r);
  return HostCode(r);
}

uint32_t QXHR_PrvReqResourece(QxhrInstance* handle, int32_t request, void* buffer, void* result) {
  if (!handle) return QXHR_ERR_PARAM_NOT_SUPPORT;
  handle->KeepResult(0);
  if (!result) return QXHR_ERR_PARAM_NOT_SUPPORT;
  if (request < 0) return QXHR_ERR_PARAM_OUTRANGE;
  return buffer ? QXHR_OK : QXHR_ERR_BUFFER_SHORT;
}

// The only one that answers the full code. What it refuses leaves the last call's details as they are.
uint32_t QXHR_PrvGetIDFData1(QxhrInstance* handle, void** output, QXHR_IDF_INPUT* input) {
  if (!handle || !output || !input) return QXHR_ERR_INTERNAL;
  if (!handle->Allows(Operation::kIdfData)) return QXHR_ERR_CALL_ORDER;
  Result full = 0;
  Frame(
      handle, kLogPrivateApi, kNoTrace, [&](QxhrInstance& i) { return i.PrvGetIDFData1(output, *input); },
      [&](Result r) {
        full = r;
        handle->trace().Call(kLogPrivateApi, "[QXHR_PrvGetIDFData1]\n");
      });
  return full;
}

uint32_t QXHR_PrvGetIDFData2(QxhrInstance* handle, int32_t* dg_lut0, int32_t* dg_lut255, int32_t* dg_sml0,
                             int32_t* dg_sml255) {
  if (!handle || !dg_lut0 || !dg_lut255 || !dg_sml0 || !dg_sml255) return QXHR_ERR_INTERNAL;
  if (!handle->Allows(Operation::kIdfData)) return QXHR_ERR_CALL_ORDER;
  int32_t count = 0;
  return Frame(
      handle, kLogPrivateApi, kNoTrace,
      [&](QxhrInstance& i) { return i.PrvGetIDFData2(dg_lut0, dg_lut255, dg_sml0, dg_sml255, &count); },
      [&](Result r) {
        std::string text = "[QXHR_PrvGetIDFData2]\n";
        if (r == 0)
          text += MessageText("\t dg_lut0 = %d\n\t dg_lut255 = %d\n", *dg_lut0, *dg_lut255) +
                  GammaText("dg_sml0", dg_sml0, count) + GammaText("dg_sml255", dg_sml255, count);
        handle->trace().Call(kLogPrivateApi, text);
      });
}

uint32_t QXHR_SetOutputBufferIA(QxhrInstance*, ...) { return QXHR_ERR_PARAM_NOT_SUPPORT; }
uint32_t QXHR_NozzleDataOutIA(QxhrInstance*, ...) { return QXHR_ERR_PARAM_NOT_SUPPORT; }
uint32_t QXHR_GetNozzleNoIA(QxhrInstance*, ...) { return QXHR_ERR_PARAM_NOT_SUPPORT; }
