// Runs one colour at a time through a stage list, and holds the arithmetic between its stages: connection
// spaces, curve functions, matrices. Sampler, exact rows and black points are loops around it.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "halftone/icc/colour_spaces.h"
#include "halftone/icc/interpolation.h"
#include "halftone/icc/stages.h"

namespace qxhr::icc {

// A colour between two stages. 1.0 is 2^28; XYZ has one bit less, so that it reaches 2.0. Lab is encoded as
// the version of the stage's profile says.
constexpr int kStageBits = 28;
using Colour = std::array<int32_t, kMaxChannels>;

struct ChainUse {
  // What the caller gives and takes. Where this is Lab and the stage at that end has XYZ, the chain converts.
  Space in = kNoSpace, out = kNoSpace;
  bool pass_first_curves = false;  // curves that are all tables are left to the rows
  bool pass_last_curves = false;
  bool gamut_check = false;  // colours below 0 leave curves as their magnitude
};

// Borrows the stages. Has working memory of its own, so it serves one thread at a time.
class Chain {
 public:
  explicit Chain(std::span<const CmmStage> stages, const ChainUse& use = {});

  void Run(Colour& colour) { Run(colour, 0, stages_.size()); }
  // Stages `first` to `last` - 1. Stopped before its end, the colour is as stage `last` takes it.
  void Run(Colour& colour, size_t first, size_t last);

 private:
  void Evaluate(size_t index, Colour& colour);
  void Join(size_t next, Colour& colour) const;

  std::span<const CmmStage> stages_;
  ChainUse use_;
  struct Prepared {
    Matrix matrix;
    std::optional<ClutReader> clut;
  };
  std::vector<Prepared> prepared_;  // for each stage
};

// What a list from RGB to RGB makes of 256 greys, from black to white, on the 16-bit scale.
std::array<std::array<int32_t, 256>, 3> GreyResponse(std::span<const CmmStage> stages);

// The white of the connection space, as formulas use it.
constexpr std::array<double, 3> kD50 = {0.9642, 1.0, 0.82491};

double LabF(double t);  // CIELAB's companding of X, Y and Z, each relative to white
double LabFInverse(double t);

// On the first three channels. Lab always has kStageBits.
void XyzToLab(Colour& colour, int version, int xyz_bits = kStageBits - 1);
void LabToXyz(Colour& colour, int version, bool clamp, int xyz_bits = kStageBits - 1);

// Truncates; what lies outside ends at the nearest integer, and what is no number at 0.
int32_t ToInteger(double value);

int32_t EvaluateFunction(const CurveFunction& function, int32_t value, int in_bits, int out_bits);

Matrix3 BalanceRgbToXyz(Matrix3 rows);                                  // rows sum to the white of D50
Matrix3 BalanceXyzToRgb(Matrix3 rows);                                  // the white of D50 becomes 1, 1, 1
Matrix3 MultiplyMatrices(const Matrix3& first, const Matrix3& second);  // rows sum to 1, in steps of 2^-14

}  // namespace qxhr::icc
