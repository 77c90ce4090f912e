// Ordinary halftoning: one module instance for each conversion and worker thread makes the host's lines into
// dots, or into ink amounts.
#pragma once

#include "core/pipeline/halftone_stage.h"

namespace qxhr {

class HalftoneStageNormal : public HalftoneStage {
 public:
  HalftoneStageNormal(CPRTInfoSet& store, ApiTrace& trace, Workers& workers)
      : HalftoneStage(store, trace, workers, false) {}

 private:
  Result Initialize(Instances& instances, HTIF_INIT_PARAM init) override;
  Result HalftoneLines(size_t conversion, HTIF_DO_PARAM& lines, ShareRows& share) override;
  Result FlushLines(size_t conversion, ShareRows& share) override;
};

}  // namespace qxhr
