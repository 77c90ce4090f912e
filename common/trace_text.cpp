#include "common/trace_text.h"

#include <algorithm>

#include "common/file_io.h"

namespace qxhr {
namespace {

constexpr int32_t kMostRecords = 10;
constexpr int32_t kMostCodes = 20;

std::string Numbers(int32_t count, const int32_t* values) {
  std::string text;
  for (int32_t i = 0; i < std::min(count, kMostCodes); ++i) {
    text += values ? MessageText("%d ", values[i]) : "(NULL) ";
  }
  return text + "\n";
}

std::string CustomParam(const QXHR_CUSTOM_PARAM& param, bool bytes) {
  const std::string text = MessageText("\t\t\t\t id =  %d\n\t\t\t\t num = %d\n", param.id, param.num);
  if (!param.the_value) return text + "\t\t\t\t the_value = NULL\n";
  const auto value = [&](int32_t i) {
    return MessageText("%d ",
                       bytes ? reinterpret_cast<const uint8_t*>(param.the_value)[i] : param.the_value[i]);
  };
  return text + "\t\t\t\t the_value = " + RowsText(param.num, "\t\t\t\t\t\t ", value);
}

std::string ConvChannelText(int32_t count, const CCC* records) {
  std::string text = MessageText("\t\t color_conv_ch_info_num = %d\n", count);
  if (!records) text += "\t\t p_color_conv_ch_info = NULL\n";
  for (int32_t i = 0; records && i < std::min(count, kMostRecords); ++i) {
    const CCC& record = records[i];
    const int32_t values = record.color_conv_index_value_num;
    text += MessageText("\t\t p_color_conv_ch_info[%d]\n", i);
    text += MessageText("\t\t\t image_index = %d\n", record.image_index);
    text += MessageText("\t\t\t color_conv_index_value_num = %d\n", values);
    text += "\t\t\t p_conv_info_index = " + Numbers(values, record.p_conv_info_index);
    text += "\t\t\t p_color_conv_ch_value = " + Numbers(values, record.p_color_conv_ch_value);
  }
  return text;
}

}  // namespace

std::string BytesText(const uint8_t* values, int32_t count) {
  constexpr int32_t kShown = 32;
  if (!values) return "NULL";
  std::string text;
  for (int32_t i = 0; i < std::min(count, kShown); ++i) text += MessageText("%02x ", values[i]);
  return count > kShown ? text + MessageText("... more data exist* [%d]", count) : text;
}

std::string RowsText(int32_t count, const char* indent, const std::function<std::string(int32_t)>& element) {
  constexpr int32_t kInLine = 16, kShown = 160;
  std::string text;
  for (int32_t i = 0; i < std::min(count, kShown); ++i) {
    if (i > 0 && i % kInLine == 0) text += std::string("\n") + indent;
    text += element(i);
  }
  text += "\n";
  return count > kShown ? text + indent + "...(more data exist)\n" : text;
}

std::string BaseInfoText(const BASE_INFO* base) {
  if (!base) return "\t p_base_info == NULL\n";
  std::string text = "\t p_base_info\n";
  text += MessageText("\t\t paper_size_id = %d\n", base->paper_size_id);
  text += MessageText("\t\t paper_size_x = %d\n", base->paper_size_x);
  text += MessageText("\t\t paper_size_y = %d\n", base->paper_size_y);
  text += MessageText("\t\t out_group_info_num = %d\n", base->out_group_info_num);
  text += base->p_out_group_info ? "\t\t p_out_group_info\n" : "\t\t p_out_group_info = NULL\n";
  const int32_t groups = base->p_out_group_info ? std::min(base->out_group_info_num, kMostRecords) : 0;
  for (int32_t i = 0; i < groups; ++i) {
    const OUTGROUP& group = base->p_out_group_info[i];
    text += MessageText("\t\t\t [%d]\n\t\t\t\t out_ink_num = %d\n", i, group.out_ink_num);
    text += "\t\t\t\t p_out_ink_code = " + Numbers(group.out_ink_num, group.p_out_ink_code);
    text += MessageText("\t\t\t\t use_conv_num = %d\n", group.use_conv_num);
    text += "\t\t\t\t p_use_conv_index = " + Numbers(group.use_conv_num, group.p_use_conv_index);
  }
  return text + ConvChannelText(base->color_conv_ch_info_num, base->p_color_conv_ch_info);
}

std::string ImageInfoText(int32_t count, const IMAGE_INFO* images) {
  if (!images) return "\t p_image_info = NULL\n";
  std::string text = MessageText("\t image_info_num = %d\n\t p_image_info\n", count);
  for (int32_t i = 0; i < std::min(count, kMostRecords); ++i) {
    const IMAGE_INFO& image = images[i];
    text += MessageText("\t\t [%d]\n", i);
    text += MessageText("\t\t\t image_res_x = %d\n", image.image_res_x);
    text += MessageText("\t\t\t image_res_y = %d\n", image.image_res_y);
    text += MessageText("\t\t\t image_size_x = %d\n", image.image_size_x);
    text += MessageText("\t\t\t image_size_y = %d\n", image.image_size_y);
    text += MessageText("\t\t\t data_type = %d\n", image.data_type);
    text += MessageText("\t\t\t data_ch_num = %d\n", image.data_ch_num);
    text += "\t\t\t data_ch_code = ";
    text += image.p_data_ch_code ? Numbers(image.data_ch_num, image.p_data_ch_code) : "NULL\n";
    text += MessageText("\t\t\t bytes_for_next_pixel = %d\n", image.bytes_for_next_pixel);
  }
  return text;
}

std::string ConvInfoText(int32_t count, const CONV_INFO* conversions,
                         const std::function<bool(int32_t)>& holds_bytes) {
  if (!conversions) return "\t p_conv_info == NULL\n";
  std::string text = MessageText("\t conv_info_num = %d\n\t p_conv_info\n", count);
  for (int32_t i = 0; i < std::min(count, kMostRecords); ++i) {
    const CONV_INFO& conversion = conversions[i];
    text += MessageText("\t\t [%d]\n", i);
    text += MessageText("\t\t\t image_index = %d\n", conversion.image_index);
    text += MessageText("\t\t\t out_ink_num = %d\n", conversion.out_ink_num);
    text += "\t\t\t p_out_ink_code = ";
    text += conversion.p_out_ink_code ? Numbers(conversion.out_ink_num, conversion.p_out_ink_code) : "NULL\n";
    text += MessageText("\t\t\t color_reproduction = %d\n", conversion.color_reproduction);
    const int32_t params = conversion.custom_param_num;
    text += params == 0 ? "\t\t\t custom_param_num = 0\n"
                        : MessageText("\t\t\t custom_param_num =  %d\n", params);
    for (int32_t k = 0; k < std::min(params, kMostCodes); ++k) {
      text += MessageText("\t\t\t p_custom_param[%d]\n", k);
      if (!conversion.p_custom_param) break;
      const QXHR_CUSTOM_PARAM& param = conversion.p_custom_param[k];
      text += CustomParam(param, holds_bytes(param.id));
    }
  }
  return text;
}

}  // namespace qxhr
