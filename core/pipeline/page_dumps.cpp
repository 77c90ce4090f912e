#include "core/pipeline/page_dumps.h"

#include "common/file_io.h"
#include "core/output/failure.h"
#include "core/params/param_store.h"

namespace qxhr {

void PageDumps::StartJob(const CPRTInfoSet& store, const ApiTrace& trace) {
  for (DumpSlot& slot : slots_) slot.Reset(store, trace);
}

Result PageDumps::OpenPage(const HSCtrl& page, const CPRTInfoSet& store) {
  const IMAGE_INFO& image = page.images[0];
  ink_amounts_ = page.spool_type == QXHR_SPOOL_INK_AMOUNTS;
  if (ink_amounts_) {
    for (int32_t i = 0; i < page.conversion_count; ++i)
      if (Result r = slots_[static_cast<size_t>(i)].OpenPage(
              {DumpSlot::Kind::kConversion, i, MessageText("INK[%d]", i), image.image_res_x,
               image.image_res_y, image.image_size_x, image.image_size_y, 8,
               page.conversion_codes[static_cast<size_t>(i)].list()}))
        return r;
    return 0;
  }

  const int32_t res_x = store.IntOr(kParamHalftoneResX, 0), res_y = store.IntOr(kParamHalftoneResY, 0);
  const auto width = static_cast<int32_t>(int64_t{image.image_size_x} * res_x / image.image_res_x);
  const auto height = static_cast<int32_t>(int64_t{image.image_size_y} * res_y / image.image_res_y);
  for (int32_t i = 0; i < page.group_count; ++i)
    if (Result r = slots_[static_cast<size_t>(i)].OpenPage(
            {DumpSlot::Kind::kHead, 0, MessageText("HT[%d]", i), res_x, res_y, width, height,
             store.IntOr(kParamHalftoneBitsPerColor, 0), page.ht_out_inks.list()}))
      return r;
  return 0;
}

Result PageDumps::WriteRows(const BandBufferList& rows) {
  const std::vector<HTIF_DO_OUTPUT>& groups = rows.entries[0].groups;
  const std::vector<HTIF_DO_OUTPUT>& conversions = rows.entries[0].conversions;
  for (size_t i = 0; i < (ink_amounts_ ? conversions.size() : groups.size()); ++i)
    if (Result r = slots_[i].WriteRows(ink_amounts_ ? conversions[i] : groups[groups.size() - 1 - i]))
      return r;
  return 0;
}

Result PageDumps::ClosePage() {
  FirstFailure failure;
  for (DumpSlot& slot : slots_) failure.Add(slot.ClosePage());
  return failure.result();
}

}  // namespace qxhr
