// The job controller of spool type 5: the printer halftones by itself and gets the page's pixels. They run
// through the halftone stage only when dots are counted for the ink estimate.
#pragma once

#include <memory>
#include <vector>

#include "common/ink_layers.h"
#include "core/output/vsl3_output.h"
#include "core/pipeline/job_ctrl.h"
#include "core/pipeline/raster_pixels.h"

namespace qxhr {

class JobCtrlVsl3 : public JobCtrl {
 public:
  // `output`: a Vsl3PageOutput
  JobCtrlVsl3(CPRTInfoSet& store, ApiTrace& trace, Workers& workers, std::unique_ptr<OutputCtrl> output)
      : JobCtrl(store, trace, workers, std::move(output)),
        raster_(static_cast<Vsl3PageOutput&>(*output_)),
        pixels_(trace) {}

 private:
  Result OpenPage() override;
  Result PrintBand(BandRecords& band) override;

  Result CheckImages(bool mixes_images) const;
  void DescribeInkPixels();
  Result PrepareInkLimits();
  Result CheckLines(const BandRecords& band) const;
  Result LimitInks();
  Result CountDots(BandRecords& band);
  void ShowInkPixels(BandRecords& band);

  Vsl3PageOutput& raster_;
  RasterPixels pixels_;
  std::vector<InkLayerManager> ink_limits_;  // one a thread; none: the page's inks go out as they came
  HSCtrl ink_page_;  // for pages made of a single image of inks: the stage halftones the raster's pixels
};

}  // namespace qxhr
