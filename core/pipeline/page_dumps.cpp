#include "core/pipeline/page_dumps.h"

#include "common/file_io.h"
#include "core/output/failure.h"
#include "core/params/param_store.h"

namespace qxhr {

void PageDumps::StartJob(const CPRTInfoSet& store, const ApiTrace& trace) {
  unused_.Reset(store, trace);
  slots_.clear();
  page_.clear();
}

Result PageDumps::OpenPage(const HSCtrl& page, const CPRTInfoSet& store, size_t layers) {
  page_.clear();
  if (!unused_.IsOn()) return 0;
  const PageExtent extent = page.extent();
  ink_amounts_ = page.spool_type == QXHR_SPOOL_INK_AMOUNTS;
  if (ink_amounts_) {
    for (int32_t i = 0; i < page.conversion_count; ++i)
      if (Result r =
              Open({.record = static_cast<size_t>(i)},
                   {DumpSlot::Kind::kConversion, i, MessageText("INK[%d]", i), extent.res_x, extent.res_y,
                    extent.width, extent.height, 8, page.conversion_codes[static_cast<size_t>(i)].list()}))
        return r;
    return 0;
  }

  const int32_t res_x = store.IntOr(kParamHalftoneResX, 0), res_y = store.IntOr(kParamHalftoneResY, 0);
  const auto open = [&](const Source& source, const std::string& name, std::span<const int32_t> inks) {
    return Open(source, {DumpSlot::Kind::kHead, 0, name, res_x, res_y, extent.DotsAcross(res_x),
                         extent.DotsDown(res_y), store.IntOr(kParamHalftoneBitsPerColor, 0), inks});
  };
  const std::span<const int32_t> inks = page.ht_out_inks.list();
  for (size_t group = 0; group < static_cast<size_t>(page.group_count); ++group) {
    const int g = static_cast<int>(group);
    if (layers == 0)
      if (Result r = open({.record = group}, MessageText("HT[%d]", g), inks)) return r;
    for (size_t layer = 0; layer < layers; ++layer)
      for (int ink = 0; ink < page.ht_out_inks.count; ++ink)
        if (Result r = open({.layer = layer, .record = group, .ink = ink},
                            MessageText("OutLayer_g%d_s%d_ch%d", g, static_cast<int>(layer), ink),
                            inks.subspan(static_cast<size_t>(ink), 1)))
          return r;
  }
  return 0;
}

Result PageDumps::Open(const Source& source, const DumpSlot::Page& page) {
  page_.push_back(source);
  page_.back().slot = &slots_.try_emplace(page.name, unused_).first->second;
  return page_.back().slot->OpenPage(page);
}

Result PageDumps::WriteRows(const BandBufferList& rows, int32_t first_row) {
  for (const Source& source : page_) {
    const BandLayer& layer = rows.layers[source.layer];
    HTIF_DO_OUTPUT record = ink_amounts_ ? layer.conversions[source.record]
                                         : layer.groups[layer.groups.size() - 1 - source.record];
    record.vPos -= first_row;
    if (source.ink >= 0) {
      record.outputData += int64_t{source.ink} * record.inkOffset;
      record.outputLineSize = RowBytes(record);
      record.inkCode[0] = record.inkCode[source.ink];
      record.inkNum = 1;
    }
    if (Result r = source.slot->WriteRows(record)) return r;
  }
  return 0;
}

Result PageDumps::ClosePage() {
  FirstFailure failure;
  for (const Source& source : page_) failure.Add(source.slot->ClosePage());
  return failure.result();
}

}  // namespace qxhr
