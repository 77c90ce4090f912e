// The module's call trace: its exports and what they ask of the engine. Switched off, a call costs one test.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "common/module_trace.h"
#include "nozzlemap/engine.h"

namespace qxhr {

class CNmApiLog : private ModuleTrace {
 public:
  void Open(QxhrLogger* log) { ModuleTrace::Open(log, "API_NM"); }

  // Each Enter has its Leave, with the calls made in between one tab deeper.
  void EnterInitialize(const NMIF_INIT_PARAM& init);
  void EnterDoNozzleMap(const NMIF_DO_PARAM* band);
  void EnterStartJob(const NM_IDENTIFIER& identifier, const NM_PRINTDATA_INFO& data, const NM_OPTION& option);
  void StartedJob(const NM_VALUE& value);
  void EnterStartPage(const uint8_t* ink_codes);
  void EnterDrawData(const NM_RASTERDATA& band);
  void EnterGetValue(int32_t kind, const void* record);
  void EnterSetValue(int32_t kind, const void* record);
  void EnterResourceSize(std::span<const uint8_t> packed, uint64_t size);
  void EnterUnpack(std::span<const uint8_t> packed, const void* destination, uint64_t size);
  void Enter(const char* call);  // a call without arguments
  // The work is done: no call fails for what is written then.
  void Leave(uint32_t result) noexcept;
  void LeaveEndJob() noexcept;

 private:
  // Each adds a line; the names carry the line's own tabs.
  CNmApiLog& Line(const std::string& text);
  CNmApiLog& Number(const char* name, int64_t value);
  CNmApiLog& Pointer(const char* name, const void* value);
  CNmApiLog& Bytes(const char* name, const uint8_t* values, int count);
  CNmApiLog& Numbers(const char* name, const int32_t* values, int count);

  int ink_num_ = 0;  // of the last job: how many ink codes a page start has
};

}  // namespace qxhr
