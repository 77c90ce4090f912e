/*
 * Serialises the model structs into nozzle-mapping resource items, wraps items into a container
 * file, and builds a few ready-made models. NmCoreModel::Item() drives the core format: a 16-byte
 * start, the head, the unit entry, the mode records, then the command entry. Nothing is padded or
 * addressed by offset, so the order of the writes is the format, and a number moved or widened
 * shifts all that follows. Writer settles the widths that depend on the version. Head() derives
 * the same nozzle geometry for a printed page, so a change to colours, overlaps or offsets has to
 * reach both.
 */
#include "nozzlemap/resource_maker.h"

#include <algorithm>
#include <bit>
#include <fstream>
#include <stdexcept>

#include "common/byte_writer.h"
#include "common/tdff.h"

namespace qxhr {
namespace {

// UnitEntry() and Head() both add this per group and keep the low byte: colour 7 becomes 0x47 in
// group 1. Codes stay distinct only while colours are below 0x40 and there are at most four
// groups.
constexpr int kGroupColours = 0x40;  // between the colour codes of one ink in neighbouring head groups

// The numbers of an item have the widths of its format version.
class Writer : public ByteWriter {
 public:
  // Only the minor number is kept, because Item() writes major version 1; with it, From() answers
  // as NmCursor::From() does.
  explicit Writer(int minor) : minor_(minor) {}
  bool From(int minor) const { return minor_ >= minor; }
  // `narrow` bytes before version 1.`since`, four from then on: Wide(v, 2, 6) takes two bytes at
  // minor 5 and four at minor 6.
  void Wide(int64_t value, size_t narrow, int since) { Number(value, From(since) ? 4 : narrow); }
  template <class Values>
  void List16(const Values& values) {
    for (const auto value : values) U16(value);
  }
  // Must mirror NmCursor::Packed(). From 1.9 a width byte comes first, here the widest allowed, so
  // {5} becomes 4, 5, 0, 0, 0; before that it is just 5, 0. An empty list gets no width byte,
  // since the cursor returns before it would read one.
  void Packed(const std::vector<int>& values) {
    if (From(9) && !values.empty()) U8(4);
    for (const int value : values) Wide(value, 2, 9);
  }

