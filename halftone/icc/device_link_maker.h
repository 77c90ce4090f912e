// Writes ICC profiles: device links of one table for whoever calibrates colour tables, and any tags for
// tests.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <utility>
#include <vector>

#include "halftone/icc/tags.h"

namespace qxhr::icc {

// Collects bytes with the high one first. The writing calls return the object itself, so fields
// can be chained in the order in which they stand in the profile.
class BigEndianBytes {
 public:
  BigEndianBytes& Text(const char (&four)[5]) { return U32(Signature(four)); }
  // Keeps the low 8 bits, so U16 and U32 can pass on shifted values without masking them.
  BigEndianBytes& U8(uint32_t value) { return bytes_.push_back(static_cast<uint8_t>(value)), *this; }
  BigEndianBytes& U16(uint32_t value) { return U8(value >> 8).U8(value); }
  BigEndianBytes& U32(uint32_t value) { return U16(value >> 16).U16(value); }
  // Signed, with 16 bits after the point: 1 becomes 0x10000. Going through int32_t gives negative
  // values their two's complement.
  BigEndianBytes& Fixed(double value) {
    return U32(static_cast<uint32_t>(static_cast<int32_t>(value * 65536)));
  }
  // Takes the size to reach, not a number of bytes to add, and pads with zeros. A size below the
  // present one would cut bytes off.
  BigEndianBytes& Fill(size_t size) { return bytes_.resize(size), *this; }
  BigEndianBytes& Append(const std::vector<uint8_t>& more) {
    return bytes_.insert(bytes_.end(), more.begin(), more.end()), *this;
  }
  size_t size() const { return bytes_.size(); }
  operator std::vector<uint8_t>() const { return bytes_; }

 private:
  std::vector<uint8_t> bytes_;
};

struct ProfileContent {
  char device_class[5] = "link", data_space[5] = "RGB ", pcs[5] = "RGB ";
  uint8_t version = 2;
  std::vector<std::pair<uint32_t, std::vector<uint8_t>>> tags;  // signature and bytes
};

inline std::vector<uint8_t> MakeProfile(const ProfileContent& content) {
  constexpr size_t kHeader = 128;
  // Header, count of tags and 12 bytes for each tag: with one tag the data begins at 128 + 4 + 12
  // = 144.
  size_t offset = kHeader + 4 + 12 * content.tags.size(), size = offset;
  for (const auto& [signature, bytes] : content.tags) size += (bytes.size() + 3) / 4 * 4;

  BigEndianBytes out;
  out.U32(size).U32(0).U8(content.version).U8(0x10).U16(0);
  out.Text(content.device_class).Text(content.data_space).Text(content.pcs);
  out.Fill(36).Text("acsp").Fill(68).U32(0xF6D6).U32(0x10000).U32(0xD32D);  // D50
  out.Fill(kHeader).U32(content.tags.size());
  for (const auto& [signature, bytes] : content.tags) {
    // The entry holds the true length, while the next offset also skips the padding: 5 bytes take
    // up 8.
    out.U32(signature).U32(offset).U32(bytes.size());
    offset += (bytes.size() + 3) / 4 * 4;
  }
  // Append runs before the argument of Fill is worked out, so out.size() already counts this tag.
  // The tags must follow in the order of the directory, since its offsets rest on it.
  for (const auto& [signature, bytes] : content.tags) out.Append(bytes).Fill((out.size() + 3) / 4 * 4);
  return out;
}

// A device link whose table is a function at evenly spaced nodes; values have 16 bits.
struct DeviceLink {
  using Colour = std::array<uint16_t, 4>;

  char from[5] = "RGB ", to[5] = "RGB ";
  // Colour has room for 4 inputs and 4 outputs. The grid needs at least 2 nodes, because their
  // spacing divides by grid - 1.
  int inputs = 3, outputs = 3, grid = 2;
  std::function<Colour(Colour)> node = [](Colour colour) { return colour; };
  std::vector<uint16_t> input_curve = {0, 65535};  // of every channel
};

inline std::vector<uint8_t> MakeDeviceLink(const DeviceLink& link) {
  BigEndianBytes lut;
  lut.Text("mft2").U32(0).U8(link.inputs).U8(link.outputs).U8(link.grid).U8(0);
  // Entries 0, 4 and 8 are 1, which makes the matrix the identity.
  for (int i = 0; i < 9; ++i) lut.Fixed(i % 4 == 0);
  lut.U16(link.input_curve.size()).U16(2);
  for (int channel = 0; channel < link.inputs; ++channel) {
    for (uint16_t entry : link.input_curve) lut.U16(entry);
  }
  DeviceLink::Colour index{};  // the last input varies fastest
  // Counts index up like an odometer: a digit that reaches grid returns to 0 and carries to the
  // left. When the first one carries too, channel is -1 and the loop ends. Two inputs on a grid of
  // 2 give 00, 01, 10, 11.
  for (int channel = 0; channel >= 0;) {
    DeviceLink::Colour colour{};
    for (int i = 0; i < link.inputs; ++i)
      colour[i] = static_cast<uint16_t>(65535 * index[i] / (link.grid - 1));
    const DeviceLink::Colour result = link.node(colour);
    for (int i = 0; i < link.outputs; ++i) lut.U16(result[i]);
    for (channel = link.inputs - 1; channel >= 0 && ++index[channel] == link.grid; --channel)
      index[channel] = 0;
  }
  // Two entries make a straight output curve, which leaves the values of the nodes as they are.
  for (int channel = 0; channel < link.outputs; ++channel) lut.U16(0).U16(65535);

  ProfileContent content{.tags = {{Signature("A2B0"), lut}}};
  std::copy_n(link.from, 5, content.data_space);
  std::copy_n(link.to, 5, content.pcs);
  return MakeProfile(content);
}

}  // namespace qxhr::icc
