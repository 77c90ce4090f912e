// Building the colour converter and running it over a line pair.
#include "halftone/kernels/converter.h"

#include <algorithm>
#include <iterator>

namespace qxhr {
namespace {

constexpr int32_t kLargestFactor = 0x10000;  // above, h_expansion is a ratio

constexpr int32_t kDeviceInkFirst = 101;  // input types: 101, 104 to 116
// Codes 102 and 103 lie in the gap and are no device inks.
constexpr bool IsDeviceInk(int32_t input_type) {
  return input_type == kDeviceInkFirst || (input_type >= 104 && input_type <= 116);
}

// The tests run in order. CMYK under a grey intent falls past the second one to the device-ink
// test, and whatever that turns down becomes kNone, which creation reports as kBadInputType.
ConverterKind ChooseKind(int32_t input_type, int32_t intent_type) {
  const bool grey = IsGreyIntent(intent_type);
  if (input_type == kInputRgb) return grey ? ConverterKind::kGrey : ConverterKind::kRgb;
  if (input_type == kInputCmyk && !grey) return ConverterKind::kCmyk;
  if (IsDeviceInk(input_type)) return grey ? ConverterKind::kMonoInk : ConverterKind::kDeviceInk;
  return ConverterKind::kNone;
}

bool HasSeparation(ConverterKind kind) { return kind == ConverterKind::kRgb || kind == ConverterKind::kCmyk; }

// `plain` ends up in the converter's `first` or is dropped for generated black; `direct` goes to
// `direct_stage` in both cases.
struct TablePair {
  SeparationKernelTable plain, direct;
};

// The order of the tests is the priority: blank counts for CMYK alone, threshold comes next, and
// `wide` is looked at last. A wide CMYK job with a threshold therefore gets SepTableCmyk8Thresh.
TablePair ChooseTables(bool cmyk, bool threshold, bool blank, bool wide) {
  if (cmyk && blank)
    return threshold ? TablePair{SepTableCmyk8ThreshBlank, SepTableCmyk8ThreshBlankDirect}
                     : TablePair{SepTableCmyk8Blank, SepTableCmyk8BlankDirect};
  if (threshold)
    return cmyk ? TablePair{SepTableCmyk8Thresh, SepTableCmyk8ThreshDirect}
                : TablePair{SepTableRgb8Thresh, SepTableRgb8ThreshDirect};
  if (wide)
    return cmyk ? TablePair{SepTableCmyk16, SepTableCmyk16Direct}
                : TablePair{SepTableRgb16, SepTableRgb16Direct};
  return cmyk ? TablePair{SepTableCmyk8, SepTableCmyk8Direct} : TablePair{SepTableRgb8, SepTableRgb8Direct};
}

bool SelectSeparationKernels(const OzrJobParams& params, const InkSetDefinition& inks,
                             ColorConverter& converter) {
  const bool cmyk = converter.kind == ConverterKind::kCmyk;
  // One word from 1 to 255 is enough to choose the threshold tables; 0 and values from 256 up do
  // not count.
  const bool threshold = std::any_of(params.threshold.begin(), params.threshold.end(),
                                     [](int32_t word) { return word >= 1 && word <= 255; });
  const TablePair tables = ChooseTables(cmyk, threshold, params.blank != 0, converter.ink_element != 1);
  const auto find = [&](SeparationKernelPair& pair, SeparationKernelTable table) {
    return FindKernelPair(&pair, converter.ink_count, converter.h_expansion, table) == 0;
  };

  // This is a copy because the black plane's entries are changed below, while the job's own
  // parameters stay as they are.
  converter.black_params = params.black_gen;
  if (cmyk || params.black_gen.gen_mode == -1)
    return find(converter.first, tables.plain) && find(converter.direct_stage, tables.direct);

  // A job that asks for generated black but has no such ink in its set gets no converter.
  const int32_t black = inks.PlaneIndex(kGeneratedBlackInk);
  if (black < 0) return false;
  converter.black_params.gen_plane = black;
  // ConvertBlackGenSample sums min(amount * rate, minimum) over all planes, the black one
  // included. With zeros here black adds min(0, 0) = 0, so its table value takes nothing from the
  // room that the other inks leave.
  converter.black_params.reduction_rate[black] = 0;
  converter.black_params.reduction_w_min[black] = 0;
  // `first` stays empty on this path, and RunSeparation takes that as the sign to use the black
  // generation pair.
  return find(converter.black_generation, SepTableRgb8BlackGen) &&
         find(converter.direct_stage, tables.direct);
}

bool SelectGreyKernels(ColorConverter& converter) {
  if (converter.h_expansion > kLargestFactor) return false;
  const GreyKernels& kernels = converter.ink_element == 1 ? GreyKernels8 : GreyKernels16;
  // The same-line kernel serves even expansions. With an odd one, such as 1 or 3, both pointers
  // hold the general kernel, so the caller can choose by `shared_row` without looking at the
  // expansion.
  converter.grey_different_lines = kernels.general_kernel;
  converter.grey_same_lines =
      converter.h_expansion % 2 != 0 ? kernels.general_kernel : kernels.same_line_kernel;
  return true;
}

// Nothing is stored here: OZR_ConvertLines calls DeviceInkKernel directly, so it is enough that
// the ink count is listed for the kind. Half width is refused, as it is for grey.
bool HasDeviceInkKernel(const ColorConverter& converter) {
  const auto lists = [&](const auto& counts) {
    return std::find(std::begin(counts), std::end(counts), converter.ink_count) != std::end(counts);
  };
  if (converter.h_expansion > kLargestFactor) return false;
  return converter.kind == ConverterKind::kMonoInk ? lists(DeviceInkTableMono) : lists(DeviceInkTable);
}

bool SelectKernels(const OzrJobParams& params, const InkSetDefinition& inks, ColorConverter& converter) {
  if (HasSeparation(converter.kind)) return SelectSeparationKernels(params, inks, converter);
  if (converter.kind == ConverterKind::kGrey) return SelectGreyKernels(converter);
  return HasDeviceInkKernel(converter);
}

// Counts the line pointers that the host gives per line. Grey takes three because ChooseKind makes
// it from RGB input; device inks bring one channel per ink.
int32_t ChannelCount(const ColorConverter& converter) {
  switch (converter.kind) {
    case ConverterKind::kRgb:
    case ConverterKind::kGrey:
      return 3;
    case ConverterKind::kCmyk:
      return 4;
    default:
      return converter.ink_count;
  }
}

bool MayConvert(const ColorConverter& converter, const ConvertCall& call) {
  if (call.v_size != 1 && call.v_size != 2) return false;
  // The sum is made in 64 bits, so a large offset plus size cannot wrap and slip under the limit.
  // An empty span passes.
  if (call.h_offset < 0 || call.h_size < 0 || int64_t{call.h_offset} + call.h_size > converter.h_size_max)
    return false;
  // At half width two input pixels go together, so a span must not begin or end inside a pair:
  // offset 2 with size 6 passes, offset 3 is refused.
  if (converter.h_expansion == kHalfExpansion && (call.h_offset % 2 != 0 || call.h_size % 2 != 0))
    return false;

  const auto all_given = [](const uint8_t* const* lines, int32_t count) {
    return lines && std::all_of(lines, lines + count, [](const uint8_t* line) { return line != nullptr; });
  };
  // For device inks a single channel pointer may be null, and only the array itself is required.
  // The other kinds need every pointer: two CMYK lines make 4 * 2 = 8.
  const bool may_miss_channels =
      converter.kind == ConverterKind::kDeviceInk || converter.kind == ConverterKind::kMonoInk;
  if (may_miss_channels ? !call.input_buffer
                        : !all_given(call.input_buffer, ChannelCount(converter) * call.v_size))
    return false;
  return converter.intent_offset == 0 || all_given(call.intent_data, call.v_size);
}

// The caller must have set `planes.shared_row` for this pair, since it decides between the two
// kernels at the end.
void RunSeparation(const ColorConverter& converter, InkPlaneBuffer& planes, SeedRecord& seed,
                   int32_t v_position, const LinePairInput& input) {
  SeparationCall call;
  call.luts = &converter.luts;
  call.direct_inks = converter.direct_inks;
  call.black_generation = &converter.black_params;
  call.planes = &planes;
  // Both lines of a pair share one seed: positions 6 and 7 both give number 3.
  call.seed = GetLineSeed(&seed, static_cast<uint32_t>(v_position / 2));
  call.input = input;

  // The direct stage needs both an intent plane and a direct ink table. Without either, `first`
  // serves, or black generation when `first` was left empty.
  const SeparationKernelPair* pair = &converter.first;
  if (converter.intent_offset != 0 && converter.direct_inks)
    pair = &converter.direct_stage;
  else if (!pair->different_lines)
    pair = &converter.black_generation;
  (planes.shared_row ? pair->same_lines : pair->different_lines)(call);
}

}  // namespace

std::optional<ColorConverter> OZR_CreateColorConverter(const OZR_CPR_IMAGE& image,
                                                       const OZR_CPR_HALFTONE& halftone,
                                                       const OzrJobParams& params,
                                                       const OZR_CPR_JOB_SETTING& setting,
                                                       const InkSetDefinition& inks, uint32_t* error) {
  *error = 0;
  if (image.pixel_offset < 0 || image.intent_offset < 0 || image.h_size_max < 0 ||
      (image.element_size != 1 && image.element_size != 2)) {
    *error = kBadImageRecord;
    return std::nullopt;
  }
  ColorConverter converter;
  converter.kind = ChooseKind(image.input_type, halftone.intent_type);
  if (converter.kind == ConverterKind::kNone) {
    *error = kBadInputType;
    return std::nullopt;
  }
  // Half width is the only ratio that the kernels can read.
  if (halftone.h_expansion < 1 ||
      (halftone.h_expansion > kLargestFactor && halftone.h_expansion != kHalfExpansion))
    return std::nullopt;

  // SelectKernels reads the kind, ink element, ink count and expansion from the converter, so
  // these must be filled in before it is called.
  converter.ink_element = setting.InkElement;
  converter.ink_count = static_cast<int32_t>(inks.ink_list.size());
  converter.pixel_offset = image.pixel_offset;
  converter.element_size = image.element_size;
  converter.intent_offset = image.intent_offset;
  converter.h_size_max = image.h_size_max;
  converter.h_expansion = halftone.h_expansion;
  converter.post_mode = params.post_mode;
  if (converter.ink_count == 0 || !SelectKernels(params, inks, converter)) return std::nullopt;
  return converter;
}

int32_t OZR_SetupColorConverter(ColorConverter* converter, const SepLutSet& luts,
                                DirectInkTable direct_inks) {
  if (!converter) return 1;
  if (!HasSeparation(converter->kind)) return 0;
  if (!luts[0]) return 1;
  // Filling the gaps with class 0 leaves no null table for the kernels. The converter keeps the
  // pointers and does not own the tables, so they must outlive its use.
  std::transform(luts.begin(), luts.end(), converter->luts.begin(),
                 [&](const SepLut* lut) { return lut ? lut : luts[0]; });
  converter->direct_inks = direct_inks;
  return 0;
}

int32_t OZR_ConvertLines(const ColorConverter* converter, InkPlaneBuffer* planes, SeedRecord* seed,
                         const ConvertCall& call) {
  if (!converter || !planes || !seed || !MayConvert(*converter, call)) return 1;
  // A separation converter is refused until OZR_SetupColorConverter has bound its tables.
  if (HasSeparation(converter->kind) && !converter->luts[0]) return 1;

  // Two lines for the kernels: a single one stands for both.
  static constexpr uint16_t kNoIntent = 0;
  const int32_t channels = ChannelCount(*converter);
  std::array<const uint8_t*, 2 * kMaxPlanes> lines{};
  LinePairInput input;
  for (int32_t line = 0; line < 2; ++line) {
    const int32_t from = line < call.v_size ? line : 0;
    std::copy_n(call.input_buffer + from * channels, channels, lines.begin() + line * channels);
    // Without an intent plane both lines point to the same static zero, so the missing plane does
    // not keep them from counting as shared.
    input.intent_lines[line] =
        converter->intent_offset != 0 ? call.intent_data[from] : reinterpret_cast<const uint8_t*>(&kNoIntent);
  }
  input.pixel_offset = converter->pixel_offset;
  input.element_size = converter->element_size;
  input.h_expansion = converter->h_expansion;
  input.channel_lines = lines.data();
  input.intent_offset = converter->intent_offset;
  input.first = call.h_offset;
  input.end = call.h_offset + call.h_size;
  // Pointers are compared, not pixels: a single line is always shared, while two equal lines in
  // separate buffers are not.
  planes->shared_row = std::equal(lines.begin(), lines.begin() + channels, lines.begin() + channels) &&
                       input.intent_lines[0] == input.intent_lines[1];

  switch (converter->kind) {
    case ConverterKind::kRgb:
    case ConverterKind::kCmyk:
      RunSeparation(*converter, *planes, *seed, call.v_position, input);
      return 0;
    case ConverterKind::kGrey:
      (planes->shared_row ? converter->grey_same_lines : converter->grey_different_lines)(*planes, input);
      return 0;
    case ConverterKind::kDeviceInk:
    case ConverterKind::kMonoInk:
      // This gets the real line count and the channel pointers, null ones included, before the
      // kernel runs.
      SetPlaneRowsValid(planes, lines.data(), call.v_size);
      DeviceInkKernel(
          {channels, planes->shared_row, converter->kind == ConverterKind::kMonoInk, planes, input});
      return 0;
    default:
      return 1;
  }
}

int32_t OZR_GetConverterLutKind(const ColorConverter* converter) {
  if (!converter) return 0;
  switch (converter->kind) {
    case ConverterKind::kRgb:
      return 3;
    case ConverterKind::kCmyk:
      return 4;
    case ConverterKind::kGrey:
      return 17;
    default:
      return 0;
  }
}

int32_t OZR_GetConverterSampleSize(const ColorConverter* converter) {
  if (!converter || converter->kind == ConverterKind::kNone) return 0;
  // Kinds with a table code deliver samples of the job's ink element size, grey included. Device
  // inks keep the size of the host's samples.
  return OZR_GetConverterLutKind(converter) != 0 ? converter->ink_element : converter->element_size;
}

int32_t OZR_GetConverterGridSize(const ColorConverter* converter) {
  // A null converter needs no test here, as its kind comes back as 0.
  switch (OZR_GetConverterLutKind(converter)) {
    case 3:
      return 64;
    case 4:
      return 32;
    case 17:
      return 256;
    default:
      return 0;
  }
}

}  // namespace qxhr
