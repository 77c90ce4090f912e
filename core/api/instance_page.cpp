// Starting and ending a page: the host's description becomes parameters, then copies, then the job
// controller's page.
#include <algorithm>

#include "common/byte_reader.h"
#include "common/byte_writer.h"
#include "common/file_io.h"
#include "common/guard.h"
#include "core/api/instance.h"
#include "core/params/ink_units.h"

using namespace qxhr;

namespace {

// These run before the description was checked: no more of a list is read than a checked one can have.
template <class T>
std::span<const T> Readable(const T* records, int32_t count, int32_t most) {
  return {records, records ? static_cast<size_t>(std::clamp(count, 0, most)) : 0};
}

bool Overlap(std::span<const int32_t> codes, std::span<const int32_t> wanted) {
  return std::find_first_of(codes.begin(), codes.end(), wanted.begin(), wanted.end()) != codes.end();
}

bool IsInkData(int32_t data_type) {
  return data_type == QXHR_DATA_INKS || data_type == -QXHR_DATA_INKS ||
         (data_type >= QXHR_DATA_HALFTONED && data_type <= 23);
}

}  // namespace

Result QxhrInstance::StartPage(BASE_INFO* base, int32_t image_num, IMAGE_INFO* images, int32_t conv_num,
                               CONV_INFO* conversions) {
  return Run(Operation::kStartPage, "QXHR_StartPage", [&]() -> Result {
    if (!base) return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, "base_info = NULL\n");
    if (!images) return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, "image_info = NULL\n");
    if (!conversions) return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, "conv_info = NULL\n");
    if (Result r = NeedJobCtrl()) return r;
    // The start changes these, and reads them: a page that is refused must not count.
    constexpr int32_t kParams[] = {kParamGeometric, kParamLayerCounter};
    // An entry is empty where the store has no such parameter, and the loop below then leaves it
    // alone. If the layer counter stood at 4 and a refused start has made it 5, 4 is written back.
    const std::optional<int32_t> before[] = {store_.Int(kParams[0]), store_.Int(kParams[1])};
    const Result r =
        CatchAll([&] { return StartDescribedPage(base, image_num, images, conv_num, conversions); });
    for (size_t i = 0; r && i < std::size(kParams); ++i)
      if (before[i]) store_.SetNumber(kParams[i], *before[i]);
    return r;
  });
}

Result QxhrInstance::StartDescribedPage(BASE_INFO* base, int32_t image_num, const IMAGE_INFO* images,
                                        int32_t conv_num, const CONV_INFO* conversions) {
  if (Result r = DescribePage(base, image_num, images, conv_num, conversions)) return r;
  const Result r = page_.geometric_mode ? StartGeometricPage(*base, *conversions) : job_->StartPage(page_);
  // A refusal for call order gets no text here; MainCode keeps the other bits of the code out of
  // the comparison.
  if (r && MainCode(r) != QXHR_ERR_CALL_ORDER) Fail(r, "(JOBCtrl StartPage error)\n");
  return r;
}

// Runs SetPageParams twice: first on the host's own lists, cut to readable lengths, because the
// geometric choice and SetPageInfo come after the parameters are in place, and then on page_.base,
// the page's own copy.
Result QxhrInstance::DescribePage(BASE_INFO* base, int32_t image_num, const IMAGE_INFO* images,
                                  int32_t conv_num, const CONV_INFO* conversions) {
  const HostImages host_images = Readable(images, image_num, kMaxImages);
  const HostConversions host_conversions = Readable(conversions, conv_num, kMaxConversions);
  if (Result r = SetPageParams(*base, host_images, host_conversions)) return r;

  const GeometricMode mode = ChooseGeometricMode(spool_type_, host_images, host_conversions.size(), store_);
  // A geometric page is described as ink amounts for this page alone; spool_type_ stays, so the
  // next page chooses afresh.
  page_.spool_type = mode != kGeometricOff ? QXHR_SPOOL_INK_AMOUNTS : spool_type_;
  if (Result r = page_.SetPageInfo(base, image_num, images, conv_num, conversions, mode))
    return Fail(r, page_.message());

  // Works on the copies in page_, so it can't come before SetPageInfo, and it has to precede the
  // second pass, which applies the dependent parameters.
  SetColorReproduction();  // and once more, as the paper may have grown:
  if (Result r = SetPageParams(page_.base, host_images, host_conversions)) return r;
  if (!trace_.table_log().empty()) Quietly([&] { AppendToFile(trace_.table_log(), table_.Dump()); });
  return 0;
}

Result QxhrInstance::StartGeometricPage(const BASE_INFO& base, const CONV_INFO& conversion) {
  auto geometric = std::make_unique<GeometricCtrl>(store_, trace_, workers_, page_, filtered_page_, *job_);
  const bool in_repeat_mode = order_.Allows(Operation::kEndRepeat);
  // Kept in a local until it has started; on failure it is destroyed here and PageCtrl goes on
  // choosing job_.
  if (Result r = geometric->StartPage(base, conversion, in_repeat_mode)) return r;
  geometric_ = std::move(geometric);
  return 0;
}

