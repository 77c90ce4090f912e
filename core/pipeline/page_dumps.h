// The dumps of a page's rows: one an output group, or one a conversion where the host gets ink amounts.
#pragma once

#include <array>

#include "core/output/band_buffer.h"
#include "core/page/page_description.h"
#include "core/pipeline/dump_slot.h"

namespace qxhr {

class PageDumps {
 public:
  void StartJob(const CPRTInfoSet& store, const ApiTrace& trace);
  Result OpenPage(const HSCtrl& page, const CPRTInfoSet& store);
  Result WriteRows(const BandBufferList& rows);
  Result ClosePage();

 private:
  std::array<DumpSlot, kMaxConversions> slots_;
  bool ink_amounts_ = false;
};

}  // namespace qxhr
