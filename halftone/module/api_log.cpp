#include "halftone/module/api_log.h"

#include <algorithm>
#include <cstring>

#include "common/logger.h"

namespace qxhr {
namespace {

constexpr int kMostFiles = 99998;

// "<stem>N<ending>" with the first number that no file has.
int FreeNumber(const std::string& stem, const char* ending) {
  int number = 1;
  while (number < kMostFiles && IsFileExist((stem + std::to_string(number) + ending).c_str())) ++number;
  return number;
}

}  // namespace

void ApiLog::Bind(QxhrLogger* logger) {
  logger_ = logger;
  if (!logger || !logger->file_prefix[0] || !path_.empty()) return;
  const std::string prefix(logger->file_prefix, strnlen(logger->file_prefix, sizeof(logger->file_prefix)));
  stem_ = prefix + "API_HT" + std::to_string(FreeNumber(prefix + "API_HT", ".log"));
  path_ = stem_ + ".log";
  printer_id_path_ = prefix + "CMC_C" + std::to_string(FreeNumber(prefix + "CMC_C", ".bin")) + ".bin";
}

void ApiLog::ReportError(std::string_view text) const {
  while (logger_ && !text.empty()) {
    const size_t end = std::min(text.find('\n'), text.size());
    SetErrorText(logger_, std::string(text.substr(0, end)).c_str());
    WriteNewlineTo(logger_->error_log_path);
    text.remove_prefix(std::min(end + 1, text.size()));
  }
}

void ApiLog::Line(const std::string& text, int32_t more_tabs) {
  if (on())
    WriteTextTo(path_.c_str(), (std::string(static_cast<size_t>(depth_ + more_tabs), '\t') + text).c_str());
}

void ApiLog::Enter(const char* function) {
  if (on()) Line(MessageText("[%s]\n", function));
}

void ApiLog::Return(uint32_t code) {
  if (on()) Line(MessageText("\t return_code = %Xh(%d)\n\n", code, static_cast<int32_t>(code)));
}

// A failure also tells the engine's detail, which is always 0.
void ApiLog::ReturnFromEngine(int32_t code) {
  if (code == 0) return Return(0);
  if (on())
    Line(MessageText("\t return_code = %Xh(%d):%Xh(%d)\n\n", static_cast<uint32_t>(code), code, 0u, 0));
}

void ApiLog::ReturnNothing() { Line("\t return\n\n"); }

void ApiLog::Note(const char* text) {
  if (on()) Line(MessageText("LOG:%s\n", text));
}

void ApiLog::DumpBlock(const char* suffix, std::span<const uint8_t> block) const {
  if (logger_ && !stem_.empty()) AppendToFile((stem_ + suffix + ".bin").c_str(), block.data(), block.size());
}

}  // namespace qxhr
