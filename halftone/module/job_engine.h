// The engine of the current job, with the inputs and the resources that it was made from. Belongs to one
// module object, which takes the bands through it.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "common/result.h"
#include "halftone/module/ht_engine.h"
#include "halftone/module/job_records.h"
#include "halftone/module/param_writer.h"
#include "halftone/module/resource_manager.h"

namespace qxhr {

class JobEngine {
 public:
  JobEngine(ApiLog& log, EngineMode mode) : log_(log), mode_(mode) {}

  // The engine can go on with this job; a halftoned image needs none.
  bool Fits(const JobRecords& job) const;

  // Makes and starts an engine in place of the last one, and tells the core its inks. Throws QxhrException.
  void Start(const EngineInputs& inputs, const HTIF_INIT_PARAM& init);
  void Release();  // the engine and its resources; the ink order stays

  explicit operator bool() const { return engine_ != nullptr; }
  HtEngine* operator->() const { return engine_.get(); }

  std::vector<uint8_t>& ink_order() { return ink_order_; }  // ink codes of the halftoned rows
  // With a value for every ink of the order. A failure counts only where an ink has none.
  Result GetDoubleGamma(DoubleGammaValues& values) const;
  // The ink planes with their duty and dot gain; `codes` name them in their order.
  std::vector<LayerInk> PlaneInks(const std::vector<int32_t>& codes) const;
  // Of inks in an edited colour table; see InkLayerManager.
  int32_t largest_sum() const { return largest_sum_; }

 private:
  void OpenResources();
  void EditTables(const ParamWriter& core);
  void ReadRawInks();
  void CreateEngine();
  void StartEngine();
  void AdjustTables(const LutAdjustment& lut);
  void ReadInks(const ParamWriter& core);

  ApiLog& log_;
  const EngineMode mode_;
  EngineInputs inputs_;
  std::shared_ptr<const std::vector<LayerInk>> raw_inks_;  // of the tables' channels, before any edit
  std::unique_ptr<CResourceEdit> edit_;                    // while the engine starts
  int32_t largest_sum_ = 0;
  std::unique_ptr<ResourceManager> resources_;
  std::unique_ptr<HtEngine> engine_;
  std::vector<uint8_t> ink_order_;
};

}  // namespace qxhr
