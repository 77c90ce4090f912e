/*
 * Takes a page through the halftone module, all but its bands. StartPage first describes the page,
 * then initialises the module instances, opens them at the page's first row, and only then asks
 * the first of them for its process unit and ink order, since those questions need a live handle.
 * Handles stay in conversions_ from page to page: EndPage closes the page in them, EndInstances
 * terminates them. The page itself is borrowed through page_, which the records for the module
 * also point into.
 */
#include "core/pipeline/halftone_stage.h"

#include <algorithm>
#include <string>
#include <utility>

#include "common/file_io.h"
#include "core/output/failure.h"
#include "core/page/api_trace.h"
#include "core/params/param_store.h"
#include "core/params/pmi_resource.h"
#include "core/pipeline/layer_subtypes.h"

namespace qxhr {
namespace {

// Taken from the array's own type, so the check in DescribePage follows if the record's size
// changes.
constexpr int32_t kMostChannelPlanes =
    std::extent_v<decltype(HTIF_DO_PARAM::cccLines)> / 2;  // two lines each

}  // namespace

// Has to succeed before a page starts, because the later steps call through module_. A missing
// path or library gives a file-open error and a missing export a file-type error, each marked with
// kFromHalftone. The resource is only checked for its type here. If that check fails, the module
// is already loaded.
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

// Binding comes first, so a failure there leaves the instances of `last` as they were. Only the
// repeat mode is carried over; the place on the paper comes with the next StartPage.
Result HalftoneStage::Replace(HalftoneStage& last) {
  if (Result r = BindModule()) return r;
  if (Result r = last.EndInstances()) return r | kFromHalftone;
  repeat_ = last.repeat_;
  return 0;
}

// --- pages

Result HalftoneStage::StartPage(HSCtrl& page, const PaperPlace& top) {
  if (Result r = DescribePage(page)) return r;
  // The pages' resolutions may differ. The module drops rows above those that it made, so the page begins at
  // the first line whose rows are all new.
  const int32_t percent = std::max(Percent(), 1);
  // Kept as given, because end() returns it unchanged while the page has no rows.
  top_ = top;
  page_top_ = static_cast<int32_t>((int64_t{top.line} * top.percent + percent - 1) / percent);
  page_bottom_ = 0;
  if (Result r = InitializeInstances()) return r;
  if (Result r = OpenInstances()) return r;
  if (Result r = ReadProcessUnit()) return r;
  if (Result r = ReadInkOrder()) return r;
  const bool is_filtered = ink_amounts_ && page.geometric_mode != kGeometricOff;  // conversion by conversion
  // layer_count_ must hold this page's number by now; a subclass with layers sets it before it
  // calls this method.
  rows_.StartPage(page, Conversions().size(), is_filtered ? 0 : static_cast<size_t>(page.group_count),
                  layer_count_);
  return 0;
}

Result HalftoneStage::DescribePage(HSCtrl& page) {
  // Set before the first check, since IsPrinted and ChannelPlanes read the page through it.
  page_ = &page;
  images_ = ModuleImages(page);
  // InitRecord hands out the address of this flag, so all instances of the page share it, and it
  // must be set before the first of them is initialised.
  resources_stale_ = 1;
  // A missing value means one thread and a large one is cut to kMaxThreads, the length of each
  // conversion's array of instances. Zero or less is refused instead of raised.
  thread_count_ = std::min(store_.IntOr(kParamThreadCount, 1), kMaxThreads);
  if (thread_count_ < 1) return LogFailure(trace_, QXHR_ERR_PARAM, " Thread num <= 0\n");
  workers_.SetCount(thread_count_);

  // Without a list of the inks that leave halftoning, the printer's inks serve for its own commands alone.
  if (store_.InkCodes(kParamHalftoneOutInksetAll).empty() &&
      !(IsPrinted() && store_.IntOr(kParamNozzleMapEngine, 0) != 0))
    return LogFailure(trace_, QXHR_ERR_INTERNAL,
                      "PrintModeIndex resource file(QXIDS32_H_OUT_INKSET_ALL) is wrong. \n");

  // In layers, 3 conversion channels and 2 marked images make 5 planes, which take 10 entries of
  // cccLines.
  if (ChannelPlanes() > kMostChannelPlanes)
    return LogFailure(trace_, QXHR_ERR_PARAM,
                      MessageText("%d conversion channels and switching images: a page has %d at most\n",
                                  static_cast<int32_t>(ChannelPlanes()), kMostChannelPlanes));

  ink_amounts_ = page.spool_type == QXHR_SPOOL_INK_AMOUNTS;
  resolution_y_ = store_.IntOr(kParamHalftoneResY, 0);
  // The depth has no default: a page without it is refused here, before the fallback in the next
  // line could count.
  if (!store_.Int(kParamHalftoneBitsPerColor)) return LogBadParam(trace_, kParamHalftoneBitsPerColor);
  bits_ = store_.IntOr(kParamHalftoneBitsPerColor, 1);
  return 0;
}

// The module makes an instance when there is none, and prepares one that it knows for the new page.
Result HalftoneStage::InitializeInstances() {
  if (AssignLayerSubtypes(*page_, store_, subtypes_)) return QXHR_ERR_PARAM_OUTRANGE;
  // The module reaches the store through the callbacks in InitRecord, so the counter is reset
  // before any instance is initialised.
  if (!repeat_)
    if (Result r = store_.SetNumber(kParamLayerCounter, 0)) return r;

  HTIF_INIT_PARAM init = InitRecord();
  for (size_t c = 0; c < Conversions().size(); ++c) {
    // With halftoning off the single instance only answers questions, so a conversion without inks
    // is let through.
    if (halftones_ && page_->conversions[c].out_ink_num == 0)
      return LogFailure(
          trace_, QXHR_ERR_PARAM,
          MessageText("CONV_INFO[%d]: the printer has none of its inks\n", static_cast<int>(c)));
    // One record serves all conversions, and these three fields are set anew for each. Initialize
    // takes the record by value, so what a subclass changes in it doesn't reach the next instance.
    init.ht_conv_index = static_cast<int32_t>(c);
    init.ht_input_img_is_white = page_->tinted_white[c];
    init.cmm_subtype_proper = subtypes_[c];
    for (size_t t = 0; t < InstanceThreads(); ++t)
      if (Result r = Initialize(conversions_[c].threads[t], init)) return r;
  }
  return 0;
}

// The record points to the page, images_, the store's table and resources_stale_ instead of
// holding copies. Callers fill in the conversion's index, white flag and subtype.
HTIF_INIT_PARAM HalftoneStage::InitRecord() {
  HTIF_INIT_PARAM init{};
  init.m_getValueParam = init.m_setValueParam = store_.table();
  init.m_getValueFunc = ParamCallback_GetValue;
  init.m_setValueFunc = ParamCallback_SetValue;
  // Elements 1 to 4 get -1; element 0 keeps its initial value.
  std::fill_n(init.unread + 1, 4, -1);
  init.ht_image_info_num = page_->image_count;
  init.ht_conv_info_num = page_->conversion_count;
  init.p_base_info = &page_->base;
  init.p_image_info = images_.data();
  init.p_conv_info = page_->conversions.data();
  init.color_conv_ch_info_num = page_->base.color_conv_ch_info_num;
  init.p_color_conv_ch_info = page_->base.p_color_conv_ch_info;
  init.log = trace_.logger();
  init.switch_image_max = page_->marked_images.count;
  init.p_layer_table_flag = &resources_stale_;
  return init;
}

int32_t HalftoneStage::first_row() const {
  return static_cast<int32_t>((int64_t{page_top_} * Percent() + 99) / 100);
}

PaperPlace HalftoneStage::end() const {
  return page_bottom_ > 0 ? PaperPlace{page_top_ + page_bottom_, std::max(Percent(), 1)} : top_;
}

Result HalftoneStage::OpenInstances() {
  const auto open = [&](Instance& instance) -> Result {
    if (Result r = module_->StartPage(instance.handle, nullptr)) return r;
    // Set before the position is, so that EndPage also closes an instance whose positioning
    // failed.
    instance.page_open = true;
    return module_->SetVPosition(instance.handle, first_row());
  };
  for (Conversion& conversion : Conversions())
    for (Instances& instances : std::span(conversion.threads).first(InstanceThreads()))
      if (Result r = instances.ForEach(open)) return r | kFromHalftone;
  return 0;
}

Result HalftoneStage::ReadProcessUnit() {
  uint32_t rows = 0, is_split = 0, heads = 0;
  // The first instance speaks for all of them.
  if (Result r = module_->GetProcessLine(FirstInstance(), &rows)) return r;
  if (Result r = module_->GetMsshtInfo(FirstInstance(), &is_split, &heads)) return r;
  // Rows for several heads would not fit the buffer sizes that the module asks for.
  if (rows < 1 || rows > INT32_MAX || heads != 1) return QXHR_ERR_INTERNAL;
  process_rows_ = static_cast<int32_t>(rows);
  return 0;
}

Result HalftoneStage::ReadInkOrder() {
  // Clears the last page's order, which would otherwise remain where the module names fewer planes
  // or none.
  plane_indices_.fill(0);
  if (!module_->GetInkOrder)  // without it, printer commands would name one ink for all planes
    return !IsPrinted() ? 0
                        : LogFailure(trace_, Result{QXHR_ERR_FILE_TYPE} | kFromHalftone,
                                     "Halftone module without HTIF_GetInkOrder: it can't print\n");
  uint32_t count = 0;
  uint8_t* order = nullptr;
  // In layers the dots come from the layer instances, so the first of those is asked and not the
  // conversion.
  if (Result r = module_->GetInkOrder(conversions_[0].threads[0].dots(), &count, &order))
    return LogFailure(trace_, r, "Can't get ink order\n");
  if (order) std::copy_n(order, std::min<size_t>(count, plane_indices_.size()), plane_indices_.begin());
  return 0;
}

Result HalftoneStage::PublishTables() {
  // The conversion's index isn't set, so it stays at 0, matching the white flag and subtype of the
  // first conversion.
  HTIF_INIT_PARAM init = InitRecord();
  init.ht_input_img_is_white = page_->tinted_white[0];
  init.cmm_subtype_proper = subtypes_[0];
  return tables_.Publish(init, *page_, store_);
}

// --- ends

Result HalftoneStage::EndPage() {
  FirstFailure failure;
  // The flag is cleared before the call, so a second EndPage does nothing for this instance.
  // Returning 0 keeps ForEach going after a failure.
  const auto end = [&](Instance& instance) -> Result {
    if (std::exchange(instance.page_open, false)) failure.Add(module_->EndPage(instance.handle));
    return 0;
  };
  // Goes over the whole array, as Conversions() depends on the current page and on whether
  // halftoning is on.
  for (Conversion& conversion : conversions_)
    for (Instances& instances : conversion.threads) instances.ForEach(end);
  return failure.result() ? failure.result() | kFromHalftone : 0;
}

Result HalftoneStage::EndJob() {
  repeat_ = false;
  FirstFailure failure;
  // The tables have instances of their own, which are ended even if these fail.
  failure.Add(EndInstances());
  failure.Add(tables_.EndInstances());
  return failure.result() ? failure.result() | kFromHalftone : 0;
}

// Skips empty handles without touching module_, so it may run before a module is bound, as in the
// destructor. A handle that can't be terminated is kept, and the next call tries it again.
Result HalftoneStage::EndInstances() {
  FirstFailure failure;
  const auto end = [&](Instance& instance) -> Result {
    if (!instance.handle) return 0;
    const Result result = module_->Terminate(instance.handle);
    failure.Add(result);
    if (result == 0) instance = {};
    return 0;
  };
  for (Conversion& conversion : conversions_)
    for (Instances& instances : conversion.threads) instances.ForEach(end);
  return failure.result();
}

// --- for the printer's utilities

Result HalftoneStage::GetIDFData1(uint8_t* output, const uint8_t* input) {
  // The module writes a byte for every source ink; the host has room for the first conversion's inks.
  const int32_t room = page_->conversions[0].out_ink_num;
  std::array<uint8_t, kMaxCodes> inks{};
  // The host's bytes go in first, so those that the module leaves alone come back unchanged. On
  // failure the output isn't touched.
  std::copy_n(output, room, inks.begin());
  if (Result r = module_->GetColorConvertData(FirstInstance(), inks.data(), const_cast<uint8_t*>(input)))
    return r;
  std::copy_n(inks.begin(), room, output);
  return 0;
}

Result HalftoneStage::GetIDFData2(int32_t* dg_lut0, int32_t* dg_lut255, int32_t* dg_sml0, int32_t* dg_sml255,
                                  int32_t count) {
  // The small-dot values arrive in the order of inks() and are moved to the host's order. With
  // inks() of {7, 4} and all inks {4, 5, 7}, small0[0] goes to dg_sml0[2] and small0[1] to
  // dg_sml0[0]; a count of 2 would leave out the first.
  std::vector<int32_t> small0(inks().size()), small255(inks().size());
  if (Result r = module_->GetDoubleGammaOrg(FirstInstance(), dg_lut0, dg_lut255, small0.data(),
                                            small255.data(), static_cast<int32_t>(inks().size())))
    return r;
  for (size_t i = 0; i < inks().size(); ++i) {  // the host's lists have the order of all inks
    const int32_t position = page_->all_inks.Find(inks()[i]);
    if (position < 0 || position >= count) continue;
    dg_sml0[position] = small0[i];
    dg_sml255[position] = small255[i];
  }
  return 0;
}

}  // namespace qxhr
