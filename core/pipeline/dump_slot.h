// Writes one raster of every page to disk, for inspection: the rows as a RAW file, their layout as an INI
// file. Off unless the settings name a folder for image dumps.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "common/result.h"
#include "core/output/band_buffer.h"
#include "core/params/code_list.h"

namespace qxhr {

class ApiTrace;
class CPRTInfoSet;

class DumpSlot {
 public:
  // What the rows come from: an output group, or one conversion of the page.
  enum class Kind { kHead, kConversion };
  struct Page {
    Kind kind;
    int32_t index;  // of the conversion
    std::string name;
    int32_t resolution_x, resolution_y;
    int32_t width, height;  // pixels, lines
    int32_t bits;           // a pixel
    std::span<const int32_t> inks;
  };

  // At job start. The pages of a job are numbered from 1.
  void Reset(const CPRTInfoSet& store, const ApiTrace& trace);
  bool IsOn() const { return !prefix_.empty(); }
  Result OpenPage(const Page& page);
  // The rows of a band record, whose inks may stand in another order than the page's.
  Result WriteRows(const HTIF_DO_OUTPUT& rows);
  Result ClosePage();  // lines that never came are blank

 private:
  int64_t LineBytes() const { return int64_t{row_bytes_} * inks_.count; }

  std::string prefix_;  // of all files; empty: off
  std::string raw_path_;
  int32_t page_number_ = 0;
  int32_t height_ = 0;
  CodeList inks_;
  int32_t row_bytes_ = 0;  // of one ink
};

}  // namespace qxhr
