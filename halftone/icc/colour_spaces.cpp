/*
 * Turns profile signatures into spaces, spaces into channel counts and sample orders, and format
 * codes into descriptions of a buffer's samples. Whether a format suits a space is mostly decided
 * by reducing both to a model and comparing the two. CheckBufferFormat builds on this and settles
 * that both codes are usable before it looks up how many samples their pixels need. The tables are
 * constants, so the functions share no changing state.
 */
#include "halftone/icc/colour_spaces.h"

#include "halftone/icc/error.h"
#include "halftone/icc/tags.h"

namespace qxhr::icc {
namespace {

struct NamedSpace {
  uint32_t signature;
  Space space;
};
constexpr NamedSpace kNamedSpaces[] = {
    {Signature("GRAY"), kGrey},         {Signature("RGB "), kRgb},
    {Signature("Lab "), kLab},          {Signature("XYZ "), kXyz},
    {Signature("CMYK"), kCmyk},         {Signature("Luv "), kThreeColours},
    {Signature("YCbr"), kThreeColours}, {Signature("Yxy "), kThreeColours},
    {Signature("HSV "), kThreeColours}, {Signature("HLS "), kThreeColours},
    {Signature("CMY "), kThreeColours},
};

constexpr std::array<uint8_t, 15> kInOrder = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14};

// Models 12 to 23 have four to fifteen colours, which is the model less 8. Models without a line
// of their own, such as 6 and 9, keep three samples in order.
constexpr std::array<ModelLayout, kModels> kLayouts = [] {
  std::array<ModelLayout, kModels> all{};
  for (auto& layout : all) layout = {3, 3, kInOrder, -1};
  all[kModelBgr] = {3, 3, {2, 1, 0}, -1};
  all[kModelArgb] = {4, 3, {1, 2, 3}, 0};
  all[kModelAbgr] = {4, 3, {3, 2, 1}, 0};
  all[kModelRgba] = {4, 3, {0, 1, 2}, 3};
  all[kModelBgra] = {4, 3, {2, 1, 0}, 3};
  all[kModelCmyk] = {4, 4, kInOrder, -1};
  all[kModelGrey] = {1, 1, kInOrder, -1};
  for (int8_t model = kModelFourColours; model < kModels; ++model) {
    const int8_t colours = static_cast<int8_t>(model - 8);
    all[model] = {colours, colours, kInOrder, -1};
  }
  return all;
}();

// Model and variant of the first format codes; from 34 on, every model from 12 has its three in a row.
struct FormatCode {
  int8_t model, variant;
};
constexpr FormatCode kFormats[] = {
    {0, 0}, {1, 0}, {2, 0}, {0, 1},  {0, 2}, {1, 1}, {1, 2}, {2, 1},  {2, 2},  {7, 0},  {7, 1}, {7, 2},
    {6, 0}, {6, 1}, {6, 2}, {10, 0}, {8, 0}, {3, 0}, {4, 0}, {5, 0},  {10, 1}, {10, 2}, {3, 1}, {3, 2},
    {4, 1}, {4, 2}, {5, 1}, {5, 2},  {9, 0}, {9, 1}, {9, 2}, {11, 0}, {11, 1}, {11, 2},
};
constexpr int32_t kNamedFormats = std::size(kFormats);
constexpr int32_t kGreyBytes = 15;

}  // namespace

Space SpaceOfSignature(uint32_t signature) {
  for (const NamedSpace& named : kNamedSpaces) {
    if (named.signature == signature) return named.space;
  }
  if ((signature & 0xFFFFFF) != (Signature("2CLR") & 0xFFFFFF)) return kNoSpace;
  const char digit = static_cast<char>(signature >> 24);  // the number of colours in hexadecimal
  if (digit >= '2' && digit <= '9') return static_cast<Space>(kTwoColours + digit - '2');
  // Counts back from F: 'A' gives 19 - 5 = 14, the space of ten colours.
  if (digit >= 'A' && digit <= 'F') return static_cast<Space>(kFifteenColours + digit - 'F');
  return kNoSpace;
}

int SpaceChannels(Space space) {
  if (space >= kTwoColours && space <= kFifteenColours) return space - kTwoColours + 2;
  // 5 lies between the two ranges and gets 0, like kNoSpace. The range test also guards the array
  // index.
  return space >= kGrey && space <= kCmyk ? std::array{1, 3, 3, 3, 4}[space] : 0;
}

const ModelLayout& LayoutOf(int32_t model) {
  return kLayouts[model >= 0 && model < kModels ? model : kModelRgb];
}

Model ModelOfSpace(Space space) {
  switch (space) {
    case kGrey:
      return kModelGrey;
    case kRgb:
    case kTwoColours:
    case kThreeColours:
      return kModelRgb;
    case kLab:
      return kModelLab;
    case kXyz:
      return kModelXyz;
    case kCmyk:
      return kModelCmyk;
    default:
      // Five colours, space 9, become model 9 - 8 + 12 = 13. What has no channels ends as
      // kNoModel.
      return SpaceChannels(space) ? static_cast<Model>(space - kFourColours + kModelFourColours) : kNoModel;
  }
}

std::optional<BufferSide> DescribeFormat(int32_t code) {
  if (code < 0 || code >= kNamedFormats + 3 * (kModels - kModelFourColours)) return std::nullopt;
  const int32_t further = code - kNamedFormats;
  // Code 40 is 6 past the table: model 12 + 6 / 3 = 14, six colours, and variant 6 % 3 = 0, bytes.
  const int32_t model = further < 0 ? kFormats[code].model : kModelFourColours + further / 3;
  const int32_t variant = further < 0 ? kFormats[code].variant : further % 3;
  // A code does not tell how far apart pixels lie, so samples is 0 here and not the default 3.
  return BufferSide{.bits = variant == kBytes ? 8 : 16, .model = model, .samples = 0, .variant = variant};
}

bool FormatFits(int32_t code, Space space) {
  const auto format = DescribeFormat(code);
  // ModelOfSpace gives two colours the RGB model, so they have to be turned away before models are
  // compared.
  if (!format || space == kTwoColours) return false;
  if (space == kRgb || space == kThreeColours) return format->model <= kModelBgra;
  // The exception goes one way: a space of four colours takes CMYK buffers, but CMYK does not take
  // those of model 12.
  return format->model == ModelOfSpace(space) || (format->model == kModelCmyk && space == kFourColours);
}

void CheckBufferFormat(const CMM_BUFFER_FORMAT& format, Space in, Space out, bool gamut_check) {
  const bool output_fits =
      gamut_check ? format.outputFormat == kGreyBytes : FormatFits(format.outputFormat, out);
  // Has to come before holds_pixel, which dereferences the result of DescribeFormat: codes that
  // pass here have a description, and so has kGreyBytes.
  if (!FormatFits(format.inputFormat, in) || !output_fits) throw CmmError(CMM_ERR_FORMAT);

  constexpr double kMostPixels = 9e10;
  constexpr int32_t kMostSamples = 16;
  const auto holds_pixel = [](int32_t samples, int32_t code) {
    return samples >= LayoutOf(DescribeFormat(code)->model).samples && samples <= kMostSamples;
  };
  // A pixel may take more samples than its layout needs, up to 16. The product is taken as a
  // double, so it cannot wrap round before it is compared.
  if (!holds_pixel(format.inputSamples, format.inputFormat) ||
      !holds_pixel(format.outputSamples, format.outputFormat) ||
      static_cast<double>(format.pixels) * format.rows > kMostPixels) {
    throw CmmError(CMM_ERR_GEOMETRY);
  }
}

}  // namespace qxhr::icc