Result QxhrInstance::EndPage(int32_t terminate) {
  return Run(Operation::kEndPage, "QXHR_EndPage", [&]() -> Result {
    if (Result r = NeedJobCtrl()) return r;
    // It is gone whatever comes out; called again, the job controller ends what it has of the page.
    const auto geometric = std::move(geometric_);
    return geometric ? geometric->EndPage(terminate) : job_->EndPage(terminate);
  });
}

// Turns the description into parameters in a fixed order: layer, paper and ink sets first, then
// the parameters that depend on others, then what is read back or built from the result. `base` is
// changed: it comes back with the store's paper size.
Result QxhrInstance::SetPageParams(BASE_INFO& base, HostImages images, HostConversions conversions) {
  if (Result r = store_.LoadLayerSettings(base.out_group_info_num)) {
    if (r != QXHR_ERR_PARAM_OUTRANGE) return Fail(r, "Internal parameter(Set NM Parameters) error\n");
    return Fail(r, MessageText("One pass layer print setting error(out_group_info_num=%d)\n",
                               base.out_group_info_num));
  }
  const struct {
    int32_t id, value;
    const char* name;
  } kPaper[] = {{kParamPaperSizeId, base.paper_size_id, "paper_size_id"},
                {kParamPaperWidth, base.paper_size_x, "paper_size_x"},
                {kParamPaperHeight, base.paper_size_y, "paper_size_y"}};
  for (const auto& field : kPaper)
    if (Result r = store_.SetNumber(field.id, field.value))
      return Fail(r, MessageText("base_info %s(%d) is not support\n", field.name, field.value));
  SetInkSetMode(images, conversions);
  table_.RestoreDefault(kParamBaseResolution);  // the last page's command units were made from it
  if (Result r = store_.ApplyDependentParams()) return Fail(r, "Internal parameter setting error\n");

  const auto width = store_.Int(kParamPaperWidth), height = store_.Int(kParamPaperHeight);
  if (!width || !height) return Fail(QXHR_ERR_INTERNAL, "Internal parameter(PaperSize) error\n");
  // The size may have changed while the dependent parameters were applied. In the first pass this
  // writes to the host's own BASE_INFO, in the second to the page's copy.
  base.paper_size_x = *width;
  base.paper_size_y = *height;
  if (Result r = table_.RestoreDefault(kParamDataSent)) return Fail(r, "VSL i flag reset error\n");
  if (!images.empty())
    if (Result r = SetPrinterSize(images[0])) return r;
  // Splitting comes first, so that joined parts, when both are there, replace a second record that
  // the packed data brought.
  SplitDataParam();
  return JoinDataParams();
}

// The page's first image in printer dots.
Result QxhrInstance::SetPrinterSize(const IMAGE_INFO& image) {
  const auto res_x = store_.Int(kParamPrintResX), res_y = store_.Int(kParamPrintResY);
  // Without a print resolution the dots stay as they are, and the page goes on.
  if (!res_x || !res_y) return 0;
  if (image.image_res_x == 0) return Fail(QXHR_ERR_PARAM_OUTRANGE, "IMAGE_INFO[0] image_res_x is ZERO.\n");
  if (image.image_res_y == 0) return Fail(QXHR_ERR_PARAM_OUTRANGE, "IMAGE_INFO[0] image_res_y is ZERO.\n");
  // An image of 100 pixels at 360 dpi becomes 100 * 720 / 360 = 200 dots at a print resolution of
  // 720. The product is formed in 64 bits, and the division drops any fraction.
  store_.SetNumber(kParamPageWidthDots,
                   static_cast<int32_t>(int64_t{image.image_size_x} * *res_x / image.image_res_x));
  store_.SetNumber(kParamPageHeightDots,
                   static_cast<int32_t>(int64_t{image.image_size_y} * *res_y / image.image_res_y));
  return 0;
}

