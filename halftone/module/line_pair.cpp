/*
 * Gathers lines from one or more bands into the pair that the engine takes at once, with paper
 * outside the clip. After StartPage, Gather is called repeatedly for a band; it picks up at
 * `position`, and the caller reads the pair through Call and moves on with Advance. Rows that
 * can't be read in place are copied into memory that is the object's own or, in layers, lent by
 * Borrow. A gathered pair can also travel through the band's record, from HandOver in one object
 * to TakeOver in another.
 */
#include "halftone/module/line_pair.h"

#include <algorithm>
#include <limits>

#include "common/result.h"

namespace qxhr {
namespace {

constexpr int64_t kMost = std::numeric_limits<int32_t>::max();

[[noreturn]] void RefuseBand() { throw QxhrException(QXHR_ERR_PARAM, "HT: halftone parameter error"); }

// Page lines of the output for a line of the image, rounded up.
int64_t ScaledUp(int32_t line, int64_t percent) { return (line * percent + 99) / 100; }

void FillSamples(uint8_t* to, int32_t step, int32_t first, int32_t end, uint8_t value) {
  if (step == 1)
    std::fill(to + first, to + std::max(first, end), value);
  else
    for (int32_t i = first; i < end; ++i) to[static_cast<ptrdiff_t>(i) * step] = value;
}

void CopySamples(uint8_t* to, int32_t to_step, const uint8_t* from, int32_t from_step, int32_t count) {
  if (to_step == 1 && from_step == 1)
    std::copy_n(from, count, to);
  else
    for (; count > 0; --count, to += to_step, from += from_step) *to = *from;
}

// The band's channels, and those that the image has, too.
size_t BandChannels(const HTIF_DO_PARAM& band) {
  // A negative count becomes 0 before the cast would turn it into a huge one. HandOver and
  // TakeOver use the result as the stride of inputLines, so inputChNum has to be the same for
  // both.
  return std::min(static_cast<size_t>(std::max(band.inputChNum, 0)), std::size(band.inputData));
}
size_t GivenChannels(const HTIF_DO_PARAM& band, const LineFormat& format) {
  return std::min(BandChannels(band), format.positions.size());
}

}  // namespace

const BANDBMP_INFO2* MarkPlane::In(const HTIF_DO_PARAM& band) const {
  const BANDBMP_INFO2* planes = switches ? band.switchSource : band.cccSource;
  const bool given = planes && number < (switches ? band.switchSourceNum : band.cccNum) && pixel_step > 0 &&
                     planes[number].pp_bits && planes[number].pp_bits[0];
  return given ? planes + number : nullptr;
}

// ---- Lines of one kind

void LinePair::Planes::Open(const LineFormat& planes, bool allocates, int32_t pixels, int32_t per_columns) {
  format = planes;
  const auto width = static_cast<size_t>(format.line_width());
  const bool same = format.ratio == 100 && pixels == per_columns;
  columns.resize(same ? 0 : width + 1);  // an offset band may round up
  // Entry i is the host's column for column i here, rounded down after each division: at a ratio
  // of 150 the entries 0 to 6 are 0, 0, 1, 2, 2, 3 and 4.
  for (size_t i = 0; i < columns.size(); ++i)
    columns[i] = static_cast<int32_t>(static_cast<int64_t>(i) * 100 / format.ratio * pixels / per_columns);
  blank_row.assign(width * static_cast<size_t>(format.pixel_step), format.blank);
  // The memory needs no initial values: a row points into it only once Take or Clear has written
  // that plane's whole line.
  if (allocates) own_memory = std::make_unique_for_overwrite<uint8_t[]>(static_cast<size_t>(pair_bytes()));
  memory = own_memory.get();
}

void LinePair::Planes::Lend(uint8_t* lent, int64_t bytes) {
  // A null pointer counts as 0 bytes, so it passes only where no copies are needed, as for object
  // types with an intent_step of 0.
  if ((lent ? bytes : 0) < pair_bytes()) RefuseBand();
  memory = lent;
}

uint8_t* LinePair::Planes::Copy(int32_t line, int32_t plane) const {
  return memory + line * format.line_bytes() +
         static_cast<size_t>(plane) * (format.interleaved() ? 1 : blank_row.size());
}

void LinePair::Planes::Clear(int32_t line) {
  const uint8_t** row = &rows[static_cast<size_t>(line * format.channel_count)];
  // Lines that nobody writes to can share the one blank row. Ink layers write into theirs, so with
  // changes_inks each line gets paper of its own, even for channels that Take never reaches.
  if (!format.changes_inks) {
    std::fill_n(row, format.channel_count, blank_row.data());
    return;
  }
  std::fill_n(Copy(line, 0), format.line_bytes(), format.blank);
  for (int32_t plane = 0; plane < format.channel_count; ++plane) row[plane] = Copy(line, plane);
}

void LinePair::Planes::Take(int32_t line, int32_t plane, const uint8_t* row, int32_t row_step,
                            const Source& source) {
  const uint8_t*& taken = rows[static_cast<size_t>(line * format.channel_count + plane)];
  const int32_t step = format.pixel_step;
  if (source.direct && row_step == step && !format.changes_inks) {
    // As seen from column 0 of the page, which may lie before the row: only the clipped columns are read.
    const auto distance = static_cast<uintptr_t>(static_cast<intptr_t>(source.x_offset) * row_step);
    // Done on integers, because subtracting from a pointer past the start of its array is
    // undefined. An x_offset of 10 at 3 bytes a pixel moves it back by 30 bytes.
    taken = reinterpret_cast<const uint8_t*>(reinterpret_cast<uintptr_t>(row) - distance);
    return;
  }
  uint8_t* copy = Copy(line, plane);
  taken = copy;
  const int32_t first = format.Scaled(source.clip.first), end = format.Scaled(source.clip.end);
  const int32_t width = format.Scaled(format.width), from = source.clip.first - source.x_offset;
  FillSamples(copy, step, 0, first, format.blank);
  uint8_t* to = copy + static_cast<ptrdiff_t>(first) * step;
  if (columns.empty()) {
    CopySamples(to, step, row + static_cast<ptrdiff_t>(from) * row_step, row_step, end - first);
  } else {
    const auto take = [&](int32_t pixel) {
      *to = row[static_cast<ptrdiff_t>(pixel) * row_step];
      to += step;
    };
    const int32_t* column = &columns[static_cast<size_t>(format.Scaled(from))];
    int32_t i = 0;
    // Rounded down, the first dot may fall to a pixel before the clip: at a ratio of 150 and with
    // `from` at 1, entry 1 is column 0. Where that pixel must not be read, the dot uses the
    // rounded-up entry instead, here entry 2, which is column 1.
    if (!source.before_clip && first < end) {
      take(columns[static_cast<size_t>(ScaledUp(from, format.ratio))]);
      ++i;
    }
    for (; i < end - first; ++i) take(column[i]);
  }
  FillSamples(copy, step, end, width, format.blank);
  // The engine halves whole pairs of columns: the last one of an odd line counts twice.
  FillSamples(copy, step, width, format.line_width(), copy[static_cast<ptrdiff_t>(width - 1) * step]);
}

// ---- Pages

void LinePair::StartPage(const LineFormat& format, std::span<const MarkPlane> marks) {
  EndPage();
  colours_.Open(format, !in_layers_);
  LineFormat single = format;
  single.changes_inks = false;
  single.channel_count = 1;
  single.blank = 0;
  single.pixel_step = format.intent_step;
  intents_.Open(single, !in_layers_);

  single.pixel_step = 1;
  // mark_ratio() reads the format in colours_, so colours_ has to be opened before this.
  single.ratio = mark_ratio();
  single.half = false;
  marks_.assign(marks.begin(), marks.end());
  for (const MarkPlane& mark : marks) {
    single.blank = mark.blank;
    mark_lines_.emplace_back().Open(single, !in_layers_, mark.pixels, mark.columns);
  }
}

void LinePair::EndPage() {
  // `position` stays as it is. Gather only moves it forward, so whoever starts another page has to
  // set it.
  kept_ = 0;
  colours_ = {};
  intents_ = {};
  mark_lines_.clear();
}

void LinePair::Borrow(const HTIF_DO_PARAM& band) {
  if (band.keptLines < 0 || band.keptLines > kLines) RefuseBand();
  colours_.Lend(band.inputBuffer, band.inputBufferSize);
  intents_.Lend(band.intentBuffer, band.intentBufferSize);
  int64_t used = 0;
  for (Planes& mark : mark_lines_) {
    // The planes of marks lie one behind the other in a single buffer, and each is checked against
    // what the ones before it left.
    mark.Lend(band.cccBuffer ? band.cccBuffer + used : nullptr, band.cccBufferSize - used);
    used += mark.pair_bytes();
  }
}

// ---- Bands

bool LinePair::EndsBefore(const HTIF_DO_PARAM& band) const {
  return int64_t{position} + kLines < band.clipRect.top * Percent(band) / 100;
}

void LinePair::Gather(const HTIF_DO_PARAM& band, bool whole_width, InkLayerManager* layers) {
  const int64_t percent = Percent(band);
  if (percent < 1 || percent > kMost || band.xOffset < 0) RefuseBand();
  const int64_t bottom = ScaledUp(band.clipRect.bottom, percent);
  if (bottom > kMost) RefuseBand();

  Span clip{std::max(band.clipRect.left, band.xOffset), std::min(band.clipRect.right, colours_.format.width)};
  clip.end = std::max(clip.first, clip.end);
  // A clip from 70 to 90 on a page of 60 columns would start beyond the end of the line, so it
  // becomes empty at column 0.
  if (clip.first >= colours_.format.width) clip = {};
  if (kept_ == 0) {
    // Lines above `position` have gone out already, so another call with the same band goes on
    // where the last one ended. Once `position` reaches the bottom, the loop below doesn't run and
    // kept_ stays 0.
    position = static_cast<int32_t>(
        std::max<int64_t>(position, std::min(ScaledUp(band.clipRect.top, percent), bottom)));
    span_ = clip;
  }
  span_ = {std::min(span_.first, clip.first), std::max(span_.end, clip.end)};
  if (whole_width) span_ = {0, colours_.format.width};

  const int64_t end = std::min(bottom, int64_t{position} + kLines);
  const bool completes = end == int64_t{position} + kLines;
  // A waiting line is read after its band has ended, so the host's rows serve in place only if
  // this band completes the pair. The engine must also read exactly the clip, since beside it
  // those rows hold pixels where paper belongs. Converted() reads span_, which therefore has to be
  // final here.
  const Source source{clip, band.xOffset, completes && colours_.format.ratio == 100 && Converted() == clip};
  for (int64_t line = int64_t{position} + kept_; line < end; ++line, ++kept_) {
    colours_.Clear(kept_);
    intents_.Clear(kept_);
    for (size_t i = 0; i < marks_.size(); ++i) {
      mark_lines_[i].Clear(kept_);
      // Null means that the band lacks the plane; a plane that is there has blank marks outside
      // the clip.
      if (!marks_[i].In(band)) mark_lines_[i].rows[static_cast<size_t>(kept_)] = nullptr;
    }
    if (line >= band.clipRect.top * percent / 100 && clip.first < clip.end)
      TakeLine(band, line * 100 / percent, source, layers);
  }
}

// `line` counts the image's lines.
void LinePair::TakeLine(const HTIF_DO_PARAM& band, int64_t line, const Source& source,
                        InkLayerManager* layers) {
  const LineFormat& format = colours_.format;
  const auto row = [line](const uint8_t* plane, int32_t first_line, int64_t line_bytes) {
    return plane + static_cast<ptrdiff_t>(std::max<int64_t>(0, line - first_line) * line_bytes);
  };
  for (size_t i = 0; i < GivenChannels(band, format); ++i)
    if (format.positions[i] >= 0 && band.inputData[i])
      colours_.Take(kept_, format.positions[i], row(band.inputData[i], band.yOffset, band.bpl),
                    format.host_step, source);
  // Planes that aren't the picture's own may begin with the clip.
  if (format.intent_step > 0 && band.intentData && band.intentBpl != 0) {
    Source types = source;
    // If the same plane is also a channel of the picture, the colours read the pixel before the
    // clip anyway, and the types then follow them, so that a dot takes both from one pixel.
    types.before_clip =
        std::ranges::count(std::span(band.inputData).first(BandChannels(band)), band.intentData) > 0;
    intents_.Take(kept_, 0, row(band.intentData, band.yOffset, band.intentBpl),
                  std::max(band.intentPixelBytes, 1), types);
  }
  // Never direct, because TakeOver may write into a line of marks and the host's rows must not
  // change.
  const Source copied{source.clip, source.x_offset, false, false};
  for (size_t i = 0; i < marks_.size(); ++i)
    if (const BANDBMP_INFO2* plane = marks_[i].In(band))
      mark_lines_[i].Take(kept_, 0,
                          row(plane->pp_bits[0], marks_[i].switches ? band.switch_yOffset : band.ccc_yOffset,
                              plane->bytes_for_next_line),
                          marks_[i].pixel_step, copied);

  if (!layers || !format.changes_inks) return;
  const int32_t first = format.Scaled(source.clip.first), end = format.Scaled(source.clip.end);
  std::array<uint8_t*, kMaxPlanes> inks{};
  for (int32_t i = 0; i < format.channel_count; ++i)
    inks[static_cast<size_t>(i)] = colours_.Copy(kept_, i) + first;
  layers->Apply(inks, 1, end - first);
}

// ---- Lines that pass from object to object

void LinePair::HandOver(HTIF_DO_PARAM& band) const {
  // keptLines and clipRect, which TakeOver reads, are not written here and have to be set in the
  // record separately.
  const auto lend = [](const uint8_t* row) { return const_cast<uint8_t*>(row); };
  const LineFormat& format = colours_.format;
  const size_t channels = GivenChannels(band, format);
  for (int32_t line = 0; line < kept_; ++line) {
    const auto at = static_cast<size_t>(line);
    for (size_t i = 0; i < channels; ++i)
      band.inputLines[at * BandChannels(band) + i] =
          format.positions[i] < 0
              ? nullptr
              : lend(colours_.rows[static_cast<size_t>(line * format.channel_count + format.positions[i])]);
    band.intentLines[at] = intents_.format.pixel_step > 0 ? lend(intents_.rows[at]) : nullptr;
    for (size_t i = 0; i < marks_.size(); ++i) band.cccLines[kLines * i + at] = lend(mark_lines_[i].rows[at]);
  }
}

void LinePair::TakeOver(const HTIF_DO_PARAM& band) {
  const LineFormat& format = colours_.format;
  const size_t channels = GivenChannels(band, format);
  const int64_t top = band.clipRect.top * Percent(band) / 100;
  if (band.keptLines < 1 || band.keptLines > kLines || band.yExpand < 1 || top > kMost - kLines) RefuseBand();
  const bool resamples = format.ratio != 100;
  if (resamples) {
    // The first call refuses a null or short buffer, so the address behind the colours is formed
    // only if they fit.
    colours_.Lend(band.inputBuffer, band.inputBufferSize);
    intents_.Lend(band.inputBuffer + colours_.pair_bytes(), band.inputBufferSize - colours_.pair_bytes());
  }
  position = static_cast<int32_t>(std::max<int64_t>(position, top));
  span_.first = std::clamp(band.clipRect.left, 0, format.width);
  span_.end = std::clamp(band.clipRect.right, span_.first, format.width);
  const Source source{span_, 0, !resamples, false};  // there is nothing before the span
  for (kept_ = 0; kept_ < band.keptLines; ++kept_) {
    const auto line = static_cast<size_t>(kept_);
    colours_.Clear(kept_);
    intents_.Clear(kept_);
    for (size_t i = 0; i < channels; ++i)
      if (const uint8_t* row = band.inputLines[line * BandChannels(band) + i];
          row && format.positions[i] >= 0)
        colours_.Take(kept_, format.positions[i], row, format.pixel_step, source);
    if (format.intent_step > 0 && band.intentLines[line])
      intents_.Take(kept_, 0, band.intentLines[line], format.intent_step, source);
    for (size_t i = 0; i < marks_.size(); ++i) {
      uint8_t* marks = band.cccLines[kLines * i + line];
      // They aren't resampled: the span's first dot may look for its mark one column before.
      if (resamples && marks && 0 < span_.first && span_.first < span_.end)
        marks[span_.first - 1] = marks[span_.first];
      mark_lines_[i].rows[line] = marks;
    }
  }
}

Span LinePair::Converted() const {
  // Halving takes whole pairs of columns, so the span grows to even ends: 3 to 7 becomes 2 to 8,
  // and a page of 25 columns ends at 26. That no longer equals the clip, so Gather has the line
  // copied and Take can fill the added column.
  if (!colours_.format.half) return span_;
  return {span_.first / 2 * 2, (span_.end + 1) / 2 * 2};
}

ConvertCall LinePair::Call() const {
  const Span span = Converted();
  ConvertCall call;
  call.input_buffer = colours_.rows.data();
  call.intent_data = intents_.rows.data();
  call.h_offset = colours_.format.Scaled(span.first);
  // The difference of the scaled ends, not the scaled length: at a ratio of 150, columns 1 to 4
  // are dots 1 to 6, which makes 5, while three columns by themselves would scale to 4.
  call.h_size = colours_.format.Scaled(span.end) - call.h_offset;
  call.v_size = kept_;
  call.v_position = position;
  return call;
}

}  // namespace qxhr
