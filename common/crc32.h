// The CRC-32 of zlib and PNG, eight bytes a step: a colour table has megabytes.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace qxhr {

// [k][byte]: what a byte does to the register k bytes later.
inline constexpr auto kCrc32Tables = [] {
  std::array<std::array<uint32_t, 256>, 8> tables{};
  for (uint32_t byte = 0; byte < 256; ++byte) {
    uint32_t crc = byte;
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
    tables[0][byte] = crc;
  }
  for (size_t k = 1; k < 8; ++k)
    for (size_t byte = 0; byte < 256; ++byte)
      tables[k][byte] = tables[k - 1][byte] >> 8 ^ tables[0][tables[k - 1][byte] & 255];
  return tables;
}();

inline uint32_t Crc32(std::span<const uint8_t> bytes) {
  const auto& table = kCrc32Tables;
  uint32_t crc = ~uint32_t{0};
  for (; bytes.size() >= 8; bytes = bytes.subspan(8)) {
    crc = table[7][bytes[0] ^ (crc & 255)] ^ table[6][bytes[1] ^ (crc >> 8 & 255)] ^
          table[5][bytes[2] ^ (crc >> 16 & 255)] ^ table[4][bytes[3] ^ crc >> 24] ^ table[3][bytes[4]] ^
          table[2][bytes[5]] ^ table[1][bytes[6]] ^ table[0][bytes[7]];
  }
  for (const uint8_t byte : bytes) crc = crc >> 8 ^ table[0][(crc ^ byte) & 255];
  return ~crc;
}

}  // namespace qxhr
