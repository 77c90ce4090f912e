// Damaged printer-command resources: read as every version, then every group built with no parameter set.
#include <cstddef>
#include <cstdint>

#include "common/byte_reader.h"
#include "core/output/command_resource.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  for (const int version : {100, 101, 110}) {
    try {
      for (const qxhr::PrinterCommand& command : qxhr::ReadCommands({data, size}, version))
        for (const qxhr::CommandGroup& group : command.groups) qxhr::BuildCommandGroup(group, {});
    } catch (const qxhr::BadResource&) {
    }
  }
  return 0;
}
