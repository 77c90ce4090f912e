// The module's call trace: every exported function and every engine call with its arguments and results.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "common/module_trace.h"
#include "halftone/module/job_records.h"
#include "qxhr/htif.h"

namespace qxhr {

class ApiLog : public ModuleTrace {
 public:
  void Bind(QxhrLogger* logger);

  // A failure's message goes to the core's error log, traced or not; every line is a message of its own.
  void ReportError(std::string_view text) const;

  // Around every call: Enter, its arguments, Call, the work, Back, its results, one of the Returns.
  void Enter(const char* function);
  void Return(uint32_t code);
  void ReturnFromEngine(int32_t code);
  void ReturnNothing();
  void Note(const char* text);

  void Number(const char* name, int32_t value, int32_t more_tabs = 0);
  void Result(const char* name, const void* value);  // the int32 behind the pointer
  void Address(const char* name, const void* value);
  void Bytes(const char* name, std::span<const uint8_t> values);
  void Numbers(const char* name, std::span<const int32_t> values);

  void Record(const HTIF_INIT_PARAM& init);
  void Record(const HTIF_DO_PARAM* band);
  void Record(const HTIF_DO_OUTPUT* output);
  void Record(const HTIF_SWITCH_POS* positions);
  void Record(const EngineInputs& job);
  void Record(const OZR_CPR_JOB_SETTING& setting);
  void Record(const OZR_CPR_SLUT_GENERAL_VALUE& summary);
  void AdjustmentValue(int32_t kind, const void* value);  // for OZR_CPR_SetValue
  // A line pair for the engine: `channels` lines in and `rows` out for each line.
  void HalftoneCall(uint8_t* const* output, int32_t rows, const ConvertCall& call, int32_t channels);
  void ColorCall(uint8_t* const* output, int32_t rows, const ConvertCall& call, int32_t channels);

  // Binary copies of what the core handed in, beside the trace. The first kind needs no trace.
  void DumpBlock(const char* suffix, std::span<const uint8_t> block) const;
  void DumpPrinterId(std::span<const uint8_t> block) const;

 private:
  void Addresses(const char* name, const void* lines, int32_t count);

  std::string printer_id_path_;
};

}  // namespace qxhr
