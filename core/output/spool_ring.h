// A ring buffer of blocks and the thread that hands them to the host, so that halftoning goes on while the
// host writes. One thread at a time queues (the host's own, through Spooler), one delivers.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <thread>

#include "common/result.h"

namespace qxhr {

class SpoolRing {
 public:
  // Hands one block to the host; false: refused.
  using Deliver = std::function<bool(std::span<const uint8_t> block, int32_t stage)>;

  SpoolRing() = default;
  ~SpoolRing() { Stop(); }
  SpoolRing(const SpoolRing&) = delete;
  SpoolRing& operator=(const SpoolRing&) = delete;

  // `megabytes` goes down in steps of 50 until so much memory can be had, to 0 when there is none.
  Result Start(int32_t* megabytes, Deliver deliver);
  Result Stop();  // after everything queued was delivered; QXHR_ERR_OUTPUT when some of it was refused
  bool IsRunning() const { return thread_.joinable(); }

  // The functions below answer false once after the host refused a block; what was queued behind it is
  // dropped. Then the ring works again. Without a thread they do nothing and answer true.

  // Waits for room. The host gets one call a block, two when it passes the ring's end, and more for a block
  // that is larger than the ring. An empty block is a marker.
  bool Write(std::span<const uint8_t> block);
  bool WriteMarker() { return Write({}); }
  bool WaitDrained();           // until the host has taken everything
  bool DiscardAfterMarker();    // drops what stands behind the next marker, waits for the rest
  bool SetStage(int32_t mark);  // waits until the blocks of another mark are gone

 private:
  bool WriteRecord(std::span<const uint8_t> block);
  void ThreadMain();
  void DeliverNext(std::unique_lock<std::mutex>& lock);
  void Advance(size_t bytes);
  void DropAll(bool failed);
  bool WaitForPending(std::unique_lock<std::mutex>& lock, size_t most);
  size_t CopyIn(size_t at, const void* data, size_t length);

  Deliver deliver_;
  std::thread thread_;
  std::unique_ptr<uint8_t[]> bytes_;  // records: uint32 length (0: a marker), then the block
  size_t size_ = 0;

  std::mutex mutex_;  // guards the rest; not held while the host is called or a block is copied
  std::condition_variable filled_;
  std::condition_variable emptied_;
  size_t read_ = 0;
  size_t write_ = 0;
  size_t pending_ = 0;  // bytes from read_ on: whole records that the host has not taken yet
  int32_t stage_ = 0;
  bool stop_ = false;
  bool discard_ = false;
  bool failed_ = false;
};

}  // namespace qxhr
