// The plan of a page: which rules of the print mode run when, where each of them starts and ends on this
// page, and at the bottom, where the feeds must meet the page's last line, which nozzles print what. Made
// once per page from the resource's mode; the scans are then marked from it alone.
//
// A scan is one pass of the carriage. Positions are raster lines of the page; nozzle n of a scan at position
// p lies on line p + n * pitch. A page has six stages of scans: lead-in, entry, body, exit, tail and
// lead-out.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "nozzlemap/resource.h"

namespace qxhr {

// What a rule is for. Its code is group * 200 + one of these.
enum NmRuleType {
  // Where the head stands and which nozzles print, by stage.
  kNmLeadIn = 0,
  kNmEntry = 9,
  kNmBody = 1,
  kNmExit = 6,
  kNmTail = 10,
  kNmLeadOut = 2,
  // Lines that two scans share: the first side's come first along the head.
  kNmFirstSide = 3,
  kNmSecondSide = 4,
  kNmExitSide = 7,
  kNmExitOtherSide = 8,
  kNmEntrySide = 11,
  kNmTailMasks = 12,
  kNmFirstSplit = 13,
  kNmSecondSplit = 14,
  kNmLeadInSide1 = 20,
  kNmLeadInSide2 = 21,
  kNmLeadOutSide1 = 22,
  kNmLeadOutSide2 = 23,
  kNmSwitchSide1 = 25,
  kNmSwitchSide2 = 26,
  // Nozzles that a group of the head shares with the one before, by stage.
  kNmLeadInOverlap = 15,
  kNmBodyOverlap = 16,
  kNmLeadOutOverlap = 17,
  kNmEntryOverlap = 18,
  kNmTailOverlap = 19,
  // Which scans complete what the lead-out leaves.
  kNmSubRule = 5,
  // The body rule of head group 1.
  kNmBodyOfGroup1 = 201
};

enum NmStage {
  kNmStageLeadIn,
  kNmStageEntry,
  kNmStageBody,
  kNmStageExit,
  kNmStageTail,
  kNmStageLeadOut,
  kNmStages
};

// A rule with its place on the page.
struct NmPlannedRule : NmRule {
  explicit NmPlannedRule(const NmRule& rule);

  int phase = 0;  // step of the rule's first scan
  int phase_a = 0, phase_b = 0;
  int64_t cycle_feed = 0;  // sum of the feeds

  // Window modes: the rule marks the lines from `low` to below `high`, in the scans from `first` to below
  // `end`.
  struct {
    int64_t low = 0, high = 0, first = 0, end = 0, start = 0;
    int phase = 0;
  } window;

  int Step(int64_t scan) const { return int((phase + scan) % cycle()); }
  int ValueA(int64_t scan) const { return Cyclic(table_a, phase_a + scan); }
  int ValueB(int64_t scan) const { return Cyclic(table_b, phase_b + scan); }
  int64_t Position(int64_t scan) const { return Position(scan, start, phase); }
  int64_t Position(int64_t scan, int64_t from, int first_step) const;

 private:
  static int Cyclic(const std::vector<int16_t>& values, int64_t index);
};

// The scans of a rule one after another.
struct NmScan {
  explicit NmScan(const NmPlannedRule& r, int64_t first = 0)
      : rule(&r), number(first), position(r.Position(first)), step(r.Step(first)) {}
  void Next() {
    position += rule->feeds[step];
    step = step + 1 == rule->cycle() ? 0 : step + 1;
    ++number;
  }
  void Back() {
    step = step == 0 ? rule->cycle() - 1 : step - 1;
    position -= rule->feeds[step];
    --number;
  }
  // Goes on to the first scan whose position exceeds `line`; stays when it does already.
  void MoveBeyond(int64_t line);
  NmRange nozzles() const { return rule->nozzles[step]; }
  int mask_id() const { return rule->mask_ids[step]; }

