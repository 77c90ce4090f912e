// The last stage of the core: takes halftoned rows and hands the host what its spool type asks for. The base
// sends the printer commands of every event in their order, counts dots and estimates ink; a subclass turns
// the rows into data. The job controller owns one output object and calls it on the host's thread.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <span>
#include <vector>

#include "common/result.h"
#include "core/output/band_buffer.h"
#include "core/output/command_resource.h"
#include "core/output/ink_estimate.h"
#include "core/output/spooler.h"
#include "qxhr/qxhr.h"

namespace qxhr {

class ApiTrace;
class CPRTInfoSet;
class HSCtrl;
class Workers;

// Values of kParamBannerMode.
enum PaperMode : int32_t { kCutPaper = 0, kBanner = 1, kColourBase = 2 };

class OutputCtrl {
 public:
  // All belong to the instance and outlive the output. Every page start names its own page description.
  OutputCtrl(int32_t spool_type, CPRTInfoSet& store, ApiTrace& trace, Workers& workers, HSCtrl& page);
  virtual ~OutputCtrl();
  OutputCtrl(const OutputCtrl&) = delete;
  OutputCtrl& operator=(const OutputCtrl&) = delete;

  // --- the events of a job, in their order; each answers 0 or a full result code
  virtual Result Initialize(void* spool_function, void* user);
  virtual Result StartJob();
  virtual Result PreparePage(HSCtrl&) { return 0; }
  // Ink codes and plane indices of the band data's ink planes, 20 at most.
  virtual Result StartPage(HSCtrl& page, std::span<const int32_t> ink_codes,
                           std::span<const uint8_t> plane_indices);
  Result BeginPrint();  // contract, though no page calls it
  // `ink_codes`: the band's planes. Lines left out between two bands are blank. Rows that the output keeps go
  // out with later ones or at the end.
  virtual Result OutputBand(const BandBufferList& band, std::span<const int32_t> ink_codes);
  void InkArea(const AREA_INFO& area);  // with its clip in page coordinates
  // `terminate` 0: an early end, data of the page that the host has not taken yet are dropped. After a
  // failure it may be called again and does what is left to do.
  virtual Result EndPage(int32_t terminate);
  // The next EndPage is the last one, whatever it answers. What the host refuses then, the printer hears with
  // the next page's start or the job's end.
  void GiveUpPage() { gives_up_ = true; }
  Result StartRepeatMode();
  Result DoRepeat();
  Result EndRepeatMode();
  virtual Result EndJob();     // does every step, answers the first failure
  virtual Result Terminate();  // likewise; then the host gets nothing any more

  bool DotCountOn() const;
  // A page that starts now stands below the last one, on the same paper.
  bool PaperGoesOn() const;
  // The page leaves the host's paper as it is when its dots are only counted. Hosts that take whole bands get
  // those too.
  bool TakesPaper() const { return page_prints_ || !IsByteStream(); }

 protected:
  bool IsByteStream() const { return spooler_ && spooler_->IsByteStream(); }
  bool PrintOn() const;                             // a page that starts now sends commands and data
  bool PagePrints() const { return page_prints_; }  // the last one that started does
  bool InkCalcOn() const;                           // the dots are turned into ink amounts
  // The printer makes its dots itself: it is told of no layers, the print-mode file's rules end no page, and
  // the ink module hears of pages alone.
  bool PrinterHalftones() const { return spool_type_ == QXHR_SPOOL_VSL3; }
  virtual void Release();
  // Of a printed page's data, at its end.
  virtual Result SendRest(int32_t /*terminate*/) { return 0; }
  bool GivesUp() const { return gives_up_; }
  // What the printer does with the paper behind a page that starts now.
  int32_t NextPaperMode() const;
  Result CheckPaperMode() const;  // is there such a mode?

  const int32_t spool_type_;
  CPRTInfoSet& store_;
  ApiTrace& trace_;
  Workers& workers_;
  HSCtrl* page_;
  std::unique_ptr<Spooler> spooler_;  // from Initialize to Release
  bool repeat_ = false;               // in repeat mode
  // Of the last page on paper, until the next one has started: the page's end and the job's go by it,
  // whatever the host writes meanwhile.
  int32_t paper_mode_ = kCutPaper;
  bool paper_ends_ = false;  // its end has begun: no further page can go on it

 private:
  InkModule* JobInkModule();  // to be told of the job's events; null: none
  Result SendBlocks(StageMark mark, const CommandBlocks& blocks);
  Result SendAt(StageMark mark, uint32_t command);
  Result SendAlone(StageMark mark, uint32_t command);
  Result OpenJob();
  Result OpenRepeat();
  Result SendPageStart(int32_t mode);
  Result CountPage();
  Result SendPageEnd(int32_t terminate);
  Result FinishPage();
  Result EjectBanner();
  Result SendJobEnd();
  Result SendEnd(StageMark mark, std::initializer_list<uint32_t> commands);
  void StartCallbackThread();

  std::unique_ptr<CommandResource> commands_;
  InkEstimate ink_;
  // What the printer knows of. Pages that are only counted change none of it, and whatever was opened is
  // ended, also when the host has switched to counting.
  bool has_printed_ = false;  // any job
  bool job_open_ = false;
  bool repeat_open_ = false;
  bool repeat_page_ = false;            // printed since the last repeat
  bool first_page_ = false;             // of the job is still to come
  bool first_layer_ = false;            // likewise
  std::vector<uint32_t> end_commands_;  // that ended the page and the job so far

  bool page_prints_ = false;
  bool page_is_open_ = false;  // the printer doesn't know of its end yet
  bool gives_up_ = false;
  bool page_counted_ = false;  // by the page's end, which may be called again
};

// The output of the spool type. Type 5 gets a Vsl3PageOutput, which takes pixels, too.
std::unique_ptr<OutputCtrl> CreateOutput(int32_t spool_type, CPRTInfoSet& store, ApiTrace& trace,
                                         Workers& workers, HSCtrl& page);

// All of the page's output groups into one. Every conversion keeps the inks that some group prints of it.
void MergeOutputGroups(HSCtrl& page);

}  // namespace qxhr
