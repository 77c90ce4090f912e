// Every setting of a print job: typed parameters under numeric identifiers (page x 256 + index). The table
// checks and stores; it never knows what a parameter means (core/params/param_store.h does). Modules and
// outputs read it through ParamReader (common/param_reader.h) over the callbacks at the end.
#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "common/pmi_document.h"
#include "common/result.h"
#include "qxhr/params.h"

namespace qxhr {

constexpr int32_t kParamIdEnd = 2366;  // identifiers lie below it

struct ParamTypeInfo {
  int32_t type;
  const char* tag;  // in the table dump
  int32_t element_size;
  int32_t reported_size;  // BOOL is stored as an int32 and reported as one byte, its low one
  bool is_array;
  bool has_range;
};
const ParamTypeInfo* FindParamType(int32_t type);  // null: no such type

// How every element of a value is checked (ParamLimits::value_check).
enum ParamCheck : int32_t { kCheckNone = 0, kCheckRanges = 1, kCheckList = 2, kCheckFileExists = 3 };

struct ParamEntry {
  int32_t type = 0;
  int32_t access = 0;     // for the host: 0 read and write, 1 read, 2 write, else neither
  int32_t id = 0;         // 0: not defined
  int32_t public_id = 0;  // -1: hosts cannot reach it
  std::string name;
  ParamLimits limits;

  // The value lies in `scalar` or in `buffer`. Modules keep pointers to both: a buffer moves only to grow.
  alignas(8) std::array<uint8_t, 8> scalar{};
  std::vector<uint8_t> buffer;
  int32_t count = 0;  // elements; -1: an array that was never stored

  std::vector<uint8_t> default_value;
  int32_t default_count = 0;
};

class ParamTable {
 public:
  // Every write takes it. A thread other than the one that writes holds it while it reads.
  std::unique_lock<std::recursive_mutex> Lock() const { return std::unique_lock(mutex_); }

  // Makes all entries anew, undefined.
  void Reset();
  bool IsReady() const { return !pages_[1].empty(); }

  // Modules may still point to values that have grown or were dropped: they stay readable until this is
  // called, when the job controller has ended the job.
  void ReleaseOldValues();

  ParamEntry* GetItem(int32_t id);  // null: no such identifier
  const ParamEntry* GetItem(int32_t id) const { return const_cast<ParamTable*>(this)->GetItem(id); }

  // `is_public` applies the access rule of the host's own calls.
  Result GetValueAddress(int32_t id, uint8_t** value, bool is_public) const;  // null when empty
  Result GetNum(int32_t id, int32_t* count, bool is_public) const;
  // `count`: room of the buffer in elements, then the elements that there are.
  Result CopyValue(int32_t id, void* buffer, int32_t* count, bool is_public) const;

  // `values` holds `count` elements of the parameter's own type; null or 0 elements empty an array. They may
  // lie in the parameter's own storage. A refused value changes nothing.
  Result SetValue(int32_t id, const void* values, int32_t count, bool is_public);
  Result CheckValue(int32_t id, const void* values, int32_t count, bool is_public) const;
  Result CheckCount(int32_t id, int32_t count) const;  // the part of it that reads no element
  Result SetDefault(int32_t id, const void* values, int32_t count);
  Result RestoreDefault(int32_t id);

  // Bytes of a file as the new value of a byte array, unchecked; another target gives QXHR_ERR_RESOURCE.
  Result SetBytesUnchecked(int32_t id, std::span<const uint8_t> bytes);
  // A scalar becomes 0, an array has no value.
  Result ResetValue(int32_t id);

  // Smallest minimum and largest maximum of the allowed ranges.
  Result GetRange(int32_t id, int32_t* low, int32_t* high) const;

  // Values that do not come from the host, as elements of the parameter's own type: numbers one by one, texts
  // and bytes as bytes. QXHR_ERR_FILE_DATA when a number does not fit, or for another mix.
  Result ToElements(int32_t id, std::span<const int64_t> numbers, std::vector<uint8_t>& elements) const;
  Result ToElements(int32_t id, const TdffValue& stored, std::vector<uint8_t>& elements) const;
  Result ToElement(int32_t id, int64_t number, uint8_t* element) const;  // up to 8 bytes; takes no memory

  std::string Dump() const;  // the whole table as text

 private:
  using Pages = std::array<std::vector<ParamEntry>, 10>;

  void Store(ParamEntry& entry, const ParamTypeInfo& type, const void* values, int32_t count);

  mutable std::recursive_mutex mutex_;
  Pages pages_;
  std::vector<Pages> old_pages_;
  std::vector<std::vector<uint8_t>> old_buffers_;
};

// The public identifier of a parameter for which the print-mode file names none; -1: hosts can't reach it.
int32_t BuiltInPublicId(int32_t id);

// What the modules are handed, with the ParamTable as context (include/qxhr/params.h).
int32_t ParamCallback_GetValue(void* table, int32_t id, void** value, int32_t* element_size, int32_t* type);
int32_t ParamCallback_SetValue(void* table, int32_t id, const void* values, int32_t count);

}  // namespace qxhr
