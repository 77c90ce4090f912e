#include "halftone/module/job_engine.h"

#include <algorithm>

namespace qxhr {
namespace {

// The core's ink-layer tables were made for the engine that goes.
void EmptyLayerTables(const HTIF_INIT_PARAM& init) {
  if (!init.p_layer_table_flag || *init.p_layer_table_flag == 0) return;
  for (const int32_t id : {kParamInkLimitRecord, kParamInkLimitFactors, kParamInkLayerTable})
    ParamWriter(init).Write<uint8_t>(id, {});
  *init.p_layer_table_flag = 0;
}

}  // namespace

bool JobEngine::Fits(const JobRecords& job) const {
  return job.complete && job.Key() == key_ && (engine_ || job.is_halftoned());
}

void JobEngine::Release() {
  engine_.reset();
  if (resources_) log_.Note("DeleteResource()");
  resources_.reset();
}

void JobEngine::Start(const JobRecords& job, const HTIF_INIT_PARAM& init) {
  Release();
  key_ = job.Key();
  EmptyLayerTables(init);
  OpenResources(job);
  StartEngine(job);
  ReadInks(ParamWriter(init));
}

void JobEngine::OpenResources(const JobRecords& job) {
  log_.Note("InitializeResource()");
  resources_ = std::make_unique<ResourceManager>(job.resource_set, job.resource_file, job.resource_folder);
  log_.Note("CResourceBase was created\n");
  if (!job.calib_table.empty()) log_.DumpBlock("_CB", job.calib_table);
  if (!job.user_colors.empty()) log_.DumpBlock("_USC", job.user_colors);
}

void JobEngine::StartEngine(const JobRecords& job) {
  engine_ = std::make_unique<HtEngine>(log_);
  log_.Note("OZR Dual Initialize Check : 0\n");
  log_.Note("CreateInstance()\n");
  CheckEngine(engine_->Create(job, resources_->Services()), "Halftone Module Initialize Error");
  if (job.lut.wanted) AdjustTables(job.lut);
  CheckEngine(engine_->StartJob(), "Halftone Module StartJob Error");
  resources_->CloseFiles();
}

void JobEngine::AdjustTables(const LutAdjustment& lut) {
  constexpr int32_t kReductionTable = 0x40000021;  // resource id
  constexpr uint32_t kSmallestTable = 5 + 512;
  CheckEngine(engine_->SetValue(OZR_LUT_ADJUST_W_PRINT_OUTPUT, &lut.output_type));
  if (lut.rates) CheckEngine(engine_->SetValue(OZR_LUT_ADJUST_W_PRINT_CALC_W, &*lut.rates));
  if (!lut.ink) return;
  uint32_t size = 0;
  OzrReductionInk ink = *lut.ink;
  ink.reduction_table = resources_->Get(kReductionTable, &size);
  if (!ink.reduction_table || size < kSmallestTable) throw QxhrException(QXHR_ERR_INTERNAL, "");
  CheckEngine(engine_->SetValue(OZR_LUT_ADJUST_W_PRINT_REDUCTION_INK, &ink));
}

void JobEngine::ReadInks(const ParamWriter& core) {
  ink_order_ = engine_->InkOrder();
  core.Write<uint8_t>(kParamInkOrder, ink_order_);
  DoubleGammaValues unused;
  if (const Result r = GetDoubleGamma(unused)) throw QxhrException(r, "");
}

Result JobEngine::GetDoubleGamma(DoubleGammaValues& values) const {
  const int32_t code = engine_->GetDoubleGamma(values);
  bool missing = false;
  for (std::vector<int32_t>* inks : {&values.sml_0, &values.sml_255}) {
    inks->resize(ink_order_.size());
    missing |= std::any_of(inks->begin(), inks->end(), [](int32_t value) { return value < 1; });
  }
  return missing ? EngineResult(code) : 0;
}

}  // namespace qxhr
