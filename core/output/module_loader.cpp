/*
 * Fills the tables of function pointers for three kinds of module from the exports of a library.
 * Each BindExports runs a Binder over the names and answers true only when the required ones were
 * all found, while an optional one that is missing just leaves a null pointer. The pointers are
 * good only as long as the library stays loaded.
 */
#include "core/output/module_loader.h"

namespace qxhr {
namespace {

// Keeps looking after a missing export, so that optional ones behind it are found as well.
class Binder {
 public:
  explicit Binder(const SharedLibrary& library) : library_(library) {}

  template <class Function>
  bool Find(Function& function, const char* name) {
    // Nothing compares the export's signature with the pointer's type, so the declaration in the
    // table must match it. A name that isn't found leaves null, even where a pointer stood before.
    function = reinterpret_cast<Function>(library_.Find(name));
    return function != nullptr;
  }
  template <class Function>
  void Need(Function& function, const char* name) {
    // The &= calls Find even when complete_ is already false; a && would skip it and leave the
    // pointer unset.
    complete_ &= Find(function, name);
  }
  bool complete() const { return complete_; }

 private:
  const SharedLibrary& library_;
  bool complete_ = true;
};

}  // namespace

bool BindExports(const SharedLibrary& library, HalftoneFunctions& functions) {
  Binder bind(library);
  bind.Need(functions.Initialize, "HTIF_Initialize");
  bind.Need(functions.StartPage, "HTIF_StartPage");
  bind.Need(functions.GetInkBufferSize, "HTIF_GetInkBufferSize");
  bind.Need(functions.GetOutputBufferSize, "HTIF_GetOutputBufferSize");
  bind.Need(functions.GetVPosition, "HTIF_GetVPosition");
  bind.Need(functions.SetVPosition, "HTIF_SetVPosition");
  bind.Need(functions.GetUnprocessedLineNum, "HTIF_GetUnprocessedLineNum");
  bind.Need(functions.DoConvertColor, "HTIF_DoConvertColor");
  bind.Need(functions.DoHalftone, "HTIF_DoHalftone");
  bind.Need(functions.RemaindNormal, "HTIF_RemaindNormal");
  bind.Need(functions.EndPage, "HTIF_EndPage");
  bind.Need(functions.Terminate, "HTIF_Terminate");
  bind.Need(functions.ReInitCheck, "HTIF_ReInitCheck");
  bind.Need(functions.GetColorConvertData, "HTIF_GetColorConvertData");
  bind.Need(functions.GetDoubleGamma, "HTIF_GetDoubleGamma");
  bind.Need(functions.GetDoubleGammaOrg, "HTIF_GetDoubleGammaOrg");
  bind.Need(functions.GetOutBufSizeInHtBuf, "HTIF_GetOutBufSizeInHtBuf");
  bind.Need(functions.GetProcessLine, "HTIF_GetProcessLine");
  // Optional: without it the result can still be true, so GetInkOrder needs a check for null
  // before a call.
  bind.Find(functions.GetInkOrder, "HTIF_GetInkOrder");
  bind.Need(functions.GetMsshtInfo, "HTIF_GetMsshtInfo");
  bind.Need(functions.RemaindStacked, "HTIF_RemaindStacked");
  bind.Need(functions.GetInputBufferSize, "HTIF_GetInputBufferSize");
  bind.Need(functions.GetInputBufferExpansion, "HTIF_GetInputBufferExpansion");
  bind.Need(functions.GetIntentBufferSize, "HTIF_GetIntentBufferSize");
  bind.Need(functions.GetCCCBufferSize, "HTIF_GetCCCBufferSize");
  bind.Need(functions.GetSlut, "HTIF_GetSlut");
  return bind.complete();
}

// All five are required here, so once this answers true none of them is null.
bool BindExports(const SharedLibrary& library, NozzleMapFunctions& functions) {
  Binder bind(library);
  bind.Need(functions.Initialize, "NMIF_Initialize");
  bind.Need(functions.DoNozzleMap, "NMIF_DoNozzleMap");
  bind.Need(functions.MoveDown, "NMIF_MoveDown");
  bind.Need(functions.Terminate, "NMIF_Terminate");
  bind.Need(functions.Flush, "NMIF_Flush");
  return bind.complete();
}

bool BindExports(const SharedLibrary& library, InkFunctions& functions) {
  Binder bind(library);
  bind.Need(functions.CreateInstance, "VlCreateInstance");
  bind.Need(functions.DeleteInstance, "VlDeleteInstance");
  bind.Need(functions.StartJob, "VlStartJob");
  bind.Need(functions.EndJob, "VlEndJob");
  bind.Need(functions.StartPage, "VlStartPage");
  bind.Need(functions.EndPage, "VlEndPage");
  bind.Need(functions.SetValue, "VlSetValue");
  bind.Need(functions.GetValue, "VlGetValue");
  bind.Need(functions.AddDotCount, "VlAddDotCount");
  // A library without a repeat mode is accepted too. The two are looked up separately, so one may
  // be null and the other not.
  bind.Find(functions.StartRepeatMode, "VlStartRepeatMode");
  bind.Find(functions.EndRepeatMode, "VlEndRepeatMode");
  return bind.complete();
}

}  // namespace qxhr
