// Reads the corrections of ink amounts: which of them apply to a class, the segments by ink and dot size, and
// the table that tells where a printer's identification holds their inputs.
#include "halftone/engine/corrections.h"

#include <algorithm>
#include <cstring>

#include "halftone/engine/error.h"

namespace qxhr {
namespace {

constexpr uint32_t kSelection = 0xA3E27DC3;
constexpr uint8_t kTable[] = {0xA9, 0x81, 0x55, 0x27, 0x40, 0xAA, 0x35, 0x4A};
constexpr uint32_t kLevelTable = 0x633C4C48;  // "HL<c"
constexpr uint8_t kAnyName = 255;

bool Flag(const ByteReader& resource, uint32_t offset) {
  const int32_t flag = resource.I32(offset);
  if (flag != 0 && flag != 1) throw BadResource("bad flag of an ink correction");
  return flag == 1;
}

// The first entry that equals the beginning of `name`; -1: none.
template <class Names>
int32_t FindName(const Names& names, const std::string& name) {
  // The comparison covers the entry's own length, so the entry "ab" fits the name "abc", and an
  // empty entry fits any name. If several fit, the order of the list decides.
  for (const auto& entry : names)
    if (std::strncmp(entry.text.c_str(), name.c_str(), entry.text.size()) == 0) return entry.value;
  return -1;
}

// Equality means the same text for names and the same four values for keys, so a twin is refused
// even if what it leads to differs.
template <class Entry>
void RefuseTwins(const std::vector<Entry>& entries, int32_t error) {
  for (auto entry = entries.begin(); entry != entries.end(); ++entry)
    if (std::find(entry + 1, entries.end(), *entry) != entries.end()) Refuse(error);
}

}  // namespace

InkCorrections LoadInkCorrections(EngineResourceCache& cache, int32_t selection_id, int32_t table_id) {
  InkCorrections corrections;
  // A selection overrides the caller's `table_id`, and a cleared identification flag leaves no
  // table at all. The body's fields are offsets from the start of the whole selection, so the
  // flags are read from there and not from `body`.
  if (selection_id != -1) {
    const ByteReader selection = cache.Get(selection_id, ResourceKind::kCorrectionSelection);
    if (Signature(selection) != kSelection) Refuse(460051);
    const ByteReader body = Body(selection);
    const uint32_t count = body.U32(0);
    CheckClassCount(selection, count);
    corrections.adjust = Flag(selection, body.U32(4));
    corrections.calibrate = Flag(selection, body.U32(8));
    corrections.identify = Flag(selection, body.U32(12));
    // The tables' ids follow the last class's flag.
    table_id = corrections.identify ? selection.I16(uint64_t{body.U32(12)} + uint64_t{count} * 4) : -1;
  }
  if (table_id != -1) corrections.table.emplace(cache.Get(table_id, ResourceKind::kInkCorrection));
  return corrections;
}

InkCorrectionTable::InkCorrectionTable(const ByteReader& resource)
    : bytes_(resource), rows_(resource.U8(18)), columns_(resource.U8(19)) {
  if (std::memcmp(resource.Bytes(0, sizeof kTable).data(), kTable, sizeof kTable) != 0) Refuse(460051);
  if (resource.I16(8) != 1) Refuse(460052);
  if (resource.U8(20) != 1) Refuse(460053);
}

std::optional<std::array<int32_t, 4>> InkCorrectionTable::Segment(int32_t ink_code, int32_t column) const {
  if (column < 0 || column >= columns_) {
    NoteEngineError(460054);
    return std::nullopt;
  }
  // A row is an ink code and one 16-bit offset for each column: 3 columns make rows of 8 bytes,
  // with the offset of column 1 at byte 4. Offset 0 stands for no line, and the first row of the
  // ink decides.
  const auto row_size = static_cast<uint64_t>(2 + 2 * columns_);
  for (const ByteReader& row : bytes_.Records(32, static_cast<uint64_t>(rows_), row_size)) {
    if (row.I16(0) != ink_code) continue;
    const int16_t offset = row.I16(2 + 2 * static_cast<uint64_t>(column));
    if (offset == 0) return std::nullopt;
    const ByteReader line = bytes_.From(static_cast<uint64_t>(offset));
    return {{line.I16(0), line.I16(2), line.I16(4), line.I16(6)}};
  }
  return std::nullopt;
}

std::optional<int32_t> InkCorrectionTable::Correction(int32_t ink_code, int32_t column, int32_t input) const {
  const auto segment = Segment(ink_code, column);
  if (!segment) return std::nullopt;
  const auto [x1, y1, x2, y2] = *segment;
  // Equal ends would make the division below divide by zero.
  if (x1 == x2) {
    NoteEngineError(460055);
    return std::nullopt;
  }
  const int64_t y = (int64_t{input - x1} * y2 + int64_t{x2 - input} * y1) * 256 / (x2 - x1);
  return static_cast<int32_t>(std::clamp<int64_t>(y, 0, 255 * 256) + 0x8000);
}

std::vector<LevelTable::Name> LevelTable::ReadNames(const ByteReader& list, int32_t error) {
  std::vector<Name> names;
  // Byte 0 is the number of names. Each has a length byte, the text and a value byte, so a first
  // text of 3 letters puts its value at 5 and the next name at 6.
  uint64_t at = 1;
  for (uint8_t count = list.U8(0); count > 0; --count) {
    const uint8_t length = list.U8(at);
    const auto text = list.Bytes(at + 1, length);
    names.push_back({std::string(text.begin(), text.end()), list.U8(at + 1 + length)});
    at += uint64_t{length} + 2;
  }
  RefuseTwins(names, error);
  return names;
}

LevelTable::LevelTable(const ByteReader& resource) {
  if (resource.U32(0) != kLevelTable) Refuse(470051);
  const int16_t form = resource.I16(8);
  if (form != 2 && form != 3) Refuse(470052);
  value_size_ = form - 1;
  micro_names_ = ReadNames(resource.From(resource.U32(16)), 470053);
  ink_set_names_ = ReadNames(resource.From(resource.U32(20)), 470054);
  const ByteReader keys = resource.From(resource.U32(24));
  for (const ByteReader& key : keys.Records(1, keys.U8(0), 8))
    keys_.push_back({{key.U8(0), key.U8(1), key.U8(2), key.U8(3)}, resource.From(key.U32(4))});
  RefuseTwins(keys_, 470055);
}

std::optional<ByteReader> LevelTable::FindBlock(int32_t output_type, int32_t bit_per_color,
                                                const std::string& micro, const std::string& ink_set) const {
  const int32_t micro_value = FindName(micro_names_, micro),
                ink_set_value = FindName(ink_set_names_, ink_set);
  // The first key that fits wins, so one with 255 hides a more exact one behind it. An unknown
  // name has the value -1 and can fit just the keys with 255.
  for (const auto& [values, block] : keys_)
    if (values[0] == output_type && values[1] == bit_per_color &&
        (values[2] == kAnyName || values[2] == micro_value) &&
        (values[3] == kAnyName || values[3] == ink_set_value))
      return block;
  return std::nullopt;
}

// Rows stand by the inks' dither index and, within an ink, by level.
std::vector<int32_t> LevelTable::Values(const ByteReader& block, int32_t ink_code, int32_t level,
                                        const InkSetDefinition& ink_set) const {
  const int32_t per_row = block.U8(1);
  if (per_row < 1 || per_row > 4) {
    NoteEngineError(470056);
    return {};
  }
  const int32_t ink = ink_set.InkIndex(ink_code);
  if (ink < 0 || level < 0 || level >= ink_set.level_max[static_cast<size_t>(ink)]) return {};
  // Inks with a lower dither index take their rows first: if the ink in front has a level_max of
  // 3, level 1 of the second ink is row 4.
  int32_t row = level;
  for (size_t i = 0; i < ink_set.ink_list.size(); ++i)
    if (ink_set.dither_index[i] < ink_set.dither_index[static_cast<size_t>(ink)]) row += ink_set.level_max[i];
  if (row >= block.U8(0)) {
    NoteEngineError(470057);
    return {};
  }

  std::vector<int32_t> values;
  const auto row_bytes = static_cast<uint64_t>(per_row * value_size_);
  for (const ByteReader& place :
       block.Records(2 + static_cast<uint64_t>(row) * row_bytes, static_cast<uint64_t>(per_row),
                     static_cast<uint64_t>(value_size_))) {
    const int32_t value = value_size_ == 1 ? place.U8(0) : place.U16(0);
    // A value with all bits set marks an unused place and is dropped, so a caller that averages
    // must divide by the size of the result and not by `per_row`.
    if (value != (value_size_ == 1 ? 0xFF : 0xFFFF)) values.push_back(value);
  }
  return values;
}

}  // namespace qxhr
