/*
 * Takes a print job from opening to close, whatever the spool type, while derived outputs add the
 * rows. Initialize makes the spooler and loads the command resource. Then come StartJob, for each
 * page StartPage, OutputBand and EndPage, and at last EndJob and Terminate. Commands are built
 * from the parameter store and go to the host through the spooler under a stage mark. Flags for
 * the open job, page, paper and repeat, with the list of end commands already taken, let a later
 * call finish what the host refused. Dot counting and ink amounts run beside this and can run
 * without printing.
 */
#include "core/output/output_ctrl.h"

#include <algorithm>
#include <string>
#include <utility>

#include "common/file_io.h"
#include "core/output/direct_output.h"
#include "core/output/failure.h"
#include "core/output/nozzle_output.h"
#include "core/output/vsl3_output.h"
#include "core/page/page_description.h"
#include "core/params/param_store.h"

namespace qxhr {
namespace {

bool IsPaperMode(int32_t mode) { return mode >= kCutPaper && mode <= kColourBase; }

constexpr int32_t kPageEnded = 12;  // for the rules of the print-mode file

// Those of a conversion's inks that a group prints of it.
CodeList PrintedInks(const HSCtrl& page, int32_t conversion) {
  const auto groups = std::span(page.groups).first(static_cast<size_t>(page.group_count));
  CodeList printed;
  // An ink stays only if one and the same group uses the conversion and prints the ink. If group 0
  // uses conversion 0 and prints 200, while group 1 uses conversion 1 and prints 201, then 201 is
  // dropped from conversion 0.
  for (const int32_t ink : page.conversion_codes[static_cast<size_t>(conversion)].list())
    if (std::ranges::any_of(groups, [&](const OUTGROUP& group) {
          return Contains({group.p_use_conv_index, static_cast<size_t>(group.use_conv_num)}, conversion) &&
                 Contains({group.p_out_ink_code, static_cast<size_t>(group.out_ink_num)}, ink);
        }))
      printed.Append(ink);
  return printed;
}

}  // namespace

OutputCtrl::OutputCtrl(int32_t spool_type, CPRTInfoSet& store, ApiTrace& trace, Workers& workers,
                       HSCtrl& page)
    : spool_type_(spool_type),
      store_(store),
      trace_(trace),
      workers_(workers),
      page_(&page),
      ink_(store, trace) {}

OutputCtrl::~OutputCtrl() = default;

// --- gates; a missing parameter counts as 0

bool OutputCtrl::PrintOn() const {
  // Mode 0 prints, 1 prints and counts, 2 only counts; another value does neither.
  const int32_t mode = store_.IntOr(kParamDotCountMode, 0);
  return IsByteStream() && (mode == 0 || mode == 1);
}

bool OutputCtrl::DotCountOn() const {
  const int32_t mode = store_.IntOr(kParamDotCountMode, 0);
  // Before Initialize and after Release there is no spooler, so nothing is counted then.
  return spooler_ && spool_type_ != QXHR_SPOOL_INK_AMOUNTS && (mode == 1 || mode == 2);
}

bool OutputCtrl::InkCalcOn() const {
  const int32_t mode = store_.IntOr(kParamJobInkAmountCalcMode, 0);
  return DotCountOn() && (mode == 1 || mode == 2);
}

InkModule* OutputCtrl::JobInkModule() { return InkCalcOn() && !PrinterHalftones() ? ink_.module() : nullptr; }

int32_t OutputCtrl::NextPaperMode() const {
  // Repeated pages are cut paper, whatever the parameter says.
  return repeat_ ? kCutPaper : store_.IntOr(kParamBannerMode, kCutPaper);
}

Result OutputCtrl::CheckPaperMode() const {
  // NextPaperMode reads a missing parameter as cut paper, so its absence has to be caught here.
  // That holds in repeat mode too, where the value itself isn't used.
  if (!store_.Int(kParamBannerMode)) return QXHR_ERR_PARAM;
  return IsPaperMode(NextPaperMode()) ? QXHR_OK : QXHR_ERR_PARAM_OUTRANGE;
}

bool OutputCtrl::PaperGoesOn() const {
  // After lost data nobody knows where the last page ended, so the next one can't be placed below
  // it.
  if (paper_mode_ == kCutPaper || paper_ends_ || !spooler_ || spooler_->HasLostData()) return false;
  // A banner goes on only into another banner; paper of the other continuous modes goes on into
  // any mode but cut paper.
  return paper_mode_ == kBanner ? NextPaperMode() == kBanner : NextPaperMode() != kCutPaper;
}

// --- instance and job

Result OutputCtrl::Initialize(void* spool_function, void* user) {
  TimingLog* const timing = PrinterHalftones() ? nullptr : page_->timing_log;
  spooler_ = std::make_unique<Spooler>(spool_type_, spool_function, user, store_, timing);

  const std::string path = store_.Reader().Text(kParamCommandResource);
  if (path.empty())
    return LogFailure(trace_, Result{QXHR_ERR_FILE_OPEN} | kFromCommandResource,
                      "Command Resource path = QX_NULL\n");
  auto commands = std::make_unique<CommandResource>();
  const CommandResource::Load loaded = commands->LoadFile(path);
  if (loaded == CommandResource::Load::kUnreadable)
    return LogFailure(trace_, Result{QXHR_ERR_FILE_OPEN} | kFromCommandResource,
                      MessageText("Command resource path wrong [%s]\n", path.c_str()));
  if (loaded == CommandResource::Load::kWrongFile)
    return LogFailure(trace_, Result{QXHR_ERR_FILE_TYPE} | kFromCommandResource,
                      MessageText("Command resource file wrong [%s]\n", path.c_str()));
  // Kept only once it has loaded; with no resource, SendAt answers QXHR_ERR_INTERNAL.
  commands_ = std::move(commands);

  if (Result r = SendAt(kStageJob, kCommandOpen)) return r;
  return ink_.Initialize();
}

Result OutputCtrl::StartJob() {
  ink_.ResetAmounts(*page_, InkCalcOn(), kCutPaper, true);
  job_open_ = page_is_open_ = repeat_open_ = repeat_page_ = false;  // also when the last start failed halfway
  if (InkModule* module = JobInkModule())
    if (Result r = module->StartJob()) return r;
  if (PrintOn())
    if (Result r = OpenJob()) return r;
  first_page_ = first_layer_ = true;
  // A mode out of range counts as cut paper here and isn't an error until StartPage checks it.
  paper_mode_ = IsPaperMode(NextPaperMode()) ? NextPaperMode() : kCutPaper;
  paper_ends_ = false;
  if (spooler_) spooler_->ForgetLostData();
  end_commands_.clear();
  return 0;
}

// A job that begins with pages that are only counted opens with the first one that prints.
Result OutputCtrl::OpenJob() {
  if (job_open_) return 0;
  StartCallbackThread();
  // The job counts as open only when the host has taken this command, so after a refusal the next
  // page start sends it again.
  if (Result r = SendAlone(kStageJob, kCommandStartJob)) return r;
  job_open_ = has_printed_ = true;
  return 0;
}

void OutputCtrl::StartCallbackThread() {
  const int32_t wanted = store_.IntOr(kParamSpoolBufferSize, 0);
  int32_t megabytes = wanted;
  if (spooler_->StartCallbackThread(&megabytes) != 0)
    trace_.SetErrorText("Callback thread creatre error\n");  // the job goes on without it
  // The spooler may settle on another size than the one asked for; the store then shows the real
  // one.
  if (megabytes != wanted) store_.SetNumber(kParamSpoolBufferSize, megabytes);
}

Result OutputCtrl::BeginPrint() { return PrintOn() ? SendAt(kStageJob, kCommandBeginPrint) : 0; }

Result OutputCtrl::EndJob() {
  FirstFailure failure;
  const Result estimate = ink_.ReadModuleAmounts();
  // Asks for the open job and not for PrintOn: the mode may have changed to counting only since
  // the job began, and its end is still due.
  if (job_open_) failure.Add(SendJobEnd());
  if (spooler_) failure.Add(spooler_->StopCallbackThread());
  failure.Add(estimate);  // must not hide that the host refused data
  repeat_ = false;
  return failure.result();
}

Result OutputCtrl::SendJobEnd() {
  FirstFailure failure;
  // A failure here is noted but doesn't keep the end commands back. Those stop at the first one
  // that fails.
  failure.AddSent(spooler_->WaitDrained());
  Result commands = FinishPage();
  if (commands == 0) commands = EjectBanner();
  if (commands == 0) commands = SendEnd(kStageJob, {kCommandEndJob});
  failure.Add(commands);
  // After a failure the job stays open, so EndJob can be called again; SendEnd then leaves out
  // what was taken.
  job_open_ = failure.result() != 0;
  return failure.result();
}

Result OutputCtrl::Terminate() {
  FirstFailure failure;
  // A job that printed earlier gets its close command even if printing has been switched off
  // since.
  if (PrintOn() || has_printed_) failure.Add(SendAt(kStageJob, kCommandClose));
  if (spooler_) failure.Add(spooler_->StopCallbackThread());
  if (ink_.module()) failure.Add(ink_.module()->Terminate());
  Release();
  return failure.result();
}

void OutputCtrl::Release() {
  commands_.reset();
  spooler_.reset();
  ink_.CloseModule();
}

// --- pages

Result OutputCtrl::StartPage(HSCtrl& page, std::span<const int32_t> ink_codes,
                             std::span<const uint8_t> plane_indices) {
  // Tests the pointers, not the sizes: an empty span that points somewhere passes.
  if (!ink_codes.data() || !plane_indices.data()) return QXHR_ERR_PARAM;
  if (!spooler_) return QXHR_ERR_INTERNAL;
  spooler_->StartPage();
  page_ = &page;

  if (Result r = CheckPaperMode()) return r;
  const int32_t mode = NextPaperMode();
  ink_.ResetAmounts(page, InkCalcOn(), store_.IntOr(kParamBannerMode, kCutPaper), false);
  if (DotCountOn())
    if (Result r = ink_.StartCounting(page, ink_codes)) return r;
  if (InkCalcOn() && ink_.module())
    if (Result r = ink_.module()->SetPageValues(store_, page.extent())) return r;
  // Read once for the whole page: EndPage goes by page_prints_, so a change of the mode in between
  // can't leave a begun page without its end.
  const bool prints = PrintOn();
  if (prints)
    if (Result r = SendPageStart(mode)) return r;

  // Reached only when the start commands were taken. A first page whose start failed is still the
  // first one and sends its commands anew.
  page_prints_ = prints;
  page_counted_ = gives_up_ = false;
  // A page that takes no paper leaves the paper's state and the open page as they were.
  if (!TakesPaper()) return 0;
  page_is_open_ = prints;
  first_page_ = false;
  first_layer_ = store_.IntOr(kParamFirstLayerDone, 0) == 0;
  paper_mode_ = mode;
  paper_ends_ = false;
  spooler_->ForgetLostData();
  // Otherwise SendEnd would take the last page's end commands for this one's and skip them.
  end_commands_.clear();
  return 0;
}

Result OutputCtrl::SendPageStart(int32_t mode) {
  struct Step {
    bool wanted;
    StageMark mark;
    uint32_t command;
    const char* failure;
    int32_t value;  // in the failure's text
    CommandBlocks blocks = {};
  };
  // The order matters: the job opens first, then what is left of the last page goes out, then
  // paper that can't go on is ejected, and only then may repeat mode open and the new page begin.
  if (Result r = OpenJob()) return r;
  if (Result r = FinishPage()) return r;
  if (!first_page_ && !PaperGoesOn())
    if (Result r = EjectBanner()) return r;  // the last pages' paper was to go on
  if (repeat_)
    if (Result r = OpenRepeat()) return r;
  store_.table()->RestoreDefault(kParamDataSent);  // the paper before may have sent its last data only now
  // The second and third rows exclude each other, so the start command goes out at most once. A
  // later banner page sends neither; it may still send the first-layer command.
  Step steps[] = {
      {first_page_, kStagePageStart, kCommandFirstPage, "", 0},
      {first_page_, kStagePage, kCommandStartPage, "Unknown in page command send [%d]\n", mode},
      {!first_page_ && mode != kBanner, kStagePage, kCommandStartPage,
       "Unknown in cut paper or colorbase mode [%d]\n", mode},
      {first_layer_ && !PrinterHalftones(), kStagePage, kCommandFirstLayer, "1st layer command send error\n",
       0},
  };
  for (Step& step : steps)  // all of them before the printer hears of the first
    if (step.wanted) step.blocks = commands_->Build(step.command, store_.Reader());
  for (const Step& step : steps) {
    if (!step.wanted) continue;
    if (Result r = SendBlocks(step.mark, step.blocks))
      return LogFailure(trace_, r, MessageText(step.failure, step.value));
  }
  if (!spooler_->WaitDrained()) return QXHR_ERR_OUTPUT;  // else the next try would leave them out
  // Set only after the host took the start, so DoRepeat has a page to repeat.
  repeat_page_ = repeat_;
  return 0;
}

// The base only counts dots; handing on the rows is up to the derived outputs.
Result OutputCtrl::OutputBand(const BandBufferList& band, std::span<const int32_t>) {
  return DotCountOn() ? ink_.Count(band) : 0;
}

void OutputCtrl::InkArea(const AREA_INFO& area) {
  if (InkCalcOn() && ink_.module()) ink_.module()->WidenArea(area.clip_rect);
}

Result OutputCtrl::EndPage(int32_t terminate) {
  // If the rest can't be sent, the page stays open and uncounted and EndPage can be called again,
  // unless the page was given up: then its end goes out all the same.
  if (page_prints_)
    if (Result r = SendRest(terminate); r && !gives_up_) return r;
  FirstFailure failure;
  failure.Add(CountPage());  // the sheet leaves the printer all the same
  // A terminate of 0 breaks the page off. This has to come before SendPageEnd, whose commands must
  // still reach the host.
  if (terminate == 0 && spooler_) failure.AddSent(spooler_->DiscardAfterMarker());
  if (!PrinterHalftones()) {
    if (Result r = store_.ApplyDependentParams())
      return LogFailure(trace_, r, "EndPage: Internal parameter setting error\n");
    if (!repeat_) store_.SetNumber(kParamPageEndState, kPageEnded);
  }
  if (page_prints_)
    if (Result r = SendPageEnd(terminate)) return r;
  if (spooler_) failure.AddSent(spooler_->WaitDrained());
  return failure.result();
}

Result OutputCtrl::CountPage() {
  // The flag is set before counting ends, so a repeated EndPage doesn't add the page twice, even
  // if the first attempt failed.
  if (!DotCountOn() || std::exchange(page_counted_, true)) return 0;
  if (Result r = ink_.EndCounting()) return r;
  return InkCalcOn() ? ink_.AddPage(*page_) : 0;
}

// Cut paper gets the end and eject commands, a banner neither of them until EjectBanner, and other
// paper only the eject. If one is refused, page_is_open_ stays set and FinishPage sends the
// remainder before the next page, repeat step or job end.
Result OutputCtrl::SendPageEnd(int32_t terminate) {
  if (terminate == 0 && end_commands_.empty())  // too late behind the others
    if (Result r = SendEnd(kStagePage, {kCommandEarlyEnd})) return r;
  if (paper_mode_ == kCutPaper)
    if (Result r = SendEnd(kStagePage, {kCommandEndPage})) return r;
  if (paper_mode_ != kBanner)
    if (Result r = SendEnd(kStagePage, {kCommandEjectPage})) return r;
  page_is_open_ = false;
  return 0;
}

// What the host refused of the end of a page that was given up.
Result OutputCtrl::FinishPage() { return page_is_open_ ? SendPageEnd(1) : 0; }

// Paper that was to go on ends with the job, or where the next page asks for a sheet of its own.
Result OutputCtrl::EjectBanner() {
  // Paper of the other modes was ejected with its page.
  if (paper_mode_ != kBanner) return 0;
  if (Result r = SendEnd(kStagePage, {kCommandEndPage})) return r;
  // Set between the two commands: once the end is taken, PaperGoesOn must say no even if the eject
  // fails.
  paper_ends_ = true;
  if (Result r = SendEnd(kStagePage, {kCommandEjectPage})) return r;
  paper_mode_ = kCutPaper;
  end_commands_.clear();
  return 0;
}

// Leaves out what the host has taken already: a page or job whose end failed is ended once more.
Result OutputCtrl::SendEnd(StageMark mark, std::initializer_list<uint32_t> commands) {
  // If the host took the end command but refused the eject, the list holds only the first, and the
  // next call sends just the eject.
  for (const uint32_t command : commands) {
    if (std::ranges::find(end_commands_, command) != end_commands_.end()) continue;
    end_commands_.reserve(end_commands_.size() + 1);  // one that can't be noted would be sent again
    if (Result r = SendAlone(mark, command)) return r;
    end_commands_.push_back(command);
  }
  return 0;
}

// --- repeat mode

Result OutputCtrl::StartRepeatMode() {
  if (InkModule* module = JobInkModule()) module->StartRepeatMode();
  // Paper that was to go on still has data to come. The first repeated page ends it, and tells the printer.
  const bool paper_is_open = !first_page_ && paper_mode_ != kCutPaper;
  // With no job open yet, the command also waits: SendPageStart opens the job and then the repeat.
  if (PrintOn() && job_open_ && !paper_is_open)
    if (Result r = OpenRepeat()) return r;
  repeat_ = true;
  return store_.SetNumber(kParamLayerCounter, 0);
}

// repeat_ says that the mode was asked for, repeat_open_ that the host has taken its start. The
// second keeps the command from going out twice.
Result OutputCtrl::OpenRepeat() {
  if (repeat_open_) return 0;
  if (Result r = FinishPage()) return r;
  if (Result r = SendAlone(kStageRepeat, kCommandStartRepeat)) return r;
  repeat_open_ = true;
  return 0;
}

Result OutputCtrl::DoRepeat() {
  if (InkModule* module = JobInkModule()) module->DoRepeat();
  if (Result r = FinishPage()) return r;
  // One repeat command for each page start; a second call without a new page sends nothing.
  if (repeat_page_)
    if (Result r = SendAlone(kStageRepeat, kCommandRepeat)) return r;
  repeat_page_ = false;
  return 0;
}

Result OutputCtrl::EndRepeatMode() {
  if (InkModule* module = JobInkModule()) module->EndRepeatMode();
  if (Result r = FinishPage()) return r;
  if (repeat_open_)
    if (Result r = SendAlone(kStageRepeat, kCommandEndRepeat)) return r;
  // Reached only after the host took the end command, so a failed call keeps the flags and can be
  // made again.
  repeat_ = repeat_open_ = repeat_page_ = false;
  return store_.SetNumber(kParamLayerCounter, 0);
}

// --- sending

Result OutputCtrl::SendBlocks(StageMark mark, const CommandBlocks& blocks) {
  // Success means that the spooler accepted the blocks, not that the host has; SendAlone waits for
  // that.
  if (!spooler_->SetStage(mark)) return QXHR_ERR_OUTPUT;
  for (const auto& block : blocks)
    if (!spooler_->SendRaw(block)) return QXHR_ERR_OUTPUT;
  return 0;
}

Result OutputCtrl::SendAt(StageMark mark, uint32_t command) {
  if (!spooler_ || !commands_) return QXHR_ERR_INTERNAL;
  return SendBlocks(mark, commands_->Build(command, store_.Reader()));
}

// Returns when the host has taken it.
Result OutputCtrl::SendAlone(StageMark mark, uint32_t command) {
  if (Result r = SendAt(mark, command)) return r;
  return spooler_->WaitDrained() ? 0 : QXHR_ERR_OUTPUT;
}

std::unique_ptr<OutputCtrl> CreateOutput(int32_t spool_type, CPRTInfoSet& store, ApiTrace& trace,
                                         Workers& workers, HSCtrl& page) {
  switch (spool_type) {
    case QXHR_SPOOL_VSL3:
      return std::make_unique<Vsl3PageOutput>(spool_type, store, trace, workers, page);
    case QXHR_SPOOL_DIRECT_6:
      return std::make_unique<IaOutputType6>(spool_type, store, trace, workers, page);
    case QXHR_SPOOL_DIRECT_7:
      return std::make_unique<IaOutputType7>(spool_type, store, trace, workers, page);
    default:
      return std::make_unique<NozzleMapOutput>(spool_type, store, trace, workers, page);
  }
}

void MergeOutputGroups(HSCtrl& page) {
  // The flags stand by position in the halftone's output inks.
  for (int32_t group = 1; group < page.group_count; ++group)
    for (size_t ink = 0; ink < page.ht_out_inks.list().size(); ++ink)
      if (page.group_ink_flags[static_cast<size_t>(group)][ink]) page.group_ink_flags[0][ink] = 1;

  std::vector<int32_t> used;  // a conversion that prints nothing would bring its inks back
  for (int32_t conversion = 0; conversion < page.conversion_count; ++conversion) {
    // Needs the groups as they were before the merge, so group 0's list and the group count change
    // only after this loop.
    const CodeList printed = PrintedInks(page, conversion);
    if (printed.count == 0) continue;
    page.conversion_codes[static_cast<size_t>(conversion)] = printed;
    used.push_back(conversion);
  }
  // If conversion 1 of three prints nothing, used is {0, 2} and the merged group has two
  // conversions.
  std::ranges::copy(used, page.group_conversions[0].begin());
  page.groups[0].use_conv_num = static_cast<int32_t>(used.size());
  page.group_codes[0] = page.all_inks;
  page.group_count = page.base.out_group_info_num = 1;
  page.AimPointers();
}

}  // namespace qxhr
