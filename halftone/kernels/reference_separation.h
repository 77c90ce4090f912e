// The rules of colour separation told pixel by pixel and ink by ink: slow, and meant to be read. Tests hold
// every separation kernel against it. It shares nothing with the kernels but their records.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <optional>

#include "halftone/kernels/separation.h"

namespace qxhr::reference {

constexpr int kMostInks = 16;
using Inks = std::array<uint32_t, kMostInks>;

struct Pixel {
  std::array<int32_t, 4> values{};
  uint32_t intent = 0;

  int Class() const { return (intent & 3) == 1 ? 1 : 0; }
};

// Samples of one input line as the kernels take them: bytes, or 16-bit values on the scale of 16-bit planes.
class InputReader {
 public:
  InputReader(const LinePairInput& input, const InkPlaneBuffer& planes, int channels)
      : input_(input), planes_(planes), channels_(channels) {}

  Pixel Read(int line, int64_t pixel) const {
    Pixel result;
    for (int c = 0; c < channels_; ++c) {
      const uint8_t* samples = input_.channel_lines[line * channels_ + c];
      result.values[c] = Scaled(Sample(samples, pixel * input_.pixel_offset, input_.element_size));
    }
    // 8-bit planes go with a plane of intent bytes, whatever the width of the colour samples.
    const int intent_size = planes_.ink_element == 1 ? 1 : input_.element_size;
    if (const uint8_t* intents = input_.intent_lines[line]) {
      result.intent = Sample(intents, pixel * input_.intent_offset, intent_size);
    }
    return result;
  }

  static uint32_t Sample(const uint8_t* samples, int64_t index, int size) {
    return size == 1 ? samples[index] : samples[2 * index] | samples[2 * index + 1] << 8;
  }

 private:
  int32_t Scaled(uint32_t sample) const {
    if (planes_.ink_element == 1) return input_.element_size == 1 ? sample : sample >> 8;
    if (input_.element_size == 1) return sample * 256;
    return planes_.image_normalize == 1 ? sample - (sample >> 8) : sample;
  }

  const LinePairInput& input_;
  const InkPlaneBuffer& planes_;
  int channels_;
};

// Writes one sample of a plane (or, with plane = plane_count, of the intent rows); leaves out what the buffer
// has no place for.
inline void Store(InkPlaneBuffer& planes, int plane, int row, int64_t column, uint32_t value) {
  if (planes.shared_row == 1) row = 0;
  const bool is_intent = plane == planes.plane_count;
  if (is_intent ? !planes.intent_rows : planes.row_valid[plane][row] != 1) return;
  if (column >= planes.row_length) return;
  const int64_t index = (2 * plane + row) * int64_t{planes.row_length} + column;
  uint8_t* sample = planes.plane_data + index * planes.ink_element;
  sample[0] = static_cast<uint8_t>(value);
  if (planes.ink_element == 2) sample[1] = static_cast<uint8_t>(value >> 8);
}

// False, and nothing noted, for a span that does not lie inside the rows.
inline bool SetSpan(InkPlaneBuffer& planes, int64_t first, int64_t end) {
  if (first < 0 || first > end || end > planes.row_length) return false;
  planes.span_first = static_cast<int32_t>(first);
  planes.span_end = static_cast<int32_t>(end);
  return true;
}

// What a family of kernels does besides the plain look-up.
enum Rule : unsigned {
  kHalfWidth = 1,
  kDirectInks = 2,
  kLightInks = 4,
  kBlankPixels = 8,
  kBlackGeneration = 16,
};

// One call of a kernel. Output pixels are made in steps: two columns of both rows, or at half width one.
class Separation {
 public:
  // `channels`: 3 for RGB, 4 for CMYK.
  Separation(int channels, unsigned rules, int ink_count, const SeparationCall& call)
      : channels_(channels),
        rules_(rules),
        inks_(ink_count),
        call_(call),
        planes_(*call.planes),
        reader_(call.input, planes_, channels),
        wide_(planes_.ink_element == 2),
        unit_nodes_(channels == 3 ? 2 : 4),
        noise_(call.seed),
        base_(FreshBase()),
        repeat_offset_(channels == 3 ? 192 : 64) {}

