/*
 * Turns a row of profile uses into one list of stages. BuildStages picks for each plan the family
 * of tags that leads its way, lets a PlanStages append what those tags say, and puts white and
 * black point corrections on the side of the connection space. PlanStages follows the channel
 * count from stage to stage, so Add must be called in the order colours travel, with Finish after
 * the last stage. All plans share one list, and a misfit between stages leaves by an exception.
 */
#include "halftone/icc/stages.h"

#include <algorithm>
#include <cmath>
#include <new>

#include "halftone/icc/black_point.h"
#include "halftone/icc/chain.h"
#include "halftone/icc/error.h"

namespace qxhr::icc {
namespace {

constexpr uint64_t kMostTableBytes = 157'286'400;
constexpr double kFixedOne = 65536;

// The size is counted as if every corner of a cell had its own record beside the values.
void CheckTableSize(size_t inputs, uint64_t values) {
  // Three inputs with 33 nodes each and three outputs make 107811 values: (8 + 3) * 8 + 431244 +
  // 64 = 431396 bytes, against a limit of 150 MiB. Callers ask before they allocate the values.
  if (((uint64_t{1} << inputs) + inputs) * 8 + 4 * values + 64 > kMostTableBytes) throw std::bad_alloc();
}

std::optional<std::array<int32_t, 3>> FindXyz(const CMM_PROFILE& profile, uint32_t signature) {
  const auto tag = profile.Find(signature, {Signature("XYZ ")});
  if (!tag || tag->numbers.size() < 3) return std::nullopt;
  const auto& n = tag->numbers;
  return std::array{static_cast<int32_t>(n[0]), static_cast<int32_t>(n[1]), static_cast<int32_t>(n[2])};
}

// --- Tone curves

CurveFunction FunctionOf(const Tag& para) {
  // The parameters start at index 2 and come in the order g, a, b, c, d, e, f; those the tag
  // doesn't give keep their defaults, so type 0 with g alone is a plain power.
  const int64_t type = para.numbers[0];
  if (type > 4) throw CmmError(CMM_ERR_CURVE);
  CurveFunction function{.type = static_cast<int>(type)};
  double* const parameters[] = {&function.g, &function.a, &function.b, &function.c,
                                &function.d, &function.e, &function.f};
  for (size_t i = 2; i < para.numbers.size(); ++i) *parameters[i - 2] = para.numbers[i] / kFixedOne;
  return function;
}

// Where a rising curve reaches evenly spaced levels, with a fifth more entries than it has itself. Positions
// count from one entry before the first.
std::vector<int32_t> InvertTable(const std::vector<int32_t>& curve) {
  // At least two entries are needed, or levels - 1 is zero; CurveOf passes no fewer. For {0,
  // 32768, 65535} there are 3 levels, and level 32767 is reached just before entry 1: fraction
  // 65534, so (65534 + 65536) / 3 = 43690, two thirds of the scale.
  const int64_t entries = static_cast<int64_t>(curve.size()), levels = entries + entries * 20 / 100;
  std::vector<int32_t> inverse(levels);
  int64_t at = 0;
  for (int64_t i = 0; i < levels; ++i) {
    const int64_t level = i * 0xFFFF / (levels - 1);
    if (level < curve.front()) continue;
    if (level > curve.back()) {
      inverse[i] = 0xFFFF;
      continue;
    }
    while (curve[at] < level) ++at;
    // The search goes on from the last level's place, since levels rise, and ends in time because
    // the level isn't above the last entry. At the first entry there is nothing below, so step is
    // 0 and so is the fraction.
    const int64_t below = curve[at > 0 ? at - 1 : 0], step = curve[at] - below;
    const int64_t fraction = step ? (level - below) * 65536 / step : 0;
    inverse[i] = static_cast<int32_t>(std::min<int64_t>((fraction + at * 65536) / entries, 0xFFFF));
  }
  return inverse;
}

Curve CurveOf(const Tag& tag, CurveMode mode, bool inverse = false) {
  // The first number of a curv is its count of entries. With none the default function, a power of
  // 1, stays; a single one is the exponent in 8.8, and from two on they are a table.
  Curve curve{.kind = Curve::kFunction, .mode = mode, .table = {}, .function = {}};
  if (tag.type == Signature("para")) {
    curve.function = FunctionOf(tag);
  } else if (tag.numbers.size() == 2) {
    const int64_t gamma = tag.numbers[1];
    // The low byte times 257 fills 16 bits: 0x0233 gives 2 + 51 * 257 / 65536, about 2.2.
    curve.function.g = (gamma >> 8) + (gamma & 0xFF) * 257 / kFixedOne;
  } else if (tag.numbers.size() > 2) {
    CheckTableSize(1, tag.numbers.size());
    curve.kind = Curve::kTable;
    curve.table.assign(tag.numbers.begin() + 1, tag.numbers.end());
    if (inverse) curve.table = InvertTable(curve.table);
  }
  // A function is just marked here and has to be inverted when it is evaluated; a table has been
  // turned round above already.
  curve.function.inverse = inverse;
  return curve;
}

// `entries` values a channel, one channel after the other.
Curves LutTables(const ByteReader& tables, int64_t entries, int width, CurveMode mode) {
  const TagNodes values{.grid = {}, .outputs = 1, .width = width, .values = tables};
  Curves curves(values.count() / entries, {.kind = Curve::kTable, .mode = mode, .table = {}, .function = {}});
  uint64_t at = 0;
  for (Curve& curve : curves) {
    for (int64_t i = 0; i < entries; ++i) curve.table.push_back(values[at++]);
  }
  return curves;
}

bool ChangesNothing(const Tag& curve) { return curve.type == Signature("curv") && curve.numbers[0] == 0; }

// --- One profile's stages

class PlanStages {
 public:
  PlanStages(const Plan& plan, std::vector<CmmStage>& stages)
      : profile_(*plan.profile),
        to_pcs_(plan.direction == Direction::kToPcs),
        in_(to_pcs_ ? profile_.data_space() : profile_.pcs()),
        out_(to_pcs_ ? profile_.pcs() : profile_.data_space()),
        channels_(SpaceChannels(in_)),
        stages_(stages) {}