  const NmPlannedRule* rule;
  int64_t number, position;
  int step;
};

// What the page's inks ask of its plan. Offsets are lines of a nozzle row against the lowest one, 0 or
// negative.
struct NmPageReach {
  int64_t length = 0;           // raster lines
  int64_t smallest_offset = 0;  // of all nozzle rows
  int64_t reach_offset = 0;     // of the row that reaches the least far down the page
  int reach_shift = 0;          // nozzles that its ink is shifted by
};

struct NmPlan {
  struct LeadOutRow {
    int first = 0, end = 0, value_a = 0, value_b = 0;
  };
  struct TailRow {
    int64_t position = 0;
    int first = 0, split = 0, run_base = 0, end = 0;  // nozzles from `split` on belong to the second side
    int value_a = 0, value_b = 0, mask_id = 0;
  };

  NmPlan() = default;
  // `shift`: lines by which the rules that count from the page's top begin lower.
  NmPlan(const NmResource& resource, int mode_slot, const NmPageReach& reach, int64_t shift = 0);

  const NmPlannedRule* Find(int code) const;  // the last one of the code
  int64_t StageEnd(int stage) const;          // scans up to the end of a stage
  int64_t scans() const { return StageEnd(kNmStageLeadOut); }

  const NmMode* mode = nullptr;
  NmPageReach reach;
  std::vector<NmPlannedRule> rules;
  std::array<int64_t, kNmStages> lengths = {};  // scans
  int nozzles = 0;                              // of the longest range
  int64_t value_period = 1;  // scans after which the first side's value A comes back on the same lines
  int window_choice = 0;
  std::vector<TailRow> tail_rows;
  std::vector<LeadOutRow> lead_out_rows;
  std::vector<bool> skipped;  // lead-out scans; empty without a skip table
  int skip_repeat = 0;

 private:
  // How the feeds meet the page's end. The resource says how far above it the rules at the bottom begin and
  // end, but they must go on where the feeds before them leave off: so they are lifted, by numbers of lines.
  // Tables that repeat down the page from the body's first scan on, with a row for each of its feeds, tell by
  // how many, and at which of its steps a rule begins.
  //
  // A page of 65 lines: the body begins at -4 and feeds 3 and 7 lines in turn, the lead-out shall begin 10
  // lines above the end, at 55. That is 59 lines below the body's first scan: 9 lines into the lead-out's
  // table of 10 lines (table_lift), and 6 lines into its second row (row_lift). This row moves nothing any
  // further (lead_out_lift is 6, too), so the lead-out begins at 49, in place of the body's scan there.
  struct Bottom {
    int64_t lead_out_lift = 0;
    int64_t table_lift = 0, row_lift = 0;  // of the other rules: where they begin, and where they end
    int64_t tail_lift = 0;                 // of the exit or tail, which have tables of their own
    int64_t tail_row_lift = 0;             // of the body's end before them
    int tail_step = 0, lead_out_step = 0;
  };

  NmPlannedRule* FindRule(int code);
  bool has(uint32_t flags) const { return (mode->flags & flags) == flags; }
  int64_t StartOf(int code) const;  // 0 without the rule

  // Where the body, the exit or the tail leaves off in the lead-out's table.
  struct Approach {
    size_t first_row = 0;      // the lines count from there
    int64_t lines = 0;         // down to where the lead-out shall begin
    int64_t exit_lines = 0;    // of these, what the exit's scans use up
    int64_t skipped_tail = 0;  // lines of tail scans that are left out
  };

  int64_t MostScans(const NmResource& resource) const;
  Bottom AlignBottom();
  Approach AlignExit(Bottom& bottom) const;
  Approach AlignTail(Bottom& bottom) const;
  Bottom AlignBottomCorrected();
  int64_t PageLines() const;  // from the body's start to the page's end, as the resource counts them
  int64_t LastFeed() const;
  int BodyStepAfter(int64_t lines) const;
  void Relocate(const Bottom& bottom, bool tail_first);
  void SetPhasesAndLengths(const Bottom& bottom);
  int64_t CountScans(const NmPlannedRule& rule, int64_t shift) const;
  void FindValuePeriod(const NmPlannedRule& rule);
  void Trim(const NmResource& resource);
  void TrimLeadOut();
  void TrimFolded(int fold_cycle);
  void TrimStage(NmStage stage, const NmPlannedRule& rule, const NmPlannedRule& other);
  void SetSkipFlags();
  void ComputeWindows();
  void ComputeWindowScans();

  int64_t most_scans_ = 0;  // of a stage; more come from damaged positions
  int64_t sub_rule_scans_ = 0;
};

}  // namespace qxhr