  void Run() {
    const int64_t factor = call_.input.h_expansion;
    const bool half = factor == 0x20001;
    if (half && !(rules_ & kHalfWidth)) return;
    const int64_t start = half ? call_.input.first / 2 : call_.input.first * factor;
    const int64_t end = half ? call_.input.end / 2 : call_.input.end * factor;
    if (!SetSpan(planes_, start, end)) return;
    for (int64_t x = start; x < end; x += half ? 1 : 2) {
      if (half) {
        HalfWidthStep(x);
      } else {
        const int64_t right = x + 1 < end ? x + 1 : x;  // never a pixel behind the span
        Step(x, x / factor, right / factor);
      }
      noise_ = noise_ * 69069 + 62003;
    }
  }

 private:
  // The input pixels of a step: line 0 left and right, line 1 left and right.
  using Block = std::array<Pixel, 4>;
  // A block that was looked up as a whole.
  struct Unit {
    Pixel first;
    Inks inks;  // before the rules that only change what is written
    bool one_colour;
  };

  void Step(int64_t x, int64_t left, int64_t right) {
    const Block block = ReadBlock(left, right);
    const uint32_t base = Base(x / 2);
    const bool together = IsUniform(block);
    const Inks unit = together ? LookUpUnit(block, base, true) : Inks{};
    if (!together) last_unit_.reset();
    for (int i = 0; i < 4; ++i) {
      Write(i / 2, x + i % 2, together ? unit : LookUpAlone(block[i], base), block[i].intent);
    }
  }

  void HalfWidthStep(int64_t x) {
    const Block block = ReadBlock(2 * x, 2 * x + 1);
    const uint32_t base = Base(x);
    if (IsUniform(block)) {
      const Inks unit = LookUpUnit(block, base, false);
      for (int row = 0; row < 2; ++row) Write(row, x, unit, block[2 * row].intent);
      return;
    }
    last_unit_.reset();
    for (int row = 0; row < 2; ++row) {
      const Pixel& left = block[2 * row];
      const Pixel& right = block[2 * row + 1];
      const Inks a = LookUpAlone(left, base), b = LookUpAlone(right, base);
      Inks mean{};
      for (int i = 0; i < inks_; ++i) {
        mean[i] = planes_.ratio_interpolate != 0 && !wide_ ? MeanByAmount(a[i], b[i], left, right)
                                                           : (a[i] + b[i]) / 2;
      }
      Write(row, x, mean, left.intent);
    }
  }

  Block ReadBlock(int64_t left, int64_t right) const {
    return {reader_.Read(0, left), reader_.Read(0, right), reader_.Read(1, left), reader_.Read(1, right)};
  }

  bool IsUniform(const Block& block) const {
    const int32_t limit = 25 * ByteStep();
    const auto near = [&](const Pixel& a, const Pixel& b) {
      for (int c = 0; c < channels_; ++c) {
        if (std::abs(a.values[c] - b.values[c]) > limit) return false;
      }
      return true;
    };
    for (const Pixel& pixel : block) {
      if (pixel.Class() != block[0].Class()) return false;
      if (IsDirect(pixel)) return false;
    }
    return near(block[0], block[3]) && near(block[1], block[0]) && near(block[1], block[2]);
  }

