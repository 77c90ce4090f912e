// The error-diffused inks of a job: their kernels, their threshold tables and the errors that go from line to
// line. A page starts them with noise. Lines further down that don't follow the last ones are halftoned
// twice: first for errors that suit them.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "halftone/engine/colour_setup.h"
#include "halftone/kernels/diffusion.h"

namespace qxhr {

// What one ink is halftoned by, screened or diffused.
struct InkPlaneTables {
  int32_t code = 0;             // of the halftone order
  int32_t plane = 0;            // of the ink-plane buffer
  std::vector<int32_t> levels;  // finished dot levels
  std::shared_ptr<const TileData> tile;
  DitherOffset offset;
};

class EdPlanes {
 public:
  // `inks` must stay where they are. Throws BadResource when no ink can be diffused.
  EdPlanes(const EngineJob& job, const OzrResourceSet& set, std::span<const InkPlaneTables> inks,
           int32_t row_length);

  void StartPage();

  // rows[k] belongs to ink k. False when an ink has no kernel.
  bool Halftone(const EdLines& lines, std::span<const EdPlaneRows> rows);

 private:
  EdPlaneSet planes_;
  std::vector<int32_t> salts_;  // by ink: its code, so that no two inks share their noise
  int32_t row_length_;
  int32_t next_line_ = 0;
  bool complete_ = true;
};

}  // namespace qxhr
