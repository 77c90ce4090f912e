// The extra values that an instance takes before its job starts. A refused value changes nothing.
#include <algorithm>
#include <cstring>

#include "common/byte_reader.h"
#include "halftone/engine/duty.h"
#include "halftone/engine/instance.h"
#include "halftone/engine/white_print.h"

namespace qxhr {
namespace {

// Negative values are out of range, too.
bool UpTo(int32_t value, int32_t limit) { return value >= 0 && value <= limit; }

template <class Values>
bool AllUpTo(const Values& values, int32_t limit) {
  return std::all_of(std::begin(values), std::end(values), [=](int32_t value) { return UpTo(value, limit); });
}

// Type 0 always passes; any other type needs the blank ink among the output colours.
int32_t SetWhitePrint(const EngineJob& job, OzrJobParams& params, int32_t type) {
  const std::vector<uint8_t> inks = OZR_CPR_GetOutputColorOrderRough(job.halftone.output_type);
  if (type != 0 && std::find(inks.begin(), inks.end(), kBlankInk) == inks.end()) return 50031;
  params.w_print_output = type;
  return 0;
}

// Needs duty values in the factor form, so these must be in place before the table is set.
int32_t SetPreTable(const EngineJob& job, OzrJobParams& params, const OzrPreTableValue& value) {
  if (job.mode != kModePlaneTables) return 50020;
  if (CheckDutyFactorMode(params.multi_duty) != DutyForm::kFactor) return 50022;
  if ((value.element_size != 1 && value.element_size != 2) || value.size < 0 || !value.data) return 50023;
  const auto* data = static_cast<const uint8_t*>(value.data);
  params.pre_table = {value.element_size, {data, data + value.size}};
  return 0;
}

// All checks come before the first assignment, so a refusal leaves the parameters as they were.
// w_max is checked before it serves as the limit of w_min.
bool SetReductionRates(BlackGenParams& params, const OzrReductionRates& value) {
  constexpr int32_t kMaxAmount = 0xFF000, kFraction = 256;
  if (!AllUpTo(value.reduction_rate, 0x8000) || !AllUpTo(value.reduction_w_min, kMaxAmount) ||
      !UpTo(value.w_max, kMaxAmount) || !UpTo(value.w_min, value.w_max) || !UpTo(value.rate, 16))
    return false;
  params.reduction_rate = value.reduction_rate;
  std::transform(value.reduction_w_min.begin(), value.reduction_w_min.end(), params.reduction_w_min.begin(),
                 [](int32_t amount) { return amount * kFraction; });
  params.w_max = value.w_max * kFraction;
  params.w_min = value.w_min * kFraction;
  params.rate = value.rate;
  // The amount is already scaled by 256 here. The product needs 64 bits: 0xFF000 * 256 * 16 is
  // 4278190080, beyond int32_t, and is cut to 267386880. A w_max of 1000 with rate 2 gives 256000
  // and a limit of 512000.
  const auto limit = [&](int32_t amount) {
    return static_cast<int32_t>(std::min(int64_t{amount} * value.rate, int64_t{kMaxAmount} * kFraction));
  };
  params.w_max_limit = limit(params.w_max);
  params.w_min_limit = limit(params.w_min);
  // Bit 1 marks the rates and bit 2 the reduction ink; they are added to the flags so that either
  // can be set first.
  params.gen_flags |= 1;
  return true;
}

// The table tells its own length: rows of 256 16-bit values behind five bytes.
bool SetReductionInk(BlackGenParams& params, const OzrReductionInk& value) {
  constexpr uint8_t kRowForm[] = {0, 1, 2, 12};  // 256 entries of 2 bytes with 12 bits
  constexpr size_t kRowBytes = 512;
  const uint8_t* table = value.reduction_table;
  // The null test has to precede the comparison, which reads the four bytes behind the row count.
  if (value.dimension != 3 || !table || std::memcmp(table + 1, kRowForm, sizeof kRowForm) != 0) return false;
  // The first byte is the number of rows. With 0 rows the limit is -1, and every index is refused.
  if (!UpTo(value.reduction_color_idx, table[0] - 1) || !UpTo(value.reduction_white_idx, table[0] - 1))
    return false;
  if (!AllUpTo(std::span(value.target_color, 3), 255) || !AllUpTo(std::span(value.range_color, 3), 255))
    return false;

  std::copy_n(value.target_color, 3, params.target_color.begin());
  std::copy_n(value.range_color, 3, params.range_color.begin());
  // The table has three dimensions, so the fourth component is set to 0 and has no part in the
  // maximum below.
  params.target_color[3] = params.range_color[3] = 0;
  params.range_max = *std::max_element(params.range_color.begin(), params.range_color.end());
  // Row 1 starts 512 bytes behind the five header bytes, at byte 517 of the table. The 16-bit
  // entries are widened to int32_t.
  const auto row = [rows = ByteReader({table + 5, table[0] * kRowBytes})](int32_t index) {
    std::vector<int32_t> values;
    for (const ByteReader& entry : rows.Records(static_cast<size_t>(index) * kRowBytes, 256, 2))
      values.push_back(entry.U16(0));
    return values;
  };
  params.reduction_color_row = row(value.reduction_color_idx);
  params.reduction_white_row = row(value.reduction_white_idx);
  params.gen_flags |= 2;
  return true;
}

// Only the inks of codes 1 and 2 have light versions.
bool SetThresholds(const InkSetDefinition& inks, OzrJobParams& params, const DutyValues& value) {
  // An ink without a light version, or a position behind the end of the ink list, must have 0. The
  // values are stored only after all have passed.
  for (size_t i = 0; i < value.size(); ++i) {
    const bool has_light_ink = i < inks.ink_list.size() && (inks.ink_list[i] == 1 || inks.ink_list[i] == 2);
    if (!UpTo(value[i], has_light_ink ? 255 : 0)) return false;
  }
  params.threshold = value;
  return true;
}

// 0 fits every job; 3 is the only other mode and depends on expansion, bit depth and number of
// inks.
bool PostModeFits(const EngineJob& job, int32_t value) {
  const int32_t bits = job.halftone.bit_per_color;
  const size_t inks = job.ink_set.ink_list.size();
  return value == 0 ||
         (value == 3 && job.halftone.h_expansion == kHalfExpansion &&
          (bits == 2 || bits == kLayeredDots || bits == 0x42) && (inks == 1 || inks == 4 || inks == 5));
}

// Kinds that device inks have no use for, each with its own refusal.
int32_t DeviceInkRefusal(int32_t kind) {
  switch (kind) {
    case OZR_LUT_ADJUST_W_PRINT_OUTPUT:
      return 50006;
    case OZR_BLACK_GEN_MODE:
      return 50007;
    case OZR_REDUCTION_RATES:
      return 50010;
    case OZR_REDUCTION_INK:
      return 50012;
    case OZR_LIGHT_INK_THRESHOLDS:
      return 50014;
    case OZR_BLANK:
      return 50017;
    default:
      return 0;
  }
}

}  // namespace

// Answers 0 or the number of a refusal. Device inks are turned away by kind before the value is
// looked at, so even a valid value gets that refusal.
int32_t OZR_CPR_SetValue(OZR_CPR_INSTANCE* instance, int32_t kind, const void* value) {
  if (!instance) return 50001;
  if (!value) return 50002;
  const EngineJob& job = instance->job;
  OzrJobParams& params = instance->job.params;
  if (job.ink_set.set_kind == InkSetDefinition::kDeviceSet)
    if (const int32_t refusal = DeviceInkRefusal(kind)) return refusal;

  // Read for every kind, also for those that take a structure; only the kinds with a plain number
  // use it.
  const int32_t number = *static_cast<const int32_t*>(value);
  switch (kind) {
    case OZR_CALIB_MDF:
      // Once the factor form is set, it can't be replaced, which keeps the condition that
      // SetPreTable checked.
      if (CheckDutyFactorMode(params.multi_duty) == DutyForm::kFactor) return 50010;
      params.multi_duty = *static_cast<const DutyValues*>(value);
      return 0;
    case OZR_LUT_ADJUST_W_PRINT_OUTPUT:
      return SetWhitePrint(job, params, number);
    case OZR_PRE_TABLE:
      return SetPreTable(job, params, *static_cast<const OzrPreTableValue*>(value));
    case OZR_BLACK_GEN_MODE:
      if (!UpTo(number, 2)) return 50008;
      params.black_gen.gen_mode = number;
      return 0;
    case OZR_REDUCTION_RATES:
      return SetReductionRates(params.black_gen, *static_cast<const OzrReductionRates*>(value)) ? 0 : 50011;
    case OZR_REDUCTION_INK:
      return SetReductionInk(params.black_gen, *static_cast<const OzrReductionInk*>(value)) ? 0 : 50013;
    case OZR_LIGHT_INK_THRESHOLDS:
      return SetThresholds(job.ink_set, params, *static_cast<const DutyValues*>(value)) ? 0 : 50016;
    case OZR_BLANK:
      // Input other than CMYK accepts only 0.
      if (!UpTo(number, job.image.input_type == kInputCmyk ? 1 : 0)) return 50018;
      params.blank = number;
      return 0;
    case OZR_RATIO_INTERPOLATE:
      // Without half expansion even 0 is refused, unlike the post mode below, where 0 always
      // passes.
      if (!UpTo(number, 1) || job.halftone.h_expansion != kHalfExpansion) return 50019;
      params.ratio_interpolate = number;
      return 0;
    case OZR_POST_MODE:
      if (!PostModeFits(job, number)) return 50020;
      params.post_mode = number;
      return 0;
    default:
      return 50005;
  }
}

}  // namespace qxhr
