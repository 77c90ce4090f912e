// The engine's job API. A job takes the dot rows of one print head page by page and writes the printer
// commands for them: the core job spreads the rows over nozzles and passes, the simple-transform job sends
// them as they are. The adapter in context.cpp is the only caller and needs a part of it; the other
// instructions, settings and questions are contract all the same.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <exception>
#include <functional>
#include <memory>
#include <new>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "qxhr/nmif.h"

namespace qxhr {

// An engine result code on its way up to the call that answers it: module * 10000 + class * 100 + n.
class NmError : public std::exception {
 public:
  explicit NmError(int code) : code_(code) {}
  int code() const { return code_; }
  const char* what() const noexcept override { return "nozzle-mapping engine"; }

 private:
  int code_;
};

inline void NmCheck(bool holds, int code) {
  if (!holds) throw NmError(code);
}

// Answers work(); memory that runs out inside is the engine code `code`.
template <class Work>
decltype(auto) NmAllocating(int code, Work&& work) {
  try {
    return work();
  } catch (const std::bad_alloc&) {
    throw NmError(code);
  } catch (const std::length_error&) {
    throw NmError(code);
  }
}

// Sizes that come from files: more than 2 GB in one piece counts as memory that has run out.
inline size_t NmSize(uint64_t bytes) {
  if (bytes > 0x7FFFFFFF) throw std::bad_alloc();
  return static_cast<size_t>(bytes);
}

inline int64_t NmDivideUp(int64_t value, int64_t by) {
  return value > 0 ? (value + by - 1) / by : value / by;
}

// A record that came as a bare pointer.
template <class T>
T NmValueOf(const void* record) {
  T value;
  std::memcpy(&value, record, sizeof(T));
  return value;
}

// Keys of the resource items.
constexpr int32_t kNmHeadItem = 256, kNmSimpleTransformItem = 768;

struct NmEnvironment {
  NmifRasterOut raster_out = nullptr;
  void* raster_out_param = nullptr;
  std::function<std::vector<uint8_t>(int32_t key)> resource;  // a resource item; empty when there is none
};

// The interface's versions: major * 65536 + minor. Later ones know more settings, answers and records.
constexpr uint32_t kNmVersion10 = 0x10000, kNmVersion14 = 0x10004, kNmVersion15 = 0x10005,
                   kNmVersion16 = 0x10006, kNmVersion17 = 0x10007;

struct NM_IDENTIFIER {
  uint8_t unit_no;  // read below version 1.4
  int32_t paper_source;
  uint16_t major_version, minor_version;
  int32_t unit_expanded_no;
};

struct NM_PRINTDATA_INFO {
  int32_t h_size;  // bytes of one raster line of one ink
  int32_t length;  // of the page, in raster lines
  int16_t ink_num;
};

// A setting that the core job applies while it is created.
struct NM_EXPARAM {
  int32_t id;  // NmExParam
  const void* value;
  int32_t status;  // out: 10131 until the setting is applied
};

enum NmExParam : int32_t {
  kNmWorkValue = 500,   // int16 above 0
  kNmInkShifts = 611,   // NmInkShifts
  kNmUsedGroups = 612,  // NmUsedGroups
  kNmStepFilter = 613,  // int16: NmTblMaskFilter::selected
  kNmRowShifts = 614    // NmRowShifts
};
struct NmInkShifts {  // factors by row and group
  int16_t rows, groups;
  const int16_t *numerators, *denominators;
};
struct NmUsedGroups {  // of the nozzle rows of one kind, 1 or 2
  int16_t kind, count;
  const int16_t* groups;
};
struct NmRowShifts {  // of nozzle rows by their codes, in inches: distances / units
  int32_t count;
  const uint8_t* codes;
  const int32_t *distances, *units;
};

enum NmInstruction : int32_t {
  kNmStartAtOnce = 0x01,  // a page's start position doesn't wait for its first dot
  kNmSimpleTransform = 0x08,
  kNmWithResource = 0x10,  // of the simple transform
  kNmRecords = 0x20        // the host moves the paper, see record_writer.h
};

struct NM_OPTION {
  int16_t correction;     // micrometres
  const int8_t* p_shift;  // one per ink
  int32_t instruction;    // NmInstruction
  int32_t exparams_num;
  NM_EXPARAM* exparams;
};

struct NM_VALUE {
  int16_t offarea_top, offarea_bottom;
  int32_t offarea_top32, offarea_bottom32;  // written from version 1.6 on
};

struct NM_RASTERDATA {
  const uint8_t* const* p_buffers;  // one pointer per line
  int32_t next_ink_offset;
  int32_t v_size;
  int32_t v_position;
  int32_t row_bytes;  // readable from each line and ink on; what a row lacks is blank
};

// What NM_StartJob makes of its records.
struct NmJobSetup {
  int32_t unit, paper_source;
  uint32_t version;
  int32_t h_size, length, ink_num;
  int32_t correction;
  std::vector<int8_t> shifts;
  int32_t flags;  // NmInstruction, those that the job has
  std::span<NM_EXPARAM> exparams;
  NmEnvironment environment;
};

enum NmState { kNmJobOpen = 1, kNmPageOpen = 2, kNmPageFailed = 3, kNmJobFailed = 4 };

enum NmValueKind : int32_t {
  kNmZeroStartJob = 0,
  kNmZeroStartPage = 1,
  kNmMinimumLength = 6,
  kNmSwitchingPosition = 7,
  kNmUseHead = 8,
  kNmReportedPosition = 9,
  kNmGeometry = 60,
  kNmLayersInkCode = 100,
  kNmScanState = 503,
  kNmBandLines = 512,
  kNmOutputLineBytes = 515,
  kNmScanCount = 516
};

enum NmSettingKind : int32_t {
  kNmUnitRaster = 0,
  kNmPageLength = 1,
  kNmBitLength = 2,
  kNmRasterForm = 100,
  kNmMargins = 502,
  kNmHeadNumber = 513,
  kNmWriterFlags = 514,
  kNmBindBuffers = 517,
  kNmHeadNumbers = 518
};

// Records of NM_GetValue; a kind that is not here answers an int32.
struct NmStartPosition {  // kNmZeroStartJob, kNmZeroStartPage
  int32_t correct_lower_position, start_raster, positioning_gap;
  int8_t upper, lower, auto_lower;
};
struct NmSwitchingPosition {
  int32_t num;
  const int32_t* p_switching_position;
};
struct NmUseHead {
  int32_t num;
  const uint8_t* p_enable;
};
struct NmLayersInkCode {
  int32_t in_layer_num, in_base_ink_num;
  const uint8_t* p_in_base_ink;
  int32_t in_layers_ink_num;
  uint8_t* p_out_layers_ink;
};
struct NmGeometry {
  int16_t resolution_x, resolution_y, head_unit;
  int16_t command_resolution_x, command_resolution_y, slices;
  int32_t head_lines, net_length;
  int16_t offarea_top, offarea_bottom;
  int32_t offarea_top32, offarea_bottom32;
  int32_t top_margin, bottom_margin;
};
struct NmScanState {
  int32_t position, needed_line, flag;
  int16_t line_step;
};

// Records of NM_SetValue; a kind that is not here takes an int32 or a byte.
struct NmMargins {
  int32_t top, bottom;
};
struct NmWriterFlags {
  int32_t suppress;  // bit 0: paper moves, 1: VSL ( m, 2: VSL ( e
  uint8_t keep_blank_lines;
};
struct NmHeadNumbers {
  int16_t count;
  const uint8_t* numbers;
};

class NmJob {
 public:
  virtual ~NmJob() = default;
  virtual void StartPage(const uint8_t* ink_codes) = 0;
  virtual void EndPage() = 0;
  virtual void DrawData(const NM_RASTERDATA& band) = 0;
  virtual void GetValue(int32_t kind, void* record) = 0;
  virtual void SetValue(int32_t kind, const void* record) = 0;
  NmState state() const { return state_; }

