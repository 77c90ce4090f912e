/*
 * Turns a job's colour resource into the tables its kernels read. BuildResourceSet settles the
 * form of the duty values, then lets lut_kind choose between a grey table and a separation table,
 * and adds screens and dot levels. Separation tables are shared between jobs through a cache;
 * TableBuilder makes one by loading the resource into a work table, adjusting that in place and
 * regridding it. Ink is held as levels 0 to 255 for 8-bit planes and as amounts up to 65280 for
 * 16-bit ones, with InkCurves leading from one to the other. Data that fails a check ends the
 * build through Refuse.
 */
#include "halftone/engine/colour_setup.h"

#include <algorithm>

#include "common/shared_tables.h"
#include "halftone/engine/colour_adjust.h"
#include "halftone/engine/duty.h"
#include "halftone/engine/error.h"
#include "halftone/engine/grid.h"
#include "halftone/engine/white_print.h"

namespace qxhr {

namespace {

// Codes handed to Refuse. kSepLutFailed stands for many different checks, from a node count out of
// range to a badly ordered position list, so the code alone does not tell which one failed.
enum ColorSetupError : int32_t {
  kBadDuty = 710010,
  kBadDutyFactor = 710011,
  kSepLutFailed = 710032,
  kGreyLutFailed = 710033,
  kNoDoubleGammaAt0 = 720001,
  kNoDoubleGammaAt255 = 720002,
  kOtherDimensions = 720003,
  kOtherGridSize = 1010004,
};

// 32 steps to a level, so that the inverse curve can name places between two levels.
constexpr int32_t kFullInk = 8160;  // levels x 32
// The other non-zero kinds are numbers of input dimensions and are passed on as such.
constexpr int32_t kGreyLutKind = 17;
constexpr size_t kMaxListedNodes = 64;

// ---- Double gamma

// Amount (65280 = full) of an ink level x / 32; the gamma runs from `at_0` in the lights to `at_255`.
int64_t DoubleGammaCurve(const DoubleGamma& gamma, int64_t x) {
  // The difference of the gammas fades with the square of the rest, so at_255 alone counts at full
  // ink. With 300 and 100 at x = 4080 the divisor is 4080 + 8160 = 12240 and the amount 21760,
  // where an even 100 gives 32640.
  const int64_t rest = kFullInk - x;
  return x * kFullAmount /
         ((gamma.at_0 - gamma.at_255) * rest / 100 * rest / kFullInk +
          int64_t{gamma.at_255} * kFullInk / 100);
}

InkCurves BuildInkCurves(const DoubleGamma& gamma) {
  // A gamma of 0 would make the divisor of the curve zero: at_0 at no ink, at_255 at full ink.
  if (gamma.at_0 < 1) Refuse(kNoDoubleGammaAt0);
  if (gamma.at_255 < 1) Refuse(kNoDoubleGammaAt255);
  InkCurves curves;
  for (int32_t i = 0; i < 256; ++i)
    curves.gradation[i] = static_cast<int32_t>(DoubleGammaCurve(gamma, 32 * i));
  const int64_t full = DoubleGammaCurve(gamma, kFullInk);
  // inverse[k] is the first place whose amount reaches k * 256. The targets never fall, so x runs
  // through the curve once without going back. Capping them at the full amount ends the search at
  // 8160 even where a gamma above 100 keeps the curve below 65280. With 100 and 100 the curve is
  // 8x, so inverse[1] is 32.
  int32_t x = 0;
  for (int32_t k = 0; k < 256; ++k) {
    while (DoubleGammaCurve(gamma, x) < std::min<int64_t>(k * 256, full)) ++x;
    curves.inverse[k] = x;
  }
  curves.inverse[256] = curves.inverse[255];
  return curves;
}

// ---- Loading a table

template <class Sample>
class TableBuilder {
 public:
  TableBuilder(const SepLutInputs& inputs, const ColorLutRecord& record)
      : inputs_(inputs),
        record_(record),
        codes_(inputs.planes),
        white_print_(WhitePrintOf(inputs.w_print_output)),
        monochrome_(inputs.is_monochrome()) {}

