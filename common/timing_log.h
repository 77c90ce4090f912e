// Time stamps of named events, written once as milliseconds since the first one. Any thread may mark. Without
// memory a stamp or the file is missing: no call fails for its log.
#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

namespace qxhr {

class TimingLog {
 public:
  void Enable(const std::string& file_name);  // starts anew when it was enabled before
  // `moment` is joined to the event's name. The stamp in units of 100 ns; 0 when there is none.
  int64_t Mark(const char* event, const char* moment = "") noexcept;
  void Write() const noexcept;  // when all other threads have ended

 private:
  struct Record {
    std::string text;
    int64_t stamp;
  };
  std::mutex lock_;
  std::vector<Record> records_;
  std::string file_name_;
  bool enabled_ = false;
};

}  // namespace qxhr
