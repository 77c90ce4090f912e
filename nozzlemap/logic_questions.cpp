// What can be asked about a page before it is printed: where its parts begin and end. The answers come from
// scans of the plan other than the current one.
#include <algorithm>

#include "nozzlemap/logic.h"

namespace qxhr {

// Also sets page_bottom_. The answer pairs the line of the scan's first nozzle, shifted by the
// smallest offset, with the distance from that nozzle to page_bottom_.
NmLogicEngine::Bottom NmLogicEngine::BottomStart() {
  constexpr int32_t kAtRuleStart = 2;
  const int64_t pitch = plan_.mode->pitch;
  int64_t line = NmDivideUp(int64_t{resource_.resolution_y} * resource_.page_rest, resource_.length_unit) +
                 reach_.length;
  page_bottom_ = line + resource_.bottom_override;
  if (resource_.bottom_override == 0) {
    int64_t start = INT16_MIN, end = 0;
    if (const NmMode* mode = resource_.Mode(3)) {
      for (const NmRule& rule : mode->rules) {
        if (rule.code != kNmLeadOut) continue;
        start = std::max(start, rule.start);
        end = std::min(end, rule.end);
      }
    }
    page_bottom_ += start - end;
  }

  // Searched from the back, so the last exit, body or first-side rule decides.
  const auto& rules = plan_.rules;
  const auto rule = std::find_if(rules.rbegin(), rules.rend(), [](const NmRule& r) {
    return NmIsOneOf(r.code, {kNmExit, kNmBody, kNmFirstSide});
  });
  NmCheck(rule != rules.rend(), 30810);
  NmScan scan(*rule);
  if (!(resource_.bottom_step_flags & kAtRuleStart)) {
    line -= pitch * (TotalNozzles() - 1);
    NmCheck(line >= rule->start, 30814);
    scan.MoveBeyond(line - 1);
    if (rule->code != kNmFirstSide)
      NmCheck(scan.number < plan_.lengths[rule->code == kNmExit ? kNmStageExit : kNmStageBody], 30809);
  }
  const int64_t position = scan.position + pitch * scan.nozzles().first;
  return {position + reach_.smallest_offset, page_bottom_ - position};
}

// Answers a question about another scan; the current one stands again afterwards.
template <class Question>
int64_t NmLogicEngine::AtScan(int64_t scan, int error, Question question) {
  // The clamp is for a scan_ that has run past the plan: with 10 scans, 10 becomes 9. scan_ is
  // read only when this runs, so neither Compute nor the question may change it.
  const auto restore = [&] { Compute(std::min(scan_, plan_.scans() - 1)); };
  int64_t answer = 0;
  try {
    NmCheck(Compute(scan), error);
    answer = question();
  } catch (...) {
    restore();
    throw;
  }
  restore();
  return answer;
}

int64_t NmLogicEngine::BodyExitFeed() {
  const NmMode& mode = resource_.modes[0];
  if (plan_.lengths[kNmStageExit] > 0 || mode.query_word & 1 || !(mode.flags & kNmModeExitFeed) ||
      resource_.Mode(3))
    return 0;
  const NmPlannedRule& body = *plan_.Find(kNmBody);
  const int64_t scan = plan_.lengths[kNmStageLeadIn] + plan_.lengths[kNmStageBody];
  const auto at = [&](int64_t n) { return AtScan(n, 30821, [&] { return position_; }); };
  // The part of the body's own next feed that the planned move leaves over: a feed of 100 with
  // positions 5000 and 5060 gives 40.
  const int64_t feed = body.feeds[body.Step(plan_.lengths[kNmStageBody])] + at(scan - 1) - at(scan);
  NmCheck(feed >= 0, 30820);
  return feed;
}

int64_t NmLogicEngine::BodyEndPosition() {
  const auto& lengths = plan_.lengths;
  const auto first_line = [&] { return QueryGroup(0, smallest_reach_).first_line; };
  if (lengths[kNmStageExit] > 0) {
    const int64_t cycle = plan_.rules.size() > 1 ? plan_.rules[1].cycle() : 1;
    // Steps back to the last body scan that starts a cycle: lead-in 2, body 10 and cycle 4 give 2
    // + 10 - 1 - 9 % 4 = 10.
    const int64_t scan =
        lengths[kNmStageLeadIn] + lengths[kNmStageBody] - 1 - (lengths[kNmStageBody] - 1) % cycle;
    return AtScan(scan, 30819, first_line);
  }
  NmCheck(lengths[kNmStageTail] == 0, 30818);
  const NmMode& mode = resource_.modes[0];
  if (mode.query_word & 1 || resource_.Mode(3) || lengths[kNmStageLeadOut] == 0) return 0;
  // With an exit feed the scan just after the body is asked, and one line is taken off its answer;
  // otherwise the body's last scan answers.
  const int after = mode.flags & kNmModeExitFeed ? 1 : 0;
  return AtScan(plan_.StageEnd(kNmStageBody) - 1 + after, 30819, first_line) - after;
}

int64_t NmLogicEngine::LimitPosition() {
  if (resource_.limit_kind == -1) return INT32_MAX;
  return AtScan(plan_.StageEnd(kNmStageBody), 30827, [&]() -> int64_t {
    for (int group = 0; group < resource_.groups(); ++group) {
      const NmGroupView view = QueryGroup(group, smallest_reach_);
      if (view.printing.empty()) continue;
      const int64_t first = resource_.limit_from_first == 1 ? 0 : view.printing.first;
      return view.first_line + first * plan_.mode->pitch + resource_.limit_add;
    }
    throw NmError(30828);
  });
}

}  // namespace qxhr
