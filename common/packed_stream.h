// The bit stream inside packed colour tables and nozzle-mapping resources (common/table_codec.h has their
// headers): literals and matches over a 16 KB window, written with a code that both sides rebuild from the
// symbols they have seen. Every rule of the rebuild is part of the format.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace qxhr {

enum class StreamEnd { kComplete, kTooShort, kEndSymbol };

// Fills `output`, or tells why it could not.
StreamEnd UnpackStream(std::span<const uint8_t> stream, std::span<uint8_t> output);

// False when no stream of `packed` bytes can give that many: one bit copies 257 bytes at most.
constexpr bool IsPlausible(uint64_t unpacked, uint64_t packed) { return unpacked <= packed * 8 * 257; }

// Appends the stream of `input`; the same input gives the same bytes everywhere.
void PackStream(std::span<const uint8_t> input, std::vector<uint8_t>* stream);

}  // namespace qxhr
