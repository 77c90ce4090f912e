/*
 * Hands one band's ink planes straight to the host's band function, one call for each layer of the
 * page. DeliverBandData checks the band and works out bit depth and row width from the spool type,
 * then lets FindPlanes turn each layer's ink codes into row pointers. Nothing is copied: the host
 * gets pointers into rows that the halftone stage owns only until its next band.
 */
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

// The rows of `inks`, in their order. False when the band lacks one.
bool FindPlanes(const HTIF_DO_OUTPUT& record, std::span<const int32_t> ink_codes,
                std::span<const int32_t> inks, Planes& planes) {
  for (size_t i = 0; i < inks.size(); ++i) {
    const auto found = std::ranges::find(ink_codes, inks[i]);
    if (found == ink_codes.end()) return false;
    // An ink's place in `ink_codes` is its plane's place in the record: with codes {5, 7, 9}, ink
    // 9 starts at 2 * inkOffset.
    planes[i] = record.outputData + (found - ink_codes.begin()) * int64_t{record.inkOffset};
  }
  return true;
}

}  // namespace

Result DeliverBandData(const BandBufferList& band, std::span<const int32_t> ink_codes, const HSCtrl& page,
                       const CPRTInfoSet& store, const ApiTrace& trace, const Spooler& spooler) {
  if (ink_codes.empty() || ink_codes.size() > kMaxCodes || band.layers.empty()) return QXHR_ERR_PARAM;
  const std::span<const HTIF_DO_OUTPUT> records = band.layers[0].groups;
  const size_t layers = static_cast<size_t>(std::max(page.group_count, 0));
  if (layers == 0) return 0;
  if (records.size() < layers || records[0].inkNum <= 0) return QXHR_ERR_INTERNAL;

  const bool halftoned = spooler.type() == QXHR_SPOOL_HALFTONE;
  const int32_t bits = halftoned ? store.IntOr(kParamHalftoneBitsPerColor, 2) : 8;
  // `bits` is a divisor below, so zero has to stop here.
  if (bits < 1) return QXHR_ERR_INTERNAL;
  // Also caps the width: 100 bytes at 2 bits hold 400 dots, so 404 dots across become 400.
  const int32_t line_bytes = RowBytes(records[0]);
  // The module scales by whole tenths, so a row may hold less than the resolutions promise.
  const int32_t width =
      std::min(halftoned ? page.extent().DotsAcross(store.IntOr(kParamPrintResX, 0)) : page.extent().width,
               static_cast<int32_t>(int64_t{line_bytes} * 8 / bits));
  const QxhrRect rect{0, band.first_line, width, band.first_line + band.line_count};
  // Ink amounts are for the maker's own programs.
  if (!halftoned && store.CheckMakerName() != kMakerNameFound) return 0;

  const auto trace_call = halftoned ? &ApiTrace::TraceHalftoneCallback : &ApiTrace::TraceInkAmountCallback;
  const HostCall call(store, HostCall::kHosts);
  for (size_t layer = 0; layer < layers; ++layer) {
    const OUTGROUP& group = page.groups[layer];
    const std::span<const int32_t> inks =
        halftoned ? std::span<const int32_t>(group.p_out_ink_code, static_cast<size_t>(group.out_ink_num))
                  : ink_codes;
    const int32_t ink_count = static_cast<int32_t>(inks.size()), number = static_cast<int32_t>(layer);
    Planes planes{};
    // Records lie last group first: of three layers, layer 0 reads records[2].
    if (!FindPlanes(records[layers - 1 - layer], ink_codes, inks, planes)) return QXHR_ERR_PARAM;
    (trace.*trace_call)(planes.data(), ink_count, inks.data(), &rect, bits, line_bytes, number);
    // A zero from the host ends the delivery; layers it took before are not called back.
    if (spooler.band_function()(spooler.user(), planes.data(), ink_count, inks.data(), &rect, bits,
                                line_bytes, number) == 0)
      return QXHR_ERR_OUTPUT;
  }
  return 0;
}

}  // namespace qxhr
