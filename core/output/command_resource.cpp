/*
 * Turns a binary file of printer commands into groups of items, and a group into the bytes to
 * send, with the parameter values of that moment. LoadFile checks signature and version and hands
 * the rest to ReadCommands, which pulls the fields through a Cursor. Build later picks a command
 * and runs a fresh GroupBuilder over each of its groups. The builder adds up the sizes first, then
 * builds the items in order, pulling later ones forward when a byte sum needs them. Damage in the
 * body surfaces as BadResource, and a group that cannot be built gives no block.
 */
#include "core/output/command_resource.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "common/byte_reader.h"
#include "common/byte_writer.h"
#include "common/file_io.h"

namespace qxhr {
namespace {

constexpr std::string_view kSignature = "COMRES_";
constexpr size_t kVersionDigits = 3;
constexpr uint32_t kNoCommand = 0xFFFFFFFF;
constexpr uint64_t kMaxGroupBytes = 128 << 20;  // two table blocks of 16 inks
constexpr uint64_t kMaxSummedItems = 16 << 20;
constexpr int kMaxSumDepth = 32;  // sums that cover sums

// Reads on from field to field.
class Cursor {
 public:
  explicit Cursor(std::span<const uint8_t> bytes) : bytes_(bytes) {}

  template <class T>
  T Next() {
    at_ += sizeof(T);
    return bytes_.Get<T>(at_ - sizeof(T));
  }
  uint32_t U32() { return Next<uint32_t>(); }
  std::vector<uint8_t> Bytes(uint32_t length) {
    const auto bytes = bytes_.Bytes(at_, length);
    at_ += length;
    return {bytes.begin(), bytes.end()};
  }

 private:
  ByteReader bytes_;
  uint64_t at_ = 0;
};

CommandItem ReadItem(Cursor& in, int version) {
  CommandItem item;
  item.kind = in.U32();
  item.format = in.U32();
  // Older files lack these two fields, so the defaults hold: not optional, little endian.
  if (version >= 101) item.optional = in.U32();
  if (version >= 110) item.big_endian = in.U32() == 2;

  uint32_t length = 0;
  switch (item.kind) {
    case CommandItem::kRepeated:
    case CommandItem::kLiteral:
      // A literal keeps its repeat of 1, so Size and BuildItem treat both kinds alike. In the file
      // the repeat count stands between length and bytes.
      length = in.U32();
      if (length == 0) throw BadResource("printer command with an empty text");
      if (item.kind == CommandItem::kRepeated) item.repeat = in.U32();
      item.bytes = in.Bytes(length);
      break;
    case CommandItem::kParameter:
      item.parameter = in.U32();
      item.fixed_length = in.U32();
      item.pad = in.Next<uint8_t>();
      item.pad_byte = in.Next<uint8_t>();
      break;
    case CommandItem::kComputed:
      item.computation = in.U32();
      if (item.computation > CommandItem::kByteSum) throw BadResource("printer command with an unknown sum");
      item.first = in.U32();
      item.last = in.U32();
      break;
    default:
      throw BadResource("printer command with an unknown item");
  }
  return item;
}

// Three characters: digits up to the first other character, a '-' makes the number negative.
int ParseVersion(std::string_view text) {
  int value = 0;
  int sign = 1;
  for (const char c : text) {
    if (c == '-') {
      sign = -1;
    } else if (c >= '0' && c <= '9') {
      value = value * 10 + (c - '0');
    } else {
      break;
    }
  }
  return value * sign;
}

uint32_t FormatWidth(uint32_t format) {
  // Indexed by CommandFormat. Raw bytes have width 0 because the value gives their length; a
  // computed item of that or an unknown format therefore counts as empty.
  constexpr uint32_t kWidths[] = {1, 1, 2, 2, 4, 4, 0, 8, 8, 8};
  return format < std::size(kWidths) ? kWidths[format] : 0;
}

// Builds each item once. A sum may stand before what it sums up, and may cover lengths and other sums.
class GroupBuilder {
 public:
  // Keeps references, so group and parameters must outlive the builder. It is good for one Build:
  // parts and counters are not reset.
  GroupBuilder(const CommandGroup& group, const ParamReader& params)
      : group_(group), params_(params), parts_(group.size()) {}

