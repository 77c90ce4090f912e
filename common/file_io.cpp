/*
 * Opens, reads, writes and measures files by path, and formats and converts bounded text. Every
 * path goes through NativePath first. Streams that append to or replace a file come from
 * OpenStream, with open() flags that standard fopen modes can't express; FileIO leaves its other
 * modes to fopen. The log and dump functions build on FileIO and OpenStream, and failures come
 * back as results.
 */
#include "common/file_io.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <chrono>
#include <cstdarg>
#include <cstring>
#include <filesystem>
#include <new>
#include <system_error>
#include <thread>

#include "common/platform.h"

namespace qxhr {
namespace {

struct Mode {
  const char* open;
  bool read, write;
};

// By mode number. The modes that empty a file and read it again permit neither: nothing may use them.
constexpr Mode kModes[] = {
    {nullptr, false, false}, {"r", true, false},    {"w", false, true},    {"r+", true, true},
    {"w+", false, false},    {"a+", true, true},    {"rb", true, false},   {"wb", false, true},
    {"rb+", true, true},     {"wb+", false, false}, {"ab+", true, true},   {"rt", true, false},
    {"wt", false, true},     {"rt+", true, true},   {"wt+", false, false}, {"at+", true, true},
};

// O_NOFOLLOW makes open() fail with ELOOP when the last part of the path is a symbolic link. ELOOP
// is not in kPassing, so OpenLogFile gives up on it at once.
constexpr int kAppending = O_RDWR | O_CREAT | O_APPEND | O_NOFOLLOW;
constexpr int kReplacing = O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW;

// The errors after which OpenLogFile tries again; another errno ends its attempts.
constexpr int kPassing[] = {EAGAIN, EINTR, EBUSY, ETXTBSY, EMFILE, ENFILE, ENOMEM};

// The 0600 counts only when open() creates the file; one that exists keeps its permissions.
// Creating and emptying is the work of the flags, because fdopen does neither, and `mode` must not
// ask for access that the flags leave out.
std::FILE* OpenStream(const char* path, int flags, const char* mode) {
  const int file = open(path, flags | O_CLOEXEC, 0600);
  if (file < 0) return nullptr;
  std::FILE* stream = fdopen(file, mode);
  if (!stream) close(file);
  return stream;
}

constexpr size_t kMessageSize = 2048;

}  // namespace

// A number outside the table becomes mode 0, whose null open string makes Open() fail, so later
// lookups in kModes need no range check.
FileIO::FileIO(std::string_view path, uint8_t mode)
    : path_(NativePath(path)), mode_(mode < std::size(kModes) ? mode : uint8_t{0}) {}

bool FileIO::Open() {
  Close();
  const char* mode = kModes[mode_].open;
  if (!mode) return false;
  stream_.reset(mode[0] == 'a' ? OpenStream(path_.c_str(), kAppending, mode)
                               : std::fopen(path_.c_str(), mode));
  return IsOpen();
}

bool FileIO::Close() {
  // Released first, so that the deleter can't close the stream a second time. fclose writes out
  // what is still buffered, so a full disk may show only here.
  std::FILE* stream = stream_.release();
  return !stream || std::fclose(stream) == 0;
}

size_t FileIO::Read(void* buffer, size_t length) {
  return stream_ && kModes[mode_].read ? std::fread(buffer, 1, length, stream_.get()) : 0;
}

// In a mode that permits both, C wants a seek between reading and writing; the caller does it
// through stream().
size_t FileIO::Write(const void* data, size_t length) {
  return data && stream_ && kModes[mode_].write ? std::fwrite(data, 1, length, stream_.get()) : 0;
}

ReadOutcome ReadWholeFile(const std::string& path, std::vector<uint8_t>& bytes, size_t limit) {
  bytes.clear();
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(
      OpenStream(NativePath(path).c_str(), O_RDONLY | O_NONBLOCK, "rb"), std::fclose);  // waits for no pipe
  if (!file) return ReadOutcome::kNotOpened;
  struct stat info;
  // Asked of the open descriptor, not of the path, so that the answer holds for the very file that
  // is read.
  if (fstat(fileno(file.get()), &info) != 0 || !S_ISREG(info.st_mode)) return ReadOutcome::kNoFile;
  const auto size = static_cast<uint64_t>(info.st_size);
  if (size > limit) return ReadOutcome::kNotWhole;
  bytes.resize(static_cast<size_t>(size));
  // Shrinks to what arrived if the file became shorter after fstat; what was added after it is not
  // read.
  bytes.resize(std::fread(bytes.data(), 1, bytes.size(), file.get()));
  return bytes.size() == size ? ReadOutcome::kWhole : ReadOutcome::kNotWhole;
}

std::unique_ptr<FileIO> OpenLogFile(const char* path) {
  int length = 0;
  if (!StrLenMax(path, &length, 260) || length == 0) return nullptr;
  try {
    auto file = std::make_unique<FileIO>(path, kFileAppend);
    for (int attempt = 0; attempt < 10; ++attempt) {
      if (file->Open()) return file;
      // errno must still be that of the failed open, so no other call may come between Open() and
      // this test.
      if (std::count(std::begin(kPassing), std::end(kPassing), errno) == 0) break;
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
  } catch (const std::bad_alloc&) {  // destructors write logs too
  }
  return nullptr;
}

void AppendToFile(const char* path, const void* data, size_t length) {
  if (!path) return;
  FileIO file(path, kFileAppend);
  if (file.Open()) file.Write(data, length);
}

void AppendToFile(const std::string& path, std::string_view text) {
  AppendToFile(path.c_str(), text.data(), text.size());
}

bool WritePrivateFile(const std::string& path, std::string_view text) {
  std::FILE* stream = OpenStream(NativePath(path).c_str(), kReplacing, "wb");
  if (!stream) return false;
  const bool whole = std::fwrite(text.data(), 1, text.size(), stream) == text.size();
  // fclose stands first so that the stream is closed even after a short write.
  return std::fclose(stream) == 0 && whole;
}

int64_t GetFileSize(const char* path) {
  if (!path) return 0;
  std::error_code error;
  const auto size = std::filesystem::file_size(NativePath(path), error);
  return error ? 0 : static_cast<int64_t>(size);
}

bool IsFileExist(const char* path) {
  std::error_code error;
  return path && std::filesystem::is_regular_file(NativePath(path), error);
}

FileIdentity IdentifyFile(const std::string& path) {
  struct stat info;
  // Follows links: the identity is that of the target.
  if (stat(NativePath(path).c_str(), &info) != 0) return {};
  return {.device = info.st_dev,
          .inode = info.st_ino,
          .size = info.st_size,
          .changed = int64_t{info.st_ctim.tv_sec} * 1'000'000'000 + info.st_ctim.tv_nsec};
}

// vsnprintf returns the length that the whole text needs. With size 4, "abc" gives 3 and fits with
// its NUL; "abcd" gives 4, which is not below 4, so the buffer is emptied.
static int FormatList(char* buffer, size_t size, const char* format, va_list values) {
  if (!buffer || size == 0 || !format) return -1;
  const int length = std::vsnprintf(buffer, size, format, values);
  if (length >= 0 && static_cast<size_t>(length) < size) return length;
  buffer[0] = '\0';
  return -1;
}

int FormatText(char* buffer, size_t size, const char* format, ...) {
  va_list values;
  va_start(values, format);
  const int length = FormatList(buffer, size, format, values);
  va_end(values);
  return length;
}

std::string MessageText(const char* format, ...) {
  char text[kMessageSize] = "";
  va_list values;
  va_start(values, format);
  FormatList(text, sizeof(text), format, values);
  va_end(values);
  return text;
}

// A null text counts as one that does not end. With a max of 260 the longest accepted text has 259
// bytes, since its NUL must lie within the limit too.
bool StrLenMax(const char* text, int* length, int max) {
  const size_t limit = max > 0 ? static_cast<size_t>(max) : 0;
  const size_t found = text ? strnlen(text, limit) : limit;
  const bool ends = found < limit;
  *length = ends ? static_cast<int>(found) : 0;
  return ends;
}

bool Utf8ToWide(std::string_view text, std::vector<uint16_t>* output) {
  auto continues = [&](size_t at) { return at < text.size() && (text[at] & 0xC0) == 0x80; };
  for (size_t at = 0; at < text.size();) {
    if (continues(at)) {  // a stray one: no character starts here
      while (continues(at)) ++at;
      if (at == text.size()) return false;
    }
    const auto lead = static_cast<uint8_t>(text[at++]);
    const int ones = std::countl_one(lead);  // 0, or the length of the sequence in bytes
    if (ones > 6) continue;                  // 0xFE and 0xFF start no character
    // Keeps the payload bits of the first byte. E2 82 AC starts with three ones: 0xE2 & 0x0F is 2,
    // and two rounds of six bits make 0x20AC.
    uint32_t code = ones == 0 ? lead : lead & (0x7F >> ones);
    for (int i = 1; i < ones && at < text.size(); ++i) {
      const auto next = static_cast<uint8_t>(text[at++]);  // a byte that breaks the sequence goes with it
      if ((next & 0xC0) != 0x80) break;
      code = code << 6 | (next & 0x3F);
    }
    // 0x1F600 less 0x10000 is 0xF600, which gives 0xD83D and 0xDE00. The subtraction leaves the
    // lower ten bits alone, so the second unit can take them from `code` itself.
    if (code >= 0x10000 && code <= 0x10FFFF) {
      output->push_back(static_cast<uint16_t>(0xD800 + ((code - 0x10000) >> 10)));
      output->push_back(static_cast<uint16_t>(0xDC00 + (code & 0x3FF)));
    } else {
      output->push_back(static_cast<uint16_t>(code));
    }
  }
  return true;
}

}  // namespace qxhr
