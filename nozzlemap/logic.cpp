#include "nozzlemap/logic.h"

#include <algorithm>
#include <numeric>

namespace qxhr {
namespace {

constexpr int kTopOffsetByRows = 7;

NmRange Moved(NmRange range, int by) { return {range.first - by, range.end - by}; }

template <class T>
std::span<const T> From(const std::vector<T>& values, int64_t at, int64_t count = INT64_MAX) {
  const int64_t size = int64_t(values.size());
  at = std::clamp<int64_t>(at, 0, size);
  return std::span<const T>(values).subspan(at, std::clamp<int64_t>(count, 0, size - at));
}

}  // namespace

NmLogicEngine::NmLogicEngine(const NmResource& resource, int correction)
    : ink_shift(resource.ink_shift),
      group_switch(resource.group_switch),
      step_filter(resource.step_filter),
      resource_(resource),
      correction_(correction),
      marks_(resource.group_nozzles, resource.group_overlaps) {
  if (corrects())
    for (const int distance : resource.row_distances)
      distance_base_ = std::max<int64_t>(distance_base_, distance);
}

int NmLogicEngine::RowPosition(uint8_t code) const {
  const auto codes = std::span(resource_.row_codes).first(resource_.ink_positions);
  const auto found = std::find(codes.begin(), codes.end(), code);
  return found == codes.end() ? -1 : int(found - codes.begin());
}

// The feed correction in lines: full for the row at the head's top, nothing for the one farthest from it.
int64_t NmLogicEngine::CorrectionShift(int layout_row) const {
  if (!corrects()) return 0;
  constexpr int kMicrometresPerInch = 25400;
  const auto& distances = resource_.row_distances;
  const int64_t distance = size_t(layout_row) < distances.size() ? distances[layout_row] : 0;
  const int64_t tenths = correction_ * (distance_base_ - distance) * 10 / distance_base_ *
                         resource_.resolution_y / kMicrometresPerInch;
  return (tenths + (correction_ > 0 ? 5 : -5)) / 10;
}

void NmLogicEngine::ShiftRows(const NmRowShifts& shifts) {
  const size_t rows = resource_.nozzle_offsets.size();
  const auto highest = [&] {
    int64_t offset = 0;
    for (size_t row = 0; row < rows; ++row) offset = std::max<int64_t>(offset, RowOffset(int(row)));
    return offset;
  };
  row_shifts_.clear();
  shifted_lines_ = -highest();
  std::vector<int> moved(rows);
  for (size_t row = 0; row < rows; ++row) {
    const uint8_t* codes_end = shifts.codes + shifts.count;
    const ptrdiff_t i = std::find(shifts.codes, codes_end, resource_.row_codes[row]) - shifts.codes;
    if (i == shifts.count || shifts.units[i] == 0) continue;
    const int64_t tenths = int64_t{shifts.distances[i]} * resource_.resolution_y * 10 / shifts.units[i];
    moved[row] = int((tenths + (tenths >= 0 ? 5 : -5)) / 10);
  }
  int lowest = INT32_MAX;
  for (size_t row = 0; row < rows; ++row)
    lowest = std::min(lowest, moved[row] + resource_.nozzle_offsets[row]);
  for (int& lines : moved) lines -= lowest;
  row_shifts_ = std::move(moved);
  shifted_lines_ += highest();
}

void NmLogicEngine::StartPage(int64_t length, std::span<const uint8_t> ink_codes) {
  NmCheck(!resource_.modes.empty(), 30811);
  scan_ = 0;
  inks_.clear();
  rows_.clear();
  for (size_t i = 0; i < ink_codes.size(); ++i) {
    Ink ink{ink_codes[i], int(i), 0, 0, {}};
    uint8_t code = ink.code;
    if (resource_.has(kNmUnitPositions)) {  // inks that share a nozzle row
      const auto& positions = resource_.positions;
      const size_t at =
          std::find(positions.inks.begin(), positions.inks.end(), code) - positions.inks.begin();
      NmCheck(at < positions.inks.size(), 10122);
      code = positions.rows[at];
      ink.shift = positions.shifts[at];
      ink.row =
          int(std::find_if(rows_.begin(), rows_.end(), [&](const auto& row) { return row.code == code; }) -
              rows_.begin());
    }
    if (size_t(ink.row) == rows_.size()) {
      const int position = RowPosition(code);
      NmCheck(position >= 0, resource_.has(kNmUnitSubRows) ? 10119 : 30812);
      rows_.push_back({code, position, 0, 0, {}});
    }
    const int at = RowPosition(ink.code);
    ink.steps_row = at < 0 ? 0 : resource_.ink_positions - 1 - at;
    auto& along = rows_[ink.row].inks;
    const auto further = [&](int other) { return inks_[other].shift > ink.shift; };
    along.insert(std::find_if(along.begin(), along.end(), further), int(i));
    inks_.push_back(std::move(ink));
  }

  std::vector<int> sorted;
  smallest_negated_offset_ = 0;
  for (NmNozzleRow& row : rows_) {
    const int offset = RowOffset(row.position);
    sorted.push_back(offset);
    smallest_negated_offset_ = std::min<int64_t>(smallest_negated_offset_, -offset);
    row.offset = CorrectionShift(row.position) - offset;
  }
  std::sort(sorted.begin(), sorted.end());
  sorted.erase(std::unique(sorted.begin(), sorted.end()), sorted.end());
  const auto by_offset = [](const NmNozzleRow& a, const NmNozzleRow& b) { return a.offset < b.offset; };
  const int64_t lowest = std::max_element(rows_.begin(), rows_.end(), by_offset)->offset;
  for (NmNozzleRow& row : rows_) {
    row.offset -= lowest;
    row.rank = int(std::lower_bound(sorted.begin(), sorted.end(), RowOffset(row.position)) - sorted.begin());
  }

  const auto reach = [&](const Ink& ink) {
    return rows_[ink.row].offset + int64_t{ink.shift} * first_pitch();
  };
  const auto less = [&](const Ink& a, const Ink& b) { return reach(a) < reach(b); };
  largest_reach_ = int(std::max_element(inks_.begin(), inks_.end(), less) - inks_.begin());
  smallest_reach_ = int(std::min_element(inks_.begin(), inks_.end(), less) - inks_.begin());
  const Ink& smallest = inks_[smallest_reach_];
  reach_ = {length, std::min_element(rows_.begin(), rows_.end(), by_offset)->offset,
            rows_[smallest.row].offset, smallest.shift};
}

int64_t NmLogicEngine::LowestRow() const {
  if (resource_.top_offset_kind != kTopOffsetByRows) return 0;
  if (!resource_.has(kNmUnitPositions)) return smallest_negated_offset_ - reach_.smallest_offset;
  const auto& positions = resource_.positions;
  int64_t highest = 0;
  for (size_t i = 0; i < positions.rows.size(); ++i) {
    const int at = RowPosition(positions.rows[i]);
    if (at >= 0) highest = std::max(highest, int64_t{first_pitch()} * positions.shifts[i] - RowOffset(at));
  }
  const Ink& ink = inks_[largest_reach_];
  return highest - rows_[ink.row].offset - int64_t{first_pitch()} * ink.shift;
}

int16_t NmLogicEngine::PlaneGroup(const Ink& ink, int step) const {
  return step_filter.Drops(ink.code, step) ? -1 : resource_.ink_steps.rows[ink.steps_row].values[step];
}

void NmLogicEngine::MakePlan(int slot, int64_t shift) {
  plan_ = NmPlan(resource_, slot, reach_, shift);
  const NmTblNozzleMask& table = resource_.ink_steps;
  for (Ink& ink : inks_) {
    ink.plane_groups.clear();
    if (!table.enabled || table.steps < 1 || size_t(ink.steps_row) >= table.rows.size()) continue;
    for (int n = 0; n < plan_.nozzles; ++n)
      ink.plane_groups.push_back(PlaneGroup(ink, table.StepOfNozzle(ink.steps_row, n)));
  }
}

int64_t NmLogicEngine::FirstScan() {
  MakePlan();
  NmCheck(Compute(scan_), 30807);
  return position_;
}

bool NmLogicEngine::NextScan(int64_t& position) {
  if (scan_ >= plan_.scans() || ++scan_ == plan_.scans()) return false;
  NmCheck(Compute(scan_), 30804);
  position = position_;
  return true;
}

int64_t NmLogicEngine::Replan(int slot, int64_t value) {
  constexpr int kBottomSlot = 3;
  NmCheck(slot <= kBottomSlot, 30832);
  if (slot == kNmLongerPage) {
    reach_.length = value;
    MakePlan();
  } else if (slot == kBottomSlot) {
    reach_.length = page_bottom_;
    MakePlan(slot, std::max<int64_t>(rule_shift_, 0));
  } else {
    scan_ = 0;
    rule_shift_ = value;
    MakePlan(slot, value);
  }
  NmCheck(Compute(scan_), 30805);
  return position_;
}

bool NmLogicEngine::ResetPageLength(int64_t length, int64_t& position) {
  reach_.length = length;
  MakePlan();
  const bool beyond = scan_ >= plan_.scans();
  NmCheck(Compute(beyond ? plan_.scans() - 1 : scan_), 30823);
  position = position_;
  return !beyond;
}

bool NmLogicEngine::Compute(int64_t scan) {
  fold_shift_ = 0;
  NmScanMarks::SelectNozzle select;
  if (plan_.mode->flags & kNmModeWindows && resource_.ink_steps.enabled) {
    for (Ink& ink : inks_) std::fill(ink.plane_groups.begin(), ink.plane_groups.end(), 0);
    select = [this](int nozzle, const NmNozzle& marked) { SelectNozzle(nozzle, marked); };
  }
  const bool folded = plan_.mode->flags & kNmModeFolded;
  if (folded ? !ComputeFolded(scan) : !marks_.Mark(plan_, scan, select)) return false;
  if (!folded) FitPrintingRange();
  position_ = Position();
  return true;
}

int64_t NmLogicEngine::Position() const { return marks_.head_position + UnusedLines(); }

int64_t NmLogicEngine::GroupLines(int group) const {
  const auto& offsets = marks_.group_offsets;
  return int64_t{offsets[std::abs(group) % offsets.size()]} * first_pitch();
}

// Window modes: which of a row's inks the nozzle prints follows from its place among the shared lines. The
// second side's lines come after the first side's.
void NmLogicEngine::SelectNozzle(int nozzle, const NmNozzle& marked) {
  for (size_t i = 0; i < inks_.size(); ++i) {
    Ink& ink = inks_[i];
    if (ink.plane_groups.empty()) continue;
    const NmMaskDefinition* mask = mask_of ? mask_of(marked.mask_id, int(i)) : nullptr;
    const int position = marked.index + (mask && marked.kind == kNmSide2 ? mask->rows : 0);
    std::span<const int16_t> thresholds;
    if (mask) thresholds = mask->values;
    ink.plane_groups[nozzle] = PlaneGroup(ink, resource_.ink_steps.StepAt(thresholds, position));
  }
}

// Scans above and below the body print with the body's pattern, but stand where their own rules put the head.
bool NmLogicEngine::ComputeFolded(int64_t scan) {
  const int64_t cycle = resource_.fold_cycle, body_start = plan_.StageEnd(kNmStageEntry),
                body_end = plan_.StageEnd(kNmStageBody);
  NmCheck(cycle >= 1, 30813);
  int64_t pattern = scan;
  if (scan < body_start) pattern = body_start + cycle - (body_start - scan) % cycle;
  if (scan >= body_end) pattern = body_start + (scan - body_start) % cycle;
  if (scan >= plan_.scans() || !marks_.Mark(plan_, pattern)) return false;
  if (scan >= body_start && scan < body_end) return true;
  marks_.side1_scan += scan - pattern;
  marks_.side2_scan += scan - pattern;

  const NmPlannedRule& body = *plan_.Find(kNmBody);
  int64_t along_body = 0;
  if (scan >= body_end) {
    along_body = body.Position(scan - body_start);
  } else {
    const int64_t before = body_start - scan, cycles = before / body.cycle();
    NmScan back(body);
    for (int64_t i = before % body.cycle(); i > 0; --i) back.Back();
    along_body = back.position - cycles * body.cycle_feed;
  }

  const int64_t lead_in = plan_.lengths[kNmStageLeadIn], tail = plan_.lengths[kNmStageTail];
  const struct {
    int code;
    int64_t first;
  } own = scan < lead_in           ? decltype(own){kNmLeadIn, 0}
          : scan < body_start      ? decltype(own){kNmEntry, lead_in}
          : scan < body_end + tail ? decltype(own){kNmTail, body_end}
                                   : decltype(own){kNmLeadOut, body_end + tail};
  const NmPlannedRule* rule = plan_.Find(own.code);
  if (!rule) return false;
  const int64_t position = rule->Position(scan - own.first), pitch = plan_.mode->pitch;
  if ((along_body - position) % pitch) return false;
  marks_.head_position = position;
  fold_shift_ = (along_body - position) / pitch;
  return true;
}

// The rules widen the printing range for themselves; in the end it runs from the first nozzle with work to
// the last.
void NmLogicEngine::FitPrintingRange() {
  const auto works = [&](int nozzle) { return marks_.nozzles[nozzle].kind != kNmIdle; };
  NmRange& range = marks_.printing;
  const int count = int(marks_.nozzles.size());
  range.first = std::clamp(range.first, 0, count);
  range.end = std::clamp(range.end, 0, count);
  int first = range.first, end = range.end;
  if (!range.empty()) {
    while (first < range.end && !works(first)) ++first;
    while (end > range.first && !works(end - 1)) --end;
  }
  if (first == range.first)
    while (first > 0 && works(first - 1)) --first;
  if (end == range.end)
    while (end < count && works(end)) ++end;
  range = {first, end};
}

NmGroupView NmLogicEngine::QueryGroup(int group, int ink_index) const {
  const Ink& ink = inks_[ink_index];
  const uint8_t code = inks_[std::min<size_t>(ink.row, inks_.size() - 1)].code;
  const int asked = group, groups = resource_.groups();
  const int64_t pitch = plan_.mode->pitch;
  int64_t line = marks_.head_position + rows_[ink.row].offset;
  if (group_switch.active()) {
    const int value = group_switch.ValueByInk(code), moved = group_switch.Selected() - value;
    line += (moved >= 0 ? 1 : -1) * int64_t{marks_.group_offsets[std::abs(moved) % groups]} * pitch;
    group = ((value + group) % groups + groups) % groups;
  }

  const int length = resource_.group_nozzles[group], offset = marks_.group_offsets[group];
  const NmGroupEntry& entry = marks_.groups[group];
  const bool last = group + 1 == groups;
  const int begin = group == 0 ? 0 : entry.nozzles.first;
  const int64_t end = last ? offset + length : marks_.groups[group + 1].nozzles.end;

  NmGroupView view;
  view.value_a = entry.value_a;
  view.value_b = entry.value_b;
  view.odd = marks_.odd;
  view.first_line = line + pitch * offset;

  // Nozzles outside the page stay idle.
  const auto nozzle_at = [&](int64_t page_line) {
    return std::clamp<int64_t>(NmDivideUp(page_line - line, pitch), 0, std::max<int64_t>(end, 0));
  };
  const int64_t moved = ink.shift + fold_shift_;
  int64_t first = std::max(nozzle_at(0), moved + marks_.printing.first);
  const int64_t stop = std::min(nozzle_at(reach_.length), moved + marks_.printing.end);
  if (first < end && begin < stop && first < stop) {
    first = std::max<int64_t>({first, begin, offset});
    view.printing = {int(first - offset), int(std::clamp<int64_t>(stop - offset, 0, length))};
  }
  if (view.printing.empty()) view.printing = {};
  const int64_t column = first - moved;
  const int count = view.printing.size();
  if (count > 0) {
    view.nozzles = From(marks_.nozzles, column, count);
    view.plane_groups = From(ink.plane_groups, column, count);
    view.shift = ink_shift.Lookup(code, asked);
    if (view.printing.first < view.shift)
      view.shift = view.printing.first;
    else if (view.printing.end - view.shift > length)
      view.shift = view.printing.end - length;
    view.printing = Moved(view.printing, view.shift);
  }
  if (group > 0) {
    view.previous_overlap = Moved(entry.nozzles, offset + view.shift);
    view.previous_masks = From(marks_.overlaps[group - 1].mask_ids, entry.nozzles.first - offset);
  }
  if (!last) {
    const NmRange& next = marks_.groups[group + 1].nozzles;
    view.next_overlap = Moved(next, offset + view.shift);
    view.next_masks = From(marks_.overlaps[group].mask_ids, next.first - marks_.group_offsets[group + 1]);
  }
  return view;
}

bool NmLogicEngine::IsSpecialScan(int64_t scan) const {
  const auto& special = resource_.modes[0].special_scans;
  scan -= plan_.StageEnd(kNmStageExit);
  if (special.empty() || scan < 0) return false;
  const int64_t in_tail =
      std::count_if(special.begin(), special.end(), [](const auto& entry) { return entry.code == kNmTail; });
  const int64_t tail = plan_.lengths[kNmStageTail] + in_tail;
  const int64_t lead_out = plan_.lengths[kNmStageLeadOut] + int64_t(special.size()) - in_tail;
  const int code = scan < tail ? kNmTail : kNmLeadOut;
  if (scan >= tail) scan -= tail;
  if (code == kNmLeadOut && scan >= lead_out) return false;
  return std::any_of(special.begin(), special.end(),
                     [&](const auto& entry) { return entry.code == code && entry.index == scan; });
}

int NmLogicEngine::TotalNozzles() const {
  const auto sum = [](const std::vector<int>& values) {
    return std::accumulate(values.begin(), values.end(), 0);
  };
  return sum(resource_.group_nozzles) - sum(resource_.group_overlaps);
}

int64_t NmLogicEngine::HeadSpan() const {
  int64_t lowest = 0, highest = 0;
  for (int row = 0; row < resource_.ink_positions; ++row) {
    const int64_t shift = CorrectionShift(row) - RowOffset(row);
    highest = std::min(highest, shift);
    lowest = std::max(lowest, shift);
  }
  return lowest + int64_t{first_pitch()} * (TotalNozzles() - 1) - highest + 1;
}

int64_t NmLogicEngine::LinesOfBottom() const {
  constexpr std::pair<NmStage, int> kBottom[] = {
      {kNmStageExit, kNmExit}, {kNmStageTail, kNmTail}, {kNmStageLeadOut, kNmLeadOut}};
  int64_t lines = 0;
  for (const auto& [stage, code] : kBottom)
    if (plan_.lengths[stage] > 0)
      lines = std::max(lines, reach_.length - plan_.Find(code)->start + 2 * HeadSpan());
  return lines;
}

int64_t NmLogicEngine::UnusedLines() const {
  return group_switch.active() ? GroupLines(group_switch.Selected()) : 0;
}

bool NmLogicEngine::ModeCountsHead() const {
  return !resource_.modes.empty() && resource_.modes[0].flags & kNmModeShiftRange;
}

int64_t NmLogicEngine::ExtraHeadLines() const {
  return shifted_lines_ - (ModeCountsHead() ? UnusedLines() : 0);
}

int64_t NmLogicEngine::ModeHeadLines() const {
  return ModeCountsHead() ? resource_.modes[0].head_lines - UnusedLines() : 0;
}

}  // namespace qxhr
