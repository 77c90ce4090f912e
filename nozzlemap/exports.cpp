// The module's five functions.
#include "common/guard.h"
#include "nozzlemap/context.h"

using qxhr::CNmifContext;
using qxhr::Result;

uint32_t NMIF_Initialize(void** handle, NMIF_INIT_PARAM* init) {
  if (!handle) return QXHR_ERR_PARAM;
  const Result result = qxhr::CatchAll([&]() -> Result {
    if (!*handle) *handle = new CNmifContext;
    return init ? static_cast<CNmifContext*>(*handle)->Initialize(*init) : Result{QXHR_ERR_PARAM};
  });
  if (result && *handle) {
    CNmifContext* const context = static_cast<CNmifContext*>(*handle);
    qxhr::CatchAll([&] { return context->EndOpenPage(); });
    delete context;
    *handle = nullptr;
  }
  return result;
}

uint32_t NMIF_DoNozzleMap(void* handle, NMIF_DO_PARAM* band) {
  return qxhr::Guard<CNmifContext>(handle, QXHR_ERR_PARAM,
                                   [&](CNmifContext& context) { return context.DoNozzleMap(band); });
}

uint32_t NMIF_MoveDown(void* handle, int32_t line_count, int32_t position) {
  return qxhr::Guard<CNmifContext>(
      handle, QXHR_ERR_PARAM, [&](CNmifContext& context) { return context.MoveDown(line_count, position); });
}

uint32_t NMIF_Terminate(void* handle) {
  return qxhr::Guard<CNmifContext>(handle, QXHR_ERR_PARAM, [](CNmifContext& context) -> Result {
    const std::unique_ptr<CNmifContext> owned(&context);
    context.Terminate();
    return 0;
  });
}

uint32_t NMIF_Flush(void* handle) {
  return qxhr::Guard<CNmifContext>(handle, QXHR_ERR_PARAM,
                                   [](CNmifContext& context) { return context.Flush(); });
}
