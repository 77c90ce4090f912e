// The module's 26 functions: all but the last one traced, and nothing thrown gets out.
#include "common/guard.h"
#include "halftone/module/stacked_module.h"
#include "qxhr/htif.h"

using qxhr::ApiLog;
using qxhr::HtModule;
using qxhr::Result;

namespace {

// Stands in for a trace step that has nothing to write, so Call can invoke `arguments` and
// `results` without testing whether they were given.
constexpr auto kNothing = [](ApiLog&) {};
using Nothing = decltype(kNothing);

// Two layers handle a failure. The inner handler writes a QxhrException's message to the module's
// log and throws it on; CatchAll then turns it into the result. Anything else that is thrown
// passes the inner handler by and leaves no message.
Result Run(HtModule& module, const auto& work) {
  return qxhr::CatchAll([&]() -> Result {
    try {
      return work(module);
    } catch (const qxhr::QxhrException& e) {
      module.log().ReportError(e.what());
      throw;
    }
  });
}

// `arguments` and `results` write what the trace shows before and after the work.
template <class Work, class Arguments = Nothing, class Results = Nothing>
Result Call(void* handle, const char* function, const Work& work, const Arguments& arguments = kNothing,
            const Results& results = kNothing, Result null_result = QXHR_ERR_PARAM) {
  // `null_result` is a parameter because HTIF_EndPage hands Guard a different code than the other
  // callers of Call do.
  return qxhr::Guard<HtModule>(handle, null_result, [&](HtModule& module) {
    ApiLog& log = module.log();
    log.Enter(function);
    arguments(log);
    log.Call();
    // Run turns an exception into a result before it reaches this point, so failed work still gets
    // its Back, results and Return lines in the trace.
    const Result result = Run(module, work);
    log.Back();
    // Runs after failed work too. A `results` function must therefore expect the null pointers
    // that the work has just refused.
    results(log);
    log.Return(result);
    return result;
  });
}

// A query whose answer goes to `value`; a null pointer is refused.
template <class Read>
Result Query(void* handle, const char* function, const char* name, auto* value, const Read& read) {
  // The null test is part of the traced work, not a step before it, so a refused query also shows
  // up in the trace with its result. `read` runs only once there is a place for its answer.
  return Call(
      handle, function,
      [&](HtModule& module) -> Result {
        if (!value) return QXHR_ERR_PARAM;
        *value = read(module);
        return 0;
      },
      kNothing, [&](ApiLog& log) { log.Result(name, value); });
}

// `lines` is 64 bits wide because some callers pass a signed and others an unsigned 32-bit count.
// A null `size` is not tested here; it goes on to `work` as it is.
template <class Work>
Result SizeQuery(void* handle, const char* function, uint32_t* size, int64_t lines, int32_t inks,
                 const Work& work) {
  return Call(
      handle, function, work,
      [&](ApiLog& log) {
        // Only the trace sees the narrowed number: an unsigned count of 4294967295 is shown as -1,
        // while `work` uses the caller's own value.
        log.Number("Line", static_cast<int32_t>(lines));
        log.Number("UseInkNum", inks);
      },
      [&](ApiLog& log) { log.Result("pSize", size); });
}

// The band is recorded before the work and the output after it, since the work is what fills the
// output.
template <class Work>
Result BandCall(void* handle, const char* function, HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output,
                const Work& work) {
  return Call(
      handle, function, work, [&](ApiLog& log) { log.Record(band); },
      [&](ApiLog& log) { log.Record(output); });
}

}  // namespace

// `*handle` is both input and output. It must be null before the first call; otherwise it is taken
// for a module to initialize again. `stacked_mode` counts only when the module is made, so a later
// call with the same handle can't change its kind.
uint32_t HTIF_Initialize(void** handle, HTIF_INIT_PARAM* init) {
  if (!handle || !init) return QXHR_ERR_PARAM;
  // Making the module and binding its log happen before Call can protect anything, so they need
  // this CatchAll of their own.
  const Result result = qxhr::CatchAll([&] {
    if (!*handle) {
      // Both kinds are held as an HtModule pointer before they become `void*`. The other functions
      // cast the handle back to HtModule, so storing a StackedModule pointer directly could give
      // them a wrong address.
      std::unique_ptr<HtModule> made;
      if (init->stacked_mode == 1)
        made = std::make_unique<qxhr::StackedModule>();
      else
        made = std::make_unique<HtModule>();
      *handle = made.release();
    }
    // Has to come before Call, whose first step already writes to this log.
    static_cast<HtModule*>(*handle)->log().Bind(init->log);
    return Call(
        *handle, "HTIF_Initialize", [&](HtModule& module) { return module.Initialize(*init); },
        [&](ApiLog& log) { log.Record(*init); });
  });
  // A failure also ends a module that existed before this call, so the caller has to begin again
  // with a new one. If making the module failed, the handle is still null and the delete does
  // nothing.
  if (result) {
    delete static_cast<HtModule*>(*handle);
    *handle = nullptr;
  }
  return result;
}

