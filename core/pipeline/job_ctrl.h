// Sequences one instance's print job: pages and bands go through the halftone stage to the output object.
// Owns both, and sees to it that every line is printed once and in order.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "core/output/output_ctrl.h"
#include "core/page/page_description.h"
#include "core/pipeline/band_records.h"
#include "core/pipeline/halftone_stage.h"
#include "core/pipeline/job_controller.h"
#include "core/pipeline/page_dumps.h"
#include "core/pipeline/sample_reducer.h"

namespace qxhr {

class JobCtrl : public JobController {
 public:
  JobCtrl(CPRTInfoSet& store, ApiTrace& trace, Workers& workers, std::unique_ptr<OutputCtrl> output);

  Result Initialize(void* spool_func, void* user) override;
  Result Terminate() override { return output_->Terminate(); }
  Result StartJob() override;
  Result EndJob() override;
  Result StartPage(HSCtrl& page) override;
  Result SendCommand1() override { return output_->BeginPrint(); }
  Result BandOut(const Band& band) override;
  Result EndPage(int32_t terminate) override;
  Result StartRepeat() override;
  Result DoRepeat() override { return output_->DoRepeat(); }
  Result EndRepeat() override;
  Result GetIDFData1(uint8_t* output, const uint8_t* input) override {
    return stage_->GetIDFData1(output, input);
  }
  Result GetIDFData2(int32_t* dg_lut0, int32_t* dg_lut255, int32_t* dg_sml0, int32_t* dg_sml255,
                     int32_t count) override {
    return stage_->GetIDFData2(dg_lut0, dg_lut255, dg_sml0, dg_sml255, count);
  }

 protected:
  virtual Result OpenPage();
  virtual Result PrintBand(BandRecords& band);
  PaperPlace PageTop() const;

  // PrintBand's steps
  Result CloseGap(const BandRecords& band);  // lines that the host left out
  Result ReduceSamples(BandRecords& band);   // to 8 bits
  Result Output();                           // what the stage made

  CPRTInfoSet& store_;
  ApiTrace& trace_;
  Workers& workers_;
  HSCtrl* page_ = nullptr;
  std::unique_ptr<HalftoneStage> stage_;
  std::unique_ptr<OutputCtrl> output_;
  int32_t next_line_ = 0;  // behind the last band

 private:
  Result Flush();
  Result CheckHalftoneResolution();
  Result ChooseStage();
  Result ClosePage();

  PageDumps dumps_;
  std::array<SampleReducer, kMaxImages> reducers_;
  PaperPlace paper_;           // behind the last page that has ended on it
  Result failed_ = 0;          // what broke the page off
  bool end_tried_ = false;     // of the page
  bool output_ended_ = false;  // with it
};

}  // namespace qxhr
