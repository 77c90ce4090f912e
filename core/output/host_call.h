// Marks that the host's function runs on this thread. From within it a host can't drive the job that calls
// it: the modules are in the middle of a band, or the ring buffer would wait for itself.
#pragma once

#include <utility>

namespace qxhr {

class CPRTInfoSet;

class HostCall {
 public:
  // `store` stands for the instance that calls.
  explicit HostCall(const CPRTInfoSet& store) : store_(store), outer_(std::exchange(innermost_, this)) {}
  ~HostCall() { innermost_ = outer_; }
  HostCall(const HostCall&) = delete;
  HostCall& operator=(const HostCall&) = delete;

  static bool IsRunning(const CPRTInfoSet& store) {
    const HostCall* call = innermost_;
    while (call && &call->store_ != &store) call = call->outer_;
    return call != nullptr;
  }

 private:
  const CPRTInfoSet& store_;
  const HostCall* outer_;  // a host may print on another instance meanwhile
  inline static thread_local const HostCall* innermost_ = nullptr;
};

}  // namespace qxhr
