// Writes the module's values into the core's parameters. Holds the core's callbacks only: they stay good
// until the module object ends.
#pragma once

#include <cstdint>
#include <span>

#include "common/file_io.h"
#include "common/result.h"
#include "qxhr/htif.h"

namespace qxhr {

class ParamWriter {
 public:
  explicit ParamWriter(const HTIF_INIT_PARAM& init)
      : get_context_(init.m_getValueParam),
        get_(init.m_getValueFunc),
        set_context_(init.m_setValueParam),
        set_(init.m_setValueFunc) {}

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

 private:
  void* get_context_;
  ParamGetValueFunc get_;
  void* set_context_;
  ParamSetValueFunc set_;
};

}  // namespace qxhr
