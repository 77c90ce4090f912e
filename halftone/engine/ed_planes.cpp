/*
 * Prepares one error-diffusion plane per ink and runs blocks of lines through them. The
 * constructor picks a kernel for each ink from the smallest dot it prints, the bit depth and the
 * shape of the printer's dots, and then starts the first page. Starting a page fills the error
 * rows with noise; each block then works on the errors that the block before left behind. Blocks
 * are therefore expected from top to bottom, and a jump down the page is bridged by halftoning the
 * block above first.
 */
#include "halftone/engine/ed_planes.h"

#include <algorithm>

#include "halftone/engine/error.h"

namespace qxhr {

namespace {

constexpr int32_t kNothingToDiffuse = 1520002;
constexpr int32_t kNoise = 16;
constexpr int32_t kSaltStep = 1031;

struct Breakpoint {
  int32_t level, threshold;
};
constexpr Breakpoint kPlainThresholds[] = {{0, 255},   {1, 0},     {16, 16},   {126, 159},
                                           {127, 160}, {160, 203}, {192, 245}, {200, 255},
                                           {224, 199}, {245, 214}, {254, 239}, {255, 0}};
constexpr Breakpoint kDotThresholds[] = {{0, -255}, {160, -255}, {192, -127}, {200, -95}, {224, 0}, {255, 0}};
constexpr Breakpoint kThirdThresholds[] = {{0, 255},   {1, 0},     {126, 125}, {127, 127},
                                           {245, 214}, {254, 239}, {255, 0}};

// Straight lines between the breakpoints, rounded away from zero, in 1/64 of a level.
template <size_t N>
constexpr void Draw(const Breakpoint (&points)[N], int32_t* out) {
  // The points must begin at level 0, end at 255 and rise strictly: the search for the next point
  // has no other stop, and two equal levels would divide by zero.
  size_t next = 1;
  for (int32_t i = 0; i < 256; ++i) {
    while (points[next].level < i) ++next;
    const auto [x0, y0] = points[next - 1];
    const auto [x1, y1] = points[next];
    // Level 8 of the plain table lies between {1, 0} and {16, 16}: the sum is 16 x 7 = 112, half
    // is 7, and 119 / 15 = 7 gives 448.
    const int32_t sum = y0 * (x1 - i) + y1 * (i - x0), half = (x1 - x0) / 2;
    out[i] = (sum > 0 ? sum + half : sum - half) / (x1 - x0) * 64;
  }
}

constexpr std::array<int32_t, 768> ThresholdTables() {
  std::array<int32_t, 768> tables{};
  Draw(kPlainThresholds, &tables[0]);
  Draw(kDotThresholds, &tables[256]);
  Draw(kThirdThresholds, &tables[512]);
  return tables;
}
constexpr std::array<int32_t, 768> kThresholds = ThresholdTables();
static_assert(kThresholds[0] == 16320 && kThresholds[1] == 0 && kThresholds[255] == 0 &&
              kThresholds[256 + 200] == -6080 && kThresholds[512 + 127] == 8128);

// The printer's dots: 1 square, 2 and 3 two and four times as many across as down, 4 two times as many down.
int32_t AspectCode(int32_t across, int32_t down) {
  // Code 0 stands for a shape without a code. Ratios are cut to whole numbers: 1200 across and 600
  // down give 2, 1800 and 600 give 0, and 600 and 900 still count as square.
  if (across < 1 || down < 1) return 0;
  if (across > down) return across / down == 2 ? 2 : across / down == 4 ? 3 : 0;
  return down / across == 1 ? 1 : down / across == 2 ? 4 : 0;
}

// The first of three dot sizes that the ink prints at any level; 3 when it prints none.
int32_t SmallestLevel(const DotLevelSet& set, size_t ink) {
  const DotLevelRecord& record = set.inks[ink];
  int32_t smallest = 3;
  // Amounts lie in rows of `size_count`, so the remainder is the dot size. Starting from 3 also
  // means that an ink with nothing but larger sizes counts as printing none.
  for (size_t i = 0; i < record.amounts.size(); ++i)
    if (record.amounts[i] != 0) smallest = std::min(smallest, static_cast<int32_t>(i % record.size_count));
  return smallest;
}

}  // namespace

EdPlanes::EdPlanes(const EngineJob& job, const OzrResourceSet& set, std::span<const InkPlaneTables> inks,
                   int32_t row_length)
    : planes_(static_cast<int32_t>(inks.size()), row_length), row_length_(row_length) {
  const OZR_CPR_HALFTONE& halftone = job.halftone;
  const int32_t aspect = AspectCode(halftone.h_resolution, halftone.v_resolution);
  bool any = false;
  for (size_t k = 0; k < inks.size(); ++k) {
    const InkPlaneTables& ink = inks[k];
    const auto index = static_cast<size_t>(job.ink_set.InkIndex(ink.code));
    int32_t smallest = SmallestLevel(set.levels, index);
    // The ink may print from either level set, so its kernel has to suit the smaller first dot of
    // the two.
    if (set.black_levels) smallest = std::min(smallest, SmallestLevel(*set.black_levels, index));
    const EdKernelRow* kernel =
        smallest < 3 ? FindEdKernel(halftone.bit_per_color, halftone.ht_type, smallest, aspect) : nullptr;
    // Added even for an ink without a kernel, so that an index means the same plane here and in
    // `planes_`.
    salts_.push_back(ink.code);
    if (kernel)
      planes_.SetPlane(
          static_cast<int32_t>(k),
          {kernel, {ink.levels.data(), ink.levels.data()}, &ink.tile->tile, ink.offset, kThresholds.data()});
    any |= kernel != nullptr;
    complete_ &= kernel != nullptr;
  }
  // Refused only when no ink has a kernel. If just some lack one, the object is built, but
  // `complete_` is false and `Halftone` declines every block.
  if (!any) Refuse(kNothingToDiffuse);
  StartPage();
}

void EdPlanes::StartPage() {
  next_line_ = 0;
  for (size_t k = 0; k < salts_.size(); ++k) {
    SeedRecord state;
    // The ink's code goes into the seed, so that inks with different codes do not start from the
    // same salt.
    uint32_t drawn = GetLineSeed(&state, kSaltStep * static_cast<uint32_t>(salts_[k]));
    int32_t* errors = planes_.Errors(static_cast<int32_t>(k));
    for (int32_t x = -kEdMargin; x < row_length_ + kEdMargin; ++x) {
      const int32_t bit = (x + kEdMargin) % 32;
      // One drawn word serves 32 positions, a bit each, so a new one is due at every 32nd position
      // but the first, which uses the seed's own word.
      if (bit == 0 && x != -kEdMargin) drawn = NextNoise(drawn);
      errors[x * kEdGroup] = (drawn >> bit & 1) != 0 ? kNoise : -kNoise;
    }
  }
}

// Returns false, with rows and errors untouched, when an ink has no kernel.
bool EdPlanes::Halftone(const EdLines& lines, std::span<const EdPlaneRows> rows) {
  if (!complete_) return false;
  if (lines.line != next_line_ && lines.line >= lines.lines) {
    EdLines above = lines;
    above.line -= above.lines;
    planes_.Halftone(above, rows);  // for the errors: the real dots replace these
  }
  planes_.Halftone(lines, rows);
  next_line_ = lines.line + lines.lines;
  return true;
}

}  // namespace qxhr
