/*
 * Hands the lines that the sub-rules' scans would print below the body to the tail and lead-out
 * scans, each as a stretch of nozzles with a value A and a value B. A table holds, for each scan
 * and sub-rule, the nozzles nobody has taken over yet; taking lines moves a row's first nozzle on,
 * so the next taker finds only what is left. The order of scans therefore decides who gets a line.
 * The tail is served first, and the lead-out then works on a refilled table from which the tail's
 * share is taken again. With exit scans instead of a tail, a last step widens lead-out rows.
 */
#include "nozzlemap/bottom_tables.h"

#include <algorithm>

namespace qxhr {
namespace {

class BottomTables {
 public:
  BottomTables(NmPlan& plan, int64_t sub_scans, int fold_cycle)
      : plan_(plan),
        mode_(*plan.mode),
        pitch_(plan.mode->pitch),
        fold_cycle_(fold_cycle),
        sub_scans_(sub_scans) {
    // The pointers go into plan.rules, so that list must not change while this object lives. At
    // least one sub-rule is needed, as FillSubRows takes the scan positions from the first.
    for (const NmPlannedRule& rule : plan.rules)
      if (rule.type() == kNmSubRule) sub_rules_.push_back(&rule);
  }

  void Assign();

 private:
  // What a scan of a sub-rule prints; `first` moves on while others take its lines over.
  struct SubRow {
    // Nozzles from `first` up to, but not including, `end`. A row whose two numbers are equal is
    // spent, and the searches pass over it.
    int first, end, value_a, value_b;
  };
  struct Match {
    SubRow* row = nullptr;  // null: nobody prints the line
    int64_t scan = 0;
  };

  bool has(NmModeFlag flag) const { return mode_.flags & flag; }
  bool has_patterns() const { return has(kNmModeSplitValues) || has(kNmModePairedValues); }
  int64_t length(NmStage stage) const { return plan_.lengths[stage]; }
  // Every look at a scan counts: a damaged resource must not plan for ever.
  void Work() {
    constexpr int64_t kMostLooks = 1 << 24;
    // The count is not reset between the steps, so 16777216 looks are the limit for the whole page
    // bottom, not for one loop.
    NmCheck(++looks_ <= kMostLooks, 30815);
  }

  void FillSubRows(int64_t first_scan, int64_t shift);
  size_t FirstInReach(int64_t line) const;
  Match TakeFrom(int64_t position, NmRange nozzles, int until, int value, int& nozzle);
  Match Find(int64_t line, int value);
  Match Take(int64_t line, int64_t until, int value);
  std::vector<int> PatternValues(size_t rows) const;
  std::vector<int> BodyValues(size_t rows, int64_t first_scan) const;
  std::vector<int> TailValues() const;
  std::vector<int> LeadOutValues() const;
  void AssignTail(const NmPlannedRule& tail);
  int TailMaskNozzles(const NmPlannedRule& tail, const NmScan& scan, int64_t body_scan, int64_t last_feed,
                      int before) const;
  void AssignLeadOut(bool after_tail, int64_t first_scan, const std::vector<int>& values);
  void RepeatSubRows();
  void AdjustForExit();
  void ExtendLeadOutRow(int64_t line, int value_a, int value_b);

