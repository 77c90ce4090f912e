// A page's pixels as a VSL3 printer takes them: all images in one raster. What each byte of a pixel holds is
// fixed at the page's start; every band is then copied into that form.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "common/platform.h"
#include "core/output/raster_writer.h"
#include "core/pipeline/band_records.h"

namespace qxhr {

class ApiTrace;

class RasterPixels {
 public:
  explicit RasterPixels(ApiTrace& trace) : trace_(trace) {}

  // `mixes_images`: pixels have room for several images (kParamSpotColorMode).
  Result StartPage(const HSCtrl& page, bool mixes_images);
  // The band's clip. Its samples have 8 bits; band() shows them until the next call.
  Result Pack(const BandRecords& band, Workers& workers);
  const RasterBand& band() const { return band_; }

  // The only image that is sent, when it is made of single inks; -1 for other pages.
  int32_t ink_image() const { return ink_image_; }
  std::span<const int32_t> inks() const { return inks_.list(); }  // that the ink image's pixels hold, by byte
  uint8_t* data() { return bytes_.data(); }                       // of band()

 private:
  struct Source {
    int32_t image = -1;  // none: the byte is 0
    size_t channel = 0;
    bool needed = false;  // the host must have given its plane
  };
  struct Samples {
    const uint8_t* first;  // null: none
    int32_t line_step;
    int32_t step;
  };

  static uint32_t WordMask(std::span<const Samples> samples);
  Result FindClip(const BandRecords& band, QxhrRect& clip) const;
  Result FindSamples(const BandRecords& band, const QxhrRect& clip, std::vector<Samples>& samples) const;
  void PackRow(std::span<const Samples> samples, int32_t row, int32_t width, uint8_t* to) const;

  ApiTrace& trace_;
  std::vector<Source> sources_;  // by byte of a pixel
  int32_t resolution_ = 0;       // of the page, across
  int32_t format_ = 0;
  bool merged_ = false;
  int32_t ink_image_ = -1;
  CodeList inks_;
  std::vector<uint8_t> bytes_;
  RasterBand band_;
};

}  // namespace qxhr
