// The halftone engine's plain records: what a caller fills in for a job, and the job's ink set.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace qxhr {

// Ink codes that engine and kernels treat apart. 1, 2 and 3 are cyan, magenta and yellow; all other codes are
// only names, by which ink sets, resources and printer know an ink.
constexpr int32_t kBlackInk = 0, kSecondBlackInk = 12;
constexpr int32_t kGeneratedBlackInk = 16;  // computed by the black-generation kernels
constexpr int32_t kBlankInk = 10;           // see halftone/engine/white_print.h

enum InputType : int32_t { kInputRgb = 3, kInputCmyk = 4 };  // 101 and 104 to 116: device inks

// OZR_CPR_HALFTONE::intent_type of grey output.
constexpr bool IsGreyIntent(int32_t intent_type) { return intent_type == 7 || intent_type == 24; }

// How ink amounts become dots, as OZR_CPR_HALFTONE::ht_type.
enum HalftoneType : int32_t { kHalftoneScreen = 3, kHalftoneDiffusion5 = 5, kHalftoneDiffusion6 = 6 };
constexpr bool IsDiffused(int32_t ht_type) {
  switch (static_cast<HalftoneType>(ht_type)) {  // the compiler misses no new type here
    case kHalftoneScreen:
      return false;
    case kHalftoneDiffusion5:
    case kHalftoneDiffusion6:
      return true;
  }
  return false;
}

// OZR_CPR_HALFTONE::bit_per_color: bits of a dot, with flags above them.
constexpr int32_t DotBits(int32_t bit_per_color) { return bit_per_color & 15; }
constexpr int32_t kLayeredDots = 0x22;  // two bits; the ink set tells the dot sizes, up to six in two layers

// One output pixel for two input pixels, as OZR_CPR_HALFTONE::h_expansion.
constexpr int32_t kHalfExpansion = 0x20001;

struct OZR_CPR_IMAGE {
  int32_t input_type = 0;
  int32_t element_size = 1;     // bytes per input sample: 1 or 2
  int32_t pixel_offset = 0;     // samples from one pixel of a channel to the next
  int32_t intent_offset = 0;    // the same for the plane of object types; 0: there is none
  int32_t h_size_max = 0;       // widest span of input pixels in one band call
  int32_t image_normalize = 0;  // 0 or 1
  bool operator==(const OZR_CPR_IMAGE&) const = default;
};

// All but the expansions choose the resources of the job.
struct OZR_CPR_HALFTONE {
  int32_t output_type = 0;  // ink set; 0 is the single black ink
  int32_t media_type = 0;
  int32_t intent_type = 0;
  int32_t cm_sub_type = 0;
  int32_t ht_type = 0;  // HalftoneType
  int32_t h_resolution = 0;
  int32_t v_resolution = 0;
  int32_t bit_per_color = 0;  // DotBits and flags
  int32_t ht_sub_type = 0;
  int32_t h_expansion = 1;  // output pixels per input pixel: 1, 2, 4, 8 or kHalfExpansion
  int32_t v_expansion = 1;
  bool operator==(const OZR_CPR_HALFTONE&) const = default;
};

struct OZR_CPR_COLOR_ADJ {
  int32_t gamma = -1;
  int32_t brightness = 0;
  int32_t contrast = 0;
  int32_t saturation = 0;
  int32_t r_strength = 0;
  int32_t g_strength = 0;
  int32_t b_strength = 0;
  bool operator==(const OZR_CPR_COLOR_ADJ&) const = default;
};

// Adjustment of monochrome photos.
struct OZR_CPR_MTND_ADJ {
  int32_t circle_x = 0;
  int32_t circle_y = 0;
  int32_t mono_gamma = 220;
  int32_t mono_brightness = 0;
  int32_t mono_contrast = 0;
  int32_t shadow_tonality = 0;
  int32_t highlight_tonality = 0;
  int32_t max_od = 0;
  int32_t highlight_point = 0;
};

constexpr int32_t kFullDuty = 1024;  // 100 % of an ink

using DutyValues = std::array<int32_t, 32>;  // by ink; kFullDuty leaves an ink alone
constexpr DutyValues FullDuty() {
  DutyValues duty{};
  for (int32_t& value : duty) value = kFullDuty;
  return duty;
}

