// The output of spool type 5, for printers that halftone by themselves: sends the pages' pixels as compressed
// raster commands. Halftoned rows, if there are any, are counted for the ink estimate and not sent.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "core/output/output_ctrl.h"
#include "core/output/raster_writer.h"

namespace qxhr {

class Vsl3PageOutput : public OutputCtrl {
 public:
  using OutputCtrl::OutputCtrl;

  Result Initialize(void* spool_function, void* user) override;
  Result StartJob() override;
  Result StartPage(HSCtrl& page, std::span<const int32_t> ink_codes,
                   std::span<const uint8_t> plane_indices) override;
  // Lines go down the page. `bottom`: where the host's band ends, which may be clipped.
  Result OutputRasterBand(RasterBand band, int32_t bottom);
  Result Terminate() override;

 private:
  void Release() override;
  Result SendRest(int32_t) override { return writer_->Flush(); }
  Result SetPageParams(const HSCtrl& page);
  void SetPageCommands();
  void PlacePage(int32_t resolution, bool is_below);

  std::unique_ptr<Vsl3RasterWriter> writer_;  // from Initialize to Release
  // On a banner the pages stand one below the other. In lines of the page:
  int32_t page_top_ = 0;
  int32_t page_bottom_ = 0;  // so far; from the page's top
  int32_t resolution_ = 1;
  struct {
    int32_t line = 0, resolution = 1;
  } paper_end_;  // behind the last page that had lines
};

}  // namespace qxhr
