// The output of spool types 0 to 3: hands halftoned rows to the nozzle-mapping module, which writes the
// printer's data, or to the host's own band function. Rows that are finer than a print head are split among
// several first.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "core/output/nozzle_heads.h"
#include "core/output/output_ctrl.h"
#include "core/output/pass_reorder.h"

namespace qxhr {

class NozzleMapOutput : public OutputCtrl {
 public:
  using OutputCtrl::OutputCtrl;
  ~NozzleMapOutput() override { heads_.reset(); }  // before the spooler that they write to

  Result Initialize(void* spool_function, void* user) override;
  Result PreparePage(HSCtrl& page) override;
  Result StartPage(HSCtrl& page, std::span<const int32_t> ink_codes,
                   std::span<const uint8_t> plane_indices) override;
  Result OutputBand(const BandBufferList& band, std::span<const int32_t> ink_codes) override;
  Result EndJob() override;

 private:
  void Release() override;
  Result SendRest(int32_t) override;
  PassReorder::Format RowFormat(int32_t head_count, size_t ink_count) const;
  bool Interleaves() const;
  Result CheckHeads(int32_t head_count) const;
  Result OpenPage(HSCtrl& page, std::span<const int32_t> ink_codes, std::span<const uint8_t> plane_indices);
  bool RowsFitHeads() const;
  Result FinishLastPage(const PassReorder::Format& next);
  NMIF_INIT_PARAM DescribePage(std::span<const int32_t> ink_codes, std::span<const uint8_t> plane_indices);
  Result AskHeads(const NMIF_INIT_PARAM& page);
  Result StartHeads(int32_t head_count, const NMIF_INIT_PARAM& page);
  void LogHeadFailure();
  Result Feed(const BandBufferList& band);
  Result AddToReorder(const BandBufferList& band);
  Result FeedBlock();  // what the reorder engine has, to the heads
  Result FeedRest();   // the same, if it has anything
  Result EndPaper();   // the heads' pages with all that they hold

  std::unique_ptr<NozzleHeads> heads_;
  PassReorder reorder_{workers_};
  BandBufferList head_rows_;        // a layer a head: its next block. Made with the first rows
  bool reordering_ = false;         // on this page
  PassReorder::Format row_format_;  // of its rows, but for the line bytes
  int32_t head_resolution_ = 0;     // lines an inch that the heads print of it
  std::vector<int32_t> ink_codes_;  // of the page; the module reads both while it starts
  std::vector<uint8_t> plane_indices_;
  std::array<char, 2048> module_text_{};
};

}  // namespace qxhr