  Space in() const { return in_; }
  Space out() const { return out_; }

  // A stage takes the channels that the one before it gives, or the profile contradicts itself.
  template <class Work>
  void Add(Space in, Space out, Work work) {
    const size_t from = SpaceChannels(in), to = SpaceChannels(out);
    bool fits = from == to && from >= 3;
    if constexpr (std::is_same_v<Work, Clut>)
      fits = work.grid.size() == from && work.outputs == SpaceChannels(out);
    if constexpr (std::is_same_v<Work, Curves>) {
      // A single curve is right only where a grey profile meets its connection space; there the
      // channel count changes from 1 to 3 or back.
      const bool grey_profile = (in == kGrey && IsPcs(out)) || (IsPcs(in) && out == kGrey);
      fits = grey_profile ? work.size() == 1 : from == to && work.size() == from;
    }
    if (!fits || SpaceChannels(in) != channels_) throw BadResource("channels don't fit the colour spaces");
    channels_ = SpaceChannels(out);
    stages_.push_back({in, out, profile_.version(), std::move(work)});
  }
  void Finish() const {
    // Catches a plan whose node table was left out though the channel count has to change, as from
    // four inks to Lab.
    if (channels_ != SpaceChannels(out_)) throw BadResource("channels don't fit the colour spaces");
  }

  void AddMatrixAndCurves() {
    // Towards the connection space the curves come before the matrix; back from it the inverse
    // matrix comes before the inverse curves.
    if (to_pcs_) AddToneCurves();
    Matrix matrix;
    constexpr uint32_t kColorants[] = {Signature("rXYZ"), Signature("gXYZ"), Signature("bXYZ")};
    for (int column = 0; column < 3; ++column) {
      const auto colorant = FindXyz(profile_, kColorants[column]);
      if (!colorant) throw BadResource("colorant missing or unreadable");
      for (int row = 0; row < 3; ++row) matrix.rows[row][column] = (*colorant)[row] / kFixedOne;
    }
    if (to_pcs_) return Add(kRgb, kXyz, matrix);
    matrix.rows = InverseColorants(matrix.rows);
    Add(kXyz, kRgb, matrix);
    AddToneCurves();
  }

  void AddGreyCurve() {
    const Tag tag = profile_.Read(Signature("kTRC"), {Signature("curv"), Signature("para")});
    // One curve passes Add only between grey and a connection space, so an RGB profile that got
    // here by its kTRC is refused.
    Add(in_, out_, Curves{CurveOf(tag, kToneCurve, !to_pcs_)});
  }

