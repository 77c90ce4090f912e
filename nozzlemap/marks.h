// What every nozzle of the head does in one scan: the plan's rules applied, stage by stage, so that each line
// of the page is printed once, or by two scans that share its dots.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "nozzlemap/plan.h"

namespace qxhr {

enum NmNozzleKind : uint8_t {
  kNmIdle = 0,
  kNmWholeLine = 1,
  kNmSide1 = 2,
  kNmSide2 = 3,
  kNmSideByValues = 5,  // side 1 when the group's values A and B are equal, else side 2
  kNmExitSide1 = 6,
  kNmExitSide2 = 7
};

struct NmNozzle {
  NmNozzleKind kind = kNmIdle;
  int16_t group_code = 0;  // of the rule that marked it
  int16_t mask_id = -1;
  int32_t index = 0, run = 0;  // its place in the rule's nozzle range, and that range's length
};

// What the last rule that spoke for a head group said.
struct NmGroupEntry {
  int value_a = 0, value_b = 0;
  NmRange nozzles;  // that it shares with the group before, in head nozzles
};

class NmScanMarks {
 public:
  // Nozzles that two neighbouring groups share, in head nozzles, and the mask of each.
  struct Overlap {
    NmRange nozzles;
    std::vector<int16_t> mask_ids;
  };
  // Window modes choose each nozzle's ink step.
  using SelectNozzle = std::function<void(int nozzle, const NmNozzle& marked)>;

  NmScanMarks() = default;
  NmScanMarks(const std::vector<int>& group_nozzles, const std::vector<int>& group_overlaps);

  // False: the scan lies beyond the plan. The result depends on plan and scan alone.
  bool Mark(const NmPlan& plan, int64_t scan, const SelectNozzle& select = {});

  std::vector<NmNozzle> nozzles;
  NmRange printing;           // nozzles that print; empty when first is not below end
  int64_t head_position = 0;  // raster line of nozzle 0
  std::vector<NmGroupEntry> groups;
  std::vector<int> group_offsets;          // head nozzle at which each group begins
  std::vector<Overlap> overlaps;           // between a group and the next
  bool odd = false;                        // parity of the scan, for masks that alternate
  int64_t side1_scan = 0, side2_scan = 0;  // what the masks' phases count by

 private:
  struct Handler;
  struct Projection {
    NmRange clipped;
    int skipped;  // nozzles of the range above nozzle 0
    int run;
  };
  static const Handler kHandlers[];
  static constexpr int64_t kNotReported = INT64_MIN;  // small negative numbers are scans of the lead-in

  // The body rule and the rule that shares its lines, as rules of types 13 and 14 look for them.
  struct Partners {
    const NmPlannedRule *body = nullptr, *partner = nullptr;
  };
  Partners FindPartners(bool first_side) const;
  void Run(NmStage stage);
  void FinishStage(NmStage stage, int64_t scan);
  bool IsOdd(int64_t scan) const;

  // Own scans.
  void MarkOwnScan(const NmPlannedRule& rule, int kind);
  void MarkExitAlternative(const NmPlannedRule& rule, int kind);
  void MarkLeadOutScan(const NmPlannedRule& rule, int);
  void MarkTailScan(const NmPlannedRule& rule, int);
  void MarkBodySplit(const NmPlannedRule& rule, int kind);
  void MarkGroupOverlap(const NmPlannedRule& rule, int inherit);
  void SpreadGroupValues(const NmPlannedRule&, int);
  // Lines that other scans of a rule print, too.
  void ClearAhead(const NmPlannedRule& rule, int);
  void MarkSide(const NmPlannedRule& rule, int kind);
  void MarkSideLater(const NmPlannedRule& rule, int);
  void MarkStageScan(const NmPlannedRule& rule, int kind);
  void MarkBodySide(const NmPlannedRule& rule, int kind);
  void MarkSharedAny(const NmPlannedRule& rule, int);
  void MarkSharedExit(const NmPlannedRule& rule, int);
  void MarkSharedLeadOut(const NmPlannedRule& rule, int);
  void MarkExitSide(const NmPlannedRule& rule, int kind);
  void MarkTailSide(const NmPlannedRule& rule, int);
  void MarkLeadOutSplit(const NmPlannedRule& rule, int);
  // Window modes.
  void MarkWindows(int64_t scan, const SelectNozzle& select);
  void MarkWindowScan(const NmPlannedRule& rule, int kind, int64_t scan, const SelectNozzle& select);

  void Widen(NmRange range);
  void Put(int nozzle, int kind, int index, int run, const NmPlannedRule& rule, int mask_id);
  int64_t span() const { return int64_t{plan_->mode->pitch} * (int64_t(nozzles.size()) - 1); }
  int64_t LastMarkedLine(const NmPlannedRule& rule) const;
  bool IsAligned(int64_t position) const { return (position - head_position) % plan_->mode->pitch == 0; }
  bool IsInReach(const NmPlannedRule& rule) const;
  Projection Project(NmRange range, int64_t position) const;
  void Report(int kind, int64_t scan);
  template <class Visit>
  void ForAlignedScans(const NmPlannedRule& rule, int64_t beyond, int64_t until, Visit visit) const;
  template <class Change>
  void ForShared(const NmPlannedRule& rule, int64_t until, int64_t scans, bool by_lead_out_rows,
                 Change change);

  const NmPlan* plan_ = nullptr;
  int64_t scan_ = 0;        // of the page
  int64_t stage_scan_ = 0;  // of its stage
  NmRange skip_;            // lead-out with a skip table: nozzles that are left out, and how many make a run
  int skip_run_ = 0;
};

}  // namespace qxhr
