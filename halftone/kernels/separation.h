// The separation kernels: one line pair of RGB or CMYK pixels into ink planes, through a dithered look-up in
// a colour table. The converter (converter.h) picks one per job and calls it per line pair; the grey and
// device-ink line kernels stand here too. Kernels keep nothing between calls and allocate nothing.
#pragma once

#include <array>
#include <cstdint>

#include "halftone/kernels/ink_planes.h"
#include "halftone/kernels/records.h"

namespace qxhr {

// What the kernels read of a colour table; the colour set-up builds it once per job. `n` is the ink count, a
// node is (n + 3) / 4 words in PackQuads8 order for 8-bit planes, (n + 1) / 2 words of two 16-bit inks, low
// half first, for 16-bit planes. RGB has 64 nodes an axis, CMYK 32; the last channel runs fastest.
struct SepLut {
  const uint32_t* node_table = nullptr;
  std::array<int32_t, 256> axis_map{};                 // input value -> grid coordinate, 8 (16) fraction bits
  std::array<int32_t, 256> gradation{};                // ink value -> amount, 65280 = full ink
  std::array<int32_t, 257> inverse_gradation{};        // amount / 256 -> ink value * 32; never falls
  std::array<int32_t, kMaxPlanes> threshold_levels{};  // light-ink threshold of each plane, 0: none
};

inline constexpr int kLutClasses = 64;
using SepLutSet = std::array<const SepLut*, kLutClasses>;  // by intent class; missing ones repeat class 0

// 256 packed ink combinations (like nodes) for pixels that carry their inks directly.
using DirectInkTable = const uint32_t*;

enum IntentBit : uint32_t {
  kIntentDirect = 0x04,       // inks come from the DirectInkTable
  kIntentKeepBlank = 0x10,    // the blank rule leaves this pixel alone
  kIntentSecondLevels = 0x40  // halftoned by the plane's second dot-level table
};

// Input of one call: one or two lines (one line: line 1 repeats line 0), pixels `first` to `end` - 1.
struct LinePairInput {
  int32_t pixel_offset = 0;                       // samples from pixel to pixel
  int32_t element_size = 1;                       // bytes a sample
  int32_t h_expansion = 1;                        // output pixels a pixel; 0x20001: one for two
  const uint8_t* const* channel_lines = nullptr;  // channels of line 0, then of line 1, at pixel 0
  std::array<const uint8_t*, 2> intent_lines{};   // at pixel 0; a zero word without an intent plane
  int32_t intent_offset = 0;                      // 0: no intent plane
  int32_t first = 0;
  int32_t end = 0;
};

struct SeparationCall {
  const SepLutSet* luts = nullptr;  // entries 0 and 1 are read
  DirectInkTable direct_inks = nullptr;
  const BlackGenParams* black_generation = nullptr;
  InkPlaneBuffer* planes = nullptr;
  uint32_t seed = 0;  // GetLineSeed of the line pair
  LinePairInput input;
};

using SeparationKernel = void (*)(const SeparationCall& call);

struct SeparationKernelRow {
  int32_t ink_count;                  // -1 ends the table
  SeparationKernel same_line_kernel;  // both lines are one, even expansion
  SeparationKernel general_kernel;
  SeparationKernel ratio_kernel;  // half width
};
using SeparationKernelTable = const SeparationKernelRow*;

extern const SeparationKernelTable SepTableRgb8, SepTableRgb8Direct;
extern const SeparationKernelTable SepTableRgb8Thresh, SepTableRgb8ThreshDirect;
extern const SeparationKernelTable SepTableRgb8BlackGen;
extern const SeparationKernelTable SepTableCmyk8, SepTableCmyk8Direct;
extern const SeparationKernelTable SepTableCmyk8Blank, SepTableCmyk8BlankDirect;
extern const SeparationKernelTable SepTableCmyk8Thresh, SepTableCmyk8ThreshDirect;
extern const SeparationKernelTable SepTableCmyk8ThreshBlank, SepTableCmyk8ThreshBlankDirect;
extern const SeparationKernelTable SepTableRgb16, SepTableRgb16Direct;
extern const SeparationKernelTable SepTableCmyk16, SepTableCmyk16Direct;

void SepKernelNoop(const SeparationCall& call);

struct SeparationKernelPair {
  SeparationKernel different_lines = nullptr;
  SeparationKernel same_lines = nullptr;
};
// Returns 1, with an empty entry, when the table has no kernel for the ink count and expansion; else 0.
int32_t FindKernelPair(SeparationKernelPair* pair, int32_t ink_count, int32_t h_expansion,
                       SeparationKernelTable table);

// RGB to one grey plane.
using GreyLineKernel = void (*)(InkPlaneBuffer& planes, const LinePairInput& input);
struct GreyKernels {
  GreyLineKernel same_line_kernel;
  GreyLineKernel general_kernel;
};
extern const GreyKernels GreyKernels8, GreyKernels16;

// Device inks: each channel into its plane. `mono` 1: 16-bit samples are never normalised.
struct DeviceInkCall {
  int32_t ink_count = 0;
  int32_t same_lines = 0;
  int32_t mono = 0;
  InkPlaneBuffer* planes = nullptr;
  LinePairInput input;  // ink_count channels a line, null ones allowed
};
void DeviceInkKernel(const DeviceInkCall& call);

// Ink counts that device-ink jobs exist for.
inline constexpr int32_t DeviceInkTable[] = {1, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16};
inline constexpr int32_t DeviceInkTableMono[] = {6, 7, 8, 10, 11, 12};

}  // namespace qxhr
