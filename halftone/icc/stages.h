// A colour transform as a list of stages, each from one colour space to the next: what the tags of the
// profiles come down to. chain.h runs a colour through a list, sampler.h makes one table of it.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <variant>
#include <vector>

#include "halftone/icc/colour_spaces.h"
#include "halftone/icc/interpolation.h"
#include "halftone/icc/profile.h"

namespace qxhr::icc {

// An ICC parametric function of type 0 to 4.
struct CurveFunction {
  int type = 0;
  double g = 1, a = 1, b = 0, c = 0, d = 0, e = 0, f = 0;
  bool inverse = false;
};

// How a table's entries are spread over a channel.
enum CurveMode : uint8_t {
  kLutInput,   // the last entry is the channel's end; for the L* of version 2 as kToneCurve
  kLutOutput,  // the last entry is the channel's end
  kToneCurve   // the end is one entry further
};

// One channel's tone curve: a function, a table of 16-bit values, or neither, which changes nothing.
struct Curve {
  enum Kind : uint8_t { kIdentity, kTable, kFunction } kind = kIdentity;
  uint8_t mode = kLutInput;  // CurveMode
  std::vector<int32_t> table;
  CurveFunction function;
};

using Matrix3 = std::array<std::array<double, 3>, 3>;
double Determinant(const Matrix3& m);
Matrix3 Inverse(const Matrix3& m, double determinant);

// Of the first three channels; any further ones pass.
struct Matrix {
  Matrix3 rows{};
  std::array<double, 3> offsets{};
};

struct Scale {
  std::array<double, 3> factors{};
};

// 16.16 numbers: L* / 100, and the Y of that grey.
struct BlackPoint {
  int32_t l = 0, y = 0;
};
struct BlackPointScale {
  BlackPoint source, destination;
};

// One for each channel. A single one between grey and a connection space stands for a grey profile: the
// colour becomes its lightness before, or a neutral colour behind it.
using Curves = std::vector<Curve>;

struct CmmStage {
  Space in, out;
  int version;  // major version of the profile it comes from; 2 has a Lab encoding of its own
  std::variant<Matrix, Clut, Curves, Scale, BlackPointScale> work;

  template <class Work>
  const Work* As() const {
    return std::get_if<Work>(&work);
  }
  // Curves that are all tables: what a transform can leave to its rows.
  const Curves* TableCurves() const;
};

// One use of a profile: the tags of its intent, from its device to the connection space or back.
enum class Direction { kToPcs, kFromPcs };
struct Plan {
  const CMM_PROFILE* profile;
  int32_t intent;
  Direction direction;
};

struct StageList {
  std::vector<CmmStage> stages;
  Space in = kNoSpace, out = kNoSpace;  // stages at the ends may name others, with as many channels
  size_t first_plan_stages = 0;
  std::vector<TagFamily> families;  // of each plan
};

// The stages of all plans, in order, and nothing left out: a tag that cannot be read or made, or that doesn't
// fit its neighbours, throws. `options` as in cmm.h: compensates black points, checks gamuts.
StageList BuildStages(std::span<const Plan> plans, uint32_t options = 0);

}  // namespace qxhr::icc
