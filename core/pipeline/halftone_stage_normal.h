// Ordinary halftoning: one module instance for each conversion of the page and each worker thread.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "core/pipeline/halftone_stage.h"
#include "core/pipeline/page_dumps.h"

namespace qxhr {

class HalftoneStageNormal : public HalftoneStage {
 public:
  using HalftoneStage::HalftoneStage;
  ~HalftoneStageNormal() override { EndInstances(); }

  void StartJob() override;
  Result StartPage(HSCtrl& page, PageImages& images, int32_t banner_mode) override;
  Result Halftone(const BandRecords& band) override;
  Result Flush() override;
  Result EndPage() override;
  Result EndJob() override;
  Result GetIDFData1(uint8_t* output, const uint8_t* input) override;
  Result GetIDFData2(int32_t* dg_lut0, int32_t* dg_lut255, int32_t* dg_sml0, int32_t* dg_sml255,
                     int32_t count) override;

 private:
  struct Instance {
    void* handle = nullptr;
    bool page_open = false;
  };
  struct Conversion {
    std::array<Instance, kMaxThreads> instances;
    std::vector<uint8_t> rows;  // of the current band: a plane of band_rows_ rows for each ink
    int32_t row_bytes = 0;      // of one ink
  };
  struct KeptRows {
    int32_t thread = 0;
    int32_t count = 0;  // 0: no module keeps any
  };
  using ConversionRows = std::array<HTIF_DO_OUTPUT, kMaxConversions>;

  // halftone_stage_normal.cpp: job and page
  std::span<Conversion> Conversions() {
    return std::span(conversions_).first(static_cast<size_t>(page_->conversion_count));
  }
  void* FirstInstance() const { return conversions_[0].instances[0].handle; }
  Result InitializeInstances();
  void PlacePage();
  Result OpenInstances();
  Result ReadProcessUnit();
  Result EndInstances();

  // normal_band.cpp: one band, or the lines left at a page's end
  Result FindKeptRows(KeptRows& kept);
  int32_t Percent() const;
  Result SizeBuffers(int64_t rows);
  Result HalftoneShare(const BandRecords& band, const LineShare& share, ConversionRows& done);
  HTIF_DO_PARAM DescribeShare(const BandRecords& band, const CONV_INFO& conversion, const LineShare& share);
  void ListConversionPlanes(const BandRecords& band);
  Result CopyHalftoned(const IMAGE_INFO& image, const HTIF_DO_PARAM& share, size_t conversion,
                       HTIF_DO_OUTPUT& rows) const;
  template <class Call>
  Result Collect(size_t conversion, int32_t first_row, HTIF_DO_OUTPUT& done, Call&& call);
  void GatherGroups(int32_t first_row, const ConversionRows& done);
  void PublishRows(std::span<const ConversionRows> shares);

  std::array<Conversion, kMaxConversions> conversions_;
  std::vector<uint8_t> group_rows_;  // laid out like the conversions' rows, for every output group
  std::array<ConversionRows, kMaxThreads> done_;  // by share
  std::vector<BANDBMP_INFO2> ccc_bitmaps_;        // of the images that choose the conversion pixel by pixel
  std::vector<BANDBMP_INFO2> marked_bitmaps_;
  PageDumps dumps_;

  bool ink_amounts_ = false;  // 8-bit amounts in the image's resolution instead of dots
  int32_t bits_ = 1;          // a dot
  int32_t resolution_y_ = 0;  // of the halftoned rows
  int32_t process_rows_ = 0;  // the module halftones so many at a time
  int32_t band_rows_ = 0;     // room of the buffers
  // In banner mode the page's first line on the paper, in image lines, and where the page ends so far.
  int32_t page_top_ = 0;
  int32_t page_bottom_ = 0;
  int32_t page_percent_ = 100;  // output rows for 100 of these lines
};

}  // namespace qxhr
