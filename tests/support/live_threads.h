// How many threads this process has, for tests that look for threads left behind. One that was joined doesn't
// count, though the system may list it a moment longer.
#pragma once

#include <filesystem>
#include <fstream>
#include <limits>
#include <string>
#include <thread>

namespace qxhr {

inline int LiveThreads() {
  std::thread([] {}).join();  // the thread sanitizer starts one of its own with the first, which stays
  int live = 0;
  for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
    constexpr unsigned kExiting = 4;
    std::ifstream stat(task.path() / "stat");  // number (name) state, five numbers, flags
    stat.ignore(std::numeric_limits<std::streamsize>::max(), ')');
    std::string skipped;
    for (int i = 0; i < 6; ++i) stat >> skipped;
    unsigned flags = kExiting;  // what can't be read any more has ended
    stat >> flags;
    live += !(flags & kExiting);
  }
  return live;
}

}  // namespace qxhr
