// How much ink a job takes: per page the counted dots become amounts, either by droplet sizes here or in the
// ink-consumption module, and add up in kParamJobInkAmountData. It sees pages only while dots are counted.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "common/result.h"
#include "core/output/dot_counter.h"
#include "core/output/ink_module.h"
#include "qxhr/qxhr.h"

namespace qxhr {

class ApiTrace;
class CPRTInfoSet;
class HSCtrl;

class InkEstimate {
 public:
  InkEstimate(CPRTInfoSet& store, ApiTrace& trace) : store_(store), trace_(trace), counter_(store) {}

  // Binds the ink-consumption module when the settings name one.
  Result Initialize();

  // Clears the job's amounts, unless they go on over pages. `on`: amounts will be calculated.
  void ResetAmounts(const HSCtrl& page, bool on, int32_t banner_mode, bool at_job_start);

  Result StartCounting(const HSCtrl& page, std::span<const int32_t> ink_codes);
  Result Count(const BandBufferList& band) { return counter_.Count(band); }
  Result EndCounting() { return counter_.EndPage(); }
  Result AddPage(const HSCtrl& page);  // after EndCounting
  Result ReadModuleAmounts();          // at the end of every job: it ends the module's

  InkModule* module() { return module_.get(); }  // null: amounts are calculated here
  void CloseModule() { module_.reset(); }

 private:
  Result AddDroplets(const HSCtrl& page, std::vector<int32_t> amounts);
  Result HandCountsToModule();

  CPRTInfoSet& store_;
  ApiTrace& trace_;
  DotCounter counter_;
  std::unique_ptr<InkModule> module_;
};

}  // namespace qxhr
