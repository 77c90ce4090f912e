// Any bytes as a container and as a print-mode file; then a good file, damaged as the bytes say.
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "tests/support/read_everything.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  qxhr::ReadEverything({data, data + size});

  struct {
    uint16_t offset;
    uint8_t bytes[4];
  } damage;
  std::vector<uint8_t> image = qxhr::OneOfEverything();
  for (; size >= sizeof(damage); data += sizeof(damage), size -= sizeof(damage)) {
    std::memcpy(&damage, data, sizeof(damage));
    std::memcpy(&image[damage.offset % (image.size() - 4)], damage.bytes, sizeof(damage.bytes));
  }
  qxhr::ReadEverything(image);
  return 0;
}
