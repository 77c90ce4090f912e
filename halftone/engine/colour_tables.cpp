// Reads colour-table containers: the parts that colour conversion uses, found through the tag directory.
#include "halftone/engine/colour_tables.h"

#include <algorithm>
#include <cstring>

#include "halftone/engine/error.h"

namespace qxhr {
namespace {

constexpr uint32_t kContainer = 'Q' | 'X' << 8;
constexpr uint32_t kList = 'q' | 'x' << 8;

// The body of a tag; the last entry whose body carries the tag's own name wins.
std::optional<ByteReader> FindTag(const ByteReader& container, const char* tag) {
  const auto named = [tag](const ByteReader& bytes) {
    return std::memcmp(bytes.Bytes(0, 4).data(), tag, 4) == 0;
  };
  std::optional<ByteReader> body;
  // The directory starts at byte 24 and has as many 8-byte entries as the number at byte 20 says:
  // four letters, then the body's offset from the start of the container.
  for (const ByteReader& entry : container.Records(24, container.U32(20), 8)) {
    if (!named(entry)) continue;
    const ByteReader candidate = container.From(entry.U32(4));
    // A body under another name is passed over without losing a match found earlier. The reader
    // returned still begins with the tag, so the parsers' own fields start at byte 4.
    if (named(candidate)) body = candidate;
  }
  return body;
}

// `count` bytes or, with size 2, 16-bit values.
std::vector<int32_t> Values(const ByteReader& bytes, uint64_t offset, int32_t count, int32_t size) {
  std::vector<int32_t> values;
  for (const ByteReader& value :
       bytes.Records(offset, static_cast<uint64_t>(count), static_cast<uint64_t>(size)))
    values.push_back(size == 1 ? value.U8(0) : value.U16(0));
  return values;
}

// The codes in front of the first 255, which ends the used channels.
std::vector<int32_t> InkCodes(const ByteReader& bytes, uint64_t offset, int32_t count) {
  std::vector<int32_t> codes = Values(bytes, offset, count, 1);
  // Without a 255 the erased range is empty and all codes stay. 1, 2, 255, 3 becomes 1, 2, while
  // the stride of the table still counts four values.
  codes.erase(std::find(codes.begin(), codes.end(), 255), codes.end());
  return codes;
}

// An axis from 0 to the largest input that never falls.
std::vector<int32_t> Axis(const ByteReader& bytes, uint64_t offset, int32_t count, int32_t size,
                          int32_t error) {
  std::vector<int32_t> axis = Values(bytes, offset, count, size);
  const int32_t top = size == 1 ? 255 : 0xFF00;
  // One node can't be 0 and the largest input at once, so an axis that passes has two or more.
  // Equal neighbours pass as well, so code that divides by the distance between two nodes must
  // expect 0.
  if (axis.empty() || axis.front() != 0 || axis.back() != top || !std::is_sorted(axis.begin(), axis.end()))
    Refuse(error);
  return axis;
}

// Behind the node counts, one byte for each input from byte 7, stand the ink codes, the axes and
// the data, each placed by the sizes before it. With 3 inputs, stride 4, 17 nodes and 8-bit values
// the codes start at 10, the axes at 14 and the data at 14 + 3 x 17 = 65.
LutTable ParseGrid(const ByteReader& body, int32_t size) {
  LutTable grid;
  grid.inputs = body.U8(4);
  grid.stride = body.U8(5);
  if (grid.inputs != 3 && grid.inputs != 4) Refuse(440054);
  grid.nodes = body.U8(7);
  // LutTable keeps one node count and one axis for all inputs, so a grid whose inputs differ in
  // either has no form here; the axes themselves are compared below.
  for (int32_t i = 1; i < grid.inputs; ++i)
    if (body.U8(7 + static_cast<uint64_t>(i)) != grid.nodes) Refuse(440055);

  const uint64_t codes = 7 + static_cast<uint64_t>(grid.inputs);
  const uint64_t axes = codes + static_cast<uint64_t>(grid.stride);
  const uint64_t axis_bytes = static_cast<uint64_t>(grid.nodes) * static_cast<uint64_t>(size);
  grid.ink_codes = InkCodes(body, codes, grid.stride);
  grid.axis = Axis(body, axes, grid.nodes, size, 440057);
  for (uint64_t i = 1; i < static_cast<uint64_t>(grid.inputs); ++i)
    if (Values(body, axes + i * axis_bytes, grid.nodes, size) != grid.axis) Refuse(440056);
  grid.data = body.From(axes + static_cast<uint64_t>(grid.inputs) * axis_bytes);
  return grid;
}

LutTable ParseCurve(const ByteReader& body, int32_t size) {
  LutTable curve;
  curve.inputs = body.U8(4);
  curve.stride = body.U8(5);
  curve.nodes = body.U8(7);
  curve.axis = Axis(body, 8, curve.nodes, size, 440058);
  curve.data = body.From(8 + static_cast<uint64_t>(curve.nodes) * static_cast<uint64_t>(size));
  return curve;
}

// A grid or curve that breaks its rules counts as absent; the record decides whether it can do without.
std::optional<LutTable> Part(const ByteReader& container, const char* tag, int32_t size,
                             LutTable (*parse)(const ByteReader&, int32_t)) {
  try {
    const auto body = FindTag(container, tag);
    return body ? std::optional(parse(*body, size)) : std::nullopt;
  } catch (const BadResource&) {
    return std::nullopt;
  }
}

// The selector is an index into four maxima: 1 gives 4095, and 4 or more is refused before it can
// read past the array.
int32_t ValueMax(uint8_t selector) {
  constexpr int32_t kMax[] = {4080, 4095, 255, 65280};
  if (selector >= std::size(kMax)) Refuse(440059);
  return kMax[selector];
}

DirectTable ParseDirect(const ByteReader& body) {
  DirectTable table;
  table.inputs = body.U8(4);
  table.stride = body.U8(5);
  table.rows = body.U8(7);
  table.gamma = body.I16(8);
  table.value_max = ValueMax(body.U8(11));
  table.ink_codes = InkCodes(body, 14, table.stride);
  const uint64_t axis = 14 + static_cast<uint64_t>(table.stride);
  table.axis = Axis(body, axis, table.rows, 1, 440060);
  table.data = body.From(axis + static_cast<uint64_t>(table.rows));
  return table;
}

// The row count takes two bytes here but one in ParseDirect, which moves the later fields up by
// one. The signed count is checked before the casts below, where a negative one would become a
// huge unsigned number.
MonoToneTable ParseMonoTone(const ByteReader& body) {
  MonoToneTable table;
  if (body.U8(4) != 1) Refuse(440059);
  table.stride = body.U8(5);
  table.rows = body.I16(7);
  table.gamma = body.I16(9);
  if (table.stride > 12 || table.rows < 1 || table.gamma < 1)
    throw BadResource("bad table of monochrome photos");
  table.value_max = ValueMax(body.U8(12));
  table.ink_codes = InkCodes(body, 15, table.stride);
  const uint64_t axis = 15 + static_cast<uint64_t>(table.stride);
  table.axis = Values(body, axis, table.rows, 1);
  table.data = body.From(axis + static_cast<uint64_t>(table.rows));
  return table;
}

// The limit of ink code 20, the sum of all inks; nothing when the container sets no limits.
std::optional<int32_t> InkLimit(const ByteReader& container) {
  const auto body = FindTag(container, "inkd");
  if (!body) return std::nullopt;
  const uint64_t count = body->U8(5);
  // The one-byte ink codes come first, then the limits in the same order, two bytes each: with 3
  // codes and 20 as the last, its limit is at 6 + 3 + 4 = 13. A limit of 0 or less counts as none,
  // but a missing code 20 throws.
  for (uint64_t i = 0; i < count; ++i) {
    if (body->U8(6 + i) != 20) continue;
    const int32_t limit = body->I16(6 + count + 2 * i);
    return limit > 0 ? std::optional(limit) : std::nullopt;
  }
  throw BadResource("ink limits without the sum");
}

constexpr int32_t kToningRange = 75;

// The lists stand by channel type: 1 and 2 for the two tinting inks, 4 and 5 for their light versions, 3 for
// the ink of code 3.
std::optional<ToningLists> ParseToning(const ByteReader& body, const std::vector<int32_t>& ink_codes) {
  const uint64_t channels = body.U8(4);
  if (body.U8(6) != 4) throw BadResource("bad toning lists");
  ToningLists lists;
  lists.mode = body.U8(7);
  for (uint64_t pair = 0; pair < 3; ++pair)
    if (body.I16(8 + channels + 4 * pair) != kToningRange ||
        body.I16(10 + channels + 4 * pair) != -kToningRange)
      throw BadResource("bad toning range");

  const auto light_inks =
      std::count_if(ink_codes.begin(), ink_codes.end(), [](int32_t c) { return c == 4 || c == 5; });
  // The position in `wanted` is the position in the lists, so types 4 and 5 take the places of 1
  // and 2 when the ink codes hold two light inks.
  const std::array<int32_t, 3> wanted = light_inks == 2 ? std::array{4, 5, 3} : std::array{1, 2, 3};
  for (uint64_t i = 0; i < channels; ++i) {
    const int32_t type = body.U8(8 + i);
    if (type == 6 || (type >= 17 && type <= 19) || type == 22 || type >= 24)
      throw BadResource("bad toning type");
    if (type < 1 || type > 5) continue;

    const ByteReader inputs = body.Slice(20 + channels + 8 * i, 8);
    const ByteReader outputs = body.Slice(20 + 9 * channels + 12 * i, 12);
    for (uint64_t k = 0; k < 4; ++k)
      if (std::abs(inputs.I16(2 * k)) > kToningRange) throw BadResource("toning value out of range");
    if ((lists.mode == 1 || lists.mode == 2) && outputs.I16(4) != 0) throw BadResource("bad toning list");

    for (size_t group = 0; group < wanted.size(); ++group) {
      if (wanted[group] != type) continue;
      // The file gives outputs for 75, for -75 and then for the four stored inputs in turn. Both
      // lists are reordered alike so that each output keeps its input: the first stored input
      // pairs with the output at byte 4, and both land in place 1.
      lists.inputs[group] = {inputs.I16(4), inputs.I16(0), inputs.I16(6),
                             inputs.I16(2), -kToningRange, kToningRange};
      lists.outputs[group] = {outputs.I16(8), outputs.I16(4), outputs.I16(10),
                              outputs.I16(6), outputs.I16(2), outputs.I16(0)};
    }
  }
  // This comes after the loop so that malformed lists throw even where the inks have no use for
  // them.
  if (light_inks != 0 && light_inks != 2) return std::nullopt;
  return lists;
}

DoubleGamma ReadDoubleGamma(const ByteReader& container, const char* tag) {
  const auto body = FindTag(container, tag);
  return body ? DoubleGamma{body->I16(4), body->I16(6)} : DoubleGamma{};
}

}  // namespace

ColorLutRecord ParseColorTable(const ByteReader& container) {
  if (container.U16(0) != kContainer) Refuse(440051);
  if (std::memcmp(container.Bytes(16, 4).data(), "5100", 4) != 0) Refuse(440052);

  ColorLutRecord record;
  record.container = container;
  // Each part has its own lookup and parse, so one that breaks its rules doesn't get in the way of
  // the other width: a good "clut" beside a "wlut" with a bad axis still gives format 1.
  const auto grid8 = Part(container, "clut", 1, ParseGrid), grid16 = Part(container, "wlut", 2, ParseGrid);
  const auto curve8 = Part(container, "mlut", 1, ParseCurve),
             curve16 = Part(container, "wmlt", 2, ParseCurve);
  // Found here but not parsed: its mere presence rules out the grids, and a rule it breaks later
  // throws instead of making it absent.
  const auto mono_tone = FindTag(container, "mtnd");

  // A container holds tables of one width, with or without the curve, or a table of monochrome photos alone.
  if (grid8 && !grid16 && !curve16 && !mono_tone) {
    record.format = 1;
    record.grid = grid8;
    record.curve = curve8;
  } else if (grid16 && !grid8 && !curve8 && !mono_tone) {
    record.format = 2;
    record.grid = grid16;
    record.curve = curve16;
  } else if (mono_tone && !grid8 && !grid16 && !curve8 && !curve16) {
    record.format = 2;
    record.mono_tone = ParseMonoTone(*mono_tone);
    record.mono_tone->ink_limit = InkLimit(container);
    if (const auto toning = FindTag(container, "ctcn"))
      record.mono_tone->toning = ParseToning(*toning, record.mono_tone->ink_codes);
  } else {
    throw BadResource("colour table without a usable combination of parts");
  }

  if (const auto direct = FindTag(container, "egry")) record.direct = ParseDirect(*direct);
  if (const auto gamma = FindTag(container, "gama")) record.gamma = gamma->I16(4);
  record.colour_gamma = ReadDoubleGamma(container, "cdbg");
  record.mono_gamma = ReadDoubleGamma(container, "mdbg");
  // -1 stands for absent on either side, so the two gammas have to agree just when both are there.
  if (record.direct && record.direct->gamma != -1 && record.gamma != -1 &&
      record.direct->gamma != record.gamma)
    Refuse(440053);
  return record;
}

ColorLutRecord OZR_LoadColorLutRecord(EngineResourceCache& cache, int32_t list_id) {
  const ByteReader list = cache.Get(list_id, ResourceKind::kColorLutList);
  // The id may lead straight to a container, which then leaves the node positions empty.
  if (list.U16(0) == kContainer) return ParseColorTable(list);
  if (list.U16(0) != kList) Refuse(440051);
  // Of a list just the first entry counts: the table's id at 0, the number of positions at 2 and
  // the 32-bit positions from 4.
  const ByteReader entry = FirstEntry(list);
  const uint16_t count = entry.U16(2);
  if (count < 1 || count > 256) throw BadResource("bad node positions of a colour table");
  ColorLutRecord record = ParseColorTable(cache.Get(entry.I16(0), ResourceKind::kColorTable));
  for (const ByteReader& position : entry.Records(4, count, 4))
    record.node_positions.push_back(position.I32(0));
  return record;
}

}  // namespace qxhr
