// A settings file, read once: "key = value" lines of the unnamed section. The core's settings and the log
// settings are such files. Knows nothing of what the keys mean.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace qxhr {

class IniFile {
 public:
  bool Load(const std::string& path);  // false: cannot be opened; the file then has no keys
  void Parse(std::string_view text);

  // The value of the first line with exactly this key; empty when there is none.
  std::string Text(std::string_view key) const;
  // The value as a decimal number (0 when it does not begin with one); `otherwise` when there is no value.
  int32_t Int(std::string_view key, int32_t otherwise) const;
  // The value as a path without quotes, relative forms seen from `folder`; empty above 259 characters.
  std::string Path(std::string_view key, std::string_view folder) const;

 private:
  std::vector<std::pair<std::string, std::string>> keys_;
};

}  // namespace qxhr