  Inks LookUpUnit(const Block& block, uint32_t base, bool smooth) {
    Pixel mean = block[0];
    bool one_colour = true;
    for (int c = 0; c < channels_; ++c) {
      uint32_t sum = noise_ >> 23 & 3;
      for (const Pixel& pixel : block) {
        sum += pixel.values[c];
        one_colour &= pixel.values[c] == block[0].values[c];
      }
      mean.values[c] = static_cast<int32_t>(sum / 4);
    }
    const uint32_t rounding = unit_nodes_ == 4 ? noise_ >> 21 & 3 : noise_ >> 22 & 1;
    Inks inks = MeanOfNodes(mean, unit_nodes_, base / unit_nodes_, rounding);
    if (smooth && IsNearLastUnit(block[0])) {
      for (int i = 0; i < inks_; ++i) inks[i] = (last_unit_->inks[i] + inks[i] + (noise_ >> 20 & 1)) / 2;
    }
    const Unit unit = {block[0], inks, one_colour};
    if (rules_ & kLightInks) ReplaceLightInks(mean, inks);
    if (rules_ & kBlankPixels) Blank(mean, inks);
    last_unit_ = unit;
    return inks;
  }

  Inks LookUpAlone(const Pixel& pixel, uint32_t base) const {
    if (IsDirect(pixel)) return DirectInks(pixel);
    const int nodes = unit_nodes_ / 2;
    Inks inks = MeanOfNodes(pixel, nodes, base / nodes, nodes == 2 ? noise_ >> 22 & 1 : 0);
    if (rules_ & kBlankPixels) Blank(pixel, inks);
    return inks;
  }

  bool IsNearLastUnit(const Pixel& pixel) const {
    if (!last_unit_ || last_unit_->first.Class() != pixel.Class()) return false;
    constexpr int32_t kLimits[] = {8, 8, 20, 8};
    for (int c = 0; c < channels_; ++c) {
      if (std::abs(pixel.values[c] - last_unit_->first.values[c]) > kLimits[c] * ByteStep()) return false;
    }
    return true;
  }

  // A light ink below its threshold takes the value of a look-up without noise. That one is kept while the
  // colour repeats, and every new one of a call lies closer to the node than the one before.
  void ReplaceLightInks(const Pixel& colour, Inks& inks) {
    const auto is_light = [&](int ink) {
      const auto threshold = static_cast<uint32_t>(Lut(colour.Class()).threshold_levels[ink]);
      return inks[ink] != 0 && inks[ink] <= threshold;
    };
    const bool light[3] = {is_light(0), false, is_light(2)};
    if (!light[0] && !light[2]) {
      repeat_valid_ = false;
      return;
    }
    const bool repeats = repeat_valid_ && last_unit_ && last_unit_->one_colour &&
                         last_unit_->first.values == colour.values &&
                         last_unit_->first.Class() == colour.Class();
    if (!repeats) {
      repeat_offset_ /= unit_nodes_;
      repeat_inks_ = MeanOfNodes(colour, unit_nodes_, repeat_offset_, 0);
      repeat_valid_ = true;
    }
    for (int ink : {0, 2}) {
      if (light[ink]) inks[ink] = repeat_inks_[ink];
    }
  }

  void Blank(const Pixel& colour, Inks& inks) const {
    const bool keeps = (colour.intent & (kIntentDirect | kIntentKeepBlank)) != 0;
    if (planes_.blank_plane >= 0 && !keeps && colour.values == std::array<int32_t, 4>{}) {
      inks[planes_.blank_plane] = 0;
    }
  }

  bool IsDirect(const Pixel& pixel) const { return (rules_ & kDirectInks) && (pixel.intent & kIntentDirect); }

  Inks DirectInks(const Pixel& pixel) const {
    const int32_t value = pixel.values[channels_ - 1];
    if (!wide_) return Unpack(call_.direct_inks, value);
    const uint32_t index = value / 256, part = value % 256;
    Inks inks = Unpack(call_.direct_inks, index);
    if (index == 255) return inks;
    const Inks next = Unpack(call_.direct_inks, index + 1);
    for (int i = 0; i < inks_; ++i) inks[i] = (inks[i] * (256 - part) + next[i] * part) / 256;
    return inks;
  }

  // `count` nodes on the diagonal of the colour's grid cell, evenly spaced from `offset` on.
  Inks MeanOfNodes(const Pixel& colour, int count, uint32_t offset, uint32_t rounding) const {
    Inks sum{};
    for (int n = 0; n < count; ++n) {
      Inks node = Node(colour, offset + n * Cell() / count);
      if ((rules_ & kBlackGeneration) && call_.black_generation->gen_flags != 0) GenerateBlack(colour, node);
      for (int i = 0; i < inks_; ++i) sum[i] += node[i];
    }
    for (uint32_t& ink : sum) ink = (ink + rounding) / count;
    return sum;
  }

