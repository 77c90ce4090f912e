// What a job's settings do to its colour tables before they are laid out for the kernels: gamma, brightness,
// contrast, saturation and colour strengths of RGB tables, the duty factor, and the tone of monochrome
// photos.
#pragma once

#include <cstdint>

#include "halftone/engine/colour_tables.h"
#include "halftone/engine/dot_levels.h"
#include "halftone/engine/grid.h"

namespace qxhr {

// All that a separation table is made from, besides its resource. Its builders see no more of the job, and
// instances share the tables of equal inputs.
struct SepLutInputs {
  int32_t mode;  // EngineMode
  int32_t dimensions;
  int32_t grid_size;  // nodes per axis that the kernels read
  int32_t ink_element;
  int32_t slut_table_type;
  int32_t output_type;
  int32_t intent_type;
  int32_t w_print_output;
  OZR_CPR_COLOR_ADJ color_adj;
  bool adjusts;  // false: only by the gamma
  DutyValues duty;
  int32_t set_kind;                     // InkSetDefinition, like the next one
  std::vector<int32_t> planes;          // plane_list
  std::vector<int32_t> node_positions;  // of the resource's list; empty: the engine's own
  bool operator==(const SepLutInputs&) const = default;

  bool is_monochrome() const { return output_type == 0; }
};

// CMYK tables stay as they are. `direct` may be null. Throws BadResource for values out of range.
template <class Sample>
void AdjustLutWork(const SepLutInputs& inputs, LutWorkTable<Sample>& table, DirectLutWork* direct);

// Scales the inks of an RGB table; a CMYK table keeps the factor for its inputs (RegridLut).
template <class Sample>
void ApplyDutyFactor(const SepLutInputs& inputs, LutWorkTable<Sample>& table, DirectLutWork* direct);

// 255 x (level / 255)^(ratio / 1000), by the printer's own integer logarithms.
int32_t GammaLevel(int32_t level, int32_t ratio);

// Tone, tint and ink limit of a monochrome photo's table of 256 rows.
void AdjustMonoPhoto(const EngineJob& job, const MonoToneTable& source, GreyLut& table);

}  // namespace qxhr
