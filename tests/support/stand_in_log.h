// The part that every stand-in module has: its list of calls and the answers that a test wants. Included by
// one source file of each.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "qxhr/export.h"
#include "tests/support/stand_in.h"

namespace qxhr {

class CallLog {
 public:
  // Notes a call; the result that the test asked for, or 0.
  uint32_t Note(const char* function, const void* handle, std::array<int64_t, 4> values = {}) {
    const std::lock_guard guard(lock_);
    const auto self = std::this_thread::get_id();
    const auto known = std::find(threads_.begin(), threads_.end(), self);
    StandInCall call = {};
    // The struct starts zeroed and its last byte is never written, so a name that is too long is
    // cut but still ends in a zero.
    std::strncpy(call.function, function, sizeof(call.function) - 1);
    call.handle = handle;
    // Threads are numbered by their first call. A new one is not in the list yet, so the search
    // gives the list's length: with two known threads it becomes 2. It must therefore be added
    // after this line.
    call.thread = static_cast<int32_t>(known - threads_.begin());
    std::copy(values.begin(), values.end(), call.values);
    if (known == threads_.end()) threads_.push_back(self);
    calls_.push_back(call);
    // A name without an answer is entered here with 0, which means success.
    return answers_[function];
  }
  // Looks up the answer without noting a call.
  uint32_t AnswerOf(const char* function) {
    const std::lock_guard guard(lock_);
    return answers_[function];
  }
  size_t Copy(StandInCall* calls, size_t room) {
    const std::lock_guard guard(lock_);
    // Null asks how many calls there are, so that the caller can make room for them.
    if (!calls) return calls_.size();
    const size_t count = std::min(room, calls_.size());
    std::copy_n(calls_.begin(), count, calls);
    return count;
  }
  void Answer(const char* function, uint32_t result) {
    const std::lock_guard guard(lock_);
    answers_[function] = result;
  }
  // Thread numbers and answers go too: the next caller is thread 0 and every function answers 0
  // again.
  void Clear() {
    const std::lock_guard guard(lock_);
    calls_.clear();
    threads_.clear();
    answers_.clear();
  }

 private:
  std::mutex lock_;
  std::vector<StandInCall> calls_;
  std::vector<std::thread::id> threads_;
  std::map<std::string, uint32_t> answers_;
};

inline CallLog g_log;

}  // namespace qxhr

QXHR_EXPORT size_t StandIn_Calls(qxhr::StandInCall* calls, size_t room) {
  return qxhr::g_log.Copy(calls, room);
}
QXHR_EXPORT void StandIn_Answer(const char* function, uint32_t result) {
  qxhr::g_log.Answer(function, result);
}
QXHR_EXPORT void StandIn_Clear() { qxhr::g_log.Clear(); }
