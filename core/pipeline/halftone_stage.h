// Between the job controller and the halftone module: shares a band's lines among threads, each with module
// instances of its own, and gathers what comes out into the page's output groups. This base holds what does
// not depend on how the lines are halftoned: the module itself and the description of the page for it.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "common/platform.h"
#include "common/result.h"
#include "core/output/band_buffer.h"
#include "core/output/module_loader.h"
#include "core/pipeline/band_records.h"
#include "core/pipeline/line_shares.h"
#include "core/pipeline/page_images.h"

namespace qxhr {

class HalftoneStage {
 public:
  // Both belong to the instance and outlive the stage.
  HalftoneStage(CPRTInfoSet& store, ApiTrace& trace) : store_(store), trace_(trace) {}
  virtual ~HalftoneStage() = default;
  HalftoneStage(const HalftoneStage&) = delete;
  HalftoneStage& operator=(const HalftoneStage&) = delete;

  Result BindModule();
  void SetRepeatMode(bool on) { repeat_ = on; }  // layers are then numbered over the pages

  virtual void StartJob() = 0;
  // Page and images are borrowed until the next page start. With a banner mode the rows' positions go on from
  // the page before.
  virtual Result StartPage(HSCtrl& page, PageImages& images, int32_t banner_mode) = 0;
  // rows() then holds what came out; lines that the module keeps come with the next band or Flush.
  virtual Result Halftone(const BandRecords& band) = 0;
  virtual Result Flush() = 0;
  virtual Result EndPage() = 0;  // also of a page whose start failed; every step once, the first failure
  virtual Result EndJob() = 0;

  virtual Result GetIDFData1(uint8_t* output, const uint8_t* input) = 0;
  virtual Result GetIDFData2(int32_t* dg_lut0, int32_t* dg_lut255, int32_t* dg_sml0, int32_t* dg_sml255,
                             int32_t count) = 0;

  const BandBufferList& rows() const { return rows_; }  // of the last call; valid until the next one
  std::span<const int32_t> inks() const { return page_->ht_out_inks.list(); }  // one plane each in rows()
  std::span<const uint8_t> plane_indices() const { return plane_indices_; }    // the module's numbers of them
  int32_t thread_count() const { return thread_count_; }                       // of this page
  Workers& workers() { return workers_; }

 protected:
  // Takes over what a page's start brings, and checks it.
  Result DescribePage(HSCtrl& page, PageImages& images, int32_t banner_mode);
  // Everything but what differs from instance to instance.
  HTIF_INIT_PARAM InitRecord();
  Result ReadInkOrder(void* instance);
  // Two lists in the order of the output inks, into lists of `count` values in the order of all inks.
  void ToPrinterOrder(std::span<const int32_t> from0, std::span<const int32_t> from255, int32_t* to0,
                      int32_t* to255, int32_t count) const;

  CPRTInfoSet& store_;
  ApiTrace& trace_;
  HalftoneModuleLoader module_;  // before all that lives in the module or has run its code
  Workers workers_;
  HSCtrl* page_ = nullptr;
  PageImages* images_ = nullptr;
  BandBufferList rows_;
  int32_t thread_count_ = 1;
  int32_t banner_mode_ = 0;
  bool repeat_ = false;

 private:
  std::array<uint8_t, kMaxCodes> plane_indices_{};
  int32_t resources_stale_ = 0;  // the first instance that builds its resources anew clears it
};

}  // namespace qxhr
