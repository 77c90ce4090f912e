// The engine's small vocabularies: colour spaces of profiles and stages, colour models of pixel buffers, and
// the codes with which a caller names a buffer's samples. Tables without state.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "halftone/icc/cmm.h"

namespace qxhr::icc {

enum Space : int32_t {
  kNoSpace = -1,
  kGrey = 0,
  kRgb = 1,
  kLab = 2,
  kXyz = 3,
  kCmyk = 4,
  kTwoColours = 6,
  kThreeColours = 7,  // also Luv, YCbr, Yxy, HSV, HLS and CMY
  kFourColours = 8,
  kFifteenColours = 19  // five to fifteen colours are 9 to 19
};
constexpr size_t kMaxChannels = 16;  // no space has more than 15

Space SpaceOfSignature(uint32_t signature);  // as it stands in a profile's header; "RGB " is 0x52474220
int SpaceChannels(Space space);              // 0 for what is no space

constexpr bool IsPcs(Space space) { return space == kLab || space == kXyz; }
// Colours pass from one to the other as they are, or by a formula.
constexpr bool SpacesMeet(Space a, Space b) { return a == b || (IsPcs(a) && IsPcs(b)); }

// How the samples of a pixel are ordered.
enum Model : int32_t {
  kNoModel = -1,
  kModelRgb = 0,
  kModelBgr = 1,
  kModelArgb = 2,  // 2 to 5 hold an alpha or pad sample beside three colours
  kModelAbgr = 3,
  kModelRgba = 4,
  kModelBgra = 5,
  kModelLab = 6,
  kModelCmyk = 7,
  kModelXyz = 9,
  kModelGrey = 10,
  kModelFourColours = 12,
  kModels = 24
};
struct ModelLayout {
  int8_t samples;                 // a pixel
  int8_t channels;                // of them that carry colour
  std::array<uint8_t, 15> order;  // sample of colour channel 0, 1, ...
  int8_t alpha;                   // its sample, or -1
};
const ModelLayout& LayoutOf(int32_t model);  // any number outside 0..23 counts as model 0
Model ModelOfSpace(Space space);             // the order of a space's own channels

enum Variant : int32_t { kBytes = 0, kBigEndianWords = 1, kWords = 2 };

// One side of a step's rows in memory.
struct BufferSide {
  int32_t bits = 8;  // a sample: 8 or 16
  int32_t model = kModelRgb;
  int32_t samples = 3;  // from one pixel to the next
  int32_t variant = kBytes;
};

// Bits, model and variant of a format code; nothing for codes outside 0..69.
std::optional<BufferSide> DescribeFormat(int32_t code);
bool FormatFits(int32_t code, Space space);

// Throws CMM_ERR_FORMAT or CMM_ERR_GEOMETRY unless the buffers suit a transform between the two spaces.
void CheckBufferFormat(const CMM_BUFFER_FORMAT& format, Space in, Space out, bool gamut_check);

}  // namespace qxhr::icc
