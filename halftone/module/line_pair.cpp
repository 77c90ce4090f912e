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

void LinePair::Planes::Open(const LineFormat& planes) {
  format = planes;
  const auto width = static_cast<size_t>(format.line_width());
  columns.resize(format.ratio == 100 ? 0 : width + 1);  // an offset band may round up
  for (size_t i = 0; i < columns.size(); ++i)
    columns[i] = static_cast<int32_t>(static_cast<int64_t>(i) * 100 / format.ratio);
  blank_row.assign(width * static_cast<size_t>(format.pixel_step), format.blank);
  own_memory = std::make_unique_for_overwrite<uint8_t[]>(kLines * line_bytes());
  memory = own_memory.get();
}

size_t LinePair::Planes::line_bytes() const {
  return blank_row.size() * static_cast<size_t>(format.interleaved() ? 1 : format.channel_count);
}

void LinePair::Planes::Clear(int32_t line) {
  std::fill_n(&rows[static_cast<size_t>(line * format.channel_count)], format.channel_count,
              blank_row.data());
}

void LinePair::StartPage(const LineFormat& format) {
  EndPage();
  colours_.Open(format);
  LineFormat intents = format;
  intents.pixel_step = format.intent_step;
  intents.channel_count = 1;
  intents.blank = 0;
  intents_.Open(intents);
}

void LinePair::EndPage() {
  kept_ = 0;
  colours_ = {};
  intents_ = {};
}

void LinePair::Borrow(const HTIF_DO_PARAM& band) {
  const auto borrow = [](Planes& planes, uint8_t* memory, int32_t size) {
    if ((memory ? size : 0) < static_cast<int64_t>(kLines * planes.line_bytes()))
      throw QxhrException(QXHR_ERR_PARAM, "HT: halftone parameter error");
    planes.memory = memory;
  };
  borrow(colours_, band.inputBuffer, band.inputBufferSize);
  borrow(intents_, band.intentBuffer, band.intentBufferSize);
}

bool LinePair::EndsBefore(const HTIF_DO_PARAM& band) const {
  return int64_t{position} + kLines < int64_t{band.clipRect.top} * band.yExpand / 100;
}

void LinePair::Gather(const HTIF_DO_PARAM& band, bool whole_width) {
  const int32_t expand = band.yExpand;
  const int64_t bottom = expand < 1 ? -1 : ScaledUp(band.clipRect.bottom, expand);
  if (expand < 1 || bottom > std::numeric_limits<int32_t>::max() || band.xOffset < 0)
    throw QxhrException(QXHR_ERR_PARAM, "");

  Span clip{std::max(band.clipRect.left, band.xOffset), std::min(band.clipRect.right, colours_.format.width)};
  clip.end = std::max(clip.first, clip.end);
  if (clip.first >= colours_.format.width) clip = {};
  if (kept_ == 0) {
    position = static_cast<int32_t>(
        std::max<int64_t>(position, std::min(ScaledUp(band.clipRect.top, expand), bottom)));
    span_ = clip;
  }
  span_ = {std::min(span_.first, clip.first), std::max(span_.end, clip.end)};
  if (whole_width) span_ = {0, colours_.format.width};

  const int64_t end = std::min(bottom, int64_t{position} + kLines);
  const bool completes = end == int64_t{position} + kLines;
  const Source source{clip, band.xOffset, completes && colours_.format.ratio == 100 && Converted() == clip};
  for (int64_t line = int64_t{position} + kept_; line < end; ++line, ++kept_) {
    colours_.Clear(kept_);
    intents_.Clear(kept_);
    if (line >= int64_t{band.clipRect.top} * expand / 100 && clip.first < clip.end)
      TakeLine(band, std::max<int64_t>(0, line * 100 / expand - band.yOffset), source);
  }
}

void LinePair::TakeLine(const HTIF_DO_PARAM& band, int64_t row, const Source& source) {
  const LineFormat& format = colours_.format;
  const size_t given = std::min({static_cast<size_t>(std::max(band.inputChNum, 0)), format.positions.size(),
                                 std::size(band.inputData)});
  for (size_t i = 0; i < given; ++i)
    if (format.positions[i] >= 0 && band.inputData[i])
      colours_.Take(kept_, format.positions[i], band.inputData[i] + static_cast<ptrdiff_t>(row * band.bpl),
                    format.pixel_step, source);
  if (format.intent_step > 0 && band.intentData && band.intentBpl != 0)
    intents_.Take(kept_, 0, band.intentData + static_cast<ptrdiff_t>(row * band.intentBpl),
                  std::max(band.intentPixelBytes, 1), source);
}

void LinePair::Planes::Take(int32_t line, int32_t plane, const uint8_t* row, int32_t row_step,
                            const Source& source) {
  const uint8_t*& taken = rows[static_cast<size_t>(line * format.channel_count + plane)];
  const int32_t step = format.pixel_step;
  if (source.direct && row_step == step) {
    // As seen from column 0 of the page, which may lie before the row: only the clipped columns are read.
    const auto distance = static_cast<uintptr_t>(static_cast<intptr_t>(source.x_offset) * row_step);
    taken = reinterpret_cast<const uint8_t*>(reinterpret_cast<uintptr_t>(row) - distance);
    return;
  }
  uint8_t* copy = memory + static_cast<size_t>(line) * line_bytes() +
                  static_cast<size_t>(plane) * (format.interleaved() ? 1 : blank_row.size());
  taken = copy;
  const int32_t first = format.Scaled(source.clip.first), end = format.Scaled(source.clip.end);
  const int32_t width = format.Scaled(format.width), from = source.clip.first - source.x_offset;
  FillSamples(copy, step, 0, first, format.blank);
  uint8_t* to = copy + static_cast<ptrdiff_t>(first) * step;
  if (columns.empty()) {
    row += static_cast<ptrdiff_t>(from) * row_step;
    for (int32_t i = first; i < end; ++i, row += row_step, to += step) *to = *row;
  } else {
    const int32_t* column = &columns[static_cast<size_t>(format.Scaled(from))];
    for (int32_t i = first; i < end; ++i, ++column, to += step)
      *to = row[static_cast<ptrdiff_t>(*column) * row_step];
  }
  FillSamples(copy, step, end, width, format.blank);
  // The engine halves whole pairs of columns: the last one of an odd line counts twice.
  FillSamples(copy, step, width, format.line_width(), copy[static_cast<ptrdiff_t>(width - 1) * step]);
}

Span LinePair::Converted() const {
  if (!colours_.format.half) return span_;
  return {span_.first / 2 * 2, (span_.end + 1) / 2 * 2};
}

ConvertCall LinePair::Call() const {
  const Span span = Converted();
  ConvertCall call;
  call.input_buffer = colours_.rows.data();
  call.intent_data = intents_.rows.data();
  call.h_offset = colours_.format.Scaled(span.first);
  call.h_size = colours_.format.Scaled(span.end) - call.h_offset;
  call.v_size = kept_;
  call.v_position = position;
  return call;
}

}  // namespace qxhr
