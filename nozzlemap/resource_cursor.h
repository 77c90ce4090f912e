// A nozzle-mapping resource item as numbers one after another. Its format version says how many bytes each of
// them has; what they mean is resource.cpp's business.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "common/byte_reader.h"
#include "nozzlemap/engine.h"

namespace qxhr {

class NmCursor {
 public:
  NmCursor(std::span<const uint8_t> item, uint64_t at)
      : bytes_(item), major_(bytes_.I16(0)), minor_(bytes_.I16(2)), at_(at) {}

  bool From(int minor) const { return major_ >= 2 || (major_ == 1 && minor_ >= minor); }
  uint64_t at() const { return at_; }
  void MoveTo(uint64_t at) { at_ = at; }
  void Skip(uint64_t bytes) { Raw(bytes); }

  template <class T>
  T Take() {
    const T value = bytes_.Get<T>(at_);
    at_ += sizeof(T);
    return value;
  }
  // Narrow before version 1.`since`, Wide from then on.
  template <class Narrow, class Wide>
  int64_t Number(int since) {
    return From(since) ? int64_t(Take<Wide>()) : int64_t(Take<Narrow>());
  }
  int Count() {
    const int count = Take<int16_t>();
    if (count < 0) throw BadResource("negative count");
    return count;
  }
  template <class T>
  int Positive() {
    const int value = Take<T>();
    if (value < 1) throw BadResource("a number that must not be 0");
    return value;
  }
  std::span<const uint8_t> Raw(uint64_t length) {
    const auto bytes = bytes_.Bytes(at_, length);
    at_ += length;
    return bytes;
  }
  std::vector<uint8_t> Bytes(uint64_t count) {
    const auto bytes = Raw(count);
    return {bytes.begin(), bytes.end()};
  }
  template <class T, class Value = int>
  std::vector<Value> List(uint64_t count) {
    if (!bytes_.Holds(at_, count, sizeof(T))) throw BadResource();
    std::vector<Value> values(count);
    for (Value& value : values) value = Value(Take<T>());
    return values;
  }
  // Numbers in as many bytes as the largest of them needs.
  std::vector<int32_t> Packed(int count) {
    if (!From(9)) return List<int16_t, int32_t>(count);
    if (count == 0) return {};
    const int width = Take<uint8_t>();
    NmCheck(width >= 1 && width <= 4, 20808);
    if (!bytes_.Holds(at_, count, width)) throw BadResource();
    std::vector<int32_t> values(count);
    for (int32_t& value : values) {
      uint32_t bits = 0;
      for (int i = 0; i < width; ++i) bits |= uint32_t{Take<uint8_t>()} << (8 * i);
      value = int32_t(bits << (32 - 8 * width)) >> (32 - 8 * width);
    }
    return values;
  }

 private:
  ByteReader bytes_;
  int major_, minor_;
  uint64_t at_;
};

}  // namespace qxhr
