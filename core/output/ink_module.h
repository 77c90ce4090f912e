// The ink-consumption module, as the output uses it: one instance, driven through job, page and repeat calls
// in the order that the module wants. Every call is traced when the logger's flags ask for it.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "common/result.h"
#include "core/output/module_loader.h"
#include "qxhr/qxhr.h"

namespace qxhr {

class ApiTrace;
class CPRTInfoSet;
struct PageExtent;

class InkModule {
 public:
  explicit InkModule(ApiTrace& trace) : trace_(trace) {}
  ~InkModule();
  InkModule(const InkModule&) = delete;
  InkModule& operator=(const InkModule&) = delete;

  // Each failure has its error text and, but for Create, the code 0x7FC00000.
  Result Create(const std::string& module_path, const std::string& resource_path);
  Result StartJob();  // unless one is open
  Result EndJob();
  Result StartRepeatMode();
  Result EndRepeatMode();
  void DoRepeat();  // only traced: the module has no such call
  Result Terminate();

  bool HasOpenJob() const {
    return state_ == State::kJob || state_ == State::kPage || state_ == State::kPageEnded;
  }

  // What the module wants to know before a page's dots. Starts its job when none is open.
  Result SetPageValues(const CPRTInfoSet& store, const PageExtent& page);
  Result SetInkOrder(const CPRTInfoSet& store);  // of the dots that come and of the amounts at the job's end
  // The page's dots lie in the union of these areas; without any, all over the image.
  void WidenArea(const QxhrRect& area);
  // One page: record i holds the dots of ink_order()[i]. With a size of 0 the image's or the area's counts.
  Result AddDotCount(std::span<const VL_DOT_COUNT> counts, int32_t image_size_x, int32_t image_size_y);
  const std::vector<int32_t>& ink_order() const { return ink_order_; }  // empty before the first page

  // Copies at most *count values and sets it to the number that there is.
  Result GetValue(uint32_t id, int32_t* values, int32_t* count);

 private:
  enum class State { kNone, kCreated, kJob, kPage, kPageEnded, kJobEnded };

  Result StartPage();
  Result EndPage();
  Result SetValue(uint32_t id, std::span<const int32_t> values);
  Result SetValue(uint32_t id, int32_t value) { return SetValue(id, {&value, 1}); }
  // Traces what the module answered; a failure has its text logged. `format` is a literal that may name `id`.
  Result Finish(int32_t answer, const char* format, uint32_t id = 0) const;
  void TraceCall(const char* name) const;
  // `text()` is made only where it is wanted.
  template <class Text>
  void Trace(Text&& text) const;

  ApiTrace& trace_;
  std::string log_path_;
  InkModuleLoader module_;
  void* instance_ = nullptr;
  State state_ = State::kNone;
  bool repeat_ = false;
  std::vector<int32_t> ink_order_;
  int32_t image_size_x_ = 0;
  int32_t image_size_y_ = 0;
  QxhrRect area_{};  // -1: no area yet
};

}  // namespace qxhr
