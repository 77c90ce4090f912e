// What a host may ask about a page's start and end before it prints, of either job. Contract, though this
// module's pages need the minimum length alone.
#pragma once

#include "nozzlemap/engine.h"
#include "nozzlemap/logic.h"

namespace qxhr {

class NmPageQueries {
 public:
  NmPageQueries(const NmResource& resource, NmLogicEngine& logic) : resource_(resource), logic_(logic) {}

  int32_t unit_raster = 0;  // positions are multiples of it; 0: even numbers

  // Fails for modes that start pages anywhere; both questions about a start begin with it.
  const NmMode& StartMode() const;
  void StartJob(NmStartPosition& answer, int32_t start_raster) const;
  void StartPage(NmStartPosition& answer);
  // `top`: what the page's margin adds; `limit_top`: the same for the limit value, when the host set the
  // margin.
  void SwitchingPosition(NmSwitchingPosition& answer, int32_t top, int32_t limit_top);
  void UseHead(NmUseHead& answer) const;
  int32_t MinimumLength() const;

 private:
  const NmMode& FirstMode() const;
  int32_t ToUnit(int64_t position) const;

  const NmResource& resource_;
  NmLogicEngine& logic_;
  int32_t positions_[2] = {};  // the host reads them through the answer
};

}  // namespace qxhr
