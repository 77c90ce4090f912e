// The core job: spreads the raster lines of a page over the nozzles and passes of an interleaving print head.
// It keeps the books of a page: which lines have come, which scan is next, and which lines that scan needs.
#pragma once

#include <algorithm>
#include <memory>

#include "common/print_heads.h"
#include "nozzlemap/commands.h"
#include "nozzlemap/engine.h"
#include "nozzlemap/logic.h"
#include "nozzlemap/masks.h"
#include "nozzlemap/queries.h"
#include "nozzlemap/raster_buffer.h"
#include "nozzlemap/resource.h"
#include "nozzlemap/scan_output.h"

namespace qxhr {

class NmCoreJob : public NmJob {
 public:
  explicit NmCoreJob(NmJobSetup setup);

  int32_t offarea_top() const { return offarea_top_; }
  int32_t offarea_bottom() const { return offarea_bottom_; }

  void StartPage(const uint8_t* ink_codes) override;
  void EndPage() override;
  void DrawData(const NM_RASTERDATA& band) override;
  void GetValue(int32_t kind, void* record) override;
  void SetValue(int32_t kind, const void* record) override;
  int64_t PaperRest() const override {
    return std::max<int64_t>(next_position_ - top_margin(), 0) + logic_.LowestRow() -
           writer_->vertical_position;
  }

 private:
  int ApplySetting(const NM_EXPARAM& param);
  std::vector<uint8_t> MapPlanes(std::span<const uint8_t> plane_codes, std::vector<NmInkPlane>& planes);
  void OpenPage(std::span<const uint8_t> plane_codes);
  void CheckBand(const NM_RASTERDATA& band);
  void AddLine(const uint8_t* data, const NM_RASTERDATA& band);
  void AddBlankLines(int64_t until);
  void FinishPage();
  void ShortenPage();
  void SetPageLength(int32_t length);
  void UpdateNeededLines();
  void RunScans();
  void AccumulateFeed();
  NmGeometry Geometry() const;
  NmScanState ScanState() const;

  int32_t head_lines() const;
  int32_t head_unit() const {
    return resource_.feed_values.empty() ? resource_.resolution_y : resource_.feed_unit;
  }
  bool host_margins() const { return resource_.top_margin <= 0 && resource_.bottom_margin <= 0; }
  // A page never has more lines than the host said: negative margins count as none.
  int32_t top_margin() const {
    return paper_rest_ ? 0 : std::max(host_margins() ? margins_.top : resource_.top_margin, 0);
  }
  int32_t bottom_margin() const {
    return std::max(host_margins() ? margins_.bottom : resource_.bottom_margin, 0);
  }
  int64_t PageLines(int64_t length) const { return length - top_margin() - bottom_margin(); }
  bool endless() const { return setup_.paper_source == kRollPaper; }
  bool records() const { return setup_.flags & kNmRecords; }

  NmJobSetup setup_;
  const NmResource resource_;
  NmLogicEngine logic_;
  NmMasks masks_;
  std::unique_ptr<NmRasterBuffer> buffer_;
  std::unique_ptr<NmCommandWriter> writer_;
  std::unique_ptr<NmScanOutput> output_;
  NmPageQueries queries_;
  int32_t offarea_top_ = 0, offarea_bottom_ = 0;
  NmMargins margins_{};  // of the next page, set by the host

  // The page. Window lines are those between the margins.
  int64_t page_lines_ = 0;    // in the window
  int64_t window_lines_ = 0;  // handed to the raster buffer so far
  int64_t needed_lines_ = 0;  // before the next scan can be written
  int64_t scan_position_ = 0;
  int64_t scan_count_ = 0;     // passes without dots included
  int64_t next_position_ = 0;  // page line that the next band must not precede
  bool scans_ended_ = false, page_extended_ = false, start_position_due_ = false;
  int64_t feed_origin_ = 0, feed_count_ = 0;  // kNmUnitFeedUnits
  NmTblNozzleMask::InkMap ink_map_;           // when ink steps put inks into rows
  std::vector<const uint8_t*> lines_;
};

}  // namespace qxhr
