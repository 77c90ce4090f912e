// Between the job controller and the halftone module: shares a band's lines among threads, each with module
// instances of its own, and gathers what comes out into the page's output groups, layer by layer. Which
// instances there are, and how they make rows of lines, is the subclasses' matter.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "common/platform.h"
#include "common/result.h"
#include "core/output/module_loader.h"
#include "core/pipeline/band_records.h"
#include "core/pipeline/band_rows.h"
#include "core/pipeline/line_shares.h"
#include "core/pipeline/page_images.h"
#include "core/pipeline/table_block.h"

namespace qxhr {

// Where the next page begins on paper that goes on.
struct PaperPlace {
  int32_t line = 0;       // behind the last page, in lines of its images
  int32_t percent = 100;  // output rows for 100 of these lines
};

class HalftoneStage {
 public:
  // All belong to the instance and outlive the stage.
  HalftoneStage(CPRTInfoSet& store, ApiTrace& trace, Workers& workers, bool in_layers)
      : in_layers_(in_layers), store_(store), trace_(trace), workers_(workers) {}
  virtual ~HalftoneStage() { EndInstances(); }
  HalftoneStage(const HalftoneStage&) = delete;
  HalftoneStage& operator=(const HalftoneStage&) = delete;

  Result BindModule();
  // Between two pages of a job: binds the module and takes the place of `last`, whose instances end.
  Result Replace(HalftoneStage& last);
  void SetRepeatMode(bool on) { repeat_ = on; }  // layers are then numbered over the pages

  // For the next page start. Off: nothing will be halftoned, a single module instance answers the questions
  // below.
  Result SetHalftoning(bool on) { return std::exchange(halftones_, on) == on ? 0 : EndInstances(); }
  // The page is borrowed until the next page start. Rows are numbered over all pages on the paper.
  virtual Result StartPage(HSCtrl& page, const PaperPlace& top);
  // rows() then holds what came out; lines that the module keeps come with the next band or Flush.
  Result Halftone(const BandRecords& band);
  Result Flush();
  // Makes the tables by which a printer halftones the page by itself (kParamScreenTable).
  Result PublishTables();
  Result EndPage();  // also of a page whose start failed; every step once, the first failure
  Result EndJob();

  Result GetIDFData1(uint8_t* output, const uint8_t* input);
  Result GetIDFData2(int32_t* dg_lut0, int32_t* dg_lut255, int32_t* dg_sml0, int32_t* dg_sml255,
                     int32_t count);

  const BandBufferList& rows() const { return rows_.list(); }  // of the last call; valid until the next one
  int32_t first_row() const;                                   // of the page
  PaperPlace end() const;                                      // of the page so far
  std::span<const int32_t> inks() const { return page_->ht_out_inks.list(); }  // one plane each in rows()
  std::span<const uint8_t> plane_indices() const { return plane_indices_; }    // the module's numbers of them
  bool in_layers() const { return in_layers_; }
  bool halftones() const { return halftones_; }
  size_t layers() const { return in_layers_ ? layer_count_ : 0; }  // of this page

 protected:
  struct Instance {
    void* handle = nullptr;
    bool page_open = false;
  };
  // The module instances of one conversion and thread.
  struct Instances {
    Instance conversion;           // takes the host's lines
    std::vector<Instance> layers;  // make the dots; none: the conversion does

    void* dots() const { return layers.empty() ? conversion.handle : layers[0].handle; }
    template <class Work>
    Result ForEach(Work&& work) {  // as far as the first failure
      if (Result r = work(conversion)) return r;
      for (Instance& layer : layers)
        if (Result r = work(layer)) return r;
      return 0;
    }
  };
  struct Conversion {
    std::array<Instances, kMaxThreads> threads;
  };

  // --- what differs. Lines of one conversion become rows by calls of BandRows::Collect.
  virtual Result Initialize(Instances& instances, HTIF_INIT_PARAM init) = 0;
  virtual Result HalftoneLines(size_t conversion, HTIF_DO_PARAM& lines, ShareRows& share) = 0;
  virtual Result FlushLines(size_t conversion, ShareRows& share) = 0;  // those that the module kept

