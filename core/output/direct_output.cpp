/*
 * Turns bands of halftoned rows into an unbroken run of lines, each with one row per ink of inks_
 * and blank rows for whatever the bands leave out. StartPage resets next_line_ and has the spool
 * type's DescribePage work out heights and parameters; OutputBand then finds a band's rows and
 * passes them to the type's SendRow, and SendRest fills up the end of the page. next_line_ ties
 * these steps together: within a page it only grows, so bands have to come from top to bottom.
 * Type 7 sends blocks of equal size, type 6 tagged records for which stacked layers are merged
 * first.
 */
#include "core/output/direct_output.h"

#include <algorithm>
#include <cstring>

#include "common/file_io.h"
#include "core/output/failure.h"
#include "core/output/pass_reorder.h"
#include "core/page/page_description.h"
#include "core/params/ink_units.h"
#include "core/params/param_store.h"

namespace qxhr {
namespace {

// --- type 6

enum RecordTag : uint32_t { kSelectInk = 0x101, kOneBitRow = 0x201, kHighBits = 0x401, kLowBits = 0x402 };

// Exchanges neighbouring groups of `distance` bits; `lower` marks the lower group of each pair and
// is cut to the width of Word. Steps of 1, 2 and 4 together mirror every byte, so 0x80 becomes
// 0x01.
template <class Word>
Word SwapBits(Word word, int distance, uint64_t lower) {
  return (word >> distance & static_cast<Word>(lower)) | (word & static_cast<Word>(lower)) << distance;
}

// As many bytes of a row as a word has, from `at` on; their leftmost dot in bit 0.
template <class Word>
Word DotsAt(std::span<const uint8_t> row, size_t at) {
  // Bytes behind the row's end stay zero, which means blank dots. `at` must not lie behind the
  // end, or the length of the second copy would wrap around; SendRow keeps to this by rounding its
  // word count up from the row's size.
  Word word = 0;
  if (row.size() >= at + sizeof(word))
    std::memcpy(&word, row.data() + at, sizeof(word));
  else
    std::memcpy(&word, row.data() + at, row.size() - at);
  word = SwapBits(word, 1, 0x5555555555555555);
  word = SwapBits(word, 2, 0x3333333333333333);
  return SwapBits(word, 4, 0x0F0F0F0F0F0F0F0F);
}

// Bits 0, 2, 4 and so on, side by side.
uint32_t EvenBits(uint64_t word) {
  // Each step closes the gaps between groups that are twice as wide as before. For 0x55 the values
  // are 0x55, 0x33 and 0x0F: four dots that were two bits apart now fill bits 0 to 3.
  word &= 0x5555555555555555;
  word = (word | word >> 1) & 0x3333333333333333;
  word = (word | word >> 2) & 0x0F0F0F0F0F0F0F0F;
  word = (word | word >> 4) & 0x00FF00FF00FF00FF;
  word = (word | word >> 8) & 0x0000FFFF0000FFFF;
  return static_cast<uint32_t>(word | word >> 16);
}

}  // namespace

Result DirectOutput::PreparePage(HSCtrl& page) {
  // Has to happen before StartPage, because ListUsedInks looks at the conversions of group 0
  // alone.
  MergeOutputGroups(page);
  return 0;
}

Result DirectOutput::StartPage(HSCtrl& page, std::span<const int32_t> ink_codes,
                               std::span<const uint8_t> plane_indices) {
  page_ = &page;
  next_line_ = 0;
  // bits_ and inks_ are read before DescribePage, which sizes the rows by them and may drop inks.
  // The base starts last, when the parameters for its commands are set.
  bits_ = store_.IntOr(kParamHalftoneBitsPerColor, 0);
  inks_ = store_.Ints(kParamCandidateInks);
  if (bits_ < 1 || bits_ > 2) return LogBadParam(trace_, kParamHalftoneBitsPerColor);
  if (inks_.empty()) return LogBadParam(trace_, kParamCandidateInks);
  if (Result r = DescribePage()) return r;
  return OutputCtrl::StartPage(page, ink_codes, plane_indices);
}

Result DirectOutput::OutputBand(const BandBufferList& band, std::span<const int32_t> ink_codes) {
  // The base sees the band even if the page doesn't print, so dots are counted in a job that sends
  // nothing.
  if (Result r = OutputCtrl::OutputBand(band, ink_codes)) return r;
  if (!PagePrints() || band.line_count <= 0) return 0;
  InkRows rows;
  if (Result r = FindRows(band, rows)) return r;
  if (!spooler_->WriteMarker()) return QXHR_ERR_OUTPUT;
  return SendRows(rows, ink_codes);
}

Result DirectOutput::SendRest(int32_t terminate) {
  // A refused call can be repeated: next_line_ has moved on, so the next one continues behind the
  // line that broke off.
  if (Result r = SendBlankLines(LastLine(terminate))) return r;
  return spooler_->WriteMarker() ? 0 : QXHR_ERR_OUTPUT;
}

Result DirectOutput::FindRows(const BandBufferList& band, InkRows& rows) {
  rows = band.RowsOf(0);
  return rows.ink_count > 0 ? QXHR_OK : QXHR_ERR_INTERNAL;
}

// In both functions a line counts as sent before its rows are: what is left of a refused one is lost, and
// nothing goes out twice.
Result DirectOutput::SendRows(const InkRows& rows, std::span<const int32_t> ink_codes) {
  // The band's planes follow ink_codes, but the host expects the order of inks_, so each ink is
  // looked up by its code. With inks_ {203, 200} and a band of {200}, the first entry is null and
  // the second points to plane 0.
  std::vector<const uint8_t*> planes;  // null: the band lacks the ink
  for (const int32_t ink : inks_) {
    const auto found = std::ranges::find(ink_codes, ink);
    const int64_t plane = found - ink_codes.begin();
    planes.push_back(found == ink_codes.end() ? nullptr : rows.data + plane * rows.plane_bytes);
  }
  if (Result r = SendBlankLines(rows.first_line)) return r;
  while (next_line_ < rows.first_line + rows.line_count) {
    // The offset is worked out in 64 bits, as line number times row size may not fit into 32.
    const int64_t row = int64_t{next_line_++ - rows.first_line} * rows.line_bytes;
    for (size_t ink = 0; ink < planes.size(); ++ink) {
      std::span<const uint8_t> sent;
      if (planes[ink]) sent = {planes[ink] + row, static_cast<size_t>(rows.line_bytes)};
      if (Result r = SendRow(ink, sent)) return r;
    }
  }
  return 0;
}

Result DirectOutput::SendBlankLines(int32_t end) {
  while (next_line_ < end) {
    ++next_line_;
    for (size_t ink = 0; ink < inks_.size(); ++ink)
      if (Result r = SendRow(ink, {})) return r;
  }
  return 0;
}

// --- type 7

Result IaOutputType7::DescribePage() {
  constexpr int64_t kHeadBytes = 72;
  // The new height goes into the store first and is read back from there, so height_ and the
  // page's commands agree.
  if (page_->band_offset != 0)  // the print mode has changed the height of the host's page
    store_.SetNumber(kParamPageHeightDots, page_->extent().DotsDown(store_.IntOr(kParamPrintResY, 0)));
  height_ = store_.IntOr(kParamPageHeightDots, 0);
  if (height_ <= 0) return LogBadParam(trace_, kParamPageHeightDots);
  // Must come before the ink count and the data size are set, since both depend on how many inks
  // are left.
  if (Result r = ListUsedInks()) return r;
  store_.SetNumber(kParamOutputInkCount, static_cast<int64_t>(inks_.size()));
  if (!PrintOn()) return 0;  // the dots are only counted

  if (const int32_t layers = store_.IntOr(kParamStackedLayerCount, 0); layers > 1)
    return LogFailure(trace_, QXHR_ERR_PARAM_NOT_SUPPORT,
                      MessageText("Spool type 7 has no room for %d layers\n", layers));
  const int32_t resolution = store_.IntOr(kParamPrintResX, 0);
  if (resolution <= 0) return LogBadParam(trace_, kParamPrintResX);
  // ListUsedInks may have removed every ink. That is an error for a page that prints, but not for
  // one that is only counted, which has returned above.
  if (store_.IntOr(kParamOutputInkCount, 0) == 0)
    return LogFailure(trace_, QXHR_ERR_PARAM, "There is no ink to output\n");

  // Rows are rounded up to whole 32-bit words: 40 dots of 1 bit give (40 + 31) / 32 = 2 words, or
  // 8 bytes. With 6 lines and 2 inks the page has 96 bytes of rows, to which kHeadBytes and the
  // extra bytes are added.
  const int64_t bits = int64_t{page_->extent().DotsAcross(resolution)} * bits_;
  const int64_t row_bytes = (bits + 31) / 32 * 4;
  row_.resize(static_cast<size_t>(row_bytes));
  store_.SetNumber(kParamRowBytes, row_bytes);
  const int64_t rows = int64_t{height_} * static_cast<int64_t>(inks_.size());
  // The result counts here, unlike that of the other parameters: a size that the parameter can't
  // hold stops the page.
  return store_.SetNumber(kParamPageDataSize,
                          rows * row_bytes + kHeadBytes + store_.IntOr(kParamExtraBytes, 0));
}

// Writes down what the page's conversions bring out, and may keep the other inks from being sent.
Result IaOutputType7::ListUsedInks() {
  constexpr int32_t kOnlyUsedInks = 21847;
  const std::vector<int32_t> colours = store_.Ints(kParamPrintInksetColor);
  const std::vector<int32_t> special = store_.Ints(kParamSpecialInkCodes);
  // With this set, colour inks and ink 218 no longer count as used, even if a conversion names
  // them.
  const bool only_217 = PrintsOnlyInk217();
  bool uses_colour = false, uses_218 = false, uses_217 = false;
  for (int32_t i = 0; i < page_->groups[0].use_conv_num; ++i) {
    const auto conversion = static_cast<size_t>(page_->groups[0].p_use_conv_index[i]);
    const auto image = static_cast<size_t>(page_->conversions[conversion].image_index);
    // The sign of the data type makes no difference here.
    const int32_t type = std::abs(page_->images[image].data_type);
    // Inks of RGB and CMYK images come out of a conversion. A colour ink then counts as soon as
    // the conversion lists it, inks 217 and 218 only if they are among the special codes too. For
    // other images an ink has to be one of the image's own channels.
    const bool is_converted = type == QXHR_DATA_RGB || type == QXHR_DATA_CMYK;
    for (const int32_t ink : page_->conversion_codes[conversion].list()) {
      const bool is_channel = !is_converted && page_->image_codes[image].Has(ink);
      const bool is_used = is_channel || (is_converted && Contains(special, ink));
      if (!only_217 && Contains(colours, ink))
        uses_colour |= is_channel || is_converted;
      else if (ink == kInk217)
        uses_217 |= is_used;
      else if (ink == kInk218 && !only_217)
        uses_218 |= is_used;
    }
  }
  store_.SetNumber(kParamPageUsesColor, uses_colour);
  store_.SetNumber(kParamPageUsesInk218, uses_218);
  store_.SetNumber(kParamPageUsesInk217, uses_217);

  if (store_.IntOr(kParamInkFilterMode, 0) != kOnlyUsedInks) return 0;
  if (colours.empty()) return LogBadParam(trace_, kParamPrintInksetColor);
  // Colours stay or go together: if a page uses ink 200 alone, a candidate 201 from the same
  // colour list is kept as well. An ink that is neither a colour nor 217 or 218 is dropped. The
  // others keep their order, which is the order of rows in a line.
  std::erase_if(inks_, [&](int32_t ink) {
    return !(uses_colour && Contains(colours, ink)) && !(uses_218 && ink == kInk218) &&
           !(uses_217 && ink == kInk217);
  });
  return 0;
}

// The host has turned off all others.
bool IaOutputType7::PrintsOnlyInk217() const {
  const std::vector<int32_t> inks = store_.InkCodes(kParamPrintInksetAll);
  const std::vector<int32_t> percents = store_.Ints(kParamInkPercents);
  const std::vector<int32_t> adjusted = store_.Ints(kParamInkAdjustPercents);
  // An ink without an entry counts as 100 percent, so lists may be shorter than the inkset.
  const auto at = [](const std::vector<int32_t>& values, size_t i) {
    return i < values.size() ? int64_t{values[i]} : 100;
  };
  // An ink is on if the product of both percentages is at least 1 after the whole-number division:
  // 50 and 50 give 25, but 5 and 10 give 0. Ink 217 has to be on and the rest off.
  for (size_t i = 0; i < inks.size(); ++i)
    if ((at(percents, i) * at(adjusted, i) / 100 != 0) != (inks[i] == kInk217)) return false;
  return !inks.empty();
}

// Rows behind the page's end are neither sent nor counted.
Result IaOutputType7::OutputBand(const BandBufferList& band, std::span<const int32_t> ink_codes) {
  const int32_t lines = std::max(height_ - band.first_line, 0);
  if (lines >= band.line_count) return DirectOutput::OutputBand(band, ink_codes);
  BandBufferList cut = band;
  cut.line_count = lines;
  // The records carry line counts of their own, and dots are counted by these, so changing the
  // band's count alone would still count the rows that are cut off.
  for (BandLayer& layer : cut.layers)
    for (HTIF_DO_OUTPUT& record : layer.groups) record.outputLineNum = std::min(record.outputLineNum, lines);
  return DirectOutput::OutputBand(cut, ink_codes);
}

Result IaOutputType7::SendRow(size_t, std::span<const uint8_t> row) {
  // The block has to be exactly as long as kParamRowBytes says. Longer rows are cut and shorter
  // ones filled with zeros; an empty row thus becomes a blank block.
  if (row.size() >= row_.size()) return Send(row.first(row_.size()));
  std::fill(std::ranges::copy(row, row_.begin()).out, row_.end(), uint8_t{0});
  return Send(row_);
}

int32_t IaOutputType7::LastLine(int32_t terminate) const {
  return terminate == 0 ? next_line_ : height_;  // an early end leaves the rest out
}

// --- type 6

Result IaOutputType6::StartJob() {
  std::vector<uint16_t> units;
  Utf8ToWide(store_.Reader().Text(kParamJobName), &units);
  const auto* bytes = reinterpret_cast<const uint8_t*>(units.data());
  if (store_.SetBytes(kParamJobNameUtf16, {bytes, units.size() * sizeof(uint16_t)}) == QXHR_ERR_FILE_DATA) {
    std::vector<int64_t> numbers;  // the parameter is a list of 16-bit ones
    // The numbers are signed, so units from 0x8000 on turn negative: 0x9999 is stored as -26215
    // with the same 16 bits.
    for (const uint16_t unit : units) numbers.push_back(static_cast<int16_t>(unit));
    store_.SetNumbers(kParamJobNameUtf16, numbers);
  }
  // Counts UTF-16 units, not bytes. An empty name is written too, so that of the job before
  // doesn't stay.
  store_.SetNumber(kParamJobNameLength, static_cast<int64_t>(units.size()));
  return OutputCtrl::StartJob();
}

Result IaOutputType6::StartPage(HSCtrl& page, std::span<const int32_t> ink_codes,
                                std::span<const uint8_t> plane_indices) {
  const Result result = DirectOutput::StartPage(page, ink_codes, plane_indices);
  // DescribePage may have turned the resolution before a later step failed, and such a page needs
  // no EndPage.
  if (result != 0) TurnResolutionBack();
  return result;
}

Result IaOutputType6::EndPage(int32_t terminate) {
  const Result result = DirectOutput::EndPage(terminate);
  // After a failure that isn't final the page can be ended again, so the turned resolution stays
  // until then.
  if (result == 0 || GivesUp()) TurnResolutionBack();
  return result;
}

Result IaOutputType6::DescribePage() {
  ink_ids_ = store_.Ints(kParamInkIds);
  // SendRow looks an ink's id up by its place in inks_, so there must be at least as many ids.
  if (ink_ids_.size() < inks_.size()) return LogBadParam(trace_, kParamInkIds);
  const PageExtent extent = page_->extent();
  height_ = extent.DotsDown(store_.IntOr(kParamHalftoneResY, 0));
  if (const int32_t layers = store_.IntOr(kParamStackedLayerCount, 0); layers > 0)
    return DescribeLayers(layers);
  if (store_.IntOr(kParamHeadCount, 0) > 0) {
    store_.SetNumber(kParamPageWidthDots, extent.DotsAcross(store_.IntOr(kParamHalftoneResX, 0)));
    store_.SetNumber(kParamPageHeightDots, height_);
  }
  return 0;
}

// Put together, the layers' dots have the output resolution.
Result IaOutputType6::DescribeLayers(int32_t layers) {
  const PageExtent extent = page_->extent();
  // Must come before the output resolution is read, as the ways below are worked out from the
  // turned values.
  if (layers > 1 && extent.res_x > extent.res_y) TurnResolution();
  const int32_t res_x = store_.IntOr(kParamPrintResX, 0), res_y = store_.IntOr(kParamPrintResY, 0);
  const auto output_x = store_.Int(kParamOutputResX), output_y = store_.Int(kParamOutputResY);
  if (res_x <= 0 || res_y <= 0) return LogBadParam(trace_, res_x <= 0 ? kParamPrintResX : kParamPrintResY);
  if (!output_x || !output_y) return LogBadParam(trace_, !output_x ? kParamOutputResX : kParamOutputResY);
  // Print 300 x 300 and output 300 x 600 give 1 x 2 ways: each layer's line becomes two lines of
  // the page. The height is the layer's height times the ways, so it is a whole multiple of them.
  ways_x_ = std::max(*output_x / res_x, 1);
  ways_y_ = std::max(*output_y / res_y, 1);
  const int32_t height = ways_y_ * extent.DotsDown(res_y);
  store_.SetNumber(kParamPageWidthDots, ways_x_ * extent.DotsAcross(res_x));
  store_.SetNumber(kParamPageHeightDots, height);
  if (layers == 1 || !PrintOn()) return 0;

  height_ = height;
  const PassSplit* split = FindPassSplit(ways_x_, ways_y_);
  if (split && split->heads() == layers) return 0;
  return LogFailure(trace_, QXHR_ERR_PARAM,
                    MessageText("%d layers don't give %d x %d dots for one\n", layers, ways_x_, ways_y_));
}

// Pages that are finer across than down print on the other side of the same dots.
void IaOutputType6::TurnResolution() {
  const int32_t x = store_.IntOr(kParamOutputResX, 0), y = store_.IntOr(kParamOutputResY, 0);
  // This also keeps a second call from saving turned values: once 600 x 1200 has become 1200 x
  // 600, x is no longer below y.
  if (x <= 0 || x >= y) return;
  upright_resolution_ = {x, y};
  store_.SetNumber(kParamOutputResX, y);
  store_.SetNumber(kParamOutputResY, x);
}

void IaOutputType6::TurnResolutionBack() {
  if (!upright_resolution_) return;
  store_.SetNumber(kParamOutputResX, upright_resolution_->first);
  store_.SetNumber(kParamOutputResY, upright_resolution_->second);
  upright_resolution_.reset();
}

Result IaOutputType6::FindRows(const BandBufferList& band, InkRows& rows) {
  if (Result r = DirectOutput::FindRows(band, rows)) return r;
  if (band.layers.size() < 2) return 0;
  std::vector<const uint8_t*> layers;
  for (size_t layer = 0; layer < band.layers.size(); ++layer) layers.push_back(band.RowsOf(layer).data);

  // A row may hold fewer dots than the page is wide, and the merge must not read behind it: 4
  // bytes of 1-bit dots limit the width to 32.
  const int32_t width =
      std::min(page_->extent().DotsAcross(store_.IntOr(kParamPrintResX, 0)), rows.line_bytes * 8 / bits_);
  const LayerRows in = {layers,          {0, rows.first_line, width, rows.first_line + rows.line_count},
                        ways_x_,         ways_y_,
                        rows.ink_count,  bits_,
                        rows.line_bytes, static_cast<int32_t>(rows.plane_bytes)};
  if (Result r = MergeLayers(in, merged_)) return r;
  rows = {merged_.bytes.data(),
          merged_.rect.top,
          merged_.rect.bottom - merged_.rect.top,
          merged_.line_bytes,
          static_cast<int64_t>(merged_.ink_bytes),
          rows.ink_count};
  return 0;
}

Result IaOutputType6::SendRow(size_t ink, std::span<const uint8_t> row) {
  // Goes out for blank rows as well, so that the host can count lines. The second word is the size
  // of what follows in bytes, while SendPlane puts a number of words there.
  record_ = {kSelectInk, sizeof(uint32_t), static_cast<uint32_t>(ink_ids_[ink])};
  if (Result r = SendRecord()) return r;
  if (bits_ == 1)
    return SendPlane(kOneBitRow, (row.size() + 3) / 4,
                     [&](size_t i) { return DotsAt<uint32_t>(row, 4 * i); });
  // Eight bytes hold 32 dots of 2 bits, which make one 32-bit word in each plane. Mirroring puts a
  // dot's high bit on the even place and its low bit behind it, hence the shift for kLowBits: 0x55
  // turns into 0xAA and has dots in the low plane only.
  const size_t words = (row.size() + 7) / 8;
  if (Result r =
          SendPlane(kHighBits, words, [&](size_t i) { return EvenBits(DotsAt<uint64_t>(row, 8 * i)); }))
    return r;
  return SendPlane(kLowBits, words, [&](size_t i) { return EvenBits(DotsAt<uint64_t>(row, 8 * i) >> 1); });
}

// Nothing when all of its dots are blank.
template <class WordAt>
Result IaOutputType6::SendPlane(uint32_t tag, size_t words, WordAt&& word_at) {
  record_.resize(2 + words);
  record_[0] = tag;
  record_[1] = static_cast<uint32_t>(words);
  uint32_t dots = 0;
  // Collects the dots of the whole row while the words are written, so a blank plane is noticed
  // without a second pass. An empty row has no words and ends up the same way.
  for (size_t i = 0; i < words; ++i) dots |= record_[2 + i] = word_at(i);
  return dots ? SendRecord() : 0;
}

Result IaOutputType6::SendRecord() {
  return Send({reinterpret_cast<const uint8_t*>(record_.data()), record_.size() * sizeof(uint32_t)});
}

}  // namespace qxhr