// `init` is tested here because the work dereferences it; this refusal leaves no trace. A null
// `need` is refused later, by Query.
uint32_t HTIF_ReInitCheck(void* handle, HTIF_INIT_PARAM* init, uint32_t* need) {
  if (!init) return QXHR_ERR_PARAM;
  return Query(handle, "HTIF_ReInitCheck", "pNeed", need,
               [&](HtModule& module) { return module.NeedsInitialize(*init) ? 1u : 0u; });
}

uint32_t HTIF_Terminate(void* handle) {
  // The object is gone even when the trace lacked memory.
  qxhr::Guard<HtModule>(handle, 0, [](HtModule& module) -> Result {
    // Ownership is taken before the first trace line. If any step below throws, the module is
    // still deleted on the way out. The log belongs to the module, so it can't be used after this
    // function's end.
    const std::unique_ptr<HtModule> owned(&module);
    module.log().Enter("HTIF_Terminate");
    module.log().Call();
    module.Release();
    module.log().Back();
    module.log().ReturnNothing();
    return 0;
  });
  return 0;
}

// ---- Pages and bands

uint32_t HTIF_StartPage(void* handle, HTIF_SWITCH_POS* positions) {
  // `positions` reaches only the trace; the module starts its page without it.
  return Call(
      handle, "HTIF_StartPage", [](HtModule& module) { return module.StartPage(); },
      [&](ApiLog& log) { log.Record(positions); });
}

uint32_t HTIF_DoConvertColor(void* handle, HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output) {
  return BandCall(handle, "HTIF_DoConvertColor", band, output,
                  [&](HtModule& module) { return module.ConvertColor(band, output); });
}

uint32_t HTIF_DoHalftone(void* handle, HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output) {
  return BandCall(handle, "HTIF_DoHalftone", band, output,
                  [&](HtModule& module) { return module.Halftone(band, output); });
}

// Both Remaind functions appear in the trace under one name. This one flushes without a new band,
// the stacked one below runs ConvertColor on a band.
uint32_t HTIF_RemaindNormal(void* handle, HTIF_DO_OUTPUT* output) {
  return Call(
      handle, "HTIF_Remaind", [&](HtModule& module) { return module.Flush(output); }, kNothing,
      [&](ApiLog& log) { log.Record(output); });
}

// The band is used by the work but not recorded, unlike in HTIF_DoConvertColor, which makes the
// same module call.
uint32_t HTIF_RemaindStacked(void* handle, HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output) {
  return Call(
      handle, "HTIF_Remaind", [&](HtModule& module) { return module.ConvertColor(band, output); }, kNothing,
      [&](ApiLog& log) { log.Record(output); });
}

uint32_t HTIF_EndPage(void* handle) {
  return Call(
      handle, "HTIF_EndPage", [](HtModule& module) { return module.EndPage(); }, kNothing, kNothing,
      QXHR_ERR_MEMORY);
}

// ---- Lines

uint32_t HTIF_GetVPosition(void* handle, int32_t* vPosition) {
  return Query(handle, "HTIF_GetVPosition", "pVPosition", vPosition,
               [](HtModule& module) { return module.position(); });
}

uint32_t HTIF_SetVPosition(void* handle, int32_t vPosition) {
  return Call(
      handle, "HTIF_SetVPosition", [&](HtModule& module) { return module.SetPosition(vPosition); },
      [&](ApiLog& log) { log.Number("vPosition", vPosition); });
}

uint32_t HTIF_GetUnprocessedLineNum(void* handle, uint32_t* num) {
  return Query(handle, "HTIF_GetUnprocessedLineNum", "pNum", num,
               [](HtModule& module) { return static_cast<uint32_t>(module.kept_lines()); });
}

uint32_t HTIF_GetProcessLine(void* handle, uint32_t* lineNum) {
  // The answer is a constant and doesn't depend on the module, but the call still needs a handle
  // to get through Guard and into a log.
  return Query(handle, "HTIF_GetProcessLine", "pLineNum", lineNum,
               [](HtModule&) { return uint32_t{qxhr::LinePair::kLines}; });
}

// ---- Sizes

uint32_t HTIF_GetInkBufferSize(void* handle, uint32_t* size, int32_t line, int32_t useInkNum) {
  return SizeQuery(handle, "HTIF_GetInkBufferSize", size, line, useInkNum,
                   [&](HtModule& module) { return module.InkBufferSize(size, line, useInkNum); });
}

uint32_t HTIF_GetOutputBufferSize(void* handle, uint32_t* size, int32_t line, int32_t useInkNum) {
  return SizeQuery(handle, "HTIF_GetOutputBufferSize", size, line, useInkNum,
                   [&](HtModule& module) { return module.OutputBufferSize(size, line, useInkNum); });
}

