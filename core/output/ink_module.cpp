/*
 * Drives the ink-consumption module through instance, job and page, and back out in reverse.
 * state_ and repeat_ record how far in the module is. For a page, SetPageValues starts the job if
 * needed and sends the print settings, WidenArea gathers the area, and AddDotCount opens the
 * module's page, hands over the counts and closes it. Apart from the deletion in the destructor,
 * calls are traced and their answers go through Finish, which turns a failure into one result code
 * and an error text.
 */
#include "core/output/ink_module.h"

#include <algorithm>
#include <utility>

#include "common/file_io.h"
#include "core/output/failure.h"
#include "core/page/page_description.h"
#include "core/params/param_store.h"

namespace qxhr {
namespace {

constexpr Result kCallFailed = Result{QXHR_ERR_INTERNAL} | kFromInkModule;

const char* ValueName(uint32_t id) {
  static constexpr const char* kNames[] = {
      "VLIDS32_VL_VERSION",
      "VLIDS32_VL_PARAM_RESET",
      "VLIDS32_VL_INK_ORDER",
      "VLIDS32_VL_INK_AMOUNT",
      "VLIDS32_VL_PRINT_UNIT",
      "VLIDS32_VL_PRINT_RESOLUTION_X",
      "VLIDS32_VL_PRINT_RESOLUTION_Y",
      "VLIDS32_VL_PRINT_PASS",
      "VLIDS32_VL_PRINT_DSM",
      "VLIDS32_VL_SOURCE_RESOLUTION_X",
      "VLIDS32_VL_SOURCE_RESOLUTION_Y",
      "VLIDS32_VL_IMAGE_SIZE_X",
      "VLIDS32_VL_IMAGE_SIZE_Y",
      "VLIDS32_VL_SPECIAL_PRINT_MODE",
      "VLIDS32_VL_CRS_RATE",
      "VLIDS32_VL_PRINT_BI_DIRECTION",
      "VLIDS32_VL_PRINT_EDGE_QUALITY",
  };
  // The names must follow the numeric order of the ids. An id below the first wraps round to a
  // large unsigned index and gets the empty name, like one past the end.
  const uint32_t index = id - VLIDS32_VL_VERSION;
  return index < std::size(kNames) ? kNames[index] : "";
}

template <class Value>
std::string Join(const Value* values, size_t count) {
  std::string text;
  for (size_t i = 0; i < count; ++i) text += (i ? ", " : "") + std::to_string(values[i]);
  return text;
}

std::string ValueLines(const int32_t* values, int32_t count) {
  const std::string head = MessageText("\t num = %d\n\t value = ", count);
  return values ? head + Join(values, static_cast<size_t>(std::max(count, 0))) + "\n" : head + "NULL";
}

// The ink codes in whose order the module gets its dots: the first of these lists that holds any.
std::vector<int32_t> ReadInkOrder(const CPRTInfoSet& store) {
  for (const int32_t id : {kParamInkModuleInkOrder, kParamJobInkOrder, kParamPrintInksetAll}) {
    std::vector<int32_t> codes = store.InkCodes(id);
    if (!codes.empty()) return codes;
  }
  return {};
}

}  // namespace

// Takes a function rather than a text, so that no string is built while kLogInkModule is off.
template <class Text>
void InkModule::Trace(Text&& text) const {
  if (trace_.Has(kLogInkModule)) Quietly([&] { AppendToFile(log_path_, text()); });
}

// Terminate leaves instance_ null, so there is something to delete here only when Terminate wasn't
// called.
InkModule::~InkModule() {
  if (instance_) module_->DeleteInstance(instance_);
}

Result InkModule::Create(const std::string& module_path, const std::string& resource_path) {
  const std::string prefix = trace_.logger()->file_prefix;
  if (!prefix.empty()) log_path_ = prefix + "VL.log";

  const ModuleLoad loaded = module_.Load(module_path);
  if (loaded == ModuleLoad::kNoLibrary)
    return LogFailure(
        trace_, Result{QXHR_ERR_FILE_OPEN} | kFromInkModule,
        MessageText("Ink consumption calculation module path wrong [%s]\n", module_path.c_str()));
  if (loaded == ModuleLoad::kExportMissing)
    return LogFailure(trace_, Result{QXHR_ERR_FILE_TYPE} | kFromInkModule,
                      MessageText("Ink consumption calculation module wrong [%s]\n", module_path.c_str()));
  // Checked before the instance is created, so that a missing resource has its own code instead of
  // the general one of a failed call.
  if (!IsFileExist(resource_path.c_str()))
    return LogFailure(
        trace_, Result{QXHR_ERR_RESOURCE} | kFromInkModule,
        MessageText("Ink consumption calculation resoource path wrong [%s]\n", resource_path.c_str()));

  TraceCall("VlCreateInstance");
  Trace([&] { return "\t resource=" + resource_path + "\n"; });
  const Result result = Finish(module_->CreateInstance(&instance_, NativePath(resource_path).c_str()),
                               "Ink consumption calculation module initialize error\n");
  if (result == 0) state_ = State::kCreated;
  return result;
}

// SetPageValues calls this for every page; with a job open it returns without a call. When the
// module refuses, state_ stays as it was and the next page tries again.
Result InkModule::StartJob() {
  if (HasOpenJob()) return 0;
  TraceCall("VlStartJob");
  const int32_t answer = module_->StartJob(instance_);
  if (answer == 0) state_ = State::kJob;
  return Finish(answer, "Ink consumption calculation start job error\n");
}

// Closes from the inside out: page, repeat mode, job. Failures of the first two are logged by
// Finish but don't keep the job from ending. ReadModuleAmounts and Terminate make sure beforehand
// that a job is open.
Result InkModule::EndJob() {
  if (state_ == State::kPage) EndPage();
  if (repeat_) EndRepeatMode();
  TraceCall("VlEndJob");
  const int32_t answer = module_->EndJob(instance_);
  state_ = State::kJobEnded;  // the module leaves the job also when its calculation fails
  // Before the first page it knows no inks, and there is nothing to calculate.
  if (ink_order_.empty()) return Finish(0, "");
  return Finish(answer, "Ink consumption calculation end job error\n");
}

Result InkModule::StartPage() {
  TraceCall("VlStartPage");
  const int32_t answer = module_->StartPage(instance_);
  if (answer == 0) state_ = State::kPage;
  return Finish(answer, "Ink consumption calculation start page error\n");
}

Result InkModule::EndPage() {
  TraceCall("VlEndPage");
  const int32_t answer = module_->EndPage(instance_);
  state_ = State::kPageEnded;  // the module leaves the page also when its calculation fails
  return Finish(answer, "Ink consumption calculation end page error\n");
}

Result InkModule::StartRepeatMode() {
  TraceCall("VlStartRepeatMode");
  // A module without this export counts as having agreed, so repeat_ is set all the same.
  const int32_t answer = module_->StartRepeatMode ? module_->StartRepeatMode(instance_) : 0;
  if (answer == 0) repeat_ = true;
  return Finish(answer, "Ink consumption calculation start repeat error\n");
}

Result InkModule::EndRepeatMode() {
  TraceCall("VlEndRepeatMode");
  const int32_t answer = module_->EndRepeatMode ? module_->EndRepeatMode(instance_) : 0;
  // Stays set after a refusal, so that EndJob asks once more.
  if (answer == 0) repeat_ = false;
  return Finish(answer, "Ink consumption calculation end repeat error\n");
}

void InkModule::DoRepeat() {
  TraceCall("VlDoRepeat(not supported)");
  Finish(0, "");
}

Result InkModule::Terminate() {
  if (!instance_) return 0;
  if (HasOpenJob()) EndJob();
  TraceCall("VlDeleteInstance");
  state_ = State::kNone;
  // Clears instance_ before the module is called, so neither a second Terminate nor the destructor
  // deletes it again.
  const int32_t answer = module_->DeleteInstance(std::exchange(instance_, nullptr));
  return Finish(answer, "Ink consumption calculation terminate error\n");
}

// The values are sent inside a job but outside a page, because AddDotCount opens the page itself.
// The first refused value ends the method.
Result InkModule::SetPageValues(const CPRTInfoSet& store, const PageExtent& page) {
  if (Result r = StartJob()) return r;
  if (state_ == State::kPage) EndPage();  // one that was broken off: the module would refuse the next
  image_size_x_ = page.width;
  image_size_y_ = page.height;
  area_ = {-1, -1, -1, -1};

  if (Result r = SetValue(VLIDS32_VL_PRINT_UNIT, store.IntOr(kParamPrintUnit, 0))) return r;
  if (Result r = SetInkOrder(store)) return r;
  const std::pair<uint32_t, int32_t> values[] = {
      {VLIDS32_VL_PRINT_RESOLUTION_X, store.IntOr(kParamPrintResX, 0)},
      {VLIDS32_VL_PRINT_RESOLUTION_Y, store.IntOr(kParamPrintResY, 0)},
      {VLIDS32_VL_SOURCE_RESOLUTION_X, page.res_x},
      {VLIDS32_VL_SOURCE_RESOLUTION_Y, page.res_y},
      {VLIDS32_VL_PRINT_BI_DIRECTION, store.IntOr(kParamPrintBidirectional, 0)},
  };
  for (const auto& [id, value] : values)
    if (Result r = SetValue(id, value)) return r;

  const int32_t dsm = store.IntOr(kParamDsm, 1);
  return dsm == 0 ? 0 : SetValue(VLIDS32_VL_PRINT_DSM, dsm);
}

Result InkModule::SetInkOrder(const CPRTInfoSet& store) {
  // HandCountsToModule builds its records in this order, so the list kept here and the one the
  // module is told must be the same.
  ink_order_ = ReadInkOrder(store);
  return SetValue(VLIDS32_VL_INK_ORDER, ink_order_);
}

void InkModule::WidenArea(const QxhrRect& area) {
  const auto widen = [](int32_t& bound, int32_t value, bool larger) {
    // Takes the smaller value for left and top, the larger for right and bottom: left 100 then 40
    // becomes 40, right 500 then 300 stays 500. A bound of -1 isn't set yet and takes what comes.
    if (bound == -1 || (value > bound) == larger) bound = value;
  };
  widen(area_.left, area.left, false);
  widen(area_.top, area.top, false);
  widen(area_.right, area.right, true);
  widen(area_.bottom, area.bottom, true);
}

Result InkModule::AddDotCount(std::span<const VL_DOT_COUNT> counts, int32_t image_size_x,
                              int32_t image_size_y) {
  if (image_size_x > 0 && image_size_y > 0) {
    image_size_x_ = image_size_x;
    image_size_y_ = image_size_y;
  } else {
    // The area can only narrow the size: a page 5,000 wide with an area from 100 to 2,100 gives
    // 2,000. Without an area the bounds are all -1, the difference is 0 and the page's size stays.
    const int32_t width = area_.right - area_.left;
    const int32_t height = area_.bottom - area_.top;
    if (width != 0) image_size_x_ = std::min(image_size_x_, width);
    if (height != 0) image_size_y_ = std::min(image_size_y_, height);
  }
  if (Result r = SetValue(VLIDS32_VL_IMAGE_SIZE_X, image_size_x_)) return r;
  if (Result r = SetValue(VLIDS32_VL_IMAGE_SIZE_Y, image_size_y_)) return r;
  if (Result r = StartPage()) return r;

  const int32_t num = static_cast<int32_t>(counts.size());
  TraceCall("VlAddDotCount");
  // Prints the records as one row of numbers, which needs VL_DOT_COUNT to be three counts with
  // nothing between them.
  Trace([&] {
    return MessageText("\t num = %d\n\t count = ", num) +
           (counts.empty() ? "" : Join(counts[0].count, counts.size() * 3)) + "\n";
  });
  const Result counted = Finish(module_->AddDotCount(instance_, num, counts.data()),
                                "Ink consumption calculation set count error\n");
  const Result ended = EndPage();  // else the module stays in the page and refuses every later job
  return counted ? counted : ended;
}

Result InkModule::SetValue(uint32_t id, std::span<const int32_t> values) {
  const int32_t count = static_cast<int32_t>(values.size());
  TraceCall("VlSetValue");
  Trace(
      [&] { return MessageText("\t id = %s(%u)\n", ValueName(id), id) + ValueLines(values.data(), count); });
  return Finish(module_->SetValue(instance_, id, values.data(), count),
                "Ink consumption calculation set error (id=%u)\n", id);
}

Result InkModule::GetValue(uint32_t id, int32_t* values, int32_t* count) {
  // The count is the buffer's room on the way in and the module's number on the way out. The room
  // is kept so that the trace reads no further than the caller's buffer.
  const int32_t room = *count;
  TraceCall("VlGetValue");
  Trace([&] { return MessageText("\t id = %s(%u)\n", ValueName(id), id); });
  const int32_t answer = module_->GetValue(instance_, id, values, count);
  Trace([&] { return ValueLines(values, values ? std::min(room, *count) : *count); });
  return Finish(answer, "Ink consumption calculation get error (id=%u)\n", id);
}

// `id` fills the %u of the formats that have one; the others ignore it. The trace shows 0 or
// QXHR_ERR_INTERNAL, not the module's own answer.
Result InkModule::Finish(int32_t answer, const char* format, uint32_t id) const {
  Trace([&] { return MessageText("\t return = %d\n\n", answer == 0 ? 0 : QXHR_ERR_INTERNAL); });
  if (answer == 0) return 0;
  char text[128];  // takes no memory: the code must reach the caller
  FormatText(text, sizeof(text), format, id);
  return LogFailure(trace_, kCallFailed, text);
}

void InkModule::TraceCall(const char* name) const {
  // Keeps the lower 32 bits, because %x takes an unsigned int: an object at 0x7FF612345678 is
  // logged as 12345678.
  const uint32_t address = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(this));
  Trace([&] { return MessageText("[%s]\t (object=%x)\n", name, address); });
}

}  // namespace qxhr
