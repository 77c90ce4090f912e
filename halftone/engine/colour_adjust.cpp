// Integer formulas throughout: every rounding shows in print. Divisions truncate.
#include "halftone/engine/colour_adjust.h"

#include <algorithm>

#include "halftone/engine/duty.h"
#include "halftone/engine/error.h"

namespace qxhr {

namespace {

enum ColorAdjustError : int32_t {
  kOutOfRange = 2040001,
  kBadGamma = 2040002,
  kColourInMonochrome = 2040003,
  kTableFailed = 710032,
};

// Runs before the curves are built, whose formulas rely on it: within -50 to 50 the divisors 100 -
// value and value + 100 stay between 50 and 150. A gamma of -1 keeps the table's own.
void ValidateColorAdjust(const OZR_CPR_COLOR_ADJ& adjust, bool monochrome) {
  for (const int32_t value : {adjust.brightness, adjust.contrast, adjust.saturation, adjust.r_strength,
                              adjust.g_strength, adjust.b_strength})
    if (value < -50 || value > 50) Refuse(kOutOfRange);
  if (adjust.gamma != -1 && (adjust.gamma < 50 || adjust.gamma > 300)) Refuse(kBadGamma);
  if (monochrome && (adjust.saturation | adjust.r_strength | adjust.g_strength | adjust.b_strength) != 0)
    Refuse(kColourInMonochrome);
}

// 5000 x ln of the prime numbers up to 509.
constexpr int32_t kPrimeLogs[] = {
    3466,  5493,  8047,  9730,  11989, 12825, 14166, 14722, 15677, 16836, 17170, 18055, 18568, 18806,
    19251, 19851, 20388, 20554, 21023, 21313, 21452, 21847, 22094, 22443, 22874, 23076, 23174, 23364,
    23457, 23637, 24221, 24376, 24600, 24672, 25020, 25086, 25281, 25469, 25590, 25766, 25937, 25992,
    26261, 26313, 26416, 26467, 26759, 27036, 27125, 27169, 27255, 27382, 27424, 27627, 27745, 27861,
    27974, 28011, 28120, 28192, 28227, 28401, 28634, 28699, 28731, 28795, 29011, 29100, 29247, 29275,
    29332, 29417, 29527, 29608, 29688, 29740, 29818, 29920, 29970, 30069, 30189, 30213, 30331, 30354,
    30422, 30468, 30535, 30623, 30667, 30689, 30732, 30859, 30941, 30982, 31063, 31103, 31162};

// Logarithms of 1 to 511, each the sum over the number's prime factors.
constexpr std::array<int32_t, 512> Logarithms() {
  // The entries for 0 and 1 stay 0. A number without a factor up to its root is prime and takes
  // the next entry of kPrimeLogs, which must therefore be in rising order and complete, 97
  // entries. Others add up: 12 = 2 x 6 gives 3466 + 8959 = 12425.
  std::array<int32_t, 512> logs{};
  const int32_t* prime = kPrimeLogs;
  for (int x = 2; x < 512; ++x) {
    int factor = 2;
    while (factor * factor <= x && x % factor != 0) ++factor;
    logs[x] = factor * factor > x ? *prime++ : logs[factor] + logs[x / factor];
  }
  return logs;
}
constexpr std::array<int32_t, 512> kLog = Logarithms();

// Adjustment curves: 256 levels for 8-bit tables, 4081 (16 steps a level) for 16-bit ones.
template <class Sample>
struct Scale;

// Bend and Cubic together make d^3 x s / (300 x reach^2) in whole numbers. At d = reach its slope
// is s / 100, that of the straight part, so the two join without a kink. `reach` may be negative
// but not 0.
template <>
struct Scale<uint8_t> {
  static constexpr int kSteps = 1, kTop = 255, kFull = 256, kMiddle = 128;
  static int64_t Bend(int64_t s, int64_t reach) { return s * 65536 / (3 * reach * reach); }
  static int64_t Cubic(int64_t d, int64_t bend) { return d * d * d * bend / 6553600; }
};
// The same cubic, but divided in steps that each truncate; regrouping them would change results.
template <>
struct Scale<uint16_t> {
  static constexpr int kSteps = 16, kTop = 4080, kFull = 4081, kMiddle = 2040;
  static int64_t Bend(int64_t s, int64_t reach) { return s * (kFull * kFull) / (3 * reach * reach / 10); }
  static int64_t Cubic(int64_t d, int64_t bend) { return d * d / kFull * d / kFull * bend / 1000; }
};

template <class Sample>
class AdjustCurve {
 public:
  using S = Scale<Sample>;