  void AddLut(int32_t intent) {
    const uint32_t wanted = LutSignature(intent, to_pcs_);
    const uint32_t first = LutSignature(CMM_INTENT_PERCEPTUAL, to_pcs_);
    if (to_pcs_ && profile_.Has(Signature("grdi"))) AddGreyTable();
    // FamilyOf has found the perceptual tag, so it can stand in where the wanted intent has none.
    const Tag tag = profile_.Read(profile_.Has(wanted) ? wanted : first, kLutTypes);
    const size_t before = stages_.size();
    if (tag.type == Signature("mAB ") || tag.type == Signature("mBA ")) {
      AddLutElements(tag);
    } else {
      AddSimpleLut(tag);
    }
    // A tag whose parts all change nothing still needs a stage to lead from in_ to out_. With the
    // larger of the two counts, spaces that differ in channels fail in Add.
    if (stages_.size() == before) Add(in_, out_, Curves(std::max(channels_, SpaceChannels(out_))));
  }

 private:
  void AddToneCurves() {
    constexpr uint32_t kTags[] = {Signature("rTRC"), Signature("gTRC"), Signature("bTRC")};
    if (std::ranges::none_of(kTags, [&](uint32_t tag) { return profile_.Has(tag); })) return;
    Curves curves;
    for (uint32_t tag : kTags) {
      curves.push_back(
          CurveOf(profile_.Read(tag, {Signature("curv"), Signature("para")}), kToneCurve, !to_pcs_));
    }
    Add(kRgb, kRgb, std::move(curves));
  }

  // To 16 bits behind the point. Colorants in one plane leave no way back: then the white of D50 takes their
  // place.
  static Matrix3 InverseColorants(Matrix3 colorants) {
    constexpr Matrix3 kIdentity = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
    if (colorants == kIdentity) return colorants;
    if (Determinant(colorants) == 0) colorants = {{{kD50[0], 0, 0}, {0, kD50[1], 0}, {0, 0, kD50[2]}}};
    Matrix3 inverse = Inverse(colorants, Determinant(colorants));
    for (auto& row : inverse) {
      // Floor after adding a half rounds to the nearest also below zero: -0.3 is -19660.8, then
      // -19660.3, and becomes -19661.
      for (double& x : row) x = ToInteger(std::floor(x * kFixedOne + 0.5)) / kFixedOne;
    }
    return inverse;
  }

  // One table for the first three channels, ahead of the device's own.
  void AddGreyTable() {
    const Tag tag = profile_.Read(Signature("grdi"), {Signature("grdi")});
    const size_t entries = tag.numbers.size() - 3;
    if (entries == 0) return;
    if (entries == 1) throw BadResource("curve of one point");
    Curve curve{.kind = Curve::kTable, .mode = kToneCurve, .table = {}, .function = {}};
    for (size_t i = 0; i < entries; ++i) {
      curve.table.push_back(static_cast<uint16_t>(tag.numbers[3 + i] * 257));
    }
    // Further channels, such as black, keep the identity: Add wants one curve for each channel.
    Curves curves(channels_);
    std::fill_n(curves.begin(), std::min(channels_, 3), curve);
    Add(in_, in_, std::move(curves));
  }

  // 16.16 numbers: nine factors and, in the newer types, three offsets.
  void AddMatrix(const int64_t* numbers, size_t count, Space space) {
    Matrix matrix;
    for (size_t i = 0; i < count; ++i) {
      (i < 9 ? matrix.rows[i / 3][i % 3] : matrix.offsets[i - 9]) = numbers[i] / kFixedOne;
    }
    const Matrix identity{.rows = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}}, .offsets = {}};
    // The identity adds no stage; 65536 / 65536 is exactly 1, so a plain comparison finds it.
    if (matrix.rows != identity.rows || matrix.offsets != identity.offsets) Add(space, space, matrix);
  }

  void AddNodes(const Tag& tag) {
    const auto nodes = NodesOfTag(tag);
    if (!nodes) return;  // absent, or of unknown precision: colours pass where the channels allow it
    CheckTableSize(nodes->grid.size(), nodes->count());
    Clut clut{.grid = nodes->grid, .outputs = nodes->outputs, .values = std::vector<int32_t>(nodes->count())};
    for (size_t i = 0; i < clut.values.size(); ++i) clut.values[i] = (*nodes)[i];
    Add(in_, out_, std::move(clut));
  }

