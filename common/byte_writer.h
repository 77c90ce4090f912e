// Numbers as bytes, for whoever writes a file format or a block for a printer: the counterpart of ByteReader.
// What is too large for its field loses its upper bytes.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

namespace qxhr {

// Fills `field` with as many bytes of the number as it has.
inline void PutNumber(std::span<uint8_t> field, int64_t value, std::endian order = std::endian::little) {
  for (size_t i = 0; i < field.size(); ++i, value >>= 8)
    field[order == std::endian::little ? i : field.size() - 1 - i] = static_cast<uint8_t>(value);
}

// Grows by what is written: ByteWriter().U32(length).Bytes(body).Take()
class ByteWriter {
 public:
  explicit ByteWriter(std::endian order = std::endian::little) : order_(order) {}

  size_t size() const { return bytes_.size(); }
  void Reserve(size_t size) { bytes_.reserve(size); }

  ByteWriter& Number(int64_t value, size_t size) {
    Zeros(size);
    return Replace(bytes_.size() - size, value, size);
  }
  ByteWriter& U8(int64_t value) { return Number(value, 1); }
  ByteWriter& U16(int64_t value) { return Number(value, 2); }
  ByteWriter& U32(int64_t value) { return Number(value, 4); }
  ByteWriter& Bytes(std::span<const uint8_t> bytes) {
    bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
    return *this;
  }
  ByteWriter& Text(std::string_view text) {
    bytes_.insert(bytes_.end(), text.begin(), text.end());
    return *this;
  }
  ByteWriter& Zeros(size_t count) {
    bytes_.resize(bytes_.size() + count);
    return *this;
  }
  // Where a length or a checksum is known later than its place.
  ByteWriter& Replace(size_t at, int64_t value, size_t size) {
    PutNumber(std::span(bytes_).subspan(at, size), value, order_);
    return *this;
  }

  std::span<const uint8_t> bytes() const { return bytes_; }
  std::vector<uint8_t> Take() { return std::move(bytes_); }

 private:
  std::vector<uint8_t> bytes_;
  std::endian order_;
};

}  // namespace qxhr
