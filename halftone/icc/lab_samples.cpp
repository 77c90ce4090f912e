/*
 * Converts Lab samples to and from 16-bit XYZ around the D50 white. Toward XYZ, words and bytes
 * are first scaled to real L*, a* and b*, and ToXyz does the rest; the way back goes through LabF
 * and FromChroma. Lab words are rounded to the nearest but XYZ is cut, so white has an X of 31594.
 */
#include "halftone/icc/lab_samples.h"

#include <algorithm>
#include <limits>

#include "halftone/icc/chain.h"

namespace qxhr::icc {
namespace {

constexpr double kOne = 32768;  // of X, Y and Z
// 128 steps down from a neutral 32768 and 127 up to 65535.
constexpr double kStepsDown = 256, kStepsUp = 258.00787401574803;

double FullLightness(int32_t encoding) { return encoding == 2 ? 65280 : 65535; }

int32_t FromChroma(double chroma, double full) {
  if (chroma < -128) return 0;
  if (chroma > 127) return static_cast<int32_t>(full);
  // The two sides have slopes of their own, so -128 gives 0 and 127 gives 65535; a single slope
  // would miss one of the ends.
  return static_cast<int32_t>(chroma * (chroma < 0 ? kStepsDown : kStepsUp) + 0.5 + 32768);
}

double ToChroma(int32_t sample) {
  return sample < 32768 ? (sample - 32768) / kStepsDown : (sample - 32768) * 0.0038758507034516434;
}

// `most`: where X, Y and Z end, with white at 1.
Triple ToXyz(double lightness, double a, double b, double most) {
  const double y = (lightness + 16) / 116;
  const std::array<double, 3> roots = {a / 500 + y, y, y - b / 200};
  Triple xyz;
  for (int k = 0; k < 3; ++k) {
    const double value = kD50[k] * kOne * std::clamp(LabFInverse(roots[k]), 0.0, most);
    xyz[k] = static_cast<int32_t>(std::min(value, 65535.0));
  }
  return xyz;
}

}  // namespace

Triple LabWordsFromXyz(const Triple& xyz, int32_t encoding) {
  const double full = FullLightness(encoding);
  const double fx = LabF(xyz[0] * 3.16506721893798e-5), fy = LabF(xyz[1] / kOne),
               fz = LabF(xyz[2] * 3.6995039610381734e-5);
  const double lightness = std::clamp(116 * fy - 16, 0.0, 100.0);
  return {static_cast<int32_t>(full / 100 * lightness + 0.5), FromChroma(500 * (fx - fy), full),
          FromChroma(200 * (fy - fz), full)};
}

Triple XyzFromLabWords(const Triple& lab, int32_t encoding) {
  return ToXyz(100 / FullLightness(encoding) * lab[0], ToChroma(lab[1]), ToChroma(lab[2]), 2);
}

Triple XyzFromLabBytes(const Triple& lab) {
  // With no bound on the factor, strong colours run on to the 65535 in ToXyz, where words stop at
  // twice white.
  return ToXyz(lab[0] * 0.39215686274509803, lab[1] - 128, lab[2] - 128, std::numeric_limits<double>::max());
}

}  // namespace qxhr::icc
