// Is the host's description of the page's images possible on this printer? The first fault ends the page.
#include <algorithm>

#include "common/file_io.h"
#include "core/page/page_description.h"
#include "core/params/param_store.h"

namespace qxhr {
namespace {

constexpr int32_t kPrinterResolutionData = 7;  // data type that is compared in the printer's resolution
constexpr int32_t kOneBitPixel = -1;           // bytes_for_next_pixel of halftoned images
constexpr int32_t kTwoBitPixel = -2;

std::span<const int32_t> Channels(const IMAGE_INFO& image) {  // never more than a checked image can have
  return {image.p_data_ch_code, static_cast<size_t>(std::clamp(image.data_ch_num, 0, kMaxCodes))};
}

}  // namespace

Result HSCtrl::CheckImageInfos(HostImages host_images) {
  if (image_count < 1)
    return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("image_info_num(%d) >= 1\n", image_count));
  const int64_t most = int64_t{image_max} + ccc_max;
  if (image_count > most || image_count > kMaxImages)
    return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("image_info_num (%d) > support_image_index_max (%d)\n",
                                                     image_count, static_cast<int32_t>(most)));
  if (Result r = CheckHalftoned(host_images)) return r;
  if (Result r = CollectCccImages(host_images)) return r;
  bool second_kind = false;
  for (int32_t i = 0; i < image_count; ++i) {
    const IMAGE_INFO& image = host_images[static_cast<size_t>(i)];
    if (Result r = CheckImageFields(i, image)) return r;
    if (Result r = CheckDataType(i, image, second_kind)) return r;
  }
  return CheckImageConsistency(host_images);
}

// Of pages that the host has halftoned itself; others pass.
Result HSCtrl::CheckHalftoned(HostImages host_images) {
  const auto is_halftoned = [](const IMAGE_INFO& image) { return image.data_type == QXHR_DATA_HALFTONED; };
  if (std::ranges::none_of(host_images, is_halftoned)) return 0;
  if (!std::ranges::all_of(host_images, is_halftoned))
    return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, "IMAGE_INFO[i] data_type is not QXHR_HALFTONE_DIRECT\n");

  const IMAGE_INFO& image = host_images[0];
  const auto bits = store->Int(kParamHalftoneBitsPerColor);
  if (!bits) return Fail(QXHR_ERR_INTERNAL, "Can't get IDS32_H_PRT_BIT_P_COLOR value\n");
  const int32_t pixel = image.bytes_for_next_pixel;
  if (*bits == 1 && pixel != kOneBitPixel)
    return Fail(
        QXHR_ERR_PARAM_OUTRANGE,
        MessageText("IMAGE_INFO[0] bytes_for_next_pixel(%d) != QXHR_HALFTONE_1BIT_PER_PIXEL\n", pixel));
  if (*bits == 2 && pixel != kTwoBitPixel)
    return Fail(
        QXHR_ERR_PARAM_OUTRANGE,
        MessageText("IMAGE_INFO[0] bytes_for_next_pixel(%d) != QXHR_HALFTONE_2BIT_PER_PIXEL\n", pixel));

  const auto res_x = store->Int(kParamHalftoneResX), res_y = store->Int(kParamHalftoneResY);
  if (!res_x) return Fail(QXHR_ERR_INTERNAL, "Can't get QXIDS32_PRT_RES_X value\n");
  if (!res_y) return Fail(QXHR_ERR_INTERNAL, "Can't get QXIDS32_PRT_RES_y value\n");
  if (image.image_res_x != *res_x || image.image_res_y != *res_y)
    return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("Resolution of IMAGE_INFO[0] (%dx%d) is not supported\n",
                                                     image.image_res_x, image.image_res_y));
  if (image.image_size_x <= 0)
    return Fail(QXHR_ERR_PARAM_OUTRANGE,
                MessageText("IMAGE_INFO[0] image_size_x (%d) <= 0\n", image.image_size_x));
  if (image.image_size_y <= 0)
    return Fail(QXHR_ERR_PARAM_OUTRANGE,
                MessageText("IMAGE_INFO[0] image_size_y (%d) <= 0\n", image.image_size_y));
  return 0;
}

