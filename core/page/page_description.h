// The page as the host described it at QXHR_StartPage: checked against what the printer can do, copied, with
// groups of channels and inks resolved into their codes. Job controller, halftone stage and outputs read it
// for the whole page; after SetPageInfo nothing in it points into the host's memory.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "common/result.h"
#include "core/params/code_list.h"
#include "qxhr/qxhr.h"

namespace qxhr {

class CPRTInfoSet;
class TimingLog;

constexpr int32_t kMaxImages = 10;
constexpr int32_t kMaxConversions = 10;
constexpr int32_t kMaxGroups = 3;

constexpr int32_t kDefaultMargin = 71;  // page units: of a margin that the print-mode file leaves out

// Channels of RGB and CMYK images, whose host names only the group.
constexpr int32_t kRgbChannels[] = {0, 1, 2, QXHR_CH_OBJECT_TYPES};
constexpr int32_t kCmykChannels[] = {4, 5, 6, 7};

// How a page's edges are softened (core/pipeline/geometric_ctrl.h). In the last two modes the page comes
// together with its filtered copy.
enum GeometricMode {
  kGeometricOff = 0,
  kGeometricMerge = 1,
  kGeometricEdge = 3,
  kGeometricAnyResolution = 4
};

// Size and resolution of a page. All its images have the same.
struct PageExtent {
  int32_t width, height;  // pixels, lines
  int32_t res_x, res_y;   // dots per inch

  // The page in dots of another resolution; 0 when it has none itself.
  int32_t DotsAcross(int32_t resolution) const { return ToDots(width, resolution, res_x); }
  int32_t DotsDown(int32_t resolution) const { return ToDots(height, resolution, res_y); }

 private:
  static int32_t ToDots(int32_t pixels, int32_t resolution, int32_t own_resolution) {
    return own_resolution > 0 ? static_cast<int32_t>(int64_t{pixels} * resolution / own_resolution) : 0;
  }
};

// Image numbers; entries behind `count` are -1.
struct ImageList {
  int32_t count = 0;
  std::array<int32_t, kMaxImages> images{-1, -1, -1, -1, -1, -1, -1, -1, -1, -1};

  std::span<const int32_t> list() const { return {images.data(), static_cast<size_t>(count)}; }
};

// A conversion's own parameter values. The records point into `values`.
struct CustomParams {
  std::vector<QXHR_CUSTOM_PARAM> records;
  std::vector<std::vector<int32_t>> values;  // bytes of text and byte parameters are packed into them
};

// The records that a page consists of. Their pointers lead into the lists beside them.
struct PageRecords {
  // Paper and output groups. A host that named no group gets one with all inks and all conversions.
  BASE_INFO base{};
  int32_t group_count = 0;
  std::array<OUTGROUP, kMaxGroups> groups{};
  std::array<CodeList, kMaxGroups> group_codes;
  std::array<std::array<int32_t, kMaxCodes>, kMaxGroups> group_ink_flags{};  // by position in ht_out_inks
  std::array<std::array<int32_t, kMaxConversions>, kMaxGroups> group_conversions{};

  // Images, in the size that `thinning` leaves of them. An RGB image has kRgbChannels, the
  // last being the plane of object types.
  int32_t image_count = 0;
  std::array<IMAGE_INFO, kMaxImages> images{};
  std::array<CodeList, kMaxImages> image_codes;
  ImageList ccc_images;     // channel code 17: they choose the conversion pixel by pixel
  ImageList marked_images;  // channel code 18

  PageExtent extent() const {
    const IMAGE_INFO& any = images[0];
    return {any.image_size_x, any.image_size_y, any.image_res_x, any.image_res_y};
  }

  int32_t conversion_count = 0;
  std::array<CONV_INFO, kMaxConversions> conversions{};
  std::array<CodeList, kMaxConversions> conversion_codes;
  std::array<CustomParams, kMaxConversions> custom_params;
  std::array<int32_t, kMaxConversions> tinted_white{};  // 1: the conversion's image has channel 102

  std::vector<CCC> ccc;
  std::vector<std::vector<int32_t>> ccc_conversions;
  std::vector<std::vector<int32_t>> ccc_values;

  // The current band. `areas` are the host's, moved down by `band_offset` lines.
  std::vector<AREA_INFO> areas;
  int32_t band_offset = 0;

  // What the printer can do (kParamImageInfoMax and those behind it).
  int32_t group_max = 0;
  int32_t image_max = 0;
  int32_t ccc_max = 0;
  int32_t conversion_max = 0;
  int32_t area_max = 0;
  std::vector<int32_t> ink_codes;          // single inks and groups that output lists may name
  std::vector<int32_t> data_types;         // of ordinary images
  std::vector<int32_t> second_data_types;  // of images that come after all ordinary ones
  std::vector<int32_t> channel_counts;
  std::vector<int32_t> channel_codes;

