// Fast error diffusion: four planes and two lines side by side, the second line some pixels behind, so that
// it always finds the first one's errors ready. Gives the dots and errors of the plain kernels.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "halftone/kernels/diffusion.h"
#include "halftone/kernels/ed_loop.h"
#include "halftone/kernels/tile_walk.h"

namespace qxhr {

// A plane's tile, levels and thresholds in the form that the lanes read.
class EdLaneTables {
 public:
  // Also fills the plane's kEdEntries `entries`: by input value, + 256 for each dot size of `tiles` that the
  // tile asks for (2 at most), + 1024 for the second level table.
  // False when the tables do not allow the form: levels that fall with the input or rise with the dot size,
  // and amounts above a full dot. The plain kernel serves such planes.
  bool Build(const EdPlaneTables& tables, int32_t* entries);

  const DitherTile* tile = nullptr;
  DitherOffset tile_offset;
  int32_t bits = 1;
  int32_t dot_code = 1;
  int32_t ratio = 0;
  ByteTiles tiles;                           // of the dot sizes from `dot_code` on
  std::array<uint16_t, 257> flat{}, near{};  // how many input values below this one can be kEdFlat or kEdNear
};

// Up to kEdGroup planes of one ratio, with all their rows given; `cells` is that of pixel 0.
struct EdGroupCall {
  std::array<const EdLaneTables*, kEdGroup> planes{};  // null: no plane
  std::array<EdPlaneRows, kEdGroup> rows{};
  const int32_t* entries = nullptr;  // kEdEntries of each plane; all idle where there is none
  const EdLines* lines = nullptr;
  int32_t* cells = nullptr;
};
void DiffuseGroup(const EdGroupCall& call, const EdLoops& loops);

}  // namespace qxhr