  void AddSimpleLut(const Tag& tag) {
    const auto& n = tag.numbers;
    const int width = tag.type == Signature("mft1") ? 1 : 2;
    // Three channels are labelled kXyz whatever in_ is: Add compares channel counts alone. With
    // fewer than three it would refuse a matrix, so none is tried.
    if (channels_ >= 3) AddMatrix(&n[4], 9, channels_ == 3 ? kXyz : in_);
    Add(in_, in_, LutTables(tag.children[0].bytes, n[13], width, kLutInput));
    AddNodes(tag);
    Add(out_, out_, LutTables(tag.children[2].bytes, n[14], width, kLutOutput));
  }

  void AddCurves(const Tag& group, Space space) {
    if (std::ranges::all_of(group.children, ChangesNothing)) return;
    Curves curves;
    for (const Tag& curve : group.children) {
      curves.push_back(ChangesNothing(curve) ? Curve{} : CurveOf(curve, kLutInput));
    }
    Add(space, space, std::move(curves));
  }

  void AddLutElements(const Tag& tag) {
    const auto& part = tag.children;
    const auto add_matrix = [&](const Tag& matrix, Space space) {
      if (space == kXyz && !matrix.numbers.empty()) AddMatrix(matrix.numbers.data(), 12, space);
    };
    // Towards the connection space the nodes come before the middle curves and the matrix; back
    // from it the matrix and those curves come first. The matrix counts only beside XYZ.
    AddCurves(part[0], in_);
    if (tag.type == Signature("mAB ")) {
      AddNodes(tag);
      AddCurves(part[2], out_);
      add_matrix(part[3], out_);
    } else {
      add_matrix(part[1], in_);
      AddCurves(part[2], in_);
      AddNodes(tag);
    }
    AddCurves(part[4], out_);
  }

  const CMM_PROFILE& profile_;
  const bool to_pcs_;
  const Space in_, out_;
  int channels_;  // of a colour behind the last stage
  std::vector<CmmStage>& stages_;
};

// --- Between profiles

using White = std::array<int32_t, 3>;  // 16.16
constexpr White kD50White = {63190, 65536, 54061};

White WhiteOf(const CMM_PROFILE& profile) {
  const auto white = FindXyz(profile, Signature("wtpt"));
  // A white with a zero or negative number can't serve as a divisor in ScaleWhite, so D50 takes
  // its place.
  const bool usable = white && std::ranges::all_of(*white, [](int32_t x) { return x > 0; });
  return usable ? *white : kD50White;
}

Scale ScaleWhite(const White& from, const White& to) {
  Scale scale;
  for (int i = 0; i < 3; ++i) {
    scale.factors[i] = ToInteger(static_cast<double>(from[i]) / to[i] * kFixedOne + 0.5) / kFixedOne;
  }
  return scale;
}

// Absolute intent: plans pair up, and the first of a pair that asks for it scales from one white to the
// other. A plan without a partner, or whose partner doesn't ask, has D50 there.
std::optional<Scale> WhiteStage(std::span<const Plan> plans, size_t i) {
  const auto absolute = [&](size_t plan) {
    return plan < plans.size() && plans[plan].intent == CMM_INTENT_ABSOLUTE;
  };
  const auto white = [&](size_t plan) { return absolute(plan) ? WhiteOf(*plans[plan].profile) : kD50White; };
  if (!absolute(i)) return std::nullopt;
  // A lone plan to the device has its white at the far end; the pairing below would put it in
  // front and turn the factors round.
  if (plans.size() == 1 && plans[0].direction == Direction::kFromPcs) return ScaleWhite(kD50White, white(0));
  // Clears the lowest bit: plans 0 and 1 are a pair, then 2 and 3. The second scales only when the
  // first doesn't ask, so no pair is scaled twice.
  const size_t first = i & ~size_t{1};
  if ((i != first && absolute(first)) || white(first) == white(first + 1)) return std::nullopt;
  return ScaleWhite(white(first), white(first + 1));
}

