// A job's screens, one per distinct screen, and for every ink the place where it starts in its own: as the
// tiles that the halftoning kernels compare against, and as plain tables for printers that halftone by
// themselves.
#pragma once

#include <memory>
#include <vector>

#include "halftone/engine/screens.h"
#include "halftone/kernels/screening.h"

namespace qxhr {

// A tile and its entries.
struct TileData {
  DitherTile tile;
  std::vector<uint16_t> entries;
};

struct DitherRecord {
  std::vector<std::shared_ptr<const TileData>> tiles;  // by ink index; inks of one screen share theirs
  std::vector<DitherOffset> offsets;                   // by ink index
};

// Throws BadResource for a screen that the kernels cannot walk.
DitherRecord BuildDitherSet(const EngineJob& job, const ScreenSet& screens);

struct PrinterScreen {
  int32_t width = 0;
  int32_t height = 0;
  int32_t x_shift = 0;
  int32_t y_shift = 0;
  std::vector<uint16_t> entries;  // in rows; with DitherOrderType 1 in pairs of rows, column by column
  bool operator==(const PrinterScreen&) const = default;
};

struct PrinterScreens {
  std::vector<PrinterScreen> tables;  // no two alike
  std::vector<size_t> index;          // into the tables, by position in the halftone order
  std::vector<DitherOffset> offsets;  // the same
};

// Throws BadResource.
PrinterScreens BuildPrinterScreens(const EngineJob& job, const ScreenSet& screens);

}  // namespace qxhr
