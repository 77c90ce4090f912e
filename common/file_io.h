// Files and bounded text, as the core and the modules use them. Paths may carry '/' or '\'. Nothing here
// throws but for memory. All of it is contract, the modes without a name too: nothing goes for want of a
// caller.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace qxhr {

// Numbered open modes; the ones in use have names. Modes that append open no links and keep a new file
// private, because logs and dumps may lie in folders that others can write.
enum FileMode : uint8_t { kFileWrite = 7, kFileUpdate = 8, kFileAppend = 10 };

// Owns a stream; closes it when destroyed.
class FileIO {
 public:
  FileIO(std::string_view path, uint8_t mode);

  bool Open();   // closes an open stream first; false for an invalid mode or a file that cannot be opened
  bool Close();  // false when what was written did not reach the file
  bool IsOpen() const { return stream_ != nullptr; }
  size_t Read(void* buffer, size_t length);       // bytes read; 0 when closed or when the mode forbids it
  size_t Write(const void* data, size_t length);  // bytes written, likewise
  std::FILE* stream() const { return stream_.get(); }

 private:
  struct CloseStream {
    void operator()(std::FILE* stream) const { std::fclose(stream); }
  };
  std::unique_ptr<std::FILE, CloseStream> stream_;
  std::string path_;
  uint8_t mode_;
};

enum class ReadOutcome : uint8_t {
  kWhole,
  kNotOpened,
  kNoFile,   // a folder, a pipe or a device; nothing is read
  kNotWhole  // above the limit, then nothing is read; or it ended before its size
};

// Reads a regular file of up to `limit` bytes; `bytes` holds what was read. Offsets in resources have 32
// bits, hence the usual limit.
ReadOutcome ReadWholeFile(const std::string& path, std::vector<uint8_t>& bytes, size_t limit = UINT32_MAX);

// Opens a log for appending; waits up to a second for what may pass, like too many open files. Null: no log.
std::unique_ptr<FileIO> OpenLogFile(const char* path);
// Every log and dump grows through these; the file is open only for that. Nothing for an empty path.
void AppendToFile(const char* path, const void* data, size_t length);
void AppendToFile(const std::string& path, std::string_view text);
// Makes a dump or a log anew, as private as those that are appended to. False when it isn't whole.
bool WritePrivateFile(const std::string& path, std::string_view text);

int64_t GetFileSize(const char* path);  // 0 when there is no such file
bool IsFileExist(const char* path);     // a regular file, no folder

// Tells a file from others that lie at its path sooner or later, and from itself with other contents.
struct FileIdentity {
  uint64_t device = 0, inode = 0;
  int64_t size = 0;
  int64_t changed = 0;  // nanoseconds; of the inode: packages and copies set the file's own time
  bool operator==(const FileIdentity&) const = default;
};
FileIdentity IdentifyFile(const std::string& path);  // all 0 when there is none

// Formats into `size` bytes. A text that does not fit is not cut: the buffer becomes empty, the result -1.
__attribute__((format(printf, 3, 4))) int FormatText(char* buffer, size_t size, const char* format, ...);
// The same for an error text or a log line of up to 2,047 characters.
__attribute__((format(printf, 1, 2))) std::string MessageText(const char* format, ...);

// True, and the length, when the text ends within `max` bytes; else false and 0.
bool StrLenMax(const char* text, int* length, int max);

// Appends the UTF-16 units of a UTF-8 text; false when it ends among stray continuation bytes.
bool Utf8ToWide(std::string_view text, std::vector<uint16_t>* output);

}  // namespace qxhr
