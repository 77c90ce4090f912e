// The services of the operating system that the engine needs, and nothing more: loading a module by path,
// running a group of threads, paths, and whether a shared folder can be trusted.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "common/result.h"

namespace qxhr {

// Owns a loaded library; unloads it when destroyed.
class SharedLibrary {
 public:
  SharedLibrary() = default;
  ~SharedLibrary() { Close(); }
  SharedLibrary(SharedLibrary&& other) noexcept : handle_(other.handle_) { other.handle_ = nullptr; }
  SharedLibrary& operator=(SharedLibrary&& other) noexcept {
    if (this != &other) {
      Close();
      handle_ = other.handle_;
      other.handle_ = nullptr;
    }
    return *this;
  }

  bool Open(const std::string& path);  // false: cannot be loaded
  void Close();
  bool IsOpen() const { return handle_ != nullptr; }
  void* Find(const char* name) const;  // null: not exported

 private:
  void* handle_ = nullptr;
};

// Runs work(0) to work(count - 1) at the same time and waits for all of them; index 0 runs on the caller's
// thread. Belongs to whoever runs the work: its threads start when a run first needs them and stay until it
// is destroyed, which must happen before a library is unloaded that the work called.
class Workers {
 public:
  Workers() = default;
  ~Workers();
  Workers(const Workers&) = delete;
  Workers& operator=(const Workers&) = delete;

  // The first non-zero result in index order. An exception inside counts as its code, a thread that cannot
  // start as QXHR_ERR_INTERNAL.
  Result Run(int count, const std::function<Result(int)>& work);

 private:
  enum State : int { kIdle, kWork, kQuit };
  struct Thread {
    std::atomic<int> state{kIdle};
    std::thread thread;
  };
  void StartThreads(size_t count);
  void Serve(Thread& self, size_t index);
  void RunOne(size_t index);

  std::vector<std::unique_ptr<Thread>> threads_;  // thread i - 1 runs index i
  const std::function<Result(int)>* work_ = nullptr;
  std::vector<Result> results_;
};

// '/' and '\' both separate on input, '/' is written.
std::string NativePath(std::string_view path);

// The folder of a path, with its '/' at the end; "./" when it names none.
std::string FolderOf(std::string_view path);

// `path` as seen from `folder`: ".\x", "./x", "..\x" and "../x" are relative to it, everything else stands as
// it is.
std::string ResolvePath(std::string_view folder, std::string_view path);

// True for a real folder (no link) that the effective user owns and others cannot write. Folders below /tmp
// count only then: anybody may have prepared them.
bool IsTrustedFolder(const std::string& path);

}  // namespace qxhr
