// The adapter behind a module handle: turns the core's parameters and page records into engine jobs, and
// engine codes into results. One context serves one print head; contexts share nothing but the core's log
// object.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/param_reader.h"
#include "common/result.h"
#include "nozzlemap/api_log.h"
#include "nozzlemap/engine.h"

namespace qxhr {

// The resource items of one file. The core job's is unpacked once and kept.
class CNmResourceHolder {
 public:
  explicit CNmResourceHolder(std::string path) : path_(std::move(path)) {}

  std::vector<uint8_t> Read(int32_t id) const;  // from the file; empty when there is no such item
  // What the engine gets as kNmHeadItem, whichever item of the file it was.
  void KeepHeadItem(std::vector<uint8_t> item) { head_item_ = std::move(item); }
  std::vector<uint8_t> Get(int32_t key) const { return key == kNmHeadItem ? head_item_ : Read(key); }

 private:
  std::string path_;
  std::vector<uint8_t> head_item_;
};

class CNmifContext {
 public:
  // Starts the next page, after the job that it needs. A failure leaves nothing that could go on.
  Result Initialize(NMIF_INIT_PARAM& init);
  Result DoNozzleMap(const NMIF_DO_PARAM* band);
  Result MoveDown(int32_t line_count, int32_t position);
  Result Flush();
  void Terminate();
  // Lets out what an open page still holds, before a failure ends the context.
  Result EndOpenPage();

 private:
  // A job goes on over page starts while these stay the same.
  struct JobParams {
    int32_t length = 0, ink_num = 0, resolution_x = 0, resolution_y = 0, left_offset = 0, bits = 0;
    int32_t row_bytes = 0;  // of an ink's line on this page
    int32_t h_size = 0;     // the same for the widest page of the job
    int32_t repeat_mode = 0, unit = 0, paper_source = 0, head_no = 0;
    bool core_job = false;
    std::string resource_path;
    int32_t resource_id = 0;
    bool core_moves_paper = false;      // as soon as there are several heads
    uint8_t form = 0;                   // of the simple transform's raster headers
    std::vector<int32_t> head_offsets;  // one an ink
    bool operator==(const JobParams&) const = default;
  };

  Result StartPage(NMIF_INIT_PARAM& init);
  bool GoesOn(const JobParams& next, const NMIF_INIT_PARAM& init) const;
  JobParams CollectJobParams(const NMIF_INIT_PARAM& init) const;
  Result LoadResource();
  Result Unpack(std::vector<uint8_t>& item);
  Result StartJob();
  Result SetHeadNumbers();
  Result WriteGeometry(const NMIF_INIT_PARAM& init, int64_t length);
  int64_t SetResolutionBase(int64_t a, int64_t b, int64_t c);
  Result StartAfterJob(NMIF_INIT_PARAM& init);
  Result DrawBand(const NMIF_DO_PARAM& band);

  int32_t Required(int32_t id) const;
  void Write(int32_t id, int64_t value, bool with_flag = true) const;

  // The engine calls with their trace; each answers a module result.
  Result CallStartJob(const NM_IDENTIFIER& identifier, const NM_PRINTDATA_INFO& data, const NM_OPTION& option,
                      NM_VALUE& value);
  void CallEndJob();
  Result CallStartPage();
  Result CallEndPage();
  Result CallDrawData(const NM_RASTERDATA& band);
  Result CallGetValue(int32_t kind, void* record);
  Result CallSetValue(int32_t kind, const void* record);
  Result ReportEngineError(int code);
  // Answers the code. The reason goes to the core's log, and to the caller of a page start.
  Result Report(Result code, const std::string& reason);

  CNmApiLog api_log_;
  QxhrLogger* log_ = nullptr;
  ParamReader core_;
  JobParams params_;
  std::unique_ptr<CNmResourceHolder> holder_;
  NmEnvironment environment_;
  NmifRasterOut raster_out_ = nullptr;  // of the last page start, like its context
  void* raster_out_param_ = nullptr;
  std::unique_ptr<NmJob> job_;
  int32_t engine_kind_ = 0;
  int32_t band_height_ = 0;
  int32_t page_top_ = 0, next_line_ = 0;  // host lines: the engine's page begins there, and the next band
  uint8_t ink_codes_[60] = {};
  std::vector<const uint8_t*> lines_;
  std::string error_text_;  // of the last failure
};

}  // namespace qxhr
