/*
 * Passes blocks to the host's function, directly on the caller's thread or through the ring, whose
 * thread ends in the same CallHost. Send may keep its blocks until Release, while SendRaw goes
 * past them. With the ring running, a false answer can concern a block queued earlier, since the
 * host is called later.
 */
#include "core/output/spooler.h"

#include <utility>

#include "common/timing_log.h"
#include "core/params/param_store.h"

namespace qxhr {
namespace {

// Every block of halftone data begins with ESC i.
bool BeginsHalftoneData(std::span<const uint8_t> block) {
  return block.size() >= 2 && block[0] == 27 && block[1] == 105;
}

}  // namespace

Spooler::Spooler(int32_t type, void* function, void* user, CPRTInfoSet& store, TimingLog* timing)
    : type_(type), function_(function), user_(user), store_(store), timing_(timing) {}

bool Spooler::Send(std::span<const uint8_t> block) {
  if (BeginsHalftoneData(block)) {
    store_.SetNumber(kParamDataSent, 1);
    data_seen_ = true;
  }
  if (!holding_) return SendRaw(block);
  held_.emplace_back(block.begin(), block.end());
  return true;
}

bool Spooler::SendRaw(std::span<const uint8_t> block) {
  if (timing_ && !std::exchange(command_marked_, true)) timing_->Mark("Send 1st Command \t");
  if (timing_ && data_seen_ && !std::exchange(data_marked_, true)) timing_->Mark("Send 1st Ht Data \t");
  return ring_.IsRunning() ? ring_.Write(block) : CallHost(block, stage_, HostCall::kHosts);
}

bool Spooler::CallHost(std::span<const uint8_t> block, int32_t stage, HostCall::Thread thread) {
  if (!IsByteStream()) return true;  // such a host takes bands, no commands
  const HostCall call(store_, thread);
  const uint32_t length = static_cast<uint32_t>(block.size());
  const bool taken =
      type_ == QXHR_SPOOL_STAGED
          ? reinterpret_cast<QxhrStagedSpoolFunc>(function_)(user_, block.data(), length, stage) != 0
          : reinterpret_cast<QxhrSpoolFunc>(function_)(user_, block.data(), length) != 0;
  // Set on the ring's thread when that runs, hence the atomic member. Refused blocks of other
  // stages leave it alone.
  if (!taken && stage == kStageBand) lost_data_ = true;
  return taken;
}

bool Spooler::Release() {
  holding_ = false;
  // Taken out first: after a refusal the rest is dropped, and a second Release cannot send it.
  const auto held = std::exchange(held_, {});
  for (const auto& block : held)
    if (!SendRaw(block)) return false;
  return true;
}

void Spooler::DropHeld() {
  holding_ = false;
  held_.clear();
}

bool Spooler::SetStage(StageMark mark) {
  stage_ = mark;
  return ring_.SetStage(mark);
}

Result Spooler::StartCallbackThread(int32_t* megabytes) {
  if (!IsByteStream()) return 0;
  const Result result = ring_.Start(megabytes, [this](std::span<const uint8_t> block, int32_t stage) {
    return CallHost(block, stage, HostCall::kSpoolers);
  });
  // The ring ignores marks while no thread runs, so it gets the present one now, before a block is
  // queued.
  ring_.SetStage(stage_);
  return result;
}

}  // namespace qxhr
