// The services of the operating system that the engine needs, and nothing more: loading a module by path,
// running a group of threads, paths, and whether a shared folder can be trusted.
#pragma once

#include <algorithm>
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

constexpr int32_t kMaxThreads = 16;  // of a crew

// A crew of threads that work on one thing at a time; the caller's thread is one of them. The others start
// when a run first needs them and sleep between two runs. A process that is forked then starts its own.
class Workers {
 public:
  Workers() = default;
  ~Workers() { EndThreads(); }
  Workers(const Workers&) = delete;
  Workers& operator=(const Workers&) = delete;

  // How many work on what is shared out. Each page says it anew.
  void SetCount(int32_t count) { count_ = std::clamp(count, 1, kMaxThreads); }
  int32_t count() const { return count_; }
  void EndThreads();  // until the next run needs them

  // Does work(0) to work(count - 1) at the same time, index 0 on the caller's thread, and waits for all. The
  // first non-zero result in index order. An exception inside counts as its code, a thread that cannot start
  // as QXHR_ERR_INTERNAL.
  Result Run(int count, const std::function<Result(int)>& work);
  // Shares rows out that don't need each other: work(first, end, index) gets neighbours, `fewest` at least.
  template <class Work>
  Result Share(int32_t rows, int32_t fewest, const Work& work) {
    const int32_t shares = std::clamp(rows / fewest, 1, count_);
    const auto begin = [&](int index) { return static_cast<int32_t>(int64_t{rows} * index / shares); };
    const auto run = [&](int index) -> Result { return work(begin(index), begin(index + 1), index); };
    return Run(shares, std::cref(run));
  }

 private:
  enum State : int { kIdle, kWork, kQuit };
  struct Thread {
    std::atomic<int> state{kIdle};
    std::thread thread;
  };
  void LeaveThreadsToParent();
  void StartThreads(size_t count);
  void Serve(Thread& self, size_t index);
  void RunOne(size_t index);

  int32_t count_ = 1;
  int process_ = 0;                               // that the threads belong to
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