  CodeList all_inks;            // kParamPrintInksetAll
  CodeList colour_inks;         // kParamPrintInksetColor
  CodeList tinted_white_inks;   // kParamPrintInksetTintedWhite
  CodeList mode_inks;           // kParamPrintInksetAll as the print mode has it
  CodeList source_inks;         // kParamSourceInksetAll
  CodeList source_colour_inks;  // kParamSourceInksetColor
  CodeList ht_in_inks;          // kParamHalftoneInInksetAll, into halftoning
  CodeList ht_out_inks;         // kParamHalftoneOutInksetAll, out of it
  CodeList extra_inks;          // kParamLayerInks

  int32_t thinning = 1;  // an ink estimate may do with one pixel of so many, across and down
  GeometricMode geometric_mode = kGeometricOff;
};

class HSCtrl : public PageRecords {
 public:
  HSCtrl() = default;
  HSCtrl(const HSCtrl& other);
  HSCtrl& operator=(const HSCtrl& other);

  // Set by the owner before SetPageInfo.
  CPRTInfoSet* store = nullptr;
  int32_t spool_type = 0;
  TimingLog* timing_log = nullptr;  // null: timing log off

  // Checks and copies the description of a page. On failure message() says why and the page is not usable.
  Result SetPageInfo(const BASE_INFO* base_info, int32_t image_info_num, const IMAGE_INFO* image_info,
                     int32_t conv_info_num, const CONV_INFO* conv_info, GeometricMode mode = kGeometricOff);
  // Keeps the areas of a band in `areas`, moved by the page's offset.
  void SetBandInfo(std::span<const AREA_INFO> band_areas);

  const std::string& message() const { return message_; }  // of the last SetPageInfo; empty after a good one

  // Plane pointers that the host gives for an image in a band. An RGB image has four channels, but three
  // planes when its pixels hold no object type.
  int32_t HostPlaneCount(const IMAGE_INFO& image) const;
  // From a pixel to the next in the host's planes, whatever an ink estimate leaves out; below 0: bits.
  int32_t HostPixelBytes(const IMAGE_INFO& image) const { return image.bytes_for_next_pixel / thinning; }
  static int32_t HostSampleBytes(const IMAGE_INFO& image) { return image.data_type < 0 ? 2 : 1; }

  // Lets every record count and point to its own lists. For whoever changes the lists afterwards.
  void AimPointers();

 private:
  using HostImages = std::span<const IMAGE_INFO>;
  using HostConversions = std::span<const CONV_INFO>;

  // page_capabilities.cpp
  Result LoadPrinterCaps();
  Result LoadInkSets();
  Result LoadThinning();

  // page_checks.cpp: images
  Result CheckImageInfos(HostImages host_images);
  Result CheckHalftoned(HostImages host_images);
  Result CollectCccImages(HostImages host_images);
  Result CheckImageFields(int32_t index, const IMAGE_INFO& image);
  Result CheckDataType(int32_t index, const IMAGE_INFO& image, bool& second_kind);
  bool IsResolutionSupported(const IMAGE_INFO& image) const;
  Result CheckImageConsistency(HostImages host_images);

  // page_output_checks.cpp: conversions, paper, output groups
  Result CheckConvInfos(HostConversions host_conversions);
  Result CheckCustomParam(int32_t index, int32_t param, const QXHR_CUSTOM_PARAM& custom);
  Result CheckPaper(const BASE_INFO& host_base);
  Result CheckOutGroups(const BASE_INFO& host_base);
  Result CheckOutGroupRecord(int32_t index, const OUTGROUP& group);
  Result CheckColorConvChInfo(const BASE_INFO& host_base);
  Result CheckColorConvChRecord(int32_t index, const CCC& record);

  // page_copies.cpp
  Result BuildImageCopies(HostImages host_images);
  Result ExpandChannels(int32_t index, const IMAGE_INFO& image, bool& all_sources);
  void ComputeBandOffset();
  Result CopyConvInfos(HostConversions host_conversions);
  Result ExpandOutInkCodes(std::span<const int32_t> host_codes, CodeList& inks);
  void FilterOutInkCodes(CodeList& inks, bool all) const;
  void CopyCustomParams(CustomParams& copies, const CONV_INFO& info) const;
  Result CopyBaseInfo(const BASE_INFO& host_base);
  void CopyColorConvChInfo(const BASE_INFO& host_base);
  Result ExtendPaperSize(const IMAGE_INFO& image);

  Result Fail(Result code, std::string text) {
    message_ = std::move(text);
    return code;
  }

  std::string message_;
};

}  // namespace qxhr
