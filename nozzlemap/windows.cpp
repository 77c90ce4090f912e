// Window modes: every rule marks only the lines between two bounds, which follow from the page and the other
// rules.
#include <algorithm>

#include "nozzlemap/plan.h"

namespace qxhr {
namespace {

// Where a bound lies; the amount is added.
enum BoundKind {
  kUnbounded,
  kLine,         // the amount itself
  kPageEnd,      // from the page's last line
  kLeadOutLine,  // from the lead-out's start
  kFirstLine,    // from the line of the body's first nozzle
  kLastLine,     // from the line of the body's last nozzle
  kSwitchLine    // from the last nozzle of the chosen switching rule
};

struct Bounds {
  BoundKind low, high;
};

// What a rule that leaves its bounds to the engine gets, by its type.
Bounds AutomaticBounds(int type, bool has_lead_in_sides, bool has_lead_out_sides) {
  switch (type) {
    case kNmFirstSide:
    case kNmSecondSide:
      return {has_lead_in_sides ? kFirstLine : kLine, has_lead_out_sides ? kLastLine : kPageEnd};
    case kNmLeadInSide1:
    case kNmLeadInSide2:
      return {kLine, kFirstLine};
    case kNmLeadOutSide1:
    case kNmLeadOutSide2:
      return {kSwitchLine, kPageEnd};
    case kNmSwitchSide1:
    case kNmSwitchSide2:
      return {kLastLine, kSwitchLine};
    default:
      return {kUnbounded, kUnbounded};
  }
}

}  // namespace

void NmPlan::ComputeWindows() {
  const NmPlannedRule &body = *Find(kNmBody), *first_side = Find(kNmFirstSide),
                      *second_side = Find(kNmSecondSide);
  const bool lead_in_sides = Find(kNmLeadInSide1) || Find(kNmLeadInSide2),
             lead_out_sides = Find(kNmLeadOutSide1) || Find(kNmLeadOutSide2);

  // Of several switching rules the page length chooses one, by its place among those of its type.
  const NmPlannedRule* chosen[2] = {};
  for (int i = 0; i < 2 && lead_out_sides; ++i) {
    int ordinal = 0;
    for (const NmPlannedRule& rule : rules)
      if (rule.type() == kNmSwitchSide1 + i && ordinal++ == window_choice) chosen[i] = &rule;
  }
  const auto first_nozzle = [&] {
    if (first_side) return first_side->nozzles[first_side->phase].first;
    if (!body.nozzles[body.phase].empty()) return body.nozzles[body.phase].first;
    return second_side ? second_side->nozzles[second_side->phase].first : 0;
  };
  const int64_t last_scan = std::max<int64_t>(lengths[kNmStageBody] - 1, 0);
  const auto last_nozzle = [&] {
    const NmRange own = body.nozzles[body.Step(last_scan)];
    if (second_side) return second_side->nozzles[second_side->Step(last_scan)].end - 1;
    if (!own.empty()) return own.end - 1;
    return first_side ? first_side->nozzles[first_side->Step(last_scan)].end - 1 : 0;
  };
  const auto set = [&](int64_t& bound, BoundKind kind, int64_t amount) {
    const int64_t pitch = mode->pitch;
    const NmPlannedRule *lead_out = Find(kNmLeadOut), *switching = chosen[1] ? chosen[1] : chosen[0];
    switch (kind) {
      case kUnbounded:
        return;
      case kLine:
        bound = amount;
        return;
      case kPageEnd:
        bound = amount < 0 ? reach.length + amount : reach.length - reach.smallest_offset;
        return;
      case kLeadOutLine:
        if (lead_out) bound = lead_out->start + amount;
        return;
      case kFirstLine:
        bound = body.start + amount + pitch * first_nozzle();
        return;
      case kLastLine:
        bound = body.Position(last_scan) + amount + pitch * last_nozzle();
        return;
      case kSwitchLine:
        if (switching)
          bound = switching->start + amount + pitch * (switching->nozzles[switching->phase].end - 1);
        return;
    }
  };
  // Automatic bounds begin on the line after the one they follow.
  const auto amount_of = [](BoundKind kind) { return kind == kLastLine || kind == kSwitchLine ? 1 : 0; };
  const auto choose = [&](int64_t& bound, const NmRule::Bound& wanted, BoundKind automatic) {
    if (wanted.selector == 0)
      set(bound, automatic, amount_of(automatic));
    else if (wanted.selector <= kLeadOutLine)
      set(bound, BoundKind(wanted.selector), wanted.value);
  };

  for (NmPlannedRule& rule : rules) {
    if ((rule.type() == kNmSwitchSide1 && &rule != chosen[0]) ||
        (rule.type() == kNmSwitchSide2 && &rule != chosen[1]))
      continue;
    const Bounds automatic = AutomaticBounds(rule.type(), lead_in_sides, lead_out_sides);
    choose(rule.window.low, rule.low, automatic.low);
    choose(rule.window.high, rule.high, automatic.high);
  }
}

// From which scan to which a rule's nozzles reach its window. A rule may begin before its stage and go on
// after it.
void NmPlan::ComputeWindowScans() {
  const int64_t lead_in = lengths[kNmStageLeadIn], body_end = lead_in + lengths[kNmStageBody];
  for (NmPlannedRule& rule : rules) {
    auto& window = rule.window;
    const int type = rule.type();
    const bool at_top = type == kNmLeadIn || type == kNmLeadInSide1 || type == kNmLeadInSide2;
    const bool in_body = type == kNmBody || type == kNmFirstSide || type == kNmSecondSide;
    window.start = rule.start;
    window.phase = rule.phase;
    window.first = at_top ? 0 : in_body ? lead_in : body_end;
    window.end = at_top ? lead_in : in_body ? body_end : scans();
    if (window.low >= window.high || rule.cycle_feed < 1) continue;

    const int64_t head = int64_t{nozzles} * mode->pitch;
    if (window.start + head >= window.low) {
      const int64_t cycles =
          std::min((window.start + head - window.low) / rule.cycle_feed, window.first / rule.cycle());
      window.first -= cycles * rule.cycle();
      window.start -= cycles * rule.cycle_feed;
    }
    while (window.first > 0 && window.start + head >= window.low) {
      window.phase = (window.phase + rule.cycle() - 1) % rule.cycle();
      window.start -= rule.feeds[window.phase];
      --window.first;
    }
    int64_t position = rule.Position(window.end - window.first, window.start, window.phase);
    for (int64_t step = window.phase + window.end - window.first;
         window.end < scans() && position <= window.high; ++step) {
      position += rule.feeds[step % rule.cycle()];
      ++window.end;
    }
  }
}

}  // namespace qxhr
