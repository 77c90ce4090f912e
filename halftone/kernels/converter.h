// The colour converter of one engine instance: decides how the host's pixels become ink planes (separation by
// a colour table, grey, or device inks as they are), picks the kernels once and converts a line pair per
// call. The engine's band processing owns one.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "halftone/kernels/separation.h"

namespace qxhr {

enum class ConverterKind : int32_t {
  kNone = 0,
  kRgb = 1,
  kCmyk = 2,
  kGrey = 4,
  kDeviceInk = 5,
  kMonoInk = 6
};

// Last-error codes of a refused creation; other refusals leave 0.
enum ConverterError : uint32_t { kBadImageRecord = 2010001, kBadInputType = 2010002 };

struct ColorConverter {
  ConverterKind kind = ConverterKind::kNone;
  int32_t ink_element = 1;
  int32_t ink_count = 0;
  int32_t pixel_offset = 0;
  int32_t element_size = 1;
  int32_t intent_offset = 0;
  int32_t h_size_max = 0;
  int32_t h_expansion = 1;
  int32_t post_mode = 0;

  SeparationKernelPair first;             // empty with black generation
  SeparationKernelPair direct_stage;      // with an intent plane and a DirectInkTable
  SeparationKernelPair black_generation;  // RGB only
  BlackGenParams black_params;
  SepLutSet luts{};
  DirectInkTable direct_inks = nullptr;

  GreyLineKernel grey_different_lines = nullptr;
  GreyLineKernel grey_same_lines = nullptr;
};

// Nothing when no converter can be made for the job; `error` then holds a ConverterError or 0.
std::optional<ColorConverter> OZR_CreateColorConverter(const OZR_CPR_IMAGE& image,
                                                       const OZR_CPR_HALFTONE& halftone,
                                                       const OzrJobParams& params,
                                                       const OZR_CPR_JOB_SETTING& setting,
                                                       const InkSetDefinition& inks, uint32_t* error);

// Binds colour tables (by class; null entries take class 0) and the direct inks (null: none) of a separation
// converter. Returns 1 when class 0 is missing, else 0. The other kinds need nothing here: a grey converter
// reads no table.
int32_t OZR_SetupColorConverter(ColorConverter* converter, const SepLutSet& luts, DirectInkTable direct_inks);

// The lines of one band call, as the host gives them.
struct ConvertCall {
  const uint8_t* const* input_buffer = nullptr;  // channels of line 0, then of line 1
  const uint8_t* const* intent_data = nullptr;   // an intent pointer a line
  int32_t h_size = 0;                            // input pixels
  int32_t h_offset = 0;
  int32_t v_size = 1;      // lines: 1 or 2
  int32_t v_position = 0;  // number of the first line
};

// Returns 0, or 1 for arguments that it refuses; nothing is written then.
int32_t OZR_ConvertLines(const ColorConverter* converter, InkPlaneBuffer* planes, SeedRecord* seed,
                         const ConvertCall& call);

int32_t OZR_GetConverterLutKind(const ColorConverter* converter);     // 3, 4, 17 (grey) or 0
int32_t OZR_GetConverterSampleSize(const ColorConverter* converter);  // bytes a plane sample, 0: none
int32_t OZR_GetConverterGridSize(const ColorConverter* converter);    // table nodes an axis, 0: no table

}  // namespace qxhr
