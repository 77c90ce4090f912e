// How the trace writes values and records.
#include <algorithm>

#include "common/logger.h"
#include "halftone/module/api_log.h"

namespace qxhr {
namespace {

// " name = { 1, 2, 3 }", cut after `shown` values.
template <class Value, class Format>
std::string ListText(const char* name, std::span<const Value> values, size_t shown, Format&& format) {
  // A null list is told apart from an empty one, which prints as empty braces.
  if (!values.data()) return MessageText(" %s = NULL\n", name);
  std::string text = MessageText(" %s = { ", name);
  for (size_t i = 0; i < values.size(); ++i) {
    if (i > 0) text += ", ";
    // The comma is already out when the cut is found: five values at shown = 4 give "1, 2, 3, 4,
    // ...", while exactly four give no dots.
    if (i == shown) {
      text += "...";
      break;
    }
    text += format(values[i]);
  }
  return text + " }\n";
}

template <class Value>
std::string DecimalList(const char* name, std::span<const Value> values, size_t shown = 32) {
  // to_string takes bytes as int, so uint8_t values print as numbers and not as characters.
  return ListText(name, values, shown, [](Value value) { return std::to_string(value); });
}

std::string AddressText(const void* address) {
  return MessageText("%zxh", static_cast<size_t>(reinterpret_cast<uintptr_t>(address)));
}

struct Field {
  const char* name;
  int32_t value;
};

// "a = 1, b = 2"
std::string FieldText(std::initializer_list<Field> fields) {
  std::string text;
  for (const Field& field : fields)
    text += MessageText("%s%s = %d", text.empty() ? "" : ", ", field.name, field.value);
  return text;
}

std::string SpanText(const ConvertCall& call) {
  // Starts with a comma because it carries on a line that its callers have begun, and ends that
  // line.
  return ", " +
         FieldText({{"h_size", call.h_size},
                    {"h_offset", call.h_offset},
                    {"v_size", call.v_size},
                    {"v_position", call.v_position}}) +
         "\n";
}

// A count or value whose bytes stand in words of their own.
uint32_t JoinBytes(const uint32_t* words) {
  // Word 0 is the lowest byte, and the mask drops whatever else a word holds: 44, 1, 0, 0 gives 44
  // + 256 = 300.
  return (words[0] & 0xFF) | (words[1] & 0xFF) << 8 | (words[2] & 0xFF) << 16 | (words[3] & 0xFF) << 24;
}

}  // namespace

void ApiLog::Number(const char* name, int32_t value, int32_t more_tabs) {
  if (on()) Add(MessageText("\t %s = %d\n", name, value), more_tabs);
}

void ApiLog::Result(const char* name, const void* value) {
  // Leaves before the pointer is touched when there is no trace. Otherwise the int32 is read at
  // once, so the call belongs after the work that fills it.
  if (!on()) return;
  if (value)
    Number(name, *static_cast<const int32_t*>(value));
  else
    Add(MessageText("\t %s = NULL\n", name));
}

void ApiLog::Address(const char* name, const void* value) {
  const auto address = reinterpret_cast<uintptr_t>(value);
  if (on())
    Add(value ? MessageText("\t %s = %zXh\n", name, size_t{address}) : MessageText("\t %s = NULL\n", name));
}

void ApiLog::Bytes(const char* name, std::span<const uint8_t> values) {
  if (on()) Add(DecimalList(name, values), 1);
}

void ApiLog::Numbers(const char* name, std::span<const int32_t> values) {
  if (on()) Add(DecimalList(name, values), 1);
}

void ApiLog::Record(const HTIF_INIT_PARAM& init) {
  // This record and the two after it ask shows_records(), the later ones ask on(); a new Record
  // has to pick the right gate.
  if (!shows_records()) return;
  Add("\t initParam\n");
  for (const Field& field : {Field{"ht_conv_index", init.ht_conv_index},
                             {"ht_input_img_is_white", init.ht_input_img_is_white},
                             {"cmm_subtype_proper", init.cmm_subtype_proper},
                             {"ht_mode", init.ht_mode}})
    Add("\t\t " + FieldText({field}) + "\n");
}

void ApiLog::Record(const HTIF_DO_PARAM* band) {
  if (!shows_records()) return;
  if (!band) return Add("\t pDoParam = NULL\n");
  // Bounds the read of inputData whatever the caller's count says: 0 still shows the first
  // address, and a count above the array's size stops at its end. The count itself is printed
  // below as it came.
  const int32_t channels = std::clamp<int32_t>(band->inputChNum, 1, std::size(band->inputData));
  std::string planes;
  for (int32_t i = 0; i < channels; ++i) planes += (i > 0 ? ", " : "") + AddressText(band->inputData[i]);
  const QxhrRect& clip = band->clipRect;
  Add("\t pDoParam\n");
  Add("\t\t " + FieldText({{"inputChNum", band->inputChNum}}) + ", inputData = { " + planes + " }\n");
  Add("\t\t " +
      FieldText({{"bpl", band->bpl},
                 {"h_data_size", band->h_data_size},
                 {"width", band->width},
                 {"height", band->height},
                 {"yExpand", band->yExpand},
                 {"xOffset", band->xOffset},
                 {"yOffset", band->yOffset}}) +
      "\n");
  Add(MessageText("\t\t clipRect = { %d, %d, %d, %d }, ccc_yOffset = %d\n", clip.left, clip.top, clip.right,
                  clip.bottom, band->ccc_yOffset));
}

void ApiLog::Record(const HTIF_DO_OUTPUT* output) {
  if (!shows_records()) return;
  if (!output) return Add("\t pDoOutoput = NULL\n");
  // Here a count of 0 or less gives an empty list, unlike the channels above, which show one at
  // least. inkNum itself is printed unbounded.
  const size_t inks = static_cast<size_t>(std::clamp<int32_t>(output->inkNum, 0, std::size(output->inkCode)));
  Add("\t pDoOutoput\n");
  Add("\t\t outputData = " + AddressText(output->outputData) + ",");
  Add(MessageText(" bufferHeight = %d, inkOffset = %d\n", output->bufferHeight, output->inkOffset));
  Add("\t\t " +
      FieldText({{"vPos", output->vPos},
                 {"outputLineNum", output->outputLineNum},
                 {"outputHeadNum", output->outputHeadNum},
                 {"outputLineSize", output->outputLineSize}}) +
      "\n");
  Add(MessageText("\t\t inkNum = %d", output->inkNum) +
      DecimalList(", inkCode", std::span<const int32_t>(output->inkCode, inks)));
}

void ApiLog::Record(const HTIF_SWITCH_POS* positions) {
  constexpr uint32_t kShown = 12;
  if (!on()) return;
  if (!positions) return Add("\t switch_pos = NULL\n");
  // The count stands in separate bytes like the entries. It is joined first and then held to 12
  // for the loop, so a large count prints in full but reads no more than 12 entries.
  const uint32_t count = JoinBytes(positions->num);
  std::string text = MessageText("\t ht_switch : num = %u, Data = { ", count);
  for (uint32_t i = 0; i < std::min(count, kShown); ++i)
    text += MessageText("%u, ", JoinBytes(positions->entries[i]));
  Add(text + (count > kShown ? "..." : "") + " }\n");
}

void ApiLog::Record(const EngineInputs& job) {
  if (!on()) return;
  const OZR_CPR_IMAGE& image = job.image;
  Add("\t\t image\n");
  // image_normalize is fixed text; the record is not asked for it.
  Add("\t\t\t " +
      FieldText({{"input_type", image.input_type},
                 {"element_size", image.element_size},
                 {"pixel_offset", image.pixel_offset},
                 {"intent_offset", image.intent_offset},
                 {"h_size_max", image.h_size_max}}) +
      ", image_normalize = OZR_CPR_IMAGE_NOT_NORMALIZE\n");

  const OZR_CPR_HALFTONE& halftone = job.halftone;
  Add("\t\t halftone\n");
  Add("\t\t\t " + FieldText({{"output_type", halftone.output_type},
                             {"media_type", halftone.media_type},
                             {"intent_type", halftone.intent_type},
                             {"cm_sub_type", halftone.cm_sub_type},
                             {"ht_type", halftone.ht_type}}));
  Add("\t\t\t " +
      FieldText({{"h_resolution", halftone.h_resolution},
                 {"v_resolution", halftone.v_resolution},
                 {"bit_per_color", halftone.bit_per_color},
                 {"ht_sub_type", halftone.ht_sub_type},
                 {"h_expansion", halftone.h_expansion},
                 {"v_expansion", halftone.v_expansion}}) +
      "\n");

  const OZR_CPR_COLOR_ADJ& color = job.color_adj;
  // Default values and not the job's: nothing of `job` goes into this record, so its lines do not
  // change with the job.
  const OZR_CPR_MTND_ADJ mono;
  Add("\t\t option\n");
  // The second argument indents a text further than its own tabs do, by one here and by three for
  // the lists below.
  Add("\t\t color_adj\n", 1);
  Add("\t\t\t " +
          FieldText({{"gamma", color.gamma},
                     {"brightness", color.brightness},
                     {"contrast;", color.contrast},
                     {"saturation", color.saturation},
                     {"r_strength", color.r_strength},
                     {"g_strength", color.g_strength},
                     {"b_strength", color.b_strength}}) +
          "\n",
      1);
  Add("\t\t mtnd_adj\n", 1);
  Add("\t\t\t " +
          FieldText({{"circle_x", mono.circle_x},
                     {"circle_y", mono.circle_y},
                     {"mono_gamma", mono.mono_gamma},
                     {"mono_brightness", mono.mono_brightness},
                     {"mono_contrast", mono.mono_contrast},
                     {"shadow_tonality", mono.shadow_tonality},
                     {"highlight_tonality", mono.highlight_tonality},
                     {"max_od", mono.max_od},
                     {"highlight_point", mono.highlight_point}}) +
          "\n",
      1);
  const auto hexadecimal = [](uint8_t value) { return MessageText("%02Xh", value); };
  // The limit is the list's own size, so the printer id is not cut, while the calibration table
  // stops after 4 values.
  Add(ListText("printer_id", std::span(job.printer_id), job.printer_id.size(), hexadecimal), 3);
  Add(DecimalList("calib_table", std::span(job.calib_table), 4), 3);
  Add(DecimalList("multi_duty", std::span<const int32_t>(job.multi_duty)), 3);
  // One word more than is shown: 40 bytes are 10 words, 5 are taken, and the list prints 4 and
  // "...". With 16 bytes it prints 4 and no dots. Without an intent offset the list stays empty,
  // and leftover bytes short of a word are dropped.
  std::vector<int32_t> colours(
      std::min<size_t>(image.intent_offset ? job.user_colors.size() / 4 : 0, 5));  // shown as words
  // Copied as bytes, so user_colors needs no alignment; the words come out in the machine's byte
  // order.
  std::copy_n(job.user_colors.begin(), 4 * colours.size(), reinterpret_cast<uint8_t*>(colours.data()));
  Add(DecimalList("user_spec_color", std::span<const int32_t>(colours), 4), 3);
}

void ApiLog::Record(const OZR_CPR_JOB_SETTING& setting) {
  if (!on()) return;
  Add("\t\t OZR_CPR_JOB_SETTING");
  Add(
      MessageText("InkElement : %d, SlutTableType : %d, GridTableType : %d, DitherOrderType : %d, "
                  "DitherOutbit : %d, SmlDirectCalib : %d, SmlOrderType : %d, SmlOutdot : %d \n",
                  setting.InkElement, setting.SlutTableType, setting.GridTableType, setting.DitherOrderType,
                  setting.DitherOutbit, setting.SmlDirectCalib, setting.SmlOrderType, setting.SmlOutdot));
}

void ApiLog::Record(const OZR_CPR_SLUT_GENERAL_VALUE& summary) {
  if (!on()) return;
  const int32_t screens = static_cast<int32_t>(summary.DitherSize.size());
  const auto line = [&](const std::string& fields) { Add("\t\t\t " + fields + "\n"); };
  Add("\t\t slut_general_value\n");
  line(FieldText(
      {{"SlutTotalSize", static_cast<int32_t>(summary.SlutTotalSize)}, {"Dimension", summary.Dimension}}));
  line(FieldText({{"LutKind", summary.LutKind},
                  {"LutGrid", summary.LutGrid},
                  {"LutGridOffset", summary.LutGridOffset}}));
  line(FieldText({{"LutElementSize", summary.LutElementSize},
                  {"LutSize", summary.LutSize},
                  {"LutSizePerColor", summary.LutSizePerColor}}));
  line(FieldText({{"GridInformationSize", summary.GridInformationSize},
                  {"GridTableSize", summary.GridTableSize},
                  {"PreTableSize", summary.PreTableSize}}));
  Add(DecimalList("SmlSizePerColor", std::span<const int32_t>(summary.SmlSizePerColor)), 3);
  // The number of screens is told, but just the first one's size; without a screen that is 0 and
  // DitherSize is not indexed.
  line(FieldText({{"DitherNum", screens},
                  {"DitherSize", screens > 0 ? summary.DitherSize[0] : 0},
                  {"DitherOffsetSizePerColor", summary.DitherOffsetSizePerColor},
                  {"DitherIndexSizePerColor", summary.DitherIndexSizePerColor}}));
}

// `kind` alone decides what `value` is read as, so the two must belong together: one int32, a
// table of rates or an ink record. A kind outside these three leaves no text.
void ApiLog::AdjustmentValue(int32_t kind, const void* value) {
  if (!on()) return;
  const auto header = [&](const char* name) {
    Add(MessageText("\t kind = %s\n", name));
    Add("\t value\n");
  };
  const auto list = [&](const char* name, const int32_t* values, int32_t count) {
    Add(DecimalList(name, std::span(values, static_cast<size_t>(count))), 2);
  };
  if (kind == OZR_LUT_ADJUST_W_PRINT_OUTPUT) {
    header("OZR_LUT_ADJUST_W_PRINT_OUTPUT");
    Add("\t\t " + FieldText({{"type", *static_cast<const int32_t*>(value)}}) + "\n");
  } else if (kind == OZR_LUT_ADJUST_W_PRINT_CALC_W) {
    const auto& rates = *static_cast<const OzrReductionRates*>(value);
    header("OZR_LUT_ADJUST_W_PRINT_CALC_W");
    // Both arrays are read for 16 values, so they must hold as many.
    list("reduction_rate", rates.reduction_rate.data(), 16);
    list("reduction_w_min", rates.reduction_w_min.data(), 16);
    Add("\t\t " + FieldText({{"w_max", rates.w_max}, {"w_min", rates.w_min}, {"rate", rates.rate}}) + "\n");
  } else if (kind == OZR_LUT_ADJUST_W_PRINT_REDUCTION_INK) {
    const auto& ink = *static_cast<const OzrReductionInk*>(value);
    header("OZR_LUT_ADJUST_W_PRINT_REDUCTION_INK");
    // The bound comes from target_color, yet range_color is read with the same count and must be
    // no shorter. dimension is printed below as it came.
    const int32_t dimension = std::clamp<int32_t>(ink.dimension, 0, std::size(ink.target_color));
    list("target_color", ink.target_color, dimension);
    list("range_color", ink.range_color, dimension);
    Add("\t\t " +
        FieldText({{"dimension", ink.dimension},
                   {"reduction_color_idx", ink.reduction_color_idx},
                   {"reduction_white_idx", ink.reduction_white_idx}}) +
        "\n");
    // Nine values go in and eight are shown, so the list ends in "..." as a hint at the rest.
    Add(DecimalList("reduction_table", std::span(ink.reduction_table, 9), 8), 2);
  }
}

void ApiLog::Addresses(const char* name, const void* lines, int32_t count) {
  // The pointer is taken as an array of `count` addresses; the lines themselves are not read. A
  // null array prints as NULL.
  const std::span list(static_cast<const void* const*>(lines), static_cast<size_t>(count));
  Add(ListText(name, list, 2 * kMaxPlanes, AddressText), 1);
}

void ApiLog::HalftoneCall(uint8_t* const* output, int32_t rows, const ConvertCall& call, int32_t channels) {
  if (!on()) return;
  Addresses("input_buffer", call.input_buffer, call.v_size * channels);
  Addresses("intent_data", call.intent_data, call.v_size);
  Addresses("output_buffer", output, call.v_size * rows);
  Add("\t generate_flag = NULL" + SpanText(call));
}

void ApiLog::ColorCall(uint8_t* const* output, int32_t rows, const ConvertCall& call, int32_t channels) {
  if (!on()) return;
  // The output comes first here, and the texts for GoOn start with a comma, since they carry on
  // the list before them.
  Addresses("ink_buffer", output, call.v_size * rows);
  GoOn(", start_offset = 0, data_size = 0");
  Addresses("input_buffer", call.input_buffer, call.v_size * channels);
  Addresses("intent_data", call.intent_data, call.v_size);
  GoOn(SpanText(call));
}

void ApiLog::DumpPrinterId(std::span<const uint8_t> block) const {
  constexpr uint32_t kWanted = kLogColourConversion | kLogApi;
  // Asks for both flags, not for either, and leaves on() out. The path is empty until Bind has set
  // it.
  if (!log() || printer_id_path_.empty() || (log()->flags & kWanted) != kWanted) return;
  // The payload stands behind the tag, the length (one byte, or two behind the second tag) and one more byte.
  const uint8_t tag = block.empty() ? 0 : block[0];
  const size_t head = tag == 0x30 ? 4 : 3;
  // The size is tested first, as size - head is unsigned and would wrap. A 20-byte block with tag
  // 0x30 adds 16 bytes; one of 4 bytes adds nothing.
  if ((tag == 0x20 || tag == 0x30) && block.size() > head)
    AppendToFile(printer_id_path_.c_str(), block.data() + head, block.size() - head);
}

}  // namespace qxhr
