#include "core/pipeline/geometric_ctrl.h"

#include <algorithm>
#include <array>
#include <string>

#include "common/file_io.h"
#include "common/guard.h"
#include "core/output/failure.h"
#include "core/output/output_ctrl.h"
#include "core/params/param_store.h"
#include "core/pipeline/job_ctrl.h"

namespace qxhr {
namespace {

// The first test is needed because 0 % part is 0: a halftone resolution that is not set reads as 0
// and has to fail. `part` must be above 0.
bool Divides(int32_t part, int32_t whole) { return whole >= part && whole % part == 0; }

GeometricMode FindGeometricMode(std::span<const IMAGE_INFO> images, size_t conversion_count,
                                const CPRTInfoSet& store) {
  if (store.IntOr(kParamGeometricAllowed, 0) == 0 || store.IntOr(kParamGeometric, 0) == 0)
    return kGeometricOff;
  if (images.size() != 1 || conversion_count != 1) return kGeometricOff;
  const int32_t x = images[0].image_res_x, y = images[0].image_res_y;
  const int32_t target_x = store.IntOr(kParamGeometricTargetResX, 0);
  const int32_t target_y = store.IntOr(kParamGeometricTargetResY, 0);
  if (x <= 0 || y <= 0 || target_x <= 0 || target_y <= 0) return kGeometricOff;

  const bool is_target = x == target_x && y == target_y;
  const int32_t layers = store.IntOr(kParamStackedLayerCount, 0);
  // A stacked job is never merged. It gets the edge mode only at the target resolution, since that
  // mode leaves both scale factors at 1.
  if (layers != 0) return layers > 1 && is_target ? kGeometricEdge : kGeometricOff;
  // Both axes have to grow, and by whole factors, as ReadSettings divides in integers. An image of
  // 600 x 600 with a target of 1200 x 1200 and a halftone of 2400 x 1200 passes: upscale becomes 2
  // x 2 and merge 2 x 1. An image of 600 x 1200 with that target does not.
  const bool grows = x < target_x && y < target_x && Divides(x, target_x) && Divides(y, target_y);
  const bool fits = Divides(target_x, store.IntOr(kParamHalftoneResX, 0)) &&
                    Divides(target_y, store.IntOr(kParamHalftoneResY, 0));
  return (is_target || grows) && fits ? kGeometricMerge : kGeometricOff;
}

// Takes the converter's rows in place of a host. It has no spooler, so it prints and counts nothing.
class PageCollector : public OutputCtrl {
 public:
  PageCollector(CPRTInfoSet& store, ApiTrace& trace, Workers& workers, HSCtrl& page,
                GeometricImage& collected)
      : OutputCtrl(QXHR_SPOOL_INK_AMOUNTS, store, trace, workers, page), collected_(collected) {}

  Result Initialize(void*, void*) override { return 0; }
  Result StartJob() override { return 0; }
  Result StartPage(HSCtrl&, std::span<const int32_t>, std::span<const uint8_t>) override { return 0; }
  Result OutputBand(const BandBufferList& band, std::span<const int32_t>) override;
  Result EndPage(int32_t) override { return 0; }
  Result EndJob() override { return 0; }