// As made: the engine's defaults. The three blocks belong to the caller; the engine copies them. Empty: none.
struct OZR_CPR_OPTION {
  OZR_CPR_COLOR_ADJ color_adj = {};
  OZR_CPR_MTND_ADJ mtnd_adj = {};
  std::span<const uint8_t> printer_id = {};
  std::span<const uint8_t> calib_table = {};
  DutyValues multi_duty = FullDuty();
  std::span<const uint8_t> user_spec_color = {};
};

struct OZR_CPR_JOB_SETTING {
  int32_t InkElement = 1;  // bytes per sample of the ink planes: 1 or 2
  int32_t SlutTableType = 0;
  int32_t SlutGreyForm = 2;
  int32_t SmlFormat = 3;
  int32_t GridTableType = 0;
  int32_t DitherOrderType = 0;
  int32_t DitherOutbit = 12;
  int32_t SmlDirectCalib = 1;
  int32_t SmlOrderType = 1;
  int32_t SmlOutdot = 3;
  int32_t SmlExtra = 0;
};

// Values that OZR_CPR_SetValue leaves for the black-generation kernels; amounts carry 8 fraction bits.
struct BlackGenParams {
  int32_t gen_mode = -1;                // 0 to 2; -1: no black generation
  int32_t gen_flags = 0;                // bit 0: reduction rates are set, bit 1: the reduction ink is set
  int32_t gen_plane = -1;               // plane of kGeneratedBlackInk
  DutyValues reduction_rate = Unset();  // 0x8000 = all
  DutyValues reduction_w_min = Unset();
  int32_t w_max = -1;
  int32_t w_min = -1;
  int32_t w_max_limit = 0;
  int32_t w_min_limit = 0;
  int32_t rate = -1;
  std::array<int32_t, 4> target_color = {-1, -1, -1, -1};
  std::array<int32_t, 4> range_color = {-1, -1, -1, -1};
  int32_t range_max = -1;
  std::vector<int32_t> reduction_color_row;  // 256 values, empty without a reduction ink
  std::vector<int32_t> reduction_white_row;

  static constexpr DutyValues Unset() {
    DutyValues values{};
    for (int32_t& value : values) value = -1;
    return values;
  }
};

// A curve that the caller applies to the inputs of per-plane tables.
struct PreTable {
  int32_t element_size = 0;  // 1 or 2; 0: none set
  std::vector<uint8_t> data;
};

// What OZR_CPR_SetValue collects before the job starts.
struct OzrJobParams {
  DutyValues multi_duty = FullDuty();
  PreTable pre_table;
  int32_t w_print_output = 0;  // white-print output type
  BlackGenParams black_gen;
  std::array<int32_t, 32> threshold{};  // light-ink thresholds by position in the halftone order, 0 to 255
  int32_t blank = 0;
  int32_t ratio_interpolate = -1;
  int32_t post_mode = 0;
};

// The position of an ink code; -1: the list lacks it.
inline int32_t CodeIndex(const std::vector<int32_t>& codes, int32_t code) {
  const auto found = std::find(codes.begin(), codes.end(), code);
  return found == codes.end() ? -1 : static_cast<int32_t>(found - codes.begin());
}

// The inks of a job and their orders. Ink codes are those of the resources; a halftone code with bit 8 set is
// the second layer of the ink in its low byte.
struct InkSetDefinition {
  static constexpr int32_t kTableSet = 1;
  static constexpr int32_t kDeviceSet = 2;

  std::vector<int32_t> ink_list;        // separation order; its positions are the "ink index"
  std::vector<int32_t> level_max;       // highest dot level, by ink index
  std::vector<int32_t> dither_index;    // slot of the ink in screens, phases and level tables, by ink index
  std::vector<int32_t> output_order;    // how the inks leave the module
  std::vector<int32_t> halftone_order;  // how they are halftoned
  std::vector<int32_t> plane_list;      // order of the ink planes and of the colour tables' channels
  int32_t set_kind = kTableSet;

  // Positions of the code's low byte; -1 when it is absent.
  int32_t InkIndex(int32_t code) const { return CodeIndex(ink_list, code & 0xFF); }
  int32_t PlaneIndex(int32_t code) const { return CodeIndex(plane_list, code & 0xFF); }

  // 0 or 1: the layer of a code of the halftone order; -1 when the order lacks the code.
  int32_t HalftoneLayer(int32_t code) const {
    return CodeIndex(halftone_order, code) < 0 ? -1 : (code >> 8) & 1;
  }
};

}  // namespace qxhr
