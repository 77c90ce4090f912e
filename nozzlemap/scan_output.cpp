/*
 * Turns the current scan of the logic engine into raster blocks for the command writer. For each
 * nozzle row and head group, WriteScan() looks up the nozzles' lines in the raster buffer, trims
 * the zeros they have in common, and sends what is left by sub-row, masked where passes or groups
 * share a line. CollectNozzles() rebuilds nozzles_ and views_ for each block, and the later steps
 * index into them, so it must run first. StartPage() has to supply the ink planes before a page's
 * first scan, and NextScan() moves the cycle of horizontal positions on.
 */
#include "nozzlemap/scan_output.h"

#include <algorithm>

namespace qxhr {
namespace {

constexpr uint8_t kNoSubRow = 0xFF;  // colour code of a sub-row that a head doesn't have
constexpr int kSubRowsInSteps = 2;   // kind of sub-rows whose masks go on from one to the next

}  // namespace

// The spare byte is for blocks rounded up to an even length: a line of 5 bytes with nothing
// trimmed is sent as 6. Lines from the buffer are read just as far.
NmScanOutput::NmScanOutput(const NmResource& resource, const NmLogicEngine& logic,
                           const NmRasterBuffer& buffer, NmMasks& masks, NmCommandWriter& writer,
                           bool blank_rows_too)
    : resource_(resource),
      logic_(logic),
      buffer_(buffer),
      masks_(masks),
      writer_(writer),
      blank_rows_too_(blank_rows_too),
      masked_(buffer.line_bytes() + 1),
      blank_(buffer.line_bytes() + 1) {}

// `planes` is indexed by ink number, as the rows' ink lists are. The cycle starts anew with each
// page.
void NmScanOutput::StartPage(std::vector<NmInkPlane> planes) {
  planes_ = std::move(planes);
  cycle_index_ = 0;
  cycle_count_ = 0;
}

// Call once after each scan. Each entry of the list says how many scans it lasts, then the next
// takes over, and the first follows the last: with {2, 1} the scans use entries 0, 0, 1, 0, 0, 1.
void NmScanOutput::NextScan() {
  if (!resource_.has(kNmUnitCycleList) || ++cycle_count_ < resource_.cycle_list[cycle_index_]) return;
  cycle_count_ = 0;
  cycle_index_ = (cycle_index_ + 1) % resource_.cycle_list.size();
}

void NmScanOutput::WriteScan() {
  for (int row = 0; row < int(logic_.rows().size()); ++row) {
    for (int group = 0; group < resource_.groups(); ++group) {
      Block block{row, group, 0, 0, 0};
      if (!CollectNozzles(row, group, block)) continue;
      // Comes after the check, so a scan with nothing to send asks for no paper move. Further
      // blocks of the scan name the same position again.
      writer_.MoveToScan(logic_.position());
      WriteBlock(block);
    }
  }
}

// Finds each nozzle's line and how much of the lines is worth sending. False: nothing.
bool NmScanOutput::CollectNozzles(int row, int group, Block& block) {
  const int count = resource_.group_nozzles[group], pitch = logic_.plan().mode->pitch;
  nozzles_.assign(std::max(count, 0), {});
  views_.clear();
  // A full line for both means that no data was found. Each nozzle can only lower them, so they
  // end as the margins that all lines have in common.
  int32_t first_data = buffer_.line_bytes(), trailing_zeros = buffer_.line_bytes();
  // Inks of one row divide the group's nozzles: none may begin before the end of an earlier ink's
  // range, even if that ink had nothing to print there.
  int free_nozzle = 0, slice = 0;
  for (const int ink : logic_.rows()[row].inks) {
    const NmGroupView view = logic_.QueryGroup(group, ink);
    slice = view.value_a - 1;
    for (int n = std::max(view.printing.first, free_nozzle); n < std::min(view.printing.end, count); ++n) {
      const int index = n - view.printing.first;
      const int plane_group = view.plane_groups.empty() ? 0 : view.plane_groups[index];
      if (view.nozzles[index].kind == kNmIdle) continue;
      const int64_t line = view.first_line + int64_t{pitch} * (view.shift + n);
      const NmRasterBuffer::Line found = buffer_.Find(line, planes_[ink].plane, plane_group, slice);
      // The nozzle keeps no data and later prints zeros; it still takes its place in the block.
      if (!found.data || found.first_data >= buffer_.line_bytes()) continue;
      // views_.size() is the index of this ink's view, which is added only after the loop.
      nozzles_[n] = {found.data, int(views_.size()), index, ink};
      first_data = std::min(first_data, found.first_data);
      trailing_zeros = std::min(trailing_zeros, found.trailing_zeros);
    }
    free_nozzle = std::max(free_nozzle, view.printing.end);
    views_.push_back(view);
  }
  // Without data, a block is sent only if blank rows are wanted, and then as short as possible:
  // one byte, rounded up to two.
  if (first_data == buffer_.line_bytes()) {
    if (!blank_rows_too_) return false;
    first_data = 0;
    trailing_zeros = buffer_.line_bytes() - 1;
  }
  // The start moves back to a whole period, so it can't pass the first data. With group_bytes 2,
  // period_bytes 3 and first_data 4, 8 is cut to 6 and the block begins at byte 3.
  const int64_t input_byte =
      int64_t{buffer_.group_bytes()} * first_data / buffer_.period_bytes() * buffer_.period_bytes();
  block.first_byte = int32_t(input_byte / buffer_.group_bytes());
  block.bytes = buffer_.line_bytes() - block.first_byte - trailing_zeros;
  // Rounds up to an even number of bytes.
  block.bytes += block.bytes % 2;
  block.position = HorizontalPosition(std::max(slice, 0), input_byte);
  return true;
}

// Without a cycle list, each slice lies one dot further right. With one, the table has `slices`
// places for each cycle entry, and the distance is multiplied before it is divided, to lose less
// in rounding.
int32_t NmScanOutput::HorizontalPosition(int slice, int64_t first_byte) const {
  const int64_t dots = first_byte * 8 / resource_.bits;
  if (!resource_.has(kNmUnitCycleList)) return int32_t(dots + slice);
  const size_t place = cycle_index_ * resource_.slices + std::min(slice, resource_.slices - 1);
  return int32_t(resource_.cycle_positions[place] + dots * resource_.cycle_factor / resource_.resolution_x);
}

void NmScanOutput::WriteBlock(const Block& block) {
  const NmNozzleRow& row = logic_.rows()[block.row];
  const bool headed = writer_.info().flags & kNmHeadedBlocks;
  const bool packed = headed && writer_.info().compression;
  // Done once for all sub-rows, before the first header, which must already say whether code
  // follows. WritePacked() reuses code_, but only for headed blocks, where this step is skipped.
  const bool compress = !headed && PackRows(block);
  for (int k = 0; k < resource_.sub_rows; ++k) {
    uint8_t colour = row.code;
    // Codes are stored group after group. With 4 ink positions, position 1 in group 1 is entry 5;
    // with two sub-rows, its second one is entry 11.
    const size_t position = row.position + size_t(block.group) * resource_.ink_positions;
    if (resource_.has(kNmUnitSubRows))
      colour = resource_.sub_row_codes[position * resource_.sub_rows + k];
    else if (block.group > 0)
      colour = resource_.row_codes[position];
    if (resource_.has(kNmUnitSubRows) && colour == kNoSubRow) continue;
    // Repeated for each sub-row, since each ends its own pass.
    writer_.MoveHorizontal(block.position);
    if (packed)
      WritePacked(block, k, colour);
    else
      WriteSubRow(block, k, colour, headed, compress);
    writer_.KeepPlaneCode(planes_[row.inks.back()].code);
    writer_.EndPass();
  }
}

void NmScanOutput::WriteSubRow(const Block& block, int sub_row, uint8_t colour, bool headed, bool compress) {
  // Sub-rows take nozzles in turn: of 8 nozzles and two sub-rows, the second gets 1, 3, 5 and 7.
  const int step = resource_.sub_rows, lines = int(nozzles_.size()) / step;
  if (headed)
    writer_.RasterHeaderHead(block.row, block.group, sub_row, colour, block.bytes,
                             int64_t{block.bytes} * lines, lines, false);
  else
    writer_.RasterHeader(colour, block.bytes, lines, compress);
  for (int line = 0, n = sub_row; line < lines; ++line, n += step) {
    const Nozzle& nozzle = nozzles_[n];
    const std::span<const uint8_t> row = Row(block, nozzle, sub_row);
    // The code from PackRows() is that of the unmasked line. Row() returns masked_ only when a
    // mask was applied, so comparing the pointers tells whether that code still holds or the row
    // must be coded again.
    if (!compress) {
      writer_.SendLine(row, line, !nozzle.data);
    } else if (row.data() != masked_.data()) {
      writer_.SendCode(std::span(code_).subspan(code_ends_[n], code_ends_[n + 1] - code_ends_[n]));
    } else {
      masked_code_.clear();
      NmPackBits(row, resource_.commands.compression, masked_code_);
      writer_.SendCode(masked_code_);
    }
  }
}

// The header states the length of the code, so the whole sub-row is coded before anything is sent.
void NmScanOutput::WritePacked(const Block& block, int sub_row, uint8_t colour) {
  const int step = resource_.sub_rows, lines = int(nozzles_.size()) / step,
            mode = resource_.commands.compression;
  code_.clear();
  for (int line = 0, n = sub_row; line < lines; ++line, n += step) {
    if (nozzles_[n].data)
      NmPackBits(Row(block, nozzles_[n], sub_row), mode, code_);
    else
      NmPackBlank(block.bytes, mode, code_);
  }
  writer_.RasterHeaderHead(block.row, block.group, sub_row, colour, block.bytes, code_.size(), lines, true);
  writer_.SendCode(code_);
}

// Codes the block's rows, as they are before masking, and tells whether the code is worth sending.
bool NmScanOutput::PackRows(const Block& block) {
  const int mode = resource_.commands.compression;
  if (mode == 0) return false;
  const size_t plain = nozzles_.size() * size_t(block.bytes);
  code_.clear();
  // One more entry than nozzles: the code of nozzle n runs from entry n to entry n + 1.
  code_ends_.assign(1, 0);
  for (const Nozzle& nozzle : nozzles_) {
    if (nozzle.data)
      NmPackBits({nozzle.data + block.first_byte, size_t(block.bytes)}, mode, code_);
    else
      NmPackBlank(block.bytes, mode, code_);
    code_ends_.push_back(code_.size());
    // Gives up as soon as the code is longer than the plain rows. With several slices it goes on
    // and the block is sent as code regardless.
    if (code_.size() > plain && resource_.slices == 1) return false;
  }
  return true;
}

// What a nozzle prints of its line; blank ones print zeros.
std::span<const uint8_t> NmScanOutput::Row(const Block& block, const Nozzle& nozzle, int sub_row) {
  if (!nozzle.data) return {blank_.data(), size_t(block.bytes)};
  const std::span<const uint8_t> line(nozzle.data + block.first_byte, size_t(block.bytes));
  const auto [first, second] = SelectMasks(block, nozzle, sub_row);
  if (!first.bytes) return line;
  if (second.bytes)
    NmMask_AndTwo(line, first, second, masked_.data());
  else
    NmMask_AndOne(line, first, masked_.data());
  return {masked_.data(), line.size()};
}

// Collects the masks from two sources: the nozzle's own mark, for lines shared between scans, and
// the overlaps with the neighbouring groups. Passes that share a line must end up on opposite
// sides, or dots are printed twice or not at all.
NmScanOutput::Masks NmScanOutput::SelectMasks(const Block& block, const Nozzle& nozzle, int sub_row) {
  const NmGroupView& view = views_[nozzle.view];
  const NmNozzle& mark = view.nozzles[nozzle.index];
  const NmScanMarks& marks = logic_.marks();
  Masks masks;
  if (const NmMaskDefinition* mask =
          mark.kind == kNmWholeLine ? nullptr : masks_.Definition(mark.mask_id, nozzle.ink)) {
    // The starting choice, by kind of mark; the cases below may replace the side, the use of a
    // pattern and the scan number.
    int side = mark.kind == kNmSide1 || mark.kind == kNmExitSide1 ? 1 : 2;
    bool pattern = mask->flags & kNmMaskPattern;
    int64_t scan = side == 1 ? marks.side1_scan : marks.side2_scan;
    if (mark.kind == kNmSideByValues) {
      side = view.value_b == view.value_a ? 1 : 2;
      pattern = false;
    } else if (mark.kind == kNmExitSide1 || mark.kind == kNmExitSide2) {
      // Exit marks don't use stored masks as patterns. If no other pattern bit is set, they fall
      // through to the word mask.
      pattern = mask->flags & kNmMaskPattern & ~kNmMaskStored;
      scan = 0;  // body and exit count apart, and must meet
    } else if (!pattern && mask->flags & kNmMaskWordByParity) {
      side = view.odd ? 2 : 1;
    }
    // A pattern wins over a word mask. Kinds beyond kNmSide2 get the word mask whatever the flags
    // say, which relies on the order of the kinds.
    if (pattern)
      masks.Add(PatternRow(block, nozzle, *mask, side, {RowOffset(*mask, mark), mark.index, mark.run, scan},
                           sub_row));
    else if (mark.kind > kNmSide2 || mask->flags & (kNmMaskWordByParity | kNmMaskWord))
      masks.Add(masks_.Word(side));
  }

  // Neighbouring groups share lines within a scan, so both sides count by the same one.
  const int n = view.printing.first + nozzle.index;
  // Ids are counted from the start of the overlap: in a range [3, 5), nozzle 4 uses the second id.
  // Nozzles outside the range, or without an id, add no mask.
  const auto overlap = [&](NmRange range, std::span<const int16_t> ids, int side) {
    const int index = n - range.first;
    if (index < 0 || n >= range.end || size_t(index) >= ids.size()) return;
    const NmMaskDefinition* mask = masks_.Definition(ids[index], nozzle.ink);
    if (mask && mask->flags & kNmMaskPattern)
      masks.Add(PatternRow(block, nozzle, *mask, side, {0, index, range.size(), marks.side1_scan}, sub_row));
    else if (mask && mask->flags & (kNmMaskWordByParity | kNmMaskWord))
      masks.Add(masks_.Word(side));
  };
  // Side 1 towards the group before, side 2 towards the one after, so the two groups at a seam
  // take opposite sides.
  overlap(view.previous_overlap, view.previous_masks, 1);
  overlap(view.next_overlap, view.next_masks, 2);
  return masks;
}

// Runs that are shorter than the mask use its last rows.
int NmScanOutput::RowOffset(const NmMaskDefinition& mask, const NmNozzle& mark) const {
  if (mask.rows < 1) return 0;
  // With 8 rows and a run of 3 the offset is 8 - 3 = 5. It applies only if the mask's first value
  // is 1.
  if (mask.flags & kNmMaskRowsFromEnd)
    return mark.run >= 1 && !mask.values.empty() && mask.values[0] == 1 ? mask.rows - mark.run % mask.rows
                                                                        : 0;
  const bool shorter = mark.run > 0 && mark.run < mask.rows;
  return mark.kind == kNmSide2 && mask.flags & kNmMaskStored && shorter ? mask.rows - mark.run : 0;
}

NmMaskRow NmScanOutput::PatternRow(const Block& block, const Nozzle& nozzle, const NmMaskDefinition& mask,
                                   int side, const MaskPlace& place, int sub_row) {
  const NmMaskPattern* pattern = masks_.Pattern(mask, place.run);
  if (!pattern) return {};
  // Masks are aligned to the line, not to the block, so the trimmed bytes count towards the phase.
  int64_t phase = block.first_byte;
  if (mask.flags & (kNmMaskFirstPhase | kNmMaskSecondPhase)) {
    const int64_t scan = mask.flags & kNmMaskFirstPhase ? place.scan : 0;
    phase += masks_.Phase(scan, views_[nozzle.view].nozzles[nozzle.index].group_code, block.row);
  }
  const int blocks = pattern->blocks(),
            steps = resource_.sub_row_kind == kSubRowsInSteps ? resource_.sub_rows : 1;
  // In steps, the last sub-row has the row's own rank and earlier ones rank higher: of two, the
  // first gets one more. The limit keeps the rank within the pattern's blocks.
  const int rank = logic_.rows()[block.row].rank + (steps > 1 ? steps - sub_row - 1 : 0);
  // Sub-rows in steps share a mask row: with two, nozzles 6 and 7 both use row 3, plus the offset.
  return pattern->Row(side, std::min(rank, blocks - 1), place.offset + place.index / steps, phase);
}

}  // namespace qxhr