 private:
  GeometricImage& collected_;
};

Result PageCollector::OutputBand(const BandBufferList& band, std::span<const int32_t>) {
  const HTIF_DO_OUTPUT& record = band.layers[0].conversions[0];
  const int32_t width = collected_.width();
  // The subtraction cannot overflow where adding first line and count could. The row length has to
  // match because the copy writes `width` bytes a row into a page with one byte for each pixel and
  // ink.
  if (band.first_line < 0 || band.line_count > collected_.height() - band.first_line || record.inkNum <= 0 ||
      RowBytes(record) != width)
    return QXHR_ERR_INTERNAL;
  // Shared because the page's memory is touched here for the first time, which takes longer than the copy.
  const auto copy = [&](int32_t first, int32_t end, int) -> Result {
    for (int32_t line = first; line < end; ++line)
      for (int32_t plane = 0; plane < record.inkNum; ++plane) {
        // The record may list its inks in another order than the page, so a plane finds its place
        // by code. One whose code the page lacks is left out.
        const int32_t ink = page_->conversion_codes[0].Find(record.inkCode[plane]);
        const uint8_t* row = record.outputData + int64_t{plane} * record.inkOffset + int64_t{line} * width;
        if (ink >= 0) std::copy_n(row, width, collected_.Row(band.first_line + line, ink));
      }
    return 0;
  };
  // The shares write different lines of the page and so need no lock.
  return workers_.Share(band.line_count, 1, copy);
}

// For inspection: an image's size as text, and its pixels with their inks side by side.
class ImageDump {
 public:
  ImageDump(const ApiTrace& trace, const char* name, const PageExtent& page, int32_t inks)
      : width_(page.width), inks_(inks) {
    const std::string prefix = trace.logger()->file_prefix;
    // This return leaves path_ empty, which makes Add do nothing, so callers need not ask whether
    // dumps are on.
    if (prefix.empty() || !trace.Has(kLogGeometry)) return;
    WritePrivateFile(prefix + name + ".txt",
                     MessageText("[info]\n\nwidth     = %d\nheight    = %d\ncolor num = %d\nres x     = %d\n"
                                 "res y     = %d\n",
                                 width_, page.height, inks, page.res_x, page.res_y));
    path_ = prefix + name + ".raw";
    // Add only appends, so the file has to be started with nothing in it.
    WritePrivateFile(path_, "");
  }
  // Takes rows by ink and writes pixels: with two inks and three pixels, a line a0 a1 a2 b0 b1 b2
  // becomes a0 b0 a1 b1 a2 b2.
  void Add(const uint8_t* lines, int32_t count) const {
    constexpr int32_t kAtOnce = 64;
    std::vector<uint8_t> pixels;
    for (int32_t line = 0; line < count && !path_.empty(); ++line) {
      for (int32_t x = 0; x < width_; ++x)
        for (int32_t ink = 0; ink < inks_; ++ink)
          pixels.push_back(lines[(int64_t{line} * inks_ + ink) * width_ + x]);
      // Writes after every 64th line and after the last, so `pixels` holds 64 lines at most.
      if ((line + 1) % kAtOnce != 0 && line + 1 < count) continue;
      AppendToFile(path_.c_str(), pixels.data(), pixels.size());
      pixels.clear();
    }
  }

