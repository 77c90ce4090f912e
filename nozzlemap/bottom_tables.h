// Which nozzles print which lines at the bottom of a page. The body's scans leave lines there that its later
// scans would complete; the sub-rules say which, and the tail and lead-out scans take them over.
#pragma once

#include "nozzlemap/plan.h"

namespace qxhr {

// Fills plan.tail_rows and plan.lead_out_rows. `sub_scans`: scans of the sub-rules after the body, or the
// exit.
void NmAssignBottom(NmPlan& plan, int64_t sub_scans, int fold_cycle);

}  // namespace qxhr
