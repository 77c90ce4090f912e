#include "nozzlemap/plan.h"

#include <algorithm>
#include <numeric>

#include "nozzlemap/bottom_tables.h"

namespace qxhr {
namespace {

// A value's row in a table of heights that repeats down the page.
template <class Row>
struct Place {
  const Row* row;
  size_t index;
  int64_t before;  // heights of the rows above it
};

template <class Row>
int64_t TotalHeight(const std::vector<Row>& rows) {
  int64_t total = 0;
  for (const Row& row : rows) total += row.height;
  return total;
}

template <class Row>
Place<Row> FindPlace(const std::vector<Row>& rows, int64_t value) {
  int64_t before = 0;
  for (size_t i = 0; i < rows.size(); ++i) {
    if (before + rows[i].height > value) return {&rows[i], i, before};
    before += rows[i].height;
  }
  throw NmError(30816);
}

int64_t NotNegative(int64_t value) {
  NmCheck(value >= 0, 30815);
  return value;
}

bool IsOneOf(int code, std::initializer_list<int> codes) {
  return std::find(codes.begin(), codes.end(), code) != codes.end();
}

bool IsLeadOutSide(int code) { return code >= 22 && code <= 26; }

// Rules whose scans are counted: without feeds they would never end.
bool IsCounted(int code) {
  return IsOneOf(code, {kNmLeadIn, kNmBody, kNmLeadOut, kNmSubRule, kNmExit, kNmEntry, kNmTail, 22, 23});
}

}  // namespace

NmPlannedRule::NmPlannedRule(const NmRule& rule) : NmRule(rule) {
  for (const int32_t feed : feeds) cycle_feed += feed;
}

int64_t NmPlannedRule::Position(int64_t scan, int64_t from, int first_step) const {
  int64_t position = from + scan / cycle() * cycle_feed;
  for (int64_t i = 0, steps = scan % cycle(); i < steps; ++i) position += feeds[(first_step + i) % cycle()];
  return position;
}

int NmPlannedRule::Cyclic(const std::vector<int16_t>& values, int64_t index) {
  if (values.empty()) return 0;
  const int64_t size = int64_t(values.size());
  return values[(index % size + size) % size];
}

void NmScan::MoveBeyond(int64_t line) {
  const int64_t cycles = position > line ? 0 : (line - position) / std::max<int64_t>(rule->cycle_feed, 1);
  number += cycles * rule->cycle();
  position += cycles * rule->cycle_feed;
  for (int i = 0; position <= line && i <= 2 * rule->cycle(); ++i) Next();
}

NmPlan::NmPlan(const NmResource& resource, int mode_slot, const NmPageReach& page)
    : mode(resource.Mode(mode_slot)), reach(page) {
  NmCheck(mode != nullptr, 30811);
  NmCheck(mode->pitch >= 1, 30813);
  for (const NmRule& rule : mode->rules) {
    NmPlannedRule planned(rule);
    const bool feeds = planned.cycle() > 0 && planned.cycle_feed > 0;
    NmCheck(feeds || !IsCounted(rule.code), 30813);
    if (planned.cycle() == 0) continue;  // marks nothing
    for (const NmRange& range : planned.nozzles) nozzles = std::max(nozzles, range.end);
    rules.push_back(std::move(planned));
  }
  NmCheck(Find(kNmBody) != nullptr, 30813);
  // No page takes more scans; damaged positions could ask for any number.
  constexpr int64_t kMostPasses = 64, kMostNozzlePasses = 1 << 28;
  const int64_t head = int64_t{mode->pitch} * nozzles - page.smallest_offset;
  most_scans_ = std::min(kMostPasses * (page.length + head), kMostNozzlePasses / std::max(nozzles, 1));

  if (resource.has(kNmUnitSkipTable)) skip_repeat = resource.skip_repeat;
  const Bottom bottom = has(kNmModeCorrectedFeeds) ? AlignBottomCorrected() : AlignBottom();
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

NmPlannedRule* NmPlan::FindRule(int code) { return const_cast<NmPlannedRule*>(Find(code)); }

int64_t NmPlan::StartOf(int code) const {
  const NmPlannedRule* rule = Find(code);
  return rule ? rule->start : 0;
}

int64_t NmPlan::StageEnd(int stage) const {
  return std::accumulate(lengths.begin(), lengths.begin() + stage + 1, int64_t{0});
}

// The bottom tables repeat down the page; the page length names a row of them, and the row says where the
// rules at the bottom begin so that they go on where the body ends.
NmPlan::Bottom NmPlan::AlignBottom() {
  const auto& table = mode->bottom;
  const int64_t total = TotalHeight(table);
  NmCheck(total >= 1, 30816);
  const NmPlannedRule *exit = Find(kNmExit), *tail = Find(kNmTail);
  const int64_t lead_out = StartOf(kNmLeadOut), page = mode->top_offset + reach.length - StartOf(kNmBody);
  const int64_t last_feed = has(kNmModeNoLastFeed) ? 0 : Find(kNmBody)->feeds.back();

  Bottom bottom;
  size_t row = 0;
  int64_t lines = 0, exit_lines = 0;
  if (tail) {
    AlignTail(bottom, last_feed, row, lines);
  } else if (exit) {
    const int64_t height = TotalHeight(mode->exit);
    bottom.tail_rest = NotNegative(page + exit->start + last_feed) % std::max<int64_t>(height, 1);
    int64_t lengths_before = 0;
    size_t place = 0;
    if (height > 0) {
      const auto found = FindPlace(mode->exit, bottom.tail_rest);
      place = found.index;
      bottom.tail_consumed = found.before;
      bottom.tail_offset = found.row->length;
      bottom.tail_step = found.row->phases;
      for (size_t i = 0; i < place; ++i) lengths_before += mode->exit[i].length;
    }
    lines = (lead_out + bottom.tail_rest - exit->start - bottom.tail_consumed) % total;
    int64_t cycle = 0;
    for (const auto& exit_row : mode->exit) cycle += exit_row.length;
    if (cycle > 0 && lines > 0) exit_lines = lines / cycle * cycle;
    for (size_t i = 0; i < mode->exit.size(); ++i) {
      const int64_t length = mode->exit[(place + i) % mode->exit.size()].length;
      if (exit_lines + length > lines) break;
      exit_lines += length;
    }
    for (int64_t used = (lengths_before + exit_lines) % total; used > 0; ++row)
      used -= table[row % table.size()].height;
  } else {
    lines = NotNegative(page + lead_out) % total;
  }

  int64_t consumed = 0;
  for (size_t i = 0; i < 2 * table.size(); ++i, ++row) {
    const int64_t height = table[row % table.size()].height;
    if (lines - exit_lines - consumed < height) break;
    consumed += height;
  }
  const NmMode::BottomRow& place = table[row % table.size()];
  bottom.offset = place.offset + (place.add_rest ? lines - consumed : 0);
  bottom.lead_out_step = place.phase;
  window_choice = place.window;
  if (tail && has(kNmModeTailSteps | kNmModeTailWalk)) {
    NmPlannedRule* walked = FindRule(kNmTail);
    walked->end = walked->start;
    bottom.rest = bottom.tail_rest - bottom.tail_consumed - bottom.tail_offset;
  } else {
    bottom.rest = lines - exit_lines;
    bottom.consumed = consumed;
  }
  return bottom;
}

// The same for modes with a tail; answers the row of the bottom table and the lines that are left for it.
void NmPlan::AlignTail(Bottom& bottom, int64_t last_feed, size_t& row, int64_t& lines) {
  const NmPlannedRule& tail = *Find(kNmTail);
  const int64_t height = TotalHeight(mode->tail), total = TotalHeight(mode->bottom);
  NmCheck(height >= 1, 30816);
  const int64_t page = mode->top_offset + reach.length - StartOf(kNmBody);
  bottom.tail_rest = NotNegative(page + tail.start + last_feed) % height;
  const auto place = FindPlace(mode->tail, bottom.tail_rest);
  const int64_t rest = bottom.tail_rest - place.before;
  bottom.tail_consumed = place.before;
  bottom.tail_offset = place.row->offset + (place.row->add_rest ? rest : 0);
  const int cycle = tail.cycle(), step = (place.row->step % cycle + cycle) % cycle;

  if (!has(kNmModeTailSteps)) {
    lines = (StartOf(kNmLeadOut) + bottom.tail_rest - tail.start - place.before) % total;
    const auto& table = mode->bottom;
    for (int i = 0; i < (step + 1) % cycle; ++i) {
      int64_t feed = tail.feeds[(cycle - 1 + i) % cycle] % total;
      for (int64_t next; next = table[row % table.size()].height, feed >= next && feed > 0; ++row)
        feed -= next;
    }
    bottom.tail_step = step + 1;
    return;
  }
  bottom.tail_step = step;
  lines = bottom.tail_rest;
  if (!has(kNmModeTailWalk)) return;
  NmScan scan(tail);
  int64_t steps = 0;
  for (scan.Next(); scan.position <= tail.end; scan.Next(), ++steps) {
    NmCheck(steps <= most_scans_, 30815);
    if (scan.position < tail.end) bottom.consumed += tail.feeds[(step + 1 + steps) % cycle];
  }
  row = size_t((step + 1 + steps) % cycle);
  bottom.tail_step = step + 1;
  lines = 0;
}

// Modes whose feeds vary a little: the rules at the bottom take over the body's deviations, step by step,
// from where the body leaves off.
NmPlan::Bottom NmPlan::AlignBottomCorrected() {
  const NmPlannedRule& body = *Find(kNmBody);
  const int64_t total = TotalHeight(mode->bottom);
  NmCheck(total >= 1, 30816);
  const int64_t page = mode->top_offset + reach.length - body.start;
  const auto correct = [&](NmPlannedRule& rule, int step, int body_step) {
    for (int i = 0; i < rule.cycle(); ++i)
      rule.feeds[(step + i) % rule.cycle()] += body.feeds[(body_step + i) % body.cycle()] - mode->feed_base;
    rule.cycle_feed = std::accumulate(rule.feeds.begin(), rule.feeds.end(), int64_t{0});
    NmCheck(rule.cycle_feed >= 1, 30817);
  };

  Bottom bottom;
  int body_step = 0;
  const NmPlannedRule* tail = Find(kNmTail);
  if (tail) {
    const int64_t height = TotalHeight(mode->tail);
    NmCheck(height >= 1, 30816);
    bottom.tail_rest = NotNegative(page + tail->start) % height;
    const auto place = FindPlace(mode->tail, bottom.tail_rest);
    bottom.tail_consumed = place.before;
    bottom.tail_offset = place.row->offset + (place.row->add_rest ? bottom.tail_rest - place.before : 0);
    bottom.tail_step = std::max(place.row->step, 0);
    body_step = BodyStepAfter(place.before);
    for (NmPlannedRule& rule : rules)
      if (IsOneOf(rule.code, {kNmTail, kNmTailMasks})) correct(rule, bottom.tail_step, body_step);
    int64_t tail_lines = 0;
    for (int i = 0; i + 1 < mode->tail_extra_steps; ++i)
      tail_lines += tail->feeds[(bottom.tail_step + i) % tail->cycle()];
    NmCheck(tail_lines >= 0, 30817);
    for (NmPlannedRule& rule : rules) {
      if (!IsOneOf(rule.code, {kNmTail, kNmTailMasks}) && rule.type() != 19) continue;
      rule.cycle_feed = tail->cycle_feed;
      rule.end = rule.start + tail_lines;
    }
    bottom.rest =
        NotNegative(StartOf(kNmLeadOut) + bottom.tail_rest - tail_lines - bottom.tail_offset - tail->start);
  } else {
    bottom.rest = NotNegative(page + StartOf(kNmLeadOut));
  }
  bottom.rest %= total;

  const auto place = FindPlace(mode->bottom, bottom.rest);
  bottom.consumed = place.before;
  bottom.offset = place.row->offset + (place.row->add_rest ? bottom.rest - place.before : 0);
  bottom.lead_out_step = std::max(place.row->phase, 0);
  window_choice = place.row->window;
  body_step =
      tail ? (body_step + std::max(mode->tail_extra_steps, 0)) % body.cycle() : BodyStepAfter(place.before);
  for (NmPlannedRule& rule : rules) {
    if (!IsOneOf(rule.code, {kNmLeadOut, 22, 23})) continue;
    NmCheck(rule.cycle() % body.cycle() == 0, 30817);
    correct(rule, bottom.lead_out_step, body_step);
  }
  return bottom;
}

// The body's step after the one in which its feeds, from the first step on, exceed a number of lines.
int NmPlan::BodyStepAfter(int64_t lines) const {
  const NmPlannedRule& body = *Find(kNmBody);
  lines %= body.cycle_feed;
  int step = 0;
  for (int64_t sum = body.feeds[0]; sum <= lines && step + 1 < body.cycle(); sum += body.feeds[step]) ++step;
  return (step + 1) % body.cycle();
}

// Turns the rules' positions into lines of this page. The resource counts negative ones back from the page's
// end.
void NmPlan::Relocate(const Bottom& bottom, bool tail_first) {
  const int64_t top = mode->top_offset, length = reach.length;
  const bool exit = Find(kNmExit), late = exit || Find(kNmTail);
  const int64_t lead_out = length - bottom.rest, tail = length + bottom.tail_consumed - bottom.tail_rest;
  for (NmPlannedRule& rule : rules) {
    const int code = rule.code;
    const bool is_lead_out = IsOneOf(code, {kNmLeadOut, 22, 23});
    const bool is_tail = IsOneOf(code, {kNmTail, kNmTailMasks});
    const bool starts_late =
        is_tail || (!tail_first && (IsOneOf(code, {kNmExit, kNmExitSide, kNmExitOtherSide}) ||
                                    (exit && code == kNmSubRule)));
    if (rule.start >= 0)
      rule.start -= top;
    else if (starts_late)
      rule.start += tail + bottom.tail_offset;
    else if (is_lead_out || (!tail_first && IsLeadOutSide(code)))
      rule.start += lead_out + bottom.consumed + bottom.offset;
    else
      rule.start += lead_out;

    if (rule.end == 0)
      rule.end = length - 1 - (is_lead_out ? reach.smallest_offset : 0);
    else if (rule.end > 0)
      rule.end -= top;
    else if (tail_first && is_tail)
      rule.end += tail + bottom.tail_offset;
    else if (tail_first ? IsOneOf(rule.type(), {1, 3, 4}) : late && IsOneOf(code, {1, 3, 4}))
      rule.end += tail;
    else
      rule.end += lead_out + bottom.consumed + (is_lead_out ? bottom.offset : 0);
  }
}

// Scans from the rule's start, moved by `shift`, up to its end.
int64_t NmPlan::CountScans(const NmPlannedRule& rule, int64_t shift) const {
  const int64_t lines = NotNegative(rule.end - rule.start - shift);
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
    const auto follow_body = [&] {
      rule.phase_a = int(lengths[kNmStageBody] % std::max<size_t>(body.table_a.size(), 1));
      rule.phase_b = int(lengths[kNmStageBody] % std::max<size_t>(body.table_b.size(), 1));
    };
    int step = 0;
    if (code == kNmLeadOut || IsLeadOutSide(code) || rule.type() == 17) step = bottom.lead_out_step;
    if (IsOneOf(code, {kNmTail, kNmTailMasks}) || rule.type() == 19) step = bottom.tail_step;
    if (exit && code >= kNmSubRule && code <= kNmExitOtherSide) step = bottom.tail_step;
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
      case 14: {  // ends with the body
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

void NmPlan::FindValuePeriod(const NmPlannedRule& rule) {
  if (rule.cycle_feed < 1) return;
  // Positions repeat against the nozzles after `pitch` cycles, values after their table's length.
  const int64_t most = int64_t{rule.cycle()} * mode->pitch * std::max<size_t>(rule.table_a.size(), 1);
  NmScan scan(rule);
  for (scan.Next(); scan.position <= rule.end && scan.number <= std::min(most, most_scans_); scan.Next()) {
    if (rule.ValueA(scan.number) != rule.ValueA(0) || (scan.position - rule.start) % mode->pitch) continue;
    value_period = scan.number;
    return;
  }
}

// Drops the scans at the page's end that would print below it.
void NmPlan::Trim(const NmResource& resource) {
  if (lengths[kNmStageLeadOut] > 0) {
    if (has(kNmModeWindows)) {
      if (const NmPlannedRule* rule = Find(22)) {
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
    if (reach.smallest_offset < 0) lengths[kNmStageExit] = CountScans(*exit, reach.smallest_offset);
    TrimStage(kNmStageExit, *exit, side ? *side : *exit);
  } else if (lengths[kNmStageBody] > 0) {
    const NmPlannedRule *body = Find(kNmBody), *side = Find(kNmFirstSide);
    TrimStage(kNmStageBody, *body, side ? *side : *body);
  }
}

// Keeps the scans up to the last one whose first nozzle, by the exit rule or `other`, lies on the page.
// Without an exit `other` alone decides.
void NmPlan::TrimStage(NmStage stage, const NmPlannedRule& rule, const NmPlannedRule& other) {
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
  lengths[kNmStageLeadOut] =
      std::max<int64_t>(scan.number - lengths[kNmStageTail] - lengths[kNmStageBody], 0);
}

void NmPlan::TrimLeadOut() {
  const NmPlannedRule& rule = *Find(kNmLeadOut);
  int64_t length = rule.start + reach.reach_offset > rule.end ? 1 : 0;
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
  int levels = 0;
  const auto is_used = [&](int value) {
    return std::any_of(lead_out_rows.begin(), lead_out_rows.begin() + scans,
                       [&](const auto& row) { return row.value_a == value; });
  };
  while (is_used(levels + 1)) ++levels;
  std::vector<int> counters(size_t(levels) * mode->pitch);
  int64_t lines = 0;
  for (NmScan scan(rule); scan.number < scans; scan.Next()) {
    const int value = lead_out_rows[scan.number].value_a;
    if (value < 1 || value > levels) continue;
    int& counter = counters[size_t(lines % mode->pitch) + size_t(value - 1) * mode->pitch];
    if (++counter > skip_repeat) counter = 0;
    skipped[scan.number] = counter < skip_repeat - 1;
    lines += std::max(rule.feeds[scan.step], 0);
  }
}

}  // namespace qxhr
