#include "core/pipeline/halftone_stage.h"

#include <algorithm>
#include <string>

#include "common/file_io.h"
#include "core/output/failure.h"
#include "core/page/api_trace.h"
#include "core/params/param_store.h"
#include "core/params/pmi_resource.h"

namespace qxhr {

Result HalftoneStage::BindModule() {
  const auto fail = [&](Result code, const std::string& text) {
    return LogFailure(trace_, code | kFromHalftone, text);
  };
  const std::string module_path = store_.Reader().Text(kParamHalftoneModule);
  if (module_path.empty()) return fail(QXHR_ERR_FILE_OPEN, "HalftoneModule path = QX_NULL\n");
  const ModuleLoad loaded = module_.Load(module_path);
  if (loaded == ModuleLoad::kNoLibrary)
    return fail(QXHR_ERR_FILE_OPEN, MessageText("Halftone module path wrong [%s]\n", module_path.c_str()));
  if (loaded == ModuleLoad::kExportMissing)
    return fail(QXHR_ERR_FILE_TYPE, MessageText("Halftone module wrong [%s]\n", module_path.c_str()));

  const std::string resource_path = store_.Reader().Text(kParamHalftoneResource);
  if (resource_path.empty()) return fail(QXHR_ERR_FILE_OPEN, "Halftone resource path = QX_NULL\n");
  if (Result r = CheckTdffResourceType(resource_path, kHalftoneResource))
    return fail(r, MessageText("Halftone resource file or path wrong [%s]\n", resource_path.c_str()));
  return 0;
}

Result HalftoneStage::DescribePage(HSCtrl& page, PageImages& images, int32_t banner_mode) {
  page_ = &page;
  images_ = &images;
  banner_mode_ = repeat_ ? 0 : banner_mode;
  resources_stale_ = 1;
  thread_count_ = std::min(store_.IntOr(kParamThreadCount, 1), kMaxThreads);
  if (thread_count_ < 1) return LogFailure(trace_, QXHR_ERR_PARAM, " Thread num <= 0\n");

  // Without a list of the inks that leave halftoning, the printer's inks serve for its own commands alone.
  const bool is_printed = page.spool_type == QXHR_SPOOL_COMMANDS || page.spool_type == QXHR_SPOOL_STAGED;
  if (store_.InkCodes(kParamHalftoneOutInksetAll).empty() &&
      !(is_printed && store_.IntOr(kParamNozzleMapEngine, 0) != 0))
    return LogFailure(trace_, QXHR_ERR_INTERNAL,
                      "PrintModeIndex resource file(QXIDS32_H_OUT_INKSET_ALL) is wrong. \n");
  return 0;
}

HTIF_INIT_PARAM HalftoneStage::InitRecord() {
  HTIF_INIT_PARAM init{};
  init.m_getValueParam = init.m_setValueParam = store_.table();
  init.m_getValueFunc = ParamCallback_GetValue;
  init.m_setValueFunc = ParamCallback_SetValue;
  std::fill_n(init.unread + 1, 4, -1);
  init.ht_image_info_num = page_->image_count;
  init.ht_conv_info_num = page_->conversion_count;
  init.p_base_info = &page_->base;
  init.p_image_info = images_->images.data();
  init.p_conv_info = page_->conversions.data();
  init.color_conv_ch_info_num = page_->base.color_conv_ch_info_num;
  init.p_color_conv_ch_info = page_->base.p_color_conv_ch_info;
  init.log = trace_.logger();
  init.switch_image_max = page_->marked_images.count;
  init.p_layer_table_flag = &resources_stale_;
  return init;
}

Result HalftoneStage::ReadInkOrder(void* instance) {
  plane_indices_.fill(0);
  if (!module_->GetInkOrder) return 0;
  uint32_t count = 0;
  uint8_t* order = nullptr;
  if (Result r = module_->GetInkOrder(instance, &count, &order))
    return LogFailure(trace_, r, "Can't get ink order\n");
  if (order) std::copy_n(order, std::min<size_t>(count, plane_indices_.size()), plane_indices_.begin());
  return 0;
}

void HalftoneStage::ToPrinterOrder(std::span<const int32_t> from0, std::span<const int32_t> from255,
                                   int32_t* to0, int32_t* to255, int32_t count) const {
  for (size_t i = 0; i < from0.size(); ++i) {
    const int32_t position = page_->all_inks.Find(inks()[i]);
    if (position < 0 || position >= count) continue;
    to0[position] = from0[i];
    to255[position] = from255[i];
  }
}

}  // namespace qxhr
