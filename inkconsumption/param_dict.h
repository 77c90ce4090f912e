// Every value that an instance knows, by identifier: the model from the resource file, the host's settings
// and the results. A value is a list of elements of one type; reading it as another type finds nothing.
#pragma once

#include <cstdint>
#include <map>
#include <variant>
#include <vector>

namespace velora {

using Ints = std::vector<int32_t>;
using Doubles = std::vector<double>;

class ParamDict {
 public:
  using Value = std::variant<Ints, std::vector<uint8_t>, std::vector<char>, std::vector<float>, Doubles,
                             std::vector<int64_t>>;

  // Replaces what was there, of any type; an empty list removes it.
  void Set(uint32_t id, Value value);

  // Empty when there is none. Valid until the value is set again.
  template <class T>
  const std::vector<T>& Get(uint32_t id) const {
    static const std::vector<T> kNone;
    const auto found = values_.find(id);
    const auto* list = found == values_.end() ? nullptr : std::get_if<std::vector<T>>(&found->second);
    return list ? *list : kNone;
  }

 private:
  std::map<uint32_t, Value> values_;
};

}  // namespace velora
