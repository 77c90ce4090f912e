/*
 * Keeps one log file for the whole process and appends lines to it. StartLogger swaps in a new
 * file and WriteLogLine writes to the current one, both under the same mutex; until a start
 * succeeds, lines are dropped.
 */
#include "inkconsumption/log.h"

#include <cstdio>
#include <memory>
#include <mutex>

#include "common/logger.h"
#include "common/platform.h"

namespace velora {
namespace {

// Indexed by LogLevel, so the order must match that enum.
constexpr const char* kLevelNames[] = {"trace", "debug", "info", "warn", "error", "fatal"};

// Instances of several threads share the file.
std::mutex log_mutex;
std::unique_ptr<qxhr::FileIO> log_file;

}  // namespace

void StartLogger(const std::string& folder) noexcept {
  try {
    // Returning here leaves an earlier instance's file in use.
    if (!qxhr::IsTrustedFolder(folder)) return;
    const std::string path = folder + "/velora_log_" + qxhr::LocalTime("%Y%m%d_%H%M%S") + ".log";
    auto file = std::make_unique<qxhr::FileIO>(path, qxhr::kFileAppend);
    file->Open();  // one that cannot be opened swallows its lines
    const std::lock_guard lock(log_mutex);
    log_file = std::move(file);
  } catch (...) {
    std::fputs("Faile to initialize logger.\n", stderr);
  }
}

void WriteLogLine(LogLevel level, const std::string& message) {
  const std::lock_guard lock(log_mutex);
  if (!log_file || !log_file->IsOpen()) return;
  const std::string line = fmt::format("[{}] [{}] {}\n", qxhr::LocalTime("%Y-%m-%d %H:%M:%S"),
                                       kLevelNames[static_cast<int>(level)], message);
  log_file->Write(line.data(), line.size());
  // Flushed line by line, so that a later crash does not lose what was logged.
  std::fflush(log_file->stream());
}

}  // namespace velora
