// The module's own log. It is on when its folder exists at the moment an instance is created; every creation
// then begins a new file, which all living instances write to.
#pragma once

#include <fmt/format.h>

#include <string>

namespace velora {

inline constexpr char kLogFolder[] = "/tmp/velora_log";

enum class LogLevel { kTrace, kDebug, kInfo, kWarn, kError, kFatal };
inline constexpr LogLevel kLogThreshold = LogLevel::kInfo;

// Does nothing without a folder that only the effective user can write.
void StartLogger(const std::string& folder = kLogFolder) noexcept;

void WriteLogLine(LogLevel level, const std::string& message);

template <class... Args>
void Log(LogLevel level, fmt::format_string<Args...> format, Args&&... args) {
  if (level >= kLogThreshold) WriteLogLine(level, fmt::format(format, std::forward<Args>(args)...));
}

}  // namespace velora
