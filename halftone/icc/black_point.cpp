/*
 * Finds how dark a profile can get, as L* and Y in steps of 1/65536. Both public functions try the
 * profile's own tag first, then settle the absolute intent at 0, and otherwise get a lightness
 * from a table node, from a round trip through the device, or from a curve fitted to 256 greys.
 * FromLightness is the common exit for what does not come from the tag, so its upper limit does
 * not apply to the tag's values.
 */
#include "halftone/icc/black_point.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>
#include <vector>

#include "halftone/icc/chain.h"
#include "halftone/icc/sampler.h"
#include "halftone/icc/tags.h"

namespace qxhr::icc {
namespace {

constexpr double kNeutral = 128.0 / 255;
constexpr double kLightestBlack = 0.5;

// L* / 100, and a* and b* from -128 to 127; all of it as 0 to 1.
struct Lab {
  double l = 0, a = kNeutral, b = kNeutral;
};

// L* above 50 counts as 50: 0.9375 ends as l = 32768 and y = 12070. At l = 0 the argument is 16 /
// 116, where LabFInverse gives 0 but for rounding, and std::max keeps that from going negative.
BlackPoint FromLightness(double l) {
  l = std::clamp(l, 0.0, kLightestBlack);
  const double y = std::max(0.0, LabFInverse((100 * l + 16) / 116));
  return {.l = ToInteger(l * 65536), .y = ToInteger(y * 65536)};
}

// The profile's own word on it: four points as source, then four as destination.
std::optional<BlackPoint> FromTag(const CMM_PROFILE& profile, int32_t intent, bool destination) {
  const std::optional<Tag> tag = profile.Find(Signature("ebbp"), {Signature("ebbp")});
  if (!tag) return std::nullopt;
  // The absolute point lies before the saturation one, so intents 2 and 3 trade places. Intent 2
  // as destination reads number (3 + 4) * 3 + 1 = 22, the Y of the eighth point. The intent is an
  // index here and must be 0 to 3.
  constexpr std::array<size_t, 4> kOrder = {0, 1, 3, 2};
  const int64_t y = tag->numbers[(kOrder[intent] + (destination ? 4 : 0)) * 3 + 1];
  return BlackPoint{.l = ToInteger((116 * LabF(y / 65536.0) - 16) * 65536 / 100), .y = ToInteger(y)};
}

// How the profile moves Lab colours on the way to its device and back.
class RoundTrip {
 public:
  RoundTrip(const CMM_PROFILE& profile, int32_t intent_to_device, int32_t intent_back)
      : old_lab_(profile.version() == 2) {
    const std::array plans = {Plan{&profile, intent_to_device, Direction::kFromPcs},
                              Plan{&profile, intent_back, Direction::kToPcs}};
    GridRequest request;
    request.grid = {17, 17, 17};
    table_ = SampleStages(request, BuildStages(plans).stages, {.in = kLab, .out = kLab});
  }

  Lab operator()(const Lab& lab) const {
    // Version 2 puts L* 100 at 0xFF00, which is 256 / 257 of 0xFFFF. Scaling on the way in and
    // back on the way out lets callers use one encoding for both versions.
    const double scale = old_lab_ ? 256.0 / 257 : 1;
    const auto out = Interpolate(table_, std::array{lab.l * scale, lab.a * scale, lab.b * scale});
    return {out[0] / scale, out[1] / scale, out[2] / scale};
  }

