// The logic engine: where the head stands in each scan of a page, and which raster lines each ink's nozzles
// print there. One engine per job. Its settings, the modes behind the first and the questions about a page
// are contract, though no page of this module's reaches them.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "nozzlemap/engine.h"
#include "nozzlemap/marks.h"
#include "nozzlemap/plan.h"
#include "nozzlemap/resource.h"

namespace qxhr {

// The nozzles of one ink in one group of the head, in the current scan. Nozzles count from the group's first.
struct NmGroupView {
  int value_a = 0;  // names the slice of the line that this scan prints
  int value_b = 0;
  bool odd = false;
  int64_t first_line = 0;  // raster line of the group's first nozzle
  NmRange printing;
  std::span<const NmNozzle> nozzles;      // the printing ones
  std::span<const int16_t> plane_groups;  // of the same, when the row prints several inks; negative: idle
  int shift = 0;                          // nozzles by which the range was moved
  // Nozzles shared with the neighbouring groups, and the mask id of each.
  NmRange previous_overlap, next_overlap;
  std::span<const int16_t> previous_masks, next_masks;
};

// A nozzle row that prints on the page.
struct NmNozzleRow {
  uint8_t code;
  int position;           // of the code in the layout's row codes
  int64_t offset = 0;     // lines against the lowest row, 0 or negative
  int rank = 0;           // by nozzle offset
  std::vector<int> inks;  // along the row
};

constexpr int kNmLongerPage = -1;

class NmLogicEngine {
 public:
  NmLogicEngine(const NmResource& resource, int correction);

  // Settings of a job, before its first page.
  void ShiftRows(const NmRowShifts& shifts);
  NmTblInkShift ink_shift;
  NmTblGroupSwitch group_switch;
  NmTblMaskFilter step_filter;

  // Prepares a page of raster lines; `ink_codes` as the layout names them.
  void StartPage(int64_t length, std::span<const uint8_t> ink_codes);
  void EndPage() { plan_ = {}; }
  int64_t FirstScan();               // answers the scan's position, like the others
  bool NextScan(int64_t& position);  // false: there was no further scan
  // Plans anew. kNmLongerPage: the page has `value` lines, and goes on from the current scan. Mode slots 0 to
  // 2: it begins again, with the rules of that mode `value` lines lower. Slot 3: it goes on in that mode, up
  // to the bottom that BottomStart found.
  int64_t Replan(int slot, int64_t value);
  // The same for a page whose end came early; false: the current scan lies beyond it.
  bool ResetPageLength(int64_t length, int64_t& position);

  NmGroupView QueryGroup(int group, int ink) const;
  int64_t position() const { return position_; }
  int64_t scan() const { return scan_; }
  const NmPlan& plan() const { return plan_; }
  const NmScanMarks& marks() const { return marks_; }
  bool IsSpecialScan(int64_t scan) const;  // a pass without dots

  int64_t TopOffset() const {  // raster line of the head before the first paper move
    return resource_.top_offset + LowestRow();
  }
  // Some printers count the head's lines from another nozzle row than the lowest one of the page.
  int64_t LowestRow() const;
  int64_t smallest_offset() const { return reach_.smallest_offset; }
  const std::vector<NmNozzleRow>& rows() const { return rows_; }
  int64_t HeadSpan() const;  // raster lines
  // What shifted rows add to the head, less the lines of groups that it doesn't use.
  int64_t ExtraHeadLines() const;
  int64_t ModeHeadLines() const;  // the same for what the first mode says of the head; 0: nothing
  int64_t shifted_lines() const { return shifted_lines_; }

  // At the page's end: where scans differ from those on a longer page. 0 when the body goes on to the end.
  int64_t LinesOfBottom() const;

  // Where the page would go on in the mode for its bottom: the line of the nozzle row furthest up, and how
  // far the lowest row is from the bottom.
  struct Bottom {
    int64_t position, distance;
  };
  Bottom BottomStart();

  // For questions about a page before it is printed. Each may fail for a mode that has no such scan.
  int64_t BodyExitFeed();
  int64_t BodyEndPosition();
  int64_t LimitPosition();  // INT32_MAX: none

  // Tells window modes which mask shares a nozzle's lines: its thresholds by mask id and ink, and its rows.
  using MaskOf = std::function<const NmMaskDefinition*(int mask_id, int ink)>;
  MaskOf mask_of;

 private:
  struct Ink {
    uint8_t code;
    int row;        // nozzle row
    int shift;      // nozzles
    int steps_row;  // of the ink steps
    // By nozzle, which of the row's inks it prints; negative: none. Empty without ink steps.
    std::vector<int16_t> plane_groups;
  };

  int RowPosition(uint8_t code) const;  // in the layout's row codes, -1: absent
  int64_t CorrectionShift(int layout_row) const;
  bool corrects() const { return resource_.has(kNmUnitCorrection) && correction_ != 0; }
  int first_pitch() const { return resource_.modes.empty() ? 0 : resource_.modes[0].pitch; }
  int TotalNozzles() const;
  int64_t GroupLines(int group) const;  // from the head's first nozzle to the group's
  int64_t UnusedLines() const;          // to the first group that the host uses
  bool ModeCountsHead() const;
  int RowOffset(int position) const {  // lines, by position in the row codes
    return resource_.nozzle_offsets[position] + (row_shifts_.empty() ? 0 : row_shifts_[position]);
  }
  int16_t PlaneGroup(const Ink& ink, int step) const;
  void MakePlan(int slot = 0, int64_t shift = 0);
  bool Compute(int64_t scan);
  bool ComputeFolded(int64_t scan);
  void FitPrintingRange();
  int64_t Position() const;
  void SelectNozzle(int nozzle, const NmNozzle& marked);
  template <class Question>
  int64_t AtScan(int64_t scan, int error, Question question);

  const NmResource& resource_;
  int correction_;
  int64_t distance_base_ = 1;
  std::vector<Ink> inks_;
  std::vector<NmNozzleRow> rows_;
  std::vector<int> row_shifts_;  // by position in the row codes; empty until the host sets them
  int64_t shifted_lines_ = 0;    // by which they make the head longer
  int64_t smallest_negated_offset_ = 0;
  int largest_reach_ = 0, smallest_reach_ = 0;  // inks
  NmPageReach reach_;
  NmPlan plan_;
  NmScanMarks marks_;
  int64_t scan_ = 0, position_ = 0;
  int64_t fold_shift_ = 0;                    // nozzles
  int64_t rule_shift_ = 0, page_bottom_ = 0;  // lines, for Replan
};

}  // namespace qxhr
