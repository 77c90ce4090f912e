// A folder of its own for a test, removed at the end with all that is in it. Each is a new one, also in test
// programs that run side by side.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>

namespace qxhr {

class TempFolder {
 public:
  TempFolder() : path_(std::filesystem::temp_directory_path() / "qxhr_XXXXXX") {
    if (!mkdtemp(path_.data())) throw std::runtime_error("no temporary folder");
    path_ += '/';
  }
  ~TempFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }
  TempFolder(const TempFolder&) = delete;
  TempFolder& operator=(const TempFolder&) = delete;

  const std::string& path() const { return path_; }  // with its '/'
  // Empty when there is no such file.
  std::string Read(const std::string& name) const {
    std::ifstream file(path_ + name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }

 private:
  std::string path_;
};

}  // namespace qxhr
