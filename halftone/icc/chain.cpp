/*
 * Carries one colour through a list of stages in fixed-point integers. The constructor prepares
 * balanced matrices and table readers; Run then alternates Evaluate, which applies a stage, with
 * Join, which re-encodes the colour for the next one. Run also converts from and to Lab at the
 * outer ends when the caller asks for it. The free functions at the end hold the conversions and
 * matrix arithmetic that these steps rest on.
 */
#include "halftone/icc/chain.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

namespace qxhr::icc {
namespace {

constexpr double kOne = 1 << kStageBits;

bool OldLab(int version) { return version == 2; }

double Quotient(double a, double b) { return b == 0 ? 0 : a / b; }
double Clamp01(double x) { return std::clamp(x, 0.0, 1.0); }

// 0xFFFF, the largest sample, as a value of that many bits.
double Full(int bits) { return static_cast<double>(int64_t{0xFFFF} << (bits - 16)); }

// L* 100 of a grey profile's curve.
double GreyWhite(int version) { return OldLab(version) ? 267390960.0622568 : kOne; }

// A grey profile's curve has one channel on its device's side and stands for the neutral colour on the other.
void GreyToPcs(const CmmStage& stage, Colour& colour) {
  // Kept apart, as the loop overwrites channel 0. The shift is there because XYZ has one bit less:
  // a grey of 2^20 gives a Y of 2^19.
  const int32_t grey = colour[0];
  if (stage.out == kXyz) {
    for (int i = 0; i < 3; ++i) colour[i] = ToInteger(grey * kD50[i]) >> 1;
  } else {
    colour[1] = colour[2] = ToInteger(GreyWhite(stage.version) / 255 * 128 + 0.5);
  }
}

// The way back. Beside Lab the curve counts in lightness.
void PcsToGrey(const CmmStage& stage, Colour& colour) {
  // Doubling Y makes up for the bit that XYZ lacks. Lightness is divided by the curve's own white,
  // so that L* 100 ends at 2^28 for both encodings.
  colour[0] = ToInteger(stage.in == kXyz ? colour[1] * 2.0 : colour[0] / GreyWhite(stage.version) * kOne);
}

double Forward(const CurveFunction& f, double x) {
  // The clamp matters below 0, where a fractional exponent has no real result.
  const auto power = [&] { return std::pow(Clamp01(f.a * x + f.b), f.g); };
  switch (f.type) {
    case 0:
      return std::pow(x, f.g);
    case 1:
      return power();
    case 2:
      // With a = 0 the quotient is 0 and the power part holds for the whole range: b = 0.25, c =
      // 0.25 and g = 1 give 0.5 throughout.
      return x >= -Quotient(f.b, f.a) ? power() + f.c : f.c;
    case 3:
      return x >= f.d ? power() : f.c * x;
    case 4:
      return x >= f.d ? power() + f.e : f.c * x + f.f;
    default:
      return 0;
  }
}

double Inverse(const CurveFunction& f, double y) {
  const double g = f.g == 0 ? 1 : f.g, a = f.a == 0 ? 1 : f.a;
  const auto root = [&](double power) { return (std::pow(power, 1 / g) - f.b) / a; };
  // For sRGB, with d = 0.04045, the knee is at about 0.0031. Smaller values came from the straight
  // part and are divided by its slope; a slope of 0 gives 0.
  const double knee = std::pow(a * f.d + f.b, g);  // where the straight part ends, in types 3 and 4
  switch (f.type) {
    case 0:
      return std::pow(y, 1 / g);
    case 1:
      return root(y);
    case 2:
      return root(Clamp01(y - f.c));
    case 3:
      return y >= knee ? root(y) : Quotient(y, f.c);
    case 4:
      return y >= knee + f.e ? root(Clamp01(y - f.e)) : Quotient(y - f.f, f.c);
    default:
      return 0;
  }
}

// `x` is not negative. The position on the curve has 0xFFFF units an entry.
int32_t EvaluateTable(const std::vector<int32_t>& table, bool past_end, int64_t x) {
  const auto entries = static_cast<int64_t>(table.size());
  if (entries == 2) {
    // The weights add up to 4096, which lifts 16-bit entries to 28 bits. At x = 2^28 `w` is
    // slightly over 4096, and std::max keeps the other weight from turning negative.
    const double w = static_cast<double>(x) / 65535;  // 4096 at the end
    return ToInteger(table[0] * std::max(0.0, 4096 - w) + table[1] * w);
  }
  // Three entries at x = 2^27 give 32768 * 2 = 65536: cell 1 with a remainder of 1, so entry 1
  // itself. With `past_end` the range is spread over one interval more, and its last stretch stays
  // at the last entry. A single entry is a constant, as cell 0 is already past -1. The table must
  // not be empty.
  const int64_t place = x / 4096 * (past_end ? entries : entries - 1);
  const int64_t cell = place / 0xFFFF, weight = place % 0xFFFF / 2;
  if (cell > entries - 2) return (table.back() * int64_t{0x8000} + 4) >> 3;
  return ((0x8000 - weight) * table[cell] + weight * table[cell + 1] + 4) >> 3;
}

void EvaluateCurves(const CmmStage& stage, const Curves& curves, bool pass, bool gamut_check,
                    Colour& colour) {
  for (size_t i = 0; i < curves.size(); ++i) {
    const Curve& curve = curves[i];
    // Curves start at 0, so a negative colour goes through by its magnitude and gets its sign back
    // below. It is widened first because the magnitude of the smallest int32_t does not fit in 32
    // bits.
    const int64_t x = std::abs(int64_t{colour[i]});
    auto y = static_cast<int32_t>(x);
    if (curve.kind == Curve::kTable && !pass) {
      // Version 2 has L* 100 at 0xFF00. Spread over 256 intervals, 0xFF00 * 256 / 0xFFFF is just
      // past 255, so white meets the last entry of 256; over 255 intervals it would stop short of
      // it.
      const bool old_lightness = i == 0 && curve.mode == kLutInput && stage.in == kLab &&
                                 OldLab(stage.version) && curve.table.size() >= 256;
      y = EvaluateTable(curve.table, curve.mode == kToneCurve || old_lightness, x);
    } else if (curve.kind == Curve::kFunction) {
      y = EvaluateFunction(curve.function, y, kStageBits, kStageBits);
    }
    if (colour[i] < 0) y = y < 1 ? 0 : gamut_check ? y : -y;
    colour[i] = y;
  }
}

void EvaluateMatrix(const CmmStage& stage, const Matrix& matrix, Colour& colour) {
  // The same number is half as large in XYZ as in RGB, so crossing between the two takes a factor.
  const double scale = stage.in == kXyz && stage.out == kRgb   ? 2
                       : stage.in == kRgb && stage.out == kXyz ? 0.5
                                                               : 1;
  const Colour in = colour;
  for (int i = 0; i < 3; ++i) {
    double sum = 0;
    for (int j = 0; j < 3; ++j) sum += in[j] * matrix.rows[i][j];
    colour[i] = ToInteger(std::trunc(scale * sum + 0.5) + std::trunc(matrix.offsets[i] * kOne));
  }
}

void EvaluateClut(const CmmStage& stage, const Clut& clut, ClutReader& reader, Colour& colour) {
  const ValueIo io{kStageBits, kStageBits, colour.data(), colour.data()};
  if (stage.in == kRgb) return reader.Tetrahedral(io);
  const bool even = std::equal(clut.grid.begin() + 1, clut.grid.end(), clut.grid.begin());
  // FourInputs takes 16-bit values and one grid size for all four inks, so the colour drops 12
  // bits before it and regains them after.
  if (stage.in != kCmyk || !IsPcs(stage.out) || !even) return reader.Multilinear(io);
  for (int i = 0; i < 4; ++i) colour[i] >>= 12;
  reader.FourInputs(colour.data(), colour.data());
  for (int i = 0; i < 3; ++i) colour[i] *= 1 << 12;
}

// Moves the source's black to the destination's and leaves white where it is.
void CompensateBlack(const CmmStage& stage, const BlackPointScale& black, Colour& colour) {
  const int bits = stage.in == kXyz ? kStageBits - 1 : kStageBits;
  const double full = Full(bits);
  const double source = 1 - black.source.y / 65535.0, destination = 1 - black.destination.y / 65535.0;
  // With the source's black at 0 and the destination's at 0.1 the scale is 0.9: black becomes 0.1
  // of white, and white stays at 0.9 + 0.1. A source black as light as white leaves no range to
  // scale, so the colour is kept.
  const double scale = source == 0 ? 1 : destination / source;
  if (stage.in == kLab) LabToXyz(colour, stage.version, true, bits);
  for (int i = 0; i < 3; ++i) {
    const double value = (colour[i] / full * scale + (1 - scale) * kD50[i]) * full + 0.5;
    colour[i] = std::max(0, ToInteger(value));
  }
  if (stage.in == kLab) XyzToLab(colour, stage.version, bits);
}

}  // namespace

Chain::Chain(std::span<const CmmStage> stages, const ChainUse& use)
    : stages_(stages), use_(use), prepared_(stages.size()) {
  for (size_t i = 0; i < stages.size(); ++i) {
    const CmmStage& stage = stages[i];
    if (const Clut* clut = stage.As<Clut>()) prepared_[i].clut.emplace(*clut);
    if (const Matrix* matrix = stage.As<Matrix>()) {
      prepared_[i].matrix = *matrix;
      Matrix3& rows = prepared_[i].matrix.rows;
      // Balancing takes up what the matrices miss of white, so that equal RGB lands on D50 and D50
      // on equal RGB.
      if (stage.in == kRgb && stage.out == kXyz) rows = BalanceRgbToXyz(rows);
      if (stage.in == kXyz && stage.out == kRgb) rows = BalanceXyzToRgb(rows);
    }
  }
}

void Chain::Run(Colour& colour, size_t first, size_t last) {
  // Tied to the true start of the list, as the conversion below is to its true end, so that a run
  // in parts does not convert twice. With Lab for the caller the list needs at least one stage.
  if (first == 0 && use_.in == kLab && stages_[0].in == kXyz) {
    LabToXyz(colour, stages_[0].version, use_.gamut_check || !stages_[0].As<Scale>());
  }
  for (size_t i = first; i < last; ++i) {
    Evaluate(i, colour);
    // Joining right after a stage leaves the colour in the encoding of the next one, so a later
    // Run from `last` picks it up without a conversion.
    if (i + 1 < stages_.size()) Join(i + 1, colour);
  }
  if (last == stages_.size() && use_.out == kLab && stages_.back().out == kXyz) {
    XyzToLab(colour, stages_.back().version);
  }
}

// From the encoding behind the stage before to the one that stage `next` takes.
void Chain::Join(size_t next, Colour& colour) const {
  const CmmStage &from = stages_[next - 1], &to = stages_[next];
  if (from.out == kXyz && to.in == kLab) XyzToLab(colour, to.version);
  // A Scale stage gets XYZ unclamped, values below 0 included; other stages get it limited to 0 to
  // 2.0.
  if (from.out == kLab && to.in == kXyz) LabToXyz(colour, from.version, !to.As<Scale>());
  if (from.out == kLab && to.in == kLab && OldLab(from.version) != OldLab(to.version)) {
    // White of version 2, 0xFF00, times 257 / 256 is 0xFFFF, white of version 4.
    const auto [times, over] = OldLab(from.version) ? std::pair(257.0, 256.0) : std::pair(256.0, 257.0);
    for (int i = 0; i < 3; ++i) colour[i] = ToInteger(colour[i] * times / over);
  }
}

void Chain::Evaluate(size_t index, Colour& colour) {
  const CmmStage& stage = stages_[index];
  if (const Curves* curves = stage.As<Curves>()) {
    const bool may_pass =
        (index == 0 && use_.pass_first_curves) || (index + 1 == stages_.size() && use_.pass_last_curves);
    // The stage passes as a whole or not at all: one curve that is no table, and the tables beside
    // it are evaluated here, too.
    const bool pass = may_pass && stage.TableCurves();
    // A grey curve works on channel 0 alone, so the connection space is folded into it before the
    // curves and unfolded after them.
    if (stage.out == kGrey && IsPcs(stage.in)) PcsToGrey(stage, colour);
    EvaluateCurves(stage, *curves, pass, use_.gamut_check, colour);
    if (stage.in == kGrey && IsPcs(stage.out)) GreyToPcs(stage, colour);
  } else if (const Clut* clut = stage.As<Clut>()) {
    EvaluateClut(stage, *clut, *prepared_[index].clut, colour);
  } else if (stage.As<Matrix>()) {
    EvaluateMatrix(stage, prepared_[index].matrix, colour);
  } else if (const Scale* scale = stage.As<Scale>()) {
    for (int i = 0; i < 3; ++i) colour[i] = ToInteger(colour[i] * scale->factors[i]);
  } else if (const BlackPointScale* black = stage.As<BlackPointScale>()) {
    CompensateBlack(stage, *black, colour);
  }
}

std::array<std::array<int32_t, 256>, 3> GreyResponse(std::span<const CmmStage> stages) {
  Chain chain(stages);
  std::array<std::array<int32_t, 256>, 3> response;
  for (int i = 0; i < 256; ++i) {
    Colour colour{};
    // Widened, as 255 << 28 does not fit in 32 bits. Grey 255 starts at 2^28; left unchanged, it
    // would round to 65536 below, hence the cap at 0xFFFF.
    std::fill_n(colour.begin(), 3, static_cast<int32_t>((int64_t{i} << kStageBits) / 255));
    chain.Run(colour);
    for (int k = 0; k < 3; ++k) {
      response[k][i] = static_cast<int32_t>(std::min<int64_t>((int64_t{colour[k]} + 2048) >> 12, 0xFFFF));
    }
  }
  return response;
}

int32_t ToInteger(double value) {
  constexpr double kMost = std::numeric_limits<int32_t>::max();
  // NaN is caught before the clamp, which would let it through to a cast that is undefined for it.
  return std::isnan(value) ? 0 : static_cast<int32_t>(std::clamp(value, -kMost, kMost));
}

double LabF(double t) {
  return t > 0.008856 ? std::pow(t, 1.0 / 3) : 7.787037037037037 * t + 0.1379310344827586;
}

double LabFInverse(double t) {
  // Mirrors LabF piece by piece: 0.2069 is its value at 0.008856, and 0.1284 is 1 / 7.787. The
  // constants of both have to change together.
  return t > 0.2068930344229638 ? t * t * t : (t - 0.1379310344827586) * 0.12841854934601665;
}

void XyzToLab(Colour& colour, int version, int xyz_bits) {
  const double white = Full(xyz_bits), full = Full(kStageBits);
  std::array<double, 3> f;
  for (int i = 0; i < 3; ++i) f[i] = LabF(colour[i] / (white * kD50[i]));
  const double lightness = 116 * f[1] - 16;
  colour[0] = ToInteger(lightness > 100 ? full : std::max(0.0, full / 100 * lightness));
  const std::array chroma = {500 * (f[0] - f[1]), 200 * (f[1] - f[2])};
  for (int i = 0; i < 2; ++i) {
    const double c = chroma[i];
    colour[i + 1] = ToInteger(c < -128 ? 0 : c > 127 ? full : (c + 128) * (full / 255) + 0.5);
  }
  if (!OldLab(version)) return;
  // The values so far are on the version 4 scale; this takes white from 0xFFFF << 12 to 0xFF00 <<
  // 12.
  for (int i = 0; i < 3; ++i) colour[i] = ToInteger(colour[i] * 256.0 / 257 + 0.5);
}

void LabToXyz(Colour& colour, int version, bool clamp, int xyz_bits) {
  const double scale = 4096.0 * (OldLab(version) ? 65280 : 65535), full = Full(xyz_bits);
  const double y = (std::min(100 / scale * colour[0], 100.0) + 16) / 116;
  const double a = colour[1] * 255.0 / scale - 128, b = colour[2] * 255.0 / scale - 128;
  const std::array f = {y + a / 500, y, y - b / 200};
  for (int i = 0; i < 3; ++i) {
    colour[i] = ToInteger(full * kD50[i] * LabFInverse(f[i]) + 0.5);
    if (clamp) colour[i] = std::clamp(colour[i], 0, static_cast<int32_t>(2 * full));
  }
}

int32_t EvaluateFunction(const CurveFunction& function, int32_t value, int in_bits, int out_bits) {
  const double x = Clamp01(value / static_cast<double>((int64_t{1} << in_bits) - 1));
  const double y = function.inverse ? Inverse(function, x) : Forward(function, x);
  return ToInteger(std::min(y, 1.0) * static_cast<double>((int64_t{1} << out_bits) - 1) + 0.5);
}

Matrix3 BalanceRgbToXyz(Matrix3 rows) {
  for (int pass = 0; pass < 2; ++pass) {
    for (int i = 0; i < 3; ++i) {
      // The row 0.436, 0.385, 0.143 sums to 0.964 and misses 0.9642 by 0.0002, so each entry gains
      // a third of that.
      const double missing = kD50[i] - (rows[i][0] + rows[i][1] + rows[i][2]);
      for (double& x : rows[i]) x += missing / 3;
    }
  }
  for (auto& row : rows) {
    for (double& x : row) x = ToInteger(x * kOne + 0.5) / kOne;
  }
  return rows;
}

Matrix3 BalanceXyzToRgb(Matrix3 rows) {
  for (int pass = 0; pass < 5; ++pass) {
    for (auto& row : rows) {
      const double white = kD50[0] * row[0] + row[1] + kD50[2] * row[2];
      const double sum = row[0] + row[1] + row[2];
      // The change is in proportion to the entry but divided by the plain sum, not the one
      // weighted with D50. One pass thus comes near 1 without meeting it, and the loop repeats.
      for (double& x : row) x += Quotient(x * (1 - white), sum);
    }
  }
  for (auto& row : rows) {
    for (double& x : row) x = ToInteger(x * kOne) / kOne;
  }
  return rows;
}

Matrix3 MultiplyMatrices(const Matrix3& first, const Matrix3& second) {
  constexpr double kUnit = 0x4000;
  Matrix3 product;
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) {
      double sum = 0;
      // The rows come from `second` and the columns from `first`, so the product acts on a colour
      // as `first` and then `second` would.
      for (int k = 0; k < 3; ++k) sum += second[i][k] * first[k][j];
      product[i][j] = ToInteger(sum * kUnit);
    }
    for (int pass = 0; pass < 2; ++pass) {
      const double sum = product[i][0] + product[i][1] + product[i][2];
      for (double& x : product[i]) {
        // 16000, 300 and 83 lack 1 of 16384. The share of 16000 is 0.98 and becomes 1, the other
        // two become 0, and the row sums up.
        const double change = ToInteger(Quotient(x * std::abs(kUnit - sum), sum) + 0.5);
        x += sum < kUnit ? change : -change;
      }
    }
    for (double& x : product[i]) x /= kUnit;
  }
  return product;
}

}  // namespace qxhr::icc
