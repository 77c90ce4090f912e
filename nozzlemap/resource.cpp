/*
 * Turns a packed resource item into an NmResource for one print unit and one paper source, with a
 * single cursor that the readers pass along. The head and ink codes come first, then the unit's
 * entry, the modes it names and the unit's command entry. Lengths mostly come from counts and
 * flags read earlier, so data that nobody uses must still be stepped over by its exact size. The
 * unit's entry steers the rest: its source index picks one value from every per-source list, and
 * its mode keys choose which modes are read.
 */
#include "nozzlemap/resource.h"

#include <algorithm>
#include <bit>

#include "nozzlemap/resource_cursor.h"

namespace qxhr {
namespace {

// Entries that lie back to back behind a list of their sizes.
class Entries {
 public:
  // sizes_ must stay declared before start_: members are initialised in that order, and the start
  // is only known once the list has been read.
  Entries(NmCursor& c, int count) : sizes_(c.List<uint32_t, uint32_t>(count)), start_(c.at()) {}
  uint64_t Position(size_t index) const {
    uint64_t at = start_;
    for (size_t i = 0; i < index; ++i) at += sizes_[i];
    return at;
  }
  // With sizes 10, 20, 30 and a start of 100, entry 1 lies at 110 and ends at 130; 30 bytes follow
  // up to 160.
  uint64_t SizeAfter(size_t index) const { return Position(sizes_.size()) - Position(index + 1); }

