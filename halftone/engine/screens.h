// Threshold screens, plain or coded in cells, and where each ink starts in its own.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "halftone/engine/resources.h"

namespace qxhr {

// How the bytes of a screen are to be read.
struct ScreenShape {
  int32_t width = 0;
  int32_t height = 0;
  int32_t x_shift = 0;  // at most one of the two is not 0
  int32_t y_shift = 0;
  int32_t entry_bits = 16;  // 12 or 16: bits of a matrix entry; cells hold 16-bit entries
  int32_t cell_width = 0;   // 0: a plain matrix
  int32_t cell_height = 0;
  bool operator==(const ScreenShape&) const = default;
};

struct ThresholdScreen : ScreenShape {
  ByteReader data;

  // width x height thresholds in rows, 0 to 4095.
  std::vector<uint16_t> Thresholds() const;
};

// Where each ink starts in its screen.
class PhaseTable {
 public:
  PhaseTable() = default;
  PhaseTable(ByteReader entries, int32_t count) : entries_(entries), count_(count) {}

  int32_t X(int32_t slot, int32_t width) const { return Phase(slot, width, 0); }
  int32_t Y(int32_t slot, int32_t height) const { return Phase(slot, height, 3); }

 private:
  int32_t Phase(int32_t slot, int32_t size, int32_t part) const;  // throws BadResource

  ByteReader entries_;
  int32_t count_ = 0;
};

// By slot, that is InkSetDefinition::dither_index. Slots with the same screen share the pointer.
struct ScreenSet {
  std::array<std::shared_ptr<const ThresholdScreen>, 32> screens;
  PhaseTable phases;
};

// Throws BadResource.
ScreenSet OZR_LoadScreenSet(EngineResourceCache& cache, int32_t dither_list_id, int32_t phase_list_id,
                            const InkSetDefinition& ink_set);

}  // namespace qxhr
