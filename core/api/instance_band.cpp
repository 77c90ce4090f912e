// One band of the page: the host's records in the per-plane form, counted against the printer's limits.
#include <algorithm>
#include <array>

#include "common/file_io.h"
#include "core/api/instance.h"

using namespace qxhr;

namespace {

// For the dumps, which come before the checks.
std::span<const AREA_INFO> Readable(const AREA_INFO* areas, int32_t count) {
  return {areas, areas ? static_cast<size_t>(std::max(count, 0)) : 0};
}

}  // namespace

// Interleaved data: the planes begin at the channels of the first pixel.
Result QxhrInstance::BandOut(int32_t area_num, const AREA_INFO* areas, int32_t band_num,
                             const BANDBMP_INFO* bands) {
  // Both arrays live outside the lambda because the records point into `planes`, and OutputPlanes
  // hands them on after the lambda has returned.
  std::array<std::array<uint8_t*, kMaxCodes>, kMaxImages> planes{};
  std::array<BANDBMP_INFO2, kMaxImages> records{};
  // Checks the order before page_ is read. It has no name, as OutputPlanes enters Run again for
  // the same call and writes the timing marks there.
  const Result r = Run(Operation::kBandOut, nullptr, [&]() -> Result {
    if (!bands) return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, "p_bandbmp_info = QX_NULL\n");
    // Exactly one bitmap an image; this also keeps `i` below within the images that the page has.
    if (page_.image_count != band_num)
      return Fail(QXHR_ERR_PARAM_OUTRANGE,
                  MessageText("image_info_num(%d) != bandbmp_info_num(%d)\n", page_.image_count, band_num));
    for (size_t i = 0; i < static_cast<size_t>(band_num); ++i) {
      const BANDBMP_INFO& band = bands[i];
      if (!band.p_bits) return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, "p_bandbmp_info->p_bits = QX_NULL\n");
      const IMAGE_INFO& image = page_.images[i];
      const int32_t count = page_.HostPlaneCount(image);
      // A negative distance counts as 0, so that no plane starts before p_bits; 64 bits keep `j *
      // pixel` below from overflowing.
      const int64_t pixel = std::max(page_.HostPixelBytes(image), 0);
      if (image.data_type != QXHR_DATA_HALFTONED && pixel < count * page_.HostSampleBytes(image))
        return Fail(QXHR_ERR_PARAM_OUTRANGE,
                    MessageText("IMAGE_INFO[%d] bytes_for_next_pixel (%d): too few for the channels\n",
                                static_cast<int>(i), static_cast<int>(pixel)));
      // Spreads the planes evenly over the pixel, rounding down: 3 planes in 4 bytes start at 0,
      // 4/3 = 1 and 8/3 = 2, which leaves the fourth byte unused.
      for (int32_t j = 0; j < count; ++j) planes[i][static_cast<size_t>(j)] = band.p_bits + j * pixel / count;
      records[i] = {planes[i].data(), band.bytes_for_next_line, band.area_info_index};
    }
    return 0;
  });
  if (r) return r;
  trace_.DumpBand(Readable(areas, area_num), {bands, static_cast<size_t>(band_num)}, page_);
  return OutputPlanes(area_num, areas, band_num, records.data());
}

Result QxhrInstance::BandOut2(int32_t area_num, const AREA_INFO* areas, int32_t band_num,
                              const BANDBMP_INFO2* bands) {
  // The dump comes before Run, so it has to ask for the order itself; otherwise a call that is
  // about to be refused would still be dumped.
  if (bands && band_num > 0 && Allows(Operation::kBandOut))
    trace_.DumpBand(Readable(areas, area_num), {bands, static_cast<size_t>(band_num)}, page_);
  return OutputPlanes(area_num, areas, band_num, bands);
}

Result QxhrInstance::OutputPlanes(int32_t area_num, const AREA_INFO* areas, int32_t band_num,
                                  const BANDBMP_INFO2* bands) {
  return Run(Operation::kBandOut, "QXHR_BandOut", [&]() -> Result {
    const auto limit = store_.Int(kParamBandBitmapMax);
    if (!limit) return QXHR_ERR_PARAM_OUTRANGE;
    band_limit_ = *limit;
    if (*limit < 1) return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("bandbmp_info num(%d) >= 1\n", *limit));
    return OutputBand(area_num, areas, band_num, bands);
  });
}

// Takes one bitmap beyond those that choose conversions, whatever kParamBandBitmapMax says, and
// leaves no timing marks.
Result QxhrInstance::HtBandOutIA(int32_t area_num, const AREA_INFO* areas, int32_t band_num,
                                 const BANDBMP_INFO2* bands) {
  return Run(Operation::kBandOut, nullptr, [&] {
    band_limit_ = 1;
    return OutputBand(area_num, areas, band_num, bands);
  });
}

// Reads band_limit_, so OutputPlanes or HtBandOutIA must have set it for this very call.
Result QxhrInstance::CheckBandCounts(int32_t area_num, int32_t band_num) {
  const auto most_areas = store_.Int(kParamAreaInfoMax);
  if (!most_areas) return QXHR_ERR_PARAM;
  if (*most_areas < 1)
    return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("area_info num(%d) >= 1\n", *most_areas));
  if (*most_areas < area_num)
    return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("area_info num(%d) <= %d\n", area_num, *most_areas));
  if (area_num < 1) return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("area_info num(%d) >= 1\n", area_num));
  // With a band_limit_ of 1 and one image that chooses conversions, 2 bitmaps pass and 3 don't.
  // The sum is 64-bit because the limit may be as large as an int32_t holds.
  if (band_num > int64_t{band_limit_} + page_.ccc_images.count)
    return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("bandbmp_info num(%d) <= %d\n", band_num, band_limit_));
  if (band_num < 1)
    return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("bandbmp_info num(%d) >= 1\n", band_num));
  return 0;
}

// Tests the two lists first, then the counts, then the records, since the loops rely on the tests
// before them; the controller sees a band once all have passed.
Result QxhrInstance::OutputBand(int32_t area_num, const AREA_INFO* areas, int32_t band_num,
                                const BANDBMP_INFO2* bands) {
  if (!areas) return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, "AreaInfo = QX_NULL\n");
  if (!bands) return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, "BandBmpInfo = QX_NULL\n");
  if (Result r = CheckBandCounts(area_num, band_num)) return r;
  for (int32_t i = 0; i < band_num; ++i)
    if (bands[i].bytes_for_next_line < 1)
      return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("bandbmp_info[%d].bytes_for_next_line(%d) >= 1]\n", i,
                                                       bands[i].bytes_for_next_line));
  if (band_num > page_.image_count)
    return Fail(QXHR_ERR_PARAM_OUTRANGE,
                MessageText("image_info_num(%d) != bandbmp_info_num(%d)\n", page_.image_count, band_num));

  for (int32_t i = 0; i < band_num; ++i)
    if (!bands[i].pp_bits)
      return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, MessageText("BandBmpInfo[%d].p_bits = QX_NULL\n", i));
  if (Result r = NeedJobCtrl()) return r;
  // The controller is handed page_.areas, which this call sets up from the host's records, so it
  // must come before BandOut.
  page_.SetBandInfo({areas, static_cast<size_t>(area_num)});
  // PageCtrl sends the band to the converter while a geometric page is open, and straight to the
  // job controller otherwise.
  return PageCtrl().BandOut({page_.areas, {bands, static_cast<size_t>(band_num)}});
}
