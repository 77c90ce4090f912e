// The core's only exit towards the host: printer commands and data go through Send and SendRaw, at once or
// through the ring buffer and its thread (spool_ring.h), each with the stage mark that holds when it is sent.
// Keeps data back while a page is being set up. One spooler per output object, used by the host's thread.
#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

#include "common/result.h"
#include "core/output/host_call.h"
#include "core/output/spool_ring.h"
#include "core/page/spool_type.h"
#include "qxhr/qxhr.h"

namespace qxhr {

class CPRTInfoSet;
class TimingLog;

// What the staged spool function is told about every block.
enum StageMark : int32_t {
  kStageJob = 100,
  kStageRepeat = 200,
  kStagePageStart = 210,
  kStagePage = 220,
  kStageBand = 221  // data of the nozzle-mapping module
};

class Spooler {
 public:
  // `function` is the host's function for `type` (enum QXHR_SPOOL_*); `timing` may be null.
  Spooler(int32_t type, void* function, void* user, CPRTInfoSet& store, TimingLog* timing);

  int32_t type() const { return type_; }
  bool IsByteStream() const { return !TakesBands(type_); }
  QxhrBandFunc band_function() const {
    return IsByteStream() ? nullptr : reinterpret_cast<QxhrBandFunc>(function_);
  }
  void* user() const { return user_; }

  // Data of the nozzle-mapping module. False: refused by the host, and lost.
  bool Send(std::span<const uint8_t> block);
  // Printer commands: never held back. Counts as sent when the host takes no byte stream.
  bool SendRaw(std::span<const uint8_t> block);

  // From Hold to Release, Send only keeps its blocks.
  void Hold() { holding_ = true; }
  bool Release();   // sends what was held; false: refused, the rest is dropped
  void DropHeld();  // the page start failed

  // False from any of these: the host refused data since the last call, and it is lost.
  bool SetStage(StageMark mark);
  bool WriteMarker() { return ring_.WriteMarker(); }
  bool WaitDrained() { return ring_.WaitDrained(); }
  bool DiscardAfterMarker() { return ring_.DiscardAfterMarker(); }

  // `megabytes` is lowered when there is not so much memory; 0: no thread.
  Result StartCallbackThread(int32_t* megabytes);
  Result StopCallbackThread() { return ring_.Stop(); }

  // The host has refused data of a band, maybe a paper move: nobody knows where its paper stands.
  bool HasLostData() const { return lost_data_; }
  void ForgetLostData() { lost_data_ = false; }

  // The timing log marks the first halftone data of every page.
  void StartPage() { data_seen_ = data_marked_ = false; }

 private:
  bool CallHost(std::span<const uint8_t> block, int32_t stage, HostCall::Thread thread);

  int32_t type_;
  void* function_;
  void* user_;
  CPRTInfoSet& store_;
  TimingLog* timing_;
  StageMark stage_ = kStageJob;
  bool holding_ = false;
  std::vector<std::vector<uint8_t>> held_;
  std::atomic<bool> lost_data_ = false;
  bool command_marked_ = false;
  bool data_marked_ = false;
  bool data_seen_ = false;
  SpoolRing ring_;  // last: its thread calls the host through the members above
};

}  // namespace qxhr
