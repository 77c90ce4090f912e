// Colour tables as a page wants them: calibrated for the paper, kept under the ink limit, with inks that are
// made from the others. Serves the engine while it starts. Edited tables stay in a record of the core's,
// where the page's other module objects find them.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "common/edit_record.h"
#include "common/ink_layers.h"
#include "common/result.h"
#include "halftone/module/job_input.h"
#include "halftone/module/param_writer.h"

namespace qxhr {

constexpr int32_t kInkMadeAfterwards = 239;  // of the converted pixels' other inks; no table has to know it

struct ColourEditSettings {
  std::vector<int32_t> tables;       // resource ids
  std::vector<uint8_t> calibration;  // empty: none applies
  std::optional<InkLayerSettings> inks;
  std::vector<int32_t> planes;  // ink codes by table channel; only with the above
  bool wanted() const { return !calibration.empty() || inks; }

  int32_t calibration_kind = 0;  // only noted in the record, like the next two
  int32_t first_table = 0;
  int32_t ink_kind = 0;
  bool operator==(const ColourEditSettings&) const = default;
};
ColourEditSettings ReadColourEdit(const JobInput& job);

// Before the first object of a page is made anew, and when one goes that has edited.
void EmptyEditTables(const ParamWriter& core);

class CResourceEdit {
 public:
  CResourceEdit(const ColourEditSettings& settings, const ParamWriter& core)
      : settings_(settings), core_(core) {}

  // What a limit must know of the inks, in the order of the tables' channels, and their codes there. Without
  // it tables are calibrated only.
  void SetInks(std::span<const LayerInk> inks, std::span<const uint8_t> codes);

  // Edits a resource's bytes when they are one of the tables. False: that failed; nothing is thrown, for the
  // engine is in the middle of its start.
  bool Apply(int32_t id, std::vector<uint8_t>& table);

  const std::string& failure() const { return failure_; }  // empty: none
  int32_t largest_sum() const { return largest_sum_; }     // of inks in the tables; see InkLayerManager

 private:
  EditRecord& PrepareRecord();  // made anew, or emptied of what other inks need
  bool HasThisJobsInks(const EditRecord& record) const;
  void NoteJob(EditRecord& record) const;
  std::vector<uint8_t> Edit(std::span<const uint8_t> table);

  const ColourEditSettings& settings_;
  const ParamWriter core_;
  std::optional<InkLayerManager> layers_;
  int32_t largest_sum_ = 0;
  std::vector<uint8_t> ink_codes_;  // of the tables' channels
  struct {                          // the same inks as the record has them
    std::vector<int32_t> codes, duty, gamma_0, gamma_255;
  } inks_;
  std::string failure_;
};

}  // namespace qxhr
