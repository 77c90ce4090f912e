/*
 * Prints pages whose pixels go to the printer instead of halftoned rows. A page start checks the
 * images, lays out the raster pixel, then starts the stage and the output, which depend on the
 * inks found before them. For a band, the images are packed into one raster, which is held to the
 * ink limit, counted for dots where wanted, and sent. The raster is shared by these steps:
 * limiting changes it in place, and for pages of inks the dot count reads it back, so the order of
 * the steps decides what is counted.
 */
#include "core/pipeline/job_ctrl_vsl3.h"

#include <algorithm>
#include <cstdlib>

#include "common/file_io.h"
#include "core/output/failure.h"
#include "core/params/param_store.h"

namespace qxhr {

// --- page start

Result JobCtrlVsl3::OpenPage() {
  const bool mixes_images = store_.IntOr(kParamSpotColorMode, 0) != 0;
  if (Result r = CheckImages(mixes_images)) return r;
  if (Result r = pixels_.StartPage(*page_, mixes_images)) return r;
  const bool counts_dots = output_->DotCountOn();
  const bool reads_pixels = pixels_.ink_image() >= 0 && counts_dots;
  if (reads_pixels) DescribeInkPixels();
  // Only this call's code gets the halftone mark here. Those of the other steps are returned as
  // they come.
  if (Result r = stage_->SetHalftoning(counts_dots)) return r | kFromHalftone;
  if (Result r = stage_->StartPage(reads_pixels ? ink_page_ : *page_, PageTop())) return r;
  // Asks the stage for its gamma values, so the stage has to be started first.
  if (Result r = PrepareInkLimits()) return r;
  if (Result r = stage_->PublishTables()) return r;
  // The output gets the host's page even when the stage was started with ink_page_.
  return output_->StartPage(*page_, stage_->inks(), stage_->plane_indices());
}

// The misspelt texts are those that hosts know.
Result JobCtrlVsl3::CheckImages(bool mixes_images) const {
  const auto refuse = [&](const char* text) { return LogFailure(trace_, QXHR_ERR_PARAM_OUTRANGE, text); };
  int32_t colour_images = 0;
  for (int32_t i = 0; i < page_->image_count; ++i) {
    // A negative type is the 16-bit form of the same data and is held to the same rules.
    const int32_t type = std::abs(page_->images[static_cast<size_t>(i)].data_type);
    if (type == QXHR_DATA_RGB || type == QXHR_DATA_CMYK) ++colour_images;
    if (type != QXHR_DATA_INKS) continue;
    const CodeList& inks = page_->image_codes[static_cast<size_t>(i)];
    // A full list of inks is known by its length alone. Anything else has to be a single colour
    // ink on a page that mixes images, so black alone is refused.
    if (inks.count == page_->source_inks.count || inks.count == page_->source_colour_inks.count) continue;
    if (inks.count != 1 || !mixes_images) return refuse("p_image_info->data_ch_num is not spupport for VSL3");
    if (!page_->source_colour_inks.Has(inks.codes[0]))
      return refuse("p_image_info->p_data_ch_code is not spupport for VSL3 spot color");
  }
  if (colour_images > 1) return refuse("multiple CMYK or RGB image is not spupport for VSL3");
  if (page_->image_count > 1 && !mixes_images)
    return refuse("multiple image is not spupport for VSL3(no spot color mode)");
  return 0;
}

void JobCtrlVsl3::DescribeInkPixels() {
  const auto image = static_cast<size_t>(pixels_.ink_image());
  ink_page_ = *page_;
  ink_page_.image_codes[image] = CodeList::Of(pixels_.inks());
  ink_page_.AimPointers();
  // The positive type, with one byte a channel: samples have been reduced to 8 bits before they
  // reach the raster.
  ink_page_.images[image].data_type = QXHR_DATA_INKS;
  ink_page_.images[image].bytes_for_next_pixel = ink_page_.images[image].data_ch_num;
}

// In layers, pages of single inks keep to the print mode's ink limit, and get the inks that it makes of
// others.
Result JobCtrlVsl3::PrepareInkLimits() {
  // Comes before the early returns, since PrintBand limits inks whenever this list is not empty
  // and would otherwise go on with the last page's.
  ink_limits_.clear();
  const std::optional<int32_t> limit = store_.Int(kParamInkLimitPercent);
  const bool wanted = limit && (*limit >= 0 || !store_.Ints(kParamLayerInks).empty());
  if (!wanted || pixels_.ink_image() < 0 || store_.IntOr(kParamStackedLayerCount, 0) <= 0) return 0;

  // Both stand by position in the printer's ink list.
  const std::vector<int32_t> duties = store_.Ints(kParamInkValues);
  std::vector<int32_t> gamma_0(kMaxCodes), gamma_255(kMaxCodes);
  int32_t unused[2];
  if (Result r = stage_->GetIDFData2(&unused[0], &unused[1], gamma_0.data(), gamma_255.data(), kMaxCodes))
    return r;
  std::vector<LayerInk> inks;
  for (const int32_t code : pixels_.inks()) {
    LayerInk& ink = inks.emplace_back();
    ink.code = code;
    const int32_t position = page_->all_inks.Find(code);
    // An ink that the printer's list lacks keeps its default values but stays in the list, because
    // LimitInks matches inks and planes by position.
    if (position < 0) continue;
    const auto at = static_cast<size_t>(position);
    ink.gamma = {gamma_0[at], gamma_255[at]};
    if (at < duties.size()) ink.duty = duties[at];
  }
  try {
    // One for each thread, so that the shares of a band can be worked on without locks.
    ink_limits_.assign(static_cast<size_t>(workers_.count()),
                       InkLayerManager(inks, ReadInkLayerSettings(store_.Reader())));
  } catch (const QxhrException& e) {
    return LogFailure(trace_, e.code(), e.what());
  }
  if (*limit >= 0) store_.SetNumber(kParamInkLimitPeak, 0);
  return 0;
}

// --- bands

Result JobCtrlVsl3::PrintBand(BandRecords& band) {
  // Only reads the band, so a refusal comes before anything is printed, the gap included.
  if (Result r = CheckLines(band)) return r;
  if (Result r = CloseGap(band)) return r;
  // Kept now, because ShowInkPixels may cut band_rect down to the clip before the raster goes out.
  const int32_t bottom = band.printed().band_rect.bottom;
  if (Result r = ReduceSamples(band)) return r;
  if (Result r = pixels_.Pack(band, workers_)) return r;
  if (!ink_limits_.empty())
    if (Result r = LimitInks()) return r;
  if (output_->DotCountOn())
    if (Result r = CountDots(band)) return r;
  next_line_ = band.printed().clip_rect.bottom;
  output_->InkArea(band.printed());
  return raster_.OutputRasterBand(pixels_.band(), bottom);
}

Result JobCtrlVsl3::CheckLines(const BandRecords& band) const {
  for (size_t i = 0; i < band.bitmap_count; ++i) {
    const QxhrRect& rect = band.AreaOf(band.bitmaps[i]).band_rect;
    // In 64 bits, as width times pixel step may exceed 32. Four pixels of 4 bytes need 16, so a
    // step of 15 is refused. A single line has no next one, and its step is not looked at.
    const int64_t line = int64_t{rect.right - rect.left} * band.bitmaps[i].bytes_for_next_pixel;
    if (rect.bottom - rect.top > 1 && band.bitmaps[i].bytes_for_next_line < line)
      return LogFailure(
          trace_, QXHR_ERR_PARAM,
          MessageText("VSL3: the lines of image [%d] are shorter than their pixels\n", static_cast<int>(i)));
  }
  return 0;
}

Result JobCtrlVsl3::LimitInks() {
  const ImageView& pixels = pixels_.band().pixels;
  const auto limit = [&](int32_t first, int32_t end, int thread) -> Result {
    std::array<uint8_t*, kMaxCodes> planes{};
    // The inks lie side by side in the raster's pixel, so plane i begins i bytes into the share's
    // first row. The share is passed as one run of pixels, which needs rows that follow each other
    // without padding.
    for (size_t i = 0; i < pixels_.inks().size(); ++i)
      planes[i] = pixels_.data() + static_cast<size_t>(first) * pixels.stride() + i;
    ink_limits_[static_cast<size_t>(thread)].Apply(planes, pixels.pixel_bytes(),
                                                   (end - first) * pixels.width());
    return 0;
  };
  if (Result r = workers_.Share(pixels.rows(), 1, limit)) return r;
  int32_t peak = 0;
  for (const InkLayerManager& thread : ink_limits_) peak = std::max(peak, thread.largest_sum());
  // Only raised here, never lowered, so it ends as the page's peak over its bands and threads.
  if (peak > store_.IntOr(kParamInkLimitPeak, 0)) store_.SetNumber(kParamInkLimitPeak, peak);
  return 0;
}

Result JobCtrlVsl3::CountDots(BandRecords& band) {
  if (pixels_.ink_image() >= 0) ShowInkPixels(band);
  if (Result r = stage_->Halftone(band)) return r;
  return Output();
}

// The raster holds the image's clip. Planes of the same area begin there, too.
void JobCtrlVsl3::ShowInkPixels(BandRecords& band) {
  BandBitmap& image = band.bitmaps[static_cast<size_t>(pixels_.ink_image())];
  AREA_INFO& area = band.areas[static_cast<size_t>(image.area_info_index)];
  // Has to come before band_rect changes, as the distance is taken from it. A band at 2 with its
  // clip at 5 moves by 3 pixels. Both count from the page here, unlike in the host's areas.
  for (BandBitmap& bitmap : band.bitmaps)
    if (bitmap.area_info_index == image.area_info_index)
      bitmap.MoveTo(area.clip_rect.left - area.band_rect.left, area.clip_rect.top - area.band_rect.top);
  area.band_rect = area.clip_rect;

  const ImageView& pixels = pixels_.band().pixels;
  // Clears the host's planes first, so that none stays behind the raster's inks.
  image.planes.fill(nullptr);
  for (size_t i = 0; i < pixels_.inks().size(); ++i) image.planes[i] = pixels_.data() + i;
  image.bytes_for_next_line = static_cast<int32_t>(pixels.stride());
  image.bytes_for_next_pixel = pixels.pixel_bytes();
}

}  // namespace qxhr
