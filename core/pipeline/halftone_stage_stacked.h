// Printing in layers: of the host's lines one module instance makes ink amounts, and of these one instance a
// layer its own dots. Each conversion and worker thread has instances of its own.
#pragma once

#include <array>
#include <vector>

#include "core/pipeline/halftone_stage.h"

namespace qxhr {

class HalftoneStageStacked : public HalftoneStage {
 public:
  HalftoneStageStacked(CPRTInfoSet& store, ApiTrace& trace, Workers& workers)
      : HalftoneStage(store, trace, workers, true) {}
  Result StartPage(HSCtrl& page, const PaperPlace& top) override;

 private:
  // What a conversion's instances borrow on one thread. It lies still for the whole page: a line that waits
  // for its neighbour lies there.
  struct Lane {
    std::vector<uint8_t> input, object_types, channels;
    std::vector<uint8_t> layer_input;  // one for all layers
    HTIF_DO_PARAM lines{};             // the last share

    void Lend(HTIF_DO_PARAM& band);
  };
  using Convert = decltype(HalftoneFunctions::DoConvertColor);

  Result CheckPage(const HSCtrl& page, int32_t layers) const;
  Result LendBuffers();
  Result SizeLane(Lane& lane, const Instances& instances);

  Result Initialize(Instances& instances, HTIF_INIT_PARAM init) override;
  Result HalftoneLines(size_t conversion, HTIF_DO_PARAM& lines, ShareRows& share) override;
  Result FlushLines(size_t conversion, ShareRows& share) override;
  Result HalftonePairs(Convert convert, size_t conversion, HTIF_DO_PARAM& lines, ShareRows& share);
  Result HalftoneLayers(size_t conversion, HTIF_DO_PARAM& input, ShareRows& share);
  HTIF_DO_PARAM HandOver(const HTIF_DO_PARAM& lines, const HTIF_DO_OUTPUT& amounts, size_t conversion,
                         int32_t first) const;
  bool Prints(size_t layer, size_t conversion) const;

  Lane& LaneOf(size_t conversion, const ShareRows& share) {
    return lanes_[conversion][static_cast<size_t>(share.thread)];
  }

  std::array<std::array<Lane, kMaxThreads>, kMaxConversions> lanes_;
  bool resamples_ = false;                                 // dots lie across pixels
  std::array<std::vector<uint8_t>, kMaxThreads> amounts_;  // of two lines, a plane for each ink
};

}  // namespace qxhr
