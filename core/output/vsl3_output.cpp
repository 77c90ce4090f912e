/*
 * Turns a page's start and its bands into parameters, page commands and raster lines for
 * Vsl3RasterWriter. StartPage derives the sizes and commands from the store before the base class
 * starts the page, then fixes the line of the paper where the page begins. OutputRasterBand moves
 * a band by that line and notes how far the paper is used, from which the next page on a banner is
 * placed.
 */
#include "core/output/vsl3_output.h"

#include <algorithm>
#include <vector>

#include "common/byte_writer.h"
#include "core/output/failure.h"
#include "core/page/page_description.h"
#include "core/params/param_store.h"

namespace qxhr {

Result Vsl3PageOutput::Initialize(void* spool_function, void* user) {
  if (Result r = OutputCtrl::Initialize(spool_function, user)) return r;
  writer_ = std::make_unique<Vsl3RasterWriter>(*spooler_, workers_);
  return 0;
}

Result Vsl3PageOutput::StartJob() {
  paper_end_ = {};
  return OutputCtrl::StartJob();
}

Result Vsl3PageOutput::Terminate() {
  FirstFailure failure;
  // Lines that still wait go out before the base class ends; its Terminate runs even when they are
  // refused.
  if (writer_) failure.Add(writer_->Flush());
  failure.Add(OutputCtrl::Terminate());
  return failure.result();
}

void Vsl3PageOutput::Release() {
  // The writer holds a reference to the spooler, so it goes first.
  writer_.reset();
  OutputCtrl::Release();
}

// --- page start

Result Vsl3PageOutput::StartPage(HSCtrl& page, std::span<const int32_t> ink_codes,
                                 std::span<const uint8_t> plane_indices) {
  if (!writer_) return QXHR_ERR_INTERNAL;
  if (!store_.Int(kParamThreadCount)) return QXHR_ERR_PARAM_OUTRANGE;
  if (Result r = SetPageParams(page)) return r;  // the page's commands are filled from them
  const bool is_below = paper_mode_ == kBanner && PaperGoesOn();
  if (Result r = OutputCtrl::StartPage(page, ink_codes, plane_indices)) return r;
  // Reached once the sheet has started: one that fails leaves paper_end_ as it was, and a banner
  // can go on from there.
  if (TakesPaper()) PlacePage(page.extent().res_y, is_below);
  return 0;
}

// Those that the print-mode file doesn't define are left out.
Result Vsl3PageOutput::SetPageParams(const HSCtrl& page) {
  store_.SetNumber(kParamImageResX, page.extent().res_x);
  store_.SetNumber(kParamImageResY, page.extent().res_y);

  const struct {
    int32_t printable, paper, margin, other_margin;
  } kSizes[] = {{kParamPrintableWidth, kParamPaperWidth, kParamRightMargin, kParamLeftMargin},
                {kParamPrintableHeight, kParamPaperHeight, kParamBottomMargin, kParamTopMargin}};
  for (const auto& size : kSizes) {
    // These three must exist, as they are read below without a check; the fourth falls back to a
    // default.
    for (const int32_t id : {size.printable, size.paper, size.margin})
      if (!store_.Int(id)) return LogBadParam(trace_, id);
    store_.SetNumber(size.printable, int64_t{*store_.Int(size.paper)} - *store_.Int(size.margin) -
                                         store_.IntOr(size.other_margin, kDefaultMargin));
  }

  // A missing value does not equal 0, so it gives 0 here, not 1.
  store_.SetNumber(kParamUnidirectional, store_.Int(kParamPrintBidirectional) == 0);
  SetPageCommands();
  return 0;
}

// Two templates; the first one ends with the page's units and size.
void Vsl3PageOutput::SetPageCommands() {
  const auto copy = [&](int32_t id) {
    const std::span<const uint8_t> bytes = store_.Reader().Bytes(id);
    return std::vector<uint8_t>(bytes.begin(), bytes.end());
  };
  std::vector<uint8_t> first = copy(kParamPageTemplate1), second = copy(kParamPageTemplate2);
  const int32_t units = store_.IntOr(kParamPageResX, 0);
  const int32_t width = store_.IntOr(kParamPrintWidth, 0), height = store_.IntOr(kParamPrintHeight, 0);
  if (first.empty() || second.empty() || units == 0 || width == 0 || height == 0) first = second = {};

  // Counted from the end: in a template of 16 bytes the units start at byte 2, the width at 6 and
  // the height at 12.
  const struct {
    size_t from_end, bytes;
    int32_t value;
  } kFields[] = {{14, 2, units}, {10, 4, width}, {4, 4, height}};
  if (first.size() >= kFields[0].from_end)
    for (const auto& field : kFields)
      PutNumber(std::span(first).last(field.from_end).first(field.bytes), field.value, std::endian::big);
  store_.SetBytes(kParamPageCommand1, first);
  store_.SetBytes(kParamPageCommand2, second);
}

void Vsl3PageOutput::PlacePage(int32_t resolution, bool is_below) {
  if (!is_below) paper_end_ = {};
  const int64_t end = int64_t{paper_end_.line} * resolution;
  page_top_ = static_cast<int32_t>((end + paper_end_.resolution - 1) / paper_end_.resolution);
  page_bottom_ = 0;
  resolution_ = resolution;
}

// --- bands and ends

Result Vsl3PageOutput::OutputRasterBand(RasterBand band, int32_t bottom) {
  if (!PagePrints()) return 0;
  if (!writer_) return QXHR_ERR_INTERNAL;
  page_bottom_ = std::max(page_bottom_, bottom);
  // Noted before the lines are sent, so refused ones count as used paper too.
  paper_end_ = {page_top_ + page_bottom_, resolution_};
  band.top += page_top_;
  return writer_->WriteBand(band);
}

}  // namespace qxhr
