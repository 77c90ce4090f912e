// The dumps of a page's rows: one an output group, or one a conversion where the host gets ink amounts. Pages
// in layers have one for every layer, group and ink.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "core/output/band_buffer.h"
#include "core/page/page_description.h"
#include "core/pipeline/dump_slot.h"

namespace qxhr {

class PageDumps {
 public:
  void StartJob(const CPRTInfoSet& store, const ApiTrace& trace);
  // `layers` 0: the page is not printed in layers.
  Result OpenPage(const HSCtrl& page, const CPRTInfoSet& store, size_t layers);
  Result WriteRows(const BandBufferList& rows, int32_t first_row);  // of the page, whose file begins there
  Result ClosePage();

 private:
  // Where a slot's rows stand in a band.
  struct Source {
    DumpSlot* slot = nullptr;
    size_t layer = 0;
    size_t record = 0;  // output group, or conversion
    int32_t ink = -1;   // -1: all
  };
  Result Open(const Source& source, const DumpSlot::Page& page);

  DumpSlot unused_;  // as the job's start leaves it
  std::map<std::string, DumpSlot> slots_;
  std::vector<Source> page_;
  bool ink_amounts_ = false;
};

}  // namespace qxhr
