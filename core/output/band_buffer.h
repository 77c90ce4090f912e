// A band's halftoned rows on their way from the halftone stage to the output object. The records only point
// at the rows; the stage owns them until its next band.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "qxhr/htif.h"

namespace qxhr {

// Bytes of one ink's row.
inline int32_t RowBytes(const HTIF_DO_OUTPUT& record) { return record.outputLineSize / record.inkNum; }

// A plane for each ink, of rows that lie one behind the other.
struct InkRows {
  uint8_t* data = nullptr;  // the first ink's first row
  int32_t first_line = 0;   // on the page
  int32_t line_count = 0;
  int32_t line_bytes = 0;   // of one ink
  int64_t plane_bytes = 0;  // from one ink to the next
  int32_t ink_count = 0;    // 0: there are no rows
};

// What a band has for one printing of its rows.
struct BandLayer {
  std::vector<HTIF_DO_OUTPUT> conversions;
  std::vector<HTIF_DO_OUTPUT> groups;  // record j holds output group (count - 1 - j)
};

struct BandBufferList {
  int32_t first_line = -1;  // page line of the first row; -1: not known
  int32_t line_count = 0;
  std::vector<BandLayer> layers;

  // Keeps what is there; new records are zero.
  void ResizeGroupBuffers(size_t conversion_count, size_t group_count, size_t layer_count) {
    layers.resize(std::max<size_t>(layer_count, 1));
    for (BandLayer& layer : layers) {
      layer.conversions.resize(conversion_count);
      layer.groups.resize(group_count);
    }
  }

  // A layer's first record, for outputs that take one group.
  InkRows RowsOf(size_t layer) const {
    if (layer >= layers.size() || layers[layer].groups.empty()) return {};
    const HTIF_DO_OUTPUT& record = layers[layer].groups[0];
    if (record.inkNum <= 0) return {};
    return {record.outputData, first_line, line_count, RowBytes(record), record.inkOffset, record.inkNum};
  }
};

}  // namespace qxhr