Result HSCtrl::CollectCccImages(HostImages host_images) {
  for (int32_t i = 0; i < image_count; ++i) {
    const IMAGE_INFO& image = host_images[static_cast<size_t>(i)];
    if (!image.p_data_ch_code && image.data_ch_num > 0)
      return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, MessageText("IMAGE_INFO[%d].p_data_ch_code = QX_NULL\n", i));
    if (!Contains(Channels(image), QXHR_CH_CONVERSION)) continue;
    if (image.data_ch_num > 1)
      return Fail(QXHR_ERR_PARAM_NOT_SUPPORT,
                  MessageText("IMAGE_INFO[%d].data_ch_num of color_convert_channel_info > 1\n", i));
    ccc_images.images[static_cast<size_t>(ccc_images.count++)] = i;
  }
  if (image_count == 1 && ccc_images.count == 1)
    return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, "(not support)image_info_num = 1, ccc only\n");
  if (ccc_images.count > ccc_max)
    return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("ccc_num (%d) > %d\n", ccc_images.count, ccc_max));
  return 0;
}

Result HSCtrl::CheckImageFields(int32_t index, const IMAGE_INFO& image) {
  const int32_t count = image.data_ch_num, pixel = image.bytes_for_next_pixel;
  if (count > kMaxCodes)
    return Fail(
        QXHR_ERR_PARAM_OUTRANGE,
        MessageText("IMAGE_INFO[%d] data_ch_num (%d) > QXHR_INK_NUM_MAX  (need rebuild)\n", index, count));
  if (count < 1)
    return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("IMAGE_INFO[%d] data_ch_num (%d) < 1 \n", index, count));
  const auto channels = Channels(image);
  for (const int32_t code : channels)
    if (!Contains(channel_codes, code))
      return Fail(QXHR_ERR_PARAM_NOT_SUPPORT,
                  MessageText("IMAGE_INFO[%d] p_data_ch_code (Not found support value)\n", index));
  for (const int32_t code : channels)
    if (std::count(channels.begin(), channels.end(), code) > 1)
      return Fail(QXHR_ERR_PARAM_NOT_SUPPORT,
                  MessageText("IMAGE_INFO[%d] p_data_ch_code (%d). The same value is set.\n", index, code));

  const struct {
    const char* name;
    int32_t value;
  } kPositive[] = {{"image_res_x", image.image_res_x},
                   {"image_res_y", image.image_res_y},
                   {"image_size_x", image.image_size_x},
                   {"image_size_y", image.image_size_y}};
  for (const auto& field : kPositive)
    if (field.value <= 0)
      return Fail(QXHR_ERR_PARAM_OUTRANGE,
                  MessageText("IMAGE_INFO[%d] %s (%d) <= 0\n", index, field.name, field.value));
  if (pixel == 0)
    return Fail(QXHR_ERR_PARAM_OUTRANGE,
                MessageText("IMAGE_INFO[%d] bytes_for_next_pixel (%d)\n", index, pixel));
  if (pixel < 0 && image.data_type != QXHR_DATA_HALFTONED)
    return Fail(QXHR_ERR_PARAM_OUTRANGE,
                MessageText("IMAGE_INFO[%d] bytes_for_next_pixel (%d) < 0\n", index, pixel));
  if (pixel < kTwoBitPixel)
    return Fail(QXHR_ERR_PARAM_OUTRANGE,
                MessageText("IMAGE_INFO[%d] bytes_for_next_pixel (%d) < QXHR_HALFTONE_2BIT_PER_PIXEL\n",
                            index, pixel));
  if (!IsResolutionSupported(image))
    return Fail(QXHR_ERR_PARAM_OUTRANGE,
                MessageText("Resolution of IMAGE_INFO[%d] (%dx%d) is not supported\n", index,
                            image.image_res_x, image.image_res_y));
  return 0;
}

