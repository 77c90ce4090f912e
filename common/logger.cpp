#include "common/logger.h"

#include <sys/stat.h>

#include <atomic>
#include <ctime>
#include <string>
#include <string_view>
#include <thread>

#include "common/ini_file.h"
#include "common/platform.h"

namespace qxhr {
namespace {

constexpr int kMostLogs = 99998;  // of one hour
constexpr int kHighestMarker = 512;
constexpr std::string_view kLongestName = "/HTM2_1231_23h_99998_ErrStrInfo.log";

// The root without a separator at its end, or nothing when it cannot be used.
std::string AcceptRoot(const char* root) {
  if (!root) return {};
  std::string folder = NativePath(root);
  while (folder.size() > 1 && folder.back() == '/') folder.pop_back();
  // A name that does not fit is stored empty, and the files would land in the host's current folder.
  if (folder.size() + kLongestName.size() >= sizeof(QxhrLogger::error_log_path)) return {};
  const bool shared = folder == kDefaultLogRoot || folder == kDefaultDumpRoot;
  struct stat found = {};
  const bool usable = stat(folder.c_str(), &found) == 0 && S_ISDIR(found.st_mode);
  return usable && (!shared || IsTrustedFolder(folder)) ? folder : std::string();
}

// "month day _ hour h _ number _", as every log and dump of an instance begins.
std::string Stamp(int32_t number) { return LocalTime("%m%d_%Hh_") + std::to_string(number) + "_"; }

template <size_t kSize>
void Store(char (&field)[kSize], const std::string& text) {
  FormatText(field, kSize, "%s", text.c_str());
}

// The highest file named by a number in the folder; 1 when there is none, so that a log root alone turns the
// trace of the host's calls on.
uint32_t MarkerNumber(const std::string& folder) {
  for (int n = kHighestMarker; n >= 2; --n) {
    if (IsFileExist((folder + "/" + std::to_string(n)).c_str())) return static_cast<uint32_t>(n);
  }
  return 1;
}

}  // namespace

bool CreateLogPrefix(QxhrLogger* log, const char* root) {
  log->flags = 0;
  log->enabled = 0;
  const std::string folder = AcceptRoot(root);
  if (folder.empty()) return false;
  Store(log->root_folder, folder);
  for (log->counter = 1; log->counter <= kMostLogs; ++log->counter) {
    Store(log->file_prefix, folder + "/HTM2_" + Stamp(log->counter));
    if (IsFileExist((std::string(log->file_prefix) + "API.log").c_str())) continue;
    ReadLogSettings(log, MarkerNumber(folder));
    return log->flags != 0;
  }
  return false;
}

void ReadLogSettings(QxhrLogger* log, uint32_t extra) {
  struct Switch {
    const char* key;
    uint32_t flag;
  };
  static constexpr Switch kSwitches[] = {
      {"InputImage", kLogInputImage},       {"InternalAPI", kLogModuleApi},
      {"InternalImage", kLogInternalImage}, {"InternalData", kLogInternalData},
      {"CMC_C", kLogColourConversion},      {"VL_API", kLogInkModule},
  };
  const std::string folder = log->root_folder[0] ? log->root_folder : AcceptRoot(kDefaultLogRoot);
  IniFile settings;
  if (!folder.empty()) settings.Load(folder + "/qxhrlog.ini");
  for (const Switch& s : kSwitches) {
    if (settings.Int(s.key, 0) > 0) log->flags |= s.flag;
  }
  log->flags |= extra;
}

bool CreateDumpFolders(QxhrLogger* log, const char* root) {
  const std::string folder = AcceptRoot(root);
  if (folder.empty()) return false;
  const std::string stamp = Stamp(log->counter);
  Store(log->htm2_dump_prefix, folder + "/HTM2_" + stamp);
  Store(log->image_dump_prefix, folder + "/Img_" + stamp);
  Store(log->halftone_dump_prefix, folder + "/Hto_" + stamp);
  return true;
}

void SetErrorText(QxhrLogger* log, const char* text) {
  if (!log || !log->error_log_path[0] || !text || !text[0]) return;
  std::atomic_ref<uint8_t> lock(
      log->error_lock);  // in the record: each library has its own copy of this code
  while (lock.exchange(1, std::memory_order_acquire)) std::this_thread::yield();
  // Nothing here may throw: the lock would stay.
  if (!log->last_error[0]) FormatText(log->last_error, sizeof(log->last_error), "%s", text);
  lock.store(0, std::memory_order_release);
  AppendToFile(log->error_log_path, text);
}

std::string LocalTime(const char* format) {
  const std::time_t now = std::time(nullptr);
  std::tm local = {};
  localtime_r(&now, &local);
  char text[32];
  return std::string(text, std::strftime(text, sizeof(text), format, &local));
}

}  // namespace qxhr
