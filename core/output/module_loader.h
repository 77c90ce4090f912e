// Binds the core's three modules at run time: loads a library by path and looks its exports up by name. The
// library stays loaded as long as its loader lives; its owner ends what it made in the module before that.
#pragma once

#include <string>

#include "common/platform.h"
#include "qxhr/htif.h"
#include "qxhr/nmif.h"
#include "qxhr/vl.h"

namespace qxhr {

struct HalftoneFunctions {
  decltype(&HTIF_Initialize) Initialize = nullptr;
  decltype(&HTIF_StartPage) StartPage = nullptr;
  decltype(&HTIF_GetInkBufferSize) GetInkBufferSize = nullptr;
  decltype(&HTIF_GetOutputBufferSize) GetOutputBufferSize = nullptr;
  decltype(&HTIF_GetVPosition) GetVPosition = nullptr;
  decltype(&HTIF_SetVPosition) SetVPosition = nullptr;
  decltype(&HTIF_GetUnprocessedLineNum) GetUnprocessedLineNum = nullptr;
  decltype(&HTIF_DoConvertColor) DoConvertColor = nullptr;
  decltype(&HTIF_DoHalftone) DoHalftone = nullptr;
  decltype(&HTIF_RemaindNormal) RemaindNormal = nullptr;
  decltype(&HTIF_EndPage) EndPage = nullptr;
  decltype(&HTIF_Terminate) Terminate = nullptr;
  decltype(&HTIF_ReInitCheck) ReInitCheck = nullptr;
  decltype(&HTIF_GetColorConvertData) GetColorConvertData = nullptr;
  decltype(&HTIF_GetDoubleGamma) GetDoubleGamma = nullptr;
  decltype(&HTIF_GetDoubleGammaOrg) GetDoubleGammaOrg = nullptr;
  decltype(&HTIF_GetOutBufSizeInHtBuf) GetOutBufSizeInHtBuf = nullptr;
  decltype(&HTIF_GetProcessLine) GetProcessLine = nullptr;
  decltype(&HTIF_GetInkOrder) GetInkOrder = nullptr;  // may be missing
  decltype(&HTIF_GetMsshtInfo) GetMsshtInfo = nullptr;
  decltype(&HTIF_RemaindStacked) RemaindStacked = nullptr;
  decltype(&HTIF_GetInputBufferSize) GetInputBufferSize = nullptr;
  decltype(&HTIF_GetInputBufferExpansion) GetInputBufferExpansion = nullptr;
  decltype(&HTIF_GetIntentBufferSize) GetIntentBufferSize = nullptr;
  decltype(&HTIF_GetCCCBufferSize) GetCCCBufferSize = nullptr;
  decltype(&HTIF_GetSlut) GetSlut = nullptr;
};

struct NozzleMapFunctions {
  decltype(&NMIF_Initialize) Initialize = nullptr;
  decltype(&NMIF_DoNozzleMap) DoNozzleMap = nullptr;
  decltype(&NMIF_MoveDown) MoveDown = nullptr;
  decltype(&NMIF_Terminate) Terminate = nullptr;
  decltype(&NMIF_Flush) Flush = nullptr;
};

struct InkFunctions {
  decltype(&VlCreateInstance) CreateInstance = nullptr;
  decltype(&VlDeleteInstance) DeleteInstance = nullptr;
  decltype(&VlStartJob) StartJob = nullptr;
  decltype(&VlEndJob) EndJob = nullptr;
  decltype(&VlStartPage) StartPage = nullptr;
  decltype(&VlEndPage) EndPage = nullptr;
  decltype(&VlSetValue) SetValue = nullptr;
  decltype(&VlGetValue) GetValue = nullptr;
  decltype(&VlAddDotCount) AddDotCount = nullptr;
  decltype(&VlStartRepeatMode) StartRepeatMode = nullptr;  // may be missing
  decltype(&VlEndRepeatMode) EndRepeatMode = nullptr;      // may be missing
};

enum class ModuleLoad { kOk, kNoLibrary, kExportMissing };

// Looks every function up; false when one is missing that must be there.
bool BindExports(const SharedLibrary& library, HalftoneFunctions& functions);
bool BindExports(const SharedLibrary& library, NozzleMapFunctions& functions);
bool BindExports(const SharedLibrary& library, InkFunctions& functions);

// loader->DoHalftone(...): valid after Load answered kOk.
template <class Functions>
class ModuleLoader {
 public:
  ModuleLoad Load(const std::string& path) {
    if (!library_.IsOpen() && (path.empty() || !library_.Open(path))) return ModuleLoad::kNoLibrary;
    return BindExports(library_, functions_) ? ModuleLoad::kOk : ModuleLoad::kExportMissing;
  }
  const Functions* operator->() const { return &functions_; }

 private:
  SharedLibrary library_;
  Functions functions_;
};

using HalftoneModuleLoader = ModuleLoader<HalftoneFunctions>;
using NozzleMapModuleLoader = ModuleLoader<NozzleMapFunctions>;
using InkModuleLoader = ModuleLoader<InkFunctions>;

}  // namespace qxhr
