/*
 * Carries the host's calls to one dictionary and one calculator. The constructor loads the
 * dictionary before it builds the calculator on it, and a reset assigns to that same object, so
 * the calculator's view of it stays valid. SetValue and GetValue turn untyped memory into typed
 * lists by the identifier's type byte.
 */
#include "inkconsumption/velora.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "inkconsumption/resource_reader.h"

namespace velora {
namespace {

// Runs work(T{}) with the element type that the identifier names.
template <class Work>
void WithElementType(uint32_t id, Work&& work) {
  // The shift binds before the mask: 0x2060001 gives 0x206, then 6, a double.
  switch (id >> 16 & 0xFF) {
    case 1:
    case 2:
    case 3:
      return work(int32_t{});
    case 4:
      return work(char{});
    case 5:
      return work(float{});
    case 6:
      return work(double{});
    case 7:
      return work(int64_t{});
    default:
      throw InvalidArgument("unknown paramid {0}.", id);
  }
}

}  // namespace

Velora::Velora(const char* resource_path) : resource_path_(resource_path) {
  StartLogger();
  dictionary_ = LoadResource(resource_path_);
  calculator_ = CreateCalculator(dictionary_);
}

bool Velora::Enter(Operation operation) {
  const State next = NextState(operation, state_);
  if (next == State::kNo) return false;
  state_ = next;
  return true;
}

void Velora::AddDotCount(int32_t num, const VL_DOT_COUNT* records) {
  // A negative number passes as no records.
  if (num > 0 && !records) throw InvalidArgument("{} dot counts are missing.", num);
  calculator_->AddDotCount({records, static_cast<size_t>(std::max(num, 0))});
}

void Velora::SetValue(uint32_t id, const void* data, int32_t count) {
  if (id == VLIDS32_VL_PARAM_RESET) {
    dictionary_ = ParamDict();  // stays empty when the file is refused now
    dictionary_ = LoadResource(resource_path_);
    return;
  }
  WithElementType(id, [&](auto element) {
    // Without data the count is ignored and the list stays empty, which removes the value.
    if (data && count < 0) throw std::length_error("negative count");
    std::vector<decltype(element)> list(data ? static_cast<size_t>(count) : 0);
    if (data && count > 0) std::memcpy(list.data(), data, list.size() * sizeof(element));
    dictionary_.Set(id, std::move(list));
  });
}

void Velora::GetValue(uint32_t id, void* data, int32_t* count) const {
  if (id == VLIDS32_VL_VERSION) {
    if (!data || !count || *count <= 0) return;
    std::memcpy(data, &kModuleVersion, sizeof(kModuleVersion));
    *count = 1;
    return;
  }
  WithElementType(id, [&](auto element) {
    if (!count) throw InvalidArgument("The count of {} is missing.", id);
    const auto& list = dictionary_.Get<decltype(element)>(id);
    // Null data leaves no room, so a host can ask for the size first. Room for 2 of 5 elements
    // copies 2 and reports 5.
    const size_t room = data ? static_cast<size_t>(std::max(*count, 0)) : 0;
    if (const size_t copied = std::min(room, list.size()); copied > 0)
      std::memcpy(data, list.data(), copied * sizeof(element));
    *count = static_cast<int32_t>(list.size());
  });
}

}  // namespace velora
