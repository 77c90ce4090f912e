// The nozzle-mapping module's instances, one per print head, from page start to job end. A single head writes
// straight into the spooler. Several run side by side: their data are collected and sent head by head, one
// block per band unit, followed by the paper move that the printer makes then.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "common/platform.h"
#include "common/result.h"
#include "core/output/band_buffer.h"
#include "core/output/module_loader.h"
#include "core/output/spooler.h"

namespace qxhr {

class NozzleHeads {
 public:
  static constexpr int32_t kMaxHeads = 16;

  NozzleHeads(Spooler& spooler, Workers& workers) : spooler_(spooler), workers_(workers) {}
  ~NozzleHeads() { Close(); }
  NozzleHeads(const NozzleHeads&) = delete;  // the module keeps pointers to the heads
  NozzleHeads& operator=(const NozzleHeads&) = delete;

  ModuleLoad Load(const std::string& path) { return module_.Load(path); }

  // Does the module take such a page? A refusal costs the pages that are open no line.
  Result AskForPage(NMIF_INIT_PARAM page);
  // Opens a page on `count` heads; pages that are still open go on, and so does the count of their lines. All
  // are told what `common` says; what differs is filled in here. `continuous`: so the module was told.
  Result StartPage(int32_t count, const NMIF_INIT_PARAM& common, bool continuous);

  // Head h gets the first record of entry h. A single head gets all groups: their planes lie one after the
  // other. Lines that were left out are blank.
  Result Feed(const BandBufferList& band, int32_t group_count);

  // These reach every head and answer the first failure.
  Result EndPages();
  Result Close();

  int32_t count() const { return count_; }
  // On paper that goes on, lines of the pages before may go out with this one's. Heads that don't interleave
  // have sent them with its first two band units: one may be filled by rows that were waiting for this page.
  bool HasEarlierLines() const { return goes_on_; }
  bool InFirstUnits() const { return band_unit_ <= 0 || next_line_ - page_top_ < 2 * band_unit_; }
  bool HasOpenPage() const { return std::ranges::any_of(heads_, &Head::page_open); }

 private:
  struct Head {
    NozzleHeads* owner = nullptr;
    void* handle = nullptr;
    bool page_open = false;
    std::vector<uint8_t> collected;  // not sent yet
  };

  Result MoveDown(int32_t line);
  Result Flush();
  Result FeedUnit(std::span<NMIF_DO_PARAM> bands);
  Result SendUnit();
  Result EndPage(Head& head);
  Result CloseHead(Head& head);
  bool SendCollected(Head& head);
  Result Answer(Result module_result);
  static int32_t RasterOut(void* head, const uint8_t* data, int32_t length, uint8_t flag);

  Spooler& spooler_;
  Workers& workers_;
  NozzleMapModuleLoader module_;
  std::array<Head, kMaxHeads> heads_;
  int32_t count_ = 0;
  int32_t band_unit_ = 0;       // lines between two blocks of several heads
  int32_t next_line_ = 0;       // behind the last one that the heads were fed
  int32_t page_top_ = 0;        // the same when the page started
  bool goes_on_ = false;        // the page stands below others
  std::vector<uint8_t> block_;  // of one band unit
  bool collecting_ = false;     // while the heads run side by side
  bool refused_ = false;        // the host did not take what the module sent
};

}  // namespace qxhr
