/*
 * Plans which way each profile is used, has the stages for that plan built, then either keeps them
 * for rows to follow or samples them into a table. The curves left to rows are settled after the
 * spaces at both ends and the kind of step, as they depend on both. For two joined CMYK profiles
 * JoinFourInk corrects the finished table afterwards, with ink maxima that SampleStep found while
 * it still had the stages.
 */
#include "halftone/icc/transform.h"

#include <algorithm>

#include "halftone/icc/error.h"
#include "halftone/icc/four_inks.h"

namespace qxhr::icc {
namespace {

// Every profile leads to the connection space and on from there; the first is entered at its device, the last
// one left there. A gamut check adds the way back from the last one.
std::vector<Plan> PlanProfiles(std::span<const CMM_PROFILE_REF> refs, int32_t flags) {
  const bool gamut_check = flags & CMM_OPTION_GAMUT_CHECK;
  std::vector<Plan> plans;
  for (size_t i = 0; i < refs.size(); ++i) {
    const bool first = i == 0, last = i + 1 == refs.size();
    const CMM_PROFILE& profile = *refs[i].profile;
    const DeviceClass kind = profile.device_class();
    const bool link = kind == DeviceClass::kLink, abstract = kind == DeviceClass::kAbstract;
    if ((gamut_check && (link || abstract || kind == DeviceClass::kSpace)) || (link && !first)) {
      throw CmmError(CMM_ERR_CLASS);
    }
    if (link || abstract) {
      const size_t times = abstract && !first && !last ? 2 : 1;
      // The caller's intent is not used for links and abstract profiles.
      plans.insert(plans.end(), times, {&profile, CMM_INTENT_PERCEPTUAL, Direction::kToPcs});
      continue;
    }
    // Two device profiles A and B give A to the connection space, then B from it; a gamut check
    // adds B back to it. A profile between two others gets both ways. A single one goes to the
    // connection space, or with CMM_OPTION_FROM_PCS only from it.
    const bool from_pcs = !first || (flags & CMM_OPTION_FROM_PCS) || (last && gamut_check);
    const bool to_pcs = !last || gamut_check || !from_pcs;
    if (from_pcs) plans.push_back({&profile, refs[i].intent, Direction::kFromPcs});
    if (to_pcs) plans.push_back({&profile, refs[i].intent, Direction::kToPcs});
  }
  return plans;
}

Space InputSpace(std::span<const CMM_PROFILE_REF> refs, int32_t flags) {
  const CMM_PROFILE& first = *refs.front().profile;
  // Goes before the other tests: PlanProfiles enters a lone profile from the connection space
  // here, so its device space would be the wrong end.
  if (refs.size() == 1 && (flags & CMM_OPTION_GAMUT_CHECK)) return kLab;
  if (flags & CMM_OPTION_FROM_PCS) return flags & CMM_OPTION_LAB ? kLab : first.pcs();
  return first.data_space();
}

Space OutputSpace(std::span<const CMM_PROFILE_REF> refs, int32_t flags) {
  const CMM_PROFILE& last = *refs.back().profile;
  if (flags & CMM_OPTION_GAMUT_CHECK) return kGrey;
  if ((flags & CMM_OPTION_TO_PCS) && (flags & CMM_OPTION_LAB)) return kLab;
  return refs.size() == 1 && !(flags & CMM_OPTION_FROM_PCS) ? last.pcs() : last.data_space();
}

// Which lists rows can follow without a table, at any quality but "exact".
StepKind KindOf(const StageList& list) {
  if (list.families.size() > 2) return StepKind::kTable;
  if (list.families.front() == TagFamily::kGrey && list.stages.front().in == kGrey) return StepKind::kGrey;
  const bool curves_and_matrices = std::ranges::all_of(
      list.stages, [](const CmmStage& stage) { return stage.As<Matrix>() || stage.As<Curves>(); });
  // Families alone do not decide: one stage that is neither Matrix nor Curves sends a pair of
  // matrix profiles to a table too.
  const bool matrix_profiles =
      std::ranges::count(list.families, TagFamily::kMatrix) == std::ssize(list.families);
  return matrix_profiles && curves_and_matrices ? StepKind::kMatrix : StepKind::kTable;
}

// Nodes along every input.
int32_t GridCount(int32_t quality, int32_t flags, std::span<const CmmStage> stages) {
  int32_t finest = 17;
  for (const CmmStage& stage : stages) {
    if (const auto* clut = stage.As<Clut>()) finest = std::max(finest, std::ranges::max(clut->grid));
  }
  // With the start value this keeps the count within 17 to 65: a largest Clut grid of 9 gives 17,
  // one of 33 stays, one of 129 gives 65.
  finest = std::min(finest, 65);

  const bool inks = stages.front().in == kCmyk;
  enum Column { kGamutCheck, kOneSided, kFromInks, kOther };
  const Column column = flags & CMM_OPTION_GAMUT_CHECK ? kGamutCheck
                        : flags & CMM_OPTION_ONE_SIDED ? kOneSided
                        : inks                         ? kFromInks
                                                       : kOther;
  // One row for each quality, 0 to 4. CMYK input gets fewer nodes, as its table grows with the
  // fourth power: at quality 2 with `finest` at 33 it takes 17^4 = 83,521 nodes, where 33^4 would
  // be 1,185,921.
  const int32_t nodes[5][4] = {
      {17, inks ? 9 : 17, 9, 17},
      {33, 17, 9, 17},
      {66, finest, 17, std::min(finest, 33)},
      {},  // exact: no table
      {66, finest, finest, finest},
  };
  return nodes[quality][column];
}

// No row reads tables with 2 inputs, or with more than 4.
bool RowsRead(int inputs) { return inputs == 1 || inputs == 3 || inputs == 4; }

// Whether rows can apply a stage's curves in its place: they take tables, one for each of the caller's
// samples.
bool SuitRows(const CmmStage& stage, Space end, Space callers) {
  const Curves* curves = stage.TableCurves();
  // Rows hold Lab samples while this end of the stages is in XYZ, so the curves would meet the
  // wrong numbers.
  const bool converts = callers == kLab && end == kXyz;
  return curves && !converts && std::ssize(*curves) == SpaceChannels(end);
}

using CurveSet = std::unique_ptr<CMM_CURVE_SET>;

// For the rows to apply at one end: the stage's own curves, where the table goes without them, or such as
// change nothing.
CurveSet CurvesOf(const CmmStage& stage, Space end, bool left_out_of_table) {
  auto set = std::make_unique<CMM_CURVE_SET>();
  // May be true only where SuitRows accepted the stage, since the Curves are taken without a test.
  if (left_out_of_table) {
    set->curves = *stage.As<Curves>();
    return set;
  }
  Curve identity{.kind = Curve::kTable, .mode = kToneCurve, .table = {}, .function = {}};
  // 257 * i spreads a byte over the 16-bit range: 255 becomes 65535.
  for (int32_t i = 0; i < 256; ++i) identity.table.push_back(257 * i);
  set->curves.assign(SpaceChannels(end), identity);
  return set;
}

// A coarse table is read onto a finer grid.
constexpr int32_t kRefinedNodes = 33;

TransformStep SampleStep(const Transform& transform, std::span<const CmmStage> stages,
                         size_t first_plan_stages, const ChainUse& use, bool four_inks) {
  const int32_t flags = transform.options.flags, quality = transform.quality;
  const Space in = stages.front().in, out = stages.back().out;
  const int inputs = SpaceChannels(in);
  GridRequest request{.grid = std::vector<int32_t>(inputs, GridCount(quality, flags, stages)),
                      .positions = {}};
  request.neutral_greys = (quality == 2 || quality == 4) && !(flags & CMM_OPTION_KEEP_GREYS);
  request.first_plan_stages = first_plan_stages;
  request.vertex_ramps = four_inks && (flags & CMM_OPTION_BLACK) && in == kCmyk && out == kCmyk;
  if (quality != 0 && in == kRgb && out == kRgb) PlaceGridByResponse(request, stages);

  TransformStep step;
  // Leaves the table without values: no row would read them, and six inputs at 17 nodes would
  // already make 24,137,569 nodes.
  if (!RowsRead(inputs)) {
    step.table.grid = request.grid;
    step.table.in_space = in;
    step.table.out_space = transform.out_space;
    step.table.outputs = SpaceChannels(transform.out_space);
    return step;
  }
  step.table = SampleStages(request, stages, use);
  if (request.vertex_ramps) step.ink_max = FindInkMax(stages);
  if (quality == 0) {
    // The stages themselves run for few nodes, for CMYK 9^4 = 6,561. The second sampling reads
    // that coarse table as its one stage. It gets no ChainUse, since the first has already dealt
    // with the ends and the curves left to rows.
    const Space table_in = step.table.in_space, table_out = step.table.out_space;
    const CmmStage coarse{table_in, table_out, transform.lab_encoding, static_cast<Clut&&>(step.table)};
    step.table =
        SampleStages({.grid = std::vector<int32_t>(inputs, kRefinedNodes), .positions = {}}, {&coarse, 1});
  }
  return step;
}

}  // namespace

ChainUse Transform::Use() const {
  const bool gamut_check = options.flags & CMM_OPTION_GAMUT_CHECK;
  return {.in = in_space, .out = out_space, .gamut_check = gamut_check};
}

std::unique_ptr<Transform> BuildTransform(std::span<CMM_PROFILE_REF> refs, int32_t quality,
                                          const CMM_TRANSFORM_OPTIONS& options) {
  const int32_t flags = options.flags;
  const bool single = refs.size() == 1, gamut_check = flags & CMM_OPTION_GAMUT_CHECK, exact = quality == 3;
  // Has to come before PlanProfiles, which copies the intent into the plans.
  if (single && !(flags & CMM_OPTION_ONE_SIDED) && refs[0].intent == CMM_INTENT_ABSOLUTE) {
    refs[0].intent = CMM_INTENT_RELATIVE;
  }
  StageList list = BuildStages(PlanProfiles(refs, flags), flags);
  if (exact && gamut_check) throw CmmError(CMM_ERR_PARAM);

  auto transform = std::make_unique<Transform>();
  transform->options = options;
  // SampleStep reads this and not the argument, so three or more profiles never go through the
  // coarse table.
  transform->quality = quality == 0 && refs.size() > 2 ? 1 : quality;
  transform->lab_encoding = refs.back().profile->version();
  transform->in_space = InputSpace(refs, flags);
  transform->out_space = OutputSpace(refs, flags);
  // A gamut check gives one grey channel whatever space the stages end in, so its output is not
  // compared.
  if (!SpacesMeet(transform->in_space, list.in) ||
      (!gamut_check && !SpacesMeet(list.out, transform->out_space))) {
    throw BadResource("a device link that is to be turned");
  }

  const StepKind kind = exact ? StepKind::kExact : gamut_check ? StepKind::kTable : KindOf(list);
  const bool four_inks = refs.size() == 2 && (flags & CMM_OPTION_FOUR_INK);
  // Joined CMYK profiles keep their curves inside the table, as JoinFourInk works on it
  // afterwards.
  const bool own_curves = kind == StepKind::kTable && !four_inks;
  const CmmStage &begin = list.stages.front(), &end = list.stages.back();
  ChainUse use = transform->Use();
  CurveSet input_curves, output_curves;
  if (!exact && (flags & CMM_OPTION_INPUT_CURVES)) {
    use.pass_first_curves = own_curves && SuitRows(begin, begin.in, use.in);
    input_curves = CurvesOf(begin, begin.in, use.pass_first_curves);
  }
  if (!exact && (flags & CMM_OPTION_OUTPUT_CURVES)) {
    // With a single stage both ends are the same curves. Once left to the input, they must not be
    // applied again at the output.
    const bool taken = use.pass_first_curves && &begin == &end;
    use.pass_last_curves = own_curves && !taken && SuitRows(end, end.out, use.out);
    output_curves = CurvesOf(end, end.out, use.pass_last_curves);
  }

  if (kind == StepKind::kTable) {
    transform->steps.push_back(
        SampleStep(*transform, list.stages, single ? 0 : list.first_plan_stages, use, four_inks));
  } else {
    // Takes the stages out of `list`, so `begin` and `end` must not be used after this. The curve
    // sets hold copies.
    transform->steps.push_back({.kind = kind, .table = {}, .ink_max = {}, .stages = std::move(list.stages)});
  }
  // Released last, so that an exception above still frees both sets. A set that was not made stays
  // null.
  transform->inputCurves = input_curves.release();
  transform->outputCurves = output_curves.release();
  return transform;
}

void JoinFourInk(Transform& link, FourInkExtras extra) {
  const int32_t flags = link.options.flags;
  TransformStep& step = link.steps.front();
  SampledTable& output = extra.output_to_pcs->steps.front().table;
  // Comes before the check, which accepts only a Lab table. If that throws, `link` is still
  // unchanged and `extra` frees what it holds.
  ConvertToLab(output, extra.output_to_pcs->lab_encoding);
  if (output.in_space != kCmyk || output.out_space != kLab || step.table.in_space != kCmyk ||
      step.table.out_space != kCmyk) {
    throw CmmError(CMM_ERR_PARAM);
  }
  constexpr int32_t kAsRamp = 1;
  if (flags & CMM_OPTION_BLACK) {
    if (link.options.combineMode == kAsRamp) {
      ReplaceGreyByBlack(step.table, step.ink_max);
    } else {
      PreserveBlack(output, step.table, step.ink_max);
    }
  }
  for (int ink = 0; ink < 3; ++ink) {
    // The shift needs the flags for the next two inks to be the bits right above the one for cyan.
    if (flags & (CMM_OPTION_PURE_CYAN << ink)) KeepInkPure(ink, step.table);
  }
  link.outputToPcs = extra.output_to_pcs.release();
  // Without black correction the two exact transforms are freed with `extra` on return.
  if (flags & CMM_OPTION_BLACK) {
    link.exactOutputToPcs = extra.exact_output_to_pcs.release();
    link.exactLink = extra.exact_link.release();
  }
}

}  // namespace qxhr::icc
