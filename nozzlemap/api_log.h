// The module's API trace: one text file per handle, on while the core's log object says so. It has no effect
// on printing; with the switch off a call costs one test.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "nozzlemap/engine.h"

namespace qxhr {

class CNmApiLog {
 public:
  // Chooses the file at the first call with a log object that has logging on.
  void Open(QxhrLogger* log);

  // Each Enter has its Leave, with the calls made in between one tab deeper.
  void EnterInitialize(const NMIF_INIT_PARAM& init);
  void EnterDoNozzleMap(const NMIF_DO_PARAM& band);
  void EnterStartJob(const NM_IDENTIFIER& identifier, const NM_PRINTDATA_INFO& data, const NM_OPTION& option);
  void StartedJob(const NM_VALUE& value);
  void EnterStartPage(const uint8_t* ink_codes);
  void EnterDrawData(const NM_RASTERDATA& band);
  void EnterGetValue(int32_t kind, const void* record);
  void EnterSetValue(int32_t kind, const void* record);
  void EnterResourceSize(std::span<const uint8_t> packed, uint64_t size);
  void EnterUnpack(std::span<const uint8_t> packed, const void* destination, uint64_t size);
  void Enter(const char* call);  // a call without arguments
  void Leave(uint32_t result);
  void LeaveEndJob();

 private:
  class Block;
  bool on() const { return log_ && !path_.empty() && log_->flags & kLogModuleApi; }

  QxhrLogger* log_ = nullptr;
  std::string path_;
  int ink_num_ = 0;  // of the last job: how many ink codes a page start has
  int depth_ = 0;
};

}  // namespace qxhr