 private:
  const int32_t width_, inks_;
  std::string path_;  // empty: the log leaves geometry out
};

}  // namespace

GeometricMode ChooseGeometricMode(int32_t spool_type, std::span<const IMAGE_INFO> images,
                                  size_t conversion_count, CPRTInfoSet& store) {
  // Has to come before the store is changed: FindGeometricMode reads kParamGeometric as the
  // request, and below the same parameter becomes the answer.
  const GeometricMode mode =
      spool_type == QXHR_SPOOL_DIRECT_6 ? FindGeometricMode(images, conversion_count, store) : kGeometricOff;
  if (store.Int(kParamGeometric)) store.SetNumber(kParamGeometric, mode != kGeometricOff);
  return mode;
}

GeometricCtrl::GeometricCtrl(CPRTInfoSet& store, ApiTrace& trace, Workers& workers, HSCtrl& page,
                             HSCtrl& filtered_page, JobController& printer)
    : store_(store),
      trace_(trace),
      workers_(workers),
      page_(page),
      filtered_page_(filtered_page),
      printer_(printer) {}

// --- page start

Result GeometricCtrl::StartPage(const BASE_INFO& base, const CONV_INFO& conversion, bool in_repeat_mode) {
  // The settings come first because the description multiplies their factors. The printer starts
  // last, and not at all if the converter fails.
  if (Result r = ReadSettings()) return r;
  if (Result r = DescribeFilteredPage(base, conversion)) return r;
  // Read before the converter starts, which may move the counter, and written back even if that
  // start fails.
  const int32_t layer = store_.IntOr(kParamLayerCounter, 0);
  const Result result = StartConverter(layer, in_repeat_mode);
  store_.SetNumber(kParamLayerCounter, layer);  // both controllers print the same one
  return result ? result : printer_.StartPage(filtered_page_);
}

Result GeometricCtrl::ReadSettings() {
  constexpr int32_t kLeastSize = 3, kMostSize = 255;
  const auto size = store_.Int(kParamGeometricBlurSize), sigma = store_.Int(kParamGeometricBlurSigma);
  if (!size || !sigma)
    return LogFailure(trace_, QXHR_ERR_INTERNAL,
                      "PMI Resource error: NOT found IDS32_E_GEOMETRIC_BLUR_SIZE or "
                      "IDS32_E_GEOMETRIC_BLUR_SIGMA\n");
  if (*size > kMostSize) return LogFailure(trace_, QXHR_ERR_INTERNAL, "Geometric edge processing error(2)\n");
  // Makes the size odd so that the window has a middle line: 4 gives 3, 6 gives 5, 255 stays, and
  // anything below 3 gives 3.
  settings_.blur_size = (std::max(*size, kLeastSize) - 1) | 1;
  settings_.blur_sigma = *sigma;
  const int32_t target_x = store_.IntOr(kParamGeometricTargetResX, 0);
  const int32_t target_y = store_.IntOr(kParamGeometricTargetResY, 0);
  settings_.half_width = target_x != target_y;
  settings_.is_merged = page_.geometric_mode == kGeometricMerge;
  // Without merging, both factors keep their default of 1. SendBand relies on that when it takes
  // lines of the page and of the filter by the same number.
  if (!settings_.is_merged) return 0;  // the page has this resolution

  const PageExtent extent = page_.extent();
  // These divisions leave no remainder, as FindGeometricMode picks merging only for whole
  // multiples.
  settings_.upscale = {target_x / extent.res_x, target_y / extent.res_y};
  settings_.merge = {store_.IntOr(kParamHalftoneResX, 0) / target_x,
                     store_.IntOr(kParamHalftoneResY, 0) / target_y};
  return 0;
}

// One image of ink amounts, or two: the page as it is, and its edges. Both print by the host's conversion.
Result GeometricCtrl::DescribeFilteredPage(const BASE_INFO& base, const CONV_INFO& conversion) {
  CodeList inks = page_.conversion_codes[0];
  const PageExtent extent = page_.extent();
  // Kept in 64 bits until the limit below is checked. After that, 32 bits hold the sizes here and
  // the line length that SendBand computes.
  const int64_t across = int64_t{settings_.upscale[0]} * settings_.merge[0];
  const int64_t down = int64_t{settings_.upscale[1]} * settings_.merge[1];
  const int64_t width = extent.width * across, height = extent.height * down;
  constexpr int64_t kMost = 1 << 30;  // of a line's bytes and of lines; windows and bands pass the end
  if (width > kMost || height > kMost || width * inks.count > kMost) return QXHR_ERR_PARAM_OUTRANGE;

  const IMAGE_INFO image = {static_cast<int32_t>(extent.res_x * across),
                            static_cast<int32_t>(extent.res_y * down),
                            static_cast<int32_t>(width),
                            static_cast<int32_t>(height),
                            QXHR_DATA_INKS,
                            inks.count,
                            inks.codes.data(),
                            1};
  // Image 0 is the page and image 1 its edges; SendBand has to fill its bitmaps in the same order.
  const IMAGE_INFO images[] = {image, image};
  CONV_INFO conversions[] = {conversion, conversion};
  conversions[1].image_index = 1;
  const int32_t count = settings_.is_merged ? 1 : 2;

  filtered_page_.store = &store_;
  filtered_page_.spool_type = QXHR_SPOOL_DIRECT_6;
  if (Result r = filtered_page_.SetPageInfo(&base, count, images, count, conversions, page_.geometric_mode))
    return LogFailure(trace_, r, filtered_page_.message());
  for (size_t group = 0; group < static_cast<size_t>(filtered_page_.group_count); ++group) {
    filtered_page_.groups[group].use_conv_num = count;  // the host knows only the first one
    filtered_page_.group_conversions[group] = {0, 1};
  }
  return 0;
}

// Made anew for each page, so that its rows begin at line 0.
Result GeometricCtrl::StartConverter(int32_t layer, bool in_repeat_mode) {
  // Has the resolution of the host's page, as upscaling is left to the filter. PageCollector
  // refers to this member, so it has to be set up before the converter and stay while that lives.
  collected_ = GeometricImage(page_.extent().width, page_.extent().height, page_.conversion_codes[0].count);
  converter_ = std::make_unique<JobCtrl>(
      store_, trace_, workers_, std::make_unique<PageCollector>(store_, trace_, workers_, page_, collected_));
  if (Result r = converter_->Initialize(nullptr, nullptr)) return r;
  if (Result r = converter_->StartJob()) return r;
  if (in_repeat_mode) {
    if (Result r = converter_->StartRepeat()) return r;
    // StartRepeat may have moved the counter, and StartPage below has to see this page's layer.
    store_.SetNumber(kParamLayerCounter, layer);
  }
  return converter_->StartPage(page_);
}

// --- page end

Result GeometricCtrl::EndPage(int32_t terminate) {
  FirstFailure failure;
  // The printer's page is ended even if converting or filtering failed. That failure is added
  // first, so it is the one reported.
  failure.Add(CatchAll([&]() -> Result {
    if (Result r = EndConverter(terminate)) return r;
    return SendFilteredPage();
  }));
  failure.Add(printer_.EndPage(terminate));  // else the host would have to end the page three times
  return failure.result();
}

// After success converter() must not be called any more, since it dereferences the pointer that is
// reset here. After a failure the converter stays until this object goes.
Result GeometricCtrl::EndConverter(int32_t terminate) {
  if (Result r = converter_->EndPage(terminate)) return r;
  if (Result r = converter_->EndJob()) return r;
  converter_.reset();  // its memory is the filter's now
  return 0;
}

Result GeometricCtrl::SendFilteredPage() {
  constexpr int32_t kBandLines = 64;  // error diffusion depends on it when threads share the lines
  const int32_t inks = collected_.inks();
  ImageDump(trace_, "GEO_ORG_IMG", page_.extent(), inks).Add(collected_.Row(0, 0), collected_.height());
  const ImageDump dump(trace_, settings_.is_merged ? "GEO_MERGE_IMG" : "GEO_EDGE_IMG",
                       filtered_page_.extent(), inks);

  // Borrows collected_, which must not change until the last band is out.
  GeometricFilter filter(collected_, settings_, workers_);
  for (int32_t top = 0; top < filter.height(); top += kBandLines) {
    const int32_t bottom = std::min(top + kBandLines, filter.height());
    if (Result r = CatchAll([&] { return filter.MakeLines(top, bottom); }))
      return LogFailure(trace_, r, "Geometric edge processing error(1)\n");
    dump.Add(filter.lines(), bottom - top);
    // The rows lie in the filter's buffer, which the next MakeLines fills anew, so each band is
    // sent before another is made.
    if (Result r = SendBand({0, top, filter.width(), bottom}, filter.lines())) return r;
  }
  return 0;
}

Result GeometricCtrl::SendBand(const QxhrRect& rect, uint8_t* filtered) {
  const AREA_INFO area{rect, {-1, -1, -1, -1}};
  const int32_t width = rect.right - rect.left, inks = collected_.inks();
  uint8_t* const images[] = {settings_.is_merged ? filtered : collected_.Row(rect.top, 0), filtered};
  std::array<std::array<uint8_t*, kMaxCodes>, 2> planes{};
  std::array<BANDBMP_INFO2, 2> bitmaps;
  for (size_t image = 0; image < bitmaps.size(); ++image) {
    for (int32_t ink = 0; ink < inks; ++ink)
      planes[image][static_cast<size_t>(ink)] = images[image] + int64_t{ink} * width;
    bitmaps[image] = {planes[image].data(), width * inks, 0};
  }
  // A merged page has one image. Both bitmaps then point to the same rows, and the second is not
  // passed on.
  const size_t image_count = static_cast<size_t>(filtered_page_.image_count);
  return printer_.BandOut({{&area, 1}, std::span(bitmaps).first(image_count)});
}

}  // namespace qxhr
