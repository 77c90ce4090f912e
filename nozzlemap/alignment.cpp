// Where the rules at the bottom of a page begin and end, so that the feeds meet the page's last line.
#include <algorithm>
#include <numeric>

#include "nozzlemap/plan.h"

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

// Picks the first row whose end lies beyond the value: with heights 3 and 5, a value of 3 gives
// index 1 and 3 lines before it. A value at or above the total, or an empty table, throws, so
// callers reduce it by the total first.
template <class Row>
Place<Row> FindPlace(const std::vector<Row>& rows, int64_t value) {
  int64_t before = 0;
  for (size_t i = 0; i < rows.size(); ++i) {
    if (before + rows[i].height > value) return {&rows[i], i, before};
    before += rows[i].height;
  }
  throw NmError(30816);
}

// Lines by which a row lowers its rules again.
template <class Row>
int64_t LinesLower(const Row& row, int64_t lines_into_row) {
  // With add_rest the lines into the row cancel out when the result is taken from them, and the
  // lift becomes -offset wherever the page ends within the row.
  return row.offset + (row.add_rest ? lines_into_row : 0);
}

// The results go through %, which keeps the sign of a negative value and would give a place before
// the table.
int64_t NotNegative(int64_t value) {
  NmCheck(value >= 0, 30815);
  return value;
}

}  // namespace

// Lines from the body's start to the page's end. The mode's positions include top_offset and the
// length does not: an offset of 10, a length of 1000 and a start of 30 give 980.
int64_t NmPlan::PageLines() const { return mode->top_offset + reach.length - StartOf(kNmBody); }

int64_t NmPlan::LastFeed() const { return has(kNmModeNoLastFeed) ? 0 : Find(kNmBody)->feeds.back(); }

// Finds the row of the lead-out's table in which the page ends; that row sets the lead-out's step,
// window and lifts. A tail goes before an exit when a mode has both. It has to run before
// Relocate, which changes the starts that are read here.
NmPlan::Bottom NmPlan::AlignBottom() {
  const auto& table = mode->bottom;
  const int64_t total = TotalHeight(table);
  NmCheck(total >= 1, 30816);
  const bool exit = Find(kNmExit), tail = Find(kNmTail);
  Bottom bottom;
  Approach approach;
  if (tail)
    approach = AlignTail(bottom);
  else if (exit)
    approach = AlignExit(bottom);
  else
    approach.lines = NotNegative(PageLines() + StartOf(kNmLeadOut)) % total;

  // Lines that the exit's lengths have used up no longer count in the lead-out's table.
  const int64_t into_table = approach.lines - approach.exit_lines;
  int64_t into_row = into_table % total;
  size_t at = approach.first_row;
  // Begins at first_row and wraps round. With heights 4 and 6, first_row 1 and 7 lines, row 1
  // takes 6 and the walk ends 1 line into row 0.
  for (size_t i = 0; i < table.size(); ++i, ++at) {
    const int64_t height = table[at % table.size()].height;
    if (into_row < height) break;
    into_row -= height;
  }
  const NmMode::BottomRow& row = table[at % table.size()];
  bottom.lead_out_step = row.phase;
  window_choice = row.window;
  if (tail && has(kNmModeTailSteps | kNmModeTailWalk)) {
    NmPlannedRule* walked = FindRule(kNmTail);
    // Must come after AlignTail, whose walk is bounded by the old end. When Relocate runs without
    // tail_first, it moves a negative start by tail_lift but the end by row_lift, so the end lands
    // skipped_tail lines below the start.
    walked->end = walked->start;
    bottom.table_lift = bottom.tail_lift;
    bottom.row_lift = bottom.tail_lift - approach.skipped_tail;
  } else {
    bottom.table_lift = into_table;
    bottom.row_lift = into_row;
  }
  // The exit's lines come back in here: with add_rest, a row_lift of 3, an offset of 2 and 10 exit
  // lines give 3 - (2 + 13) = -12, and the lead-out starts 12 lines further down.
  bottom.lead_out_lift = bottom.row_lift - LinesLower(row, into_row + approach.exit_lines);
  return bottom;
}