// Types of the second list belong to images that come after all ordinary ones.
Result HSCtrl::CheckDataType(int32_t index, const IMAGE_INFO& image, bool& second_kind) {
  if (Contains(data_types, image.data_type)) {
    if (second_kind)
      return Fail(QXHR_ERR_PARAM_NOT_SUPPORT,
                  MessageText("IMAGE_INFO[%d] data_type ( order error )\n", index));
  } else if (Contains(second_data_types, image.data_type)) {
    second_kind = true;
  } else {
    return Fail(QXHR_ERR_PARAM_NOT_SUPPORT,
                MessageText("IMAGE_INFO[%d] data_type (Not found support value)\n", index));
  }
  if (spool_type == QXHR_SPOOL_INK_AMOUNTS && image.data_type == QXHR_DATA_HALFTONED)
    return QXHR_ERR_PARAM_NOT_SUPPORT;
  if (!Contains(channel_counts, image.data_ch_num))
    return Fail(QXHR_ERR_PARAM_NOT_SUPPORT,
                MessageText("IMAGE_INFO[%d] data_ch_num (Not found support value)\n", index));
  return 0;
}

bool HSCtrl::IsResolutionSupported(const IMAGE_INFO& image) const {
  const int32_t x = image.image_res_x, y = image.image_res_y;
  if (geometric_mode == kGeometricAnyResolution) return true;
  if (store->Int(kParamHalftoneResX) == x && store->Int(kParamHalftoneResY) == y) return true;
  if (image.data_type == QXHR_DATA_HALFTONED) return false;
  const std::vector<int32_t> pairs = store->Ints(kParamSupportedResolutions);
  if (pairs.empty() || pairs.size() % 2 != 0) return (x == 360 || x == 720) && (y == 360 || y == 720);
  for (size_t i = 0; i < pairs.size(); i += 2)
    if (pairs[i] == x && pairs[i + 1] == y) return true;
  return false;
}

// All images cover the same part of the page.
Result HSCtrl::CheckImageConsistency(HostImages host_images) {
  const auto printer_res = store->Int(kParamPrintResX);
  if (!printer_res) return Fail(QXHR_ERR_INTERNAL, "Can't get QXIDS32_PRT_RES_X value\n");
  const auto first = std::find_if(host_images.begin(), host_images.end(), [](const IMAGE_INFO& image) {
    return image.data_type != kPrinterResolutionData;
  });
  const int32_t ref = first == host_images.end() ? 0 : static_cast<int32_t>(first - host_images.begin());
  const IMAGE_INFO& reference = host_images[static_cast<size_t>(ref)];

  const auto differ = [&](const char* name, int32_t expected, int32_t j, int32_t value,
                          const char* space = "") {
    if (expected == value) return false;
    Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("IMAGE_INFO[%d].%s %s(%d) != IMAGE_INFO[%d].%s (%d)\n", ref,
                                              name, space, expected, j, name, value));
    return true;
  };
  for (int32_t j = 0; j < image_count; ++j) {
    const IMAGE_INFO& image = host_images[static_cast<size_t>(j)];
    if (j == ref) continue;
    if (image.data_type != kPrinterResolutionData) {
      if (differ("image_res_x", reference.image_res_x, j, image.image_res_x, " ") ||
          differ("image_res_y", reference.image_res_y, j, image.image_res_y, " ") ||
          differ("image_size_x", reference.image_size_x, j, image.image_size_x) ||
          differ("image_size_y", reference.image_size_y, j, image.image_size_y))
        return QXHR_ERR_PARAM_OUTRANGE;
      continue;
    }
    if (*printer_res != image.image_res_x)
      return Fail(QXHR_ERR_PARAM_OUTRANGE,
                  MessageText("QXIDS32_PRT_RES_X value (%d) != IMAGE_INFO[%d].image_res_x (%d)\n",
                              *printer_res, j, image.image_res_x));
    if (differ("image_res_y", reference.image_res_y, j, image.image_res_y)) return QXHR_ERR_PARAM_OUTRANGE;
    const int64_t width = int64_t{*printer_res} * reference.image_size_x / reference.image_res_x;
    if (width != image.image_size_x)
      return Fail(
          QXHR_ERR_PARAM_OUTRANGE,
          MessageText("output image_size_x of IMAGE_INFO[%d] (%d) != IMAGE_INFO[%d].image_size_x (%d)\n", ref,
                      static_cast<int32_t>(width), j, image.image_size_x));
  }
  return 0;
}

}  // namespace qxhr
