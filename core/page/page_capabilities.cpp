// What the printer can do, as the parameters of the current print mode say; read anew for every page.
#include <algorithm>
#include <limits>

#include "common/file_io.h"
#include "core/page/page_description.h"
#include "core/params/param_store.h"

namespace qxhr {
namespace {

// Ink lists. An empty one is refused, may stay empty, or takes over another.
struct InkSet {
  int32_t id;
  CodeList PageRecords::*list;
  const char* name;
  bool may_be_empty;
  CodeList PageRecords::*otherwise;
};
constexpr InkSet kInkSets[] = {
    {kParamPrintInksetAll, &PageRecords::all_inks, "INKSET_ALL", false, nullptr},
    {kParamPrintInksetColor, &PageRecords::colour_inks, "INKSET_COLOR", false, nullptr},
    {kParamPrintInksetTintedWhite, &PageRecords::tinted_white_inks, "INKSET_TINTED_WHITE", true, nullptr},
    {kParamSourceInksetAll, &PageRecords::source_inks, "INKSET_ALL(src)", false, nullptr},
    {kParamSourceInksetColor, &PageRecords::source_colour_inks, "INKSET_COLOR(src)", false, nullptr},
    {kParamHalftoneInInksetAll, &PageRecords::ht_in_inks, "INKSET_ALL(ht in)", true,
     &PageRecords::source_inks},
    {kParamHalftoneOutInksetAll, &PageRecords::ht_out_inks, "INKSET_ALL(ht out)", true,
     &PageRecords::all_inks},
};

// A largest count, or a list of what is supported; `least` is the least value or list length.
struct Capability {
  int32_t id;
  int32_t PageRecords::*maximum;
  std::vector<int32_t> PageRecords::*list;
  int32_t least;
  const char* name;          // in messages
  const char* missing_name;  // in the message for a maximum without a value
};
constexpr Capability kCapabilities[] = {
    {kParamOutGroupInfoMax, &PageRecords::group_max, nullptr, 1, "out_group_info_max num",
     "out_group_info_max num"},
    {kParamSupportedInkCodes, nullptr, &PageRecords::ink_codes, 1, "support_ink_code num", nullptr},
    {kParamImageInfoMax, &PageRecords::image_max, nullptr, 1, "support_image_info_max",
     "support_image_info_max num"},
    {kParamConvChannelInfoMax, &PageRecords::ccc_max, nullptr, 0, "support_color_convert_channel_info_max",
     "support_color_convert_channel_info_max num"},
    {kParamConvInfoMax, &PageRecords::conversion_max, nullptr, 1, "support_conv_info_max",
     "support_conv_info_max"},
    {kParamAreaInfoMax, &PageRecords::area_max, nullptr, 1, "support_area_info_max", "support_area_info_max"},
    {kParamSupportedDataTypes, nullptr, &PageRecords::data_types, 1, "support_input_data_type num", nullptr},
    {kParamSupportedDataTypes2, nullptr, &PageRecords::second_data_types, 0, "", nullptr},
    {kParamSupportedChannelCounts, nullptr, &PageRecords::channel_counts, 1, "support_input_data_ch num",
     nullptr},
    {kParamSupportedChannelCodes, nullptr, &PageRecords::channel_codes, 1, "support_input_data_ch", nullptr},
};

constexpr int32_t kGeometricImages = 2;  // the page and its filtered copy

}  // namespace

Result HSCtrl::LoadInkSets() {
  for (const InkSet& set : kInkSets) {
    const int32_t stored = store->Reader().Get(set.id).count;
    if (stored > kMaxCodes)
      return Fail(
          QXHR_ERR_PARAM,
          MessageText("GetValue(%s) inkcode_num (%d) > QXHR_INK_NUM_MAX (need rebuild)\n", set.name, stored));
    CodeList& list = this->*set.list = CodeList::Of(store->InkCodes(set.id));
    if (list.count > 0) continue;
    if (!set.may_be_empty)
      return Fail(QXHR_ERR_RESOURCE, MessageText("GetValue(%s) inkcode_num = 0\n", set.name));
    if (set.otherwise) list = this->*set.otherwise;
  }
  extra_inks = CodeList::Of(store->Ints(kParamLayerInks));
  return 0;
}

Result HSCtrl::LoadPrinterCaps() {
  if (!store->table()) return Fail(QXHR_ERR_INTERNAL, "GetValue(INKSET_ALL) inkcode can't get\n");
  if (Result r = LoadInkSets()) return r;
  for (const Capability& capability : kCapabilities) {
    int32_t value;
    if (capability.list) {
      this->*capability.list = store->Ints(capability.id);
      value = static_cast<int32_t>((this->*capability.list).size());
    } else {
      const auto stored = store->Int(capability.id);
      if (!stored)
        return Fail(QXHR_ERR_INTERNAL, MessageText("GetValue(%s) can't get\n", capability.missing_name));
      this->*capability.maximum = value = *stored;
    }
    if (value < capability.least)
      return Fail(QXHR_ERR_PARAM_OUTRANGE,
                  MessageText("GetValue(%s) (%d) < %d\n", capability.name, value, capability.least));
  }
  if (geometric_mode == kGeometricEdge || geometric_mode == kGeometricAnyResolution)
    image_max = conversion_max = kGeometricImages;
  if (Result r = LoadThinning()) return r;
  mode_inks = CodeList::Of(store->ModeInkCodes());
  return 0;
}

Result HSCtrl::LoadThinning() {
  constexpr int32_t kWithSkippedPixels = 2;
  const auto mode = store->Int(kParamJobInkAmountCalcMode);
  if (!mode) return Fail(QXHR_ERR_INTERNAL, "GetValue(QXIDS32_J_INKAMOUNT_CALC_MODE) can't get.\n");
  if (*mode != kWithSkippedPixels || geometric_mode != kGeometricOff) return 0;  // a filter needs all pixels
  const auto skip = store->Int(kParamJobInkAmountSkipPixel);
  if (!skip) return Fail(QXHR_ERR_INTERNAL, "GetValue(QXIDS32_J_INKAMOUNT_SKIP_PIXEL) can't get.\n");
  thinning = std::clamp(*skip, 0, std::numeric_limits<int32_t>::max() - 1) + 1;
  return 0;
}

}  // namespace qxhr
