// The table block: what a printer that halftones by itself makes its dots with. Its chunks of {tag, length,
// body} hold the colour table, every ink's dot sizes and the screens. Built at the start of a kModeSlut job.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "halftone/engine/colour_setup.h"

namespace qxhr {

struct Slut {
  std::vector<uint8_t> block;
  OZR_CPR_SLUT_GENERAL_VALUE summary;
};

// How a printer corrects one dot size by what was measured of its own nozzles.
struct SizeCorrection {
  std::vector<int32_t> places;     // of the measured values, up to four
  std::array<int32_t, 4> segment;  // x1, y1, x2, y2: measured value to correction
};

// What one code of the output order prints with; an ink's second layer has its own.
struct SlutInk {
  int32_t code = 0;
  PrinterDots dots;
  std::vector<int32_t> level_positions;     // as LevelPositions tells them
  std::vector<SizeCorrection> corrections;  // by size; empty when the resources lack a part of them
  DoubleGamma dec;
  int32_t duty = kFullDuty;
};

struct SlutTables {
  std::vector<SlutInk> inks;  // in output order
  int32_t place_size = 1;     // bytes of a SizeCorrection's place
  bool cumulative = false;    // the amounts are sums, from the largest size down
  PrinterScreens screens;
};

// Both throw BadResource for what the block has no form for.
Slut OZR_CreateSlut(const EngineJob& job, const HalftoneContext& context, const OzrResourceSet& set);
Slut OZR_SerializeSlut(const EngineJob& job, const OzrResourceSet& set, const SlutTables& tables);

}  // namespace qxhr
