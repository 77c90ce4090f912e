// The outputs of spool types 6 and 7: the host gets the halftoned page itself, line by line and ink by ink,
// between the printer commands of the base. They need no nozzle-mapping module.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "core/output/merge_layers.h"
#include "core/output/output_ctrl.h"

namespace qxhr {

class DirectOutput : public OutputCtrl {
 public:
  using OutputCtrl::OutputCtrl;

  Result PreparePage(HSCtrl& page) override;
  Result StartPage(HSCtrl& page, std::span<const int32_t> ink_codes,
                   std::span<const uint8_t> plane_indices) override;
  Result OutputBand(const BandBufferList& band, std::span<const int32_t> ink_codes) override;

 protected:
  // Writes the parameters that the page's commands are filled from; knows inks_ and may change them.
  virtual Result DescribePage() = 0;
  virtual int32_t LastLine(int32_t /*terminate*/) const { return height_; }  // that a page's end fills up to
  virtual Result FindRows(const BandBufferList& band, InkRows& rows);
  virtual Result SendRow(size_t ink, std::span<const uint8_t> row) = 0;  // of inks_[ink]; empty: blank
  Result Send(std::span<const uint8_t> block) { return spooler_->SendRaw(block) ? QXHR_OK : QXHR_ERR_OUTPUT; }

  // Of the current page.
  std::vector<int32_t> inks_;  // a line has one row of each, in this order
  int32_t bits_ = 1;           // a dot
  int32_t height_ = 0;         // lines
  int32_t next_line_ = 0;      // behind the last one that was sent or broken off

 private:
  Result SendRest(int32_t terminate) override;
  Result SendRows(const InkRows& rows, std::span<const int32_t> ink_codes);
  Result SendBlankLines(int32_t end);
};

// Every row is sent as a block of as many bytes, and nothing besides: a host finds its way by counting.
class IaOutputType7 : public DirectOutput {
 public:
  using DirectOutput::DirectOutput;

  Result OutputBand(const BandBufferList& band, std::span<const int32_t> ink_codes) override;

 private:
  Result DescribePage() override;
  int32_t LastLine(int32_t terminate) const override;
  Result ListUsedInks();
  bool PrintsOnlyInk217() const;
  Result SendRow(size_t ink, std::span<const uint8_t> row) override;

  std::vector<uint8_t> row_;  // for one that is shorter than it should be
};

// Every row is a record that names its ink, and one more for each bit plane with a dot in it. Layers are put
// together first.
class IaOutputType6 : public DirectOutput {
 public:
  using DirectOutput::DirectOutput;

  Result StartJob() override;
  Result StartPage(HSCtrl& page, std::span<const int32_t> ink_codes,
                   std::span<const uint8_t> plane_indices) override;
  Result EndPage(int32_t terminate) override;

 private:
  Result DescribePage() override;
  Result DescribeLayers(int32_t layers);
  void TurnResolution();
  void TurnResolutionBack();
  Result FindRows(const BandBufferList& band, InkRows& rows) override;
  Result SendRow(size_t ink, std::span<const uint8_t> row) override;
  template <class WordAt>
  Result SendPlane(uint32_t tag, size_t words, WordAt&& word_at);
  Result SendRecord();

  std::vector<int32_t> ink_ids_;  // as the host knows inks_
  std::vector<uint32_t> record_;
  int32_t ways_x_ = 1;  // dots of the merged layers for one of a layer
  int32_t ways_y_ = 1;
  MergedRows merged_;
  std::optional<std::pair<int32_t, int32_t>> upright_resolution_;  // of the output, while a page turns it
};

}  // namespace qxhr