  // The order matters: curves before loading, because Amount reads them; adjustments and duty
  // before regridding, so that the new nodes carry them; and TakeGrid after regridding, because it
  // may move the work table's nodes away.
  std::shared_ptr<const SharedSepLut> Build() {
    auto table = std::make_shared<SharedSepLut>();
    table->double_gamma = monochrome_ ? record_.mono_gamma : record_.colour_gamma;
    if (record_.format == 1) {
      curves_ = BuildInkCurves(table->double_gamma);
    } else if (sizeof(Sample) == 1 || table->double_gamma != DoubleGamma{100, 100}) {
      Refuse(kSepLutFailed);  // 16-bit tables hold amounts already
    }
    monochrome_ ? LoadCurve() : LoadGrid();
    std::optional<DirectLutWork> direct;
    if (!monochrome_) direct = LoadDirect();
    // A one-ink curve passes as three dimensions, since LoadCurve spreads it over an RGB table.
    if (work_.dimensions != inputs_.dimensions) Refuse(kOtherDimensions);

    // Points into the local optional, so the adjustments change the direct table in place and
    // RegridLut sees the result.
    DirectLutWork* const grey_axis = direct ? &*direct : nullptr;
    AdjustLutWork(inputs_, work_, grey_axis);
    ApplyDutyFactor(inputs_, work_, grey_axis);

    const AxisMap source_map = BuildAxisCoordTable<Sample>(work_.positions);
    table->positions = NodePositions();
    // Mode kModeSlut with table type 0 gets no nodes: node_table stays unset and has_direct false,
    // while positions and grid are still filled.
    if (inputs_.mode != kModeSlut || inputs_.slut_table_type != 0) {
      table->nodes = RegridLut(work_, grey_axis, curves_, source_map, table->positions);
      // Points into the vector of the same object, so it holds only while this SharedSepLut lives
      // and its nodes are not resized.
      table->lut.node_table = table->nodes.data();
      table->has_direct = direct.has_value();
    }
    if (inputs_.mode != kModeHalftone) table->grid = TakeGrid(source_map);
    table->lut.axis_map = BuildAxisCoordTableFine<Sample>(table->positions);
    table->lut.gradation = curves_.gradation;
    table->lut.inverse_gradation = curves_.inverse;
    return table;
  }

 private:
  // A value of the resource as this table holds it.
  Sample Value(const ByteReader& data, uint64_t index) const {
    // Build lets format 2 through for 16-bit planes only, so the cast drops nothing.
    if (record_.format == 2) return static_cast<Sample>(data.U16(2 * index));
    const uint8_t value = data.U8(index);
    if constexpr (sizeof(Sample) == 1) return value;
    return Amount(value);
  }
  uint16_t Amount(int32_t level) const {
    // The gradation passes 65280 when at_255 is below 100. At 99 for both gammas level 255 gives
    // 65942, which would wrap to 406 in 16 bits without the limit.
    return static_cast<uint16_t>(std::min(static_cast<uint32_t>(curves_.gradation[level]), kFullAmount));
  }

  // Positions of a resource's axis in this table's units; `from_bytes` when the axis holds 8-bit values.
  std::vector<int32_t> Axis(std::vector<int32_t> values, bool from_bytes) const {
    if (from_bytes)
      for (int32_t& value : values) value *= Width<Sample>::kStep;
    return values;
  }

  void StartWork(const LutTable& part, int32_t dimensions) {
    // Checked before the node count is raised to the power of the dimensions, which keeps the size
    // below within bounds.
    if (record_.gamma < 50 || record_.gamma > 300 || part.nodes < 2 || part.nodes > kMaxGridNodes)
      Refuse(kSepLutFailed);
    work_.positions = Axis(part.axis, record_.format == 1);
    work_.dimensions = dimensions;
    work_.ink_codes = codes_;
    work_.gamma = record_.gamma;
    size_t nodes = 1;
    for (int32_t i = 0; i < dimensions; ++i) nodes *= static_cast<size_t>(part.nodes);
    // The new values are zero. Inks that the table does not supply, and nodes off the grey axis of
    // a one-ink table, rely on that and are never written.
    work_.nodes.resize(nodes * codes_.size());
  }

