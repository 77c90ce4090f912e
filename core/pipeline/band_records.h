// The current band's areas and bitmaps: checked against the page, then brought step by step into the form
// that the halftone stage takes. The host's own records and planes are never written.
#pragma once

#include <array>

#include "common/result.h"
#include "core/page/page_description.h"
#include "core/pipeline/job_controller.h"

namespace qxhr {

class ApiTrace;

// An image's pixels in the band. Whatever makes others of them changes the record as well.
struct BandBitmap {
  std::array<uint8_t*, kMaxCodes> planes{};  // one a channel; null: the host gave none
  int32_t bytes_for_next_line = 0;
  int32_t bytes_for_next_pixel = 0;  // in a plane; 0 for halftoned images, which have no whole bytes
  int32_t area_info_index = 0;

  // A channel's sample so many pixels and lines from its first one.
  uint8_t* At(size_t channel, int64_t right, int64_t down) const;
  void MoveTo(int64_t right, int64_t down) {  // the first one is there
    for (size_t c = 0; c < planes.size(); ++c) planes[c] = At(c, right, down);
  }
};

struct BandRecords {
  // Counts and indexes of the host's records; everything else here follows them.
  static Result Check(const Band& band, const HSCtrl& page, ApiTrace& trace);

  BandRecords(const Band& band, const HSCtrl& page);  // of a band that passed Check

  // Leaves out the pixels that an ink estimate skips. False: none is left.
  bool SkipPixels(const HSCtrl& page);
  // Every area lies on its image, every clip in its area, and all have the same height.
  Result CheckAreas(const HSCtrl& page, ApiTrace& trace) const;
  // Clips become page coordinates; an area without one is its own clip.
  void PlaceClips();
  // Takes lines away that went out before.
  void CutAbove(int32_t line);
  // Conversions print the same lines, and masks and object types lie wherever one that they serve prints.
  Result CheckPlaces(const HSCtrl& page, ApiTrace& trace) const;

  // The first picture's. Masks before it may have one of their own.
  const AREA_INFO& printed() const { return areas[printed_area]; }
  const AREA_INFO& AreaOf(const BandBitmap& bitmap) const {
    return areas[static_cast<size_t>(bitmap.area_info_index)];
  }
  // The image's bitmap; null for an image without one in this band.
  const BandBitmap* BitmapOf(int32_t image) const {
    return static_cast<size_t>(image) < bitmap_count ? &bitmaps[static_cast<size_t>(image)] : nullptr;
  }
  // The only channel's sample at this place of the page. Left of or above its area there is nothing to read.
  uint8_t* SampleAt(const BandBitmap& bitmap, int32_t x, int32_t y) const {
    const QxhrRect& area = AreaOf(bitmap).band_rect;
    return bitmap.At(0, int64_t{x} - area.left, int64_t{y} - area.top);
  }

  size_t area_count;
  size_t bitmap_count;
  size_t printed_area = 0;
  std::array<AREA_INFO, kMaxImages> areas{};     // all as high as the first one
  std::array<BandBitmap, kMaxImages> bitmaps{};  // of the images in their order
};

}  // namespace qxhr
