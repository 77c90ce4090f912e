/*
 * Checks the init record of a job and answers parameter lookups for it. The constructor finds the
 * conversion and its image and refuses bad counts, null lists and unknown custom identifiers, so
 * the other methods use both without checking again. GetValue prefers a value that the conversion
 * brings along and otherwise asks the host's function. The has_ queries combine the image, the
 * record and such parameters.
 */
#include "halftone/module/job_input.h"

#include <algorithm>

#include "common/result.h"

namespace qxhr {
namespace {

// Parameters that a conversion may replace, and the identifier that its own value has.
struct CustomId {
  int32_t param;
  int32_t custom;
};
// Parameters not listed here come from the host alone, and the constructor refuses custom
// identifiers that are not listed.
constexpr CustomId kCustomIds[] = {
    {kParamBrightness, 601},      {kParamContrast, 602},        {kParamSaturation, 603},
    {kParamRedStrength, 604},     {kParamGreenStrength, 605},   {kParamBlueStrength, 606},
    {kParamGamma, 607},           {kParamPrinterIdBlock, 613},  {kParamCalibrationTable, 615},
    {kParamSecondTableFile, 616}, {kParamSecondTableData, 617}, {kParamInkValues, 619},
    {kParamColorControl1, 639},   {kParamColorControl2, 641},
};

bool IsCodeList(const int32_t* codes, int32_t count) {
  // A null list is fine as long as its count is 0.
  return count >= 0 && count <= kMaxInks && (codes || count == 0);
}

}  // namespace

JobInput::JobInput(const HTIF_INIT_PARAM& init) : record_(init) {
  if (!init.m_getValueParam || !init.m_getValueFunc) throw QxhrException(QXHR_ERR_PARAM, "");
  const auto entry = [](auto* list, int32_t count, int32_t index) {
    return list && index >= 0 && index < count ? list + index : nullptr;
  };
  conversion_ = entry(init.p_conv_info, init.ht_conv_info_num, init.ht_conv_index);
  // Without a conversion there is no image either, so the one test below covers both.
  if (conversion_) image_ = entry(init.p_image_info, init.ht_image_info_num, conversion_->image_index);
  if (!image_) throw QxhrException(QXHR_ERR_INTERNAL, "");

  if (!IsCodeList(image_->p_data_ch_code, image_->data_ch_num) ||
      !IsCodeList(conversion_->p_out_ink_code, conversion_->out_ink_num) ||
      conversion_->custom_param_num < 0 ||
      (conversion_->custom_param_num > 0 && !conversion_->p_custom_param))
    throw QxhrException(QXHR_ERR_PARAM, "");

  // All identifiers are checked up front: a wrong one fails the job even if nobody asks for its
  // parameter.
  for (int32_t i = 0; i < conversion_->custom_param_num; ++i) {
    const int32_t id = conversion_->p_custom_param[i].id;
    if (std::none_of(std::begin(kCustomIds), std::end(kCustomIds),
                     [&](const CustomId& known) { return known.custom == id; }))
      throw QxhrException(QXHR_ERR_PARAM_OUTRANGE, "HT: CUSTOM_PARAM ID error");
  }
}

bool JobInput::has_intent() const {
  const auto is_intent_image = [](const IMAGE_INFO& image) {
    // The constructor checked the lists of the chosen image only, so those of the others are
    // tested here before the first code is read.
    return image.data_type == QXHR_DATA_MONO && image.data_ch_num > 0 && image.p_data_ch_code &&
           *image.p_data_ch_code == QXHR_CH_OBJECT_TYPES;
  };
  const auto codes = channels();
  return std::find(codes.begin(), codes.end(), QXHR_CH_OBJECT_TYPES) != codes.end() ||
         std::any_of(record_.p_image_info, record_.p_image_info + record_.ht_image_info_num, is_intent_image);
}

bool JobInput::has_colours() const {
  // The sign of the type does not matter here: a negative RGB type counts as RGB.
  const int32_t type = std::abs(image_->data_type);
  return type == QXHR_DATA_RGB || type == QXHR_DATA_CMYK;
}

bool JobInput::has_ink_layers() const {
  constexpr int32_t kVsl3 = QXHR_SPOOL_VSL3;
  if (image_->data_type == QXHR_DATA_INKS && params_.Int(kParamSpoolType) == kVsl3) return false;
  // A missing percentage reads as -1 and means no limit, while 0 is a limit. Layer inks alone are
  // enough, but the layer level must reach its minimum in either case.
  return record_.layer_level >= record_.layer_level_min &&
         (params_.IntOr(kParamInkLimitPercent, -1) >= 0 || params_.Get(kParamLayerInks).count > 0);
}

int32_t JobInput::GetValue(void* self, int32_t id, void** value, int32_t* element_size, int32_t* type) {
  const auto& job = *static_cast<const JobInput*>(self);
  const auto known = std::find_if(std::begin(kCustomIds), std::end(kCustomIds),
                                  [&](const CustomId& entry) { return entry.param == id; });
  if (known != std::end(kCustomIds)) {
    // With custom identifiers 601, 602, 601, a request for the brightness takes the entry at index
    // 2.
    for (int32_t i = job.conversion_->custom_param_num; i-- > 0;) {  // the last one wins
      const QXHR_CUSTOM_PARAM& custom = job.conversion_->p_custom_param[i];
      if (custom.id != known->custom) continue;
      *value = custom.the_value;
      // Blocks are counted in bytes, other values in 32-bit integers. The caller gets a pointer to
      // the conversion's own data, not a copy.
      const bool is_block = IsBlockParam(custom.id);
      *element_size = is_block ? 1 : sizeof(int32_t);
      *type = is_block ? kParamUint08Array : kParamSint32Array;
      return custom.num;
    }
  }
  return job.record_.m_getValueFunc(job.record_.m_getValueParam, id, value, element_size, type);
}

}  // namespace qxhr