  Inks Node(const Pixel& colour, uint32_t offset) const {
    const size_t nodes_per_axis = channels_ == 3 ? 64 : 32;
    size_t node = 0;
    for (int c = 0; c < channels_; ++c) {
      node = node * nodes_per_axis + (Coordinate(colour.values[c]) + offset) / Cell();
    }
    return Unpack(Lut(colour.Class()).node_table, node);
  }

  // Both classes share the grid of class 0.
  uint32_t Coordinate(int32_t value) const {
    const std::array<int32_t, 256>& axis = Lut(0).axis_map;
    if (!wide_) return axis[value];
    const int32_t index = value / 256;
    if (index == 255) return axis[255];
    return axis[index] + (axis[index + 1] - axis[index]) * (value % 256) / 256;
  }

  // Ink combination `index` of a colour table or a DirectInkTable.
  Inks Unpack(const uint32_t* table, size_t index) const {
    constexpr int kShifts[] = {0, 16, 8, 24};
    const int in_word = wide_ ? 2 : 4;
    const uint32_t* words = table + index * ((inks_ + in_word - 1) / in_word);
    Inks inks{};
    for (int i = 0; i < inks_; ++i) {
      inks[i] = words[i / in_word] >> kShifts[i % in_word] & (wide_ ? 0xFFFF : 0xFF);
    }
    return inks;
  }

  // Black from the room that the other inks leave, then less of every ink in the darkest colours.
  void GenerateBlack(const Pixel& colour, Inks& inks) const {
    const BlackGenParams& p = *call_.black_generation;
    const SepLut& lut = Lut(colour.Class());
    Inks amounts{};
    for (int i = 0; i < inks_; ++i) amounts[i] = lut.gradation[inks[i]];
    if (p.gen_flags & 1) {
      uint32_t total = 0;
      for (int i = 0; i < inks_; ++i) {
        total += std::min<uint32_t>(amounts[i] * p.reduction_rate[i], p.reduction_w_min[i]);
      }
      const uint32_t limit = p.w_max, least = p.w_min;
      const uint32_t room = total < limit - least ? limit - total : least;
      const uint32_t black = std::clamp<uint32_t>(room * p.rate, p.w_min_limit, p.w_max_limit);
      amounts[p.gen_plane] = (black + 2048) >> 12;
    }
    const int32_t brightest = *std::max_element(colour.values.begin(), colour.values.begin() + 3);
    if ((p.gen_flags & 2) && brightest <= p.range_max) {
      const int32_t index = p.range_max == 0 ? 0 : (brightest * 255 + p.range_max / 2) / p.range_max;
      for (int i = 0; i < inks_; ++i) {
        const std::vector<int32_t>& curve = i == p.gen_plane ? p.reduction_white_row : p.reduction_color_row;
        const uint32_t factor = p.range_max == 0 ? 0 : curve[index];
        amounts[i] = (amounts[i] * factor + 2048) >> 12;
      }
    }
    for (int i = 0; i < inks_; ++i) inks[i] = InkOfAmount(amounts[i], lut);
  }

  uint32_t MeanByAmount(uint32_t a, uint32_t b, const Pixel& left, const Pixel& right) const {
    const SepLut& lut = Lut(left.Class());
    const uint32_t amount = lut.gradation[a] + Lut(right.Class()).gradation[b];
    return InkOfAmount(amount / 2, lut);
  }

  static uint32_t InkOfAmount(uint32_t amount, const SepLut& lut) {
    amount = std::min<uint32_t>(amount, 65280);
    const int32_t low = lut.inverse_gradation[amount / 256], high = lut.inverse_gradation[amount / 256 + 1];
    return (low + (high - low) * static_cast<int32_t>(amount % 256) / 256 + 16) / 32;
  }

