// How many zero bytes begin and end a raster line: decides what is worth sending.
#pragma once

#include <cstdint>
#include <cstring>
#include <span>

namespace qxhr {

inline int32_t LeadingZeroBytes(std::span<const uint8_t> bytes) {
  size_t i = 0;
  for (uint64_t word; i + sizeof(word) <= bytes.size(); i += sizeof(word)) {
    std::memcpy(&word, bytes.data() + i, sizeof(word));
    if (word) break;
  }
  while (i < bytes.size() && !bytes[i]) ++i;
  return int32_t(i);
}

inline int32_t TrailingZeroBytes(std::span<const uint8_t> bytes) {
  size_t end = bytes.size();
  for (uint64_t word; end >= sizeof(word); end -= sizeof(word)) {
    std::memcpy(&word, bytes.data() + end - sizeof(word), sizeof(word));
    if (word) break;
  }
  while (end > 0 && !bytes[end - 1]) --end;
  return int32_t(bytes.size() - end);
}

}  // namespace qxhr
