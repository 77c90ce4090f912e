// The simple-transform job: for printers that take whole raster lines. It collects each ink's lines in bands
// and sends a band as one raster block per ink. Nothing is spread over nozzles or passes.
#pragma once

#include <memory>

#include "nozzlemap/commands.h"
#include "nozzlemap/engine.h"
#include "nozzlemap/queries.h"

namespace qxhr {

class NmSimpleTransformJob : public NmJob {
 public:
  explicit NmSimpleTransformJob(NmJobSetup setup);

  void StartPage(const uint8_t* ink_codes) override;
  void EndPage() override;
  void DrawData(const NM_RASTERDATA& band) override;
  void GetValue(int32_t kind, void* record) override;
  void SetValue(int32_t kind, const void* record) override;
  int64_t PaperRest() const override { return line_count_ - writer_.vertical_position; }

 private:
  // The job's own small resource: which inks there are, and how many lines make a band.
  struct Resource {
    int32_t band_lines;
    int compression;
    std::vector<uint8_t> ink_codes, colours;
  };
  struct Line {
    bool present;
    int32_t first_data, trailing_zeros;  // bytes of the output line
  };
  struct Ink {
    uint8_t colour = 0, head = 0;
    std::vector<uint8_t> band;  // output lines, as many as have come
    std::vector<Line> lines;
  };

  // The printer's head, only to answer what a host asks about positions and lengths.
  struct Head {
    explicit Head(const NmJobSetup& setup);
    NmResource resource;
    NmLogicEngine logic;
    NmPageQueries queries;
  };

  static Resource ReadResource(const NmEnvironment& environment);
  void AddLine(const uint8_t* data, const NM_RASTERDATA& band);
  void AddBlankLines(int32_t until);
  void EndLine();
  void OutputBand();
  void OutputInk(const Ink& ink, int lines, int32_t left, int32_t width);
  void LayerInkCodes(const NmLayersInkCode& record) const;
  uint8_t* OutputLine(Ink& ink, size_t slot);

  NmJobSetup setup_;
  Resource resource_;
  NmCommandWriter writer_;
  std::unique_ptr<Head> head_;  // with kNmWithResource only
  std::vector<Ink> inks_;
  int bits_ = 0;            // a dot; set before the first page
  int32_t line_bytes_ = 0;  // of an output line: the input's and some spare zeros
  bool long_form_ = true;
  int32_t line_count_ = 0;   // of the page, so far
  int32_t output_mark_ = 0;  // line_count_ when the last band was sent
  std::vector<uint8_t> blank_line_, code_;
};

}  // namespace qxhr
