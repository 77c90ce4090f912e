// What a container's items hold: type codes, values in the machine's own byte order, and failure codes.
// A value is a list of elements of one type, or a chunk of further items. It owns its bytes.
#pragma once

#include <bit>
#include <cstdint>
#include <new>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "common/byte_reader.h"

namespace qxhr {

// Codes of every operation on containers; 0 is success.
enum TdffError : uint32_t {
  TDFF_ERR_FILE = 0x1000,        // contents that contradict themselves
  TDFF_ERR_FILE_OPEN = 0x1100,   // the file cannot be opened
  TDFF_ERR_FILE_READ = 0x1200,   // no container, or it ends within its header
  TDFF_ERR_FILE_WRITE = 0x1300,  // the file cannot be written completely
  TDFF_ERR_ALLOC_MEM = 0x2000,
  TDFF_ERR_MEMORY_ACCESS = 0x2001,  // a table or value does not lie inside the container
  TDFF_ERR_PARAM = 0x3000,          // unusable argument, or the item has another type
  TDFF_ERR_INSUFFICENT_BUFFER = 0x3100,
  TDFF_ERR_NOTSUPPORT = 0x3200,  // no such item, no container open, or not offered by this kind of node
  TDFF_ERR_UNKNOWN = 0xFFFF
};

// Carries a code up to the operation that answers it; never leaves a public operation of this layer.
class TdffException : public std::domain_error {
 public:
  explicit TdffException(TdffError code) : std::domain_error("container error"), code_(code) {}
  TdffError code() const { return code_; }

 private:
  TdffError code_;
};

// Runs work() and answers 0, or the code of what it threw. Callers take a code for a missing value, so a lack
// of memory passes on to whoever answers the host.
template <class Work>
uint32_t TdffCatch(Work&& work) {
  try {
    work();
    return 0;
  } catch (const TdffException& e) {
    return e.code();
  } catch (const BadResource&) {
    return TDFF_ERR_MEMORY_ACCESS;
  } catch (const std::bad_alloc&) {
    throw;
  } catch (...) {
    return TDFF_ERR_UNKNOWN;
  }
}

// Type codes. The layer treats the signed and the unsigned form alike.
enum TdffType : uint32_t {
  kTdffInt8 = 1,
  kTdffUint8 = 2,
  kTdffInt16 = 3,
  kTdffUint16 = 4,
  kTdffInt32 = 5,
  kTdffUint32 = 6,
  kTdffInt64 = 7,
  kTdffUint64 = 8,
  kTdffDouble = 9,
  kTdffPair = 25,  // two 32-bit numbers
  kTdffUnsignedPair = 26,
  kTdffText = 51,      // its terminating NUL is an element, too
  kTdffSixWords = 61,  // six 16-bit numbers; an item holds at most one such element
  kTdffChunk = 71,
  kTdffBytes = 99
};

// Bytes of one element; 0 for codes that no container holds.
uint32_t TdffElementSize(uint32_t type);
// False for the types that are only read, never kept in a tree for changes: 64-bit integers and doubles.
bool TdffIsEditable(uint32_t type);

struct TdffValue {
  int32_t tag = 0;
  uint32_t type = kTdffBytes;
  std::vector<uint8_t> data;     // the elements, one after another; empty in a chunk
  std::vector<TdffValue> items;  // of a chunk, in stored order

  // Elements; of a chunk: items.
  uint32_t count() const;
  // Bytes that a container needs for the value besides its entry: none for up to 4 bytes of elements.
  uint64_t stored_size() const;
  // The first item with the tag, null when the chunk has none.
  const TdffValue* Find(int32_t wanted) const;

  // Integers of 8 to 32 bits (types 1 to 6), widened with zeros. Nothing when the value has another type.
  std::optional<std::vector<int32_t>> Ints() const;
  // A single integer; nothing when there are more, none, or another type.
  std::optional<int32_t> Int() const;
  // Text or bytes (types 1, 2, 51, 99) up to the first NUL. Nothing when the value has another type.
  std::optional<std::string> Text() const;

  bool operator==(const TdffValue&) const = default;
};

// Items for writing: TdffChunkOf(0x40000015, {TdffBytesOf(7, bytes), TdffIntsOf(8, {1, 2})}).
TdffValue TdffTextOf(int32_t tag, std::string_view text);
TdffValue TdffIntsOf(int32_t tag, const std::vector<int32_t>& numbers);  // type 6
TdffValue TdffBytesOf(int32_t tag, std::vector<uint8_t> bytes);
TdffValue TdffChunkOf(int32_t tag, std::vector<TdffValue> items);
// Elements of any other type, as they lie in memory.
template <class T>
TdffValue TdffArrayOf(int32_t tag, uint32_t type, const std::vector<T>& elements) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(elements.data());
  return {tag, type, {bytes, bytes + elements.size() * sizeof(T)}, {}};
}

// Turns elements from the container's byte order into the machine's, or back: the same steps both ways.
// Throws TdffException for a type that no container holds.
void TdffConvert(uint32_t type, std::span<uint8_t> elements, std::endian order);

}  // namespace qxhr
