/*
 * Describes the body of each tag type as a list of fields and reads, edits and writes a record by
 * that list. The constructor picks the list by type and version. Many fields have no fixed length:
 * CountOf works it out from the small fields in front, so Parse and SetValues go through the
 * fields in ascending order and size each one from those already known.
 */
#include "halftone/colourtable/container_record.h"

#include <algorithm>
#include <iterator>
#include <stdexcept>

namespace qxhr {
namespace {

constexpr uint64_t kLargestField = 0x7FFFFFFF;
constexpr int kInkTableVersion = 5100;  // from here on an ink table names its inks

using enum FieldCount;

struct Schema {
  std::vector<uint32_t> types;
  std::vector<ProfileFieldDesc> fields;  // from field 1 on; field 0 is the type
};

// Field 4 has one axis length for each of the F1 inputs. With 3 inputs, 4 outputs and axes of 17,
// field 6 has 51 values and field 7 has 4 * 17 * 17 * 17 = 19652.
std::vector<ProfileFieldDesc> GridFields(uint8_t width) {
  return {{1}, {1}, {1}, {1, kF1}, {1, kF2}, {width, kGridSum}, {width, kGridNodes}};
}

// The axis lengths must be field 4 here as well, since CountOf reads them there for every type.
std::vector<ProfileFieldDesc> ToneFields(uint8_t grid_width) {
  return {{1},
          {1},
          {1},
          {grid_width, kF1},
          {2},
          {1},
          {1},
          {1, kFixed, 2},
          {1, kF2},
          {1, kGridSum},
          {2, kGridNodes}};
}

// One length in field 4 serves all axes. Fields 1 and 2 start out as 1, so a new record is a curve
// of one input and one output.
std::vector<ProfileFieldDesc> EvenGridFields(uint8_t width) {
  return {{1, kFixed, 1, 1}, {1, kFixed, 1, 1}, {1}, {1}, {width, kEvenAxes}, {width, kEvenNodes}};
}

std::vector<ProfileFieldDesc> GammaFields(uint8_t width, uint32_t count) {
  return {{1, kFixed, 1, 1}, {1, kFixed, 1, 1}, {width, kFixed, count}};
}

const std::vector<Schema>& Schemas() {
  constexpr auto kTag = TagSignature;
  static const std::vector<Schema> schemas = {
      {{kTag("clut"), kTag("cgry")}, GridFields(1)},
      {{kTag("wlut"), kTag("wgry")}, GridFields(2)},
      {{kTag("egry")}, ToneFields(1)},
      {{kTag("mtnd")}, ToneFields(2)},
      {{kTag("mlut")}, EvenGridFields(1)},
      {{kTag("wmlt")}, EvenGridFields(2)},
      {{kTag("gmcn")}, GammaFields(1, 256)},
      {{kTag("wgcn")}, GammaFields(2, 65536)},
      {{kTag("ctcn")}, {{1}, {1}, {1}, {1}, {1, kF1}, {2, kFixed, 6}, {2, kF1TimesF3}, {2, kF1TimesF3Plus2}}},
      {{kTag("encd")}, {{1}, {1}, {1}, {1}, {1}, {1, kFixed, 3}}},
      {{kTag("mdia"), kTag("gama")}, {{2}}},
      {{kTag("cspc"), kTag("csin")}, {{2, kFixed, 9}}},
      {{kTag("cdbg"), kTag("mdbg"), kTag("reso")}, {{2, kFixed, 2}}},
      {{kTag("modl")}, {{4}}},
      {{kTag("chcn"), kTag("rstp")}, {{1}}},
      {{kTag("dncn")}, {{1, kFixed, 7}}},
      {{kTag("hucn")}, {{1, kFixed, 3}}},
  };
  return schemas;
}

std::vector<ProfileFieldDesc> FieldsOf(uint32_t type, int version) {
  // Older ink tables are 19 words and nothing else. The three empty fields in front take no bytes
  // but keep the words at field 4, where the newer layout has its words too.
  if (type == TagSignature("inkd")) {
    if (version >= kInkTableVersion) return {{1}, {1}, {1, kF2}, {2, kF2}};
    return {{0, kFixed, 0}, {0, kFixed, 0}, {0, kFixed, 0}, {2, kFixed, 19}};
  }
  for (const Schema& schema : Schemas()) {
    if (std::find(schema.types.begin(), schema.types.end(), type) != schema.types.end()) return schema.fields;
  }
  // A type that is not listed has no fields; its record consists of the four type bytes.
  return {};
}

}  // namespace

CProfileRecord::CProfileRecord(uint32_t type, int version) {
  fields_.push_back({{4}, 1, std::vector<uint8_t>(4)});
  for (const ProfileFieldDesc& desc : FieldsOf(type, version)) {
    // Fields that depend on others start empty and get their size from Parse or SetValues.
    const uint32_t count = desc.rule == kFixed ? desc.count : 0;
    fields_.push_back({desc, count, std::vector<uint8_t>(size_t{count} * desc.element_size)});
    if (count > 0 && desc.element_size > 0) fields_.back().bytes[0] = static_cast<uint8_t>(desc.value);
  }
  PutNumber(fields_[0].bytes, type);
}

// The rules look at fields 1 to 4 only. A record with fewer fields is no trouble, as Value answers
// 0 for what is absent.
uint64_t CProfileRecord::CountOf(const ProfileFieldDesc& desc) const {
  const uint64_t f1 = Value(1), f2 = Value(2), f3 = Value(3), f4 = Value(4);
  // Without inputs there are no nodes; the bare product would leave F2 of them.
  uint64_t sum = 0, nodes = f1 ? f2 : 0;
  switch (desc.rule) {
    case kFixed:
      return desc.count;
    case kF1:
      return f1;
    case kF2:
      return f2;
    case kGridSum:
      for (size_t i = 0; i < f1; ++i) sum += Value(4, i);
      return sum;
    case kGridNodes:
      // The cap of 2^31 keeps the next product within 64 bits and is still one more than SetValues
      // accepts. The loop goes on after it, since a later axis of 0 makes the whole product 0.
      for (size_t i = 0; i < f1; ++i) nodes = std::min(nodes * Value(4, i), kLargestField + 1);
      return nodes;
    case kEvenAxes:
      return f1 * f4;
    case kEvenNodes:
      for (size_t i = 0; i < f1; ++i) nodes = std::min(nodes * f4, kLargestField + 1);
      return nodes;
    case kF1TimesF3:
      return f1 * f3;
    case kF1TimesF3Plus2:
      return f1 * (f3 + 2);
  }
  return 0;
}

// Each field must be stored before the next is counted. Field 0 is read as well, so the type bytes
// come from the source.
void CProfileRecord::Parse(const ByteReader& source) {
  uint64_t offset = 0;
  for (FieldData& field : fields_) {
    const uint64_t count = CountOf(field.desc);
    const auto bytes = source.Bytes(offset, count * field.desc.element_size);
    field.bytes.assign(bytes.begin(), bytes.end());
    field.count = static_cast<uint32_t>(count);
    offset += bytes.size();
  }
}

size_t CProfileRecord::GetSize() const {
  size_t size = 0;
  for (const FieldData& field : fields_) size += field.bytes.size();
  return size;
}

void CProfileRecord::Write(ByteWriter& out) const {
  for (const FieldData& field : fields_) out.Bytes(field.bytes);
}

uint32_t CProfileRecord::Value(int field, size_t index) const {
  if (field >= FieldNumber() || index >= fields_[field].count) return 0;
  const size_t width = ElemSize(field);
  uint32_t value = 0;
  // The lowest byte comes first: bytes 0x34 0x12 give 0x1234.
  for (size_t i = width; i-- > 0;) value = value << 8 | fields_[field].bytes[index * width + i];
  return value;
}

std::vector<uint32_t> CProfileRecord::Values(int field) const {
  std::vector<uint32_t> values(ElemCount(field));
  for (size_t i = 0; i < values.size(); ++i) values[i] = Value(field, i);
  return values;
}

// Fields have to be set from the front, as the number of values must equal the count that the
// earlier fields imply. Setting field 1 of a grid to 3 gives field 4 room for three zeros; once
// those are set, fields 6 and 7 get their sizes.
void CProfileRecord::SetValues(int field, const std::vector<uint32_t>& values) {
  FieldData& target = fields_[field];
  if (values.size() != target.count) throw std::length_error("a field takes as many values as it has");
  const size_t width = ElemSize(field);
  for (size_t i = 0; i < values.size(); ++i)
    PutNumber(std::span(target.bytes).subspan(i * width, width), values[i]);
  for (int next = field + 1; next < FieldNumber(); ++next) {
    FieldData& later = fields_[next];
    const uint64_t count = CountOf(later.desc);
    // Checked in 64 bits, before the count is narrowed and the memory taken.
    if (count * later.desc.element_size > kLargestField) throw std::length_error("a colour table this large");
    later.count = static_cast<uint32_t>(count);
    // What still fits keeps its old bytes, and added values are 0.
    later.bytes.resize(later.count * later.desc.element_size);
  }
}

}  // namespace qxhr
