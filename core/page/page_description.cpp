/*
 * Turns the host's description of a page into records that own all they point to, and places each
 * band on that page. SetPageInfo clears the old records, then alternates checks and copies, each
 * stage building on the ones before, and stops at the first failure. Until its last step the
 * copies still carry the host's pointers; AimPointers then leads them into the lists beside them.
 * Copying a holder needs the same step, or the new records would point into the old holder.
 * SetBandInfo uses the offset found for the page, so it comes after SetPageInfo.
 */
#include "core/page/page_description.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "core/params/param_store.h"

namespace qxhr {

// Both holders share one store and one timing log; only the records and the message are
// duplicated.
HSCtrl::HSCtrl(const HSCtrl& other)
    : PageRecords(other),
      store(other.store),
      spool_type(other.spool_type),
      timing_log(other.timing_log),
      message_(other.message_) {
  AimPointers();
}

HSCtrl& HSCtrl::operator=(const HSCtrl& other) {
  if (this == &other) return *this;
  PageRecords::operator=(other);
  store = other.store;
  spool_type = other.spool_type;
  timing_log = other.timing_log;
  message_ = other.message_;
  AimPointers();
  return *this;
}

void HSCtrl::AimPointers() {
  base.p_out_group_info = groups.data();
  // Covers unused slots too; their lists are empty, so their counts become 0. use_conv_num is left
  // alone because group_conversions has no count of its own.
  for (size_t g = 0; g < groups.size(); ++g) {
    groups[g].out_ink_num = group_codes[g].count;
    groups[g].p_out_ink_code = group_codes[g].codes.data();
    groups[g].p_use_conv_index = group_conversions[g].data();
  }
  for (size_t i = 0; i < images.size(); ++i) {
    images[i].data_ch_num = image_codes[i].count;
    images[i].p_data_ch_code = image_codes[i].codes.data();
  }
  for (size_t i = 0; i < conversions.size(); ++i) {
    conversions[i].out_ink_num = conversion_codes[i].count;
    conversions[i].p_out_ink_code = conversion_codes[i].codes.data();
    CustomParams& custom = custom_params[i];
    for (size_t k = 0; k < custom.records.size(); ++k) custom.records[k].the_value = custom.values[k].data();
    conversions[i].custom_param_num = static_cast<int32_t>(custom.records.size());
    conversions[i].p_custom_param = custom.records.data();
  }
  for (size_t i = 0; i < ccc.size(); ++i) {
    ccc[i].p_conv_info_index = ccc_conversions[i].data();
    ccc[i].p_color_conv_ch_value = ccc_values[i].data();
  }
  base.color_conv_ch_info_num = static_cast<int32_t>(ccc.size());
  base.p_color_conv_ch_info = ccc.data();
}

int32_t HSCtrl::HostPlaneCount(const IMAGE_INFO& image) const {
  constexpr int32_t kColours = 3;
  // The copy of an RGB image lists four channels, but a step of three samples leaves no room for
  // an object type: 3 bytes, or 6 with two-byte samples. Any other step keeps the full count.
  const bool no_object_types = std::abs(image.data_type) == QXHR_DATA_RGB &&
                               HostPixelBytes(image) == kColours * HostSampleBytes(image);
  return no_object_types ? kColours : image.data_ch_num;
}

Result HSCtrl::SetPageInfo(const BASE_INFO* base_info, int32_t image_info_num, const IMAGE_INFO* image_info,
                           int32_t conv_info_num, const CONV_INFO* conv_info, GeometricMode mode) {
  message_.clear();
  if (!base_info || !image_info || !conv_info) return QXHR_ERR_PARAM;
  if (!store) return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, "(HSCtrl)CPRTInfoSet is QX_NULL\n");
  // Resets the records only; store, spool_type and timing_log are outside them and survive. The
  // copying stages append to these lists and count on finding them empty.
  static_cast<PageRecords&>(*this) = PageRecords();
  geometric_mode = mode;
  image_count = image_info_num;
  conversion_count = conv_info_num;
  // A negative count would turn into a huge size here. The members keep the count as given, for
  // the checks to judge.
  const HostImages host_images(image_info, static_cast<size_t>(std::max(image_count, 0)));
  const HostConversions host_conversions(conv_info, static_cast<size_t>(std::max(conversion_count, 0)));

  if (Result r = LoadPrinterCaps()) return r;
  if (Result r = CheckImageInfos(host_images)) return r;
  if (Result r = BuildImageCopies(host_images)) return r;
  if (Result r = CheckConvInfos(host_conversions)) return r;
  if (Result r = CopyConvInfos(host_conversions)) return r;
  if (Result r = CheckPaper(*base_info)) return r;
  if (Result r = CheckOutGroups(*base_info)) return r;
  if (Result r = CheckColorConvChInfo(*base_info)) return r;
  if (Result r = CopyBaseInfo(*base_info)) return r;
  if (Result r = ExtendPaperSize(host_images[0])) return r;
  for (size_t i = 0; i < host_conversions.size(); ++i) {
    const IMAGE_INFO& image = host_images[static_cast<size_t>(host_conversions[i].image_index)];
    const int32_t* codes = image.p_data_ch_code;
    // Looks at the host's codes, because in image_codes the group has already been replaced by its
    // inks.
    tinted_white[i] = std::count(codes, codes + image.data_ch_num, QXHR_INKS_TINTED_WHITE) > 0;
  }
  AimPointers();
  return 0;
}

void HSCtrl::SetBandInfo(std::span<const AREA_INFO> band_areas) {
  areas.assign(band_areas.begin(), band_areas.end());
  const auto moved = [&](int32_t line) {
    constexpr int64_t kLast = std::numeric_limits<int32_t>::max();
    // The sum is formed in 64 bits and held within plus or minus the largest int32_t, so even an
    // extreme line cannot wrap round.
    return static_cast<int32_t>(std::clamp(int64_t{line} + band_offset, -kLast, kLast));
  };
  for (AREA_INFO& area : areas) {  // clips are relative to the band and move with it
    area.band_rect.top = moved(area.band_rect.top);
    area.band_rect.bottom = moved(area.band_rect.bottom);
  }
}

}  // namespace qxhr
