#include "core/pipeline/raster_pixels.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "common/file_io.h"
#include "core/output/failure.h"
#include "core/output/line_compressor.h"
#include "core/pipeline/page_images.h"

namespace qxhr {
namespace {

// Inks that have a byte of their own beside the colours.
constexpr int32_t kFirstExtraInk = 227, kSecondExtraInk = 228;
constexpr size_t kMixedInks = 4;    // of the source inks, before the extra ones
constexpr int32_t kFewestRows = 8;  // of a thread

// What a pixel holds, in the order of its bytes.
struct Layout {
  bool fits;
  int32_t format;
  CodeList colours;  // channels of RGB and CMYK images
  CodeList inks;
  bool merged = false;
};

bool IsWholeSet(const CodeList& set, int32_t ink) { return set.count == 1 && set.Has(ink); }

// So many of the source inks that all of the image's have their place.
CodeList InksByPosition(const CodeList& source, const CodeList& image) {
  int32_t count = std::min(image.count, source.count);
  for (const int32_t ink : image.list()) count = std::max(count, source.Find(ink) + 1);
  return CodeList::Of(source.list().first(static_cast<size_t>(count)));
}

CodeList MixedInks(const CodeList& source) {
  CodeList inks = CodeList::Of(std::span(source.codes).first(kMixedInks));
  inks.Append(kFirstExtraInk);
  inks.Append(kSecondExtraInk);
  return inks;
}

// `image` is the first one that is sent, `alone` the only one.
Layout LayoutOf(const HSCtrl& page, int32_t image, int32_t type, bool alone, bool mixes_images) {
  const CodeList rgb = CodeList::Of(kRgbChannels), none;
  const CodeList cmyk = CodeList::Of(kCmykChannels);
  const CodeList& channels = page.image_codes[static_cast<size_t>(image)];
  const CodeList by_position = InksByPosition(page.source_inks, channels);
  const bool inks = alone && type == QXHR_DATA_INKS;
  const int32_t ink = channels.codes[0];
  const bool is_set = IsWholeSet(page.source_inks, ink) || IsWholeSet(page.source_colour_inks, ink);
  const Layout layouts[] = {
      {alone && type == QXHR_DATA_RGB, kRasterRgb, rgb, none},
      {alone && type == QXHR_DATA_CMYK && !mixes_images, kRasterCmyk, cmyk, none},
      {inks && channels.count == 1, kRasterInks + 1, none, is_set ? channels : none},
      {inks && !mixes_images, kRasterInks + page.ht_in_inks.count, none, page.ht_in_inks},
      {inks, kRasterInks + by_position.count, none, by_position},
      {mixes_images, kRasterInks + 6, cmyk, MixedInks(page.source_inks), true},
      {true, kRasterInks + 1, none, none},
  };
  return *std::ranges::find_if(layouts, &Layout::fits);
}

void CopyWords(const uint8_t* from, int32_t step, uint32_t mask, int32_t count, uint8_t* to) {
  for (int32_t i = 0; i < count; ++i, from += step, to += sizeof(uint32_t)) {
    uint32_t word;
    std::memcpy(&word, from, sizeof(word));
    word &= mask;
    std::memcpy(to, &word, sizeof(word));
  }
}

}  // namespace

Result RasterPixels::StartPage(const HSCtrl& page, bool mixes_images) {
  const auto type_of = [&](int32_t image) {
    return std::abs(page.images[static_cast<size_t>(image)].data_type);
  };
  std::vector<int32_t> sent;
  for (int32_t i = 0; i < page.image_count; ++i) {
    if (type_of(i) == QXHR_DATA_HALFTONED)
      return LogFailure(trace_, QXHR_ERR_PARAM, "VSL3: the printer takes no halftoned images\n");
    if (type_of(i) != QXHR_DATA_MONO) sent.push_back(i);  // those serve halftoning alone
  }
  if (sent.empty()) return LogFailure(trace_, QXHR_ERR_PARAM, "VSL3: no image to send\n");

  resolution_ = page.extent().res_x;
  const bool alone = sent.size() == 1;
  const Layout layout = LayoutOf(page, sent[0], type_of(sent[0]), alone, mixes_images);
  format_ = layout.format;
  merged_ = layout.merged;
  ink_image_ = alone && type_of(sent[0]) == QXHR_DATA_INKS ? sent[0] : -1;
  inks_ = layout.inks;
  sources_.assign(static_cast<size_t>(ImageView(format_, 0, 0, 0, nullptr).pixel_bytes()), {});
  for (const int32_t image : sent) {
    const bool is_ink_image = type_of(image) == QXHR_DATA_INKS;
    const CodeList& places = is_ink_image ? layout.inks : layout.colours;
    const auto channels = page.image_codes[static_cast<size_t>(image)].list();
    for (size_t c = 0; c < channels.size(); ++c) {
      const int32_t byte = places.Find(channels[c]);
      const bool is_object_type = channels[c] == QXHR_CH_OBJECT_TYPES;
      if (byte >= 0)
        sources_[static_cast<size_t>(byte)] = {image, c, !is_ink_image && !is_object_type};
      else if (!is_object_type)
        return LogFailure(trace_, QXHR_ERR_PARAM_OUTRANGE,
                          MessageText("VSL3: image [%d] has no place in the raster\n", image));
    }
  }
  return 0;
}

Result RasterPixels::Pack(const BandRecords& band, Workers& workers) {
  QxhrRect clip;
  std::vector<Samples> samples;
  if (Result r = FindClip(band, clip)) return r;
  if (Result r = FindSamples(band, clip, samples)) return r;

  const int32_t width = clip.right - clip.left, rows = clip.bottom - clip.top;
  const size_t row_bytes = static_cast<size_t>(width) * sources_.size();
  if (bytes_.size() < row_bytes * static_cast<size_t>(rows))
    bytes_.resize(row_bytes * static_cast<size_t>(rows));
  band_ = {{format_, width, rows, row_bytes, bytes_.data()}, merged_, resolution_, clip.left, clip.top};
  const auto pack = [&](int32_t first, int32_t end, int) -> Result {
    for (int32_t row = first; row < end; ++row)
      PackRow(samples, row, width, bytes_.data() + static_cast<size_t>(row) * row_bytes);
    return 0;
  };
  return workers.Share(rows, kFewestRows, pack);
}

// The bytes that pixels of 4 bytes take from a word of the host's, where its samples lie alike; else 0.
uint32_t RasterPixels::WordMask(std::span<const Samples> samples) {
  if (samples.size() != sizeof(uint32_t) || !samples[0].first) return 0;
  uint32_t mask = 0;
  for (size_t i = 0; i < samples.size(); ++i) {
    if (!samples[i].first) continue;
    if (samples[i].first != samples[0].first + i || samples[i].step != samples[0].step) return 0;
    mask |= 0xFFu << 8 * i;
  }
  return samples[0].step >= 3 ? mask : 0;
}

// The images lie one upon the other.
Result RasterPixels::FindClip(const BandRecords& band, QxhrRect& clip) const {
  const QxhrRect* first = nullptr;
  for (const Source& source : sources_) {
    const BandBitmap* bitmap = source.image < 0 ? nullptr : band.BitmapOf(source.image);
    if (!bitmap) continue;
    const QxhrRect& its = band.AreaOf(*bitmap).clip_rect;
    if (!first) first = &its;
    if (std::tie(its.left, its.top, its.right, its.bottom) !=
        std::tie(first->left, first->top, first->right, first->bottom))
      return LogFailure(trace_, QXHR_ERR_PARAM, "VSL3: the band's images have different clips\n");
  }
  if (!first) return QXHR_ERR_PARAM;
  clip = *first;
  return 0;
}

Result RasterPixels::FindSamples(const BandRecords& band, const QxhrRect& clip,
                                 std::vector<Samples>& samples) const {
  for (const Source& source : sources_) {
    const BandBitmap* bitmap = source.image < 0 ? nullptr : band.BitmapOf(source.image);
    if (!bitmap || !bitmap->planes[source.channel]) {
      if (source.needed)
        return LogFailure(trace_, QXHR_ERR_PARAM,
                          MessageText("VSL3: image [%d] lacks a colour plane\n", source.image));
      samples.push_back({});
      continue;
    }
    const QxhrRect& rect = band.AreaOf(*bitmap).band_rect;
    samples.push_back({bitmap->At(source.channel, clip.left - rect.left, clip.top - rect.top),
                       bitmap->bytes_for_next_line, bitmap->bytes_for_next_pixel});
  }
  return 0;
}

void RasterPixels::PackRow(std::span<const Samples> samples, int32_t row, int32_t width, uint8_t* to) const {
  const auto pixel = static_cast<ptrdiff_t>(samples.size());
  ptrdiff_t first = 0;
  if (const uint32_t mask = WordMask(samples)) {
    first = width - 1;  // behind the last pixel nothing may be read
    CopyWords(samples[0].first + int64_t{row} * samples[0].line_step, samples[0].step, mask, width - 1, to);
  }
  static constexpr uint8_t kNothing = 0;
  for (const Samples& channel : samples) {
    const ptrdiff_t step = channel.first ? channel.step : 0;
    const uint8_t* from =
        channel.first ? channel.first + int64_t{row} * channel.line_step + first * step : &kNothing;
    uint8_t* out = to++ + first * pixel;
    for (ptrdiff_t x = first; x < width; ++x, out += pixel, from += step) *out = *from;
  }
}

}  // namespace qxhr
