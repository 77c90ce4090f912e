// Lists of ink and channel codes.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace qxhr {

constexpr int32_t kMaxCodes = 20;  // inks or channels in one list

inline bool Contains(std::span<const int32_t> list, int32_t value) {
  return std::find(list.begin(), list.end(), value) != list.end();
}

// Stored lists have room for more codes: negative ones mean "free".
inline std::vector<int32_t> UsedCodes(std::vector<int32_t> stored) {
  std::erase_if(stored, [](int32_t code) { return code < 0; });
  return stored;
}

// Up to 20 codes; entries behind `count` are -1.
struct CodeList {
  int32_t count = 0;
  std::array<int32_t, kMaxCodes> codes = Empty();

  std::span<const int32_t> list() const { return {codes.data(), static_cast<size_t>(count)}; }
  bool Has(int32_t code) const { return Contains(list(), code); }
  // The code's position, -1 when absent.
  int32_t Find(int32_t code) const {
    const auto known = list();
    const auto found = std::find(known.begin(), known.end(), code);
    return found == known.end() ? -1 : static_cast<int32_t>(found - known.begin());
  }
  bool Append(int32_t code) {  // false: full
    if (count == kMaxCodes) return false;
    codes[static_cast<size_t>(count++)] = code;
    return true;
  }

  static CodeList Of(std::span<const int32_t> codes) {  // as many as fit
    CodeList list;
    for (const int32_t code : codes) list.Append(code);
    return list;
  }
  static constexpr std::array<int32_t, kMaxCodes> Empty() {
    std::array<int32_t, kMaxCodes> codes{};
    codes.fill(-1);
    return codes;
  }
};

}  // namespace qxhr
