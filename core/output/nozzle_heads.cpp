#include "core/output/nozzle_heads.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <utility>

#include "common/byte_writer.h"
#include "common/guard.h"
#include "core/output/failure.h"

namespace qxhr {
namespace {

constexpr uint8_t kMovePaper[] = {0x1B, 0x28, 0x76, 0x04, 0x00};  // then the lines, 32 bits

void AppendMove(std::vector<uint8_t>& block, int32_t lines) {
  block.insert(block.end(), std::begin(kMovePaper), std::end(kMovePaper));
  block.resize(block.size() + 4);
  PutNumber(std::span(block).last(4), lines);
}

}  // namespace

// A module that refuses a page frees its instance, with the lines that this one holds. So one is asked that
// prints nothing.
Result NozzleHeads::AskForPage(NMIF_INIT_PARAM page) {
  QxhrLogger no_log{};  // else each page would leave a trace file more
  page.log = &no_log;
  page.rasterOut = [](void*, const uint8_t*, int32_t, uint8_t) { return int32_t{1}; };
  void* handle = nullptr;
  const Result result = module_->Initialize(&handle, &page);
  if (handle) module_->Terminate(handle);
  return result;
}

Result NozzleHeads::StartPage(int32_t count, const NMIF_INIT_PARAM& common, bool continuous) {
  goes_on_ = HasOpenPage();
  if (!goes_on_) next_line_ = 0;
  page_top_ = next_line_;
  if (count != count_) {
    EndPages();
    Close();
    count_ = count;
  }

  for (int32_t i = 0; i < count; ++i) {
    Head& head = heads_[static_cast<size_t>(i)];
    head.owner = this;
    // In continuous printing the module opens no page for a job that it knows.
    if (continuous && !head.page_open) CloseHead(head);

    NMIF_INIT_PARAM init = common;
    init.rasterOut = RasterOut;
    init.rasterOutParam = &head;
    init.headNo = static_cast<uint8_t>(count == 1 ? 0 : i + 1);
    const Result result = Answer(module_->Initialize(&head.handle, &init));
    head.page_open = head.handle != nullptr;  // a failed call has freed the instance
    if (result != 0) return result;
    band_unit_ = init.bandHeight;
  }
  return count > 1 && band_unit_ <= 0 ? Result{QXHR_ERR_INTERNAL} | kFromOutput : 0;
}

Result NozzleHeads::Feed(const BandBufferList& band, int32_t group_count) {
  if (band.layers.empty()) return 0;
  if (!spooler_.SetStage(kStageBand)) return QXHR_ERR_OUTPUT;

  std::array<NMIF_DO_PARAM, kMaxHeads> bands{};
  const int32_t groups = count_ == 1 ? std::max(group_count, 1) : 1;
  for (size_t i = 0; i < static_cast<size_t>(count_); ++i) {
    const InkRows rows = band.RowsOf(i);
    if (rows.ink_count == 0) return QXHR_ERR_INTERNAL;
    const int32_t inks = rows.ink_count * groups;
    bands[i] = {inks,
                static_cast<int32_t>(rows.plane_bytes),
                rows.data,
                inks * rows.line_bytes,
                rows.line_count,
                rows.first_line,
                0};
  }
  if (count_ == 1) {
    next_line_ = band.first_line + band.line_count;
    return Answer(module_->DoNozzleMap(heads_[0].handle, bands.data()));
  }

  // A head line can't be given twice: rows of another format begin below it.
  const int32_t first_line = std::max(band.first_line, next_line_);
  if (Result r = MoveDown(first_line)) return r;
  for (int32_t line = 0; line < band.line_count; line += band_unit_) {
    const int32_t lines = std::min(band_unit_, band.line_count - line);
    for (NMIF_DO_PARAM& unit : std::span(bands).first(static_cast<size_t>(count_))) {
      if (line > 0) unit.data += int64_t{band_unit_} * (unit.size / unit.inkNum);
      unit.htLineNum = lines;
      unit.startLine = first_line + line;
    }
    if (Result r = FeedUnit(std::span(bands).first(static_cast<size_t>(count_)))) return r;
  }
  return 0;
}

// Brings the paper to the band unit of `line`. What the heads hold of the units before has to go out first.
Result NozzleHeads::MoveDown(int32_t line) {
  const int32_t units = line / band_unit_ - next_line_ / band_unit_;
  if (units <= 0) return 0;
  if (Result r = Flush()) return r;
  block_.clear();
  AppendMove(block_, units * band_unit_);
  return spooler_.Send(block_) ? 0 : QXHR_ERR_OUTPUT;
}

Result NozzleHeads::FeedUnit(std::span<NMIF_DO_PARAM> bands) {
  std::array<Result, kMaxHeads> results{};
  std::atomic<size_t> next = 0;
  const auto feed = [&](int) {
    for (size_t head; (head = next++) < bands.size();)
      results[head] = module_->DoNozzleMap(heads_[head].handle, &bands[head]);
    return Result{0};
  };
  collecting_ = true;
  const Result started =
      CatchAll([&] { return workers_.Run(std::min(workers_.count(), count_), std::cref(feed)); });
  collecting_ = false;

  FirstFailure failure;
  failure.Add(started);
  for (const Result result : results) failure.Add(result);
  if (failure.result() != 0) {
    for (Head& head : heads_) head.collected.clear();
    return failure.result();
  }
  next_line_ = bands[0].startLine + bands[0].htLineNum;
  const bool unit_ends = bands[0].startLine % band_unit_ + bands[0].htLineNum >= band_unit_;
  return unit_ends ? SendUnit() : 0;
}

Result NozzleHeads::SendUnit() {
  const Result result = CatchAll([&] {
    block_.clear();
    for (const Head& head : heads_) block_.insert(block_.end(), head.collected.begin(), head.collected.end());
    AppendMove(block_, band_unit_);
    return spooler_.Send(block_) ? QXHR_OK : QXHR_ERR_OUTPUT;
  });
  for (Head& head : heads_) head.collected.clear();  // whatever came out: the next unit begins without it
  return result;
}

Result NozzleHeads::EndPages() {
  FirstFailure failure;
  for (Head& head : heads_) failure.Add(EndPage(head));
  return failure.result();
}

Result NozzleHeads::EndPage(Head& head) {
  if (!std::exchange(head.page_open, false)) return 0;
  NMIF_DO_PARAM end{};
  end.htLineNum = 1;
  end.bPageEnd = 1;
  FirstFailure failure;
  failure.Add(CatchAll([&] { return SendCollected(head) ? QXHR_OK : QXHR_ERR_OUTPUT; }));
  failure.Add(Answer(module_->DoNozzleMap(head.handle, &end)));
  if (failure.result() != 0) CloseHead(head);  // it may hold lines still, for the next page
  return failure.result();
}

// Sends what the heads still hold; the page goes on.
Result NozzleHeads::Flush() {
  FirstFailure failure;
  for (Head& head : heads_) {
    if (!head.page_open) continue;
    failure.AddSent(SendCollected(head));
    failure.Add(Answer(module_->Flush(head.handle)));
  }
  return failure.result();
}

// What the module sent before its band unit was complete.
bool NozzleHeads::SendCollected(Head& head) {
  const std::vector<uint8_t> data = std::exchange(head.collected, {});
  return data.empty() || spooler_.Send(data);
}

Result NozzleHeads::Close() {
  FirstFailure failure;
  for (Head& head : heads_) failure.Add(CloseHead(head));
  return failure.result();
}

Result NozzleHeads::CloseHead(Head& head) {
  head.page_open = false;
  head.collected.clear();
  void* handle = std::exchange(head.handle, nullptr);
  return handle ? Answer(module_->Terminate(handle)) : 0;
}

// A module may go on after the host refused its data; the page is damaged all the same.
Result NozzleHeads::Answer(Result module_result) {
  return std::exchange(refused_, false) ? Result{QXHR_ERR_OUTPUT} : module_result;
}

int32_t NozzleHeads::RasterOut(void* context, const uint8_t* data, int32_t length, uint8_t /*flag*/) {
  if (!context || length < 0) return 0;
  Head& head = *static_cast<Head*>(context);
  NozzleHeads& heads = *head.owner;
  const Result result = CatchAll([&]() -> Result {
    if (heads.collecting_) {
      head.collected.insert(head.collected.end(), data, data + length);
      return 0;
    }
    heads.refused_ |= !heads.spooler_.Send({data, static_cast<size_t>(length)});
    return heads.refused_ ? QXHR_ERR_OUTPUT : QXHR_OK;
  });
  return result == 0 ? 1 : 0;
}

}  // namespace qxhr
