#include "inkconsumption/log.h"

#include <cstdio>
#include <ctime>
#include <memory>
#include <mutex>

#include "common/file_io.h"
#include "common/platform.h"

namespace velora {
namespace {

constexpr const char* kLevelNames[] = {"trace", "debug", "info", "warn", "error", "fatal"};

// Instances of several threads share the file.
std::mutex log_mutex;
std::unique_ptr<qxhr::FileIO> log_file;

std::string LocalTime(const char* format) {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  localtime_r(&now, &local);
  char text[32];
  return std::string(text, std::strftime(text, sizeof(text), format, &local));
}

}  // namespace

void StartLogger(const std::string& folder) noexcept {
  try {
    if (!qxhr::IsTrustedFolder(folder)) return;
    const std::string path = folder + "/velora_log_" + LocalTime("%Y%m%d_%H%M%S") + ".log";
    auto file = std::make_unique<qxhr::FileIO>(path, qxhr::kFileAppendLog);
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
  const std::string line = fmt::format("[{}] [{}] {}\n", LocalTime("%Y-%m-%d %H:%M:%S"),
                                       kLevelNames[static_cast<int>(level)], message);
  log_file->Write(line.data(), line.size());
  std::fflush(log_file->stream());
}

}  // namespace velora
