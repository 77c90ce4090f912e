#include "common/timing_log.h"

#include <chrono>
#include <utility>

#include "common/file_io.h"

namespace qxhr {

void TimingLog::Enable(const std::string& file_name) {
  const std::lock_guard guard(lock_);
  records_.clear();
  file_name_ = file_name;
  enabled_ = true;
}

int64_t TimingLog::Mark(const char* event, const char* moment) noexcept try {
  if (!enabled_) return 0;
  std::string text = std::string(event) + moment;
  const std::lock_guard guard(lock_);  // records stay in the order of their stamps
  const std::chrono::nanoseconds now = std::chrono::steady_clock::now().time_since_epoch();
  records_.push_back({std::move(text), now.count() / 100});
  return records_.back().stamp;
} catch (...) {
  return 0;
}

void TimingLog::Write() const noexcept try {
  if (!enabled_ || file_name_.empty() || records_.empty()) return;
  std::string text;
  for (const Record& record : records_) {
    const double milliseconds = static_cast<double>(record.stamp - records_.front().stamp) / 10000;
    text += MessageText("%s\t:\t%.2lf\t[ms]\n", record.text.c_str(), milliseconds);
  }
  WritePrivateFile(file_name_, text);
} catch (...) {
}

}  // namespace qxhr
