// Halftoning by error diffusion, modulated by the ink's threshold tile. An engine keeps one EdPlaneSet for
// all its error-diffused inks and halftones a line pair of all of them in one call.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "halftone/kernels/screening.h"

namespace qxhr {

inline constexpr int kEdMargin = 30;  // error cells on either side of a line that carry noise

// One plane and line by the rule itself.
struct EdCall {
  uint8_t* out = nullptr;
  const uint8_t* row = nullptr;
  const uint8_t* intent_row = nullptr;  // or null
  int32_t* error_row = nullptr;         // cell of pixel 0; the row reaches kEdMargin cells beyond both ends
  int32_t error_step = 1;               // cell of pixel x at x * error_step
  LevelTables level_tables{};
  const DitherTile* tile = nullptr;
  DitherOffset tile_offset;
  const int32_t* threshold_tables = nullptr;  // three of 256 values; a full dot = 16320
  int32_t first = 0;
  int32_t count = 0;
  int32_t line = 0;  // source line number
};
using ErrorDiffusionKernel = void (*)(const EdCall& call);

struct EdKernelRow {
  int32_t smallest_level;  // first dot size in use, 0 to 2
  int32_t aspect_code;     // 0 ends the table
  ErrorDiffusionKernel kernel;
  int32_t bits;   // per pixel
  int32_t ratio;  // how the error spreads: EdRatio
};
using EdKernelTable = const EdKernelRow*;
extern const EdKernelTable EdTable1BitHt6, EdTable1BitHt5, EdTable2BitHt6, EdTable2BitHt5;

// The row of a plane; one bit per pixel is found by aspect alone. Null when there is none.
const EdKernelRow* FindEdKernel(int32_t bit_per_color, int32_t ht_type, int32_t smallest_level,
                                int32_t aspect_code);

// What a plane is halftoned by. Everything shown stays alive and unchanged until the next SetPlane.
struct EdPlaneTables {
  const EdKernelRow* kernel = nullptr;
  LevelTables level_tables{};
  const DitherTile* tile = nullptr;
  DitherOffset tile_offset;
  const int32_t* threshold_tables = nullptr;
};

struct EdLines {
  std::array<const uint8_t*, 2> intent_rows{};  // per line, or null
  int32_t first = 0;                            // span in samples, the same for all planes
  int32_t count = 0;
  int32_t lines = 1;  // 1 or 2
  int32_t line = 0;   // source line number of the first; the second is the next one
};
struct EdPlaneRows {  // of one plane; a line with a null pointer is left out
  std::array<const uint8_t*, 2> row{};
  std::array<uint8_t*, 2> out{};
};

constexpr int32_t kEdGroup = 4;  // planes whose errors lie side by side

class EdPlaneSet {
 public:
  EdPlaneSet(int32_t plane_count, int32_t row_length);
  ~EdPlaneSet();
  EdPlaneSet(EdPlaneSet&&) noexcept;
  EdPlaneSet& operator=(EdPlaneSet&&) noexcept;

  // Builds the plane's look-up tables (about a millisecond): once per job, not per line.
  void SetPlane(int32_t plane, const EdPlaneTables& tables);

  // The errors carried into the next line: pixel x's lies at x * kEdGroup, x from -kEdMargin to
  // row_length + kEdMargin - 1.
  int32_t* Errors(int32_t plane);

  // Halftones the lines of every plane: rows[p] belongs to plane p.
  void Halftone(const EdLines& lines, std::span<const EdPlaneRows> rows);

 private:
  struct Impl;
  std::unique_ptr<Impl> impl_;
};

}  // namespace qxhr
