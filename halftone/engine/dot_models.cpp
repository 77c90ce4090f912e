// Reads dot-model sets: how much of each dot size every ink prints at each input level.
#include "halftone/engine/dot_models.h"

#include <algorithm>

#include "halftone/engine/error.h"

namespace qxhr {
namespace {

constexpr uint32_t kSet = 0xDCF769FB;
constexpr uint32_t kList = 0xA0F769FB;

// A table of the set: entries that begin with, or consist of, the offset of a record.
struct Section {
  ByteReader entries;
  uint32_t count = 0;
  uint32_t entry_size = 0;

  // Throws for an index behind the table. `Follow` checks the count itself first, so that a
  // missing entry gets the error code of its table.
  ByteReader Entry(uint32_t index) const {
    if (index >= count) throw BadResource("dot model without an entry");
    return entries.Slice(uint64_t{index} * entry_size, entry_size);
  }
};

// Types 4 and 5 are accepted and stepped over like the others, but nothing here reads their
// entries.
enum SectionType { kInks = 0, kSizes = 1, kGammas = 2, kAmounts = 3, kSectionTypes = 6 };

// The body starts with the number of sections. Each has three bytes (type, entry count, entry
// size) and then its entries, so the next one starts 3 + count x size further on: two entries of 5
// bytes take 13. A type that is absent keeps a count of 0, and one that comes twice keeps the
// later table.
std::array<Section, kSectionTypes> ReadSections(const ByteReader& set) {
  std::array<Section, kSectionTypes> sections;
  ByteReader rest = Body(set);
  const uint8_t count = rest.U8(0);
  rest = rest.From(1);
  for (uint8_t i = 0; i < count; ++i) {
    const uint8_t type = rest.U8(0);
    if (type >= kSectionTypes) throw BadResource("unknown section of a dot model");
    Section& section = sections[type];
    section.count = rest.U8(1);
    section.entry_size = rest.U8(2);
    const uint64_t size = uint64_t{section.count} * section.entry_size;
    section.entries = rest.Slice(3, size);
    rest = rest.From(3 + size);
  }
  return sections;
}

// The record that an entry names; `error` is the code of an entry without one.
ByteReader Follow(const ByteReader& set, const Section& section, uint32_t index, int32_t error) {
  // An index behind the table and a stored offset of 0 both mean that there is no record. Offsets
  // count from the start of the set, not from its body or the section.
  const uint32_t offset = index < section.count ? section.Entry(index).U32(0) : 0;
  if (offset == 0) Refuse(error);
  return set.From(offset);
}

// Goes from the ink's entry to its selector, whose first byte picks the amounts record; bytes 2
// and 4 of that record pick the sizes and the gamma.
DotModelInk ParseInk(const ByteReader& set, const std::array<Section, kSectionTypes>& sections,
                     uint32_t index) {
  DotModelInk ink;
  const ByteReader entry = sections[kInks].Entry(index);
  ink.ink_code = entry.U8(0);
  if (entry.U32(1) == 0) throw BadResource("dot model of an ink without an offset");
  const ByteReader selector = set.From(entry.U32(1));
  if (selector.U8(1) != 255) Refuse(450053);

  const ByteReader amounts = Follow(set, sections[kAmounts], selector.U8(0), 450055);
  const ByteReader sizes = Follow(set, sections[kSizes], amounts.U8(2), 450056);
  const uint8_t size_count = sizes.U8(3);
  // Both records state the number of sizes. They must agree, because the weights come from one and
  // the amounts from the other.
  if (size_count != amounts.U8(3) || size_count > 6) Refuse(450054);
  const ByteReader gamma = Follow(set, sections[kGammas], amounts.U8(4), 450057);

  ink.level_count = set.U16(16);
  ink.full_amount = sizes.U16(1);
  ink.amount_stride = sizes.U8(0);
  // Weights are stored in tenths in the first two bytes of each six-byte record. The division
  // drops the rest: 25 becomes 2, and 9 becomes 0.
  for (const ByteReader& size : sizes.Records(4, size_count, 6)) ink.size_weight.push_back(size.I16(0) / 10);
  ink.double_gamma = {gamma.U16(1), gamma.U16(3)};
  // Starts behind the six bytes of the record's head. Whether enough amounts follow is not checked
  // here; `BuildDotLevelSet` refuses a model whose amounts end early.
  ink.amounts = amounts.From(6);
  return ink;
}

DotModelSet ParseDotModelSet(const ByteReader& set, int32_t cumulative) {
  if (Signature(set) != kSet) Refuse(450051);
  if (Form(set) != 5) Refuse(450052);
  const auto sections = ReadSections(set);
  const uint32_t ink_count = sections[kInks].count;
  if (ink_count < 1 || ink_count > 32) throw BadResource("bad number of inks in a dot model");

  DotModelSet models;
  models.cumulative = cumulative;
  for (uint32_t i = 0; i < ink_count; ++i) models.inks.push_back(ParseInk(set, sections, i));
  return models;
}

}  // namespace

// The first ink with the code wins. The pointer leads into `inks` and is void once that vector
// changes or the set is gone.
const DotModelInk* DotModelSet::Find(int32_t ink_code) const {
  const auto ink = std::find_if(inks.begin(), inks.end(), [=](auto& i) { return i.ink_code == ink_code; });
  return ink == inks.end() ? nullptr : &*ink;
}

DotModelSet OZR_LoadDotModelSet(EngineResourceCache& cache, int32_t list_id) {
  const ByteReader list = cache.Get(list_id, ResourceKind::kDotModelList);
  // The id may name a set directly. Such a set carries no flag, hence -1; a list has the flag at
  // the start of its body, and only its first entry is loaded.
  if (Signature(list) == kSet) return ParseDotModelSet(list, -1);
  if (Signature(list) != kList) Refuse(450051);
  const int32_t cumulative = Body(list).I32(0);
  if (cumulative != 0 && cumulative != 1) throw BadResource("bad flag of a dot-model list");
  return ParseDotModelSet(cache.Get(FirstEntry(list, 4).I16(0), ResourceKind::kDotModelSet), cumulative);
}

}  // namespace qxhr
