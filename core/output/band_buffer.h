// A band's halftoned rows on their way from the halftone stage to the output object. The records only point
// at the rows; the stage owns them until its next band.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "qxhr/htif.h"

namespace qxhr {

// Bytes of one ink's row.
inline int32_t RowBytes(const HTIF_DO_OUTPUT& record) { return record.outputLineSize / record.inkNum; }

// Dots, or rows of them, that so many of an image's pixels become; 0 for an image without a resolution.
inline int32_t ToDots(int32_t pixels, int32_t resolution, int32_t image_resolution) {
  return image_resolution > 0 ? static_cast<int32_t>(int64_t{pixels} * resolution / image_resolution) : 0;
}

// One layer of the band.
struct BandGroupEntry {
  std::vector<HTIF_DO_OUTPUT> conversions;
  std::vector<HTIF_DO_OUTPUT> groups;  // record j holds output group (count - 1 - j)
};

struct BandBufferList {
  int32_t first_line = -1;  // page line of the first row; -1: not known
  int32_t line_count = 0;
  std::vector<BandGroupEntry> entries;  // one, or one per layer and a last one for the conversions

  std::span<const BandGroupEntry> layers() const {
    return std::span(entries).first(entries.size() > 1 ? entries.size() - 1 : entries.size());
  }

  // Keeps what is there; new records are zero.
  void ResizeGroupBuffers(size_t conversion_count, size_t group_count, size_t entry_count) {
    entries.resize(std::max<size_t>(entry_count, 1));
    for (BandGroupEntry& entry : entries) {
      entry.conversions.resize(conversion_count);
      entry.groups.resize(group_count);
    }
  }
};

}  // namespace qxhr
