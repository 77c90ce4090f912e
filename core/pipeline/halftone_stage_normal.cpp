#include "core/pipeline/halftone_stage_normal.h"

#include <algorithm>
#include <utility>

#include "core/output/failure.h"
#include "core/params/param_store.h"
#include "core/pipeline/layer_subtypes.h"

namespace qxhr {

void HalftoneStageNormal::StartJob() {
  page_top_ = 0;
  dumps_.StartJob(store_, trace_);
}

Result HalftoneStageNormal::StartPage(HSCtrl& page, PageImages& images, int32_t banner_mode) {
  if (Result r = DescribePage(page, images, banner_mode)) return r;
  ink_amounts_ = page.spool_type == QXHR_SPOOL_INK_AMOUNTS;
  resolution_y_ = store_.IntOr(kParamHalftoneResY, 0);
  if (!store_.Int(kParamHalftoneBitsPerColor)) return QXHR_ERR_INTERNAL;
  bits_ = store_.IntOr(kParamHalftoneBitsPerColor, 1);

  if (Result r = InitializeInstances()) return r;
  if (Result r = OpenInstances()) return r;
  if (Result r = ReadProcessUnit()) return r;
  if (Result r = ReadInkOrder(FirstInstance())) return r;
  rows_ = {};
  rows_.ResizeGroupBuffers(Conversions().size(), static_cast<size_t>(page.group_count), 1);
  const Result dumps = dumps_.OpenPage(page, store_);
  return dumps ? LogFailure(trace_, dumps, "Fail [Debug] file open()\n") : 0;
}

// The module makes an instance when there is none, and prepares one that it knows for the new page.
Result HalftoneStageNormal::InitializeInstances() {
  std::array<int32_t, kMaxConversions> subtypes;
  if (AssignLayerSubtypes(*page_, store_, subtypes)) return QXHR_ERR_PARAM_OUTRANGE;
  if (!repeat_)
    if (Result r = store_.SetNumber(kParamLayerCounter, 0)) return r;

  HTIF_INIT_PARAM init = InitRecord();
  init.ht_mode = ink_amounts_ ? kHtModeConversionInks : kHtModeHalftone;
  for (size_t c = 0; c < Conversions().size(); ++c) {
    init.ht_conv_index = static_cast<int32_t>(c);
    init.ht_input_img_is_white = page_->tinted_white[c];
    init.cmm_subtype_proper = subtypes[c];
    for (int32_t t = 0; t < thread_count_; ++t)
      if (Result r = module_->Initialize(&conversions_[c].instances[static_cast<size_t>(t)].handle, &init))
        return r;
  }
  return 0;
}

// Banner mode prints the pages one below the other, also when their images' resolutions differ. The module
// drops rows above those that it made, so the page begins at the first line whose rows are all new.
void HalftoneStageNormal::PlacePage() {
  const int32_t percent = std::max(Percent(), 1);
  if (banner_mode_ == 0) page_top_ = 0;
  if (page_top_ > 0)
    page_top_ = static_cast<int32_t>((int64_t{page_top_} * page_percent_ + percent - 1) / percent);
  page_percent_ = percent;
  page_bottom_ = 0;
}

Result HalftoneStageNormal::OpenInstances() {
  PlacePage();
  for (Conversion& conversion : Conversions()) {
    for (Instance& instance : std::span(conversion.instances).first(static_cast<size_t>(thread_count_))) {
      if (Result r = module_->StartPage(instance.handle, nullptr)) return r | kFromHalftone;
      instance.page_open = true;
      if (page_top_ == 0)
        if (Result r = module_->SetVPosition(instance.handle, 0)) return r | kFromHalftone;
    }
  }
  return 0;
}

Result HalftoneStageNormal::ReadProcessUnit() {
  uint32_t rows = 0, is_split = 0, heads = 0;
  if (Result r = module_->GetProcessLine(FirstInstance(), &rows)) return r;
  if (Result r = module_->GetMsshtInfo(FirstInstance(), &is_split, &heads)) return r;
  // Rows for several heads would not fit the buffer sizes that the module asks for.
  if (rows < 1 || rows > INT32_MAX || heads != 1) return QXHR_ERR_INTERNAL;
  process_rows_ = static_cast<int32_t>(rows);
  return 0;
}

Result HalftoneStageNormal::EndPage() {
  page_top_ = banner_mode_ == 0 ? 0 : page_top_ + page_bottom_;
  page_bottom_ = 0;
  FirstFailure failure;
  for (Conversion& conversion : conversions_)
    for (Instance& instance : conversion.instances)
      if (std::exchange(instance.page_open, false)) failure.Add(module_->EndPage(instance.handle));
  if (failure.result()) return failure.result() | kFromHalftone;
  const Result dumps = dumps_.ClosePage();
  return dumps ? LogFailure(trace_, dumps, "Fail [Debug] file terminate()\n") : 0;
}

Result HalftoneStageNormal::EndJob() {
  repeat_ = false;
  const Result result = EndInstances();
  return result ? result | kFromHalftone : 0;
}

Result HalftoneStageNormal::EndInstances() {
  FirstFailure failure;
  for (Conversion& conversion : conversions_) {
    for (Instance& instance : conversion.instances) {
      if (!instance.handle) continue;
      const Result result = module_->Terminate(instance.handle);
      failure.Add(result);
      if (result == 0) instance = {};
    }
  }
  return failure.result();
}

Result HalftoneStageNormal::GetIDFData1(uint8_t* output, const uint8_t* input) {
  // The module writes a byte for every source ink; the host has room for the first conversion's inks.
  const int32_t room = page_->conversions[0].out_ink_num;
  std::array<uint8_t, kMaxCodes> inks{};
  std::copy_n(output, room, inks.begin());
  if (Result r = module_->GetColorConvertData(FirstInstance(), inks.data(), const_cast<uint8_t*>(input)))
    return r;
  std::copy_n(inks.begin(), room, output);
  return 0;
}

Result HalftoneStageNormal::GetIDFData2(int32_t* dg_lut0, int32_t* dg_lut255, int32_t* dg_sml0,
                                        int32_t* dg_sml255, int32_t count) {
  std::vector<int32_t> small0(inks().size()), small255(inks().size());
  if (Result r = module_->GetDoubleGammaOrg(FirstInstance(), dg_lut0, dg_lut255, small0.data(),
                                            small255.data(), static_cast<int32_t>(inks().size())))
    return r;
  ToPrinterOrder(small0, small255, dg_sml0, dg_sml255, count);
  return 0;
}

}  // namespace qxhr
