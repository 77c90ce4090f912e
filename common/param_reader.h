// Typed reads of the core's parameters through the get-value callback, for the modules and the core's output.
// Values are read by the type and element size that the callback reports, never cast blindly.
#pragma once

#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "qxhr/params.h"

namespace qxhr {

// A conversion's own values reach the modules in one form, whatever type the print-mode file gives the
// parameter: as int32 each, but these blocks and paths as bytes, which `num` counts.
constexpr bool IsBlockParam(int32_t public_id) {
  return public_id == 613 || (public_id >= 615 && public_id <= 617);
}

class ParamReader {
 public:
  ParamReader() = default;
  ParamReader(void* context, ParamGetValueFunc get) : context_(context), get_(get) {}

  // The stored elements as they are; empty when absent. Valid until the parameter is written.
  struct Raw {
    const uint8_t* data = nullptr;
    int32_t count = 0;
    int32_t element_size = 0;
    int32_t type = 0;
    size_t bytes() const { return static_cast<size_t>(count) * static_cast<size_t>(element_size); }
  };
  Raw Get(int32_t id) const {
    Raw raw;
    void* value = nullptr;
    if (get_) raw.count = get_(context_, id, &value, &raw.element_size, &raw.type);
    raw.data = static_cast<const uint8_t*>(value);
    if (!raw.data || raw.count <= 0 || raw.element_size <= 0) return {};
    return raw;
  }

  // Element `index` as a number; nothing when it is absent or the parameter is a text.
  static std::optional<int64_t> Number(const Raw& raw, int32_t index = 0) {
    if (index < 0 || index >= raw.count) return std::nullopt;
    switch (raw.type) {
      case kParamSint32:
      case kParamSint32Array:
        return At<int32_t>(raw, index);
      case kParamBool:
        return At<uint8_t>(raw, index);
      case kParamSint16:
      case kParamSint16Array:
        return At<int16_t>(raw, index);
      case kParamSint64:
      case kParamSint64Array:
        return At<int64_t>(raw, index);
      case kParamUint08Array:
        return At<uint8_t>(raw, index);
      case kParamDouble:
      case kParamDoubleArray: {
        const double value = At<double>(raw, index);
        if (!(value > -9.2e18 && value < 9.2e18)) return std::nullopt;
        return static_cast<int64_t>(value);
      }
      default:
        return std::nullopt;
    }
  }

  std::optional<int32_t> Int(int32_t id) const {
    const auto value = Number(Get(id));
    return value ? std::optional<int32_t>(static_cast<int32_t>(*value)) : std::nullopt;
  }
  int32_t IntOr(int32_t id, int32_t otherwise) const { return Int(id).value_or(otherwise); }

  std::vector<int32_t> Ints(int32_t id) const {
    const Raw raw = Get(id);
    std::vector<int32_t> values;
    for (int32_t i = 0; i < raw.count; ++i)
      if (const auto value = Number(raw, i)) values.push_back(static_cast<int32_t>(*value));
    return values;
  }

  // A text or byte parameter up to its first NUL; empty when absent.
  std::string Text(int32_t id) const {
    const Raw raw = Get(id);
    if (raw.type != kParamString && raw.type != kParamUint08Array) return {};
    const char* text = reinterpret_cast<const char*>(raw.data);
    return std::string(text, strnlen(text, raw.bytes()));
  }

  std::span<const uint8_t> Bytes(int32_t id) const {
    const Raw raw = Get(id);
    return {raw.data, raw.bytes()};
  }

 private:
  template <class T>
  static T At(const Raw& raw, int32_t index) {
    T value;
    std::memcpy(&value, raw.data + static_cast<size_t>(index) * sizeof(T), sizeof(T));
    return value;
  }

  void* context_ = nullptr;
  ParamGetValueFunc get_ = nullptr;
};

}  // namespace qxhr