 private:
  std::vector<uint32_t> sizes_;
  uint64_t start_;
};

// Moves to the entry of a print unit and answers how many bytes of other entries follow it.
uint64_t FindUnit(NmCursor& c, int32_t unit, int error) {
  const int count = c.Take<int16_t>();
  NmCheck(count >= 1, error);
  std::vector<uint32_t> numbers;
  for (int i = 0; i < count; ++i) numbers.push_back(uint32_t(c.Number<uint8_t, uint32_t>(2)));
  const Entries entries(c, count);
  // The first match counts if a number occurs twice.
  const size_t index = std::find(numbers.begin(), numbers.end(), uint32_t(unit)) - numbers.begin();
  NmCheck(index < numbers.size(), error);
  // The cursor is left at the start of the entry. The caller has to read the entry to its exact
  // end before it skips the answered bytes, or it lands in the wrong place.
  c.MoveTo(entries.Position(index));
  return entries.SizeAfter(index);
}

enum TableFlag { kInkShiftScale = 8, kInkShiftRows = 16, kRowKinds = 32 };

NmByteTable ReadStoredMask(NmCursor& c) {
  const uint32_t flags = c.From(4) ? c.Take<uint32_t>() : 0;
  NmByteTable table;
  table.width = c.Take<int8_t>();
  table.height = c.Take<int16_t>();
  if (table.width < 0 || table.height < 0) throw BadResource("negative count");
  table.bytes = c.Bytes(uint64_t(table.width) * table.height);
  // These two lists have one byte for each row; they are passed over only to keep the cursor in
  // step.
  for (const uint32_t list : {1u, 2u})
    if (flags & list) c.Skip(table.height);
  if (flags & 4) c.Skip(uint64_t{4} * c.Take<uint8_t>());
  return table;
}

NmByteTable ReadThresholds(NmCursor& c) {
  NmByteTable table;
  table.width = c.Take<int8_t>();
  table.height = c.Take<int8_t>();
  const int size = table.width * table.height;
  // Two negative sides also give a positive product, -2 by -3 being 6, so those bytes are consumed
  // before the table is emptied. The empty table stays in the list, which keeps the indexes of the
  // later ones.
  if (size > 0) table.bytes = c.Bytes(size);
  if (table.width < 1 || table.height < 1) table = {};
  return table;
}

// Tables that no operation of the engine asks for.
void SkipHeadTables(NmCursor& c) {
  const bool list = c.From(4) ? c.Take<uint32_t>() & 1 : true;
  const auto skip_tables = [&] {
    const uint64_t rows = c.Count(), columns = c.Count(), tables = c.Take<uint8_t>();
    c.Skip(tables * rows * columns * 2);
    return tables > 0;
  };
  // Tables come in pairs, but the second of a pair is there only when the first has at least one
  // table.
  for (int count = c.Take<uint8_t>(); count > 0; --count)
    if (skip_tables()) skip_tables();
  if (!list) return;
  const uint64_t width = c.Take<uint8_t>(), count = c.Count();
  // The element size is itself read from the item here, ahead of the bytes it measures.
  c.Skip(width * count * (c.From(4) ? c.Take<uint8_t>() : 1));
}

void ReadHead(NmCursor& c, NmResource& r) {
  r.length_unit = c.Positive<int16_t>();
  r.page_rest = c.Take<int32_t>();
  const int groups = c.Positive<int16_t>(), rows = c.Count();
  r.top_off = int32_t(c.Number<int16_t, int32_t>(9));
  r.bottom_off = int32_t(c.Number<int16_t, int32_t>(9));
  const int tables = c.From(3) ? c.Take<uint16_t>() : 0;
  const int lists = c.Take<uint16_t>();
  c.Skip(12);
  r.group_nozzles = c.List<int16_t>(groups);
  // The last group has no next one to overlap with, so there is one value fewer than there are
  // groups.
  r.group_overlaps = c.List<int16_t>(groups - 1);
  r.row_distances = c.List<int16_t>(rows);
  if (tables & kInkShiftScale) r.ink_shift.scale = c.Take<int16_t>();
  if (tables & kInkShiftRows) r.ink_shift.source_rows = c.List<int16_t, int16_t>(rows);
  if (tables & kRowKinds) r.group_switch.kinds = c.List<int16_t, int16_t>(rows);
  r.group_switch.groups = groups;
  r.step_filter.kinds = r.group_switch.kinds;

  // Counts, each only when its bit is set; three of the lists may be left out altogether.
  const bool no_sequences = lists & 0x8000;
  // A count that is not there must not be read at all. With lists = 0x800B the counts for bits 0
  // and 1 are read, while bit 3 is ignored because bit 15 is set.
  const auto count = [&](int bit, bool there = true) { return there && lists & (1 << bit) ? c.Count() : 0; };
  const int base = count(0), first = count(1), second = count(2);
  const int steps_63 = count(3, !no_sequences), steps_31 = count(4, !no_sequences);
  // The counts for bits 8 and 9 precede those for bits 5 and 6, and the lists below follow yet
  // another order. Both orders belong to the format, so neither can be sorted by bit.
  const int thresholds = count(8), stored = count(9), offsets = count(5), phases = count(6, !no_sequences);
  r.base_patterns = c.List<uint32_t, uint32_t>(base);
  r.spread_63 = c.List<uint32_t, uint32_t>(first);
  r.spread_31 = c.List<uint32_t, uint32_t>(second);
  r.sequence_63 = c.Bytes(steps_63);
  r.sequence_31 = c.Bytes(steps_31);
  for (int i = 0; i < thresholds; ++i) r.thresholds.push_back(ReadThresholds(c));
  for (int i = 0; i < stored; ++i) r.stored_masks.push_back(ReadStoredMask(c));
  r.phase_offsets = c.Bytes(offsets);
  r.phase_sequence = c.Bytes(phases);
  if (lists & 0x400) SkipHeadTables(c);
}

NmMaskDefinition ReadMask(NmCursor& c) {
  NmMaskDefinition mask;
  mask.flags = uint32_t(c.Number<uint16_t, uint32_t>(10));
  mask.rows = c.Take<int16_t>();
  constexpr uint32_t kWithoutValues = kNmMaskSpread63 | kNmMaskSpread31 | kNmMaskStored | kNmMaskLevels;
  // Threshold masks pass this test too, so they may have a value list ahead of their own fields.
  if (!(mask.flags & kWithoutValues) && mask.rows > 0) mask.values = c.List<int16_t, int16_t>(mask.rows);
  if (mask.flags & kNmMaskThreshold) {
    mask.width = c.Take<int16_t>();
    mask.table = c.Take<uint8_t>();
    mask.step = c.Take<uint8_t>();
  }
  if (mask.flags & kNmMaskLevels) {
    c.Skip(2);
    mask.low = c.Take<int16_t>();
    mask.high = c.Take<int16_t>();
  }
  if (mask.flags & kNmMaskStored) {
    mask.stored_width = c.Take<int16_t>();
    mask.stored_table = int(c.Number<uint8_t, int16_t>(7));
  }
  // One byte that is not kept; without the skip the next mask would start a byte early.
  if (mask.flags & kNmMaskRowsFromEnd) c.Skip(1);
  return mask;
}

// The ink codes of the tables' rows: the layout's codes from the last one back.
std::vector<uint8_t> TableInks(const NmCursor& c, const NmResource& r, int error) {
  const size_t rows = r.row_distances.size();
  if (!c.From(3) || rows == 0) return {};
  std::vector<uint8_t> inks;
  if (r.has(kNmUnitSubRows)) {
    // The added offsets tell the failures apart: 1 for too few row codes, 2 for no ink positions,
    // 3 for too few rows.
    NmCheck(r.ink_positions > 0, error + 2);
    NmCheck(rows >= size_t(r.sub_rows) * r.ink_positions, error + 3);
    // Blocks go backwards but the sub-rows in each go forwards: with 2 positions and 2 sub-rows,
    // codes a b c d become c d a b. Only the first group's codes are used.
    for (int block = r.ink_positions - 1; block >= 0; --block)
      for (int i = 0; i < r.sub_rows; ++i) inks.push_back(r.sub_row_codes[size_t(block) * r.sub_rows + i]);
    // The check above ensures that this never cuts codes off; surplus rows get code 0.
    inks.resize(rows);
  } else {
    NmCheck(rows <= r.row_codes.size(), error + 1);
    // Takes the last `rows` codes in reverse. The check before it keeps the end iterator inside
    // row_codes.
    inks.assign(r.row_codes.rbegin(), r.row_codes.rbegin() + rows);
  }
  return inks;
}

void ReadInkSteps(NmCursor& c, NmResource& r) {
  NmTblNozzleMask& table = r.ink_steps;
  table.enabled = true;
  table.steps = c.Count();
  table.rows.resize(r.ink_positions);
  // Starts for all ink positions come first, then values for all, so the two loops cannot be
  // merged.
  for (auto& row : table.rows) row.starts = c.List<int16_t, int16_t>(table.steps);
  for (auto& row : table.rows) row.values = c.List<int16_t, int16_t>(table.steps);
  table.two_rows = c.From(3) && c.Take<uint8_t>();
  table.substitution = c.From(5) && c.Take<uint8_t>();
  if (table.substitution)
    for (auto& row : table.rows) row.inks = c.Bytes(table.steps);
  // Two rows an ink, or places of the unit's own, tell already where the inks go.
  if (table.two_rows || r.has(kNmUnitPositions)) table.substitution = false;
}

// The blocks that a unit has or has not, by its flags.
void ReadUnitBlocks(NmCursor& c, NmResource& r) {
  if (r.flags & 1u << 11) c.Skip(8);
  if (r.has(kNmUnitCycleList)) {
    r.cycle_factor = c.Take<int16_t>();
    r.cycle_list = c.List<int16_t>(c.Positive<int16_t>());
    r.cycle_positions = c.List<int16_t>(uint64_t(r.cycle_list.size()) * r.slices);
  }
  if (r.has(kNmUnitInkMasks)) {
    c.Skip(14);
    c.Skip(c.Count());
  }
  if (r.has(kNmUnitSubRows)) {
    r.sub_row_kind = c.Take<uint8_t>();
    r.sub_rows = c.Positive<int16_t>();
    r.sub_row_codes = c.Bytes(uint64_t(r.groups()) * r.ink_positions * r.sub_rows);
    // From here on the nozzle counts cover all sub-rows: 100 nozzles with 2 sub-rows become 200.
    // The head's values are changed in place, so this may happen only once per resource.
    for (int& nozzles : r.group_nozzles) nozzles *= r.sub_rows;
    for (int& nozzles : r.group_overlaps) nozzles *= r.sub_rows;
    r.ink_shift.scale *= r.sub_rows;
  }
  if (r.has(kNmUnitFeedUnits)) {
    r.feed_unit = c.Take<int16_t>();
    r.feed_values = c.List<int16_t>(c.Positive<int16_t>());
  }
  if (r.has(kNmUnitPositions)) {
    c.Skip(2);
    const int count = c.Count();
    r.positions.rows = c.Bytes(count);
    r.positions.inks = c.Bytes(count);
    r.positions.shifts = c.List<int16_t>(count);
  }
  if (r.has(kNmUnitInkSteps)) ReadInkSteps(c, r);
  if (r.has(kNmUnitNozzleList)) {
    r.nozzle_list.value = c.Take<int16_t>();
    // A negative count stands for an empty list here instead of an error.
    r.nozzle_list.nozzles = c.List<int16_t>(std::max<int>(c.Take<int16_t>(), 0));
  }
  if (r.has(kNmUnitStepFilter)) {
    r.step_filter.enabled = true;
    for (int lists = c.Count(); lists > 0; --lists)
      r.step_filter.lists.push_back(c.List<int16_t, int16_t>(c.Count()));
  }
  if (r.flags & 1u << 19) {
    c.Skip(c.From(4) ? 1 : 2);
    c.Skip(c.Count());
  }
  // The word is taken whenever the flag is set, even if its low bit then says that no list
  // follows.
  if (r.flags & 1u << 21 && c.Take<uint32_t>() & 1) c.Skip(uint64_t{2} * c.Take<uint8_t>());
  if (r.has(kNmUnitSkipTable)) r.skip_repeat = c.Take<uint8_t>();
}

struct ModeKey {
  uint32_t a, b;
  bool operator==(const ModeKey&) const = default;
};

ModeKey ReadKey(NmCursor& c) {
  const uint32_t a = c.Take<uint32_t>();
  return {a, c.From(2) ? c.Take<uint32_t>() : 0};
}

// Which of the unit's paper sources is asked for, and how many there are: lists hold one value for each.
struct Source {
  int index, count;
  template <class T>
  int32_t Pick(NmCursor& c) const {
    // Reads the values of all sources, so that the cursor gets past the list, and keeps the one
    // asked for.
    return c.List<T, int32_t>(count)[index];
  }
};

std::vector<ModeKey> ReadModeKeys(NmCursor& c, NmResource& r, const Source& source, int slots) {
  std::vector<ModeKey> keys;
  for (int s = 0; s < source.count; ++s) {
    for (int slot = 0; slot < 4; ++slot) {
      if (!(slots & 1 << slot)) continue;
      const ModeKey key = ReadKey(c);
      // Keys of other sources have been read by now, which is all they need. A key with every bit
      // set leaves its slot at -1.
      if (s != source.index || key == ModeKey{UINT32_MAX, UINT32_MAX}) continue;
      const auto known = std::find(keys.begin(), keys.end(), key);
      // For a new key this is the index it is about to get, so it must be worked out before
      // push_back invalidates the iterator. If slots 0 and 2 share a key and slot 1 has another,
      // the slots become 0, 1, 0 and two modes are read.
      r.mode_slots[slot] = int(known - keys.begin());
      if (known == keys.end()) keys.push_back(key);
    }
  }
  return keys;
}

// The unit's entry; answers the keys of its modes.
std::vector<ModeKey> ReadUnit(NmCursor& c, NmResource& r, int32_t paper_source, Source& source) {
  r.resolution_x = c.Positive<int16_t>();
  r.resolution_y = c.Positive<int16_t>();
  r.bits = c.Positive<uint16_t>();
  if (r.bits > 2) throw BadResource();
  r.fold_cycle = c.Take<int16_t>();
  r.slices = c.Take<uint16_t>();
  r.bottom_step_flags = c.Take<int32_t>();
  const int masks = c.Count(), phases = c.Count();
  r.ink_positions = c.Take<uint16_t>();
  const unsigned sources = c.Take<uint16_t>() & 0x1F;
  const int entry_flags = c.Take<uint16_t>();
  r.mask_ids = c.Count();
  // paper_source must be from 0 to 31 for the shift; only five source bits are kept, so 5 and
  // above fail here.
  NmCheck(sources >> paper_source & 1, 20102);
  // The index is the number of available sources below the one asked for. With sources 10110 in
  // binary and paper source 2, only bit 1 lies below, so it is index 1 of 3.
  source = {std::popcount(sources & ((1u << paper_source) - 1)), std::popcount(sources)};

  for (int i = 0; i < masks; ++i) r.masks.push_back(ReadMask(c));
  r.phase_table = c.Bytes(phases);
  // The low four bits of entry_flags serve twice: they announce these fields and, at the end of
  // the entry, the mode slots that have keys.
  if (entry_flags & 8) r.bottom_override = c.Take<int32_t>();
  if (entry_flags & 6) c.Skip(8);
  r.top_offset = source.Pick<int32_t>(c);
  r.top_offset_kind = source.Pick<int8_t>(c);
  r.top_margin = source.Pick<int32_t>(c);
  r.bottom_margin = source.Pick<int32_t>(c);
  r.minimum_length = source.Pick<int32_t>(c);
  r.reported_position = source.Pick<int32_t>(c);
  // The detour through int32_t keeps all 32 bits. Everything below that asks has() depends on this
  // line having run.
  r.flags = uint32_t(source.Pick<uint32_t>(c));
  r.row_codes = c.Bytes(uint64_t(r.ink_positions) * (r.has(kNmUnitSubRows) ? 1 : r.groups()));
  r.nozzle_offsets = c.List<int16_t>(r.ink_positions);
  ReadUnitBlocks(c, r);

  if (r.has(kNmUnitMaskIdCount)) {
    // The list has mask_ids values for each ink code; units with positions of their own count the
    // codes there instead of the ink positions.
    const size_t codes = r.has(kNmUnitPositions) ? r.positions.inks.size() : r.ink_positions;
    r.mask_list = c.List<int16_t>(uint64_t(codes) * r.mask_ids);
  } else {
    r.mask_list = c.List<int16_t>(masks);
    // Without the flag there is one id per mask definition, so the count read earlier is replaced.
    r.mask_ids = masks;
  }
  r.limit_value = source.Pick<int32_t>(c);
  r.limit_kind = source.Pick<int32_t>(c);
  if (c.From(10)) r.limit_from_first = source.Pick<uint8_t>(c);
  r.limit_add = source.Pick<int32_t>(c);
  r.group_use = c.Bytes(r.groups());
  return ReadModeKeys(c, r, source, entry_flags & 0xF);
}

// Runs after the whole unit entry because it needs the row codes and the scale as multiplied by
// the sub-rows. It reads nothing from the item, so the cursor stays where it is.
void EnableTables(const NmCursor& c, NmResource& r) {
  const bool always = !c.From(8);
  if (always || r.has(kNmUnitInkShift)) {
    r.ink_shift.inks = TableInks(c, r, 180100);
    r.ink_shift.enabled = r.ink_shift.scale && !r.ink_shift.source_rows.empty();
  }
  if (always || r.has(kNmUnitGroupSwitch)) {
    r.group_switch.inks = TableInks(c, r, 190100);
    r.group_switch.enabled = !r.group_switch.kinds.empty();
  }
  if (r.step_filter.enabled) r.step_filter.inks = TableInks(c, r, 200100);
}

NmRule ReadRule(NmCursor& c, bool windows) {
  NmRule rule;
  rule.code = c.Take<int16_t>();
  // Codes with 20 types to a group are changed to 200 to a group: 43 is type 3 of group 2 and
  // becomes 403. Negative codes and those of group 0 stay as they are.
  if (!c.From(7) && rule.code >= 20) rule.code = rule.code % 20 + rule.code / 20 * 200;
  rule.start = c.Take<int32_t>();
  rule.end = c.Take<int32_t>();
  const int cycle = c.Count(), values_a = c.Count(), values_b = c.Count();
  const bool masks = c.Take<int16_t>() != 0;
  rule.feeds = c.Packed(cycle);
  // Two numbers for each step, first and end of its range, with the end not included.
  const std::vector<int> nozzles = c.List<int16_t>(uint64_t{2} * cycle);
  for (int i = 0; i < cycle; ++i) rule.nozzles.push_back({nozzles[2 * i], nozzles[2 * i + 1]});
  rule.table_a = c.List<int16_t, int16_t>(values_a);
  rule.table_b = c.List<int16_t, int16_t>(values_b);
  if (masks)
    rule.mask_ids = c.List<int16_t, int16_t>(cycle);
  else
    rule.mask_ids.assign(cycle, -1);
  if (windows) {
    for (NmRule::Bound* bound : {&rule.low, &rule.high}) {
      bound->selector = c.Take<uint8_t>();
      bound->value = c.Take<int32_t>();
    }
  }
  return rule;
}

NmMode ReadMode(NmCursor& c) {
  NmMode mode;
  mode.pitch = c.Take<int16_t>();
  mode.top_offset = int32_t(c.Number<int16_t, uint32_t>(6));
  const int32_t rules = c.Take<int32_t>();
  const int unused_values = c.Count();
  mode.flags = uint32_t(c.Number<uint16_t, uint32_t>(7));
  mode.query_word = c.Take<int16_t>();
  if (mode.flags & kNmModeShiftRange) mode.head_lines = c.Take<int32_t>();
  const int32_t special = c.Take<int32_t>();
  if (special > 0) {
    const std::vector<int> codes = c.List<int16_t>(special);
    // The indexes form a second column behind all the codes, so each is taken only after the code
    // list is complete.
    for (const int code : codes) mode.special_scans.push_back({code, c.Take<int32_t>()});
  }
  // The sizes of the three tables stand ahead of the rules, though the tables themselves come
  // after them.
  const int bottom = c.Count(), tail = c.Count(), exit = c.Count();
  if (rules < 0) throw BadResource("negative count");
  for (int32_t i = 0; i < rules; ++i) mode.rules.push_back(ReadRule(c, mode.flags & kNmModeWindows));
  if (mode.flags & kNmModeCorrectedFeeds) {
    mode.feed_base = int32_t(c.Number<int16_t, uint32_t>(9));
    if (mode.flags & kNmModeExitFeed && mode.flags & kNmModeTailSteps)
      mode.tail_extra_steps = c.Take<int16_t>();
  }
  c.Skip(uint64_t{2} * unused_values);

  // The tables are stored column by column, with the packed heights first. Each declaration that
  // reads several columns relies on its declarators being evaluated from left to right.
  const auto column = [&](int rows) { return c.List<int16_t>(rows); };
  {
    const auto heights = c.Packed(bottom);
    const auto rest = column(bottom), offsets = column(bottom), phases = column(bottom);
    // The column exists only in window modes; otherwise nothing is asked for and each row gets
    // window 0.
    const auto windows = column(mode.flags & kNmModeWindows ? bottom : 0);
    for (int i = 0; i < bottom; ++i)
      mode.bottom.push_back(
          {heights[i], rest[i] != 0, offsets[i], phases[i], windows.empty() ? 0 : windows[i]});
  }
  {
    const auto heights = c.Packed(tail);
    const auto rest = column(tail), offsets = column(tail), steps = column(tail);
    for (int i = 0; i < tail; ++i) mode.tail.push_back({heights[i], rest[i] != 0, offsets[i], steps[i]});
  }
  const auto heights = c.Packed(exit);
  const auto lengths = column(exit), phases = column(exit);
  for (int i = 0; i < exit; ++i) mode.exit.push_back({heights[i], lengths[i], phases[i]});
  return mode;
}

void ReadModes(NmCursor& c, NmResource& r, const std::vector<ModeKey>& wanted) {
  const int count = c.Count();
  std::vector<ModeKey> keys;
  for (int i = 0; i < count; ++i) keys.push_back(ReadKey(c));
  const Entries entries(c, count);
  for (const ModeKey& key : wanted) {
    // Searched from the back, so the last of several equal keys wins.
    const auto found = std::find(keys.rbegin(), keys.rend(), key);
    NmCheck(found != keys.rend(), 20103);
    // Turns the reverse iterator into a forward index: with three keys and a match on the last
    // one, 3 - 0 - 1 = 2.
    c.MoveTo(entries.Position(keys.rend() - found - 1));
    // Modes are added in the order of the wanted keys, which is what mode_slots refers to.
    r.modes.push_back(ReadMode(c));
  }
  // The modes may have been read in any order, or none at all, so the cursor is set behind the
  // last entry for the next block.
  c.MoveTo(entries.Position(count));
}

void ReadCommands(NmCursor& c, NmResource& r, const Source& source) {
  r.head_lines = source.Pick<int32_t>(c);
  NmCommandInfo& commands = r.commands;
  // Taken from the unit's entry, not from this block, so ReadUnit has to come first.
  commands.bits = r.bits & 0xFF;
  commands.vsl_e = c.Take<uint8_t>();
  commands.vsl_m = int32_t(c.Number<uint8_t, int32_t>(2));
  commands.compression = c.Take<int8_t>();
  // Only the count stands here; its bytes follow after the fixed fields.
  const int vsl_f = c.Count();
  commands.base_unit = c.Take<int16_t>();
  commands.resolution_x = c.Positive<int16_t>();
  commands.resolution_y = c.Positive<int16_t>();
  r.fire_resolution = c.Positive<int16_t>();
  commands.flags = c.Take<int16_t>();
  commands.vsl_f = c.Bytes(vsl_f);
  if (commands.flags & kNmRemapColours) {
    const int count = c.Count();
    commands.remap_inks = c.Bytes(count);
    commands.remap_colours = c.Bytes(count);
  }
}

}  // namespace

// The try block covers the whole body, so BadResource from any reader reaches the handlers at the
// end.
NmResource NmReadResource(std::span<const uint8_t> item, int32_t unit, int32_t paper_source) try {
  constexpr uint64_t kHeader = 16;
  NmCheck(!item.empty(), 20801);
  NmCursor c(item, kHeader);
  const ByteReader header(item);
  NmCheck(header.U8(4) == 0, 20803);
  NmCheck(header.I16(0) >= 0 && header.I16(2) >= 0, 20805);

  NmResource r;
  ReadHead(c, r);
  const int inks = c.Count();
  r.ink_codes = c.Bytes(inks);
  r.mapped_codes = c.Bytes(inks);

  c.Skip(4);
  uint64_t others = FindUnit(c, unit, 20101);
  Source source{};
  const std::vector<ModeKey> modes = ReadUnit(c, r, paper_source, source);
  EnableTables(c, r);
  // ReadUnit has stopped at the end of its entry, so this passes the entries of the units behind
  // it and arrives at the modes.
  c.Skip(others);
  ReadModes(c, r, modes);
  // The command block has its own unit list. The answered size is not needed, as nothing is read
  // after this entry.
  FindUnit(c, unit, 20104);
  ReadCommands(c, r, source);
  return r;
} catch (const BadResource&) {
  throw NmError(20809);
} catch (const std::bad_alloc&) {
  // A failed allocation, for instance for a very long list, gets its own number so that callers
  // can tell it from a damaged item.
  throw NmError(20302);
}

}  // namespace qxhr
