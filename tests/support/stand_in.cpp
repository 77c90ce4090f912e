#include "tests/support/stand_in.h"

#include <stdexcept>

namespace qxhr {

StandIn::StandIn(const std::string& name) : path_(QXHR_LIB_DIR "/stand_in_" + name + ".so") {
  if (!library_.Open(path_)) throw std::runtime_error("no stand-in " + path_);
  Clear();
}

std::vector<StandInCall> StandIn::Calls() const {
  auto* copy = Find<size_t(StandInCall*, size_t)>("StandIn_Calls");
  // The first call only counts; the resize below trims the list to what the second one copied.
  std::vector<StandInCall> calls(copy(nullptr, 0));
  calls.resize(copy(calls.data(), calls.size()));
  return calls;
}

std::vector<std::string> StandIn::Functions() const {
  std::vector<std::string> names;
  for (const StandInCall& call : Calls()) names.emplace_back(call.function);
  return names;
}

void StandIn::Answer(const char* function, uint32_t result) {
  Find<void(const char*, uint32_t)>("StandIn_Answer")(function, result);
}

void StandIn::Clear() { Find<void()>("StandIn_Clear")(); }

}  // namespace qxhr