 private:
  int minor_;
};

template <class Row>
std::vector<int> Column(const std::vector<Row>& rows, int index) {
  // The models keep a table row by row, the item stores it column by column.
  std::vector<int> column;
  for (const Row& row : rows) column.push_back(row[index]);
  return column;
}

void PutRule(Writer& w, const NmRuleModel& rule, bool window) {
  // Versions before 1.7 number the rule groups in steps of 20, not 200: code 216, group 1 type 16,
  // becomes 1 * 20 + 16 = 36. Types must stay below 20 there, or they run into the next group.
  w.U16(w.From(7) ? rule.code : rule.code / 200 * 20 + rule.code % 200);
  w.U32(rule.start);
  w.U32(rule.end);
  w.U16(rule.feeds.size());
  w.U16(rule.table_a.size());
  w.U16(rule.table_b.size());
  // A yes or no, not a count: the ids that follow have to be one for each feed.
  w.U16(!rule.mask_ids.empty());
  w.Packed(rule.feeds);
  // The ranges have no count of their own, so there must be as many of them as feeds.
  for (const auto& range : rule.nozzles) w.List16(range);
  w.List16(rule.table_a);
  w.List16(rule.table_b);
  w.List16(rule.mask_ids);
  // The window is present for all rules of a mode or for none, as mode flag bit 9 says.
  if (!window) return;
  w.U8(rule.window.low_selector);
  w.U32(rule.window.low);
  w.U8(rule.window.high_selector);
  w.U32(rule.window.high);
}

std::vector<uint8_t> ModeRecord(int minor, const NmModeModel& mode) {
  Writer w(minor);
  const bool windows = mode.flags & 1 << 9;
  w.U16(mode.pitch);
  w.Wide(mode.top_offset, 2, 6);
  w.U32(mode.rules.size());
  w.U16(0);
  // Two bytes before 1.7 have no room for bit 16, so a mode with a shift range needs minor 7 or
  // later.
  w.Wide(mode.flags, 2, 7);
  w.U16(mode.query_word);
  if (mode.flags & 1 << 16) w.U32(mode.shift_range);
  w.U32(mode.special_scans.size());
  w.List16(Column(mode.special_scans, 0));
  for (const auto& scan : mode.special_scans) w.U32(scan[1]);
  // The three counts stand before the rules, their tables after them.
  w.U16(mode.bottom.size());
  w.U16(mode.tail.size());
  w.U16(mode.exit.size());
  for (const NmRuleModel& rule : mode.rules) PutRule(w, rule, windows);
  if (mode.flags & 1 << 6) {
    w.Wide(mode.feed_base, 2, 9);
    // Bits 0 and 5 must both be set, and this number also depends on bit 6 around it.
    if ((mode.flags & 0x21) == 0x21) w.U16(mode.tail_extra_steps);
  }
  w.Packed(Column(mode.bottom, 0));
  // The fifth column, the window choice, exists only where the rules have windows.
  for (int i = 1; i < (windows ? 5 : 4); ++i) w.List16(Column(mode.bottom, i));
  w.Packed(Column(mode.tail, 0));
  for (int i = 1; i < 4; ++i) w.List16(Column(mode.tail, i));
  w.Packed(Column(mode.exit, 0));
  for (int i = 1; i < 3; ++i) w.List16(Column(mode.exit, i));
  return w.Take();
}

void PutMask(Writer& w, const NmMaskModel& mask) {
  w.Wide(mask.flags, 2, 10);
  w.U16(mask.rows < 0 ? int(mask.values.size()) : mask.rows);
  // Any of these four bits drops the list of values; two of them, 0x4000 and 0x200, bring their
  // own numbers further down instead.
  if (!(mask.flags & 0x420C)) w.List16(mask.values);
  if (mask.flags & 0x40) {
    w.U16(mask.width);
    w.U8(mask.table);
    w.U8(mask.step);
  }
  if (mask.flags & 0x4000) w.List16(mask.range);
  if (mask.flags & 0x200) {
    w.U16(mask.width);
    w.Number(mask.table, w.From(7) ? 2 : 1);
  }
  if (mask.flags & 0x1000) w.U8(0);
}

// Layout and ink codes.
void PutHead(Writer& w, const NmCoreModel& m) {
  w.U16(m.resolution_y);
  w.U32(0);
  w.U16(m.group_nozzles.size());
  w.U16(m.inks.size());
  w.Wide(0, 2, 9);
  w.Wide(0, 2, 9);
  // Before 1.3 there is no word to announce row kinds, so a model that has them needs minor 3 or
  // later.
  if (w.From(3)) w.U16(m.row_kinds.empty() ? 0 : 1 << 5);
  // The order here is that of the counts and the contents, which isn't the order of the bits:
  // phase offsets have bit 5 but come last.
  const std::pair<size_t, int> lists[] = {{m.base_patterns.size(), 0}, {m.spread_63.size(), 1},
                                          {m.spread_31.size(), 2},     {m.thresholds.size(), 8},
                                          {m.stored_masks.size(), 9},  {m.phase_offsets.size(), 5}};
  // An empty list leaves its bit clear and its count out. Two base patterns and one phase offset
  // give 0x21, then the counts 2 and 1.
  int present = 0;
  for (const auto& [count, bit] : lists) present |= (count ? 1 : 0) << bit;
  w.U16(present);
  for (int i = 0; i < 3; ++i) w.U32(0);
  w.List16(m.group_nozzles);
  w.List16(m.group_overlaps);
  for (size_t i = 0; i < m.inks.size(); ++i) w.U16(0);
  w.List16(m.row_kinds);
  for (const auto& [count, bit] : lists)
    if (count) w.U16(count);
  for (const auto* patterns : {&m.base_patterns, &m.spread_63, &m.spread_31})
    for (const uint32_t half : *patterns) w.U32(half);
  for (const NmMatrixModel& table : m.thresholds) {
    w.U8(table.width);
    w.U8(table.height);
    w.Bytes(table.bytes);
  }
  for (const NmMatrixModel& table : m.stored_masks) {
    if (w.From(4)) w.U32(0);
    w.U8(table.width);
    w.U16(table.height);
    w.Bytes(table.bytes);
  }
  w.Bytes(m.phase_offsets);
  w.U16(m.inks.size());
  for (const NmInkModel& ink : m.inks) w.U8(ink.code);
  for (const NmInkModel& ink : m.inks) w.U8(ink.colour);
}

std::vector<uint8_t> UnitEntry(const NmCoreModel& m) {
  Writer w(m.minor);
  // Most settings are stored once for each paper source. The model has one value for all of them,
  // repeated for each bit set in paper_sources.
  const int sources = std::popcount(m.paper_sources), inks = int(m.inks.size());
  const auto for_sources = [&](int64_t value, int bytes) {
    for (int i = 0; i < sources; ++i) w.Number(value, bytes);
  };
  w.U16(m.resolution_x);
  w.U16(m.resolution_y);
  w.U16(m.bits);
  w.U16(m.fold_cycle);
  w.U16(m.slices);
  w.U32(0);
  w.U16(m.masks.size());
  w.U16(m.phase_table.size());
  w.U16(inks);
  w.U16(m.paper_sources);
  // One bit for each mode from bit 0 up: three modes give 7.
  w.U16((1 << m.modes.size()) - 1);
  w.U16(m.mask_of_id.size());
  for (const NmMaskModel& mask : m.masks) PutMask(w, mask);
  w.Bytes(m.phase_table);
  if (m.modes.size() > 3) w.U32(0);
  if (m.modes.size() > 1) w.Number(0, 8);
  for_sources(m.top_offset, 4);
  for_sources(0, 1);
  for_sources(m.top_margin, 4);
  for_sources(m.bottom_margin, 4);
  for_sources(m.minimum_length, 4);
  for_sources(0, 4);
  for_sources(m.flags, 4);
  for (size_t group = 0; group < m.group_nozzles.size(); ++group)
    for (const NmInkModel& ink : m.inks) w.U8(ink.colour + group * kGroupColours);
  for (const NmInkModel& ink : m.inks) w.U16(ink.nozzle_offset);
  // Copied as they are, so they must match the bits in `flags` and stand in reading order.
  for (const auto& block : m.blocks) w.Bytes(block);
  const auto mask_of = [&](size_t id) { return id < m.mask_of_id.size() ? m.mask_of_id[id] : int(id); };
  // With bit 7 the table has an entry for each pair of id and ink. Bit 10 makes the inks of an id
  // share its mask: two inks and three ids look up 0, 0, 1, 1, 2, 2. Without it each entry looks
  // up its own place, and places past the end of mask_of_id stand for themselves.
  if (m.flags & 1 << 7) {
    const bool by_ink = m.flags & 1 << 10;
    for (size_t i = 0; i < m.mask_of_id.size() * inks; ++i) w.U16(mask_of(by_ink ? i / inks : i));
  } else {
    for (size_t i = 0; i < m.masks.size(); ++i) w.U16(mask_of(i));
  }
  for_sources(0, 4);
  for_sources(-1, 4);
  if (w.From(10)) for_sources(0, 1);
  for_sources(0, 4);
  for (size_t i = 0; i < m.group_nozzles.size(); ++i) w.U8(1);
  for (int i = 0; i < sources; ++i) {
    for (const NmModeModel& mode : m.modes) {
      // The keys that Item() writes before the mode records, in the same order.
      w.U32(mode.key);
      if (w.From(2)) w.U32(0);
    }
  }
  return w.Take();
}

std::vector<uint8_t> CommandEntry(const NmCoreModel& m) {
  Writer w(m.minor);
  for (int i = 0; i < std::popcount(m.paper_sources); ++i) w.U32(m.head_span);
  w.U8(m.vsl_e);
  w.Wide(m.vsl_m, 1, 2);
  w.U8(m.compression);
  w.U16(m.vsl_f.size());
  w.U16(m.base_unit);
  w.U16(m.resolution_x);
  w.U16(m.resolution_y);
  w.U16(m.fire_resolution);
  // Bit 0 is cleared whatever the model says.
  w.U16(m.command_flags & ~1);
  w.Bytes(m.vsl_f);
  return w.Take();
}

// One feed with one nozzle range. A masked rule names mask id 0, so the model needs a mask record
// for it.
NmRuleModel Rule(int code, int start, int end, int feed, std::array<int, 2> nozzles, bool masked = false) {
  NmRuleModel rule{code, start, end, {feed}, {nozzles}, {1}, {1}, {}, {}};
  if (masked) rule.mask_ids = {0};
  return rule;
}

NmCoreModel Model(std::vector<NmInkModel> inks, int nozzles, int pitch) {
  NmCoreModel model;
  model.inks = std::move(inks);
  model.group_nozzles = {nozzles};
  int lowest = INT32_MAX, highest = INT32_MIN;
  for (const NmInkModel& ink : model.inks) {
    lowest = std::min(lowest, ink.nozzle_offset);
    highest = std::max(highest, ink.nozzle_offset);
  }
  // Counts both end lines and the distance between the outermost inks: seven nozzles at pitch 2
  // with equal offsets span 2 * 6 + 1 = 13. There must be at least one ink, or the two limits keep
  // their start values.
  model.head_span = pitch * (nozzles - 1) + 1 + highest - lowest;
  model.modes.resize(1);
  model.modes[0].pitch = pitch;
  return model;
}

// The mode counts upwards from the page's top and the unit gives a page line, hence the opposite
// signs. Set both together.
void BeginAbovePage(NmCoreModel& model, int lines) {
  model.modes[0].top_offset = lines;
  model.top_offset = -lines;
}

}  // namespace

std::vector<uint8_t> NmCoreModel::Item() const {
  Writer w(minor);
  w.U16(1);
  w.U16(minor);
  w.Zeros(12);
  PutHead(w, *this);
  const auto put_entry = [&](const std::vector<uint8_t>& entry) {
    w.U16(1);
    w.Wide(unit, 1, 2);
    w.U32(entry.size());
    w.Bytes(entry);
  };
  w.U32(0);
  put_entry(UnitEntry(*this));
  // The records are built first because all keys and all sizes come before the first record.
  std::vector<std::vector<uint8_t>> records;
  w.U16(modes.size());
  for (const NmModeModel& mode : modes) {
    records.push_back(ModeRecord(minor, mode));
    w.U32(mode.key);
    if (w.From(2)) w.U32(0);
  }
  for (const auto& record : records) w.U32(record.size());
  for (const auto& record : records) w.Bytes(record);
  put_entry(CommandEntry(*this));
  return w.Take();
}

PrintHead NmCoreModel::Head() const {
  PrintHead head;
  head.pitch = modes[0].pitch;
  head.dot_step = resolution_x / fire_resolution;
  head.first_line = top_offset;
  int lowest = INT32_MAX;
  for (const NmInkModel& ink : inks) lowest = std::min(lowest, ink.nozzle_offset);
  int first_nozzle = 0;
  // Each group begins where the one before it ends, less the nozzles they share: segments of 5 and
  // 6 with an overlap of 2 put the second at nozzle 3, which at pitch 2 is 6 lines down. Inks with
  // larger offsets get negative lines, further up.
  for (size_t group = 0; group < group_nozzles.size(); ++group) {
    for (const NmInkModel& ink : inks)
      head.rows[uint8_t(ink.colour + group * kGroupColours)] = {
          ink.colour, lowest - ink.nozzle_offset + head.pitch * first_nozzle};
    if (group < group_overlaps.size()) first_nozzle += group_nozzles[group] - group_overlaps[group];
  }
  return head;
}

NmCoreModel InterleavedModel(std::vector<NmInkModel> inks, int nozzles, int pitch, int bits) {
  NmCoreModel model = Model(std::move(inks), nozzles, pitch);
  model.bits = bits;
  model.modes[0].rules = {Rule(1, 0, 0, nozzles, {0, nozzles})};
  BeginAbovePage(model, (nozzles - 1) * (pitch - 1));  // from there on every line has its nozzle
  return model;
}

NmCoreModel SharedLinesModel(std::vector<NmInkModel> inks) {
  NmCoreModel model = Model(std::move(inks), 7, 2);
  model.masks = {{0x20, {0x5A}, -1, 0, 0, 0, {}}};
  model.modes[0].rules = {Rule(0, 0, 6, 5, {0, 7}),          Rule(1, 10, -11, 5, {2, 5}),
                          Rule(2, -10, 0, 5, {0, 5}),        Rule(3, 10, -11, 5, {0, 2}, true),
                          Rule(4, 10, -11, 5, {5, 7}, true), Rule(5, 10, 0, 5, {0, 5})};
  model.modes[0].bottom = {{5, 0, 0, 0, 0}};
  model.minimum_length = 26;
  BeginAbovePage(model, 4);
  return model;
}

NmCoreModel TwoSegmentModel(NmInkModel ink) {
  // 9 is the combined length, 5 + 6 - 2, so that the span is right before the groups are replaced.
  NmCoreModel model = Model({ink}, 9, 2);
  model.group_nozzles = {5, 6};
  model.group_overlaps = {2};
  model.masks = {{0x20, {0x5A}, -1, 0, 0, 0, {}}};
  // The second rule covers nozzles 3 and 4 of the combined head, the two that both segments have.
  model.modes[0].rules = {Rule(1, 0, 0, 9, {0, 9}), Rule(216, 0, 0, 9, {3, 5}, true)};
  BeginAbovePage(model, 8);
  return model;
}

NmCoreModel SlicedModel(std::vector<NmInkModel> inks) {
  NmCoreModel model = Model(std::move(inks), 6, 1);
  model.resolution_x = 1440;
  model.slices = 2;
  model.modes[0].rules = {Rule(1, 0, 0, 3, {0, 6})};
  model.modes[0].rules[0].table_a = {1, 2};
  BeginAbovePage(model, 3);
  return model;
}

std::vector<uint8_t> SimpleTransformItem(int band_lines, int compression,
                                         const std::vector<NmInkModel>& inks) {
  // This layout has no version and uses fixed widths alone, so the minor number has no effect.
  Writer w(0);
  w.U8(1);
  w.U32(0);
  w.U32(band_lines);
  w.U8(compression);
  w.U16(inks.size());
  for (const NmInkModel& ink : inks) w.U8(ink.code);
  for (const NmInkModel& ink : inks) w.U8(ink.colour);
  return w.Take();
}

std::vector<uint8_t> NozzleContainer(const std::map<int32_t, std::vector<uint8_t>>& items) {
  constexpr int32_t kType = 0x40000001, kItems = 0x40000016;
  std::vector<TdffValue> chunk;
  for (const auto& [id, bytes] : items) chunk.push_back(TdffBytesOf(id, bytes));
  return TdffImage({TdffTextOf(kType, "NMR"), TdffChunkOf(kItems, std::move(chunk))});
}

void WriteNozzleContainer(const std::string& path, const std::map<int32_t, std::vector<uint8_t>>& items) {
  const std::vector<uint8_t> bytes = NozzleContainer(items);
  std::ofstream file(path, std::ios::binary);
  file.write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
  // Also catches a file that couldn't be opened, since writing to such a stream leaves it failed.
  if (!file) throw std::runtime_error("cannot write " + path);
}

}  // namespace qxhr