  // Everything but what differs from instance to instance.
  HTIF_INIT_PARAM InitRecord();
  std::span<Conversion> Conversions() {
    return std::span(conversions_).first(halftones_ ? static_cast<size_t>(page_->conversion_count) : 1);
  }
  size_t InstanceThreads() const { return halftones_ ? static_cast<size_t>(thread_count_) : 1; }
  // Planes that choose the conversion pixel by pixel; in layers, those that switch inks off go with them.
  size_t ChannelPlanes() const {
    return page_->ccc.size() + static_cast<size_t>(in_layers_ ? page_->marked_images.count : 0);
  }
  Instances& InstancesOf(size_t conversion, const ShareRows& share) {
    return conversions_[conversion].threads[static_cast<size_t>(share.thread)];
  }
  const IMAGE_INFO& ImageOf(size_t conversion) const {
    return images_[static_cast<size_t>(page_->conversions[conversion].image_index)];
  }
  Result EndInstances();

  const bool in_layers_;  // every row is printed several times, in the end by a head each
  CPRTInfoSet& store_;
  ApiTrace& trace_;
  Workers& workers_;
  HalftoneModuleLoader module_;  // before all that lives in the module or has run its code
  HSCtrl* page_ = nullptr;
  std::array<IMAGE_INFO, kMaxImages> images_{};  // as the module knows them
  std::array<Conversion, kMaxConversions> conversions_;
  BandRows rows_{trace_};
  size_t layer_count_ = 1;
  int32_t thread_count_ = 1;
  bool halftones_ = true;
  bool ink_amounts_ = false;  // 8-bit amounts in the image's resolution instead of dots

 private:
  TableBlock tables_{module_};

  // Images that choose the conversion pixel by pixel, then those that switch its inks off.
  struct Masks {
    std::vector<BANDBMP_INFO2> bitmaps;
    std::vector<uint8_t*> planes;  // one each
  };
  struct KeptRows {
    int32_t thread = 0;
    int32_t count = 0;  // 0: no module keeps any
  };

  // halftone_stage.cpp: job and page
  void* FirstInstance() const { return conversions_[0].threads[0].conversion.handle; }
  bool IsPrinted() const {
    return page_->spool_type == QXHR_SPOOL_COMMANDS || page_->spool_type == QXHR_SPOOL_STAGED;
  }
  Result DescribePage(HSCtrl& page);
  Result InitializeInstances();
  Result OpenInstances();
  Result ReadProcessUnit();
  Result ReadInkOrder();

  // stage_band.cpp: one band, or the lines left at a page's end
  Result FindKeptRows(KeptRows& kept);
  int32_t Percent() const;
  Result MakeRoom(int64_t rows);
  Result HalftoneShare(const BandRecords& band, const LineShare& lines, ShareRows& share);
  HTIF_DO_PARAM DescribeShare(const BandRecords& band, size_t conversion, const LineShare& share);
  void PlaceMasks(const BandRecords& band);
  Result CopyHalftoned(const HTIF_DO_PARAM& share, size_t conversion, HTIF_DO_OUTPUT& rows) const;

  std::array<Masks, kMaxConversions> masks_;
  std::array<uint8_t, kMaxCodes> plane_indices_{};

  std::array<int32_t, kMaxConversions> subtypes_{};  // the screens of each conversion
  int32_t resources_stale_ = 0;  // the first instance that builds its resources anew clears it
  int32_t bits_ = 1;             // a dot
  int32_t resolution_y_ = 0;     // of the halftoned rows
  int32_t process_rows_ = 0;     // the module halftones so many at a time
  bool repeat_ = false;
  PaperPlace top_;           // of the page, as the last one left it
  int32_t page_top_ = 0;     // the same in the page's own lines
  int32_t page_bottom_ = 0;  // so far; from the page's top
};

}  // namespace qxhr