  std::optional<std::vector<uint8_t>> Build() {
    // Sizes are added up before anything is built, so a huge repeat count is refused without being
    // allocated. In 32 bits, two bytes repeated 0x80000001 times would wrap to 2.
    uint64_t size = 0;
    for (const CommandItem& item : group_) {
      size += Size(item);
      if (size > kMaxGroupBytes) return std::nullopt;
    }

    std::vector<uint8_t> block;
    block.reserve(static_cast<size_t>(size));
    for (size_t i = 0; i < group_.size(); ++i) {
      if (!BuildItem(i)) return std::nullopt;
      block.insert(block.end(), parts_[i].bytes.begin(), parts_[i].bytes.end());
    }
    return block;
  }

 private:
  enum class State { kOpen, kBusy, kDone };
  struct Part {
    State state = State::kOpen;
    std::vector<uint8_t> bytes;
  };

  uint64_t Size(const CommandItem& item) const {
    switch (item.kind) {
      case CommandItem::kParameter:
        return ParameterSize(item, params_.Get(static_cast<int32_t>(item.parameter)));
      case CommandItem::kComputed:
        return FormatWidth(item.format);
      default:
        return uint64_t{item.bytes.size()} * item.repeat;
    }
  }

  static uint64_t ValueBytes(const ParamReader::Raw& value) {
    const size_t bytes = value.bytes();
    const bool ends_with_nul = value.type == kParamString && bytes > 0 && value.data[bytes - 1] == 0;
    return ends_with_nul ? bytes - 1 : bytes;
  }

  static uint64_t ParameterSize(const CommandItem& item, const ParamReader::Raw& value) {
    // A missing value is empty unless the item is both optional and padded; then it keeps its full
    // size and WriteParameter fills it.
    if (value.count == 0 && !(item.optional && item.pad)) return 0;
    if (item.format != kFormatBytes) return FormatWidth(item.format);
    if (item.fixed_length == 0) return ValueBytes(value);
    // For "ab" and a fixed_length of 8 this gives 8 with padding and 2 without; a fixed_length of
    // 1 gives 1 either way.
    return item.pad == 1 ? item.fixed_length : std::min<uint64_t>(ValueBytes(value), item.fixed_length);
  }

  // False when the group cannot be built.
  bool BuildItem(size_t index) {
    Part& part = parts_[index];
    // A finished part must not be built again: literal bytes are appended and would stand there
    // twice.
    if (part.state != State::kOpen) return part.state == State::kDone;  // busy: two sums cover each other
    part.state = State::kBusy;

    const CommandItem& item = group_[index];
    const size_t size = static_cast<size_t>(Size(item));
    bool built = true;
    if (size == 0) {
      built = item.optional == 1;
    } else if (item.kind == CommandItem::kParameter) {
      built = WriteParameter(item, size, part.bytes);
    } else if (item.kind == CommandItem::kComputed) {
      built = Compute(index, part.bytes);
    } else {
      for (uint32_t i = 0; i < item.repeat; ++i)
        part.bytes.insert(part.bytes.end(), item.bytes.begin(), item.bytes.end());
    }
    part.state = State::kDone;
    return built;
  }

  bool Compute(size_t index, std::vector<uint8_t>& out) {
    const CommandItem& item = group_[index];
    // `last` may point past the group and is cut to its end. In 64 bits, 0xFFFFFFFF + 1 does not
    // wrap to 0.
    const size_t end = static_cast<size_t>(std::min<uint64_t>(uint64_t{item.last} + 1, group_.size()));
    uint64_t value = 0;
    ++sum_depth_;
    for (size_t i = item.first; i < end; ++i) {
      // If it counted itself, a byte sum would meet its own busy state and fail.
      if (i == index) continue;
      // The item count runs over all sums of the group, which bounds the work of nested ranges.
      // Returning here leaves sum_depth_ raised, which no longer matters because Build gives up.
      if (++summed_items_ > kMaxSummedItems || sum_depth_ > kMaxSumDepth) return false;
      if (item.computation == CommandItem::kLength) {
        // Needs no built bytes, so two lengths may cover each other where two byte sums may not.
        value += Size(group_[i]);
      } else {
        if (!BuildItem(i)) return false;
        value = std::accumulate(parts_[i].bytes.begin(), parts_[i].bytes.end(), value);
      }
    }
    --sum_depth_;
    // The format keeps the low bytes: a sum of 395 (0x18B) becomes 8B in one byte. It is passed as
    // integer and as real so that kFormatDouble works too.
    const int32_t result = static_cast<int32_t>(value);
    WriteNumber(item, result, result, out);
    return true;
  }

