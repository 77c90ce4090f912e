// Stand-in for the ink-consumption module; stand_in.h says what it does.
#include "qxhr/vl.h"
#include "tests/support/stand_in_log.h"

namespace {

// Plays an ink-consumption module that notes each call in the shared log before it does anything
// else. The answer that a test set for the function comes back to the caller, and only an answer
// of 0 lets the call change or read an Ink. The ink order, given through VlSetValue, sets the
// least number of amounts that VlAddDotCount keeps. Those amounts grow with each call until
// VlGetValue hands them out or VlStartJob empties them.
struct Ink {
  std::vector<int32_t> order;
  std::vector<int32_t> amounts;  // of the job
};

int32_t Note(const char* function, const void* handle, std::array<int64_t, 4> values = {}) {
  return static_cast<int32_t>(qxhr::g_log.Note(function, handle, values));
}

}  // namespace

// A refused call leaves *handle as it was, so go by the answer and not by the pointer.
int32_t VlCreateInstance(void** handle, const char*) {
  const int32_t answer = Note("VlCreateInstance", nullptr);
  if (!answer) *handle = new Ink;
  return answer;
}

int32_t VlDeleteInstance(void* handle) {
  const int32_t answer = Note("VlDeleteInstance", handle);
  if (!answer) delete static_cast<Ink*>(handle);
  return answer;
}

int32_t VlStartJob(void* handle) {
  const int32_t answer = Note("VlStartJob", handle);
  if (!answer) static_cast<Ink*>(handle)->amounts.clear();
  return answer;
}

int32_t VlEndJob(void* handle) { return Note("VlEndJob", handle); }
int32_t VlStartPage(void* handle) { return Note("VlStartPage", handle); }
int32_t VlEndPage(void* handle) { return Note("VlEndPage", handle); }
int32_t VlStartRepeatMode(void* handle) { return Note("VlStartRepeatMode", handle); }
int32_t VlEndRepeatMode(void* handle) { return Note("VlEndRepeatMode", handle); }

int32_t VlSetValue(void* handle, uint32_t id, const void* data, int32_t count) {
  const auto* values = static_cast<const int32_t*>(data);
  // The first value is read only when there is one, so an empty list needs no readable data.
  const int32_t answer = Note("VlSetValue", handle, {id, count, count > 0 ? values[0] : 0});
  if (!answer && id == VLIDS32_VL_INK_ORDER) static_cast<Ink*>(handle)->order.assign(values, values + count);
  return answer;
}

int32_t VlGetValue(void* handle, uint32_t id, void* data, int32_t* count) {
  const int32_t answer = Note("VlGetValue", handle, {id, *count});
  if (answer || id != VLIDS32_VL_INK_AMOUNT) return answer;
  const std::vector<int32_t>& amounts = static_cast<Ink*>(handle)->amounts;
  const auto size = static_cast<int32_t>(amounts.size());
  // *count is the room on the way in and the full number on the way out. With room for 2 and 4
  // amounts, two are copied and *count becomes 4; null data just asks for the number.
  if (data) std::copy_n(amounts.begin(), std::min(*count, size), static_cast<int32_t*>(data));
  *count = size;
  return 0;
}

int32_t VlAddDotCount(void* handle, int32_t num, const VL_DOT_COUNT* records) {
  const auto dots = [&](int size) { return num > 0 ? static_cast<int64_t>(records[0].count[size]) : 0; };
  const int32_t answer = Note("VlAddDotCount", handle, {num, dots(0), dots(1), dots(2)});
  if (answer) return answer;
  auto& ink = *static_cast<Ink*>(handle);
  // Inks without a record still get an amount: an order of 4 inks and 2 records give 4 amounts,
  // the last two unchanged.
  ink.amounts.resize(std::max(ink.order.size(), static_cast<size_t>(num)));
  for (int32_t i = 0; i < num; ++i) {
    // The number of dots does not matter, only whether there are any: two calls with dots of an
    // ink make 200.
    if (records[i].count[0] || records[i].count[1] || records[i].count[2]) ink.amounts[i] += 100;
  }
  return 0;
}
