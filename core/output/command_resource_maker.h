// Writes printer-command resources, for the sample printer and for tests:
//   WriteCommandResource({{kCommandStartJob, {{command::Literal("\x1b@"), command::Parameter(...)}}}})
// Not part of the core.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "common/byte_writer.h"
#include "core/output/command_resource.h"

namespace qxhr {
namespace command {

inline CommandItem Literal(std::string_view text) {
  CommandItem item;
  item.bytes.assign(text.begin(), text.end());
  return item;
}

inline CommandItem Repeated(std::string_view text, uint32_t times) {
  CommandItem item = Literal(text);
  item.kind = CommandItem::kRepeated;
  item.repeat = times;
  return item;
}

inline CommandItem Parameter(uint32_t id, uint32_t format, bool big_endian = false) {
  CommandItem item;
  item.kind = CommandItem::kParameter;
  item.parameter = id;
  item.format = format;
  item.big_endian = big_endian;
  return item;
}

// Exactly `length` bytes of a text or byte parameter, filled up with `pad_byte`.
inline CommandItem Padded(uint32_t id, uint32_t length, uint8_t pad_byte) {
  CommandItem item = Parameter(id, kFormatBytes);
  item.fixed_length = length;
  item.pad = 1;
  item.pad_byte = pad_byte;
  return item;
}

// Length or byte sum of the group's items `first` to `last`.
inline CommandItem Computed(uint32_t computation, uint32_t format, uint32_t first, uint32_t last,
                            bool big_endian = false) {
  CommandItem item;
  item.kind = CommandItem::kComputed;
  item.computation = computation;
  item.format = format;
  item.first = first;
  item.last = last;
  item.big_endian = big_endian;
  return item;
}

inline CommandItem Optional(CommandItem item) {
  item.optional = 1;
  return item;
}

}  // namespace command

// Version 100 has no optional items, only version 110 has a byte order.
inline std::vector<uint8_t> WriteCommandResource(const std::vector<PrinterCommand>& commands,
                                                 int version = 110) {
  ByteWriter out;
  const auto u32 = [&out](size_t value) { out.U32(static_cast<int64_t>(value)); };

  out.Text("COMRES_").Text(std::to_string(version));
  u32(commands.size());
  for (const PrinterCommand& command : commands) {
    u32(command.id);
    u32(command.groups.size());
    for (const CommandGroup& group : command.groups) {
      u32(group.size());
      for (const CommandItem& item : group) {
        u32(item.kind);
        u32(item.format);
        if (version >= 101) u32(item.optional);
        if (version >= 110) u32(item.big_endian ? 2 : 0);
        if (item.kind == CommandItem::kParameter) {
          u32(item.parameter);
          u32(item.fixed_length);
          out.U8(item.pad).U8(item.pad_byte);
        } else if (item.kind == CommandItem::kComputed) {
          u32(item.computation);
          u32(item.first);
          u32(item.last);
        } else {
          u32(item.bytes.size());
          if (item.kind == CommandItem::kRepeated) u32(item.repeat);
          out.Bytes(item.bytes);
        }
      }
    }
  }
  return out.Take();
}

}  // namespace qxhr