  void LoadGrid() {
    // The inks must agree in order as well as in number, because values are copied by index.
    if (!record_.grid || codes_.empty() || record_.grid->ink_codes != codes_) Refuse(kSepLutFailed);
    const LutTable& grid = *record_.grid;
    StartWork(grid, grid.inputs);
    if (!white_print_.blank_on_paper) work_.paper_off = CodeIndex(codes_, kBlankInk);
    // The stride of the resource may differ from the number of inks, so source and work table are
    // indexed apart.
    const size_t inks = codes_.size(), stride = static_cast<size_t>(grid.stride);
    for (size_t node = 0; node < work_.nodes.size() / inks; ++node)
      for (size_t i = 0; i < inks; ++i)
        if (white_print_.TakesFromTable(codes_[i]))
          work_.nodes[node * inks + i] = Value(grid.data, node * stride + i);
  }

  // One black ink: its curve stands on the grey axis of an otherwise empty RGB table.
  void LoadCurve() {
    if (!record_.curve || record_.curve->inputs != 1 || record_.curve->stride != 1 ||
        codes_ != std::vector<int32_t>{0})
      Refuse(kSepLutFailed);
    const LutTable& curve = *record_.curve;
    StartWork(curve, 3);
    const auto n = static_cast<size_t>(curve.nodes);
    // Node (i, i, i) lies at i * (n * n + n + 1). With 17 nodes the factor is 307, and the last
    // one, 16 * 307 = 4912, is the end of the 4913 nodes.
    for (size_t i = 0; i < n; ++i) work_.nodes[i * (n * n + n + 1)] = Value(curve.data, i * curve.stride);
  }

  // Nothing when the resource has no such table or the job's colour adjustments rule it out.
  std::optional<DirectLutWork> LoadDirect() const {
    const OZR_CPR_COLOR_ADJ& adjust = inputs_.color_adj;
    // These cases come before the checks below, so a malformed direct table is refused only when
    // it would be used.
    if (!record_.direct || inputs_.intent_type == 4 || adjust.r_strength != 0 || adjust.g_strength != 0 ||
        adjust.b_strength != 0)
      return std::nullopt;
    const DirectTable& source = *record_.direct;
    if (source.ink_codes != codes_ || source.inputs != 1 || source.rows < 2 || source.rows > 64 ||
        (source.value_max != kFullAmount && source.value_max != 255) || source.gamma < 50 ||
        source.gamma > 300)
      Refuse(kSepLutFailed);
    DirectLutWork direct;
    direct.positions = Axis(source.axis, true);
    direct.gamma = source.gamma;
    for (int32_t row = 0; row < source.rows; ++row)
      for (size_t i = 0; i < codes_.size(); ++i) {
        // Values take 16 bits here even when they are 8-bit levels.
        int32_t value = source.data.U16(2 * (static_cast<uint64_t>(row) * source.stride + i));
        if (record_.format == 1) {
          // Must precede Amount, which uses the value as an index into the 256 levels of the
          // gradation.
          if (value > 255) Refuse(kSepLutFailed);
          if (sizeof(Sample) == 2) value = Amount(value);
        }
        // An ink that is left out still gets its zero, which keeps a row at one value per ink.
        direct.rows.push_back(white_print_.TakesFromTable(codes_[i]) ? value : 0);
      }
    return direct;
  }

  // Leaves the work table without nodes.
  ResourceGrid TakeGrid(const AxisMap& source_map) {
    ResourceGrid grid{work_.dimensions, static_cast<int32_t>(work_.positions.size()), {}, source_map};
    if constexpr (sizeof(Sample) == 2)
      grid.values = std::move(work_.nodes);
    else
      grid.values.assign(work_.nodes.begin(), work_.nodes.end());
    return grid;
  }

