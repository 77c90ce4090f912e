/*
 * Turns halftoned bands into printer data through the nozzle-mapping module and carries the heads'
 * state from page to page. A page is checked first, then opened with the spooler on hold, so that
 * a refusal can be undone or the paper given up. Its bands go straight to heads_, or through
 * reorder_ when the rows have to be split among several heads. On cut paper the page's end empties
 * both; on paper that goes on, rows and open pages wait for the next page or the job's end.
 * row_format_ and head_resolution_ describe the last page that opened and decide what may follow
 * it.
 */
#include "core/output/nozzle_output.h"

#include <string>

#include "common/file_io.h"
#include "common/guard.h"
#include "common/print_heads.h"
#include "core/output/band_delivery.h"
#include "core/output/failure.h"
#include "core/page/page_description.h"
#include "core/params/param_store.h"
#include "core/params/pmi_resource.h"

namespace qxhr {

Result NozzleMapOutput::Initialize(void* spool_function, void* user) {
  if (Result r = OutputCtrl::Initialize(spool_function, user)) return r;

  const std::string module_path = store_.Reader().Text(kParamNozzleMapModule);
  if (module_path.empty())
    return LogFailure(trace_, Result{QXHR_ERR_FILE_OPEN} | kFromOutput, "NozzlemapModule path = QX_NULL\n");
  // The heads keep a reference to the spooler, so it has to exist by now and outlast them; see
  // Release.
  heads_ = std::make_unique<NozzleHeads>(*spooler_, workers_);
  const ModuleLoad loaded = heads_->Load(module_path);
  if (loaded == ModuleLoad::kNoLibrary)
    return LogFailure(trace_, Result{QXHR_ERR_FILE_OPEN} | kFromOutput,
                      MessageText("Nozzlemap module path wrong [%s]\n", module_path.c_str()));
  if (loaded == ModuleLoad::kExportMissing)
    return LogFailure(trace_, Result{QXHR_ERR_FILE_TYPE} | kFromOutput,
                      MessageText("Nozzlemap module wrong [%s]\n", module_path.c_str()));

  const std::string resource_path = store_.Reader().Text(kParamNozzleMapResource);
  // The resource is optional: without a path there is nothing to check, and that counts as
  // success.
  if (resource_path.empty()) return 0;
  const Result type = CheckTdffResourceType(resource_path, kNozzleMapResource);
  if (type == 0) return 0;
  return LogFailure(trace_, type | kFromOutput,
                    MessageText("Nozzlemap resource file or path wrong [%s]\n", resource_path.c_str()));
}

Result NozzleMapOutput::PreparePage(HSCtrl& page) {
  // Only the value 1 merges; a parameter that is not set counts as 0.
  if (store_.IntOr(kParamMergeOutputGroups, 0) == 1) MergeOutputGroups(page);
  return 0;
}

// --- page start

Result NozzleMapOutput::StartPage(HSCtrl& page, std::span<const int32_t> ink_codes,
                                  std::span<const uint8_t> plane_indices) {
  // Null spans are refused, but plane_indices may be shorter than ink_codes: DescribePage pads it.
  if (!ink_codes.data() || !plane_indices.data()) return QXHR_ERR_PARAM;
  if (!heads_) return QXHR_ERR_INTERNAL;
  // Kept as a pointer for the checks below and for the bands, so the page must live until its
  // output is done.
  page_ = &page;
  // Whatever can refuse the page is asked before the pages so far are touched.
  if (Result r = CheckPaperMode()) return r;

  reordering_ = store_.IntOr(kParamHeadCount, 0) > 1;
  if (reordering_) {
    const std::optional<int32_t> bits = store_.Int(kParamHalftoneBitsPerColor);
    if (!bits) return LogBadParam(trace_, kParamHalftoneBitsPerColor);
    if (*bits != 1 && *bits != 2) return QXHR_ERR_MEMORY;
  }
  // The vertical resolution is read later with a default of 0, which would hide that it is
  // missing.
  if (!store_.Int(kParamPrintResX) || !store_.Int(kParamPrintResY))
    return LogFailure(trace_, QXHR_ERR_INTERNAL, "IDS32_PRT_RES_X or IDS32_PRT_RES_Y Error!\n");
  // With printing off no head is checked or opened; only the base class sees the page.
  if (!PrintOn()) return OutputCtrl::StartPage(page, ink_codes, plane_indices);
  if (Result r = CheckHeads(HeadCount(store_.Reader()))) return r;
  return OpenPage(page, ink_codes, plane_indices);
}

// Order matters: trial, end of the last page, hold, heads, page commands, release. Until the trial
// has passed, the open pages have lost nothing.
Result NozzleMapOutput::OpenPage(HSCtrl& page, std::span<const int32_t> ink_codes,
                                 std::span<const uint8_t> plane_indices) {
  const NMIF_INIT_PARAM description = DescribePage(ink_codes, plane_indices);
  if (Result r = AskHeads(description)) return r;

  const int32_t head_count = HeadCount(store_.Reader());
  const PassReorder::Format format = RowFormat(head_count, ink_codes.size());
  bool goes_on = false;  // the paper, with this page or without it
  const Result result = CatchAll([&]() -> Result {
    if (Result r = FinishLastPage(format)) return r;
    // Read only after FinishLastPage, which ends the open pages when the paper ends. So it is
    // false on new paper and after a failure there.
    goes_on = heads_->HasOpenPage();
    // The page's commands come first, whatever the module sends for its start.
    spooler_->Hold();
    if (Result r = StartHeads(head_count, description)) return r;
    return OutputCtrl::StartPage(page, ink_codes, plane_indices);
  });
  // Without this page, the end of the one so far may be among what was held.
  const auto send_held = [&] {
    return spooler_->Release() && spooler_->WaitDrained() ? QXHR_OK : QXHR_ERR_OUTPUT;
  };
  // A page that failed on new paper is not sent. One that failed behind open pages is, since their
  // last lines may be held with it.
  const bool sent = (result == 0 || goes_on) && CatchAll(send_held) == 0;
  if (sent && result == 0) {
    // Stored only for a page that has opened, as the next one is compared with these.
    row_format_ = format;
    head_resolution_ = store_.IntOr(kParamPrintResY, 0);
    return 0;
  }
  // The base class refused, but the heads' pages are open still: the paper's place is known, and
  // the next page can go on. After a failure in StartHeads none is open.
  if (sent && heads_->HasOpenPage()) return result;

  // Nobody knows where the paper stands: the next page gets new one.
  spooler_->Hold();
  // Ended and closed on hold, so whatever the module sends meanwhile is dropped with the rest.
  heads_->EndPages();
  heads_->Close();
  spooler_->DropHeld();
  reorder_.Reset();
  paper_ends_ = true;
  // A result of 0 here means that the page opened but its held data did not go out.
  return result ? result : Result{QXHR_ERR_OUTPUT};
}

bool NozzleMapOutput::Interleaves() const { return store_.IntOr(kParamNozzleMapEngine, 0) == 1; }

// What would be lost, or printed in another ink or at another place.
Result NozzleMapOutput::CheckHeads(int32_t head_count) const {
  const int32_t groups = page_->group_count;
  const int32_t layers = store_.IntOr(kParamStackedLayerCount, 0);
  // False for the first page, so the rules on going on don't apply to it.
  const bool goes_on = PaperGoesOn() && heads_->HasOpenPage();
  const PassReorder::Format rows = RowFormat(head_count, 0);
  // All conditions are evaluated before the first match is reported, so each must stand on its own
  // with odd values. With 17 heads the first rule answers "17 print heads: 1 to 16 can print".
  const struct {
    bool wrong;
    const char* text;
    int32_t value, other;
  } kRules[] = {
      {head_count < 1 || head_count > NozzleHeads::kMaxHeads, "%d print heads: 1 to %d can print\n",
       head_count, NozzleHeads::kMaxHeads},
      {layers > 1 && store_.IntOr(kParamHeadCount, 0) != 0,
       "Rows are printed in %d layers or shared by %d heads, not both\n", layers, head_count},
      {head_count > 1 && Interleaves(), "An interleaving print mode prints with one head, not %d\n",
       head_count, 0},
      {groups > 1 && (head_count > 1 || Interleaves()), "This print mode prints one output group, not %d\n",
       groups, 0},
      {reordering_ && !rows.Split(), "Rows of %d x %d dpi can't be split among this print mode's heads\n",
       rows.resolution_x, rows.resolution_y},
      {goes_on && head_count != heads_->count(), "On continuous paper %d heads can't go on behind %d\n",
       head_count, heads_->count()},
      {goes_on && Interleaves() && PaperSource(store_.Reader()) != kRollPaper,
       "An interleaving print mode goes on from page to page on a roll (paper source 3), not on %d\n",
       store_.IntOr(kParamPaperSourceKind, 0), 0},
      {goes_on && head_count > 1 && !RowsFitHeads(),
       "On continuous paper these rows can't go on behind the last page's: print them in another job\n", 0,
       0},
  };
  for (const auto& rule : kRules)
    if (rule.wrong)
      return LogFailure(trace_, QXHR_ERR_PARAM_OUTRANGE, MessageText(rule.text, rule.value, rule.other));
  return 0;
}

// Several heads count lines of their own. Finer ones, or such that take fewer rows, would begin at a line
// that lies elsewhere on the paper.
bool NozzleMapOutput::RowsFitHeads() const {
  const int32_t resolution = store_.IntOr(kParamPrintResY, 0);
  const int32_t rows = store_.IntOr(kParamHalftoneResY, 0) / std::max(resolution, 1);
  // Say the last page had 1200 rows on 600 lines per inch, 2 rows a line. A page of 1200 on 300
  // fits with 4; 1200 on 1200 is finer, and 600 on 600 has only 1 row a line, so both fail.
  return resolution <= head_resolution_ && rows >= row_format_.resolution_y / std::max(head_resolution_, 1);
}

// Leaves line_bytes at its default, because that is known only when the first band comes.
PassReorder::Format NozzleMapOutput::RowFormat(int32_t head_count, size_t ink_count) const {
  PassReorder::Format format;
  format.bits_per_pixel = store_.IntOr(kParamHalftoneBitsPerColor, 0);
  format.resolution_x = store_.IntOr(kParamHalftoneResX, 0);
  format.resolution_y = store_.IntOr(kParamHalftoneResY, 0);
  format.width = page_->extent().DotsAcross(format.resolution_x);
  format.ink_count = static_cast<int32_t>(ink_count);
  format.heads = head_count;
  return format;
}

// In continuous printing the next page may begin within a head line, so the last rows wait for those that
// share it. Whatever can't go on so is printed before the page begins.
Result NozzleMapOutput::FinishLastPage(const PassReorder::Format& next) {
  const bool goes_on = PaperGoesOn();
  if (goes_on && next == row_format_) return 0;
  // A change of format on the same paper prints the waiting rows but leaves the heads' pages open;
  // only the paper's end closes those pages.
  const Result result = goes_on ? FeedRest() : EndPaper();
  reorder_.Reset();
  return result;
}

// All but what differs from head to head.
NMIF_INIT_PARAM NozzleMapOutput::DescribePage(std::span<const int32_t> ink_codes,
                                              std::span<const uint8_t> plane_indices) {
  // The description points into these members, not into the caller's spans, so it holds until the
  // next call changes them.
  ink_codes_.assign(ink_codes.begin(), ink_codes.end());
  plane_indices_.assign(plane_indices.begin(), plane_indices.end());
  // Both arrays must have inkNum entries: 6 inks with 4 indices get two zeros more, and surplus
  // indices are cut off.
  plane_indices_.resize(ink_codes_.size());
  // Emptied first, or a module that fails without a text would have an earlier one logged.
  module_text_[0] = '\0';

  NMIF_INIT_PARAM init{};
  init.m_getValueParam = store_.table();
  init.m_getValueFunc = ParamCallback_GetValue;
  init.inkNum = static_cast<int32_t>(ink_codes_.size());
  init.hr_inkCode = ink_codes_.data();
  init.ht_inkCode = plane_indices_.data();
  init.m_repeatModeFlg = repeat_ ? 1 : 0;
  init.ht_image_info_num = page_->image_count;
  init.ht_conv_info_num = page_->conversion_count;
  init.p_base_info = &page_->base;
  init.p_image_info = page_->images.data();
  init.p_conv_info = page_->conversions.data();
  init.errText = module_text_.data();
  init.errTextSize = static_cast<int32_t>(module_text_.size());
  init.log = trace_.logger();
  return init;
}

Result NozzleMapOutput::AskHeads(const NMIF_INIT_PARAM& page) {
  if (!heads_->HasOpenPage()) return 0;  // nothing to lose
  const Result result = heads_->AskForPage(page);
  if (result != 0) LogHeadFailure();
  return result;
}

Result NozzleMapOutput::StartHeads(int32_t head_count, const NMIF_INIT_PARAM& page) {
  // Banner mode is what NozzleHeads takes as `continuous`: it then closes instances without an
  // open page before it starts them again.
  const Result result = heads_->StartPage(head_count, page, store_.IntOr(kParamBannerMode, 0) != 0);
  if (result == 0) return 0;
  LogHeadFailure();
  heads_->EndPages();  // the one that failed has lost its place on the paper
  return result;
}

// The module's text comes first: it is what hosts read.
void NozzleMapOutput::LogHeadFailure() {
  // The module may have filled the buffer to its last byte; this ends the text in any case.
  module_text_.back() = '\0';
  trace_.SetErrorText(module_text_.data());
  trace_.SetErrorText("Nozzlemap Initialize fail\n");
}

// --- bands

Result NozzleMapOutput::OutputBand(const BandBufferList& band, std::span<const int32_t> ink_codes) {
  if (band.line_count <= 0) return 0;
  if (Result r = OutputCtrl::OutputBand(band, ink_codes)) return r;
  // Output that is no byte stream bypasses the heads and the reordering altogether.
  if (!IsByteStream()) return DeliverBandData(band, ink_codes, *page_, store_, trace_, *spooler_);
  if (!PagePrints()) return 0;
  return reordering_ ? AddToReorder(band) : Feed(band);
}

Result NozzleMapOutput::Feed(const BandBufferList& band) {
  // A page that is broken off loses what stands behind a marker: never lines of the pages before.
  const bool sends_earlier_pages = heads_->HasEarlierLines() && (Interleaves() || heads_->InFirstUnits());
  if (!sends_earlier_pages && !spooler_->WriteMarker()) return QXHR_ERR_OUTPUT;
  const Result result = heads_->Feed(band, page_->group_count);
  return result == 0 ? 0 : LogFailure(trace_, result, "Nozzlemap Execute fail\n");
}

Result NozzleMapOutput::AddToReorder(const BandBufferList& band) {
  // Only entry 0 is read: the rows of all heads come together in it and are split here.
  InkRows rows = band.RowsOf(0);
  if (rows.ink_count == 0) return QXHR_ERR_INTERNAL;

  if (!reorder_.IsSetUp()) {
    for (const int32_t id : {kParamHalftoneBitsPerColor, kParamPrintResX, kParamPrintResY,
                             kParamPageWidthDots, kParamHalftoneResX, kParamHalftoneResY})
      if (!store_.Int(id)) return LogBadParam(trace_, id);
    // A copy, so that row_format_ keeps the form in which FinishLastPage compares it with the next
    // page's.
    PassReorder::Format format = row_format_;
    format.line_bytes = rows.line_bytes;
    head_rows_.ResizeGroupBuffers(0, 1, static_cast<size_t>(heads_->count()));
    if (Result r = reorder_.SetUp(format)) return r;
  }

  // Add moves `rows` on past what it took. One band may fill several blocks; a full one has to go
  // out before more is added, and a part block waits for the next band or FeedRest.
  while (rows.line_count > 0) {
    if (Result r = reorder_.Add(rows)) return r;
    if (reorder_.IsFull())
      if (Result r = FeedBlock()) return r;
  }
  return 0;
}

Result NozzleMapOutput::FeedBlock() {
  const InkRows block = reorder_.TakeBlock();
  head_rows_.first_line = block.first_line;
  head_rows_.line_count = block.line_count;
  for (size_t head = 0; head < head_rows_.layers.size(); ++head) {
    HTIF_DO_OUTPUT& record = head_rows_.layers[head].groups[0];
    // The heads' parts lie one after the other: with 4 inks of 1000 bytes a plane, head 2 begins
    // at byte 8000. Nothing is copied, so Feed must be through before more rows are added.
    record.outputData = block.data + static_cast<int64_t>(head) * block.ink_count * block.plane_bytes;
    record.outputLineNum = block.line_count;
    // One line of all inks together: 100 bytes a line and 4 inks make 400. inkOffset is the way
    // from one ink's plane to the next.
    record.outputLineSize = block.line_bytes * block.ink_count;
    record.inkNum = block.ink_count;
    record.inkOffset = static_cast<int32_t>(block.plane_bytes);
    record.vPos = block.first_line;
  }
  return Feed(head_rows_);
}

Result NozzleMapOutput::FeedRest() { return reorder_.HasRows() ? FeedBlock() : 0; }

// --- ends

Result NozzleMapOutput::SendRest(int32_t) {
  // Where the paper goes on, so do the heads' pages, until the job ends.
  const bool ends = paper_mode_ == kCutPaper;
  if (ends)
    if (Result r = FeedRest()) return r;
  // Written before the pages end, so what the heads send for their end stands behind the marker.
  if (!spooler_->WriteMarker()) return QXHR_ERR_OUTPUT;
  const Result result = ends ? heads_->EndPages() : 0;
  // The flag is added to failures only; on 0 it would turn success into an error.
  return result ? result | kFromOutput : 0;
}

Result NozzleMapOutput::EndPaper() {
  if (spooler_->HasLostData()) {  // what is left would print at another place
    reorder_.Reset();
    // Closes without ending the pages, so neither the waiting rows nor a page end is fed to the
    // module.
    return heads_->Close();
  }
  FirstFailure failure;
  failure.Add(FeedRest());
  // Runs even if the rest could not be fed, so no page stays open; the first failure is the one
  // answered.
  if (Result r = heads_->EndPages()) failure.Add(r | kFromOutput);
  return failure.result();
}

Result NozzleMapOutput::EndJob() {
  FirstFailure failure;
  // Null when Initialize didn't get as far as the module. The pages end before the instances
  // close, and both come before the base class ends the job, while the spooler can still take
  // their data.
  if (heads_) {
    failure.Add(EndPaper());
    if (Result r = heads_->Close()) failure.Add(LogFailure(trace_, r, "Nozzlemap Terminate fail\n"));
  }
  reorder_.Reset();
  failure.Add(OutputCtrl::EndJob());
  return failure.result();
}

void NozzleMapOutput::Release() {
  // Destroying the heads terminates instances that may still write to the spooler, so this comes
  // before the base class lets go.
  heads_.reset();
  OutputCtrl::Release();
}

}  // namespace qxhr
