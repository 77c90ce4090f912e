// The object behind a host's handle. It owns everything that the work with one printer needs and checks every
// call's order; the job itself is the job controller's. core/api/exports.cpp frames its operations. The
// handle's type is declared for C, so this class lives outside the namespace.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "common/ini_file.h"
#include "common/timing_log.h"
#include "core/api/call_order.h"
#include "core/output/host_call.h"
#include "core/page/api_trace.h"
#include "core/page/page_description.h"
#include "core/params/param_store.h"
#include "core/params/param_table.h"
#include "core/params/pmi_resource.h"
#include "core/pipeline/geometric_ctrl.h"
#include "core/pipeline/job_controller.h"
#include "qxhr/qxhr.h"

struct QxhrInstance {
 public:
  using Result = qxhr::Result;
  using JobCtrlFactory = decltype(&qxhr::CreateJobCtrl);

  explicit QxhrInstance(JobCtrlFactory make_job_ctrl = qxhr::CreateJobCtrl) : make_job_ctrl_(make_job_ctrl) {}

  // --- the job. Once DeleteInstance has been called, whatever it answered, only reading is left.
  Result Initialize(const char* settings_path, int32_t spool_type, void* spool_func, void* user);
  Result DeleteInstance();
  Result StartJob();
  Result EndJob();
  Result StartRepeatMode();
  Result DoRepeat();
  Result EndRepeatMode();

  // --- pages and bands
  Result StartPage(BASE_INFO* base, int32_t image_num, IMAGE_INFO* images, int32_t conv_num,
                   CONV_INFO* conversions);
  Result EndPage(int32_t terminate);
  Result BandOut(int32_t area_num, const AREA_INFO* areas, int32_t band_num, const BANDBMP_INFO* bands);
  Result BandOut2(int32_t area_num, const AREA_INFO* areas, int32_t band_num, const BANDBMP_INFO2* bands);
  Result HtBandOutIA(int32_t area_num, const AREA_INFO* areas, int32_t band_num, const BANDBMP_INFO2* bands);

  // --- parameters: the host's by public identifier, the utilities' (Prv) by internal one
  Result GetValue(int32_t public_id, void* values, int32_t* count);
  Result SetValue(int32_t public_id, const void* values, int32_t count);
  Result PrvGetValue(int32_t id, void* values, int32_t* count);
  Result PrvSetValue(int32_t id, const void* values, int32_t count);
  Result EnumPmIndex(int32_t* modes, int32_t* count);
  Result EnumPmInfoID(int32_t* ids, int32_t* count);
  Result GetPmInfoValue(int32_t mode, int32_t public_id, int32_t* values, int32_t* count);

  // --- for the printer's utilities
  Result PrvPrepareReqResource() const;
  Result PrvGetIDFData1(void** output, const QXHR_IDF_INPUT& input);
  Result PrvGetIDFData2(int32_t* dg_lut0, int32_t* dg_lut255, int32_t* dg_sml0, int32_t* dg_sml255,
                        int32_t* count);

  qxhr::ApiTrace& trace() { return trace_; }
  const qxhr::HSCtrl& page() const { return page_; }
  qxhr::CPRTInfoSet& store() { return store_; }

  bool Allows(qxhr::Operation operation) const;
  void KeepResult(Result r) {
    if (!qxhr::HostCall::Find(store_)) origin_ = qxhr::OriginOf(r), detail_ = r & 0xFFFF;
  }
  int32_t origin() const { return static_cast<int32_t>(origin_); }
  int32_t detail() const { return static_cast<int32_t>(detail_); }

 private:
  // The frame of an operation: text of the last call cleared, order checked, work, order committed. With a
  // name, its begin and end go to the timing log. A call from within the host's own function interrupts
  // another one, whose text, result and state it leaves alone.
  template <class Work>
  Result Run(qxhr::Operation operation, const char* name, Work&& work);
  Result NeedJobCtrl();
  Result Fail(Result code, const std::string& text);

  // instance.cpp: creation
  void OpenLogs(const std::vector<qxhr::PathSetting>& paths);
  Result LoadPrintModes(const std::vector<qxhr::PathSetting>& paths);
  Result SelectSpoolType(const void* spool_func);
  void ReadCommandResourcePath(const qxhr::IniFile& settings, const std::string& folder);
  void WriteOwnParams();

  // instance_params.cpp
  Result HostWrite(int32_t id, const void* values, int32_t count, bool is_public);

  // instance_page.cpp
  using HostImages = std::span<const IMAGE_INFO>;
  using HostConversions = std::span<const CONV_INFO>;
  Result StartDescribedPage(BASE_INFO* base, int32_t image_num, const IMAGE_INFO* images, int32_t conv_num,
                            const CONV_INFO* conversions);
  Result DescribePage(BASE_INFO* base, int32_t image_num, const IMAGE_INFO* images, int32_t conv_num,
                      const CONV_INFO* conversions);
  Result StartGeometricPage(const BASE_INFO& base, const CONV_INFO& conversion);
  // Takes the open page's bands.
  qxhr::JobController& PageCtrl() { return geometric_ ? geometric_->converter() : *job_; }
  Result SetPageParams(BASE_INFO& base, HostImages images, HostConversions conversions);
  Result SetPrinterSize(const IMAGE_INFO& image);
  Result SetInkSetMode(HostImages images, HostConversions conversions);
  Result SetColorReproduction();
  Result SplitDataParam();
  Result JoinDataParams();

  // instance_band.cpp
  Result OutputPlanes(int32_t area_num, const AREA_INFO* areas, int32_t band_num, const BANDBMP_INFO2* bands);
  Result OutputBand(int32_t area_num, const AREA_INFO* areas, int32_t band_num, const BANDBMP_INFO2* bands);
  Result CheckBandCounts(int32_t area_num, int32_t band_num);

  // Destroyed last to first: the job controller before everything that it borrows.
  qxhr::HSCtrl page_;           // as the host describes it
  qxhr::HSCtrl filtered_page_;  // what the job controller prints of a geometric page
  qxhr::CPRTInfoSet store_;
  qxhr::ApiTrace trace_;
  qxhr::ParamTable table_;
  qxhr::PmiResource pmi_;
  qxhr::CallOrderState order_;
  qxhr::TimingLog timing_;
  JobCtrlFactory make_job_ctrl_;
  qxhr::Workers workers_;
  std::unique_ptr<qxhr::JobController> job_;
  std::unique_ptr<qxhr::GeometricCtrl> geometric_;  // while a geometric page is open
  int32_t spool_type_ = 0;
  int32_t band_limit_ = 0;  // band bitmaps beyond those that choose conversions
  uint32_t origin_ = 0;     // of the last result
  uint32_t detail_ = 0;
};

template <class Work>
QxhrInstance::Result QxhrInstance::Run(qxhr::Operation operation, const char* name, Work&& work) {
  if (qxhr::HostCall::Find(store_)) {
    if (!Allows(operation)) return QXHR_ERR_CALL_ORDER;
    const auto lock = table_.Lock();
    return work();
  }
  if (name) timing_.Mark(name, " \t In");
  trace_.ClearErrorText();
  if (!Allows(operation)) return QXHR_ERR_CALL_ORDER;
  if (Result r = work()) return r;
  order_.Commit(operation);
  if (name) timing_.Mark(name, " \t Out");
  return 0;
}