  // Where the working grid's nodes lie: as the resource lists them, else the engine's own. The kernels are
  // built for one number of nodes.
  std::vector<int32_t> NodePositions() const {
    // kModeHalftone demands exactly grid_size positions; the other modes take any list up to 64.
    const std::vector<int32_t>& listed = inputs_.node_positions;
    if (listed.empty()) return InitGridAxisTable(inputs_.dimensions, inputs_.grid_size, Width<Sample>::kStep);
    if (inputs_.mode == kModeHalftone ? listed.size() != static_cast<size_t>(inputs_.grid_size)
                                      : listed.size() > kMaxListedNodes)
      Refuse(kOtherGridSize);
    // 8-bit lists may repeat a position; 16-bit ones leave at least one input between two nodes.
    const bool bytes = record_.format == 1;
    // The loop stops at the first bad entry, so the sum with least_step is only formed from a
    // position already known to be at most top. The range is also settled before Axis multiplies
    // the values.
    const int32_t top = bytes ? 255 : Width<uint16_t>::kTop, least_step = bytes ? 0 : 256;
    bool good = listed.front() == 0 && listed.back() == top;
    for (size_t i = 1; good && i < listed.size(); ++i)
      good = listed[i] >= listed[i - 1] + least_step && listed[i] <= top;
    if (!good) Refuse(kSepLutFailed);
    return Axis(listed, bytes);
  }

