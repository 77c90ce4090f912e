// How the outputs report what went wrong.
#pragma once

#include <string_view>

#include "common/file_io.h"
#include "common/result.h"
#include "core/page/api_trace.h"

namespace qxhr {

// `text` is what QXHR_GetErrDetails shows when it is the first of the call.
inline Result LogFailure(ApiTrace& trace, Result code, std::string_view text) {
  trace.SetErrorText(text);
  return code;
}

// The print-mode file gives the page no such parameter, or no value that serves.
inline Result LogBadParam(ApiTrace& trace, int32_t id) {
  return LogFailure(trace, QXHR_ERR_INTERNAL,
                    MessageText("Print-mode file: no usable value of parameter %d\n", id));
}

// For steps that all have to run, whatever the others answered.
class FirstFailure {
 public:
  void Add(Result result) { result_ = result_ ? result_ : result; }
  void AddSent(bool sent) {
    if (!sent) Add(QXHR_ERR_OUTPUT);
  }
  Result result() const { return result_; }

 private:
  Result result_ = 0;
};

}  // namespace qxhr
