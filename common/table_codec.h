// The system's own compression of colour tables and nozzle-mapping resources: one bit stream behind two
// headers. Packed data comes from files: whatever it holds, unpacking ends with the bytes or a code, and
// takes no memory that the packed size does not justify.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace qxhr {

// --- Colour tables ---
// A table is plain, or packed behind one of two magics; the second one marks a colour-table container whose
// node data was sorted by output channel before packing.

// What both magics begin with; an eighth byte tells them apart.
constexpr uint8_t kPackedTableStart[] = {0x7A, 0xCF, 0x86, 0x5C, 0x7D, 0x90, 0x3C};

constexpr int32_t kLutBadBlob = -200;
constexpr int32_t kLutBadContainer = -300;

// The plain table: a copy of `blob` when it is not packed. 0, or one of the codes above.
int32_t LutCodec_Decode(std::span<const uint8_t> blob, std::vector<uint8_t>* table);

// Codes of the table library for the two whole operations.
constexpr int32_t kLutErrorMemory = 0x10001;
constexpr int32_t kLutErrorEmpty = 0x20000;  // nothing to unpack, or 8 bytes or less to pack
constexpr int32_t kLutErrorData = 0x80003;

int32_t LutCodec_DecodeBlob(std::span<const uint8_t> blob, std::vector<uint8_t>* table);
// Packs a table; one that packing does not shorten, or that is packed already, is stored as it is.
int32_t LutCodec_EncodeBlob(std::span<const uint8_t> table, std::vector<uint8_t>* blob);

// --- Nozzle-mapping resources ---
// A 9-byte header, whose byte 4 is 1 when the rest is packed. The codes are the nozzle-mapping engine's.

constexpr int32_t kNozzleNoMemory = 80301;
constexpr int32_t kNozzleBadSize = 80603;
constexpr int32_t kNozzleNotPacked = 80605;
constexpr int32_t kNozzleWrongLength = 80606;  // the stream ends early
constexpr int32_t kNozzleNoMarker = 80607;
constexpr int32_t kNozzlePlain = 80653;
constexpr int32_t kNozzleEndSymbol = 80802;
constexpr int32_t kNozzleTooShort = 80805;

// The unpacked resource with its header, byte 4 cleared.
int32_t UnpackNozzleResource(std::span<const uint8_t> packed, std::vector<uint8_t>* resource);
// Size of that result, read from the header alone. kNozzlePlain for a resource that needs no unpacking.
int32_t UnpackedNozzleSize(std::span<const uint8_t> packed, uint64_t* size);
// The counterpart, for whoever writes such resources.
std::vector<uint8_t> PackNozzleResource(std::span<const uint8_t> resource);

}  // namespace qxhr
