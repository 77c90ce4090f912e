#include "common/platform.h"

#include <dlfcn.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <system_error>
#include <thread>
#include <vector>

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

Result Workers::Run(int count, const std::function<Result(int)>& work) {
  if (count <= 0) return 0;
  std::vector<Result> results(static_cast<size_t>(count), 0);
  const auto run = [&](int i) { results[static_cast<size_t>(i)] = CatchAll([&] { return work(i); }); };

  std::vector<std::thread> threads;
  threads.reserve(static_cast<size_t>(count) - 1);
  for (int i = 1; i < count; ++i) {
    try {
      threads.emplace_back(run, i);
    } catch (const std::system_error&) {
      results[static_cast<size_t>(i)] = QXHR_ERR_INTERNAL;
    }
  }
  run(0);
  for (std::thread& thread : threads) thread.join();

  const auto failed = std::find_if(results.begin(), results.end(), [](Result r) { return r != 0; });
  return failed == results.end() ? 0 : *failed;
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