 private:
  bool old_lab_;
  SampledTable table_;
};

// What the profile's table gives for the darkest device colour: no light, or all four inks.
Lab FromNodes(const CMM_PROFILE& profile, int32_t intent) {
  const Space device = profile.data_space(), pcs = profile.pcs();
  const bool four_inks = device == kCmyk;
  // Whatever does not fit yields the default Lab, a neutral L* 0, so a missing table and a true
  // black look alike to the callers.
  if (device != kRgb && device != kGrey && !four_inks) return {};
  if (pcs != kXyz && pcs != kLab) return {};

  const std::optional<Tag> to_pcs = profile.Find(LutSignature(intent, true), kLutTypes);
  const uint32_t from_pcs = LutSignature(intent, false);
  if (!to_pcs || to_pcs->type == Signature("mBA ")) return {};
  if ((four_inks || profile.Has(from_pcs)) && !profile.Find(from_pcs, kLutTypes)) return {};
  const std::optional<TagNodes> nodes = NodesOfTag(*to_pcs);
  if (!nodes || nodes->outputs != 3 || static_cast<int>(nodes->grid.size()) != SpaceChannels(device)) {
    return {};
  }

  // The last three values belong to the node where the four inks are full, index 0 to the node
  // without light.
  const uint64_t node = four_inks ? nodes->count() - 3 : 0;
  if (pcs == kLab) return {.l = (*nodes)[node] / 65535.0};
  const double dark = LabF(0), y = LabF((*nodes)[node + 1] / 65535.0);
  return {(116 * y - 16) / 100, (500 * (dark - y) + 128) / 255, (200 * (y - dark) + 128) / 255};
}

// Where the parabola through the points, by least squares, leaves 0.
double FitRoot(std::span<const std::array<double, 2>> points) {
  // Fits c0 + c1 x + c2 x^2 through the normal equations, solved by Cramer's rule. Too few points,
  // or a matrix close to singular, give 0.
  if (points.size() <= 3) return 0;
  std::array<double, 5> x_sums{};  // of x^0 to x^4
  std::array<double, 3> y_sums{};  // of y x^0 to y x^2
  for (const auto& [x, y] : points) {
    double power = 1;
    for (size_t i = 0; i < x_sums.size(); ++i, power *= x) {
      x_sums[i] += power;
      if (i < y_sums.size()) y_sums[i] += power * y;
    }
  }
  const auto determinant = [&](int replaced) {  // with the sums of y in that column
    Matrix3 m;
    for (int i = 0; i < 3; ++i) {
      for (int j = 0; j < 3; ++j) m[i][j] = j == replaced ? y_sums[i] : x_sums[i + j];
    }
    return Determinant(m);
  };
  const double all = determinant(-1);
  if (std::abs(all) < 1e-4) return 0;
  const double c0 = determinant(0) / all, c1 = determinant(1) / all, c2 = determinant(2) / all;
  double root = 0;
  if (std::abs(c2) < 1e-10) {
    if (c1 != 0) root = -c0 / c1;
  } else if (const double discriminant = c1 * c1 - 4 * c2 * c0; discriminant > 0) {
    // Of the two roots this is the one where the parabola rises: its slope there is the square
    // root itself. Without a real root the result stays 0.
    root = (std::sqrt(discriminant) - c1) / (2 * c2);
  }
  return std::clamp(root, 0.0, 50.0);
}

// Sends greys to the device and back: dark ones come back lighter, and the black lies where they would reach
// 0.
double Estimate(const CMM_PROFILE& profile, int32_t intent, const Lab& start) {
  const bool relative = intent == CMM_INTENT_RELATIVE;
  const RoundTrip round_trip(profile, intent, CMM_INTENT_RELATIVE);
  const auto chroma = [](double c) { return std::clamp(c, 78.0 / 255, 178.0 / 255); };
  std::array<double, 256> in, out;
  for (int i = 0; i < 256; ++i) {
    in[i] = 100 * i / 255.0;
    out[i] = 100 * round_trip({i / 255.0, chroma(start.a), chroma(start.b)}).l;
  }
  // Going down from white, no value may exceed its lighter neighbour, so the curve does not fall
  // from entry 1 upwards.
  for (int i = 254; i > 0; --i) out[i] = std::min(out[i], out[i + 1]);
  const double darkest = out[0], range = out[255] - darkest;
  if (range <= 0) return 0;

  bool unchanged = relative;
  std::vector<std::array<double, 2>> shadows;
  for (int i = 0; i < 256; ++i) {
    // Under the relative intent, a curve that stays within 4 L* of its input above the darkest
    // fifth counts as unchanged, and the start's lightness is the answer.
    if (in[i] > darkest + 0.2 * range && std::abs(in[i] - out[i]) >= 4) unchanged = false;
    // If L* below 20 comes back as 20 and the rest as it was, y is (in - 20) / 80. The window from
    // 0.03 to 0.25 then takes inputs from 22.4 to 40, and the fit meets 0 at 20.
    const double y = (out[i] - darkest) / range;
    if (y >= (relative ? 0.1 : 0.03) && y < (relative ? 0.5 : 0.25)) shadows.push_back({in[i], y});
  }
  return unchanged ? start.l : FitRoot(shadows) / 100;
}

}  // namespace

BlackPoint SourceBlackPoint(const CMM_PROFILE& profile, int32_t intent) {
  if (const auto point = FromTag(profile, intent, false)) return *point;
  if (intent == CMM_INTENT_ABSOLUTE) return FromLightness(0);
  if (profile.device_class() == DeviceClass::kPrinter && profile.data_space() == kCmyk) {
    return FromLightness(RoundTrip(profile, CMM_INTENT_PERCEPTUAL, intent)({}).l);
  }
  return FromLightness(FromNodes(profile, intent).l);
}

BlackPoint DestinationBlackPoint(const CMM_PROFILE& profile, int32_t intent) {
  if (const auto point = FromTag(profile, intent, true)) return *point;
  if (intent == CMM_INTENT_ABSOLUTE) return FromLightness(0);
  const Space device = profile.data_space();
  const bool relative = intent == CMM_INTENT_RELATIVE;
  const bool has_table = profile.Find(LutSignature(intent, false), kLutTypes).has_value();
  const bool estimated = has_table && (device == kRgb || device == kGrey || device == kCmyk);

  Lab black;
  // Estimate uses the start's chroma, and its lightness if nothing changes, which can happen under
  // the relative intent alone. For the other intents it begins at neutral black.
  if (relative || !estimated) {
    black = relative && device == kCmyk ? RoundTrip(profile, CMM_INTENT_PERCEPTUAL, intent)({})
                                        : FromNodes(profile, intent);
  }
  return FromLightness(estimated ? Estimate(profile, intent, black) : black.l);
}

}  // namespace qxhr::icc
