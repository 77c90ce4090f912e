/*
 * Drives one module instance for each conversion and thread, calling it until a share of lines
 * gives no more rows and fetching the lines it kept at the end.
 */
#include "core/pipeline/halftone_stage_normal.h"

namespace qxhr {

Result HalftoneStageNormal::Initialize(Instances& instances, HTIF_INIT_PARAM init) {
  // Amounts are also the mode when halftoning is off and the instance only answers questions.
  init.ht_mode = ink_amounts_ || !halftones_ ? kHtModeConversionInks : kHtModeHalftone;
  return module_->Initialize(&instances.conversion.handle, &init);
}

// The module takes what it can in one call; it is through when a call gives no rows.
Result HalftoneStageNormal::HalftoneLines(size_t conversion, HTIF_DO_PARAM& lines, ShareRows& share) {
  const auto process = ink_amounts_ ? module_->DoConvertColor : module_->DoHalftone;
  void* instance = InstancesOf(conversion, share).conversion.handle;
  // A reference, so the loop sees the count that Collect changes.
  const HTIF_DO_OUTPUT& done = share.layers[0][conversion];
  // Starting at -1 forces a first call. Counts of 0, 64, 96 and 96 take three calls, the last of
  // which adds nothing.
  for (int32_t before = -1; done.outputLineNum != before;) {
    before = done.outputLineNum;
    if (Result r = rows_.Collect(conversion, 0, share,
                                 [&](HTIF_DO_OUTPUT& rows) { return process(instance, &lines, &rows); }))
      return r;
  }
  return 0;
}

Result HalftoneStageNormal::FlushLines(size_t conversion, ShareRows& share) {
  void* instance = InstancesOf(conversion, share).conversion.handle;
  return rows_.Collect(conversion, 0, share,
                       [&](HTIF_DO_OUTPUT& rows) { return module_->RemaindNormal(instance, &rows); });
}

}  // namespace qxhr
