// The line kernels without a colour table: RGB to one grey plane, and device inks into their planes.
#include <algorithm>

#include "halftone/kernels/plane_writer.h"

namespace qxhr {
namespace {

using separation::IntentRow;
using separation::PixelReader;
using separation::PlaneRow;
using separation::Space;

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
      const int32_t grey = (30 * rgb[0] + 59 * rgb[1] + 11 * rgb[2]) / 100;
      to = std::fill_n(to, in.h_expansion, static_cast<typename S::Sample>(grey));
    }
    // Like the other kernels' column pairs, an odd span repeats its last column.
    if ((out_end - planes.span_first) % 2 != 0 && out_end < planes.row_length) *to = to[-1];
  }
}

template <class S>
void CopyInks(const DeviceInkCall& call) {
  const LinePairInput& in = call.input;
  InkPlaneBuffer& planes = *call.planes;
  if (!SetOutputSpan(&planes, int64_t{in.first} * in.h_expansion, int64_t{in.end} * in.h_expansion)) return;

  // Writes value(pixel) `h_expansion` times for every pixel of the span.
  using Sample = typename S::Sample;
  const auto expand = [&](Sample* row, auto&& value) {
    Sample* to = row + planes.span_first;
    for (int32_t pixel = in.first; pixel < in.end; ++pixel)
      to = std::fill_n(to, in.h_expansion, value(pixel));
  };
  const auto sample = [](const uint8_t* line, int32_t pixel, int32_t offset) {
    Sample read;
    std::memcpy(&read, line + static_cast<ptrdiff_t>(pixel) * offset * sizeof(Sample), sizeof(Sample));
    return read;
  };
  const bool normalize = S::kDepth == 16 && call.mono != 1 && planes.image_normalize == 1;

  for (int line = 0; line < (call.same_lines == 1 ? 1 : 2); ++line) {
    for (int32_t i = 0; i < call.ink_count; ++i) {
      const uint8_t* channel = in.channel_lines[line * call.ink_count + i];
      Sample* row = PlaneRow<S>(planes, i, line);
      if (!row || !channel) continue;
      if (planes.plane_off[i])
        expand(row, [](int32_t) { return Sample{0}; });
      else
        expand(row, [&](int32_t pixel) {
          const Sample ink = sample(channel, pixel, in.pixel_offset);
          return static_cast<Sample>(normalize ? ink - (ink >> 8) : ink);
        });
    }
    if (Sample* row = IntentRow<S>(planes, line))
      expand(row, [&](int32_t pixel) { return sample(in.intent_lines[line], pixel, in.intent_offset); });
  }
}

}  // namespace

const GreyKernels GreyKernels8 = {ConvertToGrey<Space<3, 8>, 1>, ConvertToGrey<Space<3, 8>, 2>};
const GreyKernels GreyKernels16 = {ConvertToGrey<Space<3, 16>, 1>, ConvertToGrey<Space<3, 16>, 2>};

void DeviceInkKernel(const DeviceInkCall& call) {
  if (call.input.element_size == 1)
    CopyInks<Space<3, 8>>(call);
  else if (call.input.element_size == 2)
    CopyInks<Space<3, 16>>(call);
}

}  // namespace qxhr
