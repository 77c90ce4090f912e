// A module's trace of its calls: one text file for each of its objects, on while the core's log object says
// so. What the lines say is the business of the modules' own logs, which build on this class: it knows where
// lines go and how far they are indented. Tracing has no effect on printing.
#pragma once

#include <cstdint>
#include <string>

#include "qxhr/logger.h"

namespace qxhr {

// `stem` with the first number behind it for which there is no file with this ending.
std::string NumberedStem(const std::string& stem, const char* ending);

class ModuleTrace {
 public:
  // The calls that one makes stand a tab deeper than itself. Its lines so far are written before it begins.
  void Call() {
    Flush();
    ++depth_;
  }
  void Back() { --depth_; }

 protected:
  // Chooses the file the first time: "<prefix of the log><name>N.log". A log without a prefix writes nothing.
  void Open(QxhrLogger* log, const char* name);

  QxhrLogger* log() const { return log_; }
  const std::string& stem() const { return stem_; }  // the file's name without ".log"; empty: no file
  bool on() const { return log_ && !stem_.empty() && (log_->flags & kLogModuleApi); }
  bool shows_records() const { return on() && log_->enabled; }

  // Lines, or a piece of one: tabs come before the piece and before each further line in it.
  void Add(const std::string& text, int32_t more_tabs = 0);
  void GoOn(const std::string& text);  // without tabs, wherever the last piece ended
  void End(const std::string& text);   // what a call or a note ends with

 private:
  void Flush();

  QxhrLogger* log_ = nullptr;
  std::string stem_;
  std::string waiting_;  // the file is open only while they are written
  int32_t depth_ = 0;
};

}  // namespace qxhr
