/*
 * Prints pages scan by scan: lines go into a buffer, and a scan is written as soon as the lines it
 * needs have arrived. DrawData adds lines one at a time and lets RunScans compare window_lines_
 * with needed_lines_; after a scan the plan in logic_ gives the next position. state_ enforces the
 * order StartPage, DrawData, EndPage, and after a failed band just EndPage is accepted. EndPage
 * adds blank lines to bring out remaining scans. The resource, buffer and writer are built once
 * and serve the job's later pages.
 */
#include "nozzlemap/core_job.h"

#include <algorithm>

#include "nozzlemap/record_writer.h"

namespace qxhr {
namespace {

constexpr uint32_t kNoVersion = UINT32_MAX;
constexpr int kSettingNotApplied = 10131, kSettingWithoutValue = 10132;

}  // namespace

// Members are initialized in the order of their declaration, so setup_ must stay declared before
// resource_, and resource_ before the members built from it.
NmCoreJob::NmCoreJob(NmJobSetup setup)
    : setup_(std::move(setup)),
      resource_(NmReadResource(setup_.environment.resource(kNmHeadItem), setup_.unit, setup_.paper_source)),
      logic_(resource_, setup_.correction),
      masks_(resource_),
      queries_(resource_, logic_) {
  logic_.mask_of = [this](int mask_id, int ink) { return masks_.Definition(mask_id, ink); };
  // Must come before the buffer is made and the off-areas are computed, since both ask logic_ for
  // line counts. A setting that can't be applied gets its code in its status, and the job still
  // starts.
  for (NM_EXPARAM& param : setup_.exparams) param.status = ApplySetting(param);
  const NmTblNozzleMask& table = resource_.ink_steps;
  const NmRasterBuffer::Setup lines{setup_.h_size,
                                    table.substitution ? resource_.ink_positions : setup_.ink_num,
                                    table.substitution ? table.steps : 1, head_lines(), records()};
  buffer_ = NmAllocating(60302, [&] { return std::make_unique<NmRasterBuffer>(resource_, lines); });
  if (records()) {
    const auto& groups = resource_.group_nozzles;
    // The grid has to hold the group with the most nozzles: 640 nozzles in 2 sub-rows need 320
    // rows.
    const int rows = *std::max_element(groups.begin(), groups.end()) / resource_.sub_rows;
    writer_ = std::make_unique<NmRecordWriter>(
        setup_.environment, resource_.commands,
        NmRecordWriter::Grid{resource_.groups(), buffer_->inks() * (table.two_rows ? 2 : 1),
                             resource_.sub_rows, rows, buffer_->line_bytes()});
  } else {
    writer_ = std::make_unique<NmCommandWriter>(setup_.environment, resource_.commands);
  }
  output_ = std::make_unique<NmScanOutput>(resource_, logic_, *buffer_, masks_, *writer_, records());
  const auto in_head_units = [&](int32_t length) {
    return int32_t(int64_t{length} * head_unit() / resource_.length_unit);
  };
  offarea_top_ = in_head_units(resource_.top_off);
  offarea_bottom_ = int32_t(in_head_units(resource_.bottom_off) + logic_.shifted_lines());
}

// No version of the interface lets a host set those of kNoVersion.
int NmCoreJob::ApplySetting(const NM_EXPARAM& param) {
  constexpr struct {
    int32_t id;
    uint32_t since;
  } kSettings[] = {{kNmWorkValue, kNoVersion},
                   {kNmInkShifts, kNmVersion16},
                   {kNmUsedGroups, kNmVersion16},
                   {kNmStepFilter, kNoVersion},
                   {kNmRowShifts, kNoVersion}};
  // A setting newer than the host's version is treated like an unknown one, so the host learns of
  // it through kSettingNotApplied.
  const auto known = std::find_if(std::begin(kSettings), std::end(kSettings), [&](const auto& setting) {
    return setting.id == param.id && setup_.version >= setting.since;
  });
  if (known == std::end(kSettings)) return kSettingNotApplied;
  if (!param.value) return kSettingWithoutValue;

  switch (param.id) {
    case kNmWorkValue:  // nothing depends on it
      return NmValueOf<int16_t>(param.value) > 0 ? 0 : 140106;
    case kNmStepFilter:
      logic_.step_filter.selected = NmValueOf<int16_t>(param.value);
      return 0;
    case kNmRowShifts: {
      const auto shifts = NmValueOf<NmRowShifts>(param.value);
      if (shifts.count < 0 || !shifts.codes || !shifts.distances || !shifts.units)
        return kSettingWithoutValue;
      logic_.ShiftRows(shifts);
      return 0;
    }
    case kNmUsedGroups: {
      const auto used = NmValueOf<NmUsedGroups>(param.value);
      if (!used.groups || used.count < 0) return kSettingWithoutValue;
      // Without group switching the setting is accepted but has no effect.
      if (logic_.group_switch.enabled)
        logic_.group_switch.SetKindOffsets(used.kind, {used.groups, size_t(used.count)});
      return 0;
    }
    // Just kNmInkShifts can get here, because unknown settings have returned above.
    default: {
      const auto shifts = NmValueOf<NmInkShifts>(param.value);
      if (shifts.rows < 0 || shifts.groups < 0 || !shifts.numerators || !shifts.denominators)
        return kSettingWithoutValue;
      std::vector<NmTblInkShift::Source> sources;
      for (int row = 0; row < shifts.rows; ++row) {
        // The arrays are stored row by row: with 4 groups, row 1 begins at index 4. They are
        // copied into the sources.
        const int16_t *numerators = shifts.numerators + row * shifts.groups,
                      *denominators = shifts.denominators + row * shifts.groups;
        sources.push_back(
            {{numerators, numerators + shifts.groups}, {denominators, denominators + shifts.groups}});
      }
      logic_.ink_shift.Compute(sources);
      return 0;
    }
  }
}

int32_t NmCoreJob::head_lines() const {
  // At least 1, whatever the sum, as this sizes the buffer and tells how many lines a scan waits
  // for.
  return int32_t(std::max<int64_t>(resource_.head_lines + logic_.ExtraHeadLines(), 1));
}

void NmCoreJob::StartPage(const uint8_t* ink_codes) {
  // Outside the try block, so a call at the wrong time leaves the state alone. A failure inside it
  // fails the whole job, which then takes no further page.
  NmCheck(state_ == kNmJobOpen, 10501);
  state_ = kNmPageOpen;
  try {
    NmCheck(ink_codes != nullptr, 10114);
    OpenPage({ink_codes, size_t(setup_.ink_num)});
  } catch (...) {
    logic_.EndPage();
    state_ = kNmJobFailed;
    throw;
  }
}

void NmCoreJob::OpenPage(std::span<const uint8_t> plane_codes) {
  std::vector<NmInkPlane> planes;
  const std::vector<uint8_t> codes = MapPlanes(plane_codes, planes);
  page_lines_ = PageLines(resource_.PlannedLength(setup_.length));
  window_lines_ = scan_count_ = next_position_ = 0;
  scans_ended_ = page_extended_ = false;
  logic_.StartPage(page_lines_, codes);
  masks_.StartPage(codes);
  scan_position_ = logic_.FirstScan();
  UpdateNeededLines();

  output_->StartPage(std::move(planes));
  // Paper never moves back: a page whose first scan begins further up than the head stands is printed lower.
  feed_origin_ =
      paper_rest_ ? std::min(logic_.LowestRow() - *paper_rest_, scan_position_) : logic_.TopOffset();
  writer_->vertical_position = feed_origin_;
  writer_->pending_move = 0;
  feed_count_ = 0;
  AccumulateFeed();

  start_position_due_ = resource_.has(kNmUnitStartPosition);
  // The start position is either written with the page's start or held back until AddLine meets
  // the first line with data.
  const bool at_once = start_position_due_ && setup_.flags & kNmStartAtOnce;
  writer_->StartPage(scan_position_, at_once);
  start_position_due_ &= !at_once;
}

// Finds the ink codes by which the layout knows the page's planes. An ink can have two nozzle rows.
std::vector<uint8_t> NmCoreJob::MapPlanes(std::span<const uint8_t> plane_codes,
                                          std::vector<NmInkPlane>& planes) {
  const auto& known = resource_.ink_codes;
  const NmTblNozzleMask& table = resource_.ink_steps;
  std::vector<uint8_t> inks;
  for (size_t plane = 0; plane < plane_codes.size(); ++plane) {
    auto found = known.begin();
    for (int occurrence = 0; occurrence < (table.two_rows ? 2 : 1); ++occurrence, ++found) {
      // For two rows the search goes on behind the first match: code 2 in 1, 2, 1, 2 is found at 1
      // and 3. A code that occurs too seldom is refused.
      found = std::find(found, known.end(), plane_codes[plane]);
      NmCheck(found != known.end(), 10121);
      inks.push_back(resource_.mapped_codes[found - known.begin()]);
      planes.push_back({int(plane), plane_codes[plane]});
    }
  }
  if (!table.substitution) return inks;
  const auto row_codes = std::span(resource_.row_codes).first(resource_.ink_positions);
  // Kept as a member because AddLine looks up there where a host plane's line belongs.
  ink_map_ = table.MapInks(inks, std::vector<uint8_t>(row_codes.rbegin(), row_codes.rend()));
  planes.resize(ink_map_.colours.size());
  return ink_map_.colours;
}

void NmCoreJob::CheckBand(const NM_RASTERDATA& band) {
  // Bands may leave gaps, which DrawData fills with blank lines, but they can't go back over lines
  // already passed.
  NmCheck(band.p_buffers && band.v_size >= 1 && band.v_position >= next_position_, 10117);
  if (!endless()) {
    NmCheck(next_position_ < setup_.length, 10117);
    return;
  }
  const int64_t end = int64_t{band.v_position} + band.v_size - top_margin(),
                page = PageLines(resource_.PlannedLength(setup_.length));
  // More lines may follow: no scan must take the page's end into account yet.
  const int64_t lines = end + logic_.LinesOfBottom();
  if (lines <= page_lines_) return;
  NmCheck(page >= 1 && end <= INT32_MAX - int64_t{top_margin()}, 10117);
  // The page grows by whole planned lengths: with 6000 lines planned, a need of 6100 makes it
  // 12000. The cap keeps the sum with the top margin within 32 bits.
  page_lines_ = std::min<int64_t>(NmDivideUp(lines, page) * page, INT32_MAX - int64_t{top_margin()});
  page_extended_ = true;
  // New scans may exist on the longer page; RunScans replans before it writes the next one.
  scans_ended_ = false;
}

void NmCoreJob::DrawData(const NM_RASTERDATA& band) {
  NmCheck(state_ == kNmPageOpen, 10503);
  OrState(kNmPageFailed, [&] {
    CheckBand(band);
    const int64_t top = top_margin(), end = endless() ? page_lines_ : PageLines(setup_.length);
    AddBlankLines(std::min(band.v_position - top, page_lines_));
    for (int32_t i = 0; i < band.v_size; ++i) {
      const int64_t line = int64_t{band.v_position} + i - top;
      // Lines in the top margin or past the end are dropped without an error: with a margin of
      // 100, a band at 90 loses its first ten lines.
      if (line >= 0 && line < std::min(end, page_lines_)) AddLine(band.p_buffers[i], band);
    }
    next_position_ = int64_t{band.v_position} + band.v_size;
  });
}

void NmCoreJob::AddBlankLines(int64_t until) {
  while (window_lines_ < until) {
    buffer_->AddBlankLine(window_lines_++);
    RunScans();
  }
}

void NmCoreJob::AddLine(const uint8_t* data, const NM_RASTERDATA& band) {
  const NmTblNozzleMask& table = resource_.ink_steps;
  lines_.assign(size_t(buffer_->inks()) * (table.substitution ? table.steps : 1), nullptr);
  for (int ink = 0; ink < setup_.ink_num; ++ink) {
    size_t plane = ink;
    if (table.substitution) {
      const auto& place = ink_map_.places[ink];
      // Planes are ordered step by step: with 6 inks, column 2 of step 1 is plane 8. Planes that
      // no ink fills stay null.
      plane = place.column + size_t(place.step) * buffer_->inks();
    }
    lines_[plane] = data + int64_t{ink} * band.next_ink_offset;
  }
  const bool has_data = buffer_->AddLine(window_lines_++, lines_, band.row_bytes);
  if (start_position_due_ && has_data) {
    writer_->SetStartPosition(scan_position_);
    start_position_due_ = false;
  }
  RunScans();
}

void NmCoreJob::UpdateNeededLines() {
  needed_lines_ = scan_position_ + logic_.smallest_offset() + head_lines();
  // An endless page isn't limited while it is open, since more lines may come. EndPage sets
  // kNmJobOpen before it finishes the page, and from then on the known end counts here.
  if (!endless() || state_ == kNmJobOpen) needed_lines_ = std::min(needed_lines_, page_lines_);
}

// Writes every scan whose lines are there.
void NmCoreJob::RunScans() {
  while (window_lines_ >= needed_lines_ && !scans_ended_) {
    if (page_extended_) {
      page_extended_ = false;
      const int64_t position = logic_.Replan(kNmLongerPage, page_lines_);
      // Scans before the current position are already written, so a new plan may not go back
      // behind it. The loop then tests again, as the needed lines may have changed.
      NmCheck(position >= scan_position_, 10803);
      scan_position_ = position;
      UpdateNeededLines();
      continue;
    }
    if (!records() && logic_.IsSpecialScan(scan_count_)) {
      writer_->AdvancePass(false);
      ++scan_count_;
      continue;
    }
    output_->WriteScan();
    // Read before NextScan, which moves the plan on.
    const bool last = logic_.scan() >= logic_.plan().scans() - 1;
    scans_ended_ = !logic_.NextScan(scan_position_);
    ++scan_count_;
    UpdateNeededLines();
    if (records()) {
      if (logic_.IsSpecialScan(scan_count_)) {
        writer_->AdvancePass(last);
        ++scan_count_;
      }
      if (last)
        writer_->AdvancePass(true);
      else
        writer_->MoveVertical(logic_.position(), false);
    }
    AccumulateFeed();
    output_->NextScan();
  }
}

// Printers that count paper moves in units of their own get the sum of the units since the last move.
void NmCoreJob::AccumulateFeed() {
  if (!resource_.has(kNmUnitFeedUnits)) return;
  const int64_t resolution = resource_.resolution_y, position = logic_.position();
  // The first move is rounded up, later ones down: 3 lines at a resolution of 600 with 100 units
  // are 1 unit at first and 0 afterwards.
  const int64_t units =
      (position - feed_origin_) * resource_.feed_unit + (feed_count_ == 0 ? resolution - 1 : 0);
  // The feed values are taken in turn: with three of them, the fourth move uses the first again.
  writer_->pending_move +=
      units / resolution + resource_.feed_values[feed_count_ % int64_t(resource_.feed_values.size())];
  feed_origin_ = position;
  ++feed_count_;
}

void NmCoreJob::EndPage() {
  const NmState before = state_;
  NmCheck(before == kNmPageOpen || before == kNmPageFailed, 10502);
  // Set before the page is finished, because UpdateNeededLines depends on it. A page that failed
  // fails the job, so StartPage refuses the next one.
  state_ = before == kNmPageOpen ? kNmJobOpen : kNmJobFailed;
  const auto close = [&] {
    logic_.EndPage();
    margins_ = {};
  };
  try {
    if (before == kNmPageOpen) FinishPage();
  } catch (...) {
    close();
    throw;
  }
  close();
}

void NmCoreJob::FinishPage() {
  if (window_lines_ < page_lines_ && logic_.plan().lengths[kNmStageLeadOut] == 0) ShortenPage();
  OrState(kNmJobFailed, [&] {
    // Blank lines are limited to three head spans: with 2000 lines of 6000 and a span of 300,
    // filling stops at 2900.
    AddBlankLines(std::min(page_lines_, window_lines_ + 3 * logic_.HeadSpan()));
    if (endless()) UpdateNeededLines();
    RunScans();
  });
}

// A page that ends early need not be fed to its whole length.
void NmCoreJob::ShortenPage() {
  const int64_t minimum = PageLines(queries_.MinimumLength());
  NmCheck(minimum > 0, 10806);
  // The scans that are written must be those of the shorter page, too.
  const int64_t lines = std::max(window_lines_, minimum) + logic_.LinesOfBottom();
  if (lines >= page_lines_) return;
  scans_ended_ = !logic_.ResetPageLength(lines, scan_position_);
  page_lines_ = lines;
  UpdateNeededLines();
}

}  // namespace qxhr
