#include "halftone/module/line_pair.h"

#include <algorithm>
#include <limits>

#include "common/result.h"

namespace qxhr {
namespace {

// Page lines of the output for a line of the image, rounded up.
int64_t ScaledUp(int32_t line, int32_t expand) { return (int64_t{line} * expand + 99) / 100; }

void FillSamples(uint8_t* to, int32_t step, int32_t first, int32_t end, uint8_t value) {
  for (int32_t i = first; i < end; ++i) to[static_cast<ptrdiff_t>(i) * step] = value;
}

}  // namespace

void LinePair::StartPage(const LineFormat& format) {
  EndPage();
  format_ = format;
  const auto width = static_cast<size_t>(format.line_width());
  columns_.resize(format.ratio == 100 ? 0 : width + 1);  // an offset band may round up
  for (size_t i = 0; i < columns_.size(); ++i)
    columns_[i] = static_cast<int32_t>(static_cast<int64_t>(i) * 100 / format.ratio);
  blank_line_.assign(width * static_cast<size_t>(format.pixel_step), format.blank);
  no_intent_.assign(width * static_cast<size_t>(format.intent_step), 0);
  samples_ = std::make_unique_for_overwrite<uint8_t[]>(kLines * CopiedBytes());
  intents_ = std::make_unique_for_overwrite<uint8_t[]>(kLines * no_intent_.size());
}

void LinePair::EndPage() {
  kept_ = 0;
  samples_.reset();
  intents_.reset();
  blank_line_.clear();
}

size_t LinePair::CopiedBytes() const {
  return blank_line_.size() * static_cast<size_t>(format_.interleaved() ? 1 : format_.channel_count);
}

bool LinePair::EndsBefore(const HTIF_DO_PARAM& band) const {
  return int64_t{position} + kLines < int64_t{band.clipRect.top} * band.yExpand / 100;
}

void LinePair::Gather(const HTIF_DO_PARAM& band, bool whole_width) {
  const int32_t expand = band.yExpand;
  const int64_t bottom = expand < 1 ? -1 : ScaledUp(band.clipRect.bottom, expand);
  if (expand < 1 || bottom > std::numeric_limits<int32_t>::max() || band.xOffset < 0)
    throw QxhrException(QXHR_ERR_PARAM, "");

  Span clip{std::max(band.clipRect.left, band.xOffset), std::min(band.clipRect.right, format_.width)};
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
  const Source source{clip, band.xOffset, completes && format_.ratio == 100 && Converted() == clip};
  for (int64_t line = int64_t{position} + kept_; line < end; ++line, ++kept_) {
    const auto channels = static_cast<size_t>(format_.channel_count);
    std::fill_n(&channels_[static_cast<size_t>(kept_) * channels], channels, blank_line_.data());
    intent_lines_[static_cast<size_t>(kept_)] = no_intent_.data();
    if (line >= int64_t{band.clipRect.top} * expand / 100 && clip.first < clip.end)
      TakeLine(band, std::max<int64_t>(0, line * 100 / expand - band.yOffset), source);
  }
}

void LinePair::TakeLine(const HTIF_DO_PARAM& band, int64_t row, const Source& source) {
  const auto line = static_cast<size_t>(kept_);
  const uint8_t** channels = &channels_[line * static_cast<size_t>(format_.channel_count)];
  uint8_t* room = &samples_[line * CopiedBytes()];
  const size_t distance = format_.interleaved() ? 1 : blank_line_.size();
  const size_t given = std::min({static_cast<size_t>(std::max(band.inputChNum, 0)), format_.positions.size(),
                                 std::size(band.inputData)});
  for (size_t i = 0; i < given; ++i) {
    const int32_t channel = format_.positions[i];
    if (channel >= 0 && band.inputData[i])
      channels[channel] =
          TakeRow(band.inputData[i] + static_cast<ptrdiff_t>(row * band.bpl), format_.pixel_step, source,
                  room + static_cast<size_t>(channel) * distance, format_.pixel_step, format_.blank);
  }
  if (format_.intent_step > 0 && band.intentData && band.intentBpl != 0)
    intent_lines_[line] = TakeRow(band.intentData + static_cast<ptrdiff_t>(row * band.intentBpl),
                                  std::max(band.intentPixelBytes, 1), source,
                                  &intents_[line * no_intent_.size()], format_.intent_step, 0);
}

const uint8_t* LinePair::TakeRow(const uint8_t* row, int32_t row_step, const Source& source, uint8_t* room,
                                 int32_t room_step, uint8_t blank) const {
  if (source.direct && row_step == room_step) {
    // As seen from column 0 of the page, which may lie before the row: only the clipped columns are read.
    const auto distance = static_cast<uintptr_t>(static_cast<intptr_t>(source.x_offset) * row_step);
    return reinterpret_cast<const uint8_t*>(reinterpret_cast<uintptr_t>(row) - distance);
  }
  const int32_t first = format_.Scaled(source.clip.first), end = format_.Scaled(source.clip.end);
  const int32_t width = format_.Scaled(format_.width), from = source.clip.first - source.x_offset;
  FillSamples(room, room_step, 0, first, blank);
  uint8_t* to = room + static_cast<ptrdiff_t>(first) * room_step;
  if (columns_.empty()) {
    row += static_cast<ptrdiff_t>(from) * row_step;
    for (int32_t i = first; i < end; ++i, row += row_step, to += room_step) *to = *row;
  } else {
    const int32_t* column = &columns_[static_cast<size_t>(format_.Scaled(from))];
    for (int32_t i = first; i < end; ++i, ++column, to += room_step)
      *to = row[static_cast<ptrdiff_t>(*column) * row_step];
  }
  FillSamples(room, room_step, end, width, blank);
  // The engine halves whole pairs of columns: the last one of an odd line counts twice.
  FillSamples(room, room_step, width, format_.line_width(),
              room[static_cast<ptrdiff_t>(width - 1) * room_step]);
  return room;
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
