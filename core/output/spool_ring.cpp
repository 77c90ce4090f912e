/*
 * Queues blocks as records, a four-byte length and then the bytes, and delivers them in order on a
 * thread of its own. The queueing side copies a record into free space without the mutex and then
 * raises pending_, which wakes the thread. The thread hands the record to the host and lowers
 * pending_ afterwards, which wakes a caller that waits for room or for an empty ring. A refusal
 * empties the ring and sets failed_, which the queueing side later reports and clears.
 */
#include "core/output/spool_ring.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <system_error>
#include <utility>

namespace qxhr {
namespace {

constexpr int32_t kMaxMegabytes = 2047;
constexpr int32_t kMegabyteStep = 50;
constexpr size_t kHead = sizeof(uint32_t);

}  // namespace

Result SpoolRing::Start(int32_t* megabytes, Deliver deliver) {
  Stop();  // one may still run after a job that failed
  if (*megabytes <= 0) return 0;
  while (!bytes_ && *megabytes > 0) {
    // Of 2100, neither that nor 2050 is tried; 2000 is the first size asked for. A request below
    // 50 that fails goes straight to 0.
    if (*megabytes <= kMaxMegabytes) {
      size_ = static_cast<size_t>(*megabytes) << 20;
      // Not zeroed: pages that are never used cost nothing.
      bytes_.reset(new (std::nothrow) uint8_t[size_]);
    }
    if (!bytes_) *megabytes = std::max(*megabytes - kMegabyteStep, 0);
  }
  if (!bytes_) return QXHR_ERR_MEMORY;

  deliver_ = std::move(deliver);
  read_ = write_ = pending_ = 0;
  stop_ = discard_ = failed_ = false;
  try {
    thread_ = std::thread([this] { ThreadMain(); });
  } catch (const std::system_error&) {
    bytes_.reset();
    return QXHR_ERR_INTERNAL;
  }
  return 0;
}

Result SpoolRing::Stop() {
  if (!IsRunning()) return 0;
  // ThreadMain returns at stop_ even when records are pending, so the ring must run empty first.
  const bool drained = WaitDrained();
  {
    std::lock_guard lock(mutex_);
    stop_ = true;
  }
  filled_.notify_one();
  thread_.join();
  bytes_.reset();
  return drained ? 0 : QXHR_ERR_OUTPUT;
}

bool SpoolRing::Write(std::span<const uint8_t> block) {
  if (!IsRunning()) return true;
  // In a ring of 1 MB a block of 3 MB becomes three records of 1048572 bytes and one of 12. The
  // rest is never empty, so the split makes no marker by accident.
  for (const size_t most = size_ - kHead; block.size() > most; block = block.subspan(most))
    if (!WriteRecord(block.first(most))) return false;
  return WriteRecord(block);
}

bool SpoolRing::WriteRecord(std::span<const uint8_t> block) {
  const size_t record = kHead + block.size();

  std::unique_lock lock(mutex_);
  if (!WaitForPending(lock, size_ - record)) return false;
  const size_t start = write_;
  // The thread reads pending records only, so free space can be filled unlocked. DropAll moves
  // read_ but not write_, so `start` stays valid.
  lock.unlock();

  const uint32_t length = static_cast<uint32_t>(block.size());
  const size_t body = CopyIn(start, &length, kHead);
  const size_t end = CopyIn(body, block.data(), block.size());

  lock.lock();
  if (std::exchange(failed_, false)) return false;  // refused meanwhile: this block stood behind it
  pending_ += record;
  write_ = end;
  filled_.notify_one();
  return true;
}

bool SpoolRing::WaitDrained() {
  if (!IsRunning()) return true;
  std::unique_lock lock(mutex_);
  return WaitForPending(lock, 0);
}

bool SpoolRing::DiscardAfterMarker() {
  if (!IsRunning()) return true;
  std::unique_lock lock(mutex_);
  discard_ = true;
  const bool taken = WaitForPending(lock, 0);
  discard_ = false;  // without a marker it would hit what is queued later
  return taken;
}

bool SpoolRing::SetStage(int32_t mark) {
  if (!IsRunning()) return true;
  std::unique_lock lock(mutex_);
  if (mark == stage_) return true;
  // The thread reads stage_ when it delivers, so blocks of the old mark must be gone before it
  // changes.
  if (!WaitForPending(lock, 0)) return false;
  stage_ = mark;
  return true;
}

bool SpoolRing::WaitForPending(std::unique_lock<std::mutex>& lock, size_t most) {
  emptied_.wait(lock, [&] { return failed_ || pending_ <= most; });
  return !std::exchange(failed_, false);
}

size_t SpoolRing::CopyIn(size_t at, const void* data, size_t length) {
  const auto* source = static_cast<const uint8_t*>(data);
  const size_t first = std::min(length, size_ - at);
  std::copy_n(source, first, bytes_.get() + at);
  std::copy_n(source + first, length - first, bytes_.get());
  return (at + length) % size_;
}

void SpoolRing::ThreadMain() {
  std::unique_lock lock(mutex_);
  while (true) {
    filled_.wait(lock, [this] { return stop_ || pending_ > 0; });
    if (stop_) return;
    DeliverNext(lock);
  }
}

void SpoolRing::DeliverNext(std::unique_lock<std::mutex>& lock) {
  uint8_t head[kHead];
  for (size_t i = 0; i < kHead; ++i) head[i] = bytes_[(read_ + i) % size_];
  uint32_t length;
  std::memcpy(&length, head, kHead);

  // A marker takes up its head alone and never reaches the host.
  if (length == 0) return discard_ ? DropAll(false) : Advance(kHead);

  const size_t body = (read_ + kHead) % size_;
  const size_t first = std::min<size_t>(length, size_ - body);
  const int32_t stage = stage_;
  lock.unlock();
  // The record still counts as pending during the call, so no writer can overwrite it.
  const bool taken = deliver_({bytes_.get() + body, first}, stage) &&
                     (first == length || deliver_({bytes_.get(), length - first}, stage));
  lock.lock();
  if (taken) {
    Advance(kHead + length);
  } else {
    DropAll(true);
  }
}

void SpoolRing::Advance(size_t bytes) {
  read_ = (read_ + bytes) % size_;
  pending_ -= bytes;
  emptied_.notify_one();
}

void SpoolRing::DropAll(bool failed) {
  read_ = write_;
  pending_ = 0;
  failed_ = failed;
  emptied_.notify_one();
}

}  // namespace qxhr
