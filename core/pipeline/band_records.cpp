/*
 * Copies the host's description of a band into records of its own, checks them and moves their
 * rectangles into image coordinates. Check compares counts and area indexes and has to pass before
 * the constructor copies anything, because the constructor and the later steps index by them
 * unchecked. SkipPixels and CheckAreas expect clips relative to their band, so they belong before
 * PlaceClips; CutAbove and CheckPlaces expect clips in image coordinates and belong after it.
 * Bitmap i describes image i, and each bitmap names its area by index, so several may share one.
 * Refusals are logged with the offending numbers.
 */
#include "core/pipeline/band_records.h"

#include <algorithm>
#include <span>
#include <string>
#include <vector>

#include "common/file_io.h"
#include "common/switch_positions.h"
#include "core/output/failure.h"
#include "core/params/param_store.h"
#include "core/pipeline/page_images.h"

namespace qxhr {
namespace {

// One condition on an area. The text takes the area's number and the two values.
struct Rule {
  // Worked out when the table of rules is built, for every rule at once, so a condition can't rely
  // on an earlier one having held.
  bool broken;
  const char* text;
  int32_t first;
  int32_t second = 0;
};

// Only the first broken rule is reported, so the order of a table decides which message the host
// sees.
Result CheckRules(std::span<const Rule> rules, int32_t area, ApiTrace& trace) {
  for (const Rule& rule : rules)
    if (rule.broken)
      return LogFailure(trace, QXHR_ERR_PARAM_OUTRANGE,
                        MessageText(rule.text, area, rule.first, rule.second));
  return 0;
}

// A single side of -1 is enough to make the whole band count as the clip.
bool IsUnclipped(const AREA_INFO& area) {
  const QxhrRect& clip = area.clip_rect;
  return clip.left == -1 || clip.top == -1 || clip.right == -1 || clip.bottom == -1;
}

// Right and bottom are exclusive: in an image 100 pixels wide, a band from 0 to 100 passes and one
// to 101 is refused. Empty bands are refused by the last two rules.
Result CheckBandRect(const QxhrRect& band, const IMAGE_INFO& image, int32_t area, ApiTrace& trace) {
  const int32_t width = image.image_size_x, height = image.image_size_y;
  const Rule rules[] = {
      {band.left < 0, "p_area_info[%d].band_rect.left(%d) < 0\n", band.left},
      {band.top < 0, "p_area_info[%d].band_rect.top(%d) < 0\n", band.top},
      {band.right < 1, "p_area_info[%d].band_rect.right(%d) < 1\n", band.right},
      {band.bottom < 1, "p_area_info[%d].band_rect.bottom(%d) < 1\n", band.bottom},
      {band.left > width, "p_area_info[%d]: image_size_x(%d) < band_rect.left(%d)]\n", width, band.left},
      {band.top > height, "p_area_info[%d]: image_size_y(%d) < band_rect.top(%d)\n", height, band.top},
      {band.right > width, "p_area_info[%d]: image_size_x(%d) < band_rect.right(%d)\n", width, band.right},
      {band.bottom > height, "p_area_info[%d]: image_size_y(%d) < band_rect.bottom(%d)\n", height,
       band.bottom},
      {band.right <= band.left, "p_area_info[%d]: band_rect.right(%d) > band_rect.left(%d)\n", band.right,
       band.left},
      {band.bottom <= band.top, "p_area_info[%d]: band_rect.bottom(%d) > band_rect.top(%d)\n", band.bottom,
       band.top},
  };
  return CheckRules(rules, area, trace);
}

// `width` and `height` are the band's.
Result CheckClipRect(const QxhrRect& clip, int32_t width, int32_t height, int32_t area, ApiTrace& trace) {
  const Rule rules[] = {
      {clip.left < 0, "p_area_info[%d].clip_rect.left(%d) < 0\n", clip.left},
      {clip.top < 0, "p_area_info[%d].clip_rect.top(%d) < 0\n", clip.top},
      {clip.right < 1, "p_area_info[%d].clip_rect.right(%d) < 1\n", clip.right},
      {clip.bottom < 1, "p_area_info[%d].clip_rect.bottom(%d) < 1\n", clip.bottom},
      {clip.left > width, "p_area_info[%d]: band_width(%d) < clip_rect.left(%d)\n", width, clip.left},
      {clip.right > width, "p_area_info[%d]: band_width(%d) < clip_rect.right(%d)\n", width, clip.right},
      {clip.top > height, "p_area_info[%d]: band_height(%d) < clip_rect.top(%d)\n", height, clip.top},
      {clip.bottom > height, "p_area_info[%d]: band_height(%d) < clip_rect.bottom(%d)\n", height,
       clip.bottom},
      {clip.right <= clip.left, "p_area_info[%d].clip_rect.left(%d) > clip_rect.right(%d)\n", clip.left,
       clip.right},
      {clip.bottom <= clip.top, "p_area_info[%d].clip_rect.top(%d) > clip_rect.bottom(%d)\n", clip.top,
       clip.bottom},
  };
  return CheckRules(rules, area, trace);
}

// All areas of a band are as high as the first one.
Result CheckHeight(const char* text, int32_t first, int32_t height, int32_t area, ApiTrace& trace) {
  if (height == first) return 0;
  return LogFailure(trace, QXHR_ERR_PARAM_OUTRANGE, MessageText(text, 0, first, area, height));
}

// The planes beside a conversion's own image that the halftone module reads for it.
std::vector<int32_t> MasksOf(const HSCtrl& page, int32_t conversion) {
  std::vector<int32_t> images;
  for (size_t i = 0; i < page.ccc.size(); ++i)
    if (Contains(page.ccc_conversions[i], conversion)) images.push_back(page.ccc[i].image_index);
  if (page.marked_images.count > 0)
    for (const SwitchPosition& position : ReadSwitchPositions(page.store->Reader()))
      if (position.conversion == conversion && Contains(page.marked_images.list(), position.image))
        images.push_back(position.image);
  for (int32_t image = 0; image < page.image_count; ++image)
    if (HasObjectTypes(page.images[static_cast<size_t>(image)])) images.push_back(image);
  return images;
}

bool Covers(const QxhrRect& outer, const QxhrRect& inner) {
  return outer.left <= inner.left && outer.top <= inner.top && outer.right >= inner.right &&
         outer.bottom >= inner.bottom;
}

}  // namespace

// In numbers: no pointer may lead outside of what the host gave, but a place that nobody reads may lie there.
uint8_t* BandBitmap::At(size_t channel, int64_t right, int64_t down) const {
  if (!planes[channel]) return nullptr;
  // With 400 bytes to the next line and 4 to the next pixel, 2 right and 3 down is 3 * 400 + 2 * 4
  // = 1208 bytes. Negative distances work too, as the unsigned sum wraps around.
  const int64_t distance = down * bytes_for_next_line + right * bytes_for_next_pixel;
  return reinterpret_cast<uint8_t*>(reinterpret_cast<uintptr_t>(planes[channel]) +
                                    static_cast<uintptr_t>(distance));
}

Result BandRecords::Check(const Band& band, const HSCtrl& page, ApiTrace& trace) {
  const auto refuse = [&](const std::string& text) {
    return LogFailure(trace, QXHR_ERR_PARAM_OUTRANGE, text);
  };
  const int32_t areas = static_cast<int32_t>(band.areas.size());
  const int32_t bitmaps = static_cast<int32_t>(band.bitmaps.size());
  const auto images = std::span(page.images).first(static_cast<size_t>(page.image_count));
  const auto supported = static_cast<int32_t>(std::ranges::count_if(
      images, [&](const IMAGE_INFO& image) { return Contains(page.data_types, image.data_type); }));
  // One bitmap is expected for each image of a supported data type. The message mentions the data
  // type only when some images were left out for it.
  if (supported != bitmaps)
    return refuse(MessageText(supported == page.image_count
                                  ? "image_info_num(%d) != bandbmp_info_num(%d)\n"
                                  : "image_info_num(%d) with support data type != bandbmp_info_num(%d)\n",
                              supported, bitmaps));
  // Fewer areas than images are fine, since bitmaps can share one. More are not: CheckAreas
  // compares area i with image i.
  if (areas > page.image_count)
    return refuse(MessageText("image_info_num(%d) <  area_info_num(%d)\n", page.image_count, areas));

  for (int32_t i = 0; i < bitmaps; ++i) {
    const int32_t area = band.bitmaps[static_cast<size_t>(i)].area_info_index;
    if (area < 0) return refuse(MessageText("p_bandbmp_info[%d].area_info_index(%d) < 0\n", i, area));
    // AreaOf and the constructor use the index without a further test, so it must be in range from
    // here on.
    if (area >= areas)
      return refuse(
          MessageText("p_bandbmp_info[%d].area_info_index(%d) >= area_info_num(%d)\n", i, area, areas));
  }
  return 0;
}

BandRecords::BandRecords(const Band& band, const HSCtrl& page)
    : area_count(band.areas.size()), bitmap_count(band.bitmaps.size()) {
  std::copy(band.areas.begin(), band.areas.end(), areas.begin());
  for (size_t i = 0; i < bitmap_count; ++i) {
    const BANDBMP_INFO2& host = band.bitmaps[i];
    // As many plane pointers are read as the page says image i has, so the host's array must hold
    // at least that many.
    std::copy_n(host.pp_bits, page.HostPlaneCount(page.images[i]), bitmaps[i].planes.begin());
    bitmaps[i].bytes_for_next_line = host.bytes_for_next_line;
    // A negative pixel size becomes 0.
    bitmaps[i].bytes_for_next_pixel = std::max(page.HostPixelBytes(page.images[i]), 0);
    bitmaps[i].area_info_index = host.area_info_index;
  }
  const auto images = std::span(page.images).first(bitmap_count);
  const auto picture = static_cast<size_t>(std::ranges::find_if(images, IsPicture) - images.begin());
  // The first picture's area sets the line at which the band starts, for CutAbove and CheckPlaces.
  // Without a picture printed_area keeps its initial value.
  if (picture < bitmap_count) printed_area = static_cast<size_t>(bitmaps[picture].area_info_index);
}

// Keeps every step-th pixel and line by changing rectangles, start pointers and distances; no
// pixel is copied. Pixels are counted from the image's origin and not the band's, so neighbouring
// bands join without a gap or a double line. With step 2 a band from 3 to 8 becomes 2 to 4, which
// are the host's pixels 4 and 6, and the next band starts at 4. Returns false when no bitmap has a
// pixel left.
bool BandRecords::SkipPixels(const HSCtrl& page) {
  const int64_t step = page.thinning;
  if (step == 1) return true;
  const auto scaled = [&](int64_t x) {  // the first counted pixel at or behind x
    // Rounds up on both sides of zero: with step 2, 3 gives 2, and -3 gives -1 because integer
    // division cuts towards zero.
    return x > 0 ? (x + step - 1) / step : x / step;
  };
  const auto rect = [](int64_t left, int64_t top, int64_t right, int64_t bottom) {
    return QxhrRect{static_cast<int32_t>(left), static_cast<int32_t>(top), static_cast<int32_t>(right),
                    static_cast<int32_t>(bottom)};
  };

  std::array<QxhrRect, kMaxImages> host_rects;
  for (size_t i = 0; i < area_count; ++i) {
    // The host's rectangle is kept, since the bitmaps below still need its origin after the area
    // has been scaled.
    const QxhrRect host = host_rects[i] = areas[i].band_rect;
    const int64_t left = scaled(host.left), top = scaled(host.top);
    areas[i].band_rect = rect(left, top, scaled(host.right), scaled(host.bottom));
    QxhrRect& clip = areas[i].clip_rect;
    if (clip.left >= 0 && clip.top >= 0 && clip.right >= 0 && clip.bottom >= 0) {
      // The clip is scaled in image coordinates and then made relative again. With step 2, a band
      // at 3 and a clip at 1, pixel 4 becomes 2, less the band's new left of 2 gives 0; scaling
      // the 1 alone would give 1.
      clip =
          rect(scaled(int64_t{host.left} + clip.left) - left, scaled(int64_t{host.top} + clip.top) - top,
               scaled(int64_t{host.left} + clip.right) - left, scaled(int64_t{host.top} + clip.bottom) - top);
    } else {
      // The mark for "no clip" must stay as it is; scaled like a position, it would turn into 0.
      clip = {-1, -1, -1, -1};
    }
  }

  bool any = false;
  for (BandBitmap& bitmap : std::span(bitmaps).first(bitmap_count)) {
    const AREA_INFO& area = AreaOf(bitmap);
    const QxhrRect& host = host_rects[static_cast<size_t>(bitmap.area_info_index)];
    // Moves to the first pixel kept: for a band at 3 with step 2 that is 2 * 2 - 3 = 1 pixel to
    // the right. The offsets are in the host's pixels, so the move must come before the distances
    // are multiplied.
    bitmap.MoveTo(step * area.band_rect.left - host.left, step * area.band_rect.top - host.top);
    // Multiplied in 64 bits and held at INT32_MAX, so that a large distance doesn't overflow.
    for (int32_t* bytes : {&bitmap.bytes_for_next_line, &bitmap.bytes_for_next_pixel})
      *bytes = static_cast<int32_t>(std::min<int64_t>(step * *bytes, INT32_MAX));

    const QxhrRect& seen = IsUnclipped(area) ? area.band_rect : area.clip_rect;
    // Both the band and the part seen of it must keep some width and height; thinning can leave a
    // narrow one with none.
    any = any || (area.band_rect.top < area.band_rect.bottom && area.band_rect.left < area.band_rect.right &&
                  seen.top < seen.bottom && seen.left < seen.right);
  }
  return any;
}

Result BandRecords::CheckAreas(const HSCtrl& page, ApiTrace& trace) const {
  const auto height_of = [](const QxhrRect& rect) { return rect.bottom - rect.top; };
  const int32_t count = static_cast<int32_t>(area_count);
  // All bands are checked before the first clip, because the second loop takes its bounds from
  // their widths and heights.
  for (int32_t i = 0; i < count; ++i) {
    const QxhrRect& band = areas[static_cast<size_t>(i)].band_rect;
    if (Result r = CheckBandRect(band, page.images[static_cast<size_t>(i)], i, trace)) return r;
    if (Result r = CheckHeight("p_area_info[%d].band_height(%d) != p_area_info[%d].band_height(%d)\n",
                               height_of(areas[0].band_rect), height_of(band), i, trace))
      return r;
  }

  // An unclipped area counts with its band's height, so it can stand beside a clipped one only if
  // both show the same number of lines.
  const auto clip_height = [&](const AREA_INFO& area) {
    return height_of(IsUnclipped(area) ? area.band_rect : area.clip_rect);
  };
  for (int32_t i = 0; i < count; ++i) {
    const AREA_INFO& area = areas[static_cast<size_t>(i)];
    const QxhrRect& band = area.band_rect;
    // Area 0 comes first, so its clip has been checked before its height becomes the measure for
    // the others.
    if (!IsUnclipped(area))
      if (Result r = CheckClipRect(area.clip_rect, band.right - band.left, height_of(band), i, trace))
        return r;
    if (Result r = CheckHeight("p_area_info[%d].clip_height(%d) != p_area_info[%d].clip_height(%d)\n",
                               clip_height(areas[0]), clip_height(area), i, trace))
      return r;
  }
  return 0;
}

// Moves clips from band to image coordinates: a band from 10 to 110 with a clip from 5 to 50 gives
// 15 to 60. An unclipped area gets the whole band, so the -1 mark is gone afterwards. To be run
// once, as a second run would add the band's origin again.
void BandRecords::PlaceClips() {
  for (AREA_INFO& area : areas) {
    const QxhrRect& band = area.band_rect;
    QxhrRect& clip = area.clip_rect;
    clip = IsUnclipped(area) ? band
                             : QxhrRect{band.left + clip.left, band.top + clip.top, band.left + clip.right,
                                        band.top + clip.bottom};
  }
}

void BandRecords::CutAbove(int32_t line) {
  const int32_t lines = line - printed().clip_rect.top;
  for (AREA_INFO& area : areas) area.clip_rect.top += std::max(lines, 0);
}

// Looks at how the areas lie to each other, which CheckAreas doesn't: the pictures of all
// conversions must start at the same line, and the masks must reach as far as the picture they
// serve.
Result BandRecords::CheckPlaces(const HSCtrl& page, ApiTrace& trace) const {
  for (int32_t conversion = 0; conversion < page.conversion_count; ++conversion) {
    const int32_t image = page.conversions[static_cast<size_t>(conversion)].image_index;
    const BandBitmap* picture = BitmapOf(image);
    // A conversion whose image has no bitmap in this band has nothing to compare.
    if (!picture) continue;
    const QxhrRect& clip = AreaOf(*picture).clip_rect;
    if (clip.top != printed().clip_rect.top)
      return LogFailure(trace, QXHR_ERR_PARAM_OUTRANGE,
                        MessageText("p_area_info[%d]: image [%d] begins at line %d, others at %d\n",
                                    picture->area_info_index, image, clip.top, printed().clip_rect.top));
    for (const int32_t other : MasksOf(page, conversion)) {
      const BandBitmap* mask = BitmapOf(other);
      // The mask's whole band counts, not its clip, as its pixels are there either way. A mask
      // from 0 to 50 is refused for a picture clipped to 40 to 60, because 50 to 60 would be read
      // outside of it.
      if (mask && !Covers(AreaOf(*mask).band_rect, clip))
        return LogFailure(trace, QXHR_ERR_PARAM_OUTRANGE,
                          MessageText("p_area_info[%d]: image [%d] lies beside a part of image [%d]\n",
                                      mask->area_info_index, other, image));
    }
  }
  return 0;
}

}  // namespace qxhr