  const SepLutInputs& inputs_;
  const ColorLutRecord& record_;
  const std::vector<int32_t>& codes_;
  const WhitePrint& white_print_;
  bool monochrome_;
  InkCurves curves_;
  LutWorkTable<Sample> work_;
};

std::shared_ptr<const SharedSepLut> BuildSepLut(const EngineJob& job, const ColorLutRecord& record,
                                                bool adjust, int32_t dimensions, int32_t grid_size) {
  // The key is the inputs together with the bytes of the resource. Whatever the build depends on
  // must show in one of them, or jobs that differ in it would be given the same table.
  static SharedTables<SharedSepLut, SepLutInputs> tables;
  const SepLutInputs inputs = {.mode = job.mode,
                               .dimensions = dimensions,
                               .grid_size = grid_size,
                               .ink_element = job.setting.InkElement,
                               .slut_table_type = job.setting.SlutTableType,
                               .output_type = job.halftone.output_type,
                               .intent_type = job.halftone.intent_type,
                               .w_print_output = job.params.w_print_output,
                               .color_adj = job.color_adj,
                               .adjusts = adjust,
                               .duty = job.option_duty,
                               .set_kind = job.ink_set.set_kind,
                               .planes = job.ink_set.plane_list,
                               .node_positions = record.node_positions};
  return tables.Get(inputs, record.container.Bytes(0, record.container.size()), [&] {
    return inputs.ink_element == 1 ? TableBuilder<uint8_t>(inputs, record).Build()
                                   : TableBuilder<uint16_t>(inputs, record).Build();
  });
}

GreyLut BuildGreyLut(const EngineJob& job, const ColorLutRecord& record, bool adjust) {
  if (!record.mono_tone) Refuse(kGreyLutFailed);
  const MonoToneTable& source = *record.mono_tone;
  // A listed grid must have one position per grey level here, since the grey table has one row for
  // each.
  if (job.mode == kModeHalftone && !record.node_positions.empty() && record.node_positions.size() != kLevels)
    Refuse(kOtherGridSize);
  if (source.ink_codes != job.ink_set.plane_list || source.value_max != kFullAmount || source.rows != kLevels)
    Refuse(kGreyLutFailed);
  GreyLut table;
  table.inks = source.ink_codes.size();
  // Drops the padding of the source's stride: ink i of level v ends up at v * inks + i.
  for (uint64_t row = 0; row < kLevels; ++row)
    for (uint64_t ink = 0; ink < table.inks; ++ink)
      table.rows.push_back(source.data.U16(2 * (row * source.stride + ink)));
  if (adjust) AdjustMonoPhoto(job, source, table);
  return table;
}

// True when the duty values are percentages per ink.
bool CheckDutyTables(const EngineJob& job) {
  const DutyValues& duty = job.params.multi_duty;
  // Tried first, so values that would fit both forms count as per ink. Without inks this is true.
  if (std::all_of(duty.begin(), duty.begin() + job.ink_set.ink_list.size(),
                  [](int32_t value) { return value >= 0 && value <= 4096; }))
    return true;
  switch (CheckDutyFactorMode(duty)) {
    case DutyForm::kFactor:
      return false;
    case DutyForm::kBadFactor:
      Refuse(kBadDutyFactor);
    default:
      Refuse(kBadDuty);
  }
}

template <class Sample>
std::vector<uint16_t> UnpackNodesOf(const std::vector<uint32_t>& nodes, size_t inks) {
  std::vector<uint16_t> values;
  values.reserve(nodes.size() / Width<Sample>::WordsPerNode(inks) * inks);
  // A node fills whole words, so unused places in its last word are skipped and not handed out as
  // inks.
  for (size_t node = 0; node < nodes.size(); node += Width<Sample>::WordsPerNode(inks))
    for (size_t i = 0; i < inks; ++i) values.push_back(Width<Sample>::Unpack(&nodes[node], i));
  return values;
}

}  // namespace

std::vector<uint16_t> UnpackNodes(const SharedSepLut& table, size_t inks, int32_t ink_element) {
  return ink_element == 1 ? UnpackNodesOf<uint8_t>(table.nodes, inks)
                          : UnpackNodesOf<uint16_t>(table.nodes, inks);
}

std::vector<int32_t> PlacesOnResourceGrid(const SharedSepLut& table, const OZR_CPR_JOB_SETTING& setting) {
  // Filled only for modes other than kModeHalftone, so the table must come from one of those.
  const AxisMap& map = table.grid.source_map;
  const bool bytes = setting.InkElement == 1;
  std::vector<int32_t> inputs = table.positions;
  if (setting.GridTableType != 0) {
    inputs.clear();
    for (int32_t i = 0; i < 256; ++i) inputs.push_back(i * (bytes ? 1 : 256));
  }
  for (int32_t& place : inputs) {
    if (bytes) {
      // The map keeps 7 bits of fraction; they move to a byte of their own. Node 5 and a half is 5
      // * 128 + 64 = 704 and becomes 0x540.
      place = map[place] >> 7 << 8 | (map[place] & 0x7F);
    } else {
      // The map has an entry per level, so the low byte of the position interpolates between two
      // of them. At level 255 both are the same entry and nothing is added.
      const int32_t level = place >> 8, next = std::min(level + 1, 255);
      place = map[level] + ((map[next] - map[level]) * (place & 255) >> 8);
    }
  }
  return inputs;
}

OzrResourceSet BuildResourceSet(const EngineJob& job, const HalftoneContext& context, int32_t lut_kind,
                                int32_t grid_size) {
  const bool duty_per_ink = CheckDutyTables(job);
  const bool adjust = context.corrections.adjust;
  const ColorLutRecord& record = context.lut;
  OzrResourceSet set;
  set.job_gamma = context.selection.double_gamma;
  // Applies to grey jobs too, although their table does not use this gamma.
  if (set.job_gamma.at_0 == 0 || set.job_gamma.at_255 == 0) Refuse(kSepLutFailed);
  if (lut_kind == kGreyLutKind) {
    set.grey = BuildGreyLut(job, record, adjust);
  } else if (lut_kind != 0) {
    set.colors = BuildSepLut(job, record, adjust, lut_kind, grid_size);
    // The copy can be changed without touching the shared table, but its node_table still points
    // into the nodes of colors, which must therefore live as long.
    set.lut = set.colors->lut;
  }
  if (job.mode == kModeHalftone) set.dither = BuildDitherSet(job, context.screens);
  set.levels = BuildDotLevelSet(job, context, context.dot_models, record, duty_per_ink);
  // The second set differs only in its dot models; duty and resource are those of the first.
  if (context.black_dot_models)
    set.black_levels = BuildDotLevelSet(job, context, *context.black_dot_models, record, duty_per_ink);
  return set;
}

}  // namespace qxhr
