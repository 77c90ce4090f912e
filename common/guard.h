// The frame of every function that crosses a library: nothing thrown inside gets out.
// What a null handle answers and the trace are the room's own.
#pragma once

#include <new>

#include "common/result.h"

namespace qxhr {

// Runs work() and answers its result, or the code of what it threw.
template <class Work>
Result CatchAll(Work&& work) noexcept {
  try {
    return work();
  } catch (const QxhrException& e) {
    return e.code();
  } catch (const std::bad_alloc&) {
    return QXHR_ERR_MEMORY;
  } catch (...) {
    return QXHR_ERR_INTERNAL;
  }
}

// An exported function on a handle: `null_result` for a null handle, else work(object) under CatchAll.
template <class Object, class Work>
Result Guard(void* handle, Result null_result, Work&& work) noexcept {
  if (!handle) return null_result;
  return CatchAll([&] { return work(*static_cast<Object*>(handle)); });
}

}  // namespace qxhr
