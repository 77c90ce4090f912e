/*
 * Turns a print mode's rules into the scan counts of one page. The NmPlan constructor copies the
 * rules that have at least one step, fits them to the page's bottom, gives each a first step,
 * counts the scans of the stages and cuts off those that would print below the page. Each step
 * reads what earlier ones left in `rules` and `lengths`, so their order is fixed. NmPlannedRule
 * finds the position of a scan directly; NmScan walks from one scan to the next, which the
 * trimming relies on.
 */
#include "nozzlemap/plan.h"

#include <algorithm>
#include <numeric>

#include "nozzlemap/bottom_tables.h"

namespace qxhr {
namespace {

// Rules whose scans are counted: without feeds they would never end.
bool IsCounted(int code) {
  return NmIsOneOf(code, {kNmLeadIn, kNmBody, kNmLeadOut, kNmSubRule, kNmExit, kNmEntry, kNmTail,
                          kNmLeadOutSide1, kNmLeadOutSide2});
}

}  // namespace

NmPlannedRule::NmPlannedRule(const NmRule& rule) : NmRule(rule) {
  for (const int32_t feed : feeds) cycle_feed += feed;
}

// Whole cycles are added at once and only the rest is walked. With feeds 3 and 7 from -4, scan 5
// is two cycles, 20 lines, and one feed of 3: position 19. `scan` must not be negative, as its
// remainder would then add nothing.
int64_t NmPlannedRule::Position(int64_t scan, int64_t from, int first_step) const {
  int64_t position = from + scan / cycle() * cycle_feed;
  for (int64_t i = 0, steps = scan % cycle(); i < steps; ++i) position += feeds[(first_step + i) % cycle()];
  return position;
}

int NmPlannedRule::Cyclic(const std::vector<int16_t>& values, int64_t index) {
  if (values.empty()) return 0;
  const int64_t size = int64_t(values.size());
  // The second remainder brings negative indices into the table, too: with 4 values, -1 reads
  // value 3.
  return values[(index % size + size) % size];
}

void NmScan::MoveBeyond(int64_t line) {
  const int64_t cycles = position > line || rule->cycle_feed < 1 ? 0 : (line - position) / rule->cycle_feed;
  number += cycles * rule->cycle();
  position += cycles * rule->cycle_feed;
  for (int i = 0; position <= line && i <= 2 * rule->cycle(); ++i) Next();
}

NmPlan::NmPlan(const NmResource& resource, int mode_slot, const NmPageReach& page, int64_t shift)
    : mode(resource.Mode(mode_slot)), reach(page) {
  NmCheck(mode != nullptr, 30811);
  NmCheck(mode->pitch >= 1, 30813);
  for (const NmRule& rule : mode->rules) {
    NmPlannedRule planned(rule);
    const bool feeds = planned.cycle() > 0 && planned.cycle_feed > 0;
    NmCheck(feeds || !IsCounted(rule.code), 30813);
    if (planned.cycle() == 0) continue;  // marks nothing
    if (planned.start >= 0) planned.start += shift;
    for (const NmRange& range : planned.nozzles) nozzles = std::max(nozzles, range.end);
    rules.push_back(std::move(planned));
  }
  NmCheck(Find(kNmBody) != nullptr, 30813);
  // MostScans reads `rules` and `nozzles`, so both must be complete here; CountScans checks
  // against its result.
  most_scans_ = MostScans(resource);
  if (resource.has(kNmUnitSkipTable)) skip_repeat = resource.skip_repeat;
  const Bottom bottom = has(kNmModeCorrectedFeeds) ? AlignBottomCorrected() : AlignBottom();
  // `has` wants all the bits it is given: without corrected feeds both flags must be set.
  const bool tail_first =
      has(kNmModeCorrectedFeeds) ? Find(kNmTail) != nullptr : has(kNmModeTailSteps | kNmModeExitFeed);
  Relocate(bottom, tail_first);
  SetPhasesAndLengths(bottom);
  Trim(resource);
  if (has(kNmModeWindows)) {
    ComputeWindows();
    ComputeWindowScans();
  }
}

const NmPlannedRule* NmPlan::Find(int code) const {
  const auto found =
      std::find_if(rules.rbegin(), rules.rend(), [&](const auto& rule) { return rule.code == code; });
  return found == rules.rend() ? nullptr : &*found;
}

// No page takes more scans: each line gets its dots in some 64 passes at most, and a head covers some lines
// more. Damaged positions could ask for any number; the work that each scan makes sets a second limit. A page
// that is only as long as its resource asks justifies no more of it.
int64_t NmPlan::MostScans(const NmResource& resource) const {
  constexpr double kPasses = 64, kWorkOfPage = 1 << 26, kWorkOfLine = 1 << 14, kWorkOfScan = 256;
  const double head = double(mode->pitch) * nozzles - double(reach.smallest_offset),
               lines = double(reach.length);
  double work = kWorkOfScan + nozzles;
  for (const int in_group : resource.group_nozzles) work += double(in_group) * resource.ink_positions;
  for (const NmPlannedRule& rule : rules)
    work += 1 + 2 * head * rule.cycle() / double(std::max<int64_t>(rule.cycle_feed, 1));
  const double sent = reach.length > resource.minimum_length ? lines : 0;
  // With work of 1000 for each scan, a page of 3000 lines that is longer than the minimum gets
  // (67108864 + 16384 * 3000) / 1000, or 116260 scans, unless the passes allow fewer; a page no
  // longer than the minimum gets 67108 at most.
  return int64_t(std::min(kPasses * (lines + head), (kWorkOfPage + kWorkOfLine * sent) / work));
}

NmPlannedRule* NmPlan::FindRule(int code) { return const_cast<NmPlannedRule*>(Find(code)); }

int64_t NmPlan::StartOf(int code) const {
  const NmPlannedRule* rule = Find(code);
  return rule ? rule->start : 0;
}

int64_t NmPlan::StageEnd(int stage) const {
  return std::accumulate(lengths.begin(), lengths.begin() + stage + 1, int64_t{0});
}

// Scans from the rule's start, moved by `shift`, up to its end.
int64_t NmPlan::CountScans(const NmPlannedRule& rule, int64_t shift) const {
  const int64_t lines = rule.end - rule.start - shift;
  NmCheck(lines >= 0, 30815);
  // Counts the scans that lie no lower than the rule's end. With feeds 3 and 7 and 24 lines, two
  // cycles make 4 scans and leave 4 lines, to which the loop adds the scans at offsets 20 and 23:
  // 6 in all. Zero lines still make one scan. `cycle_feed` must not be 0, which the constructor
  // ensures for counted rules.
  int64_t scans = lines / rule.cycle_feed * rule.cycle(), rest = lines % rule.cycle_feed;
  for (int step = rule.phase, i = 0; rest >= 0 && i < rule.cycle() + 1; ++scans, ++i) {
    rest -= rule.feeds[step];
    step = (step + 1) % rule.cycle();
  }
  NmCheck(scans <= most_scans_, 30815);
  return scans;
}

// In the order of the rules: the lengths that a rule needs come from rules before it.
void NmPlan::SetPhasesAndLengths(const Bottom& bottom) {
  const NmPlannedRule& body = *Find(kNmBody);
  const bool exit = Find(kNmExit) != nullptr;
  const int64_t shift = reach.smallest_offset;
  for (NmPlannedRule& rule : rules) {
    const int code = rule.code;
    // Lets the value tables go on where the body leaves off: after 37 body scans, with 8 values in
    // the body's table, the rule begins at value 5. The body's length must be known by then.
    const auto follow_body = [&] {
      rule.phase_a = int(lengths[kNmStageBody] % std::max<size_t>(body.table_a.size(), 1));
      rule.phase_b = int(lengths[kNmStageBody] % std::max<size_t>(body.table_b.size(), 1));
    };
    int step = 0;
    if (code == kNmLeadOut || (code >= kNmLeadOutSide1 && code <= kNmSwitchSide2) ||
        rule.type() == kNmLeadOutOverlap)
      step = bottom.lead_out_step;
    if (NmIsOneOf(code, {kNmTail, kNmTailMasks}) || rule.type() == kNmTailOverlap) step = bottom.tail_step;
    if (exit && code >= kNmSubRule && code <= kNmExitOtherSide) step = bottom.tail_step;
    // A step below 0 counts as 0. CountScans begins at this phase, so it is set before any length
    // is counted.
    rule.phase = std::max(step, 0) % rule.cycle();

    switch (code) {
      case kNmLeadIn:
        lengths[kNmStageLeadIn] = CountScans(rule, 0);
        break;
      case kNmEntry:
        lengths[kNmStageEntry] = CountScans(rule, 0);
        break;
      case kNmTail:
        lengths[kNmStageTail] = CountScans(rule, 0);
        break;
      case kNmBody:
        lengths[kNmStageBody] = CountScans(rule, 0);
        break;
      case kNmLeadOut:
        // The shift is 0 or negative, so the count runs on below the rule's end: an offset of -20
        // adds 20 lines for the nozzle rows higher up.
        lengths[kNmStageLeadOut] = CountScans(rule, shift);
        break;
      case kNmSubRule:
        sub_rule_scans_ = CountScans(rule, shift) - lengths[exit ? kNmStageExit : kNmStageBody];
        if (exit) follow_body();
        break;
      case kNmExit:
        lengths[kNmStageExit] = CountScans(rule, 0);
        follow_body();
        break;
      case kNmExitSide:
      case kNmExitOtherSide:
        follow_body();
        break;
      case kNmFirstSide:
        FindValuePeriod(rule);
        break;
      case kNmSecondSplit: {  // ends with the body
        // CountScans would divide by zero for a rule without feeds, which takes one scan instead.
        // With 40 body scans and 6 of its own, the split starts at the position of scan 34 and
        // ends at that of scan 39.
        const int64_t scans = rule.cycle_feed > 0 ? CountScans(rule, 0) : 1, last = lengths[kNmStageBody];
        rule.start = body.Position(std::max<int64_t>(last - scans, 0));
        rule.end = body.Position(std::max<int64_t>(last - 1, 0));
        break;
      }
      default:
        break;
    }
  }
}

// Holds for a body of fewer scans, too: the lead-in and the lead-out count by it.
void NmPlan::FindValuePeriod(const NmPlannedRule& rule) {
  if (rule.cycle_feed < 1) return;
  // Positions repeat against the nozzles after `pitch` cycles, values after their table's length.
  const int64_t most = int64_t{rule.cycle()} * mode->pitch * std::max<size_t>(rule.table_a.size(), 1);
  NmScan scan(rule);
  // Begins at scan 1, as scan 0 matches itself. With feeds 3 and 7, pitch 5 and two different
  // values, scan 2 is the first to have the old value again, 10 lines on, so the period is 2. If
  // nothing matches, it stays 1.
  for (scan.Next(); scan.number <= std::min(most, most_scans_); scan.Next()) {
    if (rule.ValueA(scan.number) != rule.ValueA(0) || (scan.position - rule.start) % mode->pitch) continue;
    value_period = scan.number;
    return;
  }
}

// Drops the scans at the page's end that would print below it.
void NmPlan::Trim(const NmResource& resource) {
  if (lengths[kNmStageLeadOut] > 0) {
    if (has(kNmModeWindows)) {
      if (const NmPlannedRule* rule = Find(kNmLeadOutSide1)) {
        NmScan scan(*rule);
        int64_t& length = lengths[kNmStageLeadOut];
        for (length = 0; length < most_scans_; ++length, scan.Next()) {
          const int64_t line = reach.reach_offset + scan.position;
          if (line >= reach.length || line + mode->pitch * scan.nozzles().first >= reach.length) break;
        }
      }
    } else if (has(kNmModeFolded)) {
      TrimFolded(resource.fold_cycle);
    } else {
      NmCheck(sub_rule_scans_ >= 1, 30813);
      NmAssignBottom(*this, sub_rule_scans_, resource.fold_cycle);
      TrimLeadOut();
      if (skip_repeat) SetSkipFlags();
    }
  } else if (lengths[kNmStageExit] > 0) {
    const NmPlannedRule *exit = Find(kNmExit), *side = Find(kNmExitSide);
    NmCheck(exit != nullptr, 30813);
    TrimStage(kNmStageExit, *exit, side ? *side : *exit);
  } else if (lengths[kNmStageBody] > 0) {
    const NmPlannedRule *body = Find(kNmBody), *side = Find(kNmFirstSide);
    TrimStage(kNmStageBody, *body, side ? *side : *body);
  }
}

// Keeps the scans up to the last one whose first nozzle, by the exit rule or `other`, lies on the page.
// Without an exit `other` alone decides. Nozzle rows further up the page need scans below its end.
void NmPlan::TrimStage(NmStage stage, const NmPlannedRule& rule, const NmPlannedRule& other) {
  if (reach.smallest_offset < 0) lengths[stage] = CountScans(rule, reach.smallest_offset);
  NmScan scan(rule, lengths[stage]);
  const auto prints = [&](const NmPlannedRule& ranges) {
    const int first = ranges.nozzles[scan.step % ranges.cycle()].first;
    return reach.reach_offset + scan.position + int64_t{mode->pitch} * (reach.reach_shift + first) <
           reach.length;
  };
  while (scan.number >= 0 && !prints(other) && !(stage == kNmStageExit && prints(rule))) scan.Back();
  lengths[stage] = scan.number + 1;
}

void NmPlan::TrimFolded(int fold_cycle) {
  NmCheck(fold_cycle >= 1, 30813);
  const NmPlannedRule& body = *Find(kNmBody);
  const NmPlannedRule* side = Find(kNmFirstSide);
  const NmPlannedRule& ranges = side ? *side : body;
  NmScan scan(body, lengths[kNmStageBody]);
  for (; scan.number <= most_scans_; scan.Next()) {
    const int64_t line = reach.reach_offset + scan.position;
    const int first = ranges.nozzles[scan.step % ranges.cycle()].first + reach.reach_shift;
    if (line >= reach.length || line + int64_t{mode->pitch} * first >= reach.length) break;
  }
  // Scans are numbered from the body's first one, so body and tail come off: stopping at scan 47
  // after 40 body and 4 tail scans leaves 3.
  lengths[kNmStageLeadOut] =
      std::max<int64_t>(scan.number - lengths[kNmStageTail] - lengths[kNmStageBody], 0);
}

void NmPlan::TrimLeadOut() {
  const NmPlannedRule& rule = *Find(kNmLeadOut);
  // At least one scan stays. One that prints nothing is kept when a later one still prints: if
  // rows 0, 1 and 4 print, the length is 5.
  int64_t length = 1;
  for (NmScan scan(rule); scan.number < int64_t(lead_out_rows.size()); scan.Next()) {
    const int64_t line = reach.reach_offset + scan.position;
    if (line > rule.end) break;
    const LeadOutRow& row = lead_out_rows[scan.number];
    if (row.first < row.end && line + int64_t{mode->pitch} * (reach.reach_shift + row.first) < reach.length)
      length = scan.number + 1;
  }
  lengths[kNmStageLeadOut] = length;
}

// Lines that the lead-out scans would print more often than the unit repeats them.
void NmPlan::SetSkipFlags() {
  const NmPlannedRule& rule = *Find(kNmLeadOut);
  const int64_t scans = lengths[kNmStageLeadOut];
  skipped.assign(scans, false);
  // Has an entry beyond INT16_MAX, so that the search below meets an unused value even when all up
  // to there occur. With values 1, 2 and 4 `levels` is 2, and scans of value 4 are passed over.
  std::vector<bool> used(INT16_MAX + 2);
  for (int64_t i = 0; i < scans; ++i) used[std::max(lead_out_rows[i].value_a, 0)] = true;
  int levels = 0;
  while (used[levels + 1]) ++levels;
  constexpr int kMostCounters = 1 << 20;
  NmCheck(int64_t{levels} * mode->pitch <= kMostCounters, 30813);
  std::vector<int> counters(size_t(levels) * mode->pitch);
  int64_t lines = 0;
  for (NmScan scan(rule); scan.number < scans; scan.Next()) {
    const int value = lead_out_rows[scan.number].value_a;
    if (value < 1 || value > levels) continue;
    int& counter = counters[size_t(lines % mode->pitch) + size_t(value - 1) * mode->pitch];
    if (++counter > skip_repeat) counter = 0;
    // With `skip_repeat` 3 a counter runs 1, 2, 3, 0 and round again; the scans at 0 and 1 are
    // skipped.
    skipped[scan.number] = counter < skip_repeat - 1;
    lines += std::max(rule.feeds[scan.step], 0);
  }
}

}  // namespace qxhr
