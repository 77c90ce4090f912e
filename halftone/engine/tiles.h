// The threshold tiles that the halftoning kernels compare against, made from a job's screens: one per
// distinct screen, and for every ink the place where it starts in its tile.
#pragma once

#include <memory>
#include <vector>

#include "halftone/engine/context.h"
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

}  // namespace qxhr
