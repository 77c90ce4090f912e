#include "core/pipeline/job_ctrl.h"

#include <utility>

#include "common/file_io.h"
#include "common/guard.h"
#include "core/output/failure.h"
#include "core/params/param_store.h"
#include "core/pipeline/halftone_stage_normal.h"
#include "core/pipeline/halftone_stage_stacked.h"
#include "core/pipeline/job_ctrl_vsl3.h"

namespace qxhr {
namespace {

Result From(Origin origin, Result result) { return result ? result | origin : 0; }

}  // namespace

std::unique_ptr<JobController> CreateJobCtrl(int32_t spool_type, CPRTInfoSet& store, ApiTrace& trace,
                                             Workers& workers, HSCtrl& page) {
  std::unique_ptr<OutputCtrl> output = CreateOutput(spool_type, store, trace, workers, page);
  if (spool_type == QXHR_SPOOL_VSL3)
    return std::make_unique<JobCtrlVsl3>(store, trace, workers, std::move(output));
  return std::make_unique<JobCtrl>(store, trace, workers, std::move(output));
}

JobCtrl::JobCtrl(CPRTInfoSet& store, ApiTrace& trace, Workers& workers, std::unique_ptr<OutputCtrl> output)
    : store_(store),
      trace_(trace),
      workers_(workers),
      stage_(std::make_unique<HalftoneStageNormal>(store, trace, workers)),
      output_(std::move(output)) {}

// --- instance and job

Result JobCtrl::Initialize(void* spool_func, void* user) {
  if (Result r = stage_->BindModule()) return r;
  return output_->Initialize(spool_func, user);
}

Result JobCtrl::StartJob() {
  paper_ = {};
  dumps_.StartJob(store_, trace_);
  return output_->StartJob();
}

Result JobCtrl::EndJob() {
  const Result output = output_->EndJob();
  if (Result r = stage_->EndJob()) return r;
  // Without an ink estimate the job is printed all the same.
  const bool only_estimate = OriginOf(output) == kFromInkModule;
  return only_estimate ? 0 : From(kFromOutput, output);
}

Result JobCtrl::StartRepeat() {
  if (Result r = output_->StartRepeatMode()) return r;
  stage_->SetRepeatMode(true);
  return 0;
}

Result JobCtrl::EndRepeat() {
  if (Result r = output_->EndRepeatMode()) return r;
  stage_->SetRepeatMode(false);
  return 0;
}

// --- pages

Result JobCtrl::StartPage(HSCtrl& page) {
  if (Result r = output_->PreparePage(page)) return r;
  page_ = &page;
  next_line_ = 0;
  failed_ = 0;
  end_tried_ = output_ended_ = false;

  if (Result r = CheckHalftoneResolution()) return r;
  if (Result r = ChooseStage()) return r;
  const int32_t layer = store_.IntOr(kParamLayerCounter, 0);
  const Result result = OpenPage();
  if (result) ClosePage();  // the host may start another one
  // Repeated pages print one layer after the other: those that are only counted take none.
  if (result == 0 && !output_->TakesPaper()) store_.SetNumber(kParamLayerCounter, layer);
  return result;
}

Result JobCtrl::CheckHalftoneResolution() {
  const std::pair<int32_t, const char*> kResolutions[] = {
      {kParamHalftoneResX, "ht_prt_resolution_x [0 >= %d]\n"},
      {kParamHalftoneResY, "ht_prt_resolution_y [0 >= %d]\n"}};
  for (const auto& [id, text] : kResolutions)
    if (const int32_t resolution = store_.IntOr(id, 0); resolution <= 0)
      return LogFailure(trace_, QXHR_ERR_PARAM, MessageText(text, resolution));
  return 0;
}

// The layers belong to the print mode, which the host may change between pages. Where a printer halftones by
// itself, dots are only counted, and a single layer's are the page's own, at any resolution.
Result JobCtrl::ChooseStage() {
  const int32_t fewest = page_->spool_type == QXHR_SPOOL_VSL3 ? 2 : 1;
  const bool in_layers =
      page_->spool_type != QXHR_SPOOL_INK_AMOUNTS && store_.IntOr(kParamStackedLayerCount, 0) >= fewest;
  if (in_layers == stage_->in_layers()) return 0;

  std::unique_ptr<HalftoneStage> stage;
  if (in_layers)
    stage = std::make_unique<HalftoneStageStacked>(store_, trace_, workers_);
  else
    stage = std::make_unique<HalftoneStageNormal>(store_, trace_, workers_);
  if (Result r = stage->Replace(*stage_)) return r;
  stage_ = std::move(stage);
  return 0;
}

PaperPlace JobCtrl::PageTop() const {
  // Direct outputs number the lines of every page from 0.
  const bool is_direct = page_->spool_type == QXHR_SPOOL_DIRECT_6 || page_->spool_type == QXHR_SPOOL_DIRECT_7;
  return output_->PaperGoesOn() && !is_direct ? paper_ : PaperPlace{};
}

Result JobCtrl::OpenPage() {
  if (Result r = stage_->StartPage(*page_, PageTop())) return r;
  if (Result r = dumps_.OpenPage(*page_, store_, stage_->layers()))
    return LogFailure(trace_, r, "Fail [Debug] file open()\n");
  return output_->StartPage(*page_, stage_->inks(), stage_->plane_indices());
}

Result JobCtrl::EndPage(int32_t terminate) {
  // The second try ends the page, whatever it meets: else the host could neither start another one nor end
  // the job.
  const bool again = std::exchange(end_tried_, true);
  if (!again && failed_ == 0)
    if (Result r = Flush()) return r;
  if (!output_ended_) {
    if (again) output_->GiveUpPage();
    const Result result = CatchAll([&] { return output_->EndPage(terminate); });
    if (result && !again) return From(kFromOutput, result);
    output_ended_ = true;
    if (output_->TakesPaper()) paper_ = stage_->end();
  }
  const Result result = ClosePage();
  return again ? 0 : result;
}

Result JobCtrl::ClosePage() {
  FirstFailure failure;
  failure.Add(stage_->EndPage());
  if (Result r = dumps_.ClosePage()) failure.Add(LogFailure(trace_, r, "Fail [Debug] file terminate()\n"));
  return failure.result();
}

// --- bands

Result JobCtrl::BandOut(const Band& host_band) {
  if (failed_) return failed_;
  if (end_tried_) return QXHR_ERR_CALL_ORDER;  // the host still has to end the page, no more
  if (Result r = BandRecords::Check(host_band, *page_, trace_)) return r;
  BandRecords band(host_band, *page_);
  if (!band.SkipPixels(*page_)) return 0;
  if (Result r = band.CheckAreas(*page_, trace_)) return r;
  band.PlaceClips();
  band.CutAbove(next_line_);
  if (band.printed().clip_rect.top >= band.printed().clip_rect.bottom) return 0;
  if (stage_->halftones())
    if (Result r = band.CheckPlaces(*page_, trace_)) return r;
  // From here on a failure leaves modules and output further on: the band can't be sent again.
  failed_ = CatchAll([&] { return PrintBand(band); });
  return failed_;
}

Result JobCtrl::PrintBand(BandRecords& band) {
  if (Result r = CloseGap(band)) return r;
  if (Result r = ReduceSamples(band)) return r;
  if (Result r = stage_->Halftone(band)) return r;
  next_line_ = band.printed().clip_rect.bottom;
  output_->InkArea(band.printed());
  return Output();
}

Result JobCtrl::CloseGap(const BandRecords& band) {
  const bool is_behind_gap = band.printed().clip_rect.top != next_line_ && next_line_ > 0;
  return is_behind_gap ? Flush() : 0;
}

Result JobCtrl::ReduceSamples(BandRecords& band) {
  for (size_t i = 0; i < band.bitmap_count; ++i) {
    if (HSCtrl::HostSampleBytes(page_->images[i]) == 1) continue;
    if (Result r = reducers_[i].Reduce(page_->images[i], band.AreaOf(band.bitmaps[i]).band_rect,
                                       band.bitmaps[i], workers_))
      return r;
  }
  return 0;
}

// Lines that the stage keeps until there are more of them.
Result JobCtrl::Flush() {
  if (Result r = stage_->Flush()) return r;
  return Output();
}

Result JobCtrl::Output() {
  if (stage_->rows().line_count == 0) return 0;
  if (Result r = dumps_.WriteRows(stage_->rows(), stage_->first_row())) return r;
  return From(kFromOutput, output_->OutputBand(stage_->rows(), stage_->inks()));
}

}  // namespace qxhr
