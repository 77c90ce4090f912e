#include "core/output/band_delivery.h"

#include <algorithm>
#include <array>

#include "core/output/host_call.h"
#include "core/page/api_trace.h"
#include "core/page/page_description.h"
#include "core/params/param_store.h"

namespace qxhr {
namespace {

using Planes = std::array<uint8_t*, kMaxCodes>;

uint8_t* PlaneOf(const HTIF_DO_OUTPUT& record, size_t plane) {
  return record.outputData + plane * static_cast<size_t>(record.inkOffset);
}

// The rows of the group's inks, in the group's order. False when the band lacks one.
bool FindGroupPlanes(const HTIF_DO_OUTPUT& record, std::span<const int32_t> ink_codes, const OUTGROUP& group,
                     Planes& planes) {
  for (int32_t i = 0; i < group.out_ink_num; ++i) {
    const auto found = std::find(ink_codes.begin(), ink_codes.end(), group.p_out_ink_code[i]);
    if (found == ink_codes.end()) return false;
    planes[static_cast<size_t>(i)] = PlaneOf(record, static_cast<size_t>(found - ink_codes.begin()));
  }
  return true;
}

int32_t HalftoneWidth(const IMAGE_INFO& image, int32_t print_resolution) {
  if (image.image_res_x <= 0) return 0;
  return static_cast<int32_t>(int64_t{image.image_size_x} * print_resolution / image.image_res_x);
}

}  // namespace

Result DeliverBandData(const BandBufferList& band, std::span<const int32_t> ink_codes, const HSCtrl& page,
                       const CPRTInfoSet& store, const ApiTrace& trace, const Spooler& spooler) {
  if (ink_codes.empty() || ink_codes.size() > kMaxCodes || band.entries.empty()) return QXHR_ERR_PARAM;
  const std::span<const HTIF_DO_OUTPUT> records = band.entries[0].groups;
  const size_t layers = static_cast<size_t>(std::max(page.group_count, 0));
  if (layers == 0) return 0;
  if (records.size() < layers || records[0].inkNum <= 0) return QXHR_ERR_INTERNAL;

  const bool halftoned = spooler.type() == QXHR_SPOOL_HALFTONE;
  const IMAGE_INFO& image = page.images[0];
  const int32_t bits = halftoned ? store.IntOr(kParamHalftoneBitsPerColor, 2) : 8;
  if (bits < 1) return QXHR_ERR_INTERNAL;
  const int32_t line_bytes = RowBytes(records[0]);
  // The module scales by whole tenths, so a row may hold less than the resolutions promise.
  const int32_t width =
      std::min(halftoned ? HalftoneWidth(image, store.IntOr(kParamPrintResX, 0)) : image.image_size_x,
               static_cast<int32_t>(int64_t{line_bytes} * 8 / bits));
  const QxhrRect rect{0, band.first_line, width, band.first_line + band.line_count};
  // Ink amounts are for the maker's own programs.
  if (!halftoned && store.CheckMakerName() != kMakerNameFound) return 0;

  const HostCall call(store, HostCall::kHosts);
  for (size_t layer = 0; layer < layers; ++layer) {
    const HTIF_DO_OUTPUT& record = records[layers - 1 - layer];
    const OUTGROUP& group = page.groups[layer];
    const int32_t number = static_cast<int32_t>(layer);
    Planes planes{};
    int32_t taken;
    if (halftoned) {
      if (!FindGroupPlanes(record, ink_codes, group, planes)) return QXHR_ERR_PARAM;
      trace.TraceHalftoneCallback(planes.data(), group.out_ink_num, group.p_out_ink_code, &rect, bits,
                                  line_bytes, number);
      taken = spooler.band_function()(spooler.user(), planes.data(), group.out_ink_num, group.p_out_ink_code,
                                      &rect, bits, line_bytes, number);
    } else {
      for (size_t i = 0; i < ink_codes.size(); ++i) planes[i] = PlaneOf(record, i);
      const int32_t ink_count = static_cast<int32_t>(ink_codes.size());
      trace.TraceInkAmountCallback(planes.data(), ink_count, ink_codes.data(), &rect, bits, line_bytes,
                                   number);
      taken = spooler.band_function()(spooler.user(), planes.data(), ink_count, ink_codes.data(), &rect, bits,
                                      line_bytes, number);
    }
    if (taken == 0) return QXHR_ERR_OUTPUT;
  }
  return 0;
}

}  // namespace qxhr
