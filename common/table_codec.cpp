/*
 * Packs and unpacks colour tables and nozzle resources, which share one bit stream but differ in
 * header and error codes. Both unpackers weigh the announced size against the stream before they
 * allocate, unpack into a local buffer and hand it over only when complete, so a bad stream
 * doesn't touch the caller's vector. Containers take one more step: Rearrange sorts their node
 * data by channel before PackStream and back after UnpackStream.
 */
#include "common/table_codec.h"

#include <algorithm>
#include <new>

#include "common/byte_reader.h"
#include "common/byte_writer.h"
#include "common/packed_stream.h"

namespace qxhr {
namespace {

// The formats know no larger tables, and a 32-bit process could not even ask for one.
constexpr uint64_t kMostBytes = INT32_MAX;

// --- Colour tables

constexpr size_t kMagicSize = sizeof(kPackedTableStart) + 1;
constexpr uint8_t kPlainMark = 0xB9, kPlanarMark = 0xBA;  // the magic's last byte
// The eight magic bytes and a 32-bit stream size. The table's own size at byte 12 already counts
// as the stream's first four bytes.
constexpr size_t kHeaderSize = 12;
constexpr uint32_t kGridTag = 0x74756C63;  // "clut"

bool IsPacked(std::span<const uint8_t> blob) {
  return blob.size() >= kMagicSize &&
         std::equal(std::begin(kPackedTableStart), std::end(kPackedTableStart), blob.begin()) &&
         (blob[7] == kPlainMark || blob[7] == kPlanarMark);
}

struct NodeData {
  size_t offset, nodes, channels;
};

// The node data of a colour-table container in either of its layouts.
NodeData FindNodeData(const ByteReader& container) {
  if (container.U8(0) != 'Q' || container.U8(1) != 'X') throw BadResource("no colour-table container");
  const uint8_t format = container.U8(14), version = container.U8(15);
  uint64_t axes, data, channels;  // axes: offset of one grid size an input
  int inputs = 3;
  if ((format == ' ' || format == '2') && version >= '1' && version <= '3') {
    axes = 72;
    channels = container.U8(75);
    data = 76;
  } else if (version == '5' && container.U8(16) == '5') {
    // Looks for the grid's entry word by word. Without one, the loop ends by the reader's
    // BadResource.
    uint64_t entry = 16;
    while (container.U32(entry) != kGridTag) entry += 4;
    const uint64_t body = container.U32(entry + 4);
    inputs = container.U8(body + 4);
    if (container.U32(body) != kGridTag || inputs < 3 || inputs > 4) throw BadResource("no grid");
    axes = body + 7;
    channels = container.U8(body + 5);
    data = axes + inputs + channels;
  } else {
    throw BadResource("unknown layout");
  }
  // Each axis has as many bytes in front of the node data as it has grid points: sizes 2, 3 and 2
  // skip 7 bytes and give 12 nodes. Four one-byte sizes can't overflow the product.
  uint64_t nodes = 1;
  for (int i = 0; i < inputs; ++i) {
    data += container.U8(axes + i);
    nodes *= container.U8(axes + i);
  }
  if (channels == 0 || !container.Holds(data, nodes, channels)) throw BadResource("no node data");
  return {static_cast<size_t>(data), static_cast<size_t>(nodes), static_cast<size_t>(channels)};
}

enum class NodeOrder { kPlanar, kInterleaved };

// Turns the node data into the other order, in place; false when the bytes are no container with a grid.
bool Rearrange(std::span<uint8_t> container, NodeOrder wanted) try {
  const NodeData found = FindNodeData(ByteReader(container));
  const auto data = container.subspan(found.offset, found.nodes * found.channels);
  const std::vector<uint8_t> old(data.begin(), data.end());
  for (size_t node = 0; node < found.nodes; ++node) {
    for (size_t channel = 0; channel < found.channels; ++channel) {
      // With 12 nodes and 2 channels, channel 1 of node 5 is byte 11 interleaved and byte 17
      // planar.
      const size_t interleaved = node * found.channels + channel, planar = channel * found.nodes + node;
      if (wanted == NodeOrder::kPlanar) {
        data[planar] = old[interleaved];
      } else {
        data[interleaved] = old[planar];
      }
    }
  }
  return true;
} catch (const BadResource&) {
  return false;
}

}  // namespace

int32_t LutCodec_Decode(std::span<const uint8_t> blob, std::vector<uint8_t>* table) {
  if (!IsPacked(blob)) {
    table->assign(blob.begin(), blob.end());
    return 0;
  }
  const ByteReader reader(blob);
  if (!reader.Holds(0, 16)) return kLutBadBlob;
  const uint32_t stream_size = reader.U32(8), size = reader.U32(12);
  // Less than 4 would wrap the subtraction below.
  if (stream_size < 4 || !reader.Holds(kHeaderSize, stream_size)) return kLutBadBlob;
  const auto stream = blob.subspan(kHeaderSize + 4, stream_size - 4);
  if (size == 0 || !IsPlausible(size, stream.size())) return kLutBadBlob;
  // Summed in 64 bits, so a size near 2^32 can't wrap to a small number. LutCodec_EncodeBlob never
  // writes such a pair, as it keeps only streams shorter than the table.
  if (stream_size == uint64_t{size} + kHeaderSize) return kLutBadBlob;  // no reader of the format takes these
  // Leaves this function as an exception: LutCodec_DecodeBlob turns it into kLutErrorMemory, a
  // direct caller must catch it.
  if (size > kMostBytes) throw std::bad_alloc();
  std::vector<uint8_t> unpacked(size);
  if (UnpackStream(stream, unpacked) != StreamEnd::kComplete) return kLutBadBlob;
  if (blob[7] == kPlanarMark && !Rearrange(unpacked, NodeOrder::kInterleaved)) return kLutBadContainer;
  *table = std::move(unpacked);
  return 0;
}

// Both codes of LutCodec_Decode become kLutErrorData here. The table is cleared first, so it is
// empty after an error, and `blob` must not be a view of it.
int32_t LutCodec_DecodeBlob(std::span<const uint8_t> blob, std::vector<uint8_t>* table) try {
  table->clear();
  if (blob.empty()) return kLutErrorEmpty;
  return LutCodec_Decode(blob, table) == 0 ? 0 : kLutErrorData;
} catch (const std::bad_alloc&) {
  return kLutErrorMemory;
}

int32_t LutCodec_EncodeBlob(std::span<const uint8_t> table, std::vector<uint8_t>* blob) try {
  blob->clear();
  if (table.size() <= kMagicSize) return kLutErrorEmpty;
  std::vector<uint8_t> result(table.begin(), table.end());
  if (!IsPacked(table)) {
    const bool container = table[0] == 'Q' && table[1] == 'X';
    if (container && !Rearrange(result, NodeOrder::kPlanar)) return kLutErrorData;
    std::vector<uint8_t> stream = ByteWriter().U32(table.size()).Take();
    PackStream(result, &stream);
    if (stream.size() < table.size()) {
      ByteWriter packed;
      packed.Bytes(kPackedTableStart).U8(container ? kPlanarMark : kPlainMark);
      result = packed.U32(stream.size()).Bytes(stream).Take();
    } else {
      // Back to the caller's bytes: `result` may be planar by now, and without a magic nothing
      // tells a reader to undo that.
      result.assign(table.begin(), table.end());
    }
  }
  *blob = std::move(result);
  return 0;
} catch (const std::bad_alloc&) {
  return kLutErrorMemory;
}

// --- Nozzle-mapping resources

namespace {

constexpr size_t kNozzleHeader = 9;
constexpr size_t kPackedFlag = 4;
constexpr uint8_t kMarker[3] = {0xAB, 0xB0, 0xA0};  // the first unpacked bytes
// For example, 0x00012345 is stored as 01 45 00 23.
constexpr int kSizeShifts[4] = {16, 0, 24, 8};      // of bytes 5 to 8

uint32_t PayloadSize(std::span<const uint8_t> packed) {
  uint32_t size = 0;
  for (int i = 0; i < 4; ++i) size |= uint32_t{packed[5 + i]} << kSizeShifts[i];
  return size;
}

}  // namespace

// Goes by the header alone, so it can report a size that UnpackNozzleResource then refuses.
int32_t UnpackedNozzleSize(std::span<const uint8_t> packed, uint64_t* size) {
  if (packed.size() <= kNozzleHeader) return kNozzleTooShort;
  if (packed[kPackedFlag] != 1) return kNozzlePlain;
  *size = uint64_t{PayloadSize(packed)} + kNozzleHeader;
  return 0;
}

int32_t UnpackNozzleResource(std::span<const uint8_t> packed, std::vector<uint8_t>* resource) try {
  if (packed.size() <= kNozzleHeader) return kNozzleTooShort;
  const uint32_t size = PayloadSize(packed);
  const auto stream = packed.subspan(kNozzleHeader);
  // At least 3 bytes keep the marker check inside the payload, and the upper limit leaves room for
  // the header. This comes before the flag, so a plain resource may get kNozzleBadSize instead of
  // kNozzleNotPacked.
  if (size < sizeof(kMarker) || size > kMostBytes - kNozzleHeader || !IsPlausible(size, stream.size()))
    return kNozzleBadSize;
  if (packed[kPackedFlag] != 1) return kNozzleNotPacked;

  std::vector<uint8_t> unpacked(kNozzleHeader + size);
  std::copy_n(packed.begin(), kNozzleHeader, unpacked.begin());
  unpacked[kPackedFlag] = 0;
  const auto payload = std::span(unpacked).subspan(kNozzleHeader);
  switch (UnpackStream(stream, payload)) {
    case StreamEnd::kEndSymbol:
      return kNozzleEndSymbol;
    case StreamEnd::kTooShort:
      return kNozzleWrongLength;
    case StreamEnd::kComplete:
      break;
  }
  if (!std::equal(std::begin(kMarker), std::end(kMarker), payload.begin())) return kNozzleNoMarker;
  *resource = std::move(unpacked);
  return 0;
} catch (const std::bad_alloc&) {
  return kNozzleNoMemory;
}

// The marker isn't checked here: a payload without it packs, but UnpackNozzleResource refuses the
// result with kNozzleNoMarker. What bytes 5 to 8 of the resource held is lost to the payload size.
std::vector<uint8_t> PackNozzleResource(std::span<const uint8_t> resource) {
  if (resource.size() < kNozzleHeader + sizeof(kMarker)) throw BadResource();
  std::vector<uint8_t> packed(resource.begin(), resource.begin() + kNozzleHeader);
  const auto payload = resource.subspan(kNozzleHeader);
  packed[kPackedFlag] = 1;
  for (int i = 0; i < 4; ++i) packed[5 + i] = static_cast<uint8_t>(payload.size() >> kSizeShifts[i]);
  PackStream(payload, &packed);
  return packed;
}

}  // namespace qxhr