  AdjustCurve() : curve_(S::kTop + 1) {
    for (int i = 0; i <= S::kTop; ++i) curve_[i] = i;
  }

  // A straight part of slope s / 100 and a cubic one that leads it to the end.
  void Brightness(int32_t value) {
    if (value == 0) return;
    // For 30, s is 10000 / 70 = 142 and the parts meet at 158 x 256 / 284 = 142. Level 64 lies on
    // the straight part and becomes 64 x 142 / 100 = 90.
    const int32_t s = 10000 / (value > 0 ? 100 - value : value + 100);
    const int32_t turn = (value > 0 ? 300 - s : 3 * s - 300) * S::kFull / (2 * s);
    const int64_t bend = S::Bend(s, value > 0 ? turn - S::kFull : turn);
    Change([&](int i, int64_t c) {
      if (value > 0) return i < turn ? c * s / 100 : S::Cubic(c - S::kFull, bend) + S::kFull;
      return i < turn ? S::Cubic(c, bend) : ((c - S::kFull) * s + S::kFull * 100) / 100;
    });
  }

  void Contrast(int32_t value) {
    if (value == 0) return;
    // A straight pull towards the middle: at -30 level 64 becomes (64 x 70 + 30 x 128) / 100 = 83.
    if (value < 0)
      return Change([&](int, int64_t c) { return (c * (value + 100) - int64_t{value} * S::kMiddle) / 100; });
    const int32_t s = 10000 / (100 - value);
    // The straight part runs through the middle, with a cubic at either end. Even the smallest
    // setting leaves them a reach: for 1, s is 101 and `low` is 3 x 128 / 202 = 1, so Bend doesn't
    // divide by 0.
    const int32_t low = (3 * s - 300) * S::kMiddle / (2 * s), high = (s + 300) * S::kMiddle / (2 * s);
    const int64_t low_bend = S::Bend(s, low), high_bend = S::Bend(s, high - S::kFull);
    // The index picks the part, but the formula takes the value that Brightness has left there.
    Change([&](int i, int64_t c) {
      if (i < low) return S::Cubic(c, low_bend);
      if (i < high) return ((c - S::kMiddle) * s + S::kMiddle * 100) / 100;
      return S::Cubic(c - S::kFull, high_bend) + S::kFull;
    });
  }

  // From the table's gamma to the wanted one; the result may leave the range until Finish.
  void Gamma(int32_t wanted, int32_t own) {
    if (wanted == -1 || wanted == own) return;
    const int32_t ratio = wanted * 1000 / own;
    std::array<int32_t, 256> level;
    for (int i = 0; i < 256; ++i) level[i] = GammaLevel(i, ratio);
    if constexpr (S::kSteps > 1)
      for (int i = 1; i < 255; ++i) level[i] = (level[i - 1] + level[i] + level[i + 1]) / 3;
    for (int i = 0; i < S::kTop; ++i) {
      const int whole = i / S::kSteps, step = i % S::kSteps;
      // Adds the gamma's shift at this index to the tone's result instead of sending that result
      // through the gamma. The sum can therefore fall below 0 or exceed the top.
      curve_[i] += S::kSteps * level[whole] + step * (level[whole + 1] - level[whole]) - i;
    }
    if constexpr (S::kSteps > 1) curve_[S::kTop] = S::kTop;
  }

  // Each step of the smoothing sees its left neighbour already smoothed.
  AdjustCurve Finish(int32_t strength) const {
    // Works on a copy, so that one curve can be finished with a different strength for each
    // channel. A neutral curve survives the smoothing, as (i - 1 + i + i + 1) / 3 is i.
    AdjustCurve done = *this;
    std::vector<int32_t>& c = done.curve_;
    for (int32_t& value : c) value = std::clamp(value + S::kSteps * strength, 0, S::kTop);
    for (int i = 1; i < S::kTop; ++i)
      if (S::kSteps == 1 || c[i] != S::kTop) c[i] = (c[i - 1] + c[i] + c[i + 1]) / 3;
    return done;
  }

  int32_t operator()(int32_t value) const {
    // 16-bit values fall between entries: 15064 is 16 x 941 + 8, halfway from entry 941 to 942.
    // The top value returns early, since there is no entry after the last one.
    const int32_t at = value / S::kSteps;
    if (at >= S::kTop) return S::kTop == 255 ? curve_[255] : Width<Sample>::kTop;
    return S::kSteps * curve_[at] + value % S::kSteps * (curve_[at + 1] - curve_[at]);
  }