// Which ink sets the page prints with, from the inks that its conversions name.
Result QxhrInstance::SetInkSetMode(HostImages images, HostConversions conversions) {
  enum InksetMode { kColour = 0, kSpecial = 1, kBoth = 2 };
  const std::vector<int32_t> output_type = store_.Ints(kParamLutOutputType);
  // The mode is worked out only when the first output type is negative; otherwise the parameter
  // keeps its value.
  if (output_type.empty() || output_type[0] >= 0) return 0;
  std::vector<int32_t> colour = store_.Ints(kParamPrintInksetColor);
  if (colour.empty()) return QXHR_ERR_INTERNAL;
  colour.insert(colour.end(), {QXHR_INKS_ALL, QXHR_INKS_COLOUR, QXHR_INKS_TINTED_WHITE});
  const std::vector<int32_t> special = {kInk218, QXHR_INKS_ALL, QXHR_INKS_TINTED_WHITE};

  // Does an image bring such inks? Converted colours always do.
  bool prints[2] = {false, false};
  const std::vector<int32_t>* const inks[2] = {&special, &colour};
  // Pass 0 looks for special inks, pass 1 for colour, and each stops at the first conversion that
  // prints some. The image index is checked for a conversion whose inks match, not for those
  // passed over.
  for (int pass = 0; pass < 2; ++pass) {
    for (size_t i = 0; i < conversions.size() && !prints[pass]; ++i) {
      const CONV_INFO& conversion = conversions[i];
      if (!Overlap(Readable(conversion.p_out_ink_code, conversion.out_ink_num, kMaxCodes), *inks[pass]))
        continue;
      if (conversion.image_index < 0 || conversion.image_index >= static_cast<int32_t>(images.size()))
        return Fail(
            QXHR_ERR_PARAM_OUTRANGE,
            MessageText("QXHR_CONVERT_INFO[%d].image_index=%d(over image_info num(%d))\n",
                        static_cast<int>(i), conversion.image_index, static_cast<int>(images.size())));
      const IMAGE_INFO& image = images[static_cast<size_t>(conversion.image_index)];
      prints[pass] = !IsInkData(image.data_type) ||
                     Overlap(Readable(image.p_data_ch_code, image.data_ch_num, kMaxCodes), *inks[pass]);
    }
  }
  // RGB data sent to QXHR_INKS_COLOUR sets `prints` to {false, true} and gives kColour; sent to
  // QXHR_INKS_ALL it sets both and gives kBoth. Neither set gives kBoth as well.
  return store_.SetNumber(kParamInksetMode, prints[0] == prints[1] ? kBoth : prints[0] ? kSpecial : kColour);
}

// That of the last converted image, else of the last one with inks, else the first.
Result QxhrInstance::SetColorReproduction() {
  int32_t chosen = page_.conversions[0].color_reproduction;
  bool converted = false;
  for (int32_t i = 0; i < page_.conversion_count; ++i) {
    const CONV_INFO& conversion = page_.conversions[static_cast<size_t>(i)];
    const int32_t type = std::abs(page_.images[static_cast<size_t>(conversion.image_index)].data_type);
    const bool is_colour = type == QXHR_DATA_RGB || type == QXHR_DATA_CMYK;
    // With RGB at 7 followed by inks at 0, 7 stays, because `converted` shuts the inks out; in the
    // reverse order RGB replaces the inks' value.
    if (is_colour || (type == QXHR_DATA_INKS && !converted)) chosen = conversion.color_reproduction;
    converted = converted || is_colour;
  }
  return store_.SetNumber(kParamColorReproduction, chosen);
}

// Packed data of the host: one JPEG image, or up to two records {type, 3 bytes, uint32 length, data}.
Result QxhrInstance::SplitDataParam() {
  const ByteReader data(store_.Reader().Bytes(kParamJobData));
  if (data.size() == 0) return 0;
  // 0xFF 0xD8 opens a JPEG file. A kParamJobData1 that is set already is kept over the packed
  // image.
  if (data.size() >= 2 && data.U8(0) == 0xFF && data.U8(1) == 0xD8)
    return store_.Reader().Get(kParamJobData1).count
               ? 0
               : store_.SetBytes(kParamJobData1, data.Bytes(0, data.size()));

  constexpr uint64_t kHead = 8, kGap = 4;  // bytes between the records
  Result r = 0;
  uint64_t at = 0;
  for (int record = 0; record < 2 && data.Holds(at, kHead); ++record) {
    const uint64_t length = data.U32(at + 4);
    // A record that claims more than is left ends the loop, and what an earlier record brought
    // stays.
    if (!data.Holds(at + kHead, length)) break;
    const uint8_t type = data.U8(at);
    if (type == 1 || type == 2)
      r = store_.SetBytes(type == 1 ? kParamJobData1 : kParamJobData2, data.Bytes(at + kHead, length));
    // A record at 0 with 10 bytes of data puts the next at 0 + 8 + 10 + 4 = 22. Records of other
    // types are stepped over but still count towards the two.
    at += kHead + length + kGap;
  }
  return r;
}

// The first part's length goes in front of both.
Result QxhrInstance::JoinDataParams() {
  const auto first = store_.Reader().Bytes(kParamJobData2PartA);
  const auto second = store_.Reader().Bytes(kParamJobData2PartB);
  // Both parts are needed; with one missing, kParamJobData2 stays as it is. Parts of 3 and 5 bytes
  // make 4 + 3 + 5 = 12.
  if (first.empty() || second.empty()) return 0;
  return store_.SetBytes(kParamJobData2, ByteWriter().U32(first.size()).Bytes(first).Bytes(second).Take());
}
