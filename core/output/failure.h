// How the outputs report what went wrong.
#pragma once

#include <string_view>

#include "common/result.h"
#include "core/page/api_trace.h"

namespace qxhr {

// `text` is what QXHR_GetErrDetails shows when it is the first of the call.
inline Result LogFailure(ApiTrace& trace, Result code, std::string_view text) {
  trace.SetErrorText(text);
  return code;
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
