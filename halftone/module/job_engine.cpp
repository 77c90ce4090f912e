/*
 * Makes the engine of a job, together with the resources and edited colour tables that it reads
 * while starting. Start drops the old engine, empties stale tables in the core, opens the
 * resources, starts the engine with or without edits, closes the files and reads the inks. An ink
 * edit may take an extra engine beforehand, made only to ask for ink data. The ink order must be
 * read before gamma values or plane inks are asked for, since it sets how many values there have
 * to be.
 */
#include "halftone/module/job_engine.h"

#include <algorithm>
#include <array>
#include <utility>

#include "common/shared_tables.h"
#include "halftone/engine/ink_sets.h"

namespace qxhr {
namespace {

// What the core keeps for engines was made for the last page's. The first engine of a page start drops it,
// the others take what that one has left there.
void EmptyTables(const HTIF_INIT_PARAM& init) {
  if (init.p_layer_table_flag && *init.p_layer_table_flag == 0) return;
  const ParamWriter core(init);
  EmptyEditTables(core);
  // Without a flag the edit tables are emptied at every start, and the ink limit and layer tables
  // are left as they are.
  if (!init.p_layer_table_flag) return;
  for (const int32_t id : {kParamInkLimitRecord, kParamInkLimitFactors, kParamInkLayerTable})
    core.Write<uint8_t>(id, {});
  *init.p_layer_table_flag = 0;
}

}  // namespace

bool JobEngine::Fits(const JobRecords& job) const {
  // Inputs that are not complete never fit, so such a job gets a new engine each time.
  return job.complete && job == inputs_ && (engine_ || job.is_halftoned());
}

void JobEngine::Release() {
  // Users go before what they use: the engine works through the services of the resources, and
  // these may still point to the edit if a start failed halfway.
  engine_.reset();
  if (resources_) log_.Note("DeleteResource()");
  resources_.reset();
  edit_.reset();
  raw_inks_.reset();
  largest_sum_ = 0;
}

void JobEngine::Start(const EngineInputs& inputs, const HTIF_INIT_PARAM& init) {
  Release();
  inputs_ = inputs;
  EmptyTables(init);
  OpenResources();
  const ParamWriter core(init);
  log_.Note(inputs_.edit.inks ? "OZR Dual Initialize Check : 1\n" : "OZR Dual Initialize Check : 0\n");
  if (inputs_.edit.wanted())
    EditTables(core);
  else
    StartEngine();
  resources_->CloseFiles();
  ReadInks(core);
}

void JobEngine::OpenResources() {
  log_.Note("InitializeResource()");
  resources_ =
      std::make_unique<ResourceManager>(inputs_.resource_set, inputs_.resource_file, inputs_.resource_folder);
  // Only the text differs; the object is a ResourceManager either way.
  log_.Note(inputs_.edit.wanted() ? "CResourceEdit was created\n" : "CResourceBase was created\n");
  if (!inputs_.calib_table.empty()) log_.DumpBlock("_CB", inputs_.calib_table);
  if (!inputs_.user_colors.empty()) log_.DumpBlock("_USC", inputs_.user_colors);
}

// The engine asks for its colour tables while it starts, and gets edited ones.
void JobEngine::EditTables(const ParamWriter& core) {
  edit_ = std::make_unique<CResourceEdit>(inputs_.edit, core);
  if (inputs_.edit.inks) {
    // Has to come before EditWith, so that the extra engine sees the tables unedited.
    ReadRawInks();
    const auto set = OZR_LookupInkSet(inputs_.halftone.output_type, inputs_.halftone.bit_per_color, 0);
    const auto first = set->plane_list.begin();
    // PlaneInks never gives more entries than plane_list has, so this range stays inside the list.
    edit_->SetInks(*raw_inks_,
                   std::vector<uint8_t>(first, first + static_cast<ptrdiff_t>(raw_inks_->size())));
  }
  resources_->EditWith(edit_.get());
  try {
    StartEngine();
  } catch (const QxhrException& e) {  // hosts read the first line: the cause
    if (edit_->failure().empty()) throw;
    throw QxhrException(e.code(), edit_->failure() + "\n" + e.what());
  }
  // The sum must be taken before the edit goes, and the resources must let go of their pointer to
  // it first.
  largest_sum_ = edit_->largest_sum();
  resources_->EditWith(nullptr);
  edit_.reset();
}

// A limit counts ink as it is printed, which only a started engine knows. All threads of a conversion get the
// same answer, as long as nobody replaces the files.
void JobEngine::ReadRawInks() {
  using Inputs = std::pair<EngineInputs, std::array<FileIdentity, 2>>;
  static SharedTables<std::vector<LayerInk>, Inputs> answers;
  raw_inks_ = answers.Get({inputs_, resources_->files()}, {}, [&] {
    log_.Note("Pre-CreateInstance()\n");
    CreateEngine();
    CheckEngine(engine_->StartJob(), "Halftone Module StartJob Error");
    // PlaneInks needs both this order and the running engine, so the engine is dropped only after
    // the list is made.
    ink_order_ = engine_->InkOrder();
    auto inks = std::make_shared<const std::vector<LayerInk>>(PlaneInks(inputs_.edit.planes));
    engine_.reset();
    return inks;
  });
}

void JobEngine::CreateEngine() {
  engine_ = std::make_unique<HtEngine>(log_, mode_);
  CheckEngine(engine_->Create(inputs_, resources_->Services()), "Halftone Module Initialize Error");
}

void JobEngine::StartEngine() {
  log_.Note("CreateInstance()\n");
  CreateEngine();
  // Adjustments go in after Create and before StartJob, because the engine fetches its tables
  // while it starts.
  if (inputs_.lut.wanted) AdjustTables(inputs_.lut);
  CheckEngine(engine_->StartJob(), "Halftone Module StartJob Error");
}

void JobEngine::AdjustTables(const LutAdjustment& lut) {
  constexpr int32_t kReductionTable = 0x40000021;  // resource id
  constexpr uint32_t kSmallestTable = 5 + 512;
  CheckEngine(engine_->SetValue(OZR_LUT_ADJUST_W_PRINT_OUTPUT, &lut.output_type));
  if (lut.rates) CheckEngine(engine_->SetValue(OZR_LUT_ADJUST_W_PRINT_CALC_W, &*lut.rates));
  if (!lut.ink) return;
  uint32_t size = 0;
  // A copy takes the table pointer, so that inputs_ stays as given and Fits can compare it with
  // the next job.
  OzrReductionInk ink = *lut.ink;
  ink.reduction_table = resources_->Get(kReductionTable, &size);
  if (!ink.reduction_table || size < kSmallestTable) throw QxhrException(QXHR_ERR_INTERNAL, "");
  CheckEngine(engine_->SetValue(OZR_LUT_ADJUST_W_PRINT_REDUCTION_INK, &ink));
}

void JobEngine::ReadInks(const ParamWriter& core) {
  ink_order_ = engine_->InkOrder();
  core.Write<uint8_t>(kParamInkOrder, ink_order_);
  DoubleGammaValues unused;
  // The values are not used here; asking for them makes a start fail at once if the engine fails
  // and an ink has no value.
  if (const Result r = GetDoubleGamma(unused)) throw QxhrException(r, "");
}

Result JobEngine::GetDoubleGamma(DoubleGammaValues& values) const {
  const int32_t code = engine_->GetDoubleGamma(values);
  bool missing = false;
  for (std::vector<int32_t>* inks : {&values.sml_0, &values.sml_255}) {
    // Missing entries become 0 and so count as missing. With 6 inks and 4 values the engine's code
    // decides, and code 0 is still a success.
    inks->resize(ink_order_.size());
    missing |= std::any_of(inks->begin(), inks->end(), [](int32_t value) { return value < 1; });
  }
  return missing ? EngineResult(code) : 0;
}

// Planes, duties and dot gains stand in three orders; the engine's ink codes join them.
std::vector<LayerInk> JobEngine::PlaneInks(const std::vector<int32_t>& codes) const {
  DoubleGammaValues gamma;
  if (const Result r = GetDoubleGamma(gamma)) throw QxhrException(r, "");
  const auto set = OZR_LookupInkSet(inputs_.halftone.output_type, inputs_.halftone.bit_per_color, 0);
  std::vector<LayerInk> inks;
  for (size_t k = 0; k < std::min(codes.size(), set->plane_list.size()); ++k) {
    const int32_t code = set->plane_list[k];
    LayerInk& ink = inks.emplace_back();
    ink.code = codes[k];
    if (const int32_t index = set->InkIndex(code); index >= 0)
      ink.duty = inputs_.multi_duty[static_cast<size_t>(index)];
    // An ink that is not in the order gets the list's size as its row, which the next check turns
    // away unless there is a gamma value for it. With planes 10, 20 and order 20, 10, plane 0
    // takes the gamma values of row 1.
    const auto row =
        static_cast<size_t>(std::find(set->halftone_order.begin(), set->halftone_order.end(), code) -
                            set->halftone_order.begin());
    if (row < gamma.sml_0.size()) ink.gamma = {gamma.sml_0[row], gamma.sml_255[row]};
  }
  return inks;
}

}  // namespace qxhr
