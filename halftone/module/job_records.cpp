/*
 * Turns the core's checked record into the values that an engine is made from and that lines are
 * fed by. ReadInkSets comes first, since BuildJobRecords takes its lists of codes. BuildJobRecords
 * then fills one JobRecords step by step, and later steps read what earlier ones stored: the
 * halftone record decides the scale, and both decide the line format. Duty passes through three
 * steps, read and adjusted by printer position and then reordered for the engine. Input that can't
 * be used ends in a QxhrException, to which several steps add a line that names the stage.
 */
#include "halftone/module/job_records.h"

#include <algorithm>
#include <limits>

#include "common/byte_reader.h"
#include "common/result.h"
#include "halftone/engine/ink_sets.h"

namespace qxhr {
namespace {

// Inks at position 16 and beyond keep the value that DutyValues starts with.
constexpr size_t kDutyInks = 16;  // the module sets the duty of the first inks only
// Bounds what ReadDuty stores, 4096 in units of 1/1024. AdjustDuty has its own bounds, so a
// percentage above 100 can lead past this one.
constexpr int32_t kMaxDuty = 4 * kFullDuty;

// Far beyond every page; all sizes fit 32 bits below them.
constexpr int32_t kMostPixelBytes = 64;
// Compared with columns times pixel step times channels, so it limits all channels of a line
// together: 268435456 bytes.
constexpr int64_t kMostLineBytes = 1 << 28;

// Runs a step; a failure gets one more line of text.
template <class Step>
void Explain(const std::string& text, Step&& step) {
  // Only QxhrException gets the extra line; other exceptions pass through as they are.
  try {
    step();
  } catch (const QxhrException& e) {
    // The code of the first failure is kept. A step that threw an empty text yields the given text
    // alone, with no blank line before it; otherwise the specific line stands first and the stage
    // second.
    const std::string first = e.what();
    throw QxhrException(e.code(), first.empty() ? text : first + "\n" + text);
  }
}

// A null `missing` marks the list as optional, and the caller then gets an empty one. More than
// kMaxInks codes are refused in either case.
std::vector<int32_t> ReadCodes(const JobInput& job, int32_t id, const char* missing) {
  std::vector<int32_t> codes = job.params().Ints(id);
  if (codes.empty() && missing) throw QxhrException(QXHR_ERR_FILE_DATA, missing);
  if (codes.size() > kMaxInks) throw QxhrException(QXHR_ERR_PARAM, "");
  return codes;
}

// ---- Image and output

int32_t ReadInputType(const JobInput& job) {
  // The sign of the data type plays no part in the choice, so -n and n read the same parameter.
  const int32_t type = std::abs(job.image().data_type), channels = job.image().data_ch_num;
  int32_t id = 0;
  switch (type) {
    case QXHR_DATA_RGB:
      // A channel count that fits no parameter leaves id at 0, which is refused after the switch.
      id = channels == 3 ? kParamInputTypeRgb : channels == 4 ? kParamInputTypeRgb4 : 0;
      break;
    case QXHR_DATA_CMYK:
      id = channels == 4 || channels == 5 ? kParamInputTypeCmyk : 0;
      break;
    case QXHR_DATA_INKS:
    case 7:  // ink planes as well
    case QXHR_DATA_HALFTONED:
      id = kParamInputTypeInks;
      break;
    case QXHR_DATA_MONO:
      // Mono asks for no parameter. Its 0 lies below the ink input types, so BuildJobRecords gives
      // it two-byte table amounts.
      return 0;
    default:
      throw QxhrException(QXHR_ERR_PARAM_NOT_SUPPORT, "HT: input type is wrong");
  }
  // The text stays empty because the caller's Explain supplies the line.
  if (id == 0) throw QxhrException(QXHR_ERR_PARAM_NOT_SUPPORT, "");
  const auto input_type = job.params().Int(id);
  if (!input_type) throw QxhrException(QXHR_ERR_PARAM, "");
  return *input_type;
}

// In these modes the rows hold 8-bit amounts instead of dots, so ChooseScale sets no expansion for
// them.
bool MakesInkAmounts(int32_t mode) { return mode == kHtModeInkAmounts || mode == kHtModeConversionInks; }

// Absent output and media types keep the values of `last`; the other parameters fall back to 0.
// The record is filled either way, and `complete` tells whether a fallback was used.
void ReadHalftone(const JobInput& job, const OZR_CPR_HALFTONE& last, JobRecords& records) {
  const ParamReader& params = job.params();
  const auto read = [&](int32_t id, int32_t otherwise) {
    const auto value = params.Int(id);
    // One absent parameter clears the flag for good, as later reads can only keep it or clear it
    // again.
    records.complete &= value.has_value();
    return value.value_or(otherwise);
  };
  records.complete = true;
  OZR_CPR_HALFTONE& halftone = records.halftone;
  halftone.output_type = read(kParamOutputType, last.output_type);
  halftone.media_type = read(kParamMediaType, last.media_type);
  // The alternative media type replaces the usual one only if it is there. Its absence leaves
  // `complete` alone, because it doesn't go through `read`.
  if (job.record().alt_output_type != 0)
    halftone.media_type = params.IntOr(kParamAltMediaType, halftone.media_type);
  halftone.intent_type = job.conversion().color_reproduction;
  halftone.cm_sub_type = job.record().cmm_subtype_proper;
  halftone.ht_type = read(kParamHalftoneType, 0);
  halftone.h_resolution = read(kParamHalftoneResX, 0);
  halftone.v_resolution = read(kParamHalftoneResY, 0);
  halftone.bit_per_color = read(kParamHalftoneBitsPerColor, 0);
}

// The engine expands by some factors; by the others the module resamples the lines.
void ChooseScale(const JobInput& job, JobRecords& records) {
  // Leaves before the resolutions are looked at, so an absent or odd resolution is no error for
  // ink amounts.
  if (MakesInkAmounts(job.record().ht_mode)) {
    records.output_bits = 8;
    return;
  }
  records.output_bits = DotBits(records.halftone.bit_per_color);
  if (job.image().image_res_x < 1) throw QxhrException(QXHR_ERR_PARAM_OUTRANGE, "");
  // Output to input resolution in tenths, cut off rather than rounded: 1200 over 600 gives 20, 720
  // over 600 gives 12, 1000 over 600 gives 16. An absent output resolution was read as 0 and fails
  // below.
  const int64_t tenths = int64_t{records.halftone.h_resolution} * 10 / job.image().image_res_x;
  // Has to be tested before the general refusal of ratios below 10, as half size is the one
  // reduction that is accepted.
  if (tenths == 5) {
    records.halftone.h_expansion = kHalfExpansion;
    records.lines.half = true;
  } else if (tenths < 10) {
    throw QxhrException(QXHR_ERR_PARAM_OUTRANGE, "HT: input resolution error");
  } else if (tenths == 10 || tenths == 20 || tenths == 40 || tenths == 80) {
    // Whole factors 1, 2, 4 and 8 are given both to the engine's record and to the line format.
    records.halftone.h_expansion = records.lines.expansion = static_cast<int32_t>(tenths / 10);
  } else if (tenths * 10 * job.image().image_size_x / 100 > std::numeric_limits<int32_t>::max()) {
    throw QxhrException(QXHR_ERR_PARAM, "");
  } else {
    // In percent: 12 tenths become 120. The expansion isn't touched here.
    records.lines.ratio = static_cast<int32_t>(tenths * 10);
  }
}

// Needs the input type, the halftone record, the scale and the ink layers in `records`, since
// channel_count(), takes_inks() and the size check depend on them.
void DescribeLines(const JobInput& job, const InkSets& inks, JobRecords& records) {
  const IMAGE_INFO& image = job.image();
  // A halftoned image needs no byte distance between pixels, because its step is set to 1 below.
  if (image.image_size_x < 1 || (!records.is_halftoned() && image.bytes_for_next_pixel < 1))
    throw QxhrException(QXHR_ERR_PARAM, "");
  const auto ink_set = OZR_LookupInkSet(records.halftone.output_type, records.halftone.bit_per_color, 0);
  // Has to come before channel_count(), which answers plane_count for ink input. An output type
  // that the engine lacks leaves it at 0.
  if (ink_set) records.plane_count = static_cast<int32_t>(ink_set->ink_list.size());
  LineFormat& lines = records.lines;
  lines.width = image.image_size_x;
  lines.pixel_step = lines.host_step = records.is_halftoned() ? 1 : image.bytes_for_next_pixel;
  // White is 0xFF in RGB, while in the other types 0 means no ink.
  lines.blank = std::abs(image.data_type) == QXHR_DATA_RGB ? 0xFF : 0;
  lines.channel_count = records.channel_count();
  lines.changes_inks = records.ink_layers && records.takes_inks();
  // Only the step of the converted line becomes 1; host_step keeps the distance in the host's
  // pixels.
  if (lines.changes_inks) lines.pixel_step = 1;
  // One byte a column when there are object types, else 0. The loop below replaces it where they
  // are a channel of the image.
  lines.intent_step = job.has_intent();
  const bool passes_lines_on = job.record().stacked_mode == 1;  // object types then have a byte a column
  for (const int32_t code : job.channels()) {
    if (code == QXHR_CH_OBJECT_TYPES && !passes_lines_on) lines.intent_step = lines.pixel_step;
    // Each image channel gets its place among the engine's inputs, or -1 if the engine doesn't
    // read it. Cyan, magenta, yellow, black and object types, listed in that order, become 0, 1,
    // 2, 3, -1.
    const int32_t position = code == QXHR_CH_OBJECT_TYPES ? -1 : CodeIndex(inks.input, code);
    lines.positions.push_back(position < lines.channel_count ? position : -1);
  }
  // Widened before the multiplication, so that the limit below is compared with the full product
  // and not with a wrapped 32-bit one.
  const int64_t columns = int64_t{lines.Scaled(lines.width)} * lines.expansion;
  // The pixel step is tested first, which keeps the product on the next line small enough for 64
  // bits. A channel count of 0 is measured as one channel.
  if (lines.pixel_step > kMostPixelBytes ||
      columns * lines.pixel_step * std::max(lines.channel_count, 1) > kMostLineBytes)
    throw QxhrException(QXHR_ERR_PARAM, "");
  records.image.pixel_offset = lines.pixel_step;
  records.image.intent_offset = lines.intent_step;
  records.image.h_size_max = lines.line_width();
}

// ---- Option

void ReadColorAdjustment(const JobInput& job, OZR_CPR_COLOR_ADJ& adjustment) {
  // Ties a parameter to the member that it fills, so that the loop treats every one as required.
  struct Field {
    int32_t id;
    int32_t OZR_CPR_COLOR_ADJ::*value;
  };
  static constexpr Field kFields[] = {
      {kParamGamma, &OZR_CPR_COLOR_ADJ::gamma},
      {kParamBrightness, &OZR_CPR_COLOR_ADJ::brightness},
      {kParamContrast, &OZR_CPR_COLOR_ADJ::contrast},
      {kParamSaturation, &OZR_CPR_COLOR_ADJ::saturation},
      {kParamRedStrength, &OZR_CPR_COLOR_ADJ::r_strength},
      {kParamGreenStrength, &OZR_CPR_COLOR_ADJ::g_strength},
      {kParamBlueStrength, &OZR_CPR_COLOR_ADJ::b_strength},
  };
  for (const Field& field : kFields) {
    const auto value = job.params().Int(field.id);
    if (!value) throw QxhrException(QXHR_ERR_PARAM_OUTRANGE, "HT: color control parameter error");
    adjustment.*field.value = *value;
  }
}

// A block that tells its own length; empty when the parameter is absent.
std::vector<uint8_t> ReadBlock(const JobInput& job, int32_t id, uint64_t (*length)(const ByteReader& block)) {
  // The block is cut to the length that its header gives, and bytes after that are dropped. A
  // BadResource from the length function or from the reader becomes the error for a value out of
  // range.
  const ByteReader block(job.params().Bytes(id));
  // Checked before `length` is called, because the length functions read the first bytes of the
  // block.
  if (block.size() == 0) return {};
  try {
    const auto bytes = block.Bytes(0, length(block));
    return {bytes.begin(), bytes.end()};
  } catch (const BadResource&) {
    throw QxhrException(QXHR_ERR_PARAM_OUTRANGE, "");
  }
}

// The first byte selects the width of the length that follows, and the result includes both: 0x20
// with a second byte of 5 gives 7 bytes, while 0x30 is followed by a 16-bit length and gives that
// plus 3.
uint64_t PrinterIdLength(const ByteReader& block) {
  if (block.U8(0) == 0x20) return block.U8(1) + 2u;
  if (block.U8(0) == 0x30) return block.U16(1) + 3u;
  return block.size();  // the engine refuses it
}

uint64_t CalibrationLength(const ByteReader& block) {
  const uint32_t length = block.U32(0);
  // The stored length counts its own four bytes, so 4 is the smallest that can be true.
  if (length < sizeof(length)) throw BadResource();
  return length;
}

uint64_t UserColorsLength(const ByteReader& block) {
  // Four header bytes and then the entries: with 10 in byte 0, 2 in byte 1 and 6 in the 16-bit
  // value at offset 2, the length is 10 * 6 * 2 + 4 = 124.
  return uint64_t{block.U8(0)} * block.U16(2) * (block.U8(1) == 2 ? 2 : 1) + 4;
}

// Duty by position in the printer's ink set, in 1/1024. Where white input is inked, the inks have factors of
// their own.
void ReadDuty(const JobInput& job, const std::vector<int32_t>& printer_inks, DutyValues& duty) {
  const bool white = job.record().ht_input_img_is_white == 1;
  std::vector<int32_t> values = job.params().Ints(kParamInkValues);
  std::vector<int32_t> factors;
  if (white) {
    factors = job.params().Ints(kParamWhiteInkValues);
    // Brings both lists to one length. An added value is full duty, which leaves the factor as the
    // result; values beyond the factors are cut off, and without factors no duty is set at all.
    values.resize(factors.size(), kFullDuty);
  }
  // Values are listed only for inks that the printer has, so this index lags behind k at each
  // negative code: for codes 1, -1, 2 the second value goes to duty[2].
  size_t next = 0;
  for (size_t k = 0; k < printer_inks.size() && next < values.size(); ++k) {
    if (printer_inks[k] < 0) continue;
    int64_t value = values[next++];
    // Multiplied in 64 bits and rounded to the nearest unit: a value of 3 with a factor of 512 is
    // 1.5 and becomes 2.
    if (k < factors.size()) value = (value * factors[k] + kFullDuty / 2) / kFullDuty;
    if (k < kDutyInks) duty[k] = static_cast<int32_t>(std::clamp<int64_t>(value, 0, kMaxDuty));
  }
}

// Works on what ReadDuty left, still by printer position: first duties are replaced by those of
// other inks, then percentages and limits are applied.
void AdjustDuty(const JobInput& job, const std::vector<int32_t>& printer_inks, DutyValues& duty) {
  const ParamReader& params = job.params();
  const bool white = job.record().ht_input_img_is_white == 1;
  // The number of values is the bound for the source indices. Without white input, a missing list
  // is replaced by the size of the printer's set; with white input it is an error.
  int32_t count = params.Get(white ? kParamWhiteInkValues : kParamInkValues).count;
  if (count == 0 && !white) count = static_cast<int32_t>(printer_inks.size());
  if (count < 1) throw QxhrException(QXHR_ERR_INTERNAL, "");

  const std::vector<int32_t> sources = params.Ints(kParamInkValueSources);
  const std::vector<int32_t> switches = params.Ints(kParamInkValueSwitches);
  // One list without the other is ignored, but two lists of different lengths are an error.
  if (!sources.empty() && !switches.empty()) {
    const auto outside = [&](int32_t index) { return index < 0 || index >= count; };
    if (sources.size() != switches.size() || std::any_of(sources.begin(), sources.end(), outside))
      throw QxhrException(QXHR_ERR_INTERNAL, "");
    // Reads come from a copy, so inks can trade places: sources 1, 0 with both switches on swap
    // the first two duties. In place, both would end up with the second.
    const DutyValues before = duty;
    for (size_t i = 0; i < std::min(sources.size(), kDutyInks); ++i)
      if (switches[i] != 0 && sources[i] < static_cast<int32_t>(kDutyInks))
        duty[i] = before[static_cast<size_t>(sources[i])];
  }

  const std::vector<int32_t> percents = params.Ints(kParamInkAdjustPercents);
  if (percents.empty()) return;
  const std::vector<int32_t> most = params.Ints(kParamInkValueMax);
  const std::vector<int32_t> less = params.Ints(kParamInkValueSubtrahend);
  // The limits count only if both lists match the percentages in length; otherwise they are left
  // out without an error.
  const bool limited = most.size() == percents.size() && less.size() == percents.size();
  const size_t adjusted = std::min(percents.size(), kDutyInks);  // inks without a value of their own, too
  for (size_t i = 0; i < adjusted; ++i) {
    // Rounded to the nearest unit, with negative percentages taken as 0: 1024 at 50 percent gives
    // 512.
    int64_t value = (int64_t{duty[i]} * std::max(percents[i], 0) + 50) / 100;
    // Subtraction comes before the cap: 512 less 100 is 412, and a maximum of 400 then makes it
    // 400.
    if (limited) value = std::min<int64_t>(std::max<int64_t>(value - less[i], 0), most[i]);
    duty[i] = static_cast<int32_t>(std::clamp<int64_t>(value, 0, std::numeric_limits<int32_t>::max()));
  }
}

// The output set names the engine's rows, which may stand in another order than the printer's inks. An ink in
// two layers has two rows; the second one has no duty of its own.
DutyValues ByEngineInk(const DutyValues& duty, const InkSets& inks, const OZR_CPR_HALFTONE& halftone) {
  // Inks that no printer ink leads to stay at full duty, as do all of them when the output type is
  // unknown.
  DutyValues ordered = FullDuty();
  const auto ink_set = OZR_LookupInkSet(halftone.output_type, halftone.bit_per_color, 0);
  if (!ink_set) return ordered;
  for (size_t k = 0; k < std::min(inks.printer.size(), kDutyInks); ++k) {
    // The way goes from the printer's code to its row in the output list, and from that row to the
    // engine's ink. With printer codes 1, 2 and output codes 2, 1, the first duty goes to the ink
    // of the engine's second row.
    const int32_t row = inks.printer[k] < 0 ? -1 : CodeIndex(inks.output, inks.printer[k]);
    // The core's list may name more rows than the engine's set has; those are skipped.
    if (row < 0 || row >= static_cast<int32_t>(ink_set->output_order.size())) continue;
    const int32_t ink = ink_set->InkIndex(ink_set->output_order[static_cast<size_t>(row)]);
    if (ink >= 0) ordered[static_cast<size_t>(ink)] = duty[k];
  }
  return ordered;
}

// ---- Adjustment of the colour tables, ink layers

int32_t LutOutputType(const ParamReader& params) {
  // The first parameter with a value of 0, 1 or 2 decides. An absent or other value compares
  // unequal to all three and passes the question on. Note that 0 and 1 change places in the
  // answer.
  for (const int32_t id : {kParamLutOutputType, kParamInksetMode}) {
    const auto type = params.Int(id);
    if (type == 0) return 1;
    if (type == 1) return 0;
    if (type == 2) return 2;
  }
  return 1;
}

LutAdjustment ReadLutAdjustment(const ParamReader& params) {
  LutAdjustment lut;
  lut.output_type = LutOutputType(params);
  lut.wanted = params.Int(kParamLutAdjust) == 1;
  // Without the adjustment its numbers stay unread, so they can't make two pages' inputs unequal.
  if (!lut.wanted) return lut;
  // Copies at most `most` values and tells whether there were any. A shorter list leaves the rest
  // at zero, since both records start zeroed.
  const auto copy = [&](int32_t id, auto& values, size_t most) {
    const std::vector<int32_t> list = params.Ints(id);
    std::copy_n(list.begin(), std::min(list.size(), most), std::begin(values));
    return !list.empty();
  };
  const auto max = params.Int(kParamLutWhiteMax), min = params.Int(kParamLutWhiteMin),
             rate = params.Int(kParamLutRate);
  OzrReductionRates rates{};
  // All five parameters have to be there. A partly filled record stays local and `lut.rates` stays
  // empty.
  if (copy(kParamLutReductionRate, rates.reduction_rate, kDutyInks) &&
      copy(kParamLutReductionWhiteMin, rates.reduction_w_min, kDutyInks) && max && min && rate) {
    rates.w_max = *max, rates.w_min = *min, rates.rate = *rate;
    lut.rates = rates;
  }
  OzrReductionInk ink{};
  if (copy(kParamLutTargetColor, ink.target_color, std::size(ink.target_color)) &&
      copy(kParamLutRangeColor, ink.range_color, std::size(ink.range_color))) {
    ink.dimension = params.IntOr(kParamLutDimension, 0);
    ink.reduction_color_idx = params.IntOr(kParamLutReductionColorIndex, 0);
    ink.reduction_white_idx = params.IntOr(kParamLutReductionWhiteIndex, 0);
    lut.ink = ink;
  }
  return lut;
}

// Colours get their limit and their layers in the colour tables, but for one ink that is made afterwards.
std::optional<InkLayerSettings> ReadPixelLayers(const JobInput& job) {
  InkLayerSettings settings = ReadInkLayerSettings(job.params());
  if (!job.has_colours()) return settings;
  // The tables already apply the limit to colours, so it is switched off here lest it act twice.
  settings.limit = -1;
  std::erase_if(settings.layers, [](const auto& layer) { return layer.ink != kInkMadeAfterwards; });
  // No layers means no settings, because DescribeLines takes their mere presence as a sign that
  // inks change.
  return settings.layers.empty() ? std::nullopt : std::optional(settings);
}

}  // namespace

InkSets ReadInkSets(const JobInput& job) {
  InkSets inks;
  inks.printer = ReadCodes(job, kParamPrintInksetAll, "HT: GetValue(INKSET_ALL(prt)) inkcode can't get");
  inks.source = ReadCodes(job, kParamSourceInksetAll, "HT: GetValue(INKSET_ALL(src)) inkcode can't get");
  inks.output = ReadCodes(job, kParamHalftoneOutInksetAll, nullptr);
  // The output rows follow the printer's set unless the core lists them, just as the planes follow
  // the page's set below. Neither absence is an error.
  if (inks.output.empty()) inks.output = inks.printer;
  inks.planes = ReadCodes(job, kParamHalftoneInInksetAll, nullptr);
  if (inks.planes.empty()) inks.planes = inks.source;
  switch (std::abs(job.image().data_type)) {
    case QXHR_DATA_RGB:
      inks.input = ReadCodes(job, kParamInksetRgb, "HT: GetValue(RGBSET_ALL) inkcode can't get");
      // Removed so that positions count colours only; otherwise the code would shift the channels
      // listed after it.
      std::erase(inks.input, QXHR_CH_OBJECT_TYPES);
      break;
    case QXHR_DATA_CMYK:
      inks.input = ReadCodes(job, kParamInksetCmyk, "HT: GetValue(CMYKSET_ALL) inkcode can't get");
      break;
    default:
      inks.input = inks.planes;
  }
  // Copied out of the borrowed record, so the sets can outlive the job.
  inks.made.assign(job.inks().begin(), job.inks().end());
  return inks;
}

JobRecords BuildJobRecords(const JobInput& job, const InkSets& inks, const OZR_CPR_HALFTONE& last) {
  JobRecords records;
  const ParamReader& params = job.params();
  const auto resource_set = params.Int(kParamPrintModeIndex);
  if (!resource_set) throw QxhrException(QXHR_ERR_PARAM, "");
  records.resource_set = *resource_set;
  records.resource_file = params.Text(kParamHalftoneResource);
  records.resource_folder = params.Text(kParamSecondPrintModeFolder);
  // The engine is left out only when stacked_mode is 1 and its switch is 0; in other modes the
  // switch has no effect.
  records.has_engine = job.record().stacked_mode != 1 || job.record().halftone_engine_enable != 0;
  records.has_table_engine = job.record().stacked_mode == 1 && job.record().slut_engine_enable != 0;
  records.mode = job.record().ht_mode;
  records.data_type = job.image().data_type;
  records.edit = ReadColourEdit(job);
  // Stored only when inks are edited, so that a change of planes alone doesn't make the engine
  // inputs unequal.
  if (records.edit.inks) records.edit.planes = inks.planes;
  if (job.has_ink_layers()) records.ink_layers = ReadPixelLayers(job);

  Explain("HT: input type error", [&] { records.image.input_type = ReadInputType(job); });
  constexpr int32_t kFirstInkInput = 101;
  // Table amounts take two bytes if the parameter asks for it or the input isn't inks.
  if (params.IntOr(kParamInkPlanes16Bit, 0) != 0 || records.image.input_type < kFirstInkInput)
    records.table_element = 2;
  ReadHalftone(job, last, records);
  ChooseScale(job, records);
  DescribeLines(job, inks, records);

  // This ending tells a failed table block from a failed page.
  const std::string engine = records.has_table_engine ? " SLUT" : "";
  Explain("HT: color adjust parameter error" + engine, [&] { ReadColorAdjustment(job, records.color_adj); });
  Explain("HT: color control parameter error" + engine, [&] {
    records.printer_id = ReadBlock(job, kParamPrinterIdBlock, PrinterIdLength);
    records.calib_table = ReadBlock(job, kParamCalibrationTable, CalibrationLength);
    ReadDuty(job, inks.printer, records.multi_duty);
    // Absent reads as -1, which sends the choice to the second control. With a first control of 0
    // or more the second stays 0.
    const auto control = static_cast<int16_t>(params.IntOr(kParamColorControl1, -1));
    records.color_controls[0] = control;
    if (control < 0) records.color_controls[1] = static_cast<int16_t>(params.IntOr(kParamColorControl2, 0));
  });
  Explain("HT: mdf adjust error" + engine, [&] { AdjustDuty(job, inks.printer, records.multi_duty); });
  // Has to follow AdjustDuty, whose source indices and percentages count by printer position.
  records.multi_duty = ByEngineInk(records.multi_duty, inks, records.halftone);
  Explain("HT: spot color table error" + engine,
          [&] { records.user_colors = ReadBlock(job, kParamSpotColorTable, UserColorsLength); });
  records.lut = ReadLutAdjustment(params);
  return records;
}

}  // namespace qxhr
