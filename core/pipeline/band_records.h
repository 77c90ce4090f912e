// The current band's areas and bitmaps: checked against the page, then brought step by step into the form
// that the halftone stage takes. The host's own records and planes are never written.
#pragma once

#include <array>

#include "common/result.h"
#include "core/page/page_description.h"
#include "core/pipeline/job_controller.h"

namespace qxhr {

class ApiTrace;

struct BandRecords {
  // Counts and indexes of the host's records; everything else here follows them.
  static Result Check(const Band& band, const HSCtrl& page, ApiTrace& trace);

  BandRecords(const Band& band, const HSCtrl& page);  // of a band that passed Check
  BandRecords(const BandRecords&) = delete;           // the bitmaps point into `planes`
  BandRecords& operator=(const BandRecords&) = delete;

  // Leaves out the pixels that an ink estimate skips. False: none is left.
  bool SkipPixels(const HSCtrl& page);
  // Every area lies on its image, every clip in its area, and all have the same height.
  Result CheckAreas(const HSCtrl& page, ApiTrace& trace) const;
  // Clips become page coordinates; an area without one is its own clip.
  void PlaceClips();
  // Takes lines away that went out before.
  void CutAbove(int32_t line);
  // Masks and object types lie wherever a conversion that they serve prints.
  Result CheckMasks(const HSCtrl& page, ApiTrace& trace) const;

  const AREA_INFO& AreaOf(const BANDBMP_INFO2& bitmap) const {
    return areas[static_cast<size_t>(bitmap.area_info_index)];
  }
  // The image's bitmap; null for an image without one in this band.
  const BANDBMP_INFO2* BitmapOf(int32_t image) const {
    return static_cast<size_t>(image) < bitmap_count ? &bitmaps[static_cast<size_t>(image)] : nullptr;
  }
  // The bitmap's only plane from this place of the page on. Left of or above its area there is nothing to
  // read.
  uint8_t* PlaneFrom(const BANDBMP_INFO2& bitmap, int32_t pixel_bytes, int32_t x, int32_t y) const;

  size_t area_count;
  size_t bitmap_count;
  std::array<AREA_INFO, kMaxImages> areas{};
  std::array<BANDBMP_INFO2, kMaxImages> bitmaps{};                   // of the images in their order
  std::array<std::array<uint8_t*, kMaxCodes>, kMaxImages> planes{};  // null: the host gave none
};

}  // namespace qxhr
