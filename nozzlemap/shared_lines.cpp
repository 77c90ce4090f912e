// The rules about lines that other scans print, too: they look from the current scan at the scans of a rule
// whose nozzles fall on the same lines, and mark who prints which part.
#include <algorithm>

#include "nozzlemap/marks.h"

namespace qxhr {

// printing.end is exclusive, so the last nozzle is one before it: pitch 2, head_position 100 and
// end 8 give 100 + 2 * 7 = 114.
int64_t NmScanMarks::LastMarkedLine(const NmPlannedRule& rule) const {
  return std::min(rule.end, head_position + int64_t{plan_->mode->pitch} * (printing.end - 1));
}

bool NmScanMarks::IsInReach(const NmPlannedRule& rule) const {
  return rule.start <= head_position + span() && rule.end + span() >= head_position;
}

// A scan's nozzle range on the lines of the current head.
NmScanMarks::Projection NmScanMarks::Project(NmRange range, int64_t position) const {
  // The shift is counted in nozzles and is exact just for whole pitches, so callers test IsAligned
  // first. With pitch 2, 10 nozzles and a scan 6 lines behind, its range 0 to 8 becomes -3 to 5:
  // clipped is 0 to 5, skipped 3 and run still 8. A range wholly off the head comes out empty.
  const int64_t moved = (position - head_position) / plan_->mode->pitch, count = int64_t(nozzles.size());
  const int64_t first = range.first + moved, end = range.end + moved;
  const int64_t clipped = std::clamp<int64_t>(first, 0, count);
  return {{int(clipped), int(std::clamp<int64_t>(end, 0, count))}, int(clipped - first), range.size()};
}

// Visits the aligned scans of a rule whose position exceeds `beyond`, up to a line.
template <class Visit>
void NmScanMarks::ForAlignedScans(const NmPlannedRule& rule, int64_t beyond, int64_t until,
                                  Visit visit) const {
  NmScan scan(rule);
  scan.MoveBeyond(beyond);
  // Without a feed over the cycle the position might not pass `until` and the loop would not end,
  // so one cycle of scans is the limit.
  const int64_t last = rule.cycle_feed > 0 ? INT64_MAX : scan.number + rule.cycle();
  for (; scan.position <= until && scan.number < last; scan.Next())
    if (IsAligned(scan.position)) visit(scan);
}

void NmScanMarks::Report(int kind, int64_t scan) { (kind == kNmSide1 ? side1_scan : side2_scan) = scan; }

// Leaves lines to scans further on: whole-line nozzles that such a scan covers go idle, while
// nozzles of another kind keep theirs.
void NmScanMarks::ClearAhead(const NmPlannedRule& rule, int) {
  const int value = groups[rule.group()].value_a;
  ForAlignedScans(rule, head_position, LastMarkedLine(rule), [&](const NmScan& scan) {
    if (rule.ValueA(scan.number) != value) return;
    const NmRange range = Project(scan.nozzles(), scan.position).clipped;
    for (int n = range.first; n < range.end; ++n)
      if (nozzles[n].kind == kNmWholeLine) nozzles[n].kind = kNmIdle;
  });
}

void NmScanMarks::MarkSide(const NmPlannedRule& rule, int kind) {
  const int value = groups[rule.group()].value_a;
  // Side 2 looks at scans past the current one. Side 1 begins far enough back to catch scans whose
  // last nozzles still touch the head.
  const int64_t beyond = kind == kNmSide2 ? head_position : head_position - span() - plan_->mode->pitch;
  ForAlignedScans(rule, beyond, LastMarkedLine(rule), [&](const NmScan& scan) {
    if (rule.ValueA(scan.number) != value) return;
    const Projection p = Project(scan.nozzles(), scan.position);
    for (int n = p.clipped.first; n < p.clipped.end; ++n) {
      if (nozzles[n].kind != kNmWholeLine) continue;
      // The index counts from the scan's true first nozzle even where the head cuts the range:
      // with 3 nozzles skipped, nozzle 0 gets index 3.
      Put(n, kind, n - p.clipped.first + p.skipped, p.run, rule, scan.mask_id());
      Report(kind, scan.number);
    }
  });
}

void NmScanMarks::MarkSideLater(const NmPlannedRule& rule, int) {
  const int64_t before = side2_scan;
  // The sentinel tells whether MarkSide reported a scan. If so, the number moves back by the
  // length of the entry stage; if not, the earlier report is put back.
  side2_scan = kNotReported;
  MarkSide(rule, kNmSide2);
  side2_scan = side2_scan == kNotReported ? before : side2_scan - plan_->lengths[kNmStageEntry];
}

void NmScanMarks::MarkStageScan(const NmPlannedRule& rule, int kind) {
  const NmScan scan(rule, stage_scan_);
  if (scan.position > LastMarkedLine(rule) || !IsAligned(scan.position)) return;
  const int64_t top = plan_->lengths[kNmStageLeadIn] + plan_->lengths[kNmStageEntry];
  const bool lead_out = scan_ >= plan_->StageEnd(kNmStageTail);
  // In the lead-out the value comes from its own rows, repeated over the shorter of the row count
  // and the stage's length: with 4 rows, length 3, phase 1 and stage scan 5 it is row 6 % 3 = 0.
  int value = rule.ValueA(stage_scan_);
  if (lead_out) {
    const auto& rows = plan_->lead_out_rows;
    if (rows.empty()) return;
    value =
        rows[(rule.phase_a + stage_scan_) % std::min<int64_t>(rows.size(), plan_->lengths[kNmStageLeadOut])]
            .value_a;
  }
  if (value != groups[rule.group()].value_a) return;
  const Projection p = Project(scan.nozzles(), scan.position);
  if (p.clipped.empty()) return;
  for (int n = p.clipped.first; n < p.clipped.end; ++n)
    Put(n, kind, n - p.clipped.first + p.skipped, p.run, rule, scan.mask_id());
  // Scans are reported without lead-in and entry. In the lead-out side 1 lies one value period
  // back and side 2 one ahead; elsewhere side 1 is the stage scan itself.
  const int64_t period = plan_->value_period;
  if (lead_out)
    Report(kind, scan_ - top + (kind == kNmSide1 ? -period : period));
  else
    Report(kind, stage_scan_ - top + (kind == kNmSide1 ? 0 : period));
}

// Rules of types 13 and 14 seen from outside the body: their scans go along with the body's.
void NmScanMarks::MarkBodySide(const NmPlannedRule& rule, int kind) {
  if (!IsInReach(rule)) return;
  const auto [body, partner] = FindPartners(kind == kNmSide2);
  if (!body) return;
  const int value = groups[rule.group()].value_a;
  NmScan scan(*body);
  // The rule counts its scans from the body scan at its start: if that is scan 40, body scan 43
  // takes the value and step of the rule's scan 3.
  scan.MoveBeyond(rule.start - 1);
  const int64_t first = scan.number, until = std::min(rule.end, head_position + span());
  scan.MoveBeyond(head_position - span() - plan_->mode->pitch);
  for (; scan.position <= until; scan.Next()) {
    const int64_t own = scan.number - first;
    if (rule.ValueA(own) != value || !IsAligned(scan.position) ||
        (kind == kNmSide2 && scan.position <= head_position))
      continue;
    const int step = rule.Step(own);
    const Projection p = Project(rule.nozzles[step], scan.position);
    const NmRange range = p.clipped;
    // A range off the printing nozzles is passed over. An empty one inside them goes on and still
    // clears sides below, but is not reported.
    if (std::max(range.first, range.end) <= printing.first ||
        std::min(range.first, range.end) >= printing.end)
      continue;
    // The partner steps by the body's scan number, not by the rule's own. Without a partner both
    // clears below have nothing to do.
    const Projection other =
        partner ? Project(partner->nozzles[partner->Step(scan.number)], scan.position) : p;
    const auto clear = [&](int from, int to, NmNozzleKind side) {
      for (int n = from; n < to; ++n)
        if (nozzles[n].kind == side) nozzles[n] = {};
    };
    clear(other.clipped.first, range.first, kNmSide1);
    for (int n = range.first; n < range.end; ++n)
      Put(n, kind, n - range.first + p.skipped, other.run, rule, rule.mask_ids[step]);
    clear(range.end, other.clipped.end, kNmSide2);
    if (!range.empty()) Report(kind, scan.number);
  }
}

// Visits the other scans of a rule that can print lines of the current head, while an exit stage exists:
// those of the same value A, up to `until` and within the rule's first `scans`. With lead-out rows these
// replace the rule's own values and ranges.
template <class Change>
void NmScanMarks::ForShared(const NmPlannedRule& rule, int64_t until, int64_t scans, bool by_lead_out_rows,
                            Change change) {
  if (plan_->lengths[kNmStageExit] == 0 || !IsInReach(rule)) return;
  const NmGroupEntry& group = groups[rule.group()];
  ForAlignedScans(rule, head_position - span() - 1, std::min(until, head_position + span()),
                  [&](const NmScan& scan) {
                    // `scans` also bounds the index into lead_out_rows below, so a caller that
                    // asks for these rows must pass no more than their number.
                    if (scan.position == head_position || scan.number >= scans) return;
                    int value_a = rule.ValueA(scan.number), value_b = rule.ValueB(scan.number);
                    NmRange range = scan.nozzles();
                    if (by_lead_out_rows) {
                      const NmPlan::LeadOutRow& row = plan_->lead_out_rows[scan.number];
                      value_a = row.value_a;
                      value_b = row.value_b;
                      range = {row.first, row.end};
                    }
                    if (value_a == group.value_a)
                      change(scan, Project(range, scan.position), value_b == group.value_b);
                  });
}

namespace {

// Relies on the order of the kinds: those from kNmWholeLine to kNmSide2 are replaced, others stay.
void Replace(std::vector<NmNozzle>& nozzles, NmRange range, NmNozzleKind kind) {
  for (int n = range.first; n < range.end; ++n)
    if (nozzles[n].kind >= kNmWholeLine && nozzles[n].kind <= kNmSide2) nozzles[n].kind = kind;
}

}  // namespace

void NmScanMarks::MarkSharedAny(const NmPlannedRule& rule, int) {
  // The kind lives across the visits: from the first scan with the same value B on, kNmIdle is
  // written, even for later scans whose value B differs.
  NmNozzleKind kind = kNmSideByValues;  // until another scan prints the lines completely
  ForShared(rule, rule.end, INT64_MAX, false, [&](const NmScan&, const Projection& p, bool same_b) {
    if (same_b) kind = kNmIdle;
    Replace(nozzles, p.clipped, kind);
  });
}

void NmScanMarks::MarkSharedExit(const NmPlannedRule& rule, int) {
  ForShared(rule, rule.end, plan_->lengths[kNmStageExit], false,
            [&](const NmScan&, const Projection& p, bool same_b) {
              if (!same_b) Replace(nozzles, p.clipped, kNmSideByValues);
            });
}

void NmScanMarks::MarkSharedLeadOut(const NmPlannedRule& rule, int) {
  ForShared(rule, rule.end, int64_t(plan_->lead_out_rows.size()), true,
            [&](const NmScan&, const Projection& p, bool same_b) {
              if (!same_b) Replace(nozzles, p.clipped, kNmSideByValues);
            });
}

void NmScanMarks::MarkExitSide(const NmPlannedRule& rule, int kind) {
  ForShared(rule, rule.end, plan_->lengths[kNmStageExit], false,
            [&](const NmScan& scan, const Projection& p, bool same_b) {
              for (int n = p.clipped.first; !same_b && n < p.clipped.end; ++n)
                if (nozzles[n].kind != kNmIdle)
                  Put(n, kind, n - p.clipped.first + p.skipped, p.run, rule, scan.mask_id());
            });
}

void NmScanMarks::MarkTailSide(const NmPlannedRule& rule, int) {
  const int value = groups[rule.group()].value_a;
  const int64_t beyond = head_position - span() - plan_->mode->pitch;
  ForAlignedScans(rule, beyond, LastMarkedLine(rule), [&](const NmScan& scan) {
    if (scan.number >= int64_t(plan_->tail_rows.size())) return;
    const NmPlan::TailRow& row = plan_->tail_rows[scan.number];
    if (row.value_a != value) return;
    const Projection p = Project({row.run_base, row.end}, scan.position);
    for (int n = p.clipped.first; n < p.clipped.end; ++n) {
      if (nozzles[n].kind != kNmWholeLine) continue;
      Put(n, kNmSide1, n - p.clipped.first + p.skipped, p.run, rule, row.mask_id);
      // Tail scans are counted on from the body: with a body of 50 scans, tail scan 2 is reported
      // as 52.
      side1_scan = scan.number + plan_->lengths[kNmStageBody];
    }
  });
}

// Lead-out scans that repeat lines: the nozzles from the row's first one to the end of what earlier scans
// began print in runs of the length that the rule has there.
void NmScanMarks::MarkLeadOutSplit(const NmPlannedRule& rule, int) {
  const int value = groups[rule.group()].value_a;
  const int64_t beyond = head_position - span() - plan_->mode->pitch;
  const int first = skip_.first;
  ForAlignedScans(rule, beyond, LastMarkedLine(rule), [&](const NmScan& scan) {
    if (rule.ValueA(scan.number) != value) return;
    const Projection p = Project(scan.nozzles(), scan.position);
    bool marked = false;
    for (int n = p.clipped.first; n < p.clipped.end; ++n) {
      if (nozzles[n].kind != kNmWholeLine) continue;
      // The kind stays kNmWholeLine here, so a later scan in this loop can still replace the group
      // and mask.
      nozzles[n].group_code = int16_t(rule.group());
      nozzles[n].mask_id = int16_t(scan.mask_id());
      marked = true;
    }
    if (!marked) return;
    side1_scan = side2_scan = scan.number;
    skip_.first = std::max(skip_.first, p.clipped.end);
    skip_run_ = p.run;
  });
  // The first run is side 1, the rest side 2, and the index starts over with each run: first 4,
  // end 16 and run 8 make nozzles 4 to 11 side 1 with index 0 to 7, and 12 to 15 side 2 with index
  // 0 to 3. While skip_run_ is 0 the loop is skipped, which also avoids a division by zero.
  for (int n = first; skip_run_ > 0 && n < skip_.first; ++n) {
    nozzles[n].kind = n - first < skip_run_ ? kNmSide1 : kNmSide2;
    nozzles[n].index = (n - first) % skip_run_;
    nozzles[n].run = skip_run_;
  }
}

}  // namespace qxhr