  // Continuous paper goes on from page to page. Asked after a page: how many raster lines the next one's
  // first line is below the head.
  virtual int64_t PaperRest() const = 0;
  // Told before every page; nothing for one on a new sheet.
  void BeginBelow(std::optional<int64_t> paper_rest) { paper_rest_ = paper_rest; }

 protected:
  // Runs work(); when it fails the job is in the state `failed`.
  template <class Work>
  void OrState(NmState failed, Work&& work) {
    try {
      work();
    } catch (...) {
      state_ = failed;
      throw;
    }
  }
  NmState state_ = kNmJobOpen;
  std::optional<int64_t> paper_rest_;  // of the page
};

// All answer an engine code, 0 for success. Nothing is thrown.
int NM_StartJob(std::unique_ptr<NmJob>& job, const NM_IDENTIFIER* identifier, const NM_PRINTDATA_INFO* data,
                const NM_OPTION* option, NM_VALUE* value, const NmEnvironment& environment);
int NM_StartPage(NmJob* job, const uint8_t* ink_codes);
int NM_EndPage(NmJob* job);
int NM_DrawData(NmJob* job, const NM_RASTERDATA* band);
int NM_GetValue(NmJob* job, int32_t kind, void* record);
int NM_SetValue(NmJob* job, int32_t kind, const void* record);

}  // namespace qxhr
