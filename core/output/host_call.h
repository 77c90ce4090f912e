// Marks that the host's function runs on this thread. From within it a host can't drive the job that calls
// it: the modules are in the middle of a band, or the ring buffer would wait for itself. On the spooler's
// thread it can't write parameters either, because the host's own thread is reading them.
#pragma once

#include <utility>

namespace qxhr {

class CPRTInfoSet;

class HostCall {
 public:
  enum Thread { kHosts, kSpoolers };

  // `store` stands for the instance that calls.
  HostCall(const CPRTInfoSet& store, Thread thread)
      : store_(store), thread_(thread), outer_(std::exchange(innermost_, this)) {}
  ~HostCall() { innermost_ = outer_; }
  HostCall(const HostCall&) = delete;
  HostCall& operator=(const HostCall&) = delete;

  // The instance's call to the host within which this thread is; null: in none.
  static const HostCall* Find(const CPRTInfoSet& store) {
    const HostCall* call = innermost_;
    while (call && &call->store_ != &store) call = call->outer_;
    return call;
  }
  Thread thread() const { return thread_; }

 private:
  const CPRTInfoSet& store_;
  const Thread thread_;
  const HostCall* outer_;  // a host may print on another instance meanwhile
  inline static thread_local const HostCall* innermost_ = nullptr;
};

}  // namespace qxhr
