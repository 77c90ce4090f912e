// The instance's log: holds the logger that core and modules share, writes the trace of exported calls and
// host callbacks, and dumps the images that pass. Everything is switched by the logger's flags.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "qxhr/logger.h"
#include "qxhr/qxhr.h"

namespace qxhr {

class CPRTInfoSet;
class HSCtrl;

// A trace never fails a call: whoever writes one that may throw wraps it in this.
template <class Trace>
void Quietly(Trace&& trace) noexcept {
  try {
    trace();
  } catch (...) {
  }
}

class ApiTrace {
 public:
  ApiTrace() = default;
  ApiTrace(const ApiTrace&) = delete;  // modules hold the logger's address
  ApiTrace& operator=(const ApiTrace&) = delete;

  // Names the log files below `root`. False: the folder can't be used, nothing is logged.
  bool Open(const std::string& root);

  QxhrLogger* logger() { return &logger_; }
  const QxhrLogger* logger() const { return &logger_; }
  bool Has(uint32_t flag) const { return (logger_.flags & flag) != 0; }

  // Records a failure: the first text since ClearErrorText is the one that QXHR_GetErrDetails shows.
  void SetErrorText(std::string_view text);
  void ClearErrorText() { logger_.last_error[0] = '\0'; }

  const std::string& table_log() const { return table_log_; }  // empty: not logged

  // --- one call of the host: a block in "API.log", written when `flag` (kLogApi, kLogPrivateApi) is on
  void Call(uint32_t flag, const std::string& text) const;  // header and argument lines
  void ReturnCode(uint32_t flag, uint32_t result) const;    // the line that ends the block

  void StartPage(const BASE_INFO* base, int32_t image_num, const IMAGE_INFO* images, int32_t conv_num,
                 const CONV_INFO* conversions, const CPRTInfoSet& store);
  void BandOut(int32_t area_num, const AREA_INFO* areas, int32_t band_num, const BANDBMP_INFO* bands) const;
  void BandOut2(int32_t area_num, const AREA_INFO* areas, int32_t band_num, const BANDBMP_INFO2* bands,
                const HSCtrl& page) const;
  // A parameter as the host sets or gets it.
  struct Value {
    int32_t id;        // as the host named it
    std::string name;  // empty: not in the parameter table
    int32_t type;
    const void* values;
    const int32_t* count;
  };
  void SetValue(uint32_t flag, const char* header, const Value& value) const;
  void GetValue(uint32_t flag, const char* header, const Value& value, uint32_t result) const;

  // --- the images of a band, as raw rows; only for bands that lie on their page
  void DumpBand(std::span<const AREA_INFO> areas, std::span<const BANDBMP_INFO> bands,
                const HSCtrl& page) const noexcept;
  void DumpBand(std::span<const AREA_INFO> areas, std::span<const BANDBMP_INFO2> bands,
                const HSCtrl& page) const noexcept;

  // --- called by the outputs right before the host's band function, with its arguments
  void TraceHalftoneCallback(uint8_t* const* pp_data, int32_t ink_num, const int32_t* p_ink_order,
                             const QxhrRect* p_data_rect, int32_t bit_per_pixel, int32_t bytes_for_next_line,
                             int32_t layer_number) const;
  void TraceInkAmountCallback(uint8_t* const* pp_data, int32_t ink_num, const int32_t* p_ink_order,
                              const QxhrRect* p_data_rect, int32_t bit_per_pixel, int32_t bytes_for_next_line,
                              int32_t layer_number) const;

  // --- counters that name the dump files
  void CountJob() { page_ = 0; }
  void CountRepeatMode() { ++page_, repeat_ = 1, in_repeat_ = true; }
  void CountRepeat() { ++repeat_; }
  void CountRepeatEnd() { repeat_ = 0, in_repeat_ = false; }

 private:
  struct HostCallback;
  void TraceCallback(const HostCallback& call) const noexcept;
  std::string DumpName(const std::string& prefix, const std::string& suffix) const;

  QxhrLogger logger_{};
  int32_t page_ = 0;
  int32_t repeat_ = 0;
  bool in_repeat_ = false;
  std::string api_log_, halftone_log_, ink_amount_log_, table_log_;
  std::string image_dump_, callback_dump_;  // prefixes
};

}  // namespace qxhr