 private:
  template <class Step>
  void Change(Step step) {
    for (int i = 0; i <= S::kTop; ++i)
      curve_[i] = static_cast<int32_t>(std::clamp<int64_t>(step(i, curve_[i]), 0, S::kTop));
  }

  std::vector<int32_t> curve_;
};

// Spreads the channels from the smallest one; a blue that is smallest spreads less.
template <class Sample>
void Saturate(std::array<int32_t, 3>& rgb, int32_t saturation) {
  // The smallest channel stays. With saturation 40, the colour 64 128 191 gets 64 + 140 x 64 / 100
  // = 153 and 64 + 140 x 127 / 100 = 241. On a tie red goes before green, and green before blue.
  auto& [r, g, b] = rgb;
  const auto spread = [](int32_t from, int32_t& value, int32_t factor) {
    value = std::min(from + factor * (value - from) / 100, Width<Sample>::kTop);
  };
  if (r <= g && r <= b) {
    spread(r, g, saturation + 100);
    spread(r, b, saturation + 100);
  } else if (g <= b) {
    spread(g, r, saturation + 100);
    spread(g, b, saturation + 100);
  } else {
    spread(b, r, saturation * 80 / 100 + 100);
    spread(b, g, saturation * 80 / 100 + 100);
  }
}

// The first node at or above `value` that ends an interval.
size_t NodeAbove(const std::vector<int32_t>& positions, int32_t value) {
  // Starts at 1 so that node - 1 exists, and passes over intervals of no width, by which callers
  // would divide: in {0, 0, 7} the value 0 yields node 2. A value beyond the end yields the last
  // node.
  size_t node = 1;
  while (node + 1 < positions.size() && (positions[node] < value || positions[node] == positions[node - 1]))
    ++node;
  return node;
}

// Every node takes the inks that the table has at the node's adjusted colour.
template <class Sample>
void ResampleLut3D(LutWorkTable<Sample>& table, const std::array<AdjustCurve<Sample>, 3>& curves,
                   int32_t saturation) {
  const std::vector<int32_t>& at = table.positions;
  const size_t n = at.size(), inks = table.inks();
  const std::array<size_t, 3> stride = {n * n * inks, n * inks, inks};
  // The old nodes are read until the last one is done, so the new ones need their own memory.
  std::vector<Sample> nodes(table.nodes.size());
  Sample* out = nodes.data();
  for (size_t index = 0; index < n * n * n; ++index) {
    std::array<int32_t, 3> rgb = {at[index / (n * n)], at[index / n % n], at[index % n]};
    // The two end nodes, lowest and highest on all axes, keep their inks whatever the settings.
    if (index != 0 && index != n * n * n - 1) {
      if (saturation != 0 && (rgb[0] != rgb[1] || rgb[1] != rgb[2])) Saturate<Sample>(rgb, saturation);
      for (int c = 0; c < 3; ++c) rgb[c] = curves[c](rgb[c]);
    }
    // Fractions of all axes are counted in the width of the first one's cell.
    std::array<uint32_t, 3> fraction;
    uint32_t width = 0;
    const Sample* base = table.nodes.data();
    for (int c = 0; c < 3; ++c) {
      const size_t node = NodeAbove(at, rgb[c]);
      const auto cell = static_cast<uint32_t>(at[node] - at[node - 1]);
      if (c == 0) width = cell;
      // TetrahedronWeights compares the fractions with each other, so they need one unit: 5 of a
      // cell 15 wide counts as 5 in a first cell of 16.
      fraction[c] =
          static_cast<uint32_t>(uint64_t{width} * static_cast<uint32_t>(rgb[c] - at[node - 1]) / cell);
      base += (node - 1) * stride[c];
    }
    const Tetrahedron t = TetrahedronWeights(fraction, stride, width);
    for (size_t i = 0; i < inks; ++i) {
      uint32_t sum = 0;
      for (int corner = 0; corner < 4; ++corner) {
        // Bytes are divided once, as a sum; words lose a fraction at each corner and can end up to
        // 3 lower. That is how an unmoved 15064 can come out as 15063.
        const uint32_t share = base[i + t.offset[corner]] * t.weight[corner];
        sum += sizeof(Sample) == 1 ? share : share / width;
      }
      *out++ = static_cast<Sample>(sizeof(Sample) == 1 ? sum / width : sum);
    }
  }
  table.nodes = std::move(nodes);
}

template <class Sample>
void ResampleDirect(DirectLutWork& direct, size_t inks, const AdjustCurve<Sample>& curve) {
  const std::vector<int32_t>& at = direct.positions;
  std::vector<int32_t> rows;
  rows.reserve(direct.rows.size());
  for (size_t i = 0; i < at.size(); ++i) {
    const int32_t value = i == 0 || i + 1 == at.size() ? at[i] : curve(at[i]);
    const size_t node = NodeAbove(at, value);
    // The row before weighs by the distance to the node behind. If 77 in {0, 77, 255} moves to
    // 100, its row is (155 x row 77 + 23 x row 255) / 178.
    const int64_t behind = at[node] - value, before = value - at[node - 1];
    const int32_t* row = &direct.rows[node * inks];
    for (size_t k = 0; k < inks; ++k)
      rows.push_back(static_cast<int32_t>((row[k - inks] * behind + before * row[k]) / (behind + before)));
  }
  direct.rows = std::move(rows);
}

}  // namespace

int32_t GammaLevel(int32_t level, int32_t ratio) {
  if (level == 0 || level == 255) return level;
  const int32_t scale = ratio * 2048 / 1000;
  // 27706 is kLog[255]. The search compares odd numbers, twice the halfway points between levels:
  // level 128 at ratio 1000 passes 255, stops at 257 and gives 128. Stopping at 511 gives 255, the
  // largest result.
  const int32_t offset = scale * 27706 - 63855256, wanted = kLog[level] * scale;
  if (wanted < offset) return 0;
  int odd = 3;
  while (odd < 511 && 2048 * kLog[odd] + offset <= wanted) odd += 2;
  return (odd - 1) / 2;
}

template <class Sample>
void AdjustLutWork(const SepLutInputs& inputs, LutWorkTable<Sample>& table, DirectLutWork* direct) {
  ValidateColorAdjust(inputs.color_adj, inputs.is_monochrome());
  if (table.dimensions != 3) return;
  OZR_CPR_COLOR_ADJ values = inputs.color_adj;
  if (!inputs.adjusts) values = {.gamma = values.gamma};

  // `tone` is kept apart from `curve` because the direct table has a gamma of its own, which must
  // start from the same brightness and contrast.
  AdjustCurve<Sample> tone;
  tone.Brightness(values.brightness);
  tone.Contrast(values.contrast);
  AdjustCurve<Sample> curve = tone;
  curve.Gamma(values.gamma, table.gamma);
  ResampleLut3D<Sample>(
      table,
      {curve.Finish(values.r_strength), curve.Finish(values.g_strength), curve.Finish(values.b_strength)},
      values.saturation);
  if (!direct) return;
  tone.Gamma(values.gamma, direct->gamma);
  ResampleDirect(*direct, table.inks(), tone.Finish(0));
}

template <class Sample>
void ApplyDutyFactor(const SepLutInputs& inputs, LutWorkTable<Sample>& table, DirectLutWork* direct) {
  const DutyForm form = CheckDutyFactorMode(inputs.duty);
  if (form == DutyForm::kPerInk) return;
  if (form == DutyForm::kBadFactor) Refuse(kTableFailed);
  const int32_t factor = DutyFactor(inputs.duty);
  if (factor == kFullDuty) return;
  if (table.dimensions != 3) {
    if (inputs.set_kind == InkSetDefinition::kDeviceSet) Refuse(kTableFailed);
    table.duty_factor = factor;
    return;
  }
  // The factor counts in 1/1024, rounded to the nearest: 1400 turns 100 into 140512 >> 10 = 137.
  // Amounts above the top are cut to it.
  const auto scale = [&](auto& values) {
    for (auto& value : values)
      value = static_cast<std::decay_t<decltype(value)>>(
          std::min((int64_t{factor} * value + 512) >> 10, int64_t{Width<Sample>::kTop}));
  };
  scale(table.nodes);
  if (direct) scale(direct->rows);
}

template void AdjustLutWork(const SepLutInputs&, LutWorkTable<uint8_t>&, DirectLutWork*);
template void AdjustLutWork(const SepLutInputs&, LutWorkTable<uint16_t>&, DirectLutWork*);
template void ApplyDutyFactor(const SepLutInputs&, LutWorkTable<uint8_t>&, DirectLutWork*);
template void ApplyDutyFactor(const SepLutInputs&, LutWorkTable<uint16_t>&, DirectLutWork*);

}  // namespace qxhr
