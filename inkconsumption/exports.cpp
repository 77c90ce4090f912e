// The module's functions as the host finds them. Nothing thrown leaves them; the code says what went wrong.
#include "inkconsumption/except.h"
#include "inkconsumption/velora.h"
#include "qxhr/vl.h"

namespace velora {
namespace {

// Turns whatever the work throws into a result code, since an exception that left a noexcept
// function would end the process. Except brings its own code; the rest becomes -1.
template <class Work>
int32_t CatchAll(Work&& work) noexcept {
  try {
    return work();
  } catch (const Except& e) {
    return e.code();
  } catch (...) {
    return kOtherFailure;
  }
}

// Answers 2 for a null handle, 4 for a refused operation and otherwise what the work led to. Only
// null is detected: any other pointer is cast as it is, so it must come from VlCreateInstance and
// still be alive.
template <class Work>
int32_t Guard(void* handle, Operation operation, Work&& work) noexcept {
  if (!handle) return kInvalidArgument;
  return CatchAll([&]() -> int32_t {
    Velora& instance = *static_cast<Velora*>(handle);
    // Asked before the work, so that a refused call does not touch the host's buffers.
    if (!instance.Enter(operation)) return kNotAllowed;
    work(instance);
    return kSuccess;
  });
}

// For calls that only move the state.
int32_t Guard(void* handle, Operation operation) noexcept {
  return Guard(handle, operation, [](Velora&) {});
}

}  // namespace
}  // namespace velora

using velora::Guard;
using velora::Operation;
using velora::Velora;

int32_t VlCreateInstance(void** handle, const char* resource_path) {
  if (!handle || !resource_path) return velora::kInvalidArgument;
  // The handle is written only after the constructor has succeeded; on failure the caller's
  // variable keeps its old value.
  return velora::CatchAll([&]() -> int32_t {
    *handle = new Velora(resource_path);
    return velora::kSuccess;
  });
}

int32_t VlDeleteInstance(void* handle) {
  // Deleting null does nothing, so a null handle succeeds here, unlike in the other calls. No
  // state is asked either.
  delete static_cast<Velora*>(handle);
  return velora::kSuccess;
}

int32_t VlStartJob(void* handle) { return Guard(handle, Operation::kStartJob); }
int32_t VlStartPage(void* handle) { return Guard(handle, Operation::kStartPage); }
int32_t VlStartRepeatMode(void* handle) { return Guard(handle, Operation::kStartRepeatMode); }
int32_t VlEndRepeatMode(void* handle) { return Guard(handle, Operation::kEndRepeatMode); }

int32_t VlEndJob(void* handle) {
  return Guard(handle, Operation::kEndJob, [](Velora& v) { v.EndJob(); });
}

int32_t VlEndPage(void* handle) {
  return Guard(handle, Operation::kEndPage, [](Velora& v) { v.EndPage(); });
}

int32_t VlSetValue(void* handle, uint32_t id, const void* data, int32_t count) {
  // Capturing by reference is enough, as Guard runs the work before it returns.
  return Guard(handle, Operation::kSetValue, [&](Velora& v) { v.SetValue(id, data, count); });
}

int32_t VlGetValue(void* handle, uint32_t id, void* data, int32_t* count) {
  return Guard(handle, Operation::kGetValue, [&](Velora& v) { v.GetValue(id, data, count); });
}

int32_t VlAddDotCount(void* handle, int32_t num, const VL_DOT_COUNT* records) {
  return Guard(handle, Operation::kAddDotCount, [&](Velora& v) { v.AddDotCount(num, records); });
}
