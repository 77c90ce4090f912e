/*
 * Describes the value types of a container and converts values between their stored and their
 * native form. One table gives each type's sizes and whether it can be edited; element counts,
 * size checks and byte turning all go by it. The builders make values in native form, the
 * accessors read them without changing them, and TdffConvert serves both directions.
 */
#include "common/tdff_value.h"

#include <algorithm>

namespace qxhr {
namespace {

struct TypeRule {
  uint32_t type;
  uint32_t element_size;
  // Differs from element_size for compound types: a pair of 8 bytes is turned as two numbers of 4,
  // six words as 2 bytes each.
  uint32_t number_size;  // what the byte order turns
  bool editable;
};
constexpr TypeRule kTypeRules[] = {
    {kTdffInt8, 1, 1, true},      {kTdffUint8, 1, 1, true},        {kTdffInt16, 2, 2, true},
    {kTdffUint16, 2, 2, true},    {kTdffInt32, 4, 4, true},        {kTdffUint32, 4, 4, true},
    {kTdffInt64, 8, 8, false},    {kTdffUint64, 8, 8, false},      {kTdffDouble, 8, 8, false},
    {kTdffPair, 8, 4, true},      {kTdffUnsignedPair, 8, 4, true}, {kTdffText, 1, 1, true},
    {kTdffSixWords, 12, 2, true}, {kTdffChunk, 1, 1, true},        {kTdffBytes, 1, 1, true},
};

const TypeRule* FindRule(uint32_t type) {
  const auto rule = std::ranges::find(kTypeRules, type, &TypeRule::type);
  return rule == std::end(kTypeRules) ? nullptr : rule;
}

}  // namespace

uint32_t TdffElementSize(uint32_t type) {
  const TypeRule* rule = FindRule(type);
  // 0 marks an unknown type, so callers must test it before dividing by it.
  return rule ? rule->element_size : 0;
}

bool TdffIsEditable(uint32_t type) {
  const TypeRule* rule = FindRule(type);
  return rule && rule->editable;
}

uint32_t TdffValue::count() const {
  if (type == kTdffChunk) return static_cast<uint32_t>(items.size());
  const uint32_t size = TdffElementSize(type);
  return size ? static_cast<uint32_t>(data.size() / size) : 0;
}

uint64_t TdffValue::stored_size() const {
  // Up to four bytes fit in the entry, which the chunk around it counts. A chunk with one text of
  // four bytes and one array of 6 takes 4 + 2 * 16 + 6 = 42.
  if (type != kTdffChunk) return data.size() > 4 ? data.size() : 0;
  uint64_t size = 4;
  for (const TdffValue& item : items) size += 16 + item.stored_size();
  return size;
}

const TdffValue* TdffValue::Find(int32_t wanted) const {
  const auto item = std::ranges::find(items, wanted, &TdffValue::tag);
  return item == items.end() ? nullptr : &*item;
}

std::optional<std::vector<int32_t>> TdffValue::Ints() const {
  if (type < kTdffInt8 || type > kTdffUint32) return std::nullopt;
  const size_t size = TdffElementSize(type);
  std::vector<int32_t> numbers(count());
  for (size_t i = 0; i < numbers.size(); ++i) {
    uint32_t number = 0;
    // Puts the number together from its lowest byte up: 2, 1, 0, 0 gives 258. Missing high bytes
    // stay zero, so narrow signed numbers come out positive.
    for (size_t byte = 0; byte < size; ++byte) number |= uint32_t{data[i * size + byte]} << (8 * byte);
    numbers[i] = static_cast<int32_t>(number);
  }
  return numbers;
}

std::optional<int32_t> TdffValue::Int() const {
  const auto numbers = Ints();
  // A list of several numbers, or of none, is no single number.
  return numbers && numbers->size() == 1 ? std::optional(numbers->front()) : std::nullopt;
}

std::optional<std::string> TdffValue::Text() const {
  constexpr uint32_t kTypes[] = {kTdffText, kTdffBytes, kTdffInt8, kTdffUint8};
  if (std::ranges::find(kTypes, type) == std::end(kTypes)) return std::nullopt;
  // Ends at the first NUL, or at the end of the data if there is none.
  return std::string(data.begin(), std::ranges::find(data, 0));
}

TdffValue TdffTextOf(int32_t tag, std::string_view text) {
  TdffValue value{tag, kTdffText, {text.begin(), text.end()}, {}};
  // The NUL belongs to the value and is counted: "ABC" has four elements.
  value.data.push_back(0);
  return value;
}

TdffValue TdffIntsOf(int32_t tag, const std::vector<int32_t>& numbers) {
  return TdffArrayOf(tag, kTdffUint32, numbers);
}

TdffValue TdffBytesOf(int32_t tag, std::vector<uint8_t> bytes) {
  return {tag, kTdffBytes, std::move(bytes), {}};
}

TdffValue TdffChunkOf(int32_t tag, std::vector<TdffValue> items) {
  return {tag, kTdffChunk, {}, std::move(items)};
}

void TdffConvert(uint32_t type, std::span<uint8_t> elements, std::endian order) {
  // Empty values pass whatever their type, and back() below needs at least one byte.
  if (elements.empty()) return;
  const TypeRule* rule = FindRule(type);
  // Whole elements only, so the loop below cannot run past the end.
  if (!rule || elements.size() % rule->element_size != 0) throw TdffException(TDFF_ERR_PARAM);
  if (type == kTdffSixWords && elements.size() > rule->element_size) throw TdffException(TDFF_ERR_PARAM);
  if (type == kTdffText) {  // stored inverted, but for the NUL that ends it
    // Inverting twice restores the text, so reading and writing share this step: 'A', 0x41, is
    // stored as 0xBE. The last byte is then set to 0 in either direction.
    for (uint8_t& character : elements) character = static_cast<uint8_t>(~character);
    elements.back() = 0;
  }
  if (order == std::endian::native) return;
  for (size_t at = 0; at < elements.size(); at += rule->number_size)
    std::reverse(elements.begin() + static_cast<ptrdiff_t>(at),
                 elements.begin() + static_cast<ptrdiff_t>(at + rule->number_size));
}

}  // namespace qxhr
