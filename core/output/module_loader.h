// Binds the core's three modules at run time: loads a library by path and looks its exports up by name. The
// library stays loaded as long as its loader lives; its owner ends what it made in the module before that.
#pragma once

#include <optional>
#include <string>

#include "common/platform.h"
#include "qxhr/htif.h"
#include "qxhr/nmif.h"
#include "qxhr/vl.h"

namespace qxhr {

// Looks functions up by name. A table of a module's functions derives from it and names each one where it is
// declared.
class ModuleExports {
 public:
  // Holds a reference, so the library must outlive the table; ModuleLoader's member order sees to
  // that.
  explicit ModuleExports(const SharedLibrary& library) : library_(library) {}
  // Stays true when only a Find came back null: a miss counts just for names looked up by Need.
  bool AreComplete() const { return complete_; }

 protected:
  // Converts to whatever function pointer type it initializes, so a table names the type just
  // once, by decltype. The cast can't check anything: the string and the function in decltype must
  // agree, or a call goes through the wrong signature.
  struct Address {
    void* address;
    template <class Function>
    operator Function*() const {
      return reinterpret_cast<Function*>(address);
    }
  };
  Address Find(const char* name) const { return {library_.Find(name)}; }  // null when the module lacks it
  // Doesn't stop at the first miss: that pointer is left null, the flag stays false from then on
  // and the remaining names are still looked up.
  Address Need(const char* name) {
    const Address found = Find(name);
    complete_ &= found.address != nullptr;
    return found;
  }

 private:
  const SharedLibrary& library_;
  // Set before the derived table's member initializers run, as bases are constructed first; those
  // may then clear it through Need.
  bool complete_ = true;
};

// Constructing a table does all its lookups, in the order of the members; a new export needs just
// its line here.
struct HalftoneFunctions : ModuleExports {
  using ModuleExports::ModuleExports;

  decltype(&HTIF_Initialize) Initialize = Need("HTIF_Initialize");
  decltype(&HTIF_StartPage) StartPage = Need("HTIF_StartPage");
  decltype(&HTIF_GetInkBufferSize) GetInkBufferSize = Need("HTIF_GetInkBufferSize");
  decltype(&HTIF_GetOutputBufferSize) GetOutputBufferSize = Need("HTIF_GetOutputBufferSize");
  decltype(&HTIF_GetVPosition) GetVPosition = Need("HTIF_GetVPosition");
  decltype(&HTIF_SetVPosition) SetVPosition = Need("HTIF_SetVPosition");
  decltype(&HTIF_GetUnprocessedLineNum) GetUnprocessedLineNum = Need("HTIF_GetUnprocessedLineNum");
  decltype(&HTIF_DoConvertColor) DoConvertColor = Need("HTIF_DoConvertColor");
  decltype(&HTIF_DoHalftone) DoHalftone = Need("HTIF_DoHalftone");
  decltype(&HTIF_RemaindNormal) RemaindNormal = Need("HTIF_RemaindNormal");
  decltype(&HTIF_EndPage) EndPage = Need("HTIF_EndPage");
  decltype(&HTIF_Terminate) Terminate = Need("HTIF_Terminate");
  decltype(&HTIF_ReInitCheck) ReInitCheck = Need("HTIF_ReInitCheck");
  decltype(&HTIF_GetColorConvertData) GetColorConvertData = Need("HTIF_GetColorConvertData");
  decltype(&HTIF_GetDoubleGamma) GetDoubleGamma = Need("HTIF_GetDoubleGamma");
  decltype(&HTIF_GetDoubleGammaOrg) GetDoubleGammaOrg = Need("HTIF_GetDoubleGammaOrg");
  decltype(&HTIF_GetOutBufSizeInHtBuf) GetOutBufSizeInHtBuf = Need("HTIF_GetOutBufSizeInHtBuf");
  decltype(&HTIF_GetProcessLine) GetProcessLine = Need("HTIF_GetProcessLine");
  // Find, not Need: a module without this export still loads, and the pointer is null then. Test
  // it before a call.
  decltype(&HTIF_GetInkOrder) GetInkOrder = Find("HTIF_GetInkOrder");
  decltype(&HTIF_GetMsshtInfo) GetMsshtInfo = Need("HTIF_GetMsshtInfo");
  decltype(&HTIF_RemaindStacked) RemaindStacked = Need("HTIF_RemaindStacked");
  decltype(&HTIF_GetInputBufferSize) GetInputBufferSize = Need("HTIF_GetInputBufferSize");
  decltype(&HTIF_GetInputBufferExpansion) GetInputBufferExpansion = Need("HTIF_GetInputBufferExpansion");
  decltype(&HTIF_GetIntentBufferSize) GetIntentBufferSize = Need("HTIF_GetIntentBufferSize");
  decltype(&HTIF_GetCCCBufferSize) GetCCCBufferSize = Need("HTIF_GetCCCBufferSize");
  decltype(&HTIF_GetSlut) GetSlut = Need("HTIF_GetSlut");
};

struct NozzleMapFunctions : ModuleExports {
  using ModuleExports::ModuleExports;