// Modes with an exit: its own table comes first, and its lengths use up lines of the lead-out's table.
NmPlan::Approach NmPlan::AlignExit(Bottom& bottom) const {
  const int64_t total = TotalHeight(mode->bottom), height = TotalHeight(mode->exit), start = StartOf(kNmExit);
  // An empty exit table has height 0; dividing by 1 instead makes the lift 0. AlignBottom has
  // already checked that the lead-out's total is at least 1.
  bottom.tail_row_lift = NotNegative(PageLines() + start + LastFeed()) % std::max<int64_t>(height, 1);
  int64_t lengths_before = 0, cycle = 0;
  size_t place = 0;
  if (height > 0) {
    const auto found = FindPlace(mode->exit, bottom.tail_row_lift);
    place = found.index;
    bottom.tail_row_lift -= found.before;
    bottom.tail_lift = bottom.tail_row_lift - found.row->length;
    bottom.tail_step = found.row->phases;
  }
  for (size_t i = 0; i < mode->exit.size(); ++i) {
    if (i < place) lengths_before += mode->exit[i].length;
    cycle += mode->exit[i].length;
  }
  Approach approach;
  approach.lines = (StartOf(kNmLeadOut) + bottom.tail_row_lift - start) % total;
  // Whole rounds of the lengths go first, then single rows from the found place on while they fit.
  // Lengths 4 and 6 with place 1 and 27 lines give 20, then 26; the next 4 would pass 27.
  if (cycle > 0 && approach.lines > 0) approach.exit_lines = approach.lines / cycle * cycle;
  for (size_t i = 0; i < mode->exit.size(); ++i) {
    const int64_t length = mode->exit[(place + i) % mode->exit.size()].length;
    if (approach.exit_lines + length > approach.lines) break;
    approach.exit_lines += length;
  }
  // A row that is used in part counts as used up, so first_row is the next one. It may pass the
  // table's end, as AlignBottom wraps it.
  for (int64_t used = (lengths_before + approach.exit_lines) % total; used > 0; ++approach.first_row)
    used -= mode->bottom[approach.first_row % mode->bottom.size()].height;
  return approach;
}

// Modes with a tail.
NmPlan::Approach NmPlan::AlignTail(Bottom& bottom) const {
  const NmPlannedRule& tail = *Find(kNmTail);
  const int64_t height = TotalHeight(mode->tail), total = TotalHeight(mode->bottom);
  NmCheck(height >= 1, 30816);
  const int64_t into_table = NotNegative(PageLines() + tail.start + LastFeed()) % height;
  const auto place = FindPlace(mode->tail, into_table);
  bottom.tail_row_lift = into_table - place.before;
  bottom.tail_lift = bottom.tail_row_lift - LinesLower(*place.row, bottom.tail_row_lift);
  // Brings a negative step into the cycle: -1 of 4 becomes 3.
  const int cycle = tail.cycle(), step = (place.row->step % cycle + cycle) % cycle;

  Approach approach;
  if (!has(kNmModeTailSteps)) {
    // The feeds up to the tail's first step use up rows of the lead-out's table.
    approach.lines = (StartOf(kNmLeadOut) + bottom.tail_row_lift - tail.start) % total;
    const auto& table = mode->bottom;
    for (int i = 0; i < (step + 1) % cycle; ++i) {
      // Starts with the last feed and goes on from the first: step 1 of a cycle of 4 takes feeds 3
      // and 0, step 3 takes none.
      int64_t feed = tail.feeds[(cycle - 1 + i) % cycle] % total;
      // A feed uses up whole rows and its remainder is dropped: 9 lines against heights 4 and 6
      // pass one row. The test for feed > 0 keeps a spent feed from passing a row of height 0.
      for (int64_t next; next = table[approach.first_row % table.size()].height, feed >= next && feed > 0;
           ++approach.first_row)
        feed -= next;
    }
    bottom.tail_step = step + 1;
    return approach;
  }
  bottom.tail_step = step;
  approach.lines = into_table;
  if (!has(kNmModeTailWalk)) return approach;

  // The tail has one scan, and the lead-out begins where its other feeds would lead.
  NmScan scan(tail);
  int64_t steps = 0;
  for (scan.Next(); scan.position <= tail.end; scan.Next(), ++steps) {
    // Bounds the walk in case the feeds do not bring the position past the end.
    NmCheck(steps <= most_scans_, 30815);
    if (scan.position < tail.end) approach.skipped_tail += tail.feeds[(step + 1 + steps) % cycle];
  }
  bottom.tail_step = step + 1;
  // The row is chosen by the step reached, not by lines; with lines at 0, AlignBottom starts right
  // at it.
  approach.first_row = size_t((step + 1 + steps) % cycle);
  approach.lines = 0;
  return approach;
}

