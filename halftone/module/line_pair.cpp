#include "halftone/module/line_pair.h"

#include <algorithm>
#include <limits>

#include "common/result.h"

namespace qxhr {
namespace {

// Page lines of the output for a line of the image, rounded up.
int64_t ScaledUp(int32_t line, int32_t expand) { return (int64_t{line} * expand + 99) / 100; }

// A row as seen from column 0 of the page, which may lie before it: only the clipped columns are read.
const uint8_t* FromPageEdge(const uint8_t* row, int32_t x_offset, int32_t step) {
  const auto distance = static_cast<uintptr_t>(static_cast<intptr_t>(x_offset) * step);
  return reinterpret_cast<const uint8_t*>(reinterpret_cast<uintptr_t>(row) - distance);
}

void CopySamples(const uint8_t* from, int32_t from_step, uint8_t* to, int32_t to_step, int32_t count) {
  if (to_step == 1 && from_step == 4) {  // object types of 32-bit pixels: the compiler vectorises it
    for (int32_t i = 0; i < count; ++i) to[i] = from[4 * static_cast<ptrdiff_t>(i)];
    return;
  }
  for (int32_t i = 0; i < count; ++i, from += from_step, to += to_step) *to = *from;
}

void FillSamples(uint8_t* to, int32_t step, int32_t first, int32_t end, uint8_t value) {
  for (int32_t i = first; i < end; ++i) to[static_cast<ptrdiff_t>(i) * step] = value;
}

}  // namespace

void LinePair::StartPage(const LineFormat& format) {
  EndPage();
  format_ = format;
  const auto width = static_cast<size_t>(format.line_width());
  const size_t line_bytes = width * static_cast<size_t>(format.pixel_step);
  const bool together = format.pixel_step >= format.channel_count;
  columns_.resize(format.ratio == 100 ? 0 : width + 1);  // an offset band may round up
  for (size_t i = 0; i < columns_.size(); ++i)
    columns_[i] = static_cast<int32_t>(static_cast<int64_t>(i) * 100 / format.ratio);
  samples_.resize(kLines * line_bytes * static_cast<size_t>(together ? 1 : format.channel_count));
  intents_.resize(kLines * width);
  no_intent_.resize(width);
  blank_line_.assign(line_bytes, format.blank);
}

void LinePair::EndPage() {
  kept_ = 0;
  samples_ = intents_ = no_intent_ = blank_line_ = {};
}

bool LinePair::EndsBefore(const HTIF_DO_PARAM& band) const {
  return int64_t{position} + kLines < int64_t{band.clipRect.top} * band.yExpand / 100;
}

void LinePair::Gather(const HTIF_DO_PARAM& band, bool whole_width) {
  const int32_t expand = band.yExpand;
  const int64_t bottom = expand < 1 ? -1 : ScaledUp(band.clipRect.bottom, expand);
  if (expand < 1 || bottom > std::numeric_limits<int32_t>::max()) throw QxhrException(QXHR_ERR_PARAM, "");

  Span clip{std::max({band.clipRect.left, band.xOffset, 0}), std::min(band.clipRect.right, format_.width)};
  clip.end = std::max(clip.first, clip.end);
  if (clip.first >= format_.width) clip = {};
  if (kept_ == 0) {
    position = static_cast<int32_t>(
        std::max<int64_t>(position, std::min(ScaledUp(band.clipRect.top, expand), bottom)));
    span_ = clip;
  }
  span_ = {std::min(span_.first, clip.first), std::max(span_.end, clip.end)};
  if (whole_width) span_ = {0, format_.width};

  const int64_t end = std::min(bottom, int64_t{position} + kLines);
  const bool completes = end == int64_t{position} + kLines;
  const bool direct = completes && format_.ratio == 100 && Converted() == clip;
  for (int64_t line = int64_t{position} + kept_; line < end; ++line, ++kept_) {
    if (line < int64_t{band.clipRect.top} * expand / 100) {
      std::fill_n(&channels_[static_cast<size_t>(kept_ * format_.channel_count)], format_.channel_count,
                  blank_line_.data());
      intent_lines_[static_cast<size_t>(kept_)] = no_intent_.data();
    } else {
      ReadLine(band, std::max<int64_t>(0, line * 100 / expand - band.yOffset), clip, direct);
    }
  }
}

void LinePair::ReadLine(const HTIF_DO_PARAM& band, int64_t row, Span clip, bool direct) {
  const auto line = static_cast<size_t>(kept_);
  const auto line_bytes = blank_line_.size();
  const uint8_t** channels = &channels_[line * static_cast<size_t>(format_.channel_count)];
  std::fill_n(channels, format_.channel_count, blank_line_.data());
  // Channels of one pixel stay together; planes have a room each.
  const size_t distance = format_.pixel_step >= format_.channel_count ? 1 : line_bytes;
  uint8_t* room = &samples_[line * samples_.size() / kLines];

  const size_t given = std::min({static_cast<size_t>(std::max(band.inputChNum, 0)), format_.positions.size(),
                                 std::size(band.inputData)});
  for (size_t i = 0; i < given; ++i) {
    const int32_t position_of = format_.positions[i];
    if (position_of < 0 || !band.inputData[i]) continue;
    const Row source{band.inputData[i] + static_cast<ptrdiff_t>(row * band.bpl), format_.pixel_step,
                     band.xOffset};
    if (direct) {
      channels[position_of] = FromPageEdge(source.data, source.x_offset, source.step);
      continue;
    }
    uint8_t* to = room + static_cast<size_t>(position_of) * distance;
    CopyRow(source, clip, format_.blank, to, format_.pixel_step);
    channels[position_of] = to;
  }

  intent_lines_[line] = no_intent_.data();
  if (!band.intentData || band.intentBpl == 0) return;
  const Row source{band.intentData + static_cast<ptrdiff_t>(row * band.intentBpl),
                   std::max(band.intentPixelBytes, 1), band.xOffset};
  if (direct && source.step == 1) {
    intent_lines_[line] = FromPageEdge(source.data, source.x_offset, 1);
    return;
  }
  uint8_t* to = &intents_[line * no_intent_.size()];
  CopyRow(source, clip, 0, to, 1);
  intent_lines_[line] = to;
}

void LinePair::CopyRow(const Row& row, Span clip, uint8_t blank, uint8_t* to, int32_t to_step) const {
  const int32_t first = format_.Scaled(clip.first), end = format_.Scaled(clip.end);
  const int32_t from = clip.first - row.x_offset;
  FillSamples(to, to_step, 0, first, blank);
  uint8_t* clipped = to + static_cast<ptrdiff_t>(first) * to_step;
  if (columns_.empty()) {
    CopySamples(row.data + static_cast<ptrdiff_t>(from) * row.step, row.step, clipped, to_step, end - first);
  } else {
    const int32_t* column = &columns_[static_cast<size_t>(format_.Scaled(from))];
    for (int32_t i = 0; i < end - first; ++i)
      clipped[static_cast<ptrdiff_t>(i) * to_step] = row.data[static_cast<ptrdiff_t>(column[i]) * row.step];
  }
  FillSamples(to, to_step, end, format_.Scaled(format_.width), blank);
  // The engine halves whole pairs of columns: the last one of an odd line counts twice.
  const int32_t last = format_.Scaled(format_.width) - 1;
  FillSamples(to, to_step, last + 1, format_.line_width(), to[static_cast<ptrdiff_t>(last) * to_step]);
}

Span LinePair::Converted() const {
  if (!format_.half) return span_;
  return {span_.first / 2 * 2, (span_.end + 1) / 2 * 2};
}

ConvertCall LinePair::Call() const {
  const Span span = Converted();
  ConvertCall call;
  call.input_buffer = channels_.data();
  call.intent_data = intent_lines_.data();
  call.h_offset = format_.Scaled(span.first);
  call.h_size = format_.Scaled(span.end) - call.h_offset;
  call.v_size = kept_;
  call.v_position = position;
  return call;
}

}  // namespace qxhr
