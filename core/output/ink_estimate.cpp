/*
 * Turns a page's dot counts into ink amounts and keeps the job's sums in kParamJobInkAmountData.
 * After StartCounting, the counting of the bands and EndCounting, AddPage either weighs the dots
 * by droplet size and adds them at once, or hands them to the ink module. With a module the
 * amounts arrive at the end of the job, when ReadModuleAmounts ends the module's job and reads
 * them. ResetAmounts decides beforehand whether the list starts from zero or goes on.
 */
#include "core/output/ink_estimate.h"

#include <algorithm>
#include <string>

#include "common/file_io.h"
#include "core/output/failure.h"
#include "core/page/page_description.h"
#include "core/params/param_store.h"

namespace qxhr {
namespace {

constexpr uint64_t kDropletUnits = 10'000'000;  // droplet size units in a tenth of an amount

// A parameter that can't be read counts as an empty one.
int32_t CountOf(const CPRTInfoSet& store, int32_t id) {
  int32_t count = 0;
  return store.GetValueNum(id, &count, false) == 0 ? count : 0;
}

Result SetAmounts(CPRTInfoSet& store, const std::vector<int32_t>& amounts) {
  const std::vector<int64_t> numbers(amounts.begin(), amounts.end());
  return store.SetNumbers(kParamJobInkAmountData, numbers);
}

int32_t Saturated(int64_t amount) {
  return static_cast<int32_t>(std::clamp<int64_t>(amount, INT32_MIN, INT32_MAX));
}

// Tenths of an amount: a droplet, however small, is one whole amount.
uint64_t Tenths(std::span<const uint64_t> dots, std::span<const int32_t> droplets) {
  uint64_t volume = 0;
  bool any = false;
  for (size_t i = 0; i < dots.size(); ++i) {
    // The counts begin with the smallest dots, the droplet sizes with the largest.
    volume += dots[i] * static_cast<uint64_t>(droplets[droplets.size() - 1 - i]);
    // A volume below one tenth is divided down to 0, so only this flag tells it from an ink
    // without dots: 3,200 dots of size 1 still give 10 tenths.
    any |= dots[i] != 0;
  }
  return any ? std::max<uint64_t>(10, volume / kDropletUnits) : 0;
}

}  // namespace

Result InkEstimate::Initialize() {
  const std::string module_path = store_.Reader().Text(kParamInkModule);
  // No module is a valid setting: module_ stays null, and AddPage then calculates by droplet
  // sizes.
  if (module_path.empty()) return 0;
  const std::string resource_path = store_.Reader().Text(kParamInkResource);
  if (resource_path.empty())
    return LogFailure(trace_, QXHR_ERR_PARAM, "Ink consumption calculation resoource path is NULL\n");
  module_ = std::make_unique<InkModule>(trace_);
  return module_->Create(module_path, resource_path);
}

void InkEstimate::ResetAmounts(const HSCtrl& page, bool on, int32_t banner_mode, bool at_job_start) {
  if (!on) {
    if (store_.IntOr(kParamGeometric, 0) == 0) store_.SetNumbers(kParamJobInkAmountData, {});
    return;
  }
  int32_t count = CountOf(store_, kParamJobInkOrder);
  if (count <= 0) count = page.mode_inks.count;
  if (count <= 0) count = CountOf(store_, kParamPrintInksetAll);

  const bool accumulate = banner_mode != 0 || store_.IntOr(kParamInkAmountKeepPages, 0) > 1;
  // Amounts go on only while the list has the length that is needed now: four amounts facing an
  // order of five inks are replaced by five zeros.
  if (!at_job_start && accumulate && CountOf(store_, kParamJobInkAmountData) == count) return;
  SetAmounts(store_, std::vector<int32_t>(static_cast<size_t>(std::max(count, 0)), 0));
}

Result InkEstimate::StartCounting(const HSCtrl& page, std::span<const int32_t> ink_codes) {
  const char* text = "";
  const Result result = counter_.StartPage(page, ink_codes, &text);
  return result == 0 ? 0 : LogFailure(trace_, result, text);
}

Result InkEstimate::AddPage(const HSCtrl& page) {
  const size_t ink_count = static_cast<size_t>(std::max(page.mode_inks.count, 0));
  std::vector<int32_t> amounts = store_.Ints(kParamJobInkAmountData);
  if (amounts.empty()) {
    amounts.assign(ink_count, 0);
    if (amounts.empty() || SetAmounts(store_, amounts) != 0)
      return LogFailure(trace_, QXHR_ERR_INTERNAL, "QXIDS32_J_INKAMOUNT_DATA pointer error.\n");
  }
  // AddDroplets writes the amounts by the ink's position in the mode, so a shorter list would be
  // overrun. A longer one serves.
  if (amounts.size() < ink_count)
    return LogFailure(trace_, QXHR_ERR_INTERNAL,
                      MessageText("QXIDS32_J_INKAMOUNT_DATA data size error(%zu).\n", amounts.size()));
  if (CountOf(store_, kParamHalftoneOutInksetAll) <= 0)
    return LogFailure(trace_, QXHR_ERR_INTERNAL, "IDS32_H_OUT_INKSET_ALL pointer error.\n");
  return module_ ? HandCountsToModule() : AddDroplets(page, std::move(amounts));
}

Result InkEstimate::HandCountsToModule() {
  const std::vector<int32_t>& order = module_->ink_order();
  const size_t sizes = static_cast<size_t>(counter_.sizes());
  // Inks of the module's order that the page doesn't print keep zero counts. At one bit a pixel
  // just count[0] is filled.
  std::vector<VL_DOT_COUNT> records(order.size());
  for (size_t i = 0; i < counter_.inks().size(); ++i) {
    const auto position = std::find(order.begin(), order.end(), counter_.inks()[i]);
    if (position == order.end()) continue;
    VL_DOT_COUNT& record = records[static_cast<size_t>(position - order.begin())];
    std::copy_n(counter_.counts().data() + i * sizes, sizes, record.count);
  }
  return module_->AddDotCount(records, counter_.adjust().image_size_x, counter_.adjust().image_size_y);
}

Result InkEstimate::AddDroplets(const HSCtrl& page, std::vector<int32_t> amounts) {
  const std::vector<int32_t> droplets = store_.Ints(kParamPrintInkDropletSize);
  const std::vector<uint64_t>& counts = counter_.counts();
  if (droplets.empty())
    return LogFailure(trace_, QXHR_ERR_INTERNAL, "IDS32_PRT_INK_DROPLET_SIZE pointer error.\n");
  if (droplets.size() != counts.size())
    return LogFailure(trace_, QXHR_ERR_INTERNAL,
                      MessageText("droplet_size_num error (%zu).\n", droplets.size()));

  const size_t sizes = static_cast<size_t>(counter_.sizes());
  const std::vector<int32_t>& inks = counter_.inks();
  for (size_t i = 0; i < page.mode_inks.list().size(); ++i) {
    const auto found = std::find(inks.begin(), inks.end(), page.mode_inks.codes[i]);
    if (found == inks.end()) continue;
    // Droplet sizes lie as the counts do, ink by ink in the counter's order, so one offset serves
    // both: with three sizes the third ink starts at 6.
    const size_t at = static_cast<size_t>(found - inks.begin()) * sizes;
    const uint64_t tenths =
        Tenths(std::span(counts).subspan(at, sizes), std::span(droplets).subspan(at, sizes));
    // Rounds to the nearest whole amount, 204 tenths to 20 and 205 to 21, and adds in 64 bits so
    // that Saturated sees the true sum.
    amounts[i] = Saturated(amounts[i] + static_cast<int64_t>((tenths + 5) / 10));
  }
  return SetAmounts(store_, amounts);
}

Result InkEstimate::ReadModuleAmounts() {
  if (!module_ || !module_->HasOpenJob()) return 0;  // no page, no estimate
  FirstFailure failure;
  // The host may have chosen another print mode since the last page: hosts and the lists below go by that.
  if (!module_->ink_order().empty()) failure.Add(module_->SetInkOrder(store_));
  // Runs also when the order was refused, else the module's job would stay open into the next one.
  failure.Add(module_->EndJob());
  if (failure.result() != 0) return failure.result();
  std::vector<int32_t> amounts = store_.Ints(kParamJobInkAmountData);
  if (amounts.empty()) return 0;
  if (const int32_t inks = CountOf(store_, kParamJobInkOrder); inks > 0)
    amounts.resize(static_cast<size_t>(inks));

  const std::vector<int32_t> index = store_.Ints(kParamInkModuleAmountIndex);
  int32_t count = static_cast<int32_t>(amounts.size());
  if (index.empty()) {
    if (Result r = module_->GetValue(VLIDS32_VL_INK_AMOUNT, amounts.data(), &count)) return r;
    return SetAmounts(store_, amounts);
  }

  // The null buffer asks for the number of inks alone, which sizes the buffer of the second call.
  count = 0;
  if (Result r = module_->GetValue(VLIDS32_VL_INK_ORDER, nullptr, &count)) return r;
  std::vector<int32_t> module_amounts(static_cast<size_t>(std::max(count, 0)), 0);
  if (Result r = module_->GetValue(VLIDS32_VL_INK_AMOUNT, module_amounts.data(), &count)) return r;
  // The sums below start from zero: what the list held before is replaced, not added to.
  std::fill(amounts.begin(), amounts.end(), 0);
  for (size_t i = 0; i < std::min(index.size(), module_amounts.size()); ++i) {
    if (index[i] < 0 || static_cast<size_t>(index[i]) >= amounts.size()) continue;
    // Module inks with the same index add up: index {0, 0, 1} and amounts {5, 7, 9} give {12, 9}.
    // An index outside the list was skipped above.
    int32_t& amount = amounts[static_cast<size_t>(index[i])];
    amount = Saturated(int64_t{amount} + module_amounts[i]);
  }
  return SetAmounts(store_, amounts);
}

}  // namespace qxhr
