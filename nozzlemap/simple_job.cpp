/*
 * Turns a page's raster lines into raster blocks, at most one per ink for each band. DrawData
 * fills a gap with blank lines and copies the new ones; both ways end in EndLine, which sends the
 * band when line_count_ reaches a multiple of band_lines, and EndPage sends an incomplete rest.
 * Band buffers are reused slot by slot, so the line records tell what in them is valid, and
 * output_mark_ holds the line where the unsent band begins. The bit length must be set before the
 * first StartPage, and lines are accepted between StartPage and EndPage.
 */
#include "nozzlemap/simple_job.h"

#include <algorithm>
#include <cstring>

#include "common/byte_reader.h"
#include "nozzlemap/zero_bytes.h"

namespace qxhr {
namespace {

NmCommandInfo WriterInfo(int compression) {
  NmCommandInfo info;
  info.compression = compression;
  return info;
}

}  // namespace

// The ink codes begin at byte 12 and as many colours follow, so an ink's code and colour share an
// index: with 3 inks, codes are bytes 12 to 14 and colours 15 to 17. What the reader rejects and
// wrong values both give 100802, an empty item 100803.
NmSimpleTransformJob::Resource NmSimpleTransformJob::ReadResource(const NmEnvironment& environment) {
  const std::vector<uint8_t> item = environment.resource(kNmSimpleTransformItem);
  NmCheck(!item.empty(), 100803);
  try {
    const ByteReader r(item);
    const int32_t band_lines = r.I32(5);
    const int16_t inks = r.I16(10);
    NmCheck(r.U8(0) == 1 && r.U8(1) == 0 && band_lines >= 1 && inks >= 0, 100802);
    const auto codes = r.Bytes(12, inks), colours = r.Bytes(12 + inks, inks);
    return {band_lines, r.Get<int8_t>(9), {codes.begin(), codes.end()}, {colours.begin(), colours.end()}};
  } catch (const BadResource&) {
    throw NmError(100802);
  }
}

// Members are built in the order of their declaration: resource_ reads setup_, and writer_ takes
// the compression from resource_. Another order in the class would use them before they exist.
NmSimpleTransformJob::NmSimpleTransformJob(NmJobSetup setup)
    : setup_(std::move(setup)),
      resource_(ReadResource(setup_.environment)),
      writer_(setup_.environment, WriterInfo(resource_.compression)),
      inks_(setup_.ink_num) {
  if (setup_.flags & kNmWithResource) head_ = std::make_unique<Head>(setup_);
}

NmSimpleTransformJob::Head::Head(const NmJobSetup& setup)
    : resource(NmReadResource(setup.environment.resource(kNmHeadItem), setup.unit, setup.paper_source)),
      logic(resource, 0),
      queries(resource, logic) {}

void NmSimpleTransformJob::StartPage(const uint8_t* ink_codes) {
  OrState(kNmJobFailed, [&] {
    NmCheck(state_ == kNmJobOpen, 90504);
    state_ = kNmPageOpen;
    NmCheck(ink_codes && bits_, 90103);
    // The spare bytes stay zero beyond h_size, so that a width rounded up to even still ends
    // inside the line: for 2 bits a line has h_size + 4 + 1 bytes.
    line_bytes_ =
        int32_t(NmAllocating(90308, [&] { return NmSize(uint64_t(setup_.h_size) + bits_ * bits_ + 1); }));
    NmAllocating(90308, [&] { blank_line_.assign(line_bytes_, 0); });
    for (size_t i = 0; i < inks_.size(); ++i) {
      const auto& codes = resource_.ink_codes;
      const auto found = std::find(codes.begin(), codes.end(), ink_codes[i]);
      NmCheck(inks_.size() <= codes.size() && found != codes.end(), 90104);
      inks_[i].colour = resource_.colours[found - codes.begin()];
    }
    line_count_ = output_mark_ = 0;
    if (head_) {
      std::vector<uint8_t> colours;
      for (const Ink& ink : inks_) colours.push_back(ink.colour);
      head_->logic.StartPage(head_->resource.PlannedLength(setup_.length), colours);
      head_->logic.FirstScan();
    }
    // A rest of 120 lines starts the writer at -120; a negative or missing rest starts it at 0.
    writer_.vertical_position = std::min<int64_t>(-paper_rest_.value_or(0), 0);
  });
}

void NmSimpleTransformJob::EndPage() {
  const NmState before = state_;
  // The state is set before the check, so a call without a page leaves the job failed. A failed
  // page ends without an error, but its last band is not sent and the job counts as failed.
  state_ = before == kNmPageOpen ? kNmJobOpen : kNmJobFailed;
  NmCheck(before == kNmPageOpen || before == kNmPageFailed, 90505);
  if (before == kNmPageOpen && line_count_ % resource_.band_lines)
    OrState(kNmJobFailed, [&] { OutputBand(); });
  if (head_) head_->logic.EndPage();
}

void NmSimpleTransformJob::DrawData(const NM_RASTERDATA& band) {
  OrState(kNmPageFailed, [&] {
    NmCheck(state_ == kNmPageOpen, 90502);
    // Lines already sent can't be added to, so the position may not lie before output_mark_. The
    // limit on v_size keeps line_count_ from overflowing after the gap is filled.
    NmCheck(band.p_buffers && band.next_ink_offset >= 0 && band.v_size >= 1 && band.v_position >= 0 &&
                band.v_position >= output_mark_ &&
                band.v_size <= INT32_MAX - std::max(band.v_position, line_count_),
            90109);
    AddBlankLines(band.v_position);
    for (int32_t i = 0; i < band.v_size; ++i) AddLine(band.p_buffers[i], band);
  });
}

// The place of a line in an ink's band. Bands grow with the lines that come, whatever the resource says.
uint8_t* NmSimpleTransformJob::OutputLine(Ink& ink, size_t slot) {
  // Growing may move the band, so a returned pointer holds just until the next call for that ink.
  if (ink.lines.size() <= slot) {
    NmAllocating(90308, [&] {
      ink.band.resize(std::max<size_t>(ink.band.size(), NmSize((uint64_t(slot) + 1) * line_bytes_)));
      ink.lines.resize(slot + 1);
    });
  }
  return ink.band.data() + slot * line_bytes_;
}

void NmSimpleTransformJob::AddLine(const uint8_t* data, const NM_RASTERDATA& band) {
  const size_t slot = line_count_ % resource_.band_lines;
  const int32_t bytes = std::clamp(band.row_bytes, 0, setup_.h_size);
  for (Ink& ink : inks_) {
    const int32_t first = LeadingZeroBytes({data, size_t(bytes)});
    const bool empty = first == bytes;
    uint8_t* line = OutputLine(ink, slot);
    // A kept blank line counts as one zero byte at the left edge, which draws the block's left
    // side to 0.
    ink.lines[slot] = {!empty || writer_.keep_blank_lines, 0, line_bytes_ - 1};
    if (ink.lines[slot].present) {
      std::memcpy(line, data, bytes);
      std::memset(line + bytes, 0, line_bytes_ - bytes);
    }
    if (!empty) {
      const int32_t trailing = TrailingZeroBytes({data + first, size_t(bytes - first)});
      // The trailing count includes the padding: a row of 80 bytes in a line of 102, with 10 zeros
      // in front and 5 behind, gives 10 and 5 + 102 - 80 = 27.
      ink.lines[slot] = {true, first, trailing + line_bytes_ - bytes};
    }
    data += band.next_ink_offset;
  }
  EndLine();
}

void NmSimpleTransformJob::AddBlankLines(int32_t until) {
  while (line_count_ < until) {
    const int32_t bands = (until - line_count_) / resource_.band_lines;
    if (line_count_ % resource_.band_lines == 0 && bands > 0 && !writer_.keep_blank_lines) {
      line_count_ += bands * resource_.band_lines;  // nothing of them is sent
      output_mark_ = line_count_;
      continue;
    }
    const size_t slot = line_count_ % resource_.band_lines;
    for (Ink& ink : inks_) {
      OutputLine(ink, slot);
      ink.lines[slot].present = false;
    }
    EndLine();
  }
}

void NmSimpleTransformJob::EndLine() {
  if (++line_count_ % resource_.band_lines == 0) OutputBand();
}

void NmSimpleTransformJob::OutputBand() {
  const int32_t rest = line_count_ % resource_.band_lines;
  const int32_t lines = rest ? rest : resource_.band_lines;
  const int32_t unit = bits_ * bits_;  // bytes; where a block may begin
  for (const Ink& ink : inks_) {
    int32_t left = INT32_MAX, right = INT32_MAX;
    for (int32_t i = 0; i < lines; ++i) {
      if (!ink.lines[i].present) continue;
      left = std::min(left, ink.lines[i].first_data);
      right = std::min(right, ink.lines[i].trailing_zeros);
    }
    if (left == INT32_MAX) {
      if (!writer_.keep_blank_lines) continue;
      left = 0;
      right = line_bytes_ - setup_.h_size;
    }
    writer_.MoveVertical(output_mark_, false);
    // Rounding down takes in a few more zeros: for 2 bits, left 10 becomes 8 and the block begins
    // at dot 8 * 8 / 2 = 32.
    left = left / unit * unit;
    writer_.MoveHorizontal(int32_t(int64_t{left} * 8 / bits_));
    OutputInk(ink, lines, left, line_bytes_ - right - left);
    writer_.EndPass();
  }
  // Moves on after the last ink, because the blocks of all inks start at the old mark.
  output_mark_ = line_count_;
}

void NmSimpleTransformJob::OutputInk(const Ink& ink, int lines, int32_t left, int32_t width) {
  NmCheck(width >= 0, 90801);
  const auto line = [&](int i, int32_t bytes) -> std::span<const uint8_t> {
    const uint8_t* start =
        ink.lines[i].present ? ink.band.data() + size_t(i) * line_bytes_ + left : blank_line_.data();
    return {start, size_t(bytes)};
  };
  if (const int mode = resource_.compression) {
    const int32_t even = width + width % 2;
    const int64_t plain = int64_t{lines} * even;
    // The header carries the code's size, so the code is finished first. The loop gives up once it
    // is no shorter than the plain lines of even width, and the block then goes out uncompressed
    // with its unrounded width.
    code_.clear();
    for (int i = 0; i < lines && int64_t(code_.size()) < plain; ++i) {
      if (ink.lines[i].present)
        NmPackBits(line(i, even), mode, code_);
      else
        NmPackBlank(even, mode, code_);
    }
    if (int64_t(code_.size()) < plain) {
      writer_.RasterHeaderBlock(ink.head, ink.colour, even, code_.size(), lines, true, bits_, long_form_);
      writer_.SendCode(code_);
      return;
    }
  }
  writer_.RasterHeaderBlock(ink.head, ink.colour, width, int64_t{width} * lines, lines, false, bits_,
                            long_form_);
  for (int i = 0; i < lines; ++i) writer_.SendLine(line(i, width), i, !ink.lines[i].present);
}

// The ink codes of several layers: each layer marks the codes of the base inks with its own top bits.
void NmSimpleTransformJob::LayerInkCodes(const NmLayersInkCode& record) const {
  constexpr uint8_t kLayerBits[] = {0x00, 0x80, 0x40, 0xC0};
  const int layers = record.in_layer_num, inks = record.in_base_ink_num;
  NmCheck(layers >= 1 && layers <= 4, 90111);
  NmCheck(
      inks >= 1 && inks <= 32 && record.in_layers_ink_num <= 32 && record.in_layers_ink_num == inks * layers,
      90112);
  NmCheck(record.p_in_base_ink && record.p_out_layers_ink, 90113);
  for (int i = 0; i < inks; ++i) NmCheck(record.p_in_base_ink[i] <= 31, 90114);
  for (int i = 0; i < inks * layers; ++i) {
    // The output goes layer by layer: with 4 inks, i = 5 is base ink 1 in layer 1, so base code 3
    // becomes 0x83.
    const uint8_t code = record.p_in_base_ink[i % inks] | kLayerBits[i / inks];
    const auto& known = resource_.ink_codes;
    NmCheck(std::find(known.begin(), known.end(), code) != known.end(), 100101);
    record.p_out_layers_ink[i] = code;
  }
}

// The kind decides what record points to, so the caller must pass the matching type. Without
// head_, questions about positions and lengths are refused.
void NmSimpleTransformJob::GetValue(int32_t kind, void* record) {
  const bool open = state_ == kNmJobOpen || state_ == kNmPageOpen;
  switch (kind) {
    case kNmLayersInkCode:
      NmCheck(open, 10504);
      return LayerInkCodes(*static_cast<const NmLayersInkCode*>(record));
    case kNmBandLines:
      NmCheck(setup_.version >= kNmVersion15, 10105);
      NmCheck(state_ == kNmJobOpen, 10504);
      *static_cast<int32_t*>(record) = resource_.band_lines;
      return;
    case kNmUseHead:
      NmCheck(open, 10504);
      NmCheck(head_ != nullptr, 90802);
      return head_->queries.UseHead(*static_cast<NmUseHead*>(record));
    case kNmZeroStartJob:
      NmCheck(open, 10504);
      NmCheck(head_ != nullptr, 90803);
      return head_->queries.StartJob(*static_cast<NmStartPosition*>(record),
                                     setup_.paper_source == 2 ? head_->resource.top_margin : 0);
    case kNmZeroStartPage:
    case kNmMinimumLength:
    case kNmSwitchingPosition:
      NmCheck(state_ == kNmPageOpen, 10504);
      NmCheck(head_ != nullptr, 90803);
      if (kind == kNmZeroStartPage) return head_->queries.StartPage(*static_cast<NmStartPosition*>(record));
      if (kind == kNmSwitchingPosition)
        return head_->queries.SwitchingPosition(*static_cast<NmSwitchingPosition*>(record), 0, 0);
      *static_cast<int32_t*>(record) = head_->queries.MinimumLength();
      return;
    default:
      throw NmError(10105);
  }
}

void NmSimpleTransformJob::SetValue(int32_t kind, const void* record) {
  switch (kind) {
    case kNmUnitRaster:
      NmCheck(state_ == kNmJobOpen || state_ == kNmPageOpen, 10505);
      NmCheck(NmValueOf<int32_t>(record) != 0, 10126);
      if (head_) head_->queries.unit_raster = NmValueOf<int32_t>(record);
      return;
    case kNmPageLength:
      // Once a band was sent or skipped the length stays fixed. It is stored after the engine has
      // taken it, so a refused length leaves the old one.
      NmCheck(state_ == kNmPageOpen && output_mark_ == 0, 10505);
      if (head_) {
        NmCheck(NmValueOf<int32_t>(record) >= head_->queries.MinimumLength(), 10127);
        int64_t position;
        OrState(kNmPageFailed, [&] { head_->logic.ResetPageLength(NmValueOf<int32_t>(record), position); });
      }
      setup_.length = NmValueOf<int32_t>(record);
      return;
    default:
      break;
  }
  // What follows belongs to the job and is set between pages.
  const uint32_t since = kind == kNmHeadNumber || kind == kNmWriterFlags ? kNmVersion15
                         : kind == kNmHeadNumbers                        ? kNmVersion17
                                                                         : 0;
  // Kinds newer than the setup's version are refused before the state is looked at; unknown kinds
  // pass here and fail at the end of the switch.
  NmCheck(setup_.version >= since, 10106);
  const auto check_state = [&] { NmCheck(state_ == kNmJobOpen, 10505); };
  switch (kind) {
    case kNmBitLength: {
      check_state();
      const int32_t bits = NmValueOf<int32_t>(record);
      NmCheck(bits == 1 || bits == 2, 90601);
      bits_ = bits;
      for (Ink& ink : inks_) ink = {ink.colour, ink.head, {}, {}};  // lines of another length
      return;
    }
    case kNmRasterForm:
      check_state();
      NmCheck(NmValueOf<uint8_t>(record) <= 1, 90602);
      long_form_ = NmValueOf<uint8_t>(record) == 1;
      return;
    case kNmHeadNumber:
      check_state();
      for (Ink& ink : inks_) ink.head = NmValueOf<uint8_t>(record);
      return;
    case kNmWriterFlags: {
      check_state();
      // keep_blank_lines is read while lines are collected and again when their band is sent, so
      // it must not change within a page.
      const auto flags = NmValueOf<NmWriterFlags>(record);
      writer_.suppress = flags.suppress;
      writer_.keep_blank_lines = flags.keep_blank_lines != 0;
      return;
    }
    case kNmHeadNumbers: {
      check_state();
      const auto heads = NmValueOf<NmHeadNumbers>(record);
      NmCheck(heads.count == int32_t(inks_.size()), 90115);
      NmCheck(heads.numbers != nullptr, 90116);
      for (size_t i = 0; i < inks_.size(); ++i) inks_[i].head = heads.numbers[i];
      return;
    }
    default:
      throw NmError(10106);
  }
}

}  // namespace qxhr
