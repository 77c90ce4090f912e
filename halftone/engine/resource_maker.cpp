/*
 * Builds small synthetic resources in memory, so that the engine can run against tables whose
 * results can be worked out by hand. MakeHalftoneSet ties them together: it looks up the ink set,
 * makes colour tables, dot models, screens and phases under fixed ids, and writes a text whose
 * rows name those ids for each combination of settings. HostWith then serves the map through the
 * host's function table, while MakeHalftoneFile packs the same map into one file image. The binary
 * makers write offsets ahead of the data they point at, so a changed field width means changed
 * offsets.
 */
#include "halftone/engine/resource_maker.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <stdexcept>

#include "common/table_codec.h"
#include "common/tdff.h"
#include "halftone/colourtable/container.h"
#include "halftone/engine/ink_sets.h"

namespace qxhr {
namespace {

// The 16 bytes in front of most resources; the body follows them.
ByteWriter Head(uint32_t signature, uint32_t form, uint32_t body = 16) {
  // The last word is the offset of the body. A maker that puts more fields in front of its body
  // passes a larger one: 18 after an extra 16-bit value, 20 after a 32-bit count.
  ByteWriter writer;
  writer.Zeros(4).U32(signature).U32(form).U32(body);
  return writer;
}

// A list of one resource.
ByteWriter ListOf(uint32_t signature, int16_t id) {
  // The id lies at byte 24: 16 bytes of head, then the count and the offset itself, 4 bytes each.
  ByteWriter writer = Head(signature, 1);
  return writer.U32(1).U32(24).U16(static_cast<uint16_t>(id));
}

// Without words this gives a blank line, which keeps the place of an empty name list in the text.
std::string Joined(const std::vector<std::string>& words) {
  std::string line;
  for (const std::string& word : words) line += (line.empty() ? "" : " ") + word;
  return line + "\r\n";
}

// Black grows with the square of the common part, so light greys get little of it. It is at most
// the common part, which keeps the differences from going below zero: grey 130 gives black 61 and
// 64 for each colour. The results go by ink code, with black at 0.
void GreyReplacement(const uint8_t* rgb, uint8_t* inks) {
  const int common = 255 - std::max({rgb[0], rgb[1], rgb[2]});
  const int black = common * common / 255;
  for (int i = 0; i < 3; ++i) inks[i + 1] = static_cast<uint8_t>(255 - rgb[i] - black);
  inks[0] = static_cast<uint8_t>(black);
}

void BlackAlone(const uint8_t* grey, uint8_t* inks) { *inks = static_cast<uint8_t>(255 - *grey); }

// Black comes last in the input but has code 0 among the inks.
void SameInks(const uint8_t* cmyk, uint8_t* inks) {
  std::copy_n(cmyk, 3, inks + 1);
  inks[0] = cmyk[3];
}

// The ink functions write by ink code, while a table stores its amounts in the order of its
// planes. The wrapper translates, and a code that the function does not write comes out as 0.
ColorTableSpec TableOf(int32_t inputs, int32_t nodes, const std::vector<int32_t>& planes,
                       const NodeInks& by_code) {
  ColorTableSpec table{
      .inputs = inputs, .nodes = nodes, .ink_codes = {planes.begin(), planes.end()}, .inks = {}};
  // The function and the codes are captured by value, because the wrapper outlives this call.
  table.inks = [by_code, codes = table.ink_codes](const uint8_t* input, uint8_t* inks) {
    std::array<uint8_t, 256> amounts{};
    by_code(input, amounts.data());
    for (const uint8_t code : codes) *inks++ = amounts[code];
  };
  return table;
}

DotModelSpec ForInks(const std::vector<int32_t>& codes, DotModelSpec models) {
  models.ink_codes = {codes.begin(), codes.end()};
  return models;
}

std::vector<std::string> Numbered(char letter, int32_t count) {
  std::vector<std::string> names;
  for (int32_t i = 0; i < count; ++i) names.push_back(letter + std::to_string(i));
  return names;
}

}  // namespace

// The ids in the text and the keys of the map have to agree, so a resource added here needs its
// place in the rows as well. Throws invalid_argument for an output type without an ink set.
ResourceMap MakeHalftoneSet(const HalftoneSetSpec& spec) {
  ResourceMap resources;
  const auto known = OZR_LookupInkSet(spec.output_type, 1, 0);
  if (!known) throw std::invalid_argument("the engine has no ink set " + std::to_string(spec.output_type));
  const InkSetDefinition& ink_set = *known;
  const bool is_grey = spec.output_type == 0;
  const NodeInks usual = is_grey ? BlackAlone : GreyReplacement,
                 of_rgb = spec.rgb_inks ? spec.rgb_inks : usual,
                 of_cmyk = spec.cmyk_inks ? spec.cmyk_inks : SameInks;
  for (const auto& [id, table] :
       {std::pair(kRgbTable, TableOf(3, spec.nodes, ink_set.plane_list, of_rgb)),
        std::pair(kCmykTable, TableOf(4, spec.nodes, ink_set.plane_list, of_cmyk))}) {
    resources[id] = MakeColorTable(table);
    if (spec.compressed_tables) {
      // The copy is needed because the encoder writes to the same entry that held the plain bytes.
      const ResourceBytes plain = resources[id];
      LutCodec_EncodeBlob(plain, &resources[id]);
    }
  }
  resources[kOneDotSize] = MakeDotModels(ForInks(ink_set.ink_list, OneDotSize()));
  resources[kThreeDotSizes] = MakeDotModels(ForInks(ink_set.ink_list, ThreeDotSizes()));
  ScreenSpec screen = DispersedScreen();
  screen.packed = spec.packed_screen;
  for (int32_t sub_type = 0; sub_type < spec.sub_types; ++sub_type)
    resources[kScreen + sub_type] = MakeScreen(screen);
  // One identical slot for each ink.
  resources[kPhases] =
      MakePhases(std::vector<std::array<uint8_t, 6>>(ink_set.ink_list.size(), {0, 1, 0, 0, 1, 0}));
  // With lists, the text names kLists plus the id, and the list found there names the plain
  // resource, which stays in the map under its own id.
  if (spec.as_lists) {
    resources[kLists + kRgbTable] = MakeColorLutList(kRgbTable, spec.rgb_positions);
    resources[kLists + kCmykTable] = MakeColorLutList(kCmykTable, spec.cmyk_positions);
    for (int16_t set : {kOneDotSize, kThreeDotSizes}) resources[kLists + set] = MakeDotModelList(set);
    for (int32_t sub_type = 0; sub_type < spec.sub_types; ++sub_type)
      resources[kLists + kScreen + sub_type] = MakeDitherList(static_cast<int16_t>(kScreen + sub_type));
    resources[kLists + kPhases] = MakePhaseList(kPhases);
  }

  NamedIdText text;
  // The order must match the values pushed for each row below.
  text.columns = {"CMM-ID",  "SMB-ID",   "yrec_dither", "yrec_vinfo", "ink_set", "media", "DocType",
                  "subType", "Halftone", "H-RES",       "V-RES",      "OUT_BIT", "cDbG0", "cDbG255"};
  // Types and intents are used as indexes into these names, so the lists run up to the highest
  // number in use: a type 6 needs h0 to h6. halftone_types must not be empty.
  text.halftone_names =
      Numbered('h', 1 + *std::max_element(spec.halftone_types.begin(), spec.halftone_types.end()));
  text.media_names = Numbered('m', spec.media_count);
  text.document_types = Numbered('d', 1 + std::max(spec.rgb_intent, spec.cmyk_intent));
  if (is_grey) text.mono_document_types = text.document_types;
  const auto id = [&](int32_t resource) { return std::to_string(resource + (spec.as_lists ? kLists : 0)); };
  // One row for each combination: with one type, one bit depth and one sub-type, two media at five
  // resolutions give 2 * 5 = 10 rows for each of the two colour tables. A depth of 1 takes the
  // single dot size, other depths take the three sizes.
  for (const auto& [intent, table] :
       {std::pair(spec.rgb_intent, kRgbTable), std::pair(spec.cmyk_intent, kCmykTable)})
    for (const std::string& media : text.media_names)
      for (int32_t halftone : spec.halftone_types)
        for (const auto& [h, v] : spec.resolutions)
          for (int32_t bits : spec.bits)
            for (int32_t sub_type = 0; sub_type < spec.sub_types; ++sub_type)
              text.rows.push_back({id(table), id(bits == 1 ? kOneDotSize : kThreeDotSizes),
                                   id(kScreen + sub_type), id(kPhases), "0", media,
                                   text.document_types[static_cast<size_t>(intent)], std::to_string(sub_type),
                                   text.halftone_names[static_cast<size_t>(halftone)], std::to_string(h),
                                   std::to_string(v), std::to_string(bits), "100", "100"});
  resources[kNamedIds] = MakeNamedIdText(text);
  return resources;
}

// Each resource keeps its map id as the id of its item.
ResourceBytes MakeHalftoneFile(const ResourceMap& resources) {
  std::vector<TdffValue> items;
  for (const auto& [id, bytes] : resources) items.push_back(TdffBytesOf(id, bytes));
  return TdffImage({TdffTextOf(0x40000001, "JAR"), TdffChunkOf(0x40000015, std::move(items))});
}

ResourceBytes MakeNamedIdText(const NamedIdText& text) {
  // A second line of slashes ends the rows; the four name lists after it are told apart by their
  // order alone.
  std::string lines = "//1\r\n\r\n" + Joined(text.columns);
  for (const auto& row : text.rows) lines += Joined(row);
  lines += "//\r\n" + Joined(text.halftone_names) + Joined(text.media_names) + Joined(text.document_types) +
           Joined(text.mono_document_types);
  return {lines.begin(), lines.end()};
}

ResourceBytes MakeColorTable(const ColorTableSpec& table) {
  CColorTableProfile container;
  // Going through 16 bits keeps a negative value in the range of its field: -1 becomes 65535 and
  // not 4294967295.
  const auto number = [](int16_t value) { return static_cast<uint32_t>(static_cast<uint16_t>(value)); };
  container.AddTag(TagSignature("gama"))->SetValues(1, {number(table.gamma)});
  container.AddTag(TagSignature("cdbg"))
      ->SetValues(1, {number(table.double_gamma_0), number(table.double_gamma_255)});
  container.AddTag(TagSignature("rstp"));  // only tables with one are edited

  // Last, so that a shortened container lacks node data first.
  CProfileRecord& grid = *container.AddTag(TagSignature("clut"));
  const auto inputs = static_cast<size_t>(table.inputs), nodes = static_cast<size_t>(table.nodes);
  // The same positions are repeated for each input. They spread evenly over 0 to 255 and are
  // rounded: with 17 nodes, node 1 is at 15.94, hence 16, and node 16 at 255. At least two nodes
  // are needed, or the division is by zero.
  std::vector<uint32_t> positions;
  for (size_t i = 0; i < inputs * nodes; ++i)
    positions.push_back(
        static_cast<uint32_t>(std::lround(static_cast<double>(i % nodes) * 255 / (nodes - 1.0))));
  grid.SetValues(1, {static_cast<uint32_t>(inputs)});
  grid.SetValues(2, {static_cast<uint32_t>(table.ink_codes.size())});
  grid.SetValues(4, std::vector<uint32_t>(inputs, static_cast<uint32_t>(nodes)));
  grid.SetValues(5, {table.ink_codes.begin(), table.ink_codes.end()});
  grid.SetValues(6, positions);

  const std::span<uint8_t> data = grid.Field(7);
  for (size_t node = 0; node * table.ink_codes.size() < data.size(); ++node) {
    // The node number is taken apart in base nodes, with the last input running fastest. With
    // three inputs of 17 nodes, node 20 is 1 * 17 + 3, which gives the indexes 0, 1 and 3.
    uint8_t input[4] = {};
    size_t rest = node;
    for (size_t axis = inputs; axis-- > 0; rest /= nodes)
      input[axis] = static_cast<uint8_t>(positions[rest % nodes]);
    table.inks(input, &data[node * table.ink_codes.size()]);
  }

  // Printers of black alone read this curve instead.
  if (inputs == 3 && table.ink_codes == std::vector<uint8_t>{0}) {
    container.AddTag(TagSignature("mdbg"))
        ->SetValues(1, {number(table.double_gamma_0), number(table.double_gamma_255)});
    CProfileRecord& greys = *container.AddTag(TagSignature("mlut"));
    greys.SetValues(4, {static_cast<uint32_t>(nodes)});
    greys.SetValues(5, {positions.begin(), positions.begin() + table.nodes});
    for (size_t i = 0; i < nodes; ++i) {
      const auto level = static_cast<uint8_t>(positions[i]);
      // The curve takes equal parts of the three channels, so it agrees with the grey diagonal of
      // the grid.
      const uint8_t grey[] = {level, level, level};
      table.inks(grey, &greys.Field(6)[i]);
    }
  }
  return container.Serialize();
}

// The offsets come before the groups in the stream, so a first pass works out where everything
// will lie and a second one writes it. Both must count the same bytes. Inks of one group share its
// data.
ResourceBytes MakeDotModels(const std::vector<DotModelSpec>& groups) {
  const uint32_t body = 18;
  size_t inks = 0;
  for (const DotModelSpec& group : groups) inks += group.ink_codes.size();
  struct Place {
    uint32_t selector, size_list, pair, amounts;
  };
  std::vector<Place> places;
  // One byte for the number of sections, then the ink section with 5 bytes an ink, then three
  // sections with 4 bytes a group. Four inks in one group put the first group at 18 + 1 + 23 + 21
  // = 63.
  auto next = static_cast<uint32_t>(body + 1 + (3 + 5 * inks) + 3 * (3 + 4 * groups.size()));
  for (const DotModelSpec& group : groups) {
    const auto sizes = static_cast<uint32_t>(group.weights.size());
    // For a group at 63 with one dot size, the size list is at 65, the pair at 75 and the amounts
    // at 80. The next group follows after 6 + 512 bytes, at 598.
    const uint32_t size_list = next + 2, pair = size_list + 4 + 6 * sizes, amounts = pair + 5;
    places.push_back({next, size_list, pair, amounts});
    next = amounts + 6 + 512 * sizes;
  }

  ByteWriter writer = Head(0xDCF769FB, 5, body);
  writer.U16(256);
  writer.U8(4).U8(0).U8(static_cast<uint32_t>(inks)).U8(5);
  for (size_t g = 0; g < groups.size(); ++g)
    for (uint8_t code : groups[g].ink_codes) writer.U8(code).U32(places[g].selector);
  // Each section lists one offset for each group; the member pointer picks which part of a place
  // goes into it.
  for (const auto& [section, offset] :
       {std::pair(3, &Place::amounts), std::pair(1, &Place::size_list), std::pair(2, &Place::pair)}) {
    writer.U8(static_cast<uint32_t>(section)).U8(static_cast<uint32_t>(groups.size())).U8(4);
    for (const Place& place : places) writer.U32(place.*offset);
  }
  for (uint32_t g = 0; g < groups.size(); ++g) {
    const auto sizes = static_cast<uint32_t>(groups[g].weights.size());
    writer.U8(g).U8(255);
    writer.U8(2).U16(4080).U8(sizes);
    for (int16_t weight : groups[g].weights) writer.U16(static_cast<uint16_t>(weight * 10)).Zeros(4);
    writer.U8(0).U16(groups[g].double_gamma).U16(groups[g].double_gamma);
    writer.Zeros(2).U8(g).U8(sizes).U8(g).Zeros(1);
    // The size count written above comes from the weights, so amounts must have exactly as many
    // lists, each of 256 values of two bytes.
    for (const auto& size : groups[g].amounts)
      for (uint16_t amount : size) writer.U16(amount);
  }
  return writer.Take();
}

ResourceBytes MakeDotModels(const DotModelSpec& models) { return MakeDotModels(std::vector{models}); }

DotModelSpec OneDotSize() {
  DotModelSpec models{.weights = {1}, .amounts = {{}}};
  // Level 255 reaches 16 * 255 = 4080, the full amount, and the steps below it are even.
  for (size_t level = 0; level < 256; ++level) models.amounts[0][level] = static_cast<uint16_t>(16 * level);
  return models;
}

DotModelSpec ThreeDotSizes() {
  DotModelSpec models{.weights = {1, 2, 3}, .amounts = {{}, {}, {}}};
  for (int level = 0; level < 256; ++level)
    for (int size = 0; size < 3; ++size) {
      // The sizes peak at levels 85, 170 and 255 and fall by 48 a level, which reaches zero at the
      // next peak since 48 * 85 = 4080. Between two peaks the neighbours add up to 4080: level 100
      // gives 3360 of the first size and 720 of the second.
      const int distance = std::abs(level - 85 * (size + 1));  // from the level that this size covers alone
      models.amounts[static_cast<size_t>(size)][static_cast<size_t>(level)] =
          static_cast<uint16_t>(std::max(0, 4080 - 48 * distance));
    }
  return models;
}

ResourceBytes MakeScreen(const ScreenSpec& screen) {
  ByteWriter writer;
  // The 28 is the offset of the thresholds: 22 bytes on this line and 6 on the next.
  writer.Zeros(4).U32(0x472EF9CF).U8(3).U8(3).U16(28).U16(screen.width).U16(screen.height).U32(4080).Zeros(2);
  writer.U8(screen.packed ? 1 : 2).U8(screen.packed ? 4 : 0).U16(0).U8(1).U8(0);
  const std::vector<uint16_t>& values = screen.thresholds;
  for (size_t i = 0; i < values.size(); ++i) {
    if (!screen.packed) {
      writer.U16(values[i]);
    } else if (i % 2 == 0) {
      // Two thresholds of 12 bits share three bytes, low bits first: 0x123 and 0x456 become 23 61
      // 45. An odd last value is paired with 0.
      const uint32_t next = i + 1 < values.size() ? values[i + 1] : 0;
      writer.U8(values[i]).U8(values[i] >> 8 | next << 4).U8(next >> 4);
    }
  }
  return writer.Take();
}

// Each bit of the place in the order comes from one bit of x and y: neighbours in the order lie far apart.
ScreenSpec DispersedScreen() {
  ScreenSpec screen;
  for (uint32_t i = 0; i < 256; ++i) {
    const uint32_t x = i % 16, y = i / 16;
    uint32_t order = 0;
    // The lowest bits of x and y end up highest in the order, so one step to the side moves far: x
    // = 0 in the first row has order 0, x = 1 has 128 and the threshold 2040. Each order from 0 to
    // 255 occurs once, and the highest threshold is 4064, which fits 12 bits.
    for (int bit = 0; bit < 4; ++bit) order = order << 2 | ((x ^ y) >> bit & 1) << 1 | (y >> bit & 1);
    screen.thresholds.push_back(static_cast<uint16_t>(order * 4080 / 256));
  }
  return screen;
}

ResourceBytes MakePhases(const std::vector<std::array<uint8_t, 6>>& slots) {
  ByteWriter writer = Head(0xFF0DCBE7, 1, 20);
  writer.U32(static_cast<uint32_t>(slots.size()));
  for (const auto& slot : slots)
    for (uint8_t value : slot) writer.U8(value);
  return writer.Take();
}

ResourceBytes MakeColorLutList(int16_t table_id, const std::vector<int32_t>& node_positions) {
  ByteWriter writer;
  // The two offsets lead to the count at byte 16 and to the entry at byte 24, which holds the
  // table id, the number of positions and the positions.
  writer.U8('q').U8('x').Zeros(6).U32(1).U32(16).U32(1).U32(24);
  writer.U16(static_cast<uint16_t>(table_id)).U16(static_cast<uint32_t>(node_positions.size()));
  for (int32_t position : node_positions) writer.U32(static_cast<uint32_t>(position));
  return writer.Take();
}

ResourceBytes MakeDotModelList(int16_t set_id) {
  ByteWriter writer = Head(0xA0F769FB, 1);
  // One word more than ListOf writes, so the id lies at 28.
  return writer.U32(1).U32(1).U32(28).U16(static_cast<uint16_t>(set_id)).Take();
}

ResourceBytes MakeDitherList(int16_t screen_id) { return ListOf(0xA22EF9FC, screen_id).Take(); }

ResourceBytes MakePhaseList(int16_t phase_id) { return ListOf(0xA10DCBE7, phase_id).Take(); }

// The functions are plain pointers without captures, so the map travels as host.user. It is not
// copied and must outlive the host's use of it.
OZR_CPR_HOST_FUNC HostWith(const ResourceMap& resources) {
  OZR_CPR_HOST_FUNC host;
  // calloc fulfils the promise of zero-filled memory that the pool relies on.
  host.allocate = [](uint32_t count, uint32_t size) { return std::calloc(count, size); };
  host.release = std::free;
  host.get_resource = [](void* user, uint32_t* size, int32_t id, int32_t) -> const uint8_t* {
    const auto& map = *static_cast<const ResourceMap*>(user);
    const auto found = map.find(id);
    // An unknown id gives null and leaves the size as it was.
    if (found == map.end()) return nullptr;
    *size = static_cast<uint32_t>(found->second.size());
    return found->second.data();
  };
  // Nothing to release, since the map owns the bytes.
  host.release_resource = [](void*, const uint8_t*) {};
  host.user = const_cast<ResourceMap*>(&resources);
  return host;
}

}  // namespace qxhr