  decltype(&NMIF_Initialize) Initialize = Need("NMIF_Initialize");
  decltype(&NMIF_DoNozzleMap) DoNozzleMap = Need("NMIF_DoNozzleMap");
  decltype(&NMIF_MoveDown) MoveDown = Need("NMIF_MoveDown");
  decltype(&NMIF_Terminate) Terminate = Need("NMIF_Terminate");
  decltype(&NMIF_Flush) Flush = Need("NMIF_Flush");
};

struct InkFunctions : ModuleExports {
  using ModuleExports::ModuleExports;

  decltype(&VlCreateInstance) CreateInstance = Need("VlCreateInstance");
  decltype(&VlDeleteInstance) DeleteInstance = Need("VlDeleteInstance");
  decltype(&VlStartJob) StartJob = Need("VlStartJob");
  decltype(&VlEndJob) EndJob = Need("VlEndJob");
  decltype(&VlStartPage) StartPage = Need("VlStartPage");
  decltype(&VlEndPage) EndPage = Need("VlEndPage");
  decltype(&VlSetValue) SetValue = Need("VlSetValue");
  decltype(&VlGetValue) GetValue = Need("VlGetValue");
  decltype(&VlAddDotCount) AddDotCount = Need("VlAddDotCount");
  // Optional too, and looked up apart from its counterpart below: one may be there without the
  // other, so test both.
  decltype(&VlStartRepeatMode) StartRepeatMode = Find("VlStartRepeatMode");
  decltype(&VlEndRepeatMode) EndRepeatMode = Find("VlEndRepeatMode");
};

enum class ModuleLoad { kOk, kNoLibrary, kExportMissing };

// loader->DoHalftone(...): valid after Load answered kOk.
template <class Functions>
class ModuleLoader {
 public:
  ModuleLoad Load(const std::string& path) {
    // A library that is open already is kept and `path` is not looked at; such a call only repeats
    // the lookups. An empty path ends here without an attempt to open.
    if (!library_.IsOpen() && (path.empty() || !library_.Open(path))) return ModuleLoad::kNoLibrary;
    functions_.emplace(library_);
    return functions_->AreComplete() ? ModuleLoad::kOk : ModuleLoad::kExportMissing;
  }
  // Dereferences the optional without a test: after kNoLibrary on a fresh loader there is no table
  // to call through.
  const Functions* operator->() const { return &*functions_; }

 private:
  // Declared before functions_, because members are destroyed in reverse: the table that refers to
  // the library goes first.
  SharedLibrary library_;
  std::optional<Functions> functions_;
};

using HalftoneModuleLoader = ModuleLoader<HalftoneFunctions>;
using NozzleMapModuleLoader = ModuleLoader<NozzleMapFunctions>;
using InkModuleLoader = ModuleLoader<InkFunctions>;

}  // namespace qxhr
