#include "halftone/icc/tags.h"

#include <algorithm>
#include <string_view>

#include "halftone/icc/colour_spaces.h"

namespace qxhr::icc {
namespace {

constexpr uint64_t kHeader = 8;  // type and four reserved bytes
constexpr int64_t kMostChannels = 15;

// A tag or an element inside one, from its type on.
struct Element : ByteReader {
  uint32_t data_space = 0;
};

uint64_t FieldSize(char field) {
  switch (field) {
    case 'B':
      return 1;
    case 'H':
    case 'n':
      return 2;
    case 'Q':
      return 8;
    case 't':
      return 32;
    default:
      return 4;
  }
}

// Reads fields as a pattern lists them:
//   B H L Q  unsigned numbers of 8 to 64 bits; S a signed one of 32
//   n N      the same with 16 or 32 bits, and how often the next group stands there
//   (...)    the numbers of each record; without a count they run to the end
//   {...}    each record as a child
//   t .      a text of 32 bytes; all bytes that are left
void ReadFields(std::string_view fields, ByteReader rest, Tag& tag) {
  std::optional<uint64_t> count;
  for (size_t i = 0; i < fields.size(); ++i) {
    const char field = fields[i];
    if (field == '(' || field == '{') {
      const std::string_view record = fields.substr(i + 1, fields.find_first_of(")}", i) - i - 1);
      uint64_t size = 0;
      for (char f : record) size += FieldSize(f);
      const uint64_t records = count.value_or(rest.size() / size);
      for (ByteReader r : rest.Records(0, records, size)) {
        ReadFields(record, r, field == '(' ? tag : tag.children.emplace_back());
      }
      rest = rest.From(records * size);
      i += record.size() + 1;
      continue;
    }
    const uint64_t size = field == '.' ? rest.size() : FieldSize(field);
    switch (field) {
      case 'B':
        tag.numbers.push_back(rest.U8(0));
        break;
      case 'H':
      case 'n':
        tag.numbers.push_back(rest.U16(0));
        break;
      case 'L':
      case 'N':
        tag.numbers.push_back(rest.U32(0));
        break;
      case 'S':
        tag.numbers.push_back(rest.I32(0));
        break;
      case 'Q':
        tag.numbers.push_back(static_cast<int64_t>(rest.Get<uint64_t>(0)));
        break;
      default:
        tag.bytes = rest.Slice(0, size);
    }
    if (field == 'n' || field == 'N') count = tag.numbers.back();
    rest = rest.From(size);
  }
}

// Bytes of `width` for every output of every node; the product stops as soon as it passes the end.
ByteReader NodeValues(const ByteReader& rest, std::span<const int32_t> grid, int64_t outputs, int width) {
  uint64_t bytes = static_cast<uint64_t>(outputs) * width;
  for (int32_t nodes : grid) {
    if (nodes < 2) throw BadResource();
    bytes *= nodes;
    if (!rest.Holds(0, bytes)) throw BadResource();
  }
  return rest.Slice(0, bytes);
}

// Numbers: inputs, outputs, nodes an input, a pad byte, matrix, entries of an input and of an output table.
// Children: input tables, nodes, output tables, each as bytes.
void ReadSimpleLut(const Element& e, Tag& tag) {
  const bool bytes = tag.type == Signature("mft1");
  ReadFields(bytes ? "BBBBSSSSSSSSS" : "BBBBSSSSSSSSSHH", e.From(kHeader), tag);
  if (bytes) tag.numbers.insert(tag.numbers.end(), {256, 256});
  const auto& n = tag.numbers;
  const int64_t inputs = n[0], outputs = n[1], in_entries = n[13], out_entries = n[14];
  const auto usable = [](int64_t channels) { return channels >= 1 && channels <= kMostChannels; };
  if (!usable(inputs) || !usable(outputs) || in_entries < 2 || out_entries < 2) throw BadResource();

  const int width = bytes ? 1 : 2;
  ByteReader rest = e.From(bytes ? 48 : 52);
  const auto take = [&](const ByteReader& part) {
    tag.children.emplace_back().bytes = part;
    rest = rest.From(part.size());
  };
  const std::vector<int32_t> grid(inputs, static_cast<int32_t>(n[2]));
  take(rest.Slice(0, inputs * in_entries * width));
  take(NodeValues(rest, grid, outputs, width));
  take(rest.Slice(0, outputs * out_entries * width));
}

uint64_t RoundedUp(uint64_t length) { return (length + 3) & ~uint64_t{3}; }

// One curve after the other. An unknown function has no known length, so that it is always the last one.
void ReadCurves(ByteReader e, int64_t count, Tag& group) {
  for (int64_t i = 0; i < count; ++i) {
    const Tag& curve = group.children.emplace_back(ReadTag(e, {Signature("curv"), Signature("para")}));
    uint64_t length = 12;
    if (curve.type == Signature("curv")) {
      length += 2 * (curve.numbers.size() - 1);
    } else {
      if (curve.numbers[0] > 4) return;
      length += 4 * (curve.numbers.size() - 2);
    }
    if (i + 1 < count) e = e.From(RoundedUp(length));
  }
}

// Numbers: 16 grid counts, precision; the values as bytes, none for an unknown precision.
void ReadNodes(const ByteReader& e, int64_t inputs, int64_t outputs, Tag& nodes) {
  ReadFields("BBBBBBBBBBBBBBBBB", e, nodes);
  const std::vector<int32_t> grid(nodes.numbers.begin(), nodes.numbers.begin() + inputs);
  const int width = static_cast<int>(nodes.numbers[16]);
  if (width == 1 || width == 2) nodes.bytes = NodeValues(e.From(20), grid, outputs, width);
}

// Numbers: inputs, outputs, two pad bytes, five offsets. Children, in the order in which a colour meets them
// and empty where absent: curves, matrix, curves, nodes, curves ("mBA "), or the other way round.
void ReadLut(const Element& e, Tag& tag) {
  ReadFields("BBHLLLLL", e.From(kHeader), tag);
  const int64_t inputs = tag.numbers[0], outputs = tag.numbers[1];
  if (inputs < 1 || inputs > kMostChannels || outputs < 1 || outputs > kMostChannels) throw BadResource();
  const bool to_pcs = tag.type == Signature("mAB ");
  const int64_t pcs_channels = to_pcs ? outputs : inputs, device_channels = to_pcs ? inputs : outputs;

  tag.children.resize(5);
  for (int part = 0; part < 5; ++part) {
    const int64_t offset = tag.numbers[3 + part];
    Tag& child = tag.children[to_pcs ? 4 - part : part];
    if (offset == 0) continue;
    const ByteReader inner = e.From(offset);
    if (part == 1) {
      ReadFields("SSSSSSSSSSSS", inner, child);
    } else if (part == 3) {
      ReadNodes(inner, inputs, outputs, child);
    } else {
      ReadCurves(inner, part == 4 ? device_channels : pcs_channels, child);
    }
  }
}

void ReadCurve(const Element& e, Tag& tag) {
  ReadFields("N(H)", e.From(kHeader), tag);
  if (tag.numbers[0] == 1 && tag.numbers[1] > 0x300) tag.warnings.push_back(kSteepGamma);
}

void ReadFunction(const Element& e, Tag& tag) {
  constexpr uint64_t kParameters[] = {1, 3, 4, 5, 7};
  const uint16_t type = e.U16(kHeader);
  const ByteReader parameters = e.From(12);
  ReadFields("HH", e.From(kHeader), tag);
  ReadFields("(S)", type < std::size(kParameters) ? parameters.Slice(0, 4 * kParameters[type]) : parameters,
             tag);
  if (type == 0 && tag.numbers[2] >= 3 << 16) tag.warnings.push_back(kSteepGamma);
}

// A number of bytes and the bytes, for the product's name and for each of the four intents.
void ReadRenderingNames(const Element& e, Tag& tag) {
  ByteReader rest = e.From(kHeader);
  for (int i = 0; i < 5; ++i) {
    Tag& text = tag.children.emplace_back();
    text.numbers = {rest.U32(0)};
    text.bytes = rest.Slice(4, rest.U32(0));
    rest = rest.From(4 + text.bytes.size());
  }
}

// Platforms hold combinations, combinations settings; the first two tell their own size.
void ReadDeviceSettings(const Element& e, Tag& tag) {
  const auto each = [](const ByteReader& r, uint64_t count_at, std::string_view fields, uint64_t size_at,
                       Tag& parent, auto&& inner) {
    ByteReader rest = r.From(count_at + 4);
    for (uint32_t left = r.U32(count_at); left > 0; --left) {
      const ByteReader child = rest.Slice(0, rest.U32(size_at));
      Tag& value = parent.children.emplace_back();
      ReadFields(fields, child, value);
      inner(child, value);
      rest = rest.From(child.size());
    }
  };
  tag.numbers = {e.U32(kHeader)};
  each(e, kHeader, "LLL", 4, tag, [&](const ByteReader& platform, Tag& platform_value) {
    each(platform, 8, "LL", 0, platform_value, [](const ByteReader& combination, Tag& combination_value) {
      ByteReader rest = combination.From(8);
      for (uint32_t left = combination.U32(4); left > 0; --left) {
        Tag& setting = combination_value.children.emplace_back();
        ReadFields("LLL", rest, setting);
        setting.bytes = rest.Slice(12, uint64_t{rest.U32(4)} * rest.U32(8));
        rest = rest.From(12 + setting.bytes.size());
      }
    });
  });
}

// Texts by language. They stay where they are: records may share one.
void ReadLocalisedTexts(const Element& e, Tag& tag) {
  ReadFields("LL", e.From(kHeader), tag);
  const uint64_t record_size = e.U32(12);
  if (record_size < 12) throw BadResource();
  for (ByteReader record : e.Records(16, e.U32(kHeader), record_size)) {
    Tag& text = tag.children.emplace_back();
    ReadFields("HHLL", record, text);
    text.bytes = e.Slice(record.U32(8), record.U32(4));
  }
}

ByteReader UpToNul(const ByteReader& rest) {
  const auto bytes = rest.Bytes(0, rest.size());
  const auto end = std::find(bytes.begin(), bytes.end(), 0);
  if (end == bytes.end()) throw BadResource();
  return rest.Slice(0, end - bytes.begin() + 1);
}

// Children: prefix, suffix, then each colour's name with its device values.
void ReadOldNamedColours(const Element& e, Tag& tag) {
  ReadFields("LL", e.From(kHeader), tag);
  const int channels = SpaceChannels(SpaceOfSignature(e.data_space));
  ByteReader rest = e.From(16);
  for (uint64_t i = 0; i < 2 + uint64_t{e.U32(12)}; ++i) {
    Tag& text = tag.children.emplace_back();
    text.bytes = UpToNul(rest);
    rest = rest.From(text.bytes.size());
    if (i < 2) continue;
    for (int c = 0; c < (channels ? channels : 3); ++c) text.numbers.push_back(rest.U8(c));
    rest = rest.From(text.numbers.size());
  }
}

// Bytes: prefix and suffix, 32 each. Children: names with their connection-space and device values.
void ReadNamedColours(const Element& e, Tag& tag) {
  ReadFields("LLL", e.From(kHeader), tag);
  tag.bytes = e.Slice(20, 64);
  for (ByteReader colour : e.Records(84, e.U32(12), 38 + 2 * uint64_t{e.U32(16)})) {
    ReadFields("t", colour, tag.children.emplace_back());
    ReadFields("(H)", colour.From(32), tag.children.back());
  }
}

// Numbers: ASCII length, language, Unicode length, script code and length. Children: the three texts.
void ReadDescription(const Element& e, Tag& tag) {
  constexpr uint64_t kScriptBytes = 67;
  const uint64_t ascii = e.U32(kHeader);
  const ByteReader behind = e.From(12 + ascii);
  const uint64_t units = behind.U32(4);
  const ByteReader script = behind.From(8).From(2 * units);
  tag.numbers = {e.U32(kHeader), behind.U32(0), behind.U32(4), script.U16(0), script.U8(2)};
  tag.children.resize(3);
  tag.children[0].bytes = e.Slice(12, ascii);
  tag.children[1].bytes = behind.Slice(8, 2 * units);
  tag.children[2].bytes = script.Slice(3, std::min<uint64_t>(kScriptBytes, script.size() - 3));

  const bool ascii_open = ascii && e.U8(12 + ascii - 1) != 0;
  const bool unicode_open = units && behind.U8(8 + 2 * units - 2) && behind.U8(8 + 2 * units - 1);
  if (ascii_open || unicode_open) tag.warnings.push_back(kTextUnended);
  if (!behind.U8(2) || !behind.U8(3)) tag.warnings.push_back(kTextWithoutLanguage);
}

uint64_t TextLength(const Tag& text) {
  if (text.type == Signature("desc")) return 90 + text.numbers[0] + 2 * text.numbers[2];
  uint64_t end = 16 + text.numbers[0] * text.numbers[1];
  for (const Tag& record : text.children) {
    end = std::max<uint64_t>(end, record.numbers[3] + record.bytes.size());
  }
  return RoundedUp(end);
}

// Every profile that made this one, with the texts of its manufacturer and its model.
void ReadSequence(const Element& e, Tag& tag) {
  tag.numbers = {e.U32(kHeader)};
  ByteReader rest = e.From(12);
  for (uint32_t left = e.U32(kHeader); left > 0; --left) {
    Tag& description = tag.children.emplace_back();
    ReadFields("LLQL", rest, description);
    rest = rest.From(20);
    for (int i = 0; i < 2; ++i) {
      const Tag& text =
          description.children.emplace_back(ReadTag(rest, {Signature("desc"), Signature("mluc")}));
      rest =
          rest.From(std::min<uint64_t>(TextLength(text), rest.size()));  // the last one may lack its padding
    }
  }
}

// Children: each measurement's unit, points a channel and XYZ values, then its points. Measurements that
// share bytes would let a small tag ask for any amount of memory.
void ReadResponses(const Element& e, Tag& tag) {
  ReadFields("HH", e.From(kHeader), tag);
  const uint64_t channels = e.U16(8);
  uint64_t used = 0;
  for (ByteReader offset : e.Records(12, e.U16(10), 4)) {
    const ByteReader response = e.From(offset.U32(0));
    Tag& child = tag.children.emplace_back();
    const ByteReader head = response.Slice(0, 4 + 16 * channels);
    uint64_t points = 0;
    for (ByteReader count : head.Records(4, channels, 4)) points += count.U32(0);
    used += head.size() + 8 * points;
    if (!e.Holds(0, used)) throw BadResource();
    ReadFields("(S)", head, child);
    ReadFields("(HHS)", response.Slice(head.size(), 8 * points), child);
  }
}

// Two lists and a text up to its last NUL.
void ReadInkCurves(const Element& e, Tag& tag) {
  ReadFields("N(H)N(H).", e.From(kHeader), tag);
  uint64_t length = tag.bytes.size();
  while (length > 0 && tag.bytes.U8(length - 1) != 0) --length;
  tag.bytes = tag.bytes.Slice(0, length);
}

struct TypeReader {
  uint32_t type;
  std::string_view fields;  // from byte 8 on; or
  void (*read)(const Element& element, Tag& tag) = nullptr;
};
constexpr TypeReader kTypes[] = {
    {Signature("chrm"), "nH(LL)"},
    {Signature("clro"), "N(B)"},
    {Signature("clrt"), "N{tHHH}"},
    {Signature("crdi"), {}, ReadRenderingNames},
    {Signature("curv"), {}, ReadCurve},
    {Signature("data"), "L."},
    {Signature("dtim"), "HHHHHH"},
    {Signature("devs"), {}, ReadDeviceSettings},
    {Signature("mft2"), {}, ReadSimpleLut},
    {Signature("mft1"), {}, ReadSimpleLut},
    {Signature("mAB "), {}, ReadLut},
    {Signature("mBA "), {}, ReadLut},
    {Signature("meas"), "LSSSLLL"},
    {Signature("mluc"), {}, ReadLocalisedTexts},
    {Signature("ncol"), {}, ReadOldNamedColours},
    {Signature("ncl2"), {}, ReadNamedColours},
    {Signature("para"), {}, ReadFunction},
    {Signature("pseq"), {}, ReadSequence},
    {Signature("rcs2"), {}, ReadResponses},
    {Signature("sf32"), "(S)"},
    {Signature("scrn"), "LN(SSL)"},
    {Signature("sig "), "L"},
    {Signature("text"), "."},
    {Signature("uf32"), "(L)"},
    {Signature("bfd "), {}, ReadInkCurves},
    {Signature("ui08"), "."},
    {Signature("ui16"), "(H)"},
    {Signature("ui32"), "(L)"},
    {Signature("ui64"), "(Q)"},
    {Signature("view"), "SSSSSSL"},
    {Signature("XYZ "), "(SSS)"},
    {Signature("desc"), {}, ReadDescription},
    {Signature("grdi"), "HHn(H)"},
    {Signature("ebbp"), "SSSSSSSSSSSSSSSSSSSSSSSS"},
};

}  // namespace

Tag ReadTag(ByteReader bytes, std::initializer_list<uint32_t> types, uint32_t data_space) {
  Tag tag;
  tag.type = bytes.U32(0);
  if (types.size() && std::ranges::find(types, tag.type) == types.end()) throw BadResource();
  for (const TypeReader& reader : kTypes) {
    if (reader.type != tag.type) continue;
    if (reader.read) {
      reader.read({bytes, data_space}, tag);
    } else {
      ReadFields(reader.fields, bytes.From(kHeader), tag);
    }
    return tag;
  }
  throw BadResource();
}

std::optional<TagNodes> NodesOfTag(const Tag& tag) {
  const bool simple = tag.type == Signature("mft1") || tag.type == Signature("mft2");
  const int inputs = static_cast<int>(tag.numbers[0]), outputs = static_cast<int>(tag.numbers[1]);
  if (simple) {
    return TagNodes{std::vector<int32_t>(inputs, static_cast<int32_t>(tag.numbers[2])), outputs,
                    tag.type == Signature("mft1") ? 1 : 2, tag.children[1].bytes};
  }
  const Tag& nodes = tag.children[tag.type == Signature("mAB ") ? 1 : 3];
  if (nodes.bytes.size() == 0) return std::nullopt;
  return TagNodes{{nodes.numbers.begin(), nodes.numbers.begin() + inputs},
                  outputs,
                  static_cast<int>(nodes.numbers[16]),
                  nodes.bytes};
}

}  // namespace qxhr::icc
