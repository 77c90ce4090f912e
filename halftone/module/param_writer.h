// Writes the module's values into the core's parameters. Holds the core's callbacks only: they stay good
// until the module object ends, the values' addresses don't.
#pragma once

#include <cstdint>
#include <span>

#include "common/file_io.h"
#include "common/param_reader.h"
#include "common/result.h"
#include "qxhr/htif.h"

namespace qxhr {

class ParamWriter {
 public:
  ParamWriter() = default;  // writes nothing
  explicit ParamWriter(const HTIF_INIT_PARAM& init)
      : get_context_(init.m_getValueParam),
        get_(init.m_getValueFunc),
        set_context_(init.m_setValueParam),
        set_(init.m_setValueFunc) {}

  ParamReader params() const { return {get_context_, get_}; }

  // No values empty the parameter. One that the print-mode file lacks stays undefined.
  template <class T>
  void Write(int32_t id, std::span<const T> values) const {
    if (!set_ || !set_context_) return;
    // The core copies elements of the size that the file says; a BOOL reports one byte, but takes four.
    void* unused = nullptr;
    int32_t size = 0, type = 0;
    get_(get_context_, id, &unused, &size, &type);
    if (!values.empty() && (type == kParamBool ? int32_t{4} : size) > int32_t{sizeof(T)})
      throw QxhrException(QXHR_ERR_FILE_DATA, MessageText("HT: parameter %d has too wide elements", id));
    set_(set_context_, id, values.data(), static_cast<int32_t>(values.size()));
  }

  // A number that several objects write: the largest one stays.
  void Raise(int32_t id, int32_t value) const {
    if (value > params().IntOr(id, 0)) Write<int32_t>(id, {&value, 1});
  }

 private:
  void* get_context_ = nullptr;
  ParamGetValueFunc get_ = nullptr;
  void* set_context_ = nullptr;
  ParamSetValueFunc set_ = nullptr;
};

}  // namespace qxhr
