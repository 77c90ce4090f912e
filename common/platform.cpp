#include "common/platform.h"

#include <dlfcn.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <system_error>
#include <utility>

#include "common/guard.h"

namespace qxhr {

bool SharedLibrary::Open(const std::string& path) {
  Close();
  handle_ = dlopen(NativePath(path).c_str(), RTLD_NOW | RTLD_LOCAL);
  return handle_ != nullptr;
}

void SharedLibrary::Close() {
  if (handle_) dlclose(handle_);
  handle_ = nullptr;
}

void* SharedLibrary::Find(const char* name) const { return handle_ ? dlsym(handle_, name) : nullptr; }

void Workers::EndThreads() {
  LeaveThreadsToParent();
  for (const auto& thread : threads_) {
    thread->state = kQuit;
    thread->state.notify_one();
    thread->thread.join();
  }
  threads_.clear();
}

Result Workers::Run(int count, const std::function<Result(int)>& work) {
  if (count <= 0) return 0;
  const size_t others = static_cast<size_t>(count) - 1;
  StartThreads(others);
  results_.assign(others + 1, QXHR_ERR_INTERNAL);
  work_ = &work;

  const size_t used = std::min(others, threads_.size());
  for (size_t i = 0; i < used; ++i) {
    threads_[i]->state = kWork;
    threads_[i]->state.notify_one();
  }
  RunOne(0);
  for (size_t i = 0; i < used; ++i) threads_[i]->state.wait(kWork);

  const auto failed = std::find_if(results_.begin(), results_.end(), [](Result r) { return r != 0; });
  return failed == results_.end() ? 0 : *failed;
}

// A forked process has the handles without the threads: they can be neither joined nor detached, so they stay
// as they are.
void Workers::LeaveThreadsToParent() {
  const int process = getpid();
  if (std::exchange(process_, process) == process) return;
  for (auto& thread : threads_) static_cast<void>(thread.release());
  threads_.clear();
}

void Workers::StartThreads(size_t count) {
  LeaveThreadsToParent();
  try {
    while (threads_.size() < count) {
      auto started = std::make_unique<Thread>();
      Thread& self = *started;
      threads_.reserve(threads_.size() + 1);
      self.thread = std::thread([this, &self, index = threads_.size() + 1] { Serve(self, index); });
      threads_.push_back(std::move(started));
    }
  } catch (const std::system_error&) {  // Run tells which work was not done
  }
}

void Workers::Serve(Thread& self, size_t index) {
  for (self.state.wait(kIdle); self.state != kQuit; self.state.wait(kIdle)) {
    RunOne(index);
    self.state = kIdle;
    self.state.notify_one();
  }
}

void Workers::RunOne(size_t index) {
  results_[index] = CatchAll([&] { return (*work_)(static_cast<int>(index)); });
}

std::string NativePath(std::string_view path) {
  std::string native(path);
  std::replace(native.begin(), native.end(), '\\', '/');
  return native;
}

std::string FolderOf(std::string_view path) {
  const std::string native = NativePath(path);
  const size_t slash = native.rfind('/');
  return slash == std::string::npos ? "./" : native.substr(0, slash + 1);
}

std::string ResolvePath(std::string_view folder, std::string_view path) {
  std::string native = NativePath(path);
  std::string base = NativePath(folder);
  if (base.empty()) base = "./";
  if (base.back() != '/') base += '/';
  if (native.starts_with("./")) return base + native.substr(2);
  if (native.starts_with("../")) return base + native;
  return native;
}

bool IsTrustedFolder(const std::string& path) {
  struct stat info;
  std::string folder = path;
  while (folder.size() > 1 && folder.back() == '/') folder.pop_back();  // lstat would follow "link/"
  return lstat(folder.c_str(), &info) == 0 && S_ISDIR(info.st_mode) && info.st_uid == geteuid() &&
         (info.st_mode & (S_IWGRP | S_IWOTH)) == 0;
}

}  // namespace qxhr
