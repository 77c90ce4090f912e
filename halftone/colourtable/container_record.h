// One piece of a colour-table container: a tag body made of fields, each an array of equally wide numbers. A
// field's length may follow from the values of earlier ones; whoever writes a record sets its fields in
// order.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "common/byte_reader.h"
#include "common/byte_writer.h"

namespace qxhr {

// Four characters as they stand in the file.
constexpr uint32_t TagSignature(const char (&text)[5]) {
  uint32_t value = 0;
  for (int i = 3; i >= 0; --i) value = value << 8 | static_cast<uint8_t>(text[i]);
  return value;
}

// How the number of a field's elements follows from earlier fields; f1 is the first value of field 1.
enum class FieldCount : uint8_t {
  kFixed,
  kF1,
  kF2,
  kGridSum,    // the grid sizes in field 4, one an input channel, added up
  kGridNodes,  // f2 values for every node of that grid
  kEvenAxes,   // f1 axes of f4 values
  kEvenNodes,  // f2 values for every node of that even grid
  kF1TimesF3,
  kF1TimesF3Plus2
};

struct ProfileFieldDesc {
  uint8_t element_size;  // 1, 2 or 4 bytes; 0 in a field that this version lacks
  FieldCount rule = FieldCount::kFixed;
  uint32_t count = 1;  // of a fixed field
  uint32_t value = 0;  // in a new record
};

class CProfileRecord {
 public:
  // A new record of a tag type: its defaults and no variable elements. An unknown type has its signature
  // alone. `version` is the container's, for the one type whose layout depends on it.
  CProfileRecord(uint32_t type, int version);

  // Reads the fields from the first byte of `source` on; throws BadResource when they pass its end.
  void Parse(const ByteReader& source);
  size_t GetSize() const;
  void Write(ByteWriter& out) const;

  uint32_t type() const { return Value(0); }
  int FieldNumber() const { return static_cast<int>(fields_.size()); }
  uint32_t ElemSize(int field) const { return fields_[field].desc.element_size; }
  uint32_t ElemCount(int field) const { return fields_[field].count; }

  // The bytes of a field as they stand in the container (little-endian).
  std::span<uint8_t> Field(int field) { return fields_[field].bytes; }
  std::span<const uint8_t> Field(int field) const { return fields_[field].bytes; }

  uint32_t Value(int field, size_t index = 0) const;  // 0 past the end
  std::vector<uint32_t> Values(int field) const;
  // As many values as the field has elements; the fields behind it then take their new lengths.
  void SetValues(int field, const std::vector<uint32_t>& values);

 private:
  struct FieldData {
    ProfileFieldDesc desc;
    uint32_t count;
    std::vector<uint8_t> bytes;
  };
  uint64_t CountOf(const ProfileFieldDesc& desc) const;

  std::vector<FieldData> fields_;
};

}  // namespace qxhr
