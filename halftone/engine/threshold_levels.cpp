/*
 * Takes each ink's threshold from the job, maps it through that ink's level tables and stores it
 * by colour plane. A threshold of 0 stays 0 without mapping, and a set without a colour table is
 * left alone.
 */
#include "halftone/engine/colour_setup.h"
#include "halftone/engine/error.h"
#include "halftone/engine/process.h"

namespace qxhr {

void OZR_SetThresholdLevels(const EngineJob& job, OzrResourceSet& set) {
  if (!set.colors) return;
  const InkSetDefinition& ink_set = job.ink_set;
  for (size_t k = 0; k < ink_set.halftone_order.size(); ++k) {
    const int32_t code = ink_set.halftone_order[k];
    const int32_t ink = ink_set.InkIndex(code), plane = ink_set.PlaneIndex(code);
    if (ink < 0 || plane < 0) Refuse(kHalftoneProcessFailed);
    const int32_t threshold = job.params.threshold[k];  // 0: the ink has none
    set.lut.threshold_levels[plane] =
        threshold == 0 ? 0 : MapLevelThroughTables(set.levels.inks[ink], threshold);
  }
}

}  // namespace qxhr
