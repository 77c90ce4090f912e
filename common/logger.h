// The log object's functions. Core and modules each have their own copy of them and share one QxhrLogger. An
// empty path in it means "no logging": then every function here does nothing.
#pragma once

#include <cstdint>

#include "common/file_io.h"
#include "qxhr/logger.h"
#include "qxhr/qxhr.h"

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

void WriteText(const char* text, FileIO* file);
void WriteTextTo(const char* path, const char* text);  // appends; the file is open only for that
void WriteNewlineTo(const char* path);

// Local date and time; the year with its century, months and days from 1. 0, or QXHR_ERR_PARAM_NOT_SUPPORT.
uint32_t GetDate(int32_t* year, int32_t* month, int32_t* day);
uint32_t GetTime(int32_t* hour, int32_t* minute, int32_t* second);

// The page description as text, for the trace of a page's start: lines with `depth` more tabs. They run
// before anything is checked: at most 10 records, 20 codes and 20 custom parameters of a list are read.
void DumpBaseInfo(const char* path, const BASE_INFO* base, int depth = 0);
void DumpColorConvChInfo(const char* path, int32_t count, const CCC* records, int depth = 0);
void DumpImageInfo(const char* path, int32_t count, const IMAGE_INFO* images, int depth = 0);
void DumpConvInfo(const char* path, int32_t count, const CONV_INFO* conversions, int depth = 0);

}  // namespace qxhr
