// Packed tables and nozzle-mapping resources from files: any bytes give a code or a result.
#include <cstdlib>

#include "common/byte_writer.h"
#include "common/table_codec.h"

using Bytes = std::vector<uint8_t>;

// The input behind a good header, so that it is read as a stream.
static Bytes WithHeader(const Bytes& header, std::span<const uint8_t> stream) {
  return qxhr::ByteWriter().Bytes(header).U32(stream.size()).Bytes(stream).Take();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::span input(data, size);
  Bytes table, blob, again;
  qxhr::UnpackNozzleResource(input, &table);
  qxhr::LutCodec_Decode(input, &table);
  qxhr::LutCodec_Decode(WithHeader({0x7A, 0xCF, 0x86, 0x5C, 0x7D, 0x90, 0x3C, 0xBA}, input), &table);

  const Bytes packed = WithHeader({0x7A, 0xCF, 0x86, 0x5C, 0x7D, 0x90, 0x3C, 0xB9}, input);
  if (qxhr::LutCodec_Decode(packed, &table) != 0 || table.size() > 100000) return 0;
  // What unpacks can be packed again, and comes back the same.
  if (qxhr::LutCodec_EncodeBlob(table, &blob) != 0 || blob == table) return 0;
  if (qxhr::LutCodec_Decode(blob, &again) != 0 || again != table) std::abort();
  return 0;
}
