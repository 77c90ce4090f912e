// The line kernels without a colour table: RGB to one grey plane, and device inks into their planes.
#include <algorithm>
#include <span>

#include "halftone/kernels/plane_writer.h"

namespace qxhr {
namespace {

using separation::IntentRow;
using separation::PixelReader;
using separation::PlaneRow;
using separation::Space;

// Fills the output span of one line or two from input samples. Both routes set the span in the
// plane record first and then address the rows from span_first. The grey route reads RGB through
// PixelReader, weights it and writes plane 0. The ink route copies each channel to the plane of
// the same index, unconverted, and carries the intents along. Rows that come back null are
// skipped.
template <class S, int Lines>
void ConvertToGrey(InkPlaneBuffer& planes, const LinePairInput& in) {
  const int64_t out_end = int64_t{in.end} * in.h_expansion;
  if (!SetOutputSpan(&planes, int64_t{in.first} * in.h_expansion, out_end) || planes.span_first == out_end)
    return;

  const PixelReader<S> reader(in, planes.image_normalize == 1);
  for (int line = 0; line < Lines; ++line) {
    auto* row = PlaneRow<S>(planes, 0, line);
    if (!row) continue;
    auto* to = row + planes.span_first;
    for (int32_t pixel = in.first; pixel < in.end; ++pixel) {
      const separation::Channels rgb = reader.ReadValues(line, pixel);
      // The weights add up to 100, so white keeps its full value: 25500 / 100 is 255. With 16 bits
      // the sum stays below 6.6 million and fits int32_t.
      const int32_t grey = (30 * rgb[0] + 59 * rgb[1] + 11 * rgb[2]) / 100;
      to = std::fill_n(to, in.h_expansion, static_cast<typename S::Sample>(grey));
    }
    // Like the other kernels' column pairs, an odd span repeats its last column.
    if ((out_end - planes.span_first) % 2 != 0 && out_end < planes.row_length) *to = to[-1];
  }
}

// The samples of a line, `offset` of them apart, each `Factor` times (0: as often as the input says).
template <int Factor, class Sample>
void SpreadLine(const LinePairInput& in, Sample* to, const uint8_t* line, int32_t offset) {
  const int32_t factor = Factor != 0 ? Factor : in.h_expansion;
  for (int32_t pixel = in.first; pixel < in.end; ++pixel) {
    Sample sample;
    // A byte pointer need not be aligned for Sample, hence memcpy. The index counts from pixel 0
    // of the line, while `to` already stands at the span.
    std::memcpy(&sample, line + static_cast<ptrdiff_t>(pixel) * offset * sizeof(Sample), sizeof(Sample));
    to = std::fill_n(to, factor, sample);
  }
}

// Only adjacent samples at expansion 1 can move as one block. An offset of 0 ends in SpreadLine,
// which then repeats the line's first sample.
template <class Sample>
void CopyLine(const LinePairInput& in, Sample* to, const uint8_t* line, int32_t offset) {
  if (in.h_expansion == 2) return SpreadLine<2>(in, to, line, offset);
  if (in.h_expansion != 1) return SpreadLine<0>(in, to, line, offset);
  if (offset != 1) return SpreadLine<1>(in, to, line, offset);
  std::memcpy(to, line + static_cast<size_t>(in.first) * sizeof(Sample),
              static_cast<size_t>(in.end - in.first) * sizeof(Sample));
}

template <class S>
void CopyInks(const DeviceInkCall& call) {
  const LinePairInput& in = call.input;
  InkPlaneBuffer& planes = *call.planes;
  if (!SetOutputSpan(&planes, int64_t{in.first} * in.h_expansion, int64_t{in.end} * in.h_expansion)) return;

  using Sample = typename S::Sample;
  const bool normalize = S::kDepth == 16 && call.mono != 1 && planes.image_normalize == 1;
  for (int line = 0; line < (call.same_lines == 1 ? 1 : 2); ++line) {
    for (int32_t i = 0; i < call.ink_count; ++i) {
      const uint8_t* channel = in.channel_lines[line * call.ink_count + i];
      Sample* row = PlaneRow<S>(planes, i, line);
      // A null row or channel leaves its plane as it was, whereas a plane that is off gets zeros
      // over the span.
      if (!row || !channel) continue;
      const std::span<Sample> span(row + planes.span_first, row + planes.span_end);
      if (planes.plane_off[i]) {
        std::ranges::fill(span, Sample{0});
        continue;
      }
      CopyLine(in, span.data(), channel, in.pixel_offset);
      // The same scaling as PixelReader's for wide samples: 0xFFFF becomes 0xFF00 and 0x0100
      // becomes 0x00FF.
      if (normalize)
        for (Sample& ink : span) ink = static_cast<Sample>(ink - (ink >> 8));
    }
    if (Sample* row = IntentRow<S>(planes, line))
      CopyLine(in, row + planes.span_first, in.intent_lines[line], in.intent_offset);
  }
}

}  // namespace

const GreyKernels GreyKernels8 = {ConvertToGrey<Space<3, 8>, 1>, ConvertToGrey<Space<3, 8>, 2>};
const GreyKernels GreyKernels16 = {ConvertToGrey<Space<3, 16>, 1>, ConvertToGrey<Space<3, 16>, 2>};

// The 3 in Space has no effect here: CopyInks uses only the depth and takes the ink count from the
// call. Other element sizes write nothing.
void DeviceInkKernel(const DeviceInkCall& call) {
  if (call.input.element_size == 1)
    CopyInks<Space<3, 8>>(call);
  else if (call.input.element_size == 2)
    CopyInks<Space<3, 16>>(call);
}

}  // namespace qxhr
