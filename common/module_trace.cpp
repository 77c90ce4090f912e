#include "common/module_trace.h"

#include <algorithm>

#include "common/file_io.h"

namespace qxhr {

std::string NumberedStem(const std::string& stem, const char* ending) {
  constexpr int kLastNumber = 99998;
  int number = 1;
  while (number < kLastNumber && IsFileExist((stem + std::to_string(number) + ending).c_str())) ++number;
  return stem + std::to_string(number);
}

void ModuleTrace::Open(QxhrLogger* log, const char* name) {
  log_ = log;
  if (log && log->file_prefix[0] && stem_.empty())
    stem_ = NumberedStem(std::string(log->file_prefix) + name, ".log");
}

void ModuleTrace::Add(const std::string& text, int32_t more_tabs) {
  if (!on()) return;
  // Below 0 when the trace was switched on within a call.
  const std::string tabs(static_cast<size_t>(std::max(depth_ + more_tabs, 0)), '\t');
  char before = '\n';
  for (const char c : text) {
    if (before == '\n' && c != '\n') waiting_ += tabs;
    waiting_ += before = c;
  }
}

void ModuleTrace::GoOn(const std::string& text) {
  if (on()) waiting_ += text;
}

void ModuleTrace::End(const std::string& text) {
  Add(text);
  Flush();
}

void ModuleTrace::Flush() {
  if (waiting_.empty()) return;
  if (const auto file = OpenLogFile((stem_ + ".log").c_str())) file->Write(waiting_.data(), waiting_.size());
  waiting_.clear();
}

}  // namespace qxhr
