/*
 * Turns lines into ink amounts and amounts into dots for pages in layers. ConvertColor gathers
 * lines until a pair is full or the band asks for a single one, then hands them over, clears what
 * it will not write, makes the amounts and masks them. Halftone takes lines that such a call left
 * in the record, and leaves bands of plain input to HtModule.
 */
#include "halftone/module/stacked_module.h"

#include <algorithm>

namespace qxhr {

Result StackedModule::Halftone(HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output) {
  if (!engine_ || !band || band->bpl == 0) return HtModule::Halftone(band, output);
  if (band->keptLines == 0) {
    lines_.Borrow(*band);
    return HtModule::Halftone(band, output);
  }
  Prepare(output, LinePair::kLines, dots_.size(), OutputRowBytes());
  lines_.TakeOver(*band);
  return HalftoneKept(*output);
}

Result StackedModule::ConvertColor(HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output) {
  if (!engine_) return 0;
  if (!band) throw QxhrException(QXHR_ERR_PARAM, "HT: halftone parameter error");
  Prepare(output, LinePair::kLines, amounts_.size(), InkRowBytes());
  if (band->bpl != 0) {
    lines_.Borrow(*band);
    lines_.Gather(*band, false, ink_layers());
  }
  // Set before the early return, so a band that ends on an odd line reports 1 while that line
  // stays in lines_ for the next call.
  band->keptLines = lines_.kept();
  if (lines_.kept() < (band->stackedFlag ? 1 : LinePair::kLines)) return 0;

  lines_.HandOver(*band);
  const Rows rows = LayOut(*output, amounts_, records_.plane_count);
  ClearPaper(*output);
  const int32_t code = MakeAmounts(rows);
  if (code == 0 && !records_.takes_inks()) MakeInkLayers(rows);
  Finish(*output, amounts_, "convertcolor error", code);
  masks_.Apply(lines_, *output, 8);
  return 0;
}

// Whatever the conversion does not write.
void StackedModule::ClearPaper(const HTIF_DO_OUTPUT& output) const {
  const ConvertCall call = lines_.Call();
  const int32_t row_bytes = output.inkOffset / output.bufferHeight;
  for (size_t i = 0; i < amounts_.size(); ++i)
    for (int32_t line = 0; line < LinePair::kLines; ++line) {
      uint8_t* row = OutputRow(output, i, line);
      const bool is_made =
          amounts_[i].row >= 0 && amounts_[i].row < records_.plane_count && line < call.v_size;
      // With rows of 40 bytes, h_offset 10 and h_size 10, a made row has bytes 0 to 9 and 20 to 39
      // cleared; the row after a single last line is cleared whole.
      std::fill(row, row + (is_made ? call.h_offset : row_bytes), 0);
      if (is_made) std::fill(row + call.h_offset + call.h_size, row + row_bytes, 0);
    }
}

// Of colours, whose inks are known only now.
void StackedModule::MakeInkLayers(const Rows& rows) {
  if (!ink_layers_) return;
  const ConvertCall call = lines_.Call();
  for (int32_t line = 0; line < call.v_size; ++line) {
    std::array<uint8_t*, kMaxPlanes> planes{};
    // An ink without a row leaves a null pointer in planes.
    for (int32_t i = 0; i < records_.plane_count; ++i)
      if (uint8_t* row = rows[static_cast<size_t>(line * records_.plane_count + i)])
        planes[static_cast<size_t>(i)] = row + call.h_offset;
    ink_layers_->Apply(planes, 1, call.h_size);
  }
}

Result StackedModule::InputExpansion(uint32_t* expansion) const {
  if (!expansion) return QXHR_ERR_PARAM;
  *expansion = static_cast<uint32_t>(records_.halftone.h_expansion);
  return 0;
}

}  // namespace qxhr
