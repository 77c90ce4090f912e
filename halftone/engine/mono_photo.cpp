// Monochrome photos: the grey table's tone curve, its tint and its ink limit. The only part of the table
// set-up that works in double precision.
#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "halftone/engine/colour_adjust.h"
#include "halftone/engine/error.h"

namespace qxhr {

namespace {

constexpr int32_t kPhotoFailed = 710033;
constexpr double kShadowEnd = 60.0 / 255, kHighlightStart = 192.0 / 255, kHighlightWidth = 63.0 / 255;

using ToneCurve = std::array<double, 256>;  // 0 to 1

// The circle values must also lie within radius 75 (75 * 75 = 5625): -75, -75 passes both ranges
// but is refused for 11250. The ranges are tested first, so the squares can't overflow.
void Validate(const OZR_CPR_MTND_ADJ& a) {
  const auto within = [](int32_t value, int32_t low, int32_t high) { return value >= low && value <= high; };
  const bool good = within(a.circle_x, -75, 75) && within(a.circle_y, -75, 75) &&
                    a.circle_x * a.circle_x + a.circle_y * a.circle_y <= 5625 && a.mono_gamma >= 0 &&
                    within(a.mono_brightness, -25, 25) && within(a.mono_contrast, -25, 25) &&
                    within(a.shadow_tonality, -25, 25) && within(a.highlight_tonality, -25, 25) &&
                    within(a.max_od, -50, 0) && within(a.highlight_point, 0, 1);
  if (!good) Refuse(kPhotoFailed);
}

double Unit(double x) { return std::clamp(x, 0.0, 1.0); }

// Two cubics that meet near 0.152 at the switch point; 0 and 1 stay in place to within rounding,
// and 0.5 falls to about 0.15.
double Darker(double x) {
  return x <= 0.502 ? ((1.5101 * x - 0.3422) * x + 0.0941) * x
                    : ((3.7487 - 1.3267 * x) * x - 1.6008) * x + 0.1787;
}
// Equals 2 * x - Darker(x), so 0.5 rises to about 0.85. A change to one set of coefficients needs
// the same change in the other.
double Lighter(double x) {
  return x <= 0.502 ? ((0.3422 - 1.5101 * x) * x + 1.9059) * x
                    : ((1.3267 * x - 3.7487) * x + 3.6008) * x - 0.1787;
}

// `amount` runs from 0 to 1 and moves the tone towards a line of half the slope. The end pieces
// bend the tone even at 0, so the caller skips a contrast of 0.
double Softer(double x, double amount) {
  const double flat = x < 1e-6 ? 0 : x > 0.999999 ? 1 : 0.5 * x + 0.251;
  const double y = x + (flat - x) * amount;
  // The ends keep to black and white.
  if (x > 1e-6 && x < 0.2) {
    // `t` falls from 1 at black to 0 at 0.2, where the piece joins the middle. At x = 0.1, t is
    // 1/3 and y is multiplied by 8/9.
    const double t = std::asin(1 - 5 * x) * 2 / std::numbers::pi;
    return y * (1 - t * t);
  }
  if (x > 0.8 && x < 0.999999) {
    const double t = std::asin(5 * x - 4) * 2 / std::numbers::pi;
    return (1 - t * t) * y + t * t;
  }
  return y;
}
double Harder(double x) {
  return x <= 0.5 ? ((2.9941 * x + 0.3343) * x + 0.0833) * x
                  : (-2.9941 * (1 - x) - 0.3343) * (1 - x) * (1 - x) + 0.0833 * x + 0.9167;
}

// `a` is the place within the shadows, 0 to 1. Both cubics end near 1 at a = 1, so the result
// joins the tones above without a step.
double Shadow(double a, int32_t tonality) {
  const double bent =
      tonality < 0 ? ((1.8544 - 0.9551 * a) * a + 0.1006) * a : ((0.9631 * a - 1.8606) * a + 1.8977) * a;
  return Unit(a + (bent - a) * std::abs(tonality) / 25);
}
// `b` is the place within the highlights, 0 to 1. The cubics reach 1 only roughly, such as 1.0005,
// which `Unit` cuts off.
double Highlight(double b, int32_t tonality) {
  const double bent = tonality < 0 ? (b <= 0.6349 ? ((0.9806 * b - 0.8906) * b + 0.8059) * b
                                                  : ((16.601 - 6.2314 * b) * b - 12.807) * b + 3.4372)
                                   : (b <= 0.6349 ? ((0.9372 - 1.0175 * b) * b + 1.1909) * b
                                                  : ((4.3528 * b - 11.956) * b + 11.02) * b - 2.4163);
  return Unit(b + (bent - b) * std::abs(tonality) / 25);
}

// False when nothing asks for another tone.
bool BuildToneCurve(const OZR_CPR_MTND_ADJ& a, int32_t own_gamma, ToneCurve& curve) {
  for (size_t i = 0; i < curve.size(); ++i) curve[i] = static_cast<double>(i) / 255;
  bool changed = false;
  // Clamps after each step, because the next one expects tones from 0 to 1. The steps below build
  // on each other's results, so their order matters.
  const auto change = [&](ToneCurve::iterator from, ToneCurve::iterator to, auto step) {
    changed = true;
    std::transform(from, to, from, [&](double x) { return Unit(step(x)); });
  };
  const auto all = [&](auto step) { change(curve.begin(), curve.end(), step); };

  if (const int32_t b = a.mono_brightness)
    all([=](double x) { return x + ((b < 0 ? Darker(x) : Lighter(x)) - x) * std::abs(b) / 25; });
  if (const int32_t c = a.mono_contrast)
    all([=](double x) { return c < 0 ? Softer(x, -c / 25.0) : x + (Harder(x) - x) * c / 25; });
  if (a.shadow_tonality != 0) {
    // Searches by the current tone, not by index, since brightness and contrast may have moved it.
    // On an untouched curve this changes entries 0 to 59.
    const auto end = std::find_if(curve.begin(), curve.end(), [](double x) { return x >= kShadowEnd; });
    change(curve.begin(), end,
           [&](double x) { return Shadow(x / kShadowEnd, a.shadow_tonality) * kShadowEnd; });
  }
  if (a.highlight_tonality != 0) {
    // Stopping one short of the end means that at least the last entry is taken.
    const auto start =
        std::find_if(curve.begin(), curve.end() - 1, [](double x) { return x > kHighlightStart; });
    change(start, curve.end(), [&](double x) {
      return Highlight((x - kHighlightStart) / kHighlightWidth, a.highlight_tonality) * kHighlightWidth +
             kHighlightStart;
    });
  }
  if (a.max_od != 0)
    all([&](double x) {
      // Lifts the dark end: at -25, tone 0 becomes 0.7232 / 2 = 0.3616, while 1 stays at 1 after
      // the clamp.
      return x + ((((0.3291 - 0.0824 * x) * x + 0.0303) * x + 0.7232) - x) * a.max_od / -50;
    });
  if (a.highlight_point == 1) all([](double x) { return x * 0.9608; });
  // A gamma of 0 asks for no change, and the table's own gamma is already in its rows. Otherwise
  // the exponent is the ratio of the two; a ratio of 2 takes 0.5 to 0.25. Tones near 0 are left
  // out, as the logarithm has no finite value at 0.
  if (a.mono_gamma != 0 && a.mono_gamma != own_gamma)
    all([&](double x) { return x > 1e-6 ? std::exp(std::log(x) * a.mono_gamma / own_gamma) : x; });
  return changed;
}

void ResampleGrey(const ToneCurve& curve, GreyLut& table) {
  // The old rows are read until the last tone is done, so the result needs its own buffer. The
  // table must have 256 rows: tone 0.5 is place 127.5, halfway between rows 127 and 128.
  std::vector<int32_t> rows;
  rows.reserve(table.rows.size());
  for (const double tone : curve) {
    const double at = tone * 255;
    const auto low = static_cast<size_t>(at), high = std::min<size_t>(low + 1, 255);
    for (size_t k = 0; k < table.inks; ++k) {
      const int32_t a = table.rows[low * table.inks + k], b = table.rows[high * table.inks + k];
      rows.push_back(static_cast<int32_t>((at - static_cast<double>(low)) * (b - a) + a));
    }
  }
  table.rows = std::move(rows);
}

// Positions of ink codes 1 to 5 in the table's rows; 4 and 5, the light inks, are -1 when the job has none.
struct TintInks {
  std::array<int, 5> at;
  explicit TintInks(const std::vector<int32_t>& codes) {
    for (int code = 1; code <= 5; ++code) at[code - 1] = CodeIndex(codes, code);
    // Inks 1 to 3 are required, and the light inks come as a pair or not at all.
    if (at[0] < 0 || at[1] < 0 || at[2] < 0 || (at[3] < 0) != (at[4] < 0)) Refuse(kPhotoFailed);
  }
};

// Factor i belongs to ink code i + 1; other inks, such as code 0, keep their amounts. Results are
// cut to whole numbers towards zero.
void ScaleInks(const TintInks& inks, const std::array<double, 5>& factor, GreyLut& table) {
  for (size_t row = 0; row < table.rows.size(); row += table.inks)
    for (size_t i = 0; i < factor.size(); ++i)
      if (inks.at[i] >= 0) {
        int32_t& value = table.rows[row + inks.at[i]];
        value = static_cast<int32_t>(value * factor[i]);
      }
}

// Through six points in any order.
double Interpolate(const std::array<int32_t, 6>& inputs, const std::array<int32_t, 6>& outputs,
                   double value) {
  std::array<std::pair<int32_t, int32_t>, 6> points;
  for (size_t i = 0; i < points.size(); ++i) points[i] = {inputs[i], outputs[i]};
  std::stable_sort(points.begin(), points.end(), [](auto& a, auto& b) { return a.first < b.first; });
  // Values outside the points use the first or last segment, extended.
  size_t i = 1;
  while (i + 1 < points.size() && points[i].first < value) ++i;
  const auto [x0, y0] = points[i - 1];
  const auto [x1, y1] = points[i];
  // Two points with the same input would divide by zero, so the later output is taken.
  return x0 == x1 ? y1 : y0 + (value - x0) * (y1 - y0) / (x1 - x0);
}

void Tint(const OZR_CPR_MTND_ADJ& a, const MonoToneTable& source, const TintInks& inks, GreyLut& table) {
  if (!source.toning || source.toning->mode < 1 || source.toning->mode > 2) Refuse(kPhotoFailed);
  const double scale = source.toning->mode == 1 ? 0.01 : 0.001;
  const double x = a.circle_x, y = a.circle_y, root = std::sqrt(3.0);
  // Three axes 120 degrees apart, which sum to 0 within the circle. The centre gives 0, 0, 0; x =
  // 0, y = 75 gives -37.5, -37.5, 75.
  const std::array<double, 3> direction = {std::abs(y + x * root - 150) / 2 - 75,
                                           std::abs(x * root - y + 150) / 2 - 75, std::abs(y + 75) - 75};
  std::array<double, 3> factor;
  for (size_t i = 0; i < factor.size(); ++i) {
    const double value = std::clamp(direction[i], -75.0, 75.0);
    // An output of 20 becomes a factor of 1.2 in mode 1 and 1.02 in mode 2.
    factor[i] = Interpolate(source.toning->inputs[i], source.toning->outputs[i], value) * scale + 1;
    if (factor[i] < 0) Refuse(kPhotoFailed);
  }
  ScaleInks(inks, {factor[0], factor[1], factor[2], factor[0], factor[1]}, table);
}

// Takes ink from the row with the most of it, and from all others in proportion, until none is above the
// limit.
void LimitInk(int32_t limit, const TintInks& inks, GreyLut& table) {
  const auto most = static_cast<int64_t>(limit / 255.0 * kFullAmount);
  // Also stops when a pass changes nothing, for instance when the excess sits in inks that are not
  // scaled; otherwise the loop could run for ever.
  for (std::vector<int32_t> before; before != table.rows;) {
    before = table.rows;
    size_t fullest = 0;
    int64_t total = -1;
    for (size_t row = 0; row < table.rows.size(); row += table.inks) {
      const int64_t sum = std::accumulate(&table.rows[row], &table.rows[row] + table.inks, int64_t{0});
      if (sum > total) total = sum, fullest = row;
    }
    if (total <= most) return;
    const auto excess = static_cast<double>(total - most);
    // The excess is split 3 : 3 : 1 over the inks. With an excess of 70, a share of 3 takes 30, so
    // an amount of 300 keeps 0.9.
    const auto keep = [&](int ink, double share) {
      const int32_t value = ink < 0 ? 0 : table.rows[fullest + inks.at[ink]];
      return value == 0 ? 0.0 : std::max(0.0, 1 - excess * share / 7 / value);
    };
    const bool light = inks.at[3] >= 0;
    // With light inks, their amounts set the factors for the dark partners too.
    const double first = keep(light ? 3 : 0, 3), second = keep(light ? 4 : 1, 3);
    ScaleInks(inks, {first, second, keep(2, 1), first, second}, table);
  }
}

}  // namespace

// The curve picks the rows first, then the tint scales them; the limit comes last so that it holds
// for the tinted amounts. Inks 1 to 3 are checked even when neither tint nor limit applies.
void AdjustMonoPhoto(const EngineJob& job, const MonoToneTable& source, GreyLut& table) {
  Validate(job.mtnd_adj);
  if (ToneCurve curve; BuildToneCurve(job.mtnd_adj, source.gamma, curve)) ResampleGrey(curve, table);
  const TintInks inks(source.ink_codes);
  if (job.mtnd_adj.circle_x != 0 || job.mtnd_adj.circle_y != 0) Tint(job.mtnd_adj, source, inks, table);
  if (source.ink_limit) LimitInk(*source.ink_limit, inks, table);
}

}  // namespace qxhr
