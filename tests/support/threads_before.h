// For tests that look for threads left behind.
#pragma once

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <set>
#include <thread>

namespace qxhr {

// The threads that this process had when it was made.
class ThreadsBefore {
 public:
  ThreadsBefore() {
    std::thread([] {}).join();  // the thread sanitizer starts one of its own with the first, which stays
    before_ = Listed();
  }
  // Whether all others have ended. The system may list one a moment longer than its join: this waits for it.
  bool AreAllThatStay() const {
    for (int i = 0; i < 6000; ++i) {
      if (std::ranges::includes(before_, Listed())) return true;
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return false;
  }

 private:
  using Tasks = std::set<std::filesystem::path>;
  static Tasks Listed() { return {std::filesystem::directory_iterator("/proc/self/task"), {}}; }
  Tasks before_;
};

}  // namespace qxhr
