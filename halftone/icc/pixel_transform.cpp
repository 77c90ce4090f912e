/*
 * Takes rows of pixels through the steps of a colour transform, in the caller's sample layouts at
 * both ends and in buffers of machine-order samples between. The constructor gives each step one
 * stretch: it settles layouts and flags, prepares the step, adds the caller's curves and picks the
 * row function. Translate then sends each row through the stretches in order, each reading what
 * the one before it wrote. TranslateRow puts byte swaps and the ink limit around the row function.
 * Translating changes counters and buffers inside the stretches, so one object must not serve two
 * threads at once.
 */
#include "halftone/icc/pixel_transform.h"

#include <algorithm>
#include <array>
#include <limits>

#include "common/byte_reader.h"
#include "halftone/icc/error.h"

namespace qxhr::icc {
namespace {

struct Sides {
  BufferSide in, out;
};

// Backwards, the format is judged with Lab as input and CMYK as output, so only a CMYK to Lab
// transform qualifies. The caller's sample counts replace the layouts' own, which lets a pixel
// carry extra samples: CMYK in five samples advances by five.
Sides DescribeSides(const Transform& transform, const CMM_BUFFER_FORMAT& format, bool backwards) {
  Space in = transform.in_space, out = transform.out_space;
  if (backwards) {
    if (in != kCmyk || out != kLab) throw CmmError(CMM_ERR_FORMAT);
    std::swap(in, out);
  }
  CheckBufferFormat(format, in, out, transform.options.flags & CMM_OPTION_GAMUT_CHECK);
  Sides sides{*DescribeFormat(format.inputFormat), *DescribeFormat(format.outputFormat)};
  sides.in.samples = format.inputSamples;
  sides.out.samples = format.outputSamples;
  return sides;
}

// What a step hands to the next one: its own output's pixels, as wide as the caller's input.
BufferSide Between(const TransformStep& step, const BufferSide& in) {
  // Steps other than tables name their output space in their last stage, so their stages must not
  // be empty.
  const Space space = step.kind == StepKind::kTable ? step.table.out_space : step.stages.back().out;
  const Model model = ModelOfSpace(space);
  return {in.bits, model, LayoutOf(model).samples, in.bits == 8 ? kBytes : kWords};
}

// Three options say by themselves what happens to the pixels, whatever the caller's flags.
void SetFlags(const CMM_TRANSFORM_OPTIONS& options, int32_t pixel_flags, Step& step) {
  if (options.flags & CMM_OPTION_GAMUT_CHECK) {
    step.flags = kThreshold;
    step.threshold = options.threshold;
  } else if (!(options.flags & (CMM_OPTION_TO_PCS | CMM_OPTION_FROM_PCS))) {
    if (pixel_flags & CMM_PIXEL_NOISE) step.flags |= kDither;
    if (options.flags & CMM_OPTION_INK_LIMIT) step.flags |= kLimitInk;
    // Copied whether or not the limit is asked for; LimitInk reads them only under kLimitInk.
    std::ranges::copy(options.inkLimits, step.ink_limits.begin());
  }
}

// One entry for each sample; those for 8-bit samples are 8 bits wide. `old_lightness`: the first channel is
// the L* of version 2.
ChannelCurves Resampled(const CMM_CURVE_SET& set, int bits, bool old_lightness) {
  ChannelCurves rows;
  for (const Curve& curve : set.curves) {
    const int32_t samples = 1 << bits;
    auto& row = rows.emplace_back(samples);
    const bool past_end = old_lightness && rows.size() == 1;
    for (int32_t j = 0; j < samples; ++j) {
      // The resampled value fills 16 bits, and rows for 8-bit samples keep its upper byte: 0xFFFF
      // becomes 255.
      row[j] = static_cast<uint16_t>(ResampleCurve(curve.table, samples, j, past_end) >> (16 - bits));
    }
  }
  return rows;
}

// Scales four inks down to their total limit, then cuts each at its own.
template <class Sample>
void LimitInk(const Step& step, Sample* row) {
  constexpr uint64_t kFull = std::numeric_limits<Sample>::max();
  std::array<uint64_t, 4> most;
  // A negative limit turns into a huge unsigned number and so means no limit. With bytes, 50
  // percent gives 50 * 255 / 100 = 127.
  for (int k = 0; k < 4; ++k) most[k] = std::min<uint32_t>(step.ink_limits[k], 100) * kFull / 100;
  const uint64_t total = std::min<uint32_t>(step.ink_limits[4], 400) * kFull;
  for (int32_t p = 0; p < step.pixels; ++p, row += step.out.samples) {
    // Taken times 100 to match a total in percent. Four bytes of 255 under a total of 200 give
    // 51000 < 102000, so each becomes 255 * 51000 / 102000 = 127. A sum of zero never gets to the
    // division.
    const uint64_t sum = (uint64_t{row[0]} + row[1] + row[2] + row[3]) * 100;
    for (int k = 0; k < 4; ++k) {
      const uint64_t scaled = total < sum ? row[k] * total / sum : row[k];
      row[k] = static_cast<Sample>(std::min(scaled, most[k]));
    }
  }
}

uint16_t Swapped(uint16_t sample) { return FromOrder(sample, std::endian::big); }

}  // namespace

PixelTransform::PixelTransform(const Transform& transform, const CMM_BUFFER_FORMAT& format, int32_t flags)
    : format_(format), stretches_(transform.steps.size()) {
  const bool backwards = flags & CMM_PIXEL_BACKWARDS;
  const Sides sides = DescribeSides(transform, format, backwards);
  BufferSide in = sides.in;
  for (size_t s = 0; s < stretches_.size(); ++s) {
    const TransformStep& source = transform.steps[s];
    const bool first = s == 0, last = s + 1 == stretches_.size();
    Stretch& stretch = stretches_[s];
    Step& step = stretch.step;
    step.pixels = format.pixels;
    step.in = in;
    step.out = last ? sides.out : Between(source, in);
    step.lab_encoding = transform.lab_encoding == 2 ? 2 : 4;
    // Only the last step writes the caller's pixels, so dither, ink limits and the threshold wait
    // for it.
    if (last) SetFlags(transform.options, flags, step);
    if (backwards) {
      PrepareSearch(transform, source, flags, step);
    } else {
      PrepareStep(transform, source, step);
    }

    // Backwards, PrepareSearch gets the pixel flags itself; matrix steps are given no curve sets
    // here.
    const bool reads_curves = step.method != Method::kMatrix && !backwards;
    if (reads_curves && first && flags & CMM_PIXEL_INPUT_CURVES && transform.inputCurves) {
      const bool old_lightness = in.model == kModelLab && step.lab_encoding == 2;
      step.in_curves = Resampled(*transform.inputCurves, in.bits, old_lightness);
    }
    if (reads_curves && last && flags & CMM_PIXEL_OUTPUT_CURVES && transform.outputCurves) {
      // 16 bits whatever the output's width, because these curves are looked up before values
      // shrink to bytes.
      step.out_curves = Resampled(*transform.outputCurves, 16, false);
    }
    // Null when no row function fits the step. That is no error yet: TranslateRow throws for it.
    stretch.row = FindRow(step);
    if (in.variant == kBigEndianWords) stretch.swapped.resize(size_t{1} * step.pixels * in.samples);
    // Words have room for byte samples too. The last stretch must keep this empty, since Translate
    // takes that as the sign to write to the caller's buffer.
    if (!last) stretch.behind.resize(size_t{1} * step.pixels * step.out.samples);
    in = step.out;
  }
}

void PixelTransform::Translate(int32_t rows, const void* in, void* out) {
  if (rows <= 0) return;
  if (!in || !out) throw CmmError(CMM_ERR_PARAM);
  // When pixels grow in place, a row's output runs into the input of the rows after it, so those
  // have to be translated first.
  const bool backwards = format_.inputSamples < format_.outputSamples;  // in place, output grows over input
  for (int32_t r = 0; r < rows; ++r) {
    const int64_t row = backwards ? rows - 1 - r : r;
    const void* from = static_cast<const uint8_t*>(in) + row * format_.inputStride;
    for (Stretch& stretch : stretches_) {
      void* to = stretch.behind.empty() ? static_cast<uint8_t*>(out) + row * format_.outputStride
                                        : static_cast<void*>(stretch.behind.data());
      TranslateRow(stretch, from, to);
      from = to;
    }
  }
}

void PixelTransform::TranslateRow(Stretch& stretch, const void* in, void* out) {
  Step& step = stretch.step;
  if (!stretch.row) throw CmmError(CMM_ERR_PARAM);
  if (!stretch.swapped.empty()) {
    // Swapped into a copy, so that the caller's input keeps its byte order.
    std::transform(static_cast<const uint16_t*>(in),
                   static_cast<const uint16_t*>(in) + stretch.swapped.size(), stretch.swapped.begin(),
                   Swapped);
    in = stretch.swapped.data();
  }
  stretch.row(step, in, out);
  // Dither alternates by this count. It runs on from one Translate to the next and follows the
  // order of work, even when rows go from last to first.
  ++step.row;

  auto* const bytes = static_cast<uint8_t*>(out);
  auto* const words = static_cast<uint16_t*>(out);
  // Must come before the swap below, because the limits calculate with samples in the machine's
  // order.
  if (step.flags & kLimitInk && step.out.model == kModelCmyk) {
    step.out.bits == 8 ? LimitInk(step, bytes) : LimitInk(step, words);
  }
  if (step.out.variant != kBigEndianWords) return;
  const int written = LayoutOf(step.out.model).samples;  // others stay the caller's
  for (int32_t p = 0; p < step.pixels; ++p) {
    uint16_t* const pixel = words + ptrdiff_t{p} * step.out.samples;
    std::transform(pixel, pixel + written, pixel, Swapped);
  }
}

}  // namespace qxhr::icc
