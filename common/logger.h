// The log object's functions. Core and modules each have their own copy of them and share one QxhrLogger. An
// empty path in it means "no logging": then every function here does nothing.
#pragma once

#include <cstdint>

#include "common/file_io.h"
#include "qxhr/logger.h"

namespace qxhr {

// Used when a real folder of the effective user lies there; anybody could have prepared another one.
inline constexpr char kDefaultLogRoot[] = "/tmp/qxhrlog";
inline constexpr char kDefaultDumpRoot[] = "/tmp/qxhrimg";

// Names the dated log files below `root`, and reads the switches that lie there. False: the root is no
// folder, or too long for the names below it, or nothing is switched on.
bool CreateLogPrefix(QxhrLogger* log, const char* root);
// Adds the switches of the log settings file, and `extra`, to the flags.
void ReadLogSettings(QxhrLogger* log, uint32_t extra);
// Names the image dumps below `root`; CreateLogPrefix comes first, it chooses the number.
bool CreateDumpFolders(QxhrLogger* log, const char* root);

// Keeps the first failure message since the owner last emptied last_error, and appends every one to the error
// log. Any thread of any library may call it. The text is data, never a format.
void SetErrorText(QxhrLogger* log, const char* text);

// The local date and time, in a format of strftime.
std::string LocalTime(const char* format);

}  // namespace qxhr
