// Bytes from outside: typed values at an offset, in either byte order, or BadResource. Every loader of files
// and byte blocks reads through it. It borrows the bytes; whoever loaded them keeps them alive.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <utility>

namespace qxhr {

// Bytes end before the value that is asked for, or contradict themselves.
class BadResource : public std::runtime_error {
 public:
  explicit BadResource(const std::string& text = "resource ends early") : std::runtime_error(text) {}
};

template <class T>
T FromOrder(T value, std::endian order) {
  if (order == std::endian::native) return value;
  auto bytes = std::bit_cast<std::array<uint8_t, sizeof(T)>>(value);
  for (size_t i = 0; i < sizeof(T) / 2; ++i) std::swap(bytes[i], bytes[sizeof(T) - 1 - i]);
  return std::bit_cast<T>(bytes);
}

class ByteReader {
 public:
  ByteReader() = default;
  explicit ByteReader(std::span<const uint8_t> bytes, std::endian order = std::endian::little)
      : bytes_(bytes), order_(order) {}

  size_t size() const { return bytes_.size(); }
  std::endian order() const { return order_; }

  // True when `count` records of `size` bytes lie inside the bytes from `offset` on; never overflows.
  bool Holds(uint64_t offset, uint64_t count, uint64_t size = 1) const {
    return offset <= bytes_.size() && (size == 0 || count <= (bytes_.size() - offset) / size);
  }

  std::span<const uint8_t> Bytes(uint64_t offset, uint64_t length) const {
    if (!Holds(offset, length)) throw BadResource();
    return bytes_.subspan(static_cast<size_t>(offset), static_cast<size_t>(length));
  }
  ByteReader Slice(uint64_t offset, uint64_t length) const {
    return ByteReader(Bytes(offset, length), order_);
  }
  ByteReader From(uint64_t offset) const {
    if (offset > bytes_.size()) throw BadResource();
    return Slice(offset, bytes_.size() - offset);
  }

  template <class T>
  T Get(uint64_t offset) const {
    static_assert(std::is_arithmetic_v<T>);
    T value;
    std::memcpy(&value, Bytes(offset, sizeof(T)).data(), sizeof(T));
    return FromOrder(value, order_);
  }
  uint8_t U8(uint64_t offset) const { return Get<uint8_t>(offset); }
  uint16_t U16(uint64_t offset) const { return Get<uint16_t>(offset); }
  uint32_t U32(uint64_t offset) const { return Get<uint32_t>(offset); }
  int16_t I16(uint64_t offset) const { return Get<int16_t>(offset); }
  int32_t I32(uint64_t offset) const { return Get<int32_t>(offset); }

  // Text of at most `length` bytes, up to its first NUL.
  std::string Text(uint64_t offset, uint64_t length) const {
    const auto bytes = Bytes(offset, length);
    const char* text = reinterpret_cast<const char*>(bytes.data());
    return std::string(text, strnlen(text, bytes.size()));
  }

  // `count` records of `size` bytes: for (ByteReader entry : r.Records(16, count, 6)) ...
  class RecordRange {
   public:
    class Iterator {
     public:
      Iterator(const RecordRange* range, size_t at) : range_(range), at_(at) {}
      ByteReader operator*() const {
        return ByteReader(range_->all_.subspan(at_ * range_->size_, range_->size_), range_->order_);
      }
      Iterator& operator++() { return ++at_, *this; }
      bool operator!=(const Iterator& other) const { return at_ != other.at_; }

     private:
      const RecordRange* range_;
      size_t at_;
    };
    RecordRange(std::span<const uint8_t> all, std::endian order, size_t size)
        : all_(all), order_(order), size_(size) {}
    Iterator begin() const { return {this, 0}; }
    Iterator end() const { return {this, all_.size() / size_}; }

   private:
    std::span<const uint8_t> all_;
    std::endian order_;
    size_t size_;
  };
  RecordRange Records(uint64_t offset, uint64_t count, uint64_t size) const {
    if (size == 0 || !Holds(offset, count, size)) throw BadResource();
    return {Bytes(offset, count * size), order_, static_cast<size_t>(size)};
  }

 private:
  std::span<const uint8_t> bytes_;
  std::endian order_ = std::endian::little;
};

}  // namespace qxhr
