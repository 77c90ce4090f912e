// How much of each dot size an ink prints at each input level. The records come from the job's dot models,
// are bent to the ink's target curve (calibration, printer identification, duty) and finished for the
// halftoning kernels once per job.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "halftone/engine/context.h"
#include "halftone/kernels/screening.h"

namespace qxhr {

inline constexpr int kLevels = 256;
inline constexpr int kMaxDotSizes = 6;
inline constexpr int32_t kFullCoverage = 4080;

// Total ink (amounts x dot weights) by input level; a base curve never falls.
using LevelCurve = std::array<int32_t, kLevels>;

// The curve at a position in 1/256 levels; beyond the last level it goes on with its last slope.
int64_t EvaluateCurve(const LevelCurve& curve, int64_t position);

// The position where the curve reaches `value`. The search starts at level `hint`, which decides between the
// last level and a place just before it: callers pass the level of the result before, 0 at first.
int64_t InvertCurve(const LevelCurve& curve, int64_t value, int64_t hint);

struct DotLevelRecord {
  int32_t ink_code = 0;
  int32_t size_count = 0;                      // dot sizes: 1 to kMaxDotSizes
  std::array<int32_t, kMaxDotSizes> weight{};  // relative ink of one dot, never falling
  std::vector<int32_t> amounts;                // a row of size_count amounts per level, 4080 = full coverage
  LevelCurve base{};                           // total ink of the amounts
  LevelCurve target{};                         // the total that the job asks for
  int32_t duty = kFullDuty;                    // what the target holds of the ink's duty
  DoubleGamma dec, sml;

  bool SameShape(const DotLevelRecord& other) const {
    return size_count == other.size_count && weight == other.weight;
  }
};

struct DotLevelSet {
  bool cumulative = false;           // kernels read amounts summed from the largest size down
  std::vector<DotLevelRecord> inks;  // by ink index
};

// Throws BadResource for a dot model that cannot be used. `apply_duty`: the job's duty values are percentages
// per ink, not one factor for the colour table.
DotLevelSet BuildDotLevelSet(const EngineJob& job, const HalftoneContext& context, const DotModelSet& model,
                             const ColorLutRecord& lut, bool apply_duty);

// For every input level the place in the amounts (1/256 levels) that holds the target's total.
std::vector<int32_t> LevelPositions(const DotLevelRecord& record);

// The record's amounts, bent so that their totals follow the target curve.
std::vector<int32_t> ResampleDotLevels(const DotLevelRecord& record);

// The first of the at most three dot sizes that a code of the halftone order prints: two layers share the
// sizes of an ink that has more. The second one prints sizes 1 to 3, the first one what is above them.
inline int FirstDotSize(const EngineJob& job, int32_t halftone_code, int32_t size_count) {
  return size_count > 3 && job.ink_set.HalftoneLayer(halftone_code) == 0 ? 3 : 0;
}

// The input level whose bent amounts hold the ink that the record holds at `level`.
int32_t MapLevelThroughTables(const DotLevelRecord& record, int32_t level);

// What bends the levels of a grey job: rows of ink amounts (65280 = full) by grey level.
struct GreyLut {
  std::vector<int32_t> rows;
  size_t inks = 0;
};

// The table that the kernels read for one code of the halftone order: 256 rows for 8-bit planes, 65536 for
// 16-bit ones, of at most three sizes. `grey` is null but for grey jobs. Without `bend` the amounts are the
// dot model's own, whatever the target asks for.
std::vector<int32_t> FinishDotLevels(const EngineJob& job, const DotLevelSet& set, int32_t halftone_code,
                                     int32_t sample_size, bool round_steps, const GreyLut* grey,
                                     bool bend = true);

// The same for a printer that halftones by itself: 256 rows, and what a dot weighs.
struct PrinterDots {
  std::vector<int32_t> weights;  // by size: 1 to 3
  std::vector<int32_t> amounts;  // a row of all sizes per level
  bool operator==(const PrinterDots&) const = default;
};
PrinterDots DotsForPrinter(const EngineJob& job, const DotLevelSet& set, int32_t halftone_code,
                           const GreyLut* grey, bool bend);

}  // namespace qxhr