uint32_t HTIF_GetOutBufSizeInHtBuf(void* handle, uint32_t* size, uint32_t* lines) {
  return Call(
      handle, "HTIF_GetOutBufSizeInHtBuf",
      [&](HtModule& module) -> Result {
        // Both pointers are tested first, so a refusal writes neither. After that the line count
        // is set before the size is asked for, and stays set even if OutputBufferSize reports an
        // error.
        if (!size || !lines) return QXHR_ERR_PARAM;
        *lines = qxhr::LinePair::kLines;
        return module.OutputBufferSize(size, qxhr::LinePair::kLines, 0);
      },
      kNothing,
      [&](ApiLog& log) {
        log.Result("pSize", size);
        log.Result("pLineNum", lines);
      });
}

// The trace shows the next four under the name of the output's size.
uint32_t HTIF_GetInputBufferSize(void* handle, uint32_t* size, uint32_t line) {
  return SizeQuery(handle, "HTIF_GetOutputBufferSize", size, line, 0,
                   [&](HtModule& module) { return module.InputBufferSize(size, line); });
}

uint32_t HTIF_GetIntentBufferSize(void* handle, uint32_t* size, uint32_t line) {
  return SizeQuery(handle, "HTIF_GetOutputBufferSize", size, line, 0,
                   [&](HtModule& module) { return module.IntentBufferSize(size, line); });
}

uint32_t HTIF_GetCCCBufferSize(void* handle, uint32_t* size, uint32_t line) {
  return SizeQuery(handle, "HTIF_GetOutputBufferSize", size, line, 0,
                   [&](HtModule& module) { return module.MarkBufferSize(size, line); });
}

uint32_t HTIF_GetInputBufferExpansion(void* handle, uint32_t* expansion) {
  // The two zeros fill the trace's line and ink columns only; the module isn't given them.
  return SizeQuery(handle, "HTIF_GetOutputBufferSize", expansion, 0, 0,
                   [&](HtModule& module) { return module.InputExpansion(expansion); });
}

// ---- Inks

uint32_t HTIF_GetDoubleGamma(void* handle, int32_t count, int32_t* pDblg0, int32_t* pDblg255) {
  // The two table values are needed by the call below but not by this caller, so they land here
  // and are dropped. Mind the order: `count` comes second here and last there.
  int32_t table[2];
  return HTIF_GetDoubleGammaOrg(handle, &table[0], &table[1], pDblg0, pDblg255, count);
}

// The trace uses the short name for this function too and shows the last two values, not the table
// values.
uint32_t HTIF_GetDoubleGammaOrg(void* handle, int32_t* dgLut0, int32_t* dgLut255, int32_t* pDblg0,
                                int32_t* pDblg255, int32_t count) {
  return Call(
      handle, "HTIF_GetDoubleGamma",
      [&](HtModule& module) { return module.GetDoubleGamma(count, dgLut0, dgLut255, pDblg0, pDblg255); },
      kNothing,
      [&](ApiLog& log) {
        log.Result("pDblg0", pDblg0);
        log.Result("pDblg255", pDblg255);
      });
}

uint32_t HTIF_GetInkOrder(void* handle, uint32_t* inkNum, uint8_t** inkOrder) {
  return Call(
      handle, "HTIF_GetInkOrder",
      [&](HtModule& module) -> Result {
        // The caller gets a pointer to the bytes, not a copy of its own, and must not free it.
        if (!inkNum || !inkOrder) return QXHR_ERR_PARAM;
        *inkNum = static_cast<uint32_t>(module.ink_order().size());
        *inkOrder = module.ink_order().data();
        return 0;
      },
      kNothing,
      [&](ApiLog& log) {
        log.Result("pInkNum", inkNum);
        // The trace step also runs after a refusal, so the pointers are tested again before the
        // count and the bytes are read.
        if (inkNum && inkOrder && *inkNum > 0) log.Bytes("ppInkOrder", {*inkOrder, *inkNum});
      });
}

uint32_t HTIF_GetMsshtInfo(void* handle, uint32_t* mssht, uint32_t* headNum) {
  return Call(
      handle, "HTIF_GetMsshtInfo",
      [&](HtModule&) -> Result {
        // The answers are fixed at 0 and 1; the module isn't asked.
        if (!mssht || !headNum) return QXHR_ERR_PARAM;
        *mssht = 0;
        *headNum = 1;
        return 0;
      },
      kNothing,
      [&](ApiLog& log) {
        log.Result("pMssht", mssht);
        log.Result("pHeadNum", headNum);
      });
}

uint32_t HTIF_GetSlut(void* handle, uint32_t* size, void** slut) {
  return Call(
      handle, "HTIF_GetSlut", [&](HtModule& module) { return module.GetSlut(size, slut); }, kNothing,
      [&](ApiLog& log) {
        log.Result("size", size);
        log.Address("slut", slut);
      });
}

uint32_t HTIF_GetColorConvertData(void* handle, uint8_t* inkValues, void* sample) {
  // Goes to Guard directly instead of through Call and Run. That leaves out the trace lines, and
  // also the message that Run would write for a QxhrException.
  return qxhr::Guard<HtModule>(handle, QXHR_ERR_PARAM, [&](HtModule& module) {
    return module.GetColorConvertData(inkValues, static_cast<const uint8_t*>(sample));
  });
}
