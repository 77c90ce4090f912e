// All types are contract, although transforms use few of them: none goes for want of a caller.
//
// The data of a profile's tags in host order. Curves, matrices, tables and points become stages (stages.cpp)
// and black points (black_point.cpp); the other types are read for whoever asks.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <vector>

#include "common/byte_reader.h"

namespace qxhr::icc {

// Four characters as a profile's big-endian number.
constexpr uint32_t Signature(const char (&text)[5]) {
  return static_cast<uint32_t>(static_cast<uint8_t>(text[0])) << 24 | static_cast<uint8_t>(text[1]) << 16 |
         static_cast<uint8_t>(text[2]) << 8 | static_cast<uint8_t>(text[3]);
}

enum TagWarning : int32_t { kTextUnended = 2, kTextWithoutLanguage = 3, kSteepGamma = 4 };

// What an element says, in its own order: numbers (fixed-point ones in 16.16), then bytes, then inner
// elements. It borrows the profile's bytes.
struct Tag {
  uint32_t type = 0;  // "curv", "XYZ ", ...
  std::vector<int32_t> warnings;
  std::vector<int64_t> numbers;
  ByteReader bytes;
  std::vector<Tag> children;
};

// Reads a tag of one of the types, or of any known one when none is listed. Throws BadResource for another
// type, and for counts and offsets past the end. `data_space`: of the profile's header; it sizes the colours
// of "ncol".
Tag ReadTag(ByteReader bytes, std::initializer_list<uint32_t> types = {}, uint32_t data_space = 0);

// The nodes of a LUT tag ("mft1", "mft2", "mAB ", "mBA ") as they lie in the profile.
struct TagNodes {
  std::vector<int32_t> grid;  // nodes along each input
  int outputs = 0;
  int width = 2;  // bytes a value
  ByteReader values;

  uint64_t count() const { return values.size() / width; }
  // On the 16-bit scale.
  int32_t operator[](uint64_t i) const { return width == 1 ? values.U8(i) * 257 : values.U16(i * 2); }
};
std::optional<TagNodes> NodesOfTag(const Tag& tag);  // nothing for a tag without a table

}  // namespace qxhr::icc
