// The printer's own commands, from the file that the settings name. For each event of a job the outputs send
// a command by its number; the resource builds its bytes from literals and from parameters as they are then.
// core/output/command_resource_maker.h writes such files.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "common/param_reader.h"
#include "common/result.h"

namespace qxhr {

// When a command is sent.
enum CommandId : uint32_t {
  kCommandOpen = 0,
  kCommandBeginPrint = 1,  // contract, though no page sends it
  kCommandStartJob = 2,
  kCommandFirstPage = 3,
  kCommandStartPage = 4,
  kCommandEarlyEnd = 6,
  kCommandEndPage = 7,
  kCommandEjectPage = 8,
  kCommandEndJob = 9,
  kCommandClose = 10,
  kCommandStartRepeat = 11,
  kCommandRepeat = 12,
  kCommandEndRepeat = 13,
  kCommandFirstLayer = 14
};

// How a value is written. Of two codes for one width both mean the same.
enum CommandFormat : uint32_t {
  kFormatInt8 = 0,
  kFormatInt16 = 2,
  kFormatInt32 = 4,
  kFormatBytes = 6,  // of a parameter, as it is stored; a text without its NUL
  kFormatInt64 = 7,
  kFormatDouble = 9
};

struct CommandItem {
  enum Kind : uint32_t { kLiteral = 0, kParameter = 1, kComputed = 2, kRepeated = 3 };
  enum Computation : uint32_t { kLength = 0, kByteSum = 1 };

  uint32_t kind = kLiteral;
  uint32_t format = kFormatInt8;
  uint32_t optional = 0;  // 1: the group is sent without this item when it is empty
  bool big_endian = false;

  std::vector<uint8_t> bytes;  // literal and repeated
  uint32_t repeat = 1;

  uint32_t parameter = 0;
  uint32_t fixed_length = 0;  // 0: as long as the value is
  uint8_t pad = 0;            // 1: shorter values are filled up to fixed_length
  uint8_t pad_byte = 0;

  uint32_t computation = kLength;  // over the items first to last of the group, without this one
  uint32_t first = 0;
  uint32_t last = 0;
};

using CommandGroup = std::vector<CommandItem>;  // sent as one block

struct PrinterCommand {
  uint32_t id = 0;
  std::vector<CommandGroup> groups;
};

using CommandBlocks = std::vector<std::vector<uint8_t>>;

class CommandResource {
 public:
  enum class Load { kOk, kUnreadable, kWrongFile };

  Load LoadFile(const std::string& path);

  // A block for each group of the command; those that cannot be built are left out, an unknown command has
  // none. Whoever sends them has them all first: half a command is worse than none.
  CommandBlocks Build(uint32_t id, const ParamReader& params) const;

 private:
  std::vector<PrinterCommand> commands_;
};

// The bytes of one group; nothing when an item has no value, or for more than 128 MB.
std::optional<std::vector<uint8_t>> BuildCommandGroup(const CommandGroup& group, const ParamReader& params);

// Throws BadResource when the bytes end early or hold something unknown.
std::vector<PrinterCommand> ReadCommands(std::span<const uint8_t> bytes, int version);

}  // namespace qxhr
