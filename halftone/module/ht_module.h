// The object behind a module handle: halftones the lines of one conversion, page after page. The core owns it
// through HTIF_Initialize and HTIF_Terminate and uses it from one thread at a time.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "common/ink_layers.h"
#include "common/result.h"
#include "halftone/module/api_log.h"
#include "halftone/module/dot_masks.h"
#include "halftone/module/job_engine.h"
#include "halftone/module/job_records.h"
#include "halftone/module/line_pair.h"

namespace qxhr {

// The operations answer a result code or throw; whoever calls them reports the text of a QxhrException.
class HtModule {
 public:
  HtModule() = default;
  virtual ~HtModule();
  HtModule(const HtModule&) = delete;
  HtModule& operator=(const HtModule&) = delete;

  ApiLog& log() { return log_; }

  // At every page. An engine that fits the new page stays.
  Result Initialize(const HTIF_INIT_PARAM& init);
  bool NeedsInitialize(const HTIF_INIT_PARAM& init) const;
  void Release();  // band calls then answer 0 and do nothing

  Result StartPage();
  virtual Result Halftone(HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output);
  Result Flush(HTIF_DO_OUTPUT* output);  // halftones the kept line
  virtual Result ConvertColor(HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output);
  Result EndPage();

  int32_t kept_lines() const { return lines_.kept(); }
  int32_t position() const { return lines_.position; }
  Result SetPosition(int32_t position);

  // Bytes for `lines` lines, rounded up to what the operations need; `inks` below 1 means all. Marks are
  // those of one conversion channel or switching image.
  Result InkBufferSize(uint32_t* size, int32_t lines, int32_t inks) const;
  Result OutputBufferSize(uint32_t* size, int32_t lines, int32_t inks) const;
  Result InputBufferSize(uint32_t* size, uint32_t lines) const;
  Result IntentBufferSize(uint32_t* size, uint32_t lines) const;
  Result MarkBufferSize(uint32_t* size, uint32_t lines) const;
  virtual Result InputExpansion(uint32_t*) const { return 0; }

  std::vector<uint8_t>& ink_order() {
    return table_engine_ && !engine_ ? table_engine_.ink_order() : engine_.ink_order();
  }
  Result GetDoubleGamma(int32_t count, int32_t* lut_0, int32_t* lut_255, int32_t* inks_0, int32_t* inks_255);
  Result GetColorConvertData(uint8_t* ink_values, const uint8_t* sample);
  // The engine's own code, without a main code. The block stays until Initialize or Release.
  Result GetSlut(uint32_t* size, void** slut);

 protected:
  // An ink of the output record and the engine's row for it.
  struct OutputInk {
    int32_t code;
    int32_t row;  // -1: the engine makes none
  };
  using Rows = std::array<uint8_t*, LinePair::kLines * kMaxPlanes>;

  explicit HtModule(LinePair lines) : lines_(std::move(lines)) {}

  int32_t OutputRowBytes() const;  // dots of one ink and line
  int32_t InkRowBytes() const;     // ink amounts, likewise
  void Prepare(HTIF_DO_OUTPUT* output, int32_t lines, size_t ink_count, int32_t row_bytes) const;
  Rows LayOut(HTIF_DO_OUTPUT& output, const std::vector<OutputInk>& inks, int32_t engine_rows) const;
  void Finish(HTIF_DO_OUTPUT& output, const std::vector<OutputInk>& inks, const char* failure, int32_t code);
  Result HalftoneKept(HTIF_DO_OUTPUT& output);
  int32_t MakeAmounts(const Rows& rows);
  InkLayerManager* ink_layers() { return ink_layers_ ? &*ink_layers_ : nullptr; }

  ApiLog log_;
  ParamWriter core_;
  InkSets inks_;
  std::vector<OutputInk> dots_;     // of the conversion, in its own order
  std::vector<OutputInk> amounts_;  // in the order of the planes
  JobRecords records_;
  JobEngine engine_{log_, kModeHalftone};    // none for an image that is halftoned already
  JobEngine table_engine_{log_, kModeSlut};  // makes tables for a printer that halftones by itself
  std::optional<InkLayerManager> ink_layers_;
  LinePair lines_;
  DotRules dot_rules_;
  DotMasks masks_;
  bool has_edited_ = false;  // colour tables, which the core keeps

 private:
  bool HasEnginesFor(const JobRecords& job) const;
  // The one that knows the inks' colours.
  JobEngine& ColourEngine() { return table_engine_ ? table_engine_ : engine_; }
  void SelectInks();
  void StartInkLayers();
};

}  // namespace qxhr