  void Write(int row, int64_t x, const Inks& inks, uint32_t intent) const {
    for (int i = 0; i < inks_; ++i) Store(planes_, i, row, x, IsPrinted(i) ? inks[i] : 0);
    Store(planes_, planes_.plane_count, row, x, intent);
  }

  bool IsPrinted(int ink) const {
    if (!(rules_ & kBlackGeneration)) return true;
    const BlackGenParams& p = *call_.black_generation;
    const bool is_black = ink == p.gen_plane;
    return p.gen_mode == 2 || is_black == (p.gen_mode == 0);
  }

  // Steps take a fresh offset in turn with the one before moved by half a cell; where they stand in the row
  // decides, not where the span begins.
  uint32_t Base(int64_t step) {
    if (step % 2 != 0) return base_ ^ Cell() / 2;
    base_ = FreshBase();
    return base_;
  }
  uint32_t FreshBase() const { return wide_ ? noise_ >> 16 & 0xFFFE : noise_ >> 24 & 0xFE; }

  uint32_t Cell() const { return wide_ ? 65536 : 256; }  // a grid step in units of the axis map
  int32_t ByteStep() const { return wide_ ? 256 : 1; }   // a step of 8-bit colour samples
  const SepLut& Lut(int lut_class) const { return *(*call_.luts)[lut_class]; }

  const int channels_;
  const unsigned rules_;  // Rule
  const int inks_;
  const SeparationCall& call_;
  InkPlaneBuffer& planes_;
  const InputReader reader_;
  const bool wide_;       // 16-bit planes
  const int unit_nodes_;  // nodes of a block's look-up; a pixel alone takes half as many
  uint32_t noise_;
  uint32_t base_;
  std::optional<Unit> last_unit_;  // the step before, when it was one
  uint32_t repeat_offset_;
  Inks repeat_inks_{};
  bool repeat_valid_ = false;
};

// RGB to one grey plane; pairs of columns like the separation, so a span of odd length fills one more.
inline void ConvertToGrey(InkPlaneBuffer& planes, const LinePairInput& input) {
  const int64_t factor = input.h_expansion, start = input.first * factor, end = input.end * factor;
  if (!SetSpan(planes, start, end)) return;
  const InputReader reader(input, planes, 3);
  for (int64_t x = start; x < end + (end - start) % 2; ++x) {
    for (int row = 0; row < 2; ++row) {
      const Pixel pixel = reader.Read(row, std::min(x, end - 1) / factor);
      Store(planes, 0, row, x, (30 * pixel.values[0] + 59 * pixel.values[1] + 11 * pixel.values[2]) / 100);
    }
  }
}

inline void CopyDeviceInks(const DeviceInkCall& call) {
  InkPlaneBuffer& planes = *call.planes;
  const LinePairInput& input = call.input;
  const int64_t factor = input.h_expansion;
  if (!SetSpan(planes, input.first * factor, input.end * factor)) return;
  if (planes.ink_element != input.element_size) return;  // nothing is converted
  const bool normalize = input.element_size == 2 && call.mono != 1 && planes.image_normalize == 1;
  for (int64_t x = planes.span_first; x < planes.span_end; ++x) {
    for (int row = 0; row < (call.same_lines == 1 ? 1 : 2); ++row) {
      for (int i = 0; i < call.ink_count; ++i) {
        const uint8_t* samples = input.channel_lines[row * call.ink_count + i];
        if (!samples) continue;
        uint32_t ink = InputReader::Sample(samples, x / factor * input.pixel_offset, input.element_size);
        if (normalize) ink -= ink >> 8;
        Store(planes, i, row, x, planes.plane_off[i] != 0 ? 0 : ink);
      }
      if (const uint8_t* intents = input.intent_lines[row]) {
        const int64_t index = x / factor * input.intent_offset;
        Store(planes, planes.plane_count, row, x, InputReader::Sample(intents, index, input.element_size));
      }
    }
  }
}

}  // namespace qxhr::reference
