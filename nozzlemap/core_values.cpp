// The core job's answers to NM_GetValue and what NM_SetValue changes in it.
#include <algorithm>

#include "nozzlemap/core_job.h"
#include "nozzlemap/record_writer.h"

namespace qxhr {

// The resolutions, the slices and the first pair of off-areas are narrowed to 16 bits; the
// off-areas go out in 32 bits as well. net_length takes the resource's margins as they stand, not
// clamped at zero and without margins set by the host: 100 lines with margins of 3 and 5 give 92.
NmGeometry NmCoreJob::Geometry() const {
  NmGeometry g{};
  g.resolution_x = int16_t(resource_.resolution_x);
  g.resolution_y = int16_t(resource_.resolution_y);
  g.head_unit = int16_t(head_unit());
  g.command_resolution_x = int16_t(resource_.commands.resolution_x);
  g.command_resolution_y = int16_t(resource_.commands.resolution_y);
  g.slices = int16_t(resource_.slices);
  g.head_lines = head_lines();
  g.net_length = int32_t(int64_t{setup_.length} - resource_.bottom_margin - resource_.top_margin);
  g.offarea_top = int16_t(offarea_top_);
  g.offarea_bottom = int16_t(offarea_bottom_);
  g.offarea_top32 = offarea_top_;
  g.offarea_bottom32 = offarea_bottom_;
  g.top_margin = resource_.top_margin;
  g.bottom_margin = resource_.bottom_margin;
  return g;
}

// Turns window lines into page lines: with a top margin of 10 and needed_lines_ at 5, needed_line
// is 15. The scan position gets the top margin added only when the margins are the host's.
NmScanState NmCoreJob::ScanState() const {
  const int32_t top = top_margin(), host_top = host_margins() ? top : 0;
  const int step = resource_.sub_rows * logic_.plan().mode->pitch;
  return {int32_t(scan_position_ - logic_.TopOffset() + host_top), int32_t(top + needed_lines_),
          int32_t(resource_.flags >> 14 & 1), int16_t(step)};
}

void NmCoreJob::GetValue(int32_t kind, void* record) {
  const bool open = state_ == kNmJobOpen || state_ == kNmPageOpen, page = state_ == kNmPageOpen;
  const int32_t host_top = host_margins() ? top_margin() : 0;
  // The version is checked before the state, so a kind too new for the job answers 10105 like an
  // unknown one, even when the state is wrong as well.
  const auto check = [&](bool allowed, uint32_t since = 0) {
    NmCheck(setup_.version >= since, 10105);
    NmCheck(allowed, 10504);
  };
  // StartMode() is called for its refusal and its result is dropped. It runs first, so where both
  // checks would fail its code is answered instead of 62.
  const auto check_start = [&] {
    queries_.StartMode();
    NmCheck(!resource_.has(kNmUnitRescan), 62);
  };
  const auto answer = [&](int64_t value) { *static_cast<int32_t*>(record) = int32_t(value); };
  switch (kind) {
    case kNmZeroStartJob:
      check(open);
      check_start();
      return queries_.StartJob(*static_cast<NmStartPosition*>(record), top_margin());
    case kNmZeroStartPage:
      check(page);
      check_start();
      return queries_.StartPage(*static_cast<NmStartPosition*>(record));
    // A failed page doesn't prevent this answer, a failed job does.
    case kNmMinimumLength:
      check(state_ != kNmJobFailed);
      return answer(queries_.MinimumLength());
    case kNmSwitchingPosition:
      check(page);
      return queries_.SwitchingPosition(*static_cast<NmSwitchingPosition*>(record), top_margin(), host_top);
    case kNmUseHead:
      check(open);
      return queries_.UseHead(*static_cast<NmUseHead*>(record));
    case kNmReportedPosition:
      check(open);
      // -1 still passes, anything lower is refused. A reported position of 40 under a host margin
      // of 10 is answered as 50.
      NmCheck(resource_.reported_position > -2, 30829);
      return answer(int64_t{resource_.reported_position} + host_top);
    case kNmGeometry:
      check(open, kNmVersion16);
      *static_cast<NmGeometry*>(record) = Geometry();
      return;
    case kNmScanState:
      check(page, kNmVersion16);
      // Passes without dots count too, so even a blank first scan ends the time for this question.
      NmCheck(scan_count_ == 0, 10601);
      *static_cast<NmScanState*>(record) = ScanState();
      return;
    case kNmOutputLineBytes:
      check(page, kNmVersion16);
      return answer(buffer_->line_bytes());
    case kNmScanCount:
      check(open, kNmVersion16);
      return answer(logic_.plan().scans());
    default:
      throw NmError(10105);
  }
}

void NmCoreJob::SetPageLength(int32_t length) {
  // Both conditions are checked before anything changes, so a refused length leaves the page open
  // as it was. A failure further down marks the page as failed, because the scan logic may have
  // been changed by then.
  NmCheck(length >= queries_.MinimumLength() && PageLines(length) > 0, 10127);
  OrState(kNmPageFailed, [&] {
    scans_ended_ = !logic_.ResetPageLength(PageLines(length), scan_position_);
    page_lines_ = PageLines(length);
    // Comes last, when the scan logic and page_lines_ both have the new length.
    UpdateNeededLines();
  });
}

void NmCoreJob::SetValue(int32_t kind, const void* record) {
  const bool open = state_ == kNmJobOpen || state_ == kNmPageOpen;
  switch (kind) {
    case kNmUnitRaster:
      NmCheck(open, 10505);
      NmCheck(NmValueOf<int32_t>(record) != 0, 10126);
      queries_.unit_raster = NmValueOf<int32_t>(record);
      return;
    case kNmPageLength:
      NmCheck(state_ == kNmPageOpen && scan_count_ == 0, 10505);
      return SetPageLength(NmValueOf<int32_t>(record));
    case kNmMargins: {
      const auto margins = NmValueOf<NmMargins>(record);
      // The host may set margins only where neither margin of the resource is above zero;
      // otherwise the resource's margins are in force.
      NmCheck(setup_.version >= kNmVersion15 && host_margins(), 10106);
      NmCheck(state_ == kNmJobOpen, 10505);
      // Computed in 64 bits so that large margins can't overflow. A length of 50 with margins of
      // 10 and 5 leaves 35 lines.
      const int64_t lines = int64_t{setup_.length} - margins.top - margins.bottom;
      NmCheck(margins.top >= 0 && margins.bottom >= 0 && lines >= queries_.MinimumLength(), 10106);
      margins_ = margins;
      return;
    }
    case kNmWriterFlags: {
      const auto flags = NmValueOf<NmWriterFlags>(record);
      NmCheck(setup_.version >= kNmVersion15, 10106);
      NmCheck(state_ == kNmJobOpen, 10505);
      writer_->suppress = flags.suppress;
      writer_->keep_blank_lines = flags.keep_blank_lines != 0;
      return;
    }
    case kNmBindBuffers:
      NmCheck(setup_.version >= kNmVersion16, 10106);
      NmCheck(open, 10504);
      // The cast relies on writer_ being an NmRecordWriter in a job with kNmRecords. Other jobs
      // accept the call and nothing happens.
      if (records())
        static_cast<NmRecordWriter&>(*writer_).BindBuffers(*static_cast<const NmHostBuffers*>(record));
      return;
    default:
      throw NmError(10106);
  }
}

}  // namespace qxhr