  bool WriteParameter(const CommandItem& item, size_t size, std::vector<uint8_t>& out) const {
    const ParamReader::Raw value = params_.Get(static_cast<int32_t>(item.parameter));
    if (value.count == 0) {
      out.assign(size, item.pad_byte);
      return item.optional == 1 && item.pad == 1;
    }

    int64_t integer = 0;
    double real = 0;
    switch (value.type) {
      case kParamSint32:
      case kParamBool:
      case kParamSint32Array:
      case kParamSint64:
      case kParamSint64Array:
        integer = params_.Number(value).value_or(0);
        break;
      case kParamDouble:
        std::memcpy(&real, value.data, sizeof(real));
        break;
      case kParamString:
      case kParamUint08Array:
        break;  // as bytes only
      default:
        return false;
    }
    // Without padding, `size` is at most the value's length, so the resize adds bytes for padded
    // items only.
    if (item.format == kFormatBytes) {
      const size_t length = std::min(size, static_cast<size_t>(ValueBytes(value)));
      out.assign(value.data, value.data + length);
      out.resize(size, item.pad_byte);
    } else {
      WriteNumber(item, integer, real, out);
    }
    return true;
  }

  static void WriteNumber(const CommandItem& item, int64_t integer, double real, std::vector<uint8_t>& out) {
    out.resize(FormatWidth(item.format));
    PutNumber(out, item.format == kFormatDouble ? std::bit_cast<int64_t>(real) : integer,
              item.big_endian ? std::endian::big : std::endian::little);
  }

  const CommandGroup& group_;
  const ParamReader& params_;
  std::vector<Part> parts_;
  int sum_depth_ = 0;
  uint64_t summed_items_ = 0;
};

}  // namespace

std::vector<PrinterCommand> ReadCommands(std::span<const uint8_t> bytes, int version) {
  Cursor in(bytes);
  std::vector<PrinterCommand> commands;
  // Nothing is reserved for the counts. Each entry takes at least four bytes, so a count that is
  // too large runs into the end of the bytes and throws.
  for (uint32_t command_count = in.U32(); command_count > 0; --command_count) {
    PrinterCommand& command = commands.emplace_back();
    command.id = in.U32();
    if (command.id == kNoCommand) throw BadResource("printer command without a number");
    for (uint32_t group_count = in.U32(); group_count > 0; --group_count) {
      CommandGroup& group = command.groups.emplace_back();
      for (uint32_t item_count = in.U32(); item_count > 0; --item_count)
        group.push_back(ReadItem(in, version));
    }
  }
  return commands;
}

CommandResource::Load CommandResource::LoadFile(const std::string& path) {
  std::vector<uint8_t> bytes;
  if (ReadWholeFile(path, bytes) == ReadOutcome::kNotOpened) return Load::kUnreadable;

  const size_t body = kSignature.size() + kVersionDigits;
  const std::string_view head(reinterpret_cast<const char*>(bytes.data()), std::min(body, bytes.size()));
  if (head.size() < body || !head.starts_with(kSignature)) return Load::kWrongFile;
  const int version = ParseVersion(head.substr(kSignature.size()));
  if (version != 100 && version != 101 && version != 110) return Load::kWrongFile;

  try {
    // Assigned only once the whole body is read, so a failed load keeps the earlier commands.
    commands_ = ReadCommands(std::span(bytes).subspan(body), version);
  } catch (const BadResource&) {
    return Load::kUnreadable;
  }
  return Load::kOk;
}

CommandBlocks CommandResource::Build(uint32_t id, const ParamReader& params) const {
  CommandBlocks blocks;
  // When a number occurs twice, the first command wins.
  const auto command = std::find_if(commands_.begin(), commands_.end(),
                                    [id](const PrinterCommand& candidate) { return candidate.id == id; });
  if (command == commands_.end()) return blocks;
  for (const CommandGroup& group : command->groups) {
    auto block = BuildCommandGroup(group, params);
    // Empty blocks are dropped too, so a block's index need not be its group's.
    if (block && !block->empty()) blocks.push_back(std::move(*block));
  }
  return blocks;
}

std::optional<std::vector<uint8_t>> BuildCommandGroup(const CommandGroup& group, const ParamReader& params) {
  return GroupBuilder(group, params).Build();
}

}  // namespace qxhr
