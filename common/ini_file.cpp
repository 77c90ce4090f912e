/*
 * Turns settings text into a list of key and value strings and answers lookups from it. Load
 * fetches the file and hands it to Parse, which replaces the earlier list. Text searches that list
 * from the front; Int and Path build on Text, so to them an empty value and a missing key are the
 * same.
 */
#include "common/ini_file.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "common/file_io.h"
#include "common/platform.h"

namespace qxhr {
namespace {

constexpr size_t kLongestLine = 1024;  // with its end; a longer one ends the file
constexpr size_t kLongestPath = 259;

std::string_view Trim(std::string_view text) {
  const size_t first = text.find_first_not_of(" \t");
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(" \t") - first + 1);
}

// "[name]" anywhere in the line; a "]" before its "[" makes the search begin anew behind both.
bool FindSection(std::string_view line, std::string_view& name) {
  constexpr size_t kNone = std::string_view::npos;
  size_t open = kNone, close = kNone;
  for (size_t i = 0; i < line.size(); ++i) {
    if (line[i] == '[') open = i;
    if (line[i] == ']') close = i;
    if (open == kNone || close == kNone) continue;
    // In "]x[y]" the "]" at 0 and the "[" at 2 cancel each other, and the last "]" finds no
    // partner: no section.
    if (close > open) {
      name = line.substr(open + 1, close - open - 1);
      return true;
    }
    open = close = kNone;
  }
  return false;
}

}  // namespace

bool IniFile::Load(const std::string& path) {
  keys_.clear();
  std::vector<uint8_t> text;
  // A folder or a file that was not read whole still counts as loaded, with the keys of whatever
  // was read.
  if (ReadWholeFile(path, text) == ReadOutcome::kNotOpened) return false;
  Parse({reinterpret_cast<const char*>(text.data()), text.size()});
  return true;
}

void IniFile::Parse(std::string_view text) {
  keys_.clear();
  bool unnamed = true;  // lines of named sections are never found
  while (!text.empty()) {
    const size_t end = text.find_first_of("\r\n");
    const size_t length = std::min(end, text.size());
    // Keys from earlier lines stay.
    if (length >= kLongestLine) return;
    std::string_view line = text.substr(0, length);
    text.remove_prefix(std::min(length + 1, text.size()));

    line = line.substr(0, line.find('\0'));
    // The comment is cut before the line is split, so a value can't contain "//".
    line = Trim(line.substr(0, line.find("//")));
    if (line.size() < 2) continue;
    // Tested before the "=", so "A=[1]" starts a section named "1" and yields no key.
    if (std::string_view name; FindSection(line, name)) {
      unnamed = name.empty();
      continue;
    }
    const size_t equals = line.rfind('=');  // the last one splits
    if (!unnamed || equals == std::string_view::npos || line[0] == '=') continue;
    keys_.emplace_back(Trim(line.substr(0, equals)), Trim(line.substr(equals + 1)));
  }
}

std::string IniFile::Text(std::string_view key) const {
  for (const auto& [name, value] : keys_)
    if (name == key) return value;
  return {};
}

int32_t IniFile::Int(std::string_view key, int32_t otherwise) const {
  const std::string value = Text(key);
  if (value.empty()) return otherwise;
  // "12 mm" gives 12.
  const long long number = std::strtoll(value.c_str(), nullptr, 10);
  return static_cast<int32_t>(std::clamp<long long>(number, std::numeric_limits<int32_t>::min(),
                                                    std::numeric_limits<int32_t>::max()));
}

std::string IniFile::Path(std::string_view key, std::string_view folder) const {
  std::string value = Text(key);
  // Quotes go only when the value begins with one, but then all of them, inner ones too.
  if (!value.empty() && value[0] == '"') std::erase(value, '"');
  if (value.empty()) return {};
  const std::string path = ResolvePath(folder, value);
  // Measured after resolving, so the folder counts too.
  return path.size() <= kLongestPath ? path : std::string();
}

}  // namespace qxhr