std::optional<BlackPointScale> BlackStage(const Plan& previous, const Plan& plan, TagFamily family) {
  if (family == TagFamily::kGrey || plan.profile->data_space() > kCmyk) return std::nullopt;
  const BlackPointScale scale{SourceBlackPoint(*previous.profile, previous.intent),
                              DestinationBlackPoint(*plan.profile, plan.intent)};
  const auto above_black = [](const BlackPoint& black) { return black.l > 0 || black.y > 0; };
  if (!above_black(scale.source) && !above_black(scale.destination)) return std::nullopt;
  return scale;
}

TagFamily FamilyOf(const CMM_PROFILE& profile, Direction direction) {
  // The order sets the preference: a profile with both a table and colorants goes by its table.
  if (profile.Has(LutSignature(CMM_INTENT_PERCEPTUAL, direction == Direction::kToPcs)))
    return TagFamily::kLut;
  if (profile.Has(Signature("rXYZ")) && profile.Has(Signature("gXYZ")) && profile.Has(Signature("bXYZ"))) {
    return TagFamily::kMatrix;
  }
  if (profile.Has(Signature("kTRC"))) return TagFamily::kGrey;
  throw BadResource("no tags lead that way");
}

}  // namespace

double Determinant(const Matrix3& m) {
  return m[0][0] * (m[1][1] * m[2][2] - m[1][2] * m[2][1]) +
         m[0][1] * (m[1][2] * m[2][0] - m[1][0] * m[2][2]) +
         m[0][2] * (m[1][0] * m[2][1] - m[1][1] * m[2][0]);
}

Matrix3 Inverse(const Matrix3& m, double determinant) {
  Matrix3 inverse;
  for (int i = 0; i < 3; ++i) {
    // Going round the indices cyclically gives each cofactor its sign without a separate factor,
    // and writing to [j][i] transposes. The determinant mustn't be 0; InverseColorants replaces
    // such colorants first.
    const int r = (i + 1) % 3, s = (i + 2) % 3;
    for (int j = 0; j < 3; ++j) {
      const int c = (j + 1) % 3, d = (j + 2) % 3;
      inverse[j][i] = (m[r][c] * m[s][d] - m[r][d] * m[s][c]) / determinant;
    }
  }
  return inverse;
}

const Curves* CmmStage::TableCurves() const {
  const auto* curves = As<Curves>();
  const auto is_table = [](const Curve& curve) { return curve.kind == Curve::kTable; };
  return curves && std::ranges::all_of(*curves, is_table) ? curves : nullptr;
}

StageList BuildStages(std::span<const Plan> plans, uint32_t options) {
  StageList list;
  for (size_t i = 0; i < plans.size(); ++i) {
    const Plan& plan = plans[i];
    const Plan& previous = plans[i > 0 ? i - 1 : 0];
    const bool to_pcs = plan.direction == Direction::kToPcs;
    const TagFamily family = FamilyOf(*plan.profile, plan.direction);
    // Called for its exception; at i = 0 previous is the plan itself, which must then lead both
    // ways.
    if (!to_pcs) FamilyOf(*previous.profile, Direction::kToPcs);  // or its colours mean nothing here

    PlanStages stages(plan, list.stages);
    if (i == 0) list.in = stages.in();
    if (i > 0 && !SpacesMeet(list.out, stages.in())) throw BadResource("profiles without a common space");
    list.out = stages.out();

    // A gamut check ends where the last profile's own white counts.
    const bool round_trip_end = (options & CMM_OPTION_GAMUT_CHECK) && i + 1 == plans.size();
    const auto white = round_trip_end ? std::nullopt : WhiteStage(plans, i);
    // White scales go on the side of the connection space: ahead of the tags here, behind them for
    // a plan that leads to it.
    if (white && !to_pcs) stages.Add(kXyz, kXyz, *white);
    if (!to_pcs && (options & CMM_OPTION_BLACK_POINT)) {
      if (const auto black = BlackStage(previous, plan, family)) stages.Add(stages.in(), stages.in(), *black);
    }
    switch (family) {
      case TagFamily::kLut:
        stages.AddLut(plan.intent);
        break;
      case TagFamily::kMatrix:
        stages.AddMatrixAndCurves();
        break;
      default:
        stages.AddGreyCurve();
    }
    if (white && to_pcs) stages.Add(kXyz, kXyz, *white);
    stages.Finish();
    list.families.push_back(family);
    // Marks where the first profile's stages end, the colour a gamut check compares with.
    if (i == 0) list.first_plan_stages = list.stages.size();
  }
  return list;
}

}  // namespace qxhr::icc