  NmPlan& plan_;
  const NmMode& mode_;
  const int pitch_, fold_cycle_;
  const int64_t sub_scans_;
  std::vector<const NmPlannedRule*> sub_rules_;
  std::vector<int64_t> positions_;  // of the sub-rules' scans
  std::vector<SubRow> sub_rows_;    // [scan][sub-rule]
  int64_t looks_ = 0;
};

void BottomTables::Assign() {
  plan_.lead_out_rows.resize(length(kNmStageLeadOut));
  const int64_t body = length(kNmStageBody);
  if (const NmPlannedRule* tail = plan_.Find(kNmTail)) {
    plan_.tail_rows.resize(length(kNmStageTail));
    AssignTail(*tail);
    // Must follow AssignTail: LeadOutValues can read the values A that it leaves in the tail rows.
    AssignLeadOut(true, body, LeadOutValues());
  } else if (plan_.Find(kNmExit)) {
    // Here the sub-rules go on from the exit's number of scans, not the body's. The rows must be
    // assigned before AdjustForExit, which only widens rows that already have nozzles.
    AssignLeadOut(false, length(kNmStageExit), LeadOutValues());
    AdjustForExit();
  } else if (plan_.skip_repeat) {
    FillSubRows(body, plan_.reach.smallest_offset);
    RepeatSubRows();
    // The -1 keeps the table as RepeatSubRows left it; filling it again would bring the dropped
    // rows back.
    AssignLeadOut(false, -1, BodyValues(plan_.lead_out_rows.size(), body));
  } else {
    AssignLeadOut(false, body, LeadOutValues());
  }
}

// Rebuilds the table and so forgets what was taken before. The first sub-rule sets the positions
// for the others too; rows lie scan by scan, so with two sub-rules scan 3 has entries 6 and 7. The
// shift must match the one that callers add to their own scan positions, or lines will not meet.
void BottomTables::FillSubRows(int64_t first_scan, int64_t shift) {
  positions_.clear();
  sub_rows_.clear();
  NmScan scan(*sub_rules_[0], first_scan);
  for (int64_t k = 0; k < sub_scans_ && scan.position + shift <= sub_rules_[0]->end; ++k, scan.Next()) {
    positions_.push_back(scan.position + shift);
    for (const NmPlannedRule* rule : sub_rules_) {
      Work();
      const NmRange range = rule->nozzles[rule->Step(first_scan + k)];
      sub_rows_.push_back(
          {range.first, range.end, rule->ValueA(first_scan + k), rule->ValueB(first_scan + k)});
    }
  }
}

// The first scan whose nozzles can reach a line.
size_t BottomTables::FirstInReach(int64_t line) const {
  const int64_t position = line - int64_t{pitch_} * plan_.nozzles;
  return std::lower_bound(positions_.begin(), positions_.end(), position) - positions_.begin();
}

// The first of a head's nozzles whose line a sub-rule prints takes that line and those of the nozzles below
// it, up to the nozzle `until`.
BottomTables::Match BottomTables::TakeFrom(int64_t position, NmRange nozzles, int until, int value,
                                           int& nozzle) {
  const auto line_of = [&](int64_t n) { return position + pitch_ * n; };
  int64_t first = nozzles.end;
  for (size_t scan = FirstInReach(line_of(nozzles.first)); scan < positions_.size(); ++scan) {
    if (positions_[scan] >= line_of(nozzles.end)) break;
    for (size_t j = 0; j < sub_rules_.size(); ++j) {
      Work();
      const SubRow& row = sub_rows_[scan * sub_rules_.size() + j];
      const int64_t lines = positions_[scan] + int64_t{pitch_} * row.first - position;
      if (row.first >= row.end || (value && row.value_a != value) || lines % pitch_) continue;
      if (lines / pitch_ >= nozzles.first) first = std::min(first, lines / pitch_);
    }
  }
  // Without a match `nozzle` keeps its old value, so callers must look at the match's row before
  // they use it.
  if (first >= nozzles.end) return {};
  nozzle = int(first);
  return Take(line_of(first), line_of(until), value);
}

// Finds who prints a line, with the value A asked for (0: any).
BottomTables::Match BottomTables::Find(int64_t line, int value) {
  for (size_t scan = FirstInReach(line); scan < positions_.size() && positions_[scan] <= line; ++scan) {
    for (size_t j = 0; j < sub_rules_.size(); ++j) {
      Work();
      SubRow& row = sub_rows_[scan * sub_rules_.size() + j];
      // Only a row's first remaining line counts, not one further down in it. Rows are thus used
      // up from the top, and none is split in the middle.
      if (row.first < row.end && (!value || row.value_a == value) &&
          positions_[scan] + int64_t{pitch_} * row.first == line)
        return {&row, int64_t(scan)};
    }
  }
  return {};
}

// Takes the lines from one on up to `until` from those who print them, scans further up included.
BottomTables::Match BottomTables::Take(int64_t line, int64_t until, int value) {
  const Match match = Find(line, value);
  for (Match next = match; next.row; next = Find(line, value)) {
    SubRow& row = *next.row;
    const int64_t position = positions_[next.scan], first = (until - position) / pitch_;
    if (first <= row.end) {
      row.first = std::max(row.first, int(first));  // `until` can lie further up
      break;
    }
    row.first = row.end;
    line = position + int64_t{pitch_} * row.end;
    // After a search for any value, the rest of the stretch must have the value A of the row it
    // began with.
    value = row.value_a;
  }
  // The first row found may be spent by now, but its values A and B are untouched, and those are
  // what the callers read.
  return match;
}

// Values A of scans that the body's two groups take in turn.
std::vector<int> BottomTables::PatternValues(size_t rows) const {
  std::vector<int> values(rows);
  const NmPlannedRule &body = *plan_.Find(kNmBody), *other = plan_.Find(kNmBodyOfGroup1);
  if (!other) other = &body;
  // With a fold cycle of 8, quarter and blocks are both 2 and the values come from four body
  // scans, starting 4 after the body's end. Split values put the body's four in rows 0 to 3 and
  // the other group's in rows 4 to 7; paired values alternate every two rows. The lower bounds of
  // 1 keep short cycles from dividing by zero.
  const int quarter = std::max(fold_cycle_ / 4, 1), blocks = std::max(fold_cycle_ / 2 / quarter, 1);
  int64_t scan = length(kNmStageBody) + fold_cycle_ - fold_cycle_ / 2;
  const auto put = [&](int row, int value) {
    if (size_t(row) < rows) values[row] = value;
  };
  if (has(kNmModeSplitValues)) {
    for (int i = 0; i < quarter * blocks; ++i) {
      put(i, body.ValueA(scan + i));
      put(i + quarter * blocks, other->ValueA(scan + i));
    }
  } else {
    for (int block = 0; block < blocks; ++block, scan += quarter) {
      for (int i = 0; i < quarter; ++i) {
        put(2 * block * quarter + i, body.ValueA(scan + i));
        put((2 * block + 1) * quarter + i, other->ValueA(scan + i));
      }
    }
  }
  // Rows beyond one cycle repeat it: with a cycle of 8, row 10 gets the value of row 2.
  for (size_t i = std::max(fold_cycle_, 1); i < rows; ++i) values[i] = values[i % std::max(fold_cycle_, 1)];
  return values;
}

// The body's values A as if it went on.
std::vector<int> BottomTables::BodyValues(size_t rows, int64_t first_scan) const {
  // Without the flag the values stay 0, which lets TakeFrom accept a row with any value A.
  std::vector<int> values(rows);
  if (has(kNmModeBodyValues))
    for (size_t i = 0; i < rows; ++i) values[i] = plan_.Find(kNmBody)->ValueA(first_scan + i);
  return values;
}

std::vector<int> BottomTables::TailValues() const {
  const size_t rows = plan_.tail_rows.size();
  return has_patterns() ? PatternValues(rows) : BodyValues(rows, length(kNmStageBody));
}

std::vector<int> BottomTables::LeadOutValues() const {
  const int64_t tail = length(kNmStageTail);
  const size_t rows = plan_.lead_out_rows.size();
  if (!has_patterns()) return BodyValues(rows, tail + length(kNmStageBody));
  if (tail == 0) return PatternValues(rows);
  std::vector<int> values(rows);
  // Goes on with the tail's cycle: after 10 tail scans and with a cycle of 8, the first lead-out
  // scan takes its value from tail row 2. A tail shorter than a cycle has no full pattern to
  // repeat, so the values stay 0 and any row will do.
  if (tail >= fold_cycle_ && fold_cycle_ > 0)
    for (size_t i = 0; i < rows; ++i) values[i] = plan_.tail_rows[(tail + i) % fold_cycle_].value_a;
  return values;
}

// How many nozzles at a tail scan's end share their lines with an earlier scan, in modes whose tail has masks
// of its own.
int BottomTables::TailMaskNozzles(const NmPlannedRule& tail, const NmScan& scan, int64_t body_scan,
                                  int64_t last_feed, int before) const {
  const NmPlannedRule &body = *plan_.Find(kNmBody), *side = plan_.Find(kNmSecondSide);
  const int step = int(body_scan % body.cycle());
  // The feed that led to this body scan, so the step before it; step 0 wraps round to the last
  // step of the cycle.
  const int64_t feed = body.feeds[(step + body.cycle() - 1) % body.cycle()];
  int64_t nozzles = before;
  if (scan.number == 0)
    nozzles =
        scan.nozzles().end - (side ? side->nozzles[step % side->cycle()].first : body.nozzles[step].end);
  else if (!has(kNmModeTailWalk) && scan.number >= fold_cycle_ - 1)
    return before;
  // When the body would have fed 30 lines and the tail fed 20, with pitch 2, the overlap shrinks
  // by 5 nozzles, say from 12 to 7. A smaller body feed makes it grow. The clamp keeps it between
  // none and all of the scan's nozzles.
  nozzles -= NmDivideUp(feed - last_feed, pitch_);
  return int(std::clamp<int64_t>(nozzles, 0, tail.nozzles[scan.step].size()));
}

void BottomTables::AssignTail(const NmPlannedRule& tail) {
  const int64_t body_scans = length(kNmStageBody);
  const NmPlannedRule& body = *plan_.Find(kNmBody);
  const NmPlannedRule* masks = plan_.Find(kNmTailMasks);
  FillSubRows(body_scans, 0);
  const std::vector<int> values = TailValues();
  // Before the first tail scan, the last feed is the way from the last body scan to the tail's
  // start.
  int64_t last_feed = tail.start - body.Position(std::max<int64_t>(body_scans - 1, 0));
  // Carried from scan to scan: TailMaskNozzles works out the next overlap from the one before,
  // also across a scan that finds no lines.
  int shared = 0;
  for (NmScan scan(tail); scan.number < int64_t(plan_.tail_rows.size()); scan.Next()) {
    NmPlan::TailRow& row = plan_.tail_rows[scan.number];
    row.value_a = values[scan.number];
    const NmRange range = scan.nozzles();
    int nozzle = 0;
    const Match match = TakeFrom(scan.position, range, range.end, row.value_a, nozzle);
    if (match.row) {
      int step = scan.step;
      if (has(kNmModeTailMasks)) {
        // The match counts scans from the end of the body, so the body's scans are added to get
        // the number TailMaskNozzles expects.
        shared = TailMaskNozzles(tail, scan, body_scans + match.scan, last_feed, shared);
      } else if (masks) {
        step = int(scan.number % masks->cycle());
        shared = std::clamp(masks->nozzles[step].size(), 0, range.size());
      }
      const int mask_id = masks && shared > 0 ? masks->mask_ids[step % masks->cycle()] : -1;
      row = {scan.position,      nozzle,    range.end - shared,
             range.end - shared, range.end, match.row->value_a,
             match.row->value_b, mask_id};
    }
    last_feed = tail.feeds[scan.step];
  }
  for (size_t i = 0; i < plan_.tail_rows.size(); ++i) {
    const NmPlan::TailRow& row = plan_.tail_rows[i];
    for (size_t j = i + 1; j < plan_.tail_rows.size(); ++j) {
      Work();
      NmPlan::TailRow& later = plan_.tail_rows[j];
      if (later.value_a != row.value_a || (later.position - row.position) % pitch_) continue;
      const int64_t nozzles = (later.position - row.position) / pitch_;
      if (row.end >= nozzles)
        later.first = std::min<int>(later.first, int(std::max<int64_t>(row.run_base - nozzles, 0)));
      break;
    }
  }
}

// `first_scan` below 0: the sub-rules' rows stand already.
void BottomTables::AssignLeadOut(bool after_tail, int64_t first_scan, const std::vector<int>& values) {
  const int64_t shift = plan_.reach.smallest_offset;
  if (first_scan >= 0) FillSubRows(first_scan, shift);
  int nozzle = 0;
  if (after_tail) {
    for (NmScan scan(*plan_.Find(kNmTail)); scan.number < int64_t(plan_.tail_rows.size()); scan.Next()) {
      const NmPlan::TailRow& row = plan_.tail_rows[scan.number];
      // Called only to take the tail's lines out of the table. It stops at `split`, so lines of
      // the nozzles from there on stay for the lead-out.
      TakeFrom(scan.position + shift, {row.first, row.end}, row.split, row.value_a, nozzle);
    }
  }
  for (NmScan scan(*plan_.Find(kNmLeadOut)); scan.number < int64_t(plan_.lead_out_rows.size()); scan.Next()) {
    NmPlan::LeadOutRow& row = plan_.lead_out_rows[scan.number];
    row.value_a = values[scan.number];
    const NmRange range = scan.nozzles();
    const Match match = TakeFrom(scan.position + shift, range, range.end, row.value_a, nozzle);
    if (match.row) row = {nozzle, range.end, match.row->value_a, match.row->value_b};
  }
}

// With a skip table every line is repeated a number of times, and the scans beyond that have nothing to
// print.
void BottomTables::RepeatSubRows() {
  for (int value = 1; value <= fold_cycle_ / pitch_; ++value) {
    // With pitch 2 and a repeat of 3, the first four rows of each value A stay and the later ones
    // are marked spent.
    int64_t left = int64_t{pitch_} * (plan_.skip_repeat - 1);
    for (SubRow& row : sub_rows_) {
      Work();
      if (row.value_a == value && left-- <= 0) row.first = row.end;
    }
  }
}

// Lines of the last body and exit scans that no exit scan completes go to the lead-out.
void BottomTables::AdjustForExit() {
  const NmPlannedRule &lead_out = *plan_.Find(kNmLeadOut), &body = *plan_.Find(kNmBody),
                      &exit = *plan_.Find(kNmExit);
  const auto or_else = [&](int code, const NmPlannedRule& rule) -> const NmPlannedRule& {
    const NmPlannedRule* found = plan_.Find(code);
    return found ? *found : rule;
  };
  const NmPlannedRule &first_side = or_else(kNmFirstSide, body), &second_side = or_else(kNmSecondSide, body),
                      &exit_side = or_else(kNmExitSide, exit);
  const auto range_at = [](const NmPlannedRule& rule, const NmScan& scan) {
    return rule.nozzles[scan.step % rule.cycle()];
  };
  // Two scans complete each other when they have the same value A but different values B and their
  // nozzles fall on the same lines.
  const auto completes = [&](const NmScan& scan, const NmScan& other) {
    return scan.rule->ValueA(scan.number) == other.rule->ValueA(other.number) &&
           scan.rule->ValueB(scan.number) != other.rule->ValueB(other.number) &&
           (scan.position - other.position) % pitch_ == 0;
  };

  // Steps back from the end of the body to the last scan whose lowest line is still above the
  // lead-out. If no step was needed, the body does not reach the lead-out and nothing is to be
  // done.
  NmScan last(body, length(kNmStageBody));
  while (last.number > 0 &&
         last.position + int64_t{pitch_} * (range_at(second_side, last).end - 1) >= lead_out.start)
    last.Back();
  if (last.number < 2 || last.number == length(kNmStageBody)) return;

  NmScan scan = last;
  for (scan.Next(); scan.position <= body.end; scan.Next()) {
    bool completed = false;
    for (NmScan e(exit); !completed && e.position <= exit.end; e.Next()) {
      Work();
      completed = completes(e, scan);
    }
    if (!completed)
      ExtendLeadOutRow(scan.position + int64_t{pitch_} * range_at(first_side, scan).first,
                       body.ValueA(scan.number), body.ValueB(scan.number));
  }
  if (length(kNmStageExit) >= fold_cycle_) return;
  for (NmScan e(exit); e.position <= exit.end; e.Next()) {
    // Where a body scan completes this exit scan, its lines count as done down to that body scan's
    // end, and the lead-out is needed only from there on. Only the first such body scan is used.
    int64_t line = e.position + int64_t{pitch_} * range_at(exit_side, e).first;
    for (NmScan b = last; b.position <= body.end; b.Next()) {
      Work();
      if (!completes(b, e)) continue;
      line = std::max(line, b.position + int64_t{pitch_} * range_at(second_side, b).end);
      break;
    }
    ExtendLeadOutRow(line, exit.ValueA(e.number), exit.ValueB(e.number));
  }
}

void BottomTables::ExtendLeadOutRow(int64_t line, int value_a, int value_b) {
  for (NmScan scan(*plan_.Find(kNmLeadOut)); scan.number < int64_t(plan_.lead_out_rows.size()); scan.Next()) {
    Work();
    NmPlan::LeadOutRow& row = plan_.lead_out_rows[scan.number];
    if (row.value_a != value_a || row.value_b == value_b || (scan.position - line) % pitch_ ||
        row.first >= row.end)
      continue;
    row.first = std::min<int>(row.first, int(std::max<int64_t>((line - scan.position) / pitch_, 0)));
    return;
  }
}

}  // namespace

void NmAssignBottom(NmPlan& plan, int64_t sub_scans, int fold_cycle) {
  BottomTables(plan, sub_scans, fold_cycle).Assign();
}

}  // namespace qxhr
