/*
 * Works out what each nozzle does in one scan by applying the plan's rules to a cleared head. Mark
 * finds the stage that the scan falls in, Run calls the table's methods for that stage pass by
 * pass, and FinishStage settles the parity and the scan numbers that the masks count by. The
 * methods share nozzles, head_position and groups, and Put replaces whatever a nozzle held, so the
 * order of passes, rules and table rows decides the result. Window modes skip the table and go
 * through MarkWindows.
 */
#include "nozzlemap/marks.h"

#include <algorithm>

namespace qxhr {
namespace {

// A key for the handler table alone: Mark runs these rows instead of the lead-out's own when the
// plan has a skip table, while FinishStage still gets the real stage.
constexpr auto kLeadOutWithSkips = NmStage(kNmStages);

// C++ remainders keep the dividend's sign, so the cycle is added once: step -3 in a cycle of 5
// gives -3, then 2.
int PositiveStep(int64_t step, int cycle) { return int((step % cycle + cycle) % cycle); }

}  // namespace

struct NmScanMarks::Handler {
  NmStage stage;
  int pass;
  int type;
  void (NmScanMarks::*run)(const NmPlannedRule&, int);
  // A nozzle kind, or for MarkGroupOverlap whether the values come from group 0; methods that need
  // neither get 0.
  int kind;
};

// Which rules speak in which stage, by type; the rules come in the resource's order, once for each pass. A
// stage's rows stand together, its last pass last.
const NmScanMarks::Handler NmScanMarks::kHandlers[] = {
    {kNmStageLeadIn, 1, kNmLeadIn, &NmScanMarks::MarkOwnScan, kNmWholeLine},
    {kNmStageLeadIn, 1, kNmLeadIn, &NmScanMarks::ClearAhead, 0},
    {kNmStageLeadIn, 1, kNmLeadIn, &NmScanMarks::SpreadGroupValues, 0},
    {kNmStageLeadIn, 1, kNmBody, &NmScanMarks::ClearAhead, 0},
    {kNmStageLeadIn, 1, kNmEntry, &NmScanMarks::ClearAhead, 0},
    {kNmStageLeadIn, 1, kNmFirstSide, &NmScanMarks::MarkSide, kNmSide2},
    {kNmStageLeadIn, 1, kNmEntrySide, &NmScanMarks::MarkSideLater, 0},
    {kNmStageLeadIn, 1, kNmFirstSplit, &NmScanMarks::MarkBodySide, kNmSide2},
    {kNmStageLeadIn, 1, kNmLeadInOverlap, &NmScanMarks::MarkGroupOverlap, 0},
    {kNmStageLeadIn, 1, kNmLeadInSide1, &NmScanMarks::MarkStageScan, kNmSide1},
    {kNmStageLeadIn, 1, kNmLeadInSide2, &NmScanMarks::MarkStageScan, kNmSide2},

    {kNmStageEntry, 1, kNmBody, &NmScanMarks::ClearAhead, 0},
    {kNmStageEntry, 1, kNmFirstSide, &NmScanMarks::MarkSide, kNmSide2},
    {kNmStageEntry, 1, kNmEntry, &NmScanMarks::MarkOwnScan, kNmWholeLine},
    {kNmStageEntry, 1, kNmEntry, &NmScanMarks::ClearAhead, 0},
    {kNmStageEntry, 1, kNmEntry, &NmScanMarks::SpreadGroupValues, 0},
    {kNmStageEntry, 1, kNmEntrySide, &NmScanMarks::MarkOwnScan, kNmSide1},
    {kNmStageEntry, 1, kNmFirstSplit, &NmScanMarks::MarkBodySide, kNmSide2},
    {kNmStageEntry, 1, kNmEntryOverlap, &NmScanMarks::MarkGroupOverlap, 0},

    {kNmStageBody, 1, kNmBody, &NmScanMarks::MarkOwnScan, kNmWholeLine},
    {kNmStageBody, 1, kNmLeadOut, &NmScanMarks::MarkSharedLeadOut, 0},
    {kNmStageBody, 1, kNmFirstSide, &NmScanMarks::MarkOwnScan, kNmSide1},
    {kNmStageBody, 1, kNmSecondSide, &NmScanMarks::MarkOwnScan, kNmSide2},
    {kNmStageBody, 1, kNmExit, &NmScanMarks::MarkSharedExit, 0},
    {kNmStageBody, 1, kNmExitSide, &NmScanMarks::MarkExitSide, kNmExitSide2},
    {kNmStageBody, 1, kNmExitOtherSide, &NmScanMarks::MarkExitSide, kNmExitSide1},
    {kNmStageBody, 1, kNmFirstSplit, &NmScanMarks::MarkBodySplit, kNmSide1},
    {kNmStageBody, 1, kNmSecondSplit, &NmScanMarks::MarkBodySplit, kNmSide2},
    {kNmStageBody, 1, kNmBodyOverlap, &NmScanMarks::MarkGroupOverlap, 0},

    {kNmStageExit, 1, kNmExit, &NmScanMarks::MarkOwnScan, kNmWholeLine},
    {kNmStageExit, 1, kNmExit, &NmScanMarks::SpreadGroupValues, 0},
    {kNmStageExit, 1, kNmBodyOverlap, &NmScanMarks::MarkGroupOverlap, 0},
    {kNmStageExit, 2, kNmBody, &NmScanMarks::MarkSharedAny, 0},
    {kNmStageExit, 2, kNmSecondSide, &NmScanMarks::MarkSharedAny, 0},
    {kNmStageExit, 2, kNmLeadOut, &NmScanMarks::MarkSharedLeadOut, 0},
    {kNmStageExit, 2, kNmExit, &NmScanMarks::MarkSharedExit, 0},
    {kNmStageExit, 2, kNmExitSide, &NmScanMarks::MarkExitSide, kNmExitSide2},
    {kNmStageExit, 2, kNmExitOtherSide, &NmScanMarks::MarkExitSide, kNmExitSide1},
    {kNmStageExit, 3, kNmExitSide, &NmScanMarks::MarkExitAlternative, kNmExitSide1},
    {kNmStageExit, 3, kNmExitOtherSide, &NmScanMarks::MarkExitAlternative, kNmExitSide2},

    {kNmStageTail, 1, kNmSecondSide, &NmScanMarks::MarkSide, kNmSide1},
    {kNmStageTail, 1, kNmTail, &NmScanMarks::MarkTailScan, 0},
    {kNmStageTail, 1, kNmTail, &NmScanMarks::MarkTailSide, 0},
    {kNmStageTail, 1, kNmTail, &NmScanMarks::SpreadGroupValues, 0},
    {kNmStageTail, 1, kNmSecondSplit, &NmScanMarks::MarkBodySide, kNmSide1},
    {kNmStageTail, 1, kNmTailOverlap, &NmScanMarks::MarkGroupOverlap, 1},

    {kLeadOutWithSkips, 1, kNmLeadOut, &NmScanMarks::MarkLeadOutScan, 0},
    {kLeadOutWithSkips, 1, kNmLeadOut, &NmScanMarks::SpreadGroupValues, 0},
    {kLeadOutWithSkips, 1, kNmSecondSide, &NmScanMarks::MarkLeadOutSplit, 0},
    {kLeadOutWithSkips, 1, kNmLeadOutOverlap, &NmScanMarks::MarkGroupOverlap, 1},
    {kLeadOutWithSkips, 1, kNmLeadOutSide1, &NmScanMarks::MarkStageScan, kNmSide1},
    {kLeadOutWithSkips, 1, kNmLeadOutSide2, &NmScanMarks::MarkStageScan, kNmSide2},

    {kNmStageLeadOut, 1, kNmLeadOut, &NmScanMarks::MarkLeadOutScan, 0},
    {kNmStageLeadOut, 1, kNmLeadOut, &NmScanMarks::SpreadGroupValues, 0},
    {kNmStageLeadOut, 1, kNmSecondSide, &NmScanMarks::MarkSide, kNmSide1},
    {kNmStageLeadOut, 1, kNmTail, &NmScanMarks::MarkTailSide, 0},
    {kNmStageLeadOut, 1, kNmSecondSplit, &NmScanMarks::MarkBodySide, kNmSide1},
    {kNmStageLeadOut, 1, kNmLeadOutOverlap, &NmScanMarks::MarkGroupOverlap, 1},
    {kNmStageLeadOut, 1, kNmLeadOutSide1, &NmScanMarks::MarkStageScan, kNmSide1},
    {kNmStageLeadOut, 1, kNmLeadOutSide2, &NmScanMarks::MarkStageScan, kNmSide2},
    {kNmStageLeadOut, 2, kNmBody, &NmScanMarks::MarkSharedAny, 0},
    {kNmStageLeadOut, 2, kNmExit, &NmScanMarks::MarkSharedExit, 0},
    {kNmStageLeadOut, 2, kNmExitSide, &NmScanMarks::MarkExitSide, kNmExitSide2},
    {kNmStageLeadOut, 2, kNmExitOtherSide, &NmScanMarks::MarkExitSide, kNmExitSide1},
};

// Lays the groups along the head, each starting before the last one ends by their overlap: groups
// of 100 and 100 with an overlap of 10 start at 0 and 90 and share nozzles 90 to 99.
// group_overlaps needs at least one entry for each pair of neighbours.
NmScanMarks::NmScanMarks(const std::vector<int>& group_nozzles, const std::vector<int>& group_overlaps)
    : groups(group_nozzles.size()), group_offsets(group_nozzles.size()) {
  for (size_t i = 0; i + 1 < group_nozzles.size(); ++i) {
    const int end = group_offsets[i] + group_nozzles[i];
    group_offsets[i + 1] = end - group_overlaps[i];
    const NmRange shared{group_offsets[i + 1], end};
    overlaps.push_back({shared, std::vector<int16_t>(std::max(shared.size(), 0))});
  }
}

bool NmScanMarks::Mark(const NmPlan& plan, int64_t scan, const SelectNozzle& select) {
  plan_ = &plan;
  scan_ = scan;
  nozzles.assign(plan.nozzles, {});
  // An inverted range, which Widen turns into a real one at the first mark: on 400 nozzles {400,
  // 0} widened by {10, 50} gives {10, 50}.
  printing = {plan.nozzles, 0};
  side1_scan = side2_scan = kNotReported;
  // The methods index groups by the rule's group without a check, so the list is grown first.
  for (const NmPlannedRule& rule : plan.rules)
    if (rule.type() >= 0 && size_t(rule.group()) >= groups.size()) groups.resize(rule.group() + 1);
  if (scan < 0 || scan >= plan.scans()) return false;
  if (plan.mode->flags & kNmModeWindows) {
    MarkWindows(scan, select);
    return true;
  }
  int stage = 0;
  // Takes off whole stages until the rest lies inside one: with lengths 3, 2 and 10, scan 4 is
  // scan 1 of the second stage. Empty stages are passed over.
  for (stage_scan_ = scan; stage_scan_ >= plan.lengths[stage]; ++stage) stage_scan_ -= plan.lengths[stage];

  if (stage == kNmStageLeadOut && !plan.skipped.empty()) {
    const NmPlan::LeadOutRow& row = plan.lead_out_rows[stage_scan_];
    skip_ = {std::max(row.first, 0), row.end};
    skip_run_ = 0;
    Run(kLeadOutWithSkips);
    if (plan.skipped[stage_scan_])
      for (int n = skip_.first; n < skip_.end; ++n) nozzles[n].kind = kNmIdle;
  } else {
    Run(NmStage(stage));
  }
  FinishStage(NmStage(stage), stage_scan_);
  // Has to follow FinishStage, which tells by kNotReported whether a side was set.
  for (int64_t* side : {&side1_scan, &side2_scan})
    if (*side == kNotReported) *side = -1;  // a phase like any other
  return true;
}

// Goes by pass, then rule, then table row, so a method of a later pass sees the marks of the
// earlier ones. The last row holds the highest pass; a stage without rows leaves first equal to
// end and runs nothing.
void NmScanMarks::Run(NmStage stage) {
  const auto of_stage = [&](const Handler& handler) { return handler.stage == stage; };
  const Handler* first = std::find_if(std::begin(kHandlers), std::end(kHandlers), of_stage);
  const Handler* end = std::find_if_not(first, std::end(kHandlers), of_stage);
  for (int pass = 1; first != end && pass <= end[-1].pass; ++pass)
    for (const NmPlannedRule& rule : plan_->rules)
      for (const Handler* handler = first; handler != end; ++handler)
        if (handler->pass == pass && handler->type == rule.type()) (this->*handler->run)(rule, handler->kind);
}

// Scans alternate within a value period, and so do the periods: two scans that share a line differ. Those
// that the lead-in's rules count back from the body are negative.
bool NmScanMarks::IsOdd(int64_t scan) const {
  // Rounds down, so the step is never negative. With a period of 3, scan 2 has step 2 in period 0
  // and is even, while scan 5 has step 2 in period 1 and is odd. Scan -3 leaves a remainder of -1,
  // hence the test against 0 and not 1.
  const int64_t period = plan_->value_period, step = (scan % period + period) % period;
  return ((scan - step) / period + step) % 2 != 0;
}

// Runs after the handlers because it reads the side scans they reported. Parity is first counted
// from the body's start; where a lead-in, entry, tail or lead-out scan has a reported side, it
// takes the opposite of that scan's parity instead.
void NmScanMarks::FinishStage(NmStage stage, int64_t scan) {
  odd = IsOdd(scan_ - plan_->StageEnd(kNmStageEntry));  // as in the body
  const auto differ_from = [&](int64_t other) {
    if (other != kNotReported) odd = !IsOdd(other);
  };
  switch (stage) {
    case kNmStageLeadIn:
      differ_from(side2_scan);
      return;
    case kNmStageEntry:
      side1_scan = scan - plan_->lengths[kNmStageEntry];
      differ_from(side2_scan);
      return;
    case kNmStageBody:
      side1_scan = scan;
      // Side 2 counts one period ahead, so two scans a period apart meet in one number: with a
      // period of 4, scan 6 on side 2 and scan 10 on side 1 both count 10.
      side2_scan = scan + plan_->value_period;
      return;
    case kNmStageTail:
    case kNmStageLeadOut:
      differ_from(side2_scan);
      // Called last, so side 1 decides the parity when both sides were reported. The period is
      // added only afterwards, as the parity needs the bare scan number.
      differ_from(side1_scan);
      if (side1_scan != kNotReported) side1_scan += plan_->value_period;
      return;
    default:
      return;
  }
}

void NmScanMarks::Widen(NmRange range) {
  printing.first = std::min(printing.first, range.first);
  printing.end = std::max(printing.end, range.end);
}

// Drops positions outside the head, so callers may pass ranges that stick out at either end.
void NmScanMarks::Put(int nozzle, int kind, int index, int run, const NmPlannedRule& rule, int mask_id) {
  if (nozzle < 0 || size_t(nozzle) >= nozzles.size()) return;
  nozzles[nozzle] = {NmNozzleKind(kind), int16_t(rule.group()), int16_t(mask_id), index, run};
}

void NmScanMarks::MarkOwnScan(const NmPlannedRule& rule, int kind) {
  const int step = rule.Step(stage_scan_);
  // Only a whole-line rule sets the head position and the group's values here, even when its range
  // is empty; side rules leave them alone.
  if (kind == kNmWholeLine) {
    head_position = rule.Position(stage_scan_);
    groups[rule.group()].value_a = rule.ValueA(stage_scan_);
    groups[rule.group()].value_b = rule.ValueB(stage_scan_);
  }
  const NmRange range = rule.nozzles[step];
  if (range.empty()) return;
  Widen(range);
  // The index counts from the uncut range: for a range of -5 to 20, nozzle 0 has index 5 and run
  // 25.
  for (int n = range.first; n < range.end; ++n)
    Put(n, kind, n - range.first, range.size(), rule, rule.mask_ids[step]);
}

void NmScanMarks::MarkExitAlternative(const NmPlannedRule& rule, int kind) {
  const int step = rule.Step(stage_scan_);
  const NmRange range = rule.nozzles[step];
  // Settles just the nozzles that an earlier pass left to the group's values; the rest keep their
  // marks.
  for (int n = std::max(range.first, 0); n < range.end; ++n)
    if (nozzles[n].kind == kNmSideByValues)
      Put(n, kind, n - range.first, range.size(), rule, rule.mask_ids[step]);
}

void NmScanMarks::MarkLeadOutScan(const NmPlannedRule& rule, int) {
  head_position = rule.Position(stage_scan_);
  if (size_t(stage_scan_) >= plan_->lead_out_rows.size()) return;
  const NmPlan::LeadOutRow& row = plan_->lead_out_rows[stage_scan_];
  groups[rule.group()].value_a = row.value_a;
  groups[rule.group()].value_b = row.value_b;
  Widen({row.first, row.end});
  for (int n = std::max(row.first, 0); n < row.end; ++n) nozzles[n].kind = kNmWholeLine;
}

void NmScanMarks::MarkTailScan(const NmPlannedRule& rule, int) {
  head_position = rule.Position(stage_scan_);
  if (size_t(stage_scan_) >= plan_->tail_rows.size()) return;
  const NmPlan::TailRow& row = plan_->tail_rows[stage_scan_];
  groups[rule.group()].value_a = row.value_a;
  groups[rule.group()].value_b = row.value_b;
  Widen({row.first, row.end});
  // The split divides the row: whole lines before it, side 2 from it on. The index counts from
  // split but the run from run_base: with split 80, end 100 and run_base 70, nozzle 85 has index 5
  // and run 30.
  for (int n = std::max(row.first, 0); n < row.split; ++n) nozzles[n].kind = kNmWholeLine;
  for (int n = row.split; n < row.end; ++n)
    Put(n, kNmSide2, n - row.split, row.end - row.run_base, rule, row.mask_id);
  // Goes on with the body's count, side 2 a period ahead: tail scan 2 after 50 body scans with a
  // period of 4 counts 56.
  if (row.split < row.end) side2_scan = stage_scan_ + plan_->value_period + plan_->lengths[kNmStageBody];
}

// The first-side search stops at its first match, so a body rule that stands after it is not
// found. The second-side search runs through and keeps the last match.
NmScanMarks::Partners NmScanMarks::FindPartners(bool first_side) const {
  Partners found;
  for (const NmPlannedRule& rule : plan_->rules) {
    if (rule.code == kNmBody) found.body = &rule;
    if (first_side && rule.code == kNmFirstSide) {
      found.partner = &rule;
      break;
    }
    if (!first_side && rule.type() == kNmSecondSide) found.partner = &rule;
  }
  return found;
}

void NmScanMarks::MarkBodySplit(const NmPlannedRule& rule, int kind) {
  // head_position must already belong to this scan, so the body rule has to come before this one
  // in the plan.
  if (head_position < rule.start || head_position > rule.end) return;
  const auto [body, partner] = FindPartners(kind == kNmSide1);
  if (!body) return;
  NmScan before(*body);
  // Finds the body scan at which this rule starts, so that its steps count from there: phase 1,
  // scan 12, start at scan 10 and a cycle of 4 give step 3.
  before.MoveBeyond(rule.start - 1);
  const int step = PositiveStep(rule.phase + stage_scan_ - before.number, rule.cycle());
  const NmRange own = rule.nozzles[step];
  const NmRange other = partner ? partner->nozzles[partner->Step(stage_scan_)] : own;
  const auto side = [&](int from, int to, int base) {
    for (int n = from; n < to; ++n) Put(n, kind, n - base, own.size(), rule, rule.mask_ids[step]);
  };
  const auto whole = [&](int from, int to) {
    for (int n = from; n < to; ++n) Put(n, kNmWholeLine, 0, 0, rule, -1);
  };
  // The rule's own nozzles get the side, and those that the partner alone covers print whole
  // lines: own {20, 60} with partner {30, 80} gives the side to 20 up to 59 and whole lines to 60
  // up to 79.
  const int both = std::max(own.first, other.first);
  side(own.first, other.first, own.first);
  whole(other.first, own.first);
  side(both, own.end, own.first);
  whole(std::max(own.end, both), other.end);
}

void NmScanMarks::MarkGroupOverlap(const NmPlannedRule& rule, int inherit) {
  const int group = rule.group();
  if (group < 1 || size_t(group) >= group_offsets.size()) return;
  const int step = rule.Step(stage_scan_);
  const NmRange range = rule.nozzles[step];
  NmGroupEntry& entry = groups[group];
  entry = {inherit ? groups[0].value_a : rule.ValueA(stage_scan_),
           inherit ? groups[0].value_b : rule.ValueB(stage_scan_), range};
  Overlap& overlap = overlaps[group - 1];
  const NmRange& shared = overlap.nozzles;
  // Only nozzles already marked get a mask, so the rules that print them must come earlier.
  for (int n = std::max({range.first, shared.first, 0});
       n < std::min({range.end, shared.end, int(nozzles.size())}); ++n)
    if (nozzles[n].kind != kNmIdle) overlap.mask_ids[n - shared.first] = rule.mask_ids[step];
}

void NmScanMarks::SpreadGroupValues(const NmPlannedRule&, int) {
  for (NmGroupEntry& group : groups) {
    group.value_a = groups[0].value_a;
    group.value_b = groups[0].value_b;
  }
}

void NmScanMarks::MarkWindows(int64_t scan, const SelectNozzle& select) {
  const int64_t lead_in = plan_->lengths[kNmStageLeadIn], body_end = lead_in + plan_->lengths[kNmStageBody];
  const int own_type = scan < lead_in ? kNmLeadIn : scan < body_end ? kNmBody : kNmLeadOut;
  const int64_t own_scan = scan < lead_in ? scan : scan < body_end ? scan - lead_in : scan - body_end;
  // Comes before the second loop, as MarkWindowScan measures nozzles from head_position.
  for (const NmPlannedRule& rule : plan_->rules)
    if (rule.type() == own_type) head_position = rule.Position(own_scan);
  // The scan number is negative here during the lead-in. The plan must hold a body rule.
  groups[0].value_a = plan_->Find(kNmBody)->ValueA(scan - lead_in);
  SpreadGroupValues(plan_->rules[0], 0);
  stage_scan_ = scan;
  for (const NmPlannedRule& rule : plan_->rules) {
    switch (rule.type()) {
      case kNmFirstSide:
      case kNmLeadInSide1:
      case kNmLeadOutSide1:
      case kNmSwitchSide1:
        MarkWindowScan(rule, kNmSide1, scan, select);
        break;
      case kNmSecondSide:
      case kNmLeadInSide2:
      case kNmLeadOutSide2:
      case kNmSwitchSide2:
        MarkWindowScan(rule, kNmSide2, scan, select);
        break;
      case kNmBodyOverlap:
        MarkGroupOverlap(rule, 0);
        break;
      default:
        break;
    }
  }
  odd = IsOdd(scan);
  // Counted from the body's start: with a lead-in of 3 and a period of 4, scan 8 gives 5 and 9.
  side1_scan = scan - lead_in;
  side2_scan = plan_->value_period + scan - lead_in;
}

void NmScanMarks::MarkWindowScan(const NmPlannedRule& rule, int kind, int64_t scan,
                                 const SelectNozzle& select) {
  const auto& window = rule.window;
  if (window.low >= window.high || scan < window.first || scan >= window.end) return;
  const int64_t pitch = plan_->mode->pitch, own_scan = scan - window.first;
  const int step = int((window.phase + own_scan) % rule.cycle());
  const NmRange range = rule.nozzles[step];
  const int64_t position = rule.Position(own_scan, window.start, window.phase);
  const int64_t moved = (position - head_position) / pitch;
  for (int x = range.first; x < range.end; ++x) {
    const int64_t line = position + x * pitch, nozzle = x + moved;
    if (line < window.low || line >= window.high || nozzle < 0 || nozzle >= int64_t(nozzles.size())) continue;
    Put(int(nozzle), kind, x - range.first, range.size(), rule, rule.mask_ids[step]);
    // Widened nozzle by nozzle, so lines cut off by the window do not stretch the printing range.
    Widen({int(nozzle), int(nozzle) + 1});
    if (select) select(int(nozzle), nozzles[nozzle]);
  }
}

}  // namespace qxhr