// Modes whose feeds vary a little: the rules at the bottom take over the body's deviations, step by step,
// from where the body leaves off.
NmPlan::Bottom NmPlan::AlignBottomCorrected() {
  const NmPlannedRule& body = *Find(kNmBody);
  const int64_t total = TotalHeight(mode->bottom);
  NmCheck(total >= 1, 30816);
  // Adds the body's deviation from feed_base to each feed, pairing the steps from the two given
  // ones on: a feed of 120 with a body feed of 61 and a base of 60 becomes 121. The cycle's sum is
  // formed anew, since the old one no longer fits.
  const auto correct = [&](NmPlannedRule& rule, int step, int body_step) {
    for (int i = 0; i < rule.cycle(); ++i) {
      int32_t& feed = rule.feeds[(step + i) % rule.cycle()];
      const int64_t corrected = int64_t{feed} + body.feeds[(body_step + i) % body.cycle()] - mode->feed_base;
      NmCheck(std::abs(corrected) <= INT32_MAX, 30817);
      feed = int32_t(corrected);
    }
    rule.cycle_feed = std::accumulate(rule.feeds.begin(), rule.feeds.end(), int64_t{0});
    NmCheck(rule.cycle_feed >= 1, 30817);
  };

  Bottom bottom;
  int body_step = 0;
  const NmPlannedRule* tail = Find(kNmTail);
  if (tail) {
    const int64_t height = TotalHeight(mode->tail);
    NmCheck(height >= 1, 30816);
    const int64_t into_table = NotNegative(PageLines() + tail->start) % height;
    const auto place = FindPlace(mode->tail, into_table);
    bottom.tail_row_lift = into_table - place.before;
    bottom.tail_lift = bottom.tail_row_lift - LinesLower(*place.row, bottom.tail_row_lift);
    bottom.tail_step = std::max(place.row->step, 0);
    body_step = BodyStepAfter(place.before);
    for (NmPlannedRule& rule : rules)
      if (NmIsOneOf(rule.code, {kNmTail, kNmTailMasks})) correct(rule, bottom.tail_step, body_step);
    int64_t tail_lines = 0;
    // Sums one feed fewer than there are extra steps, after the correction above, so the tail's
    // end fits the corrected feeds. With one step or none the end equals the start.
    for (int i = 0; i + 1 < mode->tail_extra_steps; ++i)
      tail_lines += tail->feeds[(bottom.tail_step + i) % tail->cycle()];
    NmCheck(tail_lines >= 0, 30817);
    for (NmPlannedRule& rule : rules) {
      if (!NmIsOneOf(rule.code, {kNmTail, kNmTailMasks}) && rule.type() != kNmTailOverlap) continue;
      rule.cycle_feed = tail->cycle_feed;
      rule.end = rule.start + tail_lines;
    }
    bottom.table_lift =
        NotNegative(StartOf(kNmLeadOut) - tail->start - tail_lines + place.before + bottom.tail_lift);
  } else {
    bottom.table_lift = NotNegative(PageLines() + StartOf(kNmLeadOut));
  }
  // FindPlace refuses values at or above the total.
  bottom.table_lift %= total;

  const auto place = FindPlace(mode->bottom, bottom.table_lift);
  bottom.row_lift = bottom.table_lift - place.before;
  bottom.lead_out_lift = bottom.row_lift - LinesLower(*place.row, bottom.row_lift);
  bottom.lead_out_step = std::max(place.row->phase, 0);
  window_choice = place.row->window;
  body_step =
      tail ? (body_step + std::max(mode->tail_extra_steps, 0)) % body.cycle() : BodyStepAfter(place.before);
  for (NmPlannedRule& rule : rules) {
    if (!NmIsOneOf(rule.code, {kNmLeadOut, kNmLeadOutSide1, kNmLeadOutSide2})) continue;
    // Otherwise the rule's next round would meet other body steps: a cycle of 3 over a body of 2
    // would pair step 0 first with one deviation, then with the other.
    NmCheck(rule.cycle() % body.cycle() == 0, 30817);
    correct(rule, bottom.lead_out_step, body_step);
  }
  return bottom;
}

// The body's step after the one in which its feeds, from the first step on, exceed a number of lines.
int NmPlan::BodyStepAfter(int64_t lines) const {
  // With feeds 10, 12 and 11, 40 lines become 7, which the first feed exceeds, so the result is
  // step 1; 25 lines are exceeded by the third sum, 33, and wrap to step 0.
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
  for (NmPlannedRule& rule : rules) {
    const int code = rule.code;
    const bool is_lead_out = NmIsOneOf(code, {kNmLeadOut, kNmLeadOutSide1, kNmLeadOutSide2});
    const bool is_tail = NmIsOneOf(code, {kNmTail, kNmTailMasks});
    // These rules move with the tail or the exit. With tail_first the tail's codes alone do, and a
    // sub rule does so only in a mode with an exit.
    const bool starts_late =
        is_tail || (!tail_first && (NmIsOneOf(code, {kNmExit, kNmExitSide, kNmExitOtherSide}) ||
                                    (exit && code == kNmSubRule)));
    // A start of -20 on a page of 1000 lines with a lift of 3 becomes 977; a negative lift moves a
    // rule down.
    if (rule.start >= 0)
      rule.start -= top;
    else if (starts_late)
      rule.start += length - bottom.tail_lift;
    else if (is_lead_out || (!tail_first && (code >= kNmLeadOutSide1 && code <= kNmSwitchSide2)))
      rule.start += length - bottom.lead_out_lift;
    else
      rule.start += length - bottom.table_lift;

    // An end of 0 means the page's last line: for 1000 lines and a smallest_offset of -8 it
    // becomes 1007, for a sub rule 999.
    if (rule.end == 0)  // nozzle rows further up the page reach its last line later
      rule.end = length - 1 - (code == kNmSubRule ? 0 : reach.smallest_offset);
    else if (rule.end > 0)
      rule.end -= top;
    else if (tail_first && is_tail)
      rule.end += length - bottom.tail_lift;
    else if (tail_first ? NmIsOneOf(rule.type(), {kNmBody, kNmFirstSide, kNmSecondSide})
                        : late && NmIsOneOf(code, {kNmBody, kNmFirstSide, kNmSecondSide}))
      rule.end += length - bottom.tail_row_lift;
    else
      rule.end += length - (is_lead_out ? bottom.lead_out_lift : bottom.row_lift);
  }
}

}  // namespace qxhr
