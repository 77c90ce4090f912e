#include "core/params/param_table.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <type_traits>

#include "common/file_io.h"
#include "common/guard.h"
#include "common/trace_text.h"

namespace qxhr {
namespace {

constexpr ParamTypeInfo kTypes[] = {
    {kParamSint32, "[SINT32  ] ", 4, 4, false, true},
    {kParamBool, "[BOOL    ] ", 4, 1, false, false},
    {kParamSint16, "[SINT16  ] ", 2, 2, false, true},
    {kParamSint64, "[SINT64  ] ", 8, 8, false, true},
    {kParamDouble, "[DOUBLE  ] ", 8, 8, false, true},
    {kParamSint32Array, "[SINT32* ] ", 4, 4, true, true},
    {kParamUint08Array, "[UINT08* ] ", 1, 1, true, false},
    {kParamString, "[STR*    ] ", 1, 1, true, false},
    {kParamSint16Array, "[SINT16* ] ", 2, 2, true, true},
    {kParamSint64Array, "[SINT64* ] ", 8, 8, true, true},
    {kParamDoubleArray, "[DOUBLE* ] ", 8, 8, true, true},
};

constexpr int32_t kEntries[10] = {0, 61, 21, 102, 79, 42, 135, 25, 11, 61};  // by page

// The facts about the type of an entry, which GetItem may not have found.
Result FindType(const ParamEntry* entry, const ParamTypeInfo*& type) {
  type = entry ? FindParamType(entry->type) : nullptr;
  if (!entry) return QXHR_ERR_PARAM_OUTRANGE;
  return type ? 0 : QXHR_ERR_INTERNAL;
}

bool IsReadable(const ParamEntry* entry, bool is_public) {
  return entry && (!is_public || entry->access == 0 || entry->access == 1);
}

// Calls work(T{}) with the element type of a parameter type.
template <class Work>
auto WithElement(int32_t type, Work&& work) {
  switch (type) {
    case kParamSint16:
    case kParamSint16Array:
      return work(int16_t{});
    case kParamSint64:
    case kParamSint64Array:
      return work(int64_t{});
    case kParamDouble:
    case kParamDoubleArray:
      return work(double{});
    case kParamUint08Array:
      return work(uint8_t{});
    case kParamString:
      return work(static_cast<signed char>(0));  // characters are checked as signed bytes
    default:
      return work(int32_t{});
  }
}

template <class T>
T ElementAt(const void* values, int32_t index) {
  T value;
  std::memcpy(&value, static_cast<const uint8_t*>(values) + static_cast<size_t>(index) * sizeof(T),
              sizeof(T));
  return value;
}

size_t ByteSize(const ParamTypeInfo& type, int32_t count) {
  const uint64_t bytes = static_cast<uint64_t>(count) * static_cast<uint64_t>(type.element_size);
  if (bytes > std::numeric_limits<size_t>::max() / 2) throw std::bad_alloc();
  return static_cast<size_t>(bytes);
}

template <class T>
bool IsAllowed(const ParamLimits& limits, T element) {
  using Wide = std::conditional_t<std::is_floating_point_v<T>, double, int64_t>;
  const Wide value = element;
  if (limits.value_check == kCheckRanges)
    return std::any_of(limits.value_ranges.begin(), limits.value_ranges.end(),
                       [&](const IntRange& r) { return value >= Wide(r.low) && value <= Wide(r.high); });
  return std::any_of(limits.value_list.begin(), limits.value_list.end(),
                     [&](int32_t v) { return value == Wide(v); });
}

Result CheckElements(const ParamEntry& entry, const void* values, int32_t count) {
  if (entry.limits.value_check == kCheckFileExists) {
    if (entry.type != kParamString) return QXHR_ERR_INTERNAL;
    const char* text = static_cast<const char*>(values);
    const std::string path(text, strnlen(text, static_cast<size_t>(count)));
    return IsFileExist(path.c_str()) ? 0 : QXHR_ERR_FILE_OPEN;
  }
  if (entry.limits.value_check != kCheckRanges && entry.limits.value_check != kCheckList) return 0;
  return WithElement(entry.type, [&](auto element) -> Result {
    for (int32_t i = 0; i < count; ++i)
      if (!IsAllowed(entry.limits, ElementAt<decltype(element)>(values, i))) return QXHR_ERR_PARAM_OUTRANGE;
    return 0;
  });
}

// The stored elements as text, as the table dump shows them.
std::string ValueText(const ParamEntry& entry, const ParamTypeInfo& type) {
  const void* value = type.is_array ? entry.buffer.data() : entry.scalar.data();
  if (type.is_array && entry.buffer.empty()) return "NULL";
  if (entry.type == kParamBool) return ElementAt<int32_t>(value, 0) == 1 ? "QX_TRUE" : "QX_FALSE";
  if (entry.type == kParamString) {
    const char* text = static_cast<const char*>(value);
    return std::string(text, strnlen(text, static_cast<size_t>(std::max(entry.count, 0))));
  }
  if (entry.type == kParamUint08Array) return BytesText(entry.buffer.data(), entry.count);
  std::string text;
  WithElement(entry.type, [&](auto element) {
    using T = decltype(element);
    for (int32_t i = 0; i < entry.count; ++i) {
      const T value_i = ElementAt<T>(value, i);
      text += std::is_floating_point_v<T> ? MessageText("%f ", static_cast<double>(value_i))
                                          : std::to_string(value_i) + ' ';
    }
  });
  return text;
}

}  // namespace

const ParamTypeInfo* FindParamType(int32_t type) {
  for (const ParamTypeInfo& info : kTypes)
    if (info.type == type) return &info;
  return nullptr;
}

void ParamTable::Reset() {
  const auto lock = Lock();
  if (IsReady()) old_pages_.push_back(std::move(pages_));
  for (size_t page = 0; page < pages_.size(); ++page)
    pages_[page] = std::vector<ParamEntry>(static_cast<size_t>(kEntries[page]));
}

void ParamTable::ReleaseOldValues() {
  old_pages_.clear();
  old_buffers_.clear();
}

ParamEntry* ParamTable::GetItem(int32_t id) {
  if (id < 0 || id >= kParamIdEnd) return nullptr;
  auto& page = pages_[static_cast<size_t>(id >> 8)];
  const size_t index = static_cast<size_t>(id & 255);
  return index < page.size() ? &page[index] : nullptr;
}

Result ParamTable::GetValueAddress(int32_t id, uint8_t** value, bool is_public) const {
  const ParamEntry* entry = GetItem(id);
  if (!IsReadable(entry, is_public)) return QXHR_ERR_PARAM_OUTRANGE;
  void* address = nullptr;
  int32_t size, type;
  ParamCallback_GetValue(const_cast<ParamTable*>(this), id, &address, &size, &type);
  *value = static_cast<uint8_t*>(address);
  return 0;
}

Result ParamTable::GetNum(int32_t id, int32_t* count, bool is_public) const {
  const ParamEntry* entry = GetItem(id);
  if (!IsReadable(entry, is_public)) return QXHR_ERR_PARAM_OUTRANGE;
  *count = entry->count;
  return 0;
}

Result ParamTable::CopyValue(int32_t id, void* buffer, int32_t* count, bool is_public) const {
  const ParamEntry* entry = GetItem(id);
  if (!IsReadable(entry, is_public) || *count < 0) return QXHR_ERR_PARAM_OUTRANGE;
  const int32_t room = *count;
  *count = entry->count;
  if (!buffer) return entry->count == 0 ? 0 : QXHR_ERR_BUFFER_SHORT;
  if (room < entry->count) return QXHR_ERR_BUFFER_SHORT;
  const ParamTypeInfo* type = FindParamType(entry->type);
  if (!type) return QXHR_ERR_INTERNAL;
  if (entry->count > 0)
    std::memcpy(buffer, type->is_array ? entry->buffer.data() : entry->scalar.data(),
                ByteSize(*type, entry->count));
  return 0;
}

Result ParamTable::CheckCount(int32_t id, int32_t count) const {
  const ParamEntry* entry = GetItem(id);
  const ParamTypeInfo* type;
  if (Result r = FindType(entry, type)) return r;
  if (!type->is_array && count == 0) return QXHR_ERR_PARAM_NOT_SUPPORT;

  const ParamLimits& limits = entry->limits;
  const auto fits = [&](const IntRange& r) { return count >= r.low && count <= r.high; };
  bool allowed = count > 0;
  if (!type->is_array)
    allowed = count == 1;
  else if (count == 0)
    allowed = limits.empty_allowed;
  else if (count > 0 && limits.count_check == 1)
    allowed = std::any_of(limits.count_ranges.begin(), limits.count_ranges.end(), fits);
  return allowed ? 0 : QXHR_ERR_PARAM_OUTRANGE;
}

Result ParamTable::CheckValue(int32_t id, const void* values, int32_t count, bool is_public) const {
  const ParamEntry* entry = GetItem(id);
  if (!entry || (is_public && entry->access != 0 && entry->access != 2)) return QXHR_ERR_PARAM_OUTRANGE;
  if (!values && count > 0) count = 0;
  if (Result r = CheckCount(id, count)) return r;
  if (count == 0) return 0;
  if (Result r = CheckElements(*entry, values, count)) return r;
  const bool is_text = entry->type == kParamString;
  return is_text && !std::memchr(values, 0, static_cast<size_t>(count)) ? QXHR_ERR_PARAM_OUTRANGE : 0;
}

Result ParamTable::SetValue(int32_t id, const void* values, int32_t count, bool is_public) {
  if (Result r = CheckValue(id, values, count, is_public)) return r;
  ParamEntry* entry = GetItem(id);
  Store(*entry, *FindParamType(entry->type), values, count);
  return 0;
}

void ParamTable::Store(ParamEntry& entry, const ParamTypeInfo& type, const void* values, int32_t count) {
  const auto lock = Lock();
  if (!type.is_array) {
    const int32_t flag = entry.type == kParamBool && ElementAt<int32_t>(values, 0) != 0;
    std::memmove(entry.scalar.data(), entry.type == kParamBool ? &flag : values,
                 static_cast<size_t>(type.element_size));
    entry.count = 1;
    return;
  }
  if (!values) count = 0;
  const size_t bytes = ByteSize(type, count);
  if (bytes > entry.buffer.size()) {
    std::vector<uint8_t> grown(static_cast<const uint8_t*>(values),
                               static_cast<const uint8_t*>(values) + bytes);
    old_buffers_.emplace_back();  // the last step that can fail
    old_buffers_.back().swap(entry.buffer);
    entry.buffer = std::move(grown);
  } else if (bytes > 0) {
    std::memmove(entry.buffer.data(), values, bytes);
  }
  entry.count = count;
}

Result ParamTable::SetDefault(int32_t id, const void* values, int32_t count) {
  ParamEntry* entry = GetItem(id);
  const ParamTypeInfo* type;
  if (Result r = FindType(entry, type)) return r;
  if (count < 0) return QXHR_ERR_MEMORY;
  const auto* bytes = static_cast<const uint8_t*>(values);
  if (!values) count = 0;
  entry->default_value =
      count ? std::vector<uint8_t>(bytes, bytes + ByteSize(*type, count)) : std::vector<uint8_t>();
  entry->default_count = count;
  return 0;
}

Result ParamTable::RestoreDefault(int32_t id) {
  ParamEntry* entry = GetItem(id);
  const ParamTypeInfo* type;
  if (Result r = FindType(entry, type)) return r;
  if (!type->is_array && entry->default_count == 0) return ResetValue(id);
  Store(*entry, *type, entry->default_value.data(), entry->default_count);
  return 0;
}

Result ParamTable::SetBytesUnchecked(int32_t id, std::span<const uint8_t> bytes) {
  ParamEntry* entry = GetItem(id);
  if (!entry) return QXHR_ERR_PARAM_OUTRANGE;
  const ParamTypeInfo* type = FindParamType(entry->type);
  if (!type || !type->is_array || type->element_size != 1) return QXHR_ERR_RESOURCE;
  Store(*entry, *type, bytes.data(), static_cast<int32_t>(bytes.size()));
  return 0;
}

Result ParamTable::ResetValue(int32_t id) {
  ParamEntry* entry = GetItem(id);
  const ParamTypeInfo* type;
  if (Result r = FindType(entry, type)) return r;
  const auto lock = Lock();
  entry->scalar = {};
  entry->count = type->is_array ? -1 : 1;
  return 0;
}

Result ParamTable::GetRange(int32_t id, int32_t* low, int32_t* high) const {
  const ParamEntry* entry = GetItem(id);
  if (!entry) return QXHR_ERR_PARAM_OUTRANGE;
  const ParamTypeInfo* type = FindParamType(entry->type);
  if (!type || !type->has_range || entry->limits.value_ranges.empty()) return QXHR_ERR_PARAM_NOT_SUPPORT;
  *low = std::numeric_limits<int32_t>::max();
  *high = std::numeric_limits<int32_t>::min();
  for (const IntRange& range : entry->limits.value_ranges) {
    *low = std::min(*low, range.low);
    *high = std::max(*high, range.high);
  }
  return 0;
}

Result ParamTable::ToElements(int32_t id, std::span<const int64_t> numbers,
                              std::vector<uint8_t>& elements) const {
  const ParamTypeInfo* type;
  if (Result r = FindType(GetItem(id), type)) return r;
  const size_t size = static_cast<size_t>(type->element_size);
  elements.resize(numbers.size() * size);
  for (size_t i = 0; i < numbers.size(); ++i)
    if (Result r = ToElement(id, numbers[i], elements.data() + i * size)) return r;
  return 0;
}

Result ParamTable::ToElement(int32_t id, int64_t number, uint8_t* element) const {
  const ParamEntry* entry = GetItem(id);
  const ParamTypeInfo* type;
  if (Result r = FindType(entry, type)) return r;
  if (entry->type == kParamString) return QXHR_ERR_FILE_DATA;
  return WithElement(entry->type, [&](auto zero) -> Result {
    using T = decltype(zero);
    const T value = static_cast<T>(number);
    if constexpr (std::is_integral_v<T>)
      if (value != number) return QXHR_ERR_FILE_DATA;
    std::memcpy(element, &value, sizeof(T));
    return 0;
  });
}

Result ParamTable::ToElements(int32_t id, const TdffValue& stored, std::vector<uint8_t>& elements) const {
  const ParamEntry* entry = GetItem(id);
  const ParamTypeInfo* type;
  if (Result r = FindType(entry, type)) return r;
  if (stored.type == kTdffChunk) return QXHR_ERR_FILE_DATA;
  const bool is_double = entry->type == kParamDouble || entry->type == kParamDoubleArray;
  const bool is_pair = stored.type == kTdffPair || stored.type == kTdffUnsignedPair;
  const bool same_kind = is_double == (stored.type == kTdffDouble);
  const bool same_width = TdffElementSize(stored.type) == static_cast<uint32_t>(type->element_size);
  if (stored.data.empty() || (same_kind && same_width && !is_pair)) {
    elements = stored.data;
    return 0;
  }
  std::vector<int64_t> numbers;
  if (const auto ints = stored.Ints()) {
    numbers.assign(ints->begin(), ints->end());
  } else if (stored.type == kTdffInt64 || stored.type == kTdffUint64) {
    for (int32_t i = 0; i < static_cast<int32_t>(stored.count()); ++i)
      numbers.push_back(ElementAt<int64_t>(stored.data.data(), i));
  } else {
    return QXHR_ERR_FILE_DATA;
  }
  return ToElements(id, numbers, elements);
}

std::string ParamTable::Dump() const {
  std::string text = "[ParamID]\n";
  for (const auto& page : pages_) {
    for (const ParamEntry& entry : page) {
      const ParamTypeInfo* type = FindParamType(entry.type);
      if (entry.id == 0 || !type) continue;
      text +=
          MessageText("%4x ", static_cast<unsigned>(entry.id)) + type->tag + ValueText(entry, *type) + '\n';
    }
  }
  return text;
}

int32_t BuiltInPublicId(int32_t id) {
  constexpr struct {
    int32_t first, last;
  } kRuns[] = {{256, 259},   {512, 520},   {768, 782},   {1024, 1043},
               {1280, 1291}, {1536, 1557}, {1792, 1809}, {2048, 2058}};
  for (const auto& run : kRuns)
    if (id >= run.first && id <= run.last) return (id >> 8) * 100 + (id & 255);
  if (id == 796) return 322;  // the two that follow no rule
  return id == kParamModeColorReproductions ? 622 : -1;
}

int32_t ParamCallback_GetValue(void* table, int32_t id, void** value, int32_t* element_size, int32_t* type) {
  if (!table || !value || !element_size || !type) return 0;
  *element_size = 0;
  *value = nullptr;
  *type = 0;
  ParamEntry* entry = static_cast<ParamTable*>(table)->GetItem(id);
  if (!entry) return 0;
  *type = entry->type;
  const ParamTypeInfo* info = FindParamType(entry->type);
  if (!info) return 0;
  *element_size = info->reported_size;
  if (entry->count <= 0) return 0;
  *value = info->is_array ? entry->buffer.data() : entry->scalar.data();
  return entry->count;
}

int32_t ParamCallback_SetValue(void* table, int32_t id, const void* values, int32_t count) {
  if (!table) return count;
  const Result r =
      CatchAll([&] { return static_cast<ParamTable*>(table)->SetValue(id, values, count, false); });
  return r ? 0 : count;
}

}  // namespace qxhr
