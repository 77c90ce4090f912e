/*
 * Brackets calls in the trace: Enter writes the function's name, and one of the Returns closes the
 * entry, with the code in hex and as a signed number where there is one. Bind has to come first,
 * as it opens the log and settles the printer id's path. Error texts and block dumps ask log()
 * instead of on().
 */
#include "halftone/module/api_log.h"

#include <algorithm>

#include "common/logger.h"

namespace qxhr {

void ApiLog::Bind(QxhrLogger* logger) {
  Open(logger, "API_HT");
  if (!stem().empty() && printer_id_path_.empty())
    printer_id_path_ = NumberedStem(std::string(logger->file_prefix) + "CMC_C", ".bin") + ".bin";
}

void ApiLog::ReportError(std::string_view text) const {
  while (log() && !text.empty()) {
    const size_t end = std::min(text.find('\n'), text.size());
    SetErrorText(log(), std::string(text.substr(0, end)).c_str());
    AppendToFile(log()->error_log_path, "\n");
    // Steps over the line end too; the bound keeps the last line, which may have none, from
    // overrunning.
    text.remove_prefix(std::min(end + 1, text.size()));
  }
}

void ApiLog::Enter(const char* function) {
  if (on()) Add(MessageText("[%s]\n", function));
}

void ApiLog::Return(uint32_t code) {
  if (on()) End(MessageText("\t return_code = %Xh(%d)\n\n", code, static_cast<int32_t>(code)));
}

// A failure also tells the engine's detail, which is always 0.
void ApiLog::ReturnFromEngine(int32_t code) {
  if (code == 0) return Return(0);
  if (on()) End(MessageText("\t return_code = %Xh(%d):0h(0)\n\n", static_cast<uint32_t>(code), code));
}

void ApiLog::ReturnNothing() { End("\t return\n\n"); }

void ApiLog::Note(const char* text) {
  if (on()) End(MessageText("LOG:%s\n", text));
}

void ApiLog::DumpBlock(const char* suffix, std::span<const uint8_t> block) const {
  if (log() && !stem().empty()) AppendToFile((stem() + suffix + ".bin").c_str(), block.data(), block.size());
}

}  // namespace qxhr
