/*
 * Answers a host's questions about where a page may start and end, from the resource's modes and
 * limits and the positions of the logic engine. Positions leave through ToUnit, which rounds them
 * to the host's unit if there is one and otherwise fits them into 32 bits.
 */
#include "nozzlemap/queries.h"

#include <algorithm>

namespace qxhr {
namespace {

int32_t Saturated(int64_t value) { return int32_t(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX)); }

}  // namespace

const NmMode& NmPageQueries::FirstMode() const {
  const NmMode* mode = resource_.Mode(0);
  NmCheck(mode != nullptr, 30811);
  return *mode;
}

const NmMode& NmPageQueries::StartMode() const {
  const NmMode& mode = FirstMode();
  NmCheck(mode.query_word < 0, 61);
  return mode;
}

void NmPageQueries::StartJob(NmStartPosition& answer, int32_t start_raster) const {
  const NmMode& mode = StartMode();
  const auto has_rule = [&](int type) {
    return std::any_of(mode.rules.begin(), mode.rules.end(),
                       [&](const NmRule& rule) { return rule.type() == type; });
  };
  answer.start_raster = start_raster;
  answer.upper = has_rule(kNmLeadIn);
  answer.auto_lower = resource_.Mode(3) != nullptr;
  answer.lower = has_rule(kNmLeadOut) || answer.auto_lower;
}

void NmPageQueries::StartPage(NmStartPosition& answer) {
  // Called for its checks alone.
  StartMode();
  int64_t position = 0;
  answer.positioning_gap = 0;
  if (resource_.limit_kind == 1) {
    position = logic_.BodyEndPosition();
    answer.positioning_gap = Saturated(logic_.BodyExitFeed());
  } else {
    NmCheck(resource_.limit_value >= 0, 30826);
    position = logic_.LimitPosition();
  }
  // An odd position goes up to the next even one, 101 to 102; INT32_MAX is passed on as it is.
  if (position != INT32_MAX && unit_raster == 0) position += position & 1;
  answer.correct_lower_position = ToUnit(position);
}

void NmPageQueries::SwitchingPosition(NmSwitchingPosition& answer, int32_t top, int32_t limit_top) {
  constexpr int64_t kFarPosition = 0x3FFFFFFF;
  NmCheck(resource_.limit_value >= 0, 30826);
  int64_t limit = resource_.limit_value, position = logic_.LimitPosition();
  // A limit of 0 stays 0, whatever `limit_top` is.
  if (limit) limit += limit_top;
  if (position < kFarPosition) position += top;
  if (unit_raster == 0 && position != INT32_MAX && FirstMode().query_word < 0) position += position & 1;
  positions_[0] = ToUnit(limit);
  positions_[1] = ToUnit(position);
  // The answer refers to this object's own array, so the next call overwrites what an earlier one
  // gave.
  answer = {2, positions_};
}

void NmPageQueries::UseHead(NmUseHead& answer) const {
  answer = {int32_t(resource_.group_use.size()), resource_.group_use.data()};
}

int32_t NmPageQueries::MinimumLength() const {
  NmCheck(resource_.minimum_length != 0, 30825);
  return resource_.minimum_length;
}

int32_t NmPageQueries::ToUnit(int64_t position) const {
  if (unit_raster != 0 && position != INT32_MAX) {
    const uint32_t unit = uint32_t(unit_raster);
    // Rounds to the nearest multiple, halves up: with unit 8, 19 becomes 16 and 20 becomes 24.
    return int32_t(unit * ((uint32_t(position) + unit / 2) / unit));
  }
  return Saturated(position);
}

}  // namespace qxhr
