/*
 * Traces a list's identifier, address and length before storing it or, when empty, erasing it, so
 * Get finds only lists with elements.
 */
#include "inkconsumption/param_dict.h"

#include "inkconsumption/log.h"

namespace velora {

void ParamDict::Set(uint32_t id, Value value) {
  const bool empty = std::visit(
      [id](const auto& list) {
        Log(LogLevel::kTrace, "id: {}, value: {}, num: {}", id, fmt::ptr(list.data()), list.size());
        return list.empty();
      },
      value);
  if (empty)
    values_.erase(id);
  else
    values_.insert_or_assign(id, std::move(value));
}

}  // namespace velora
