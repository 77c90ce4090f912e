// What the dictionary says about the page that is printed now: the host's settings with their defaults, and
// the entries of the model's tables that belong to them. Everything is read anew at every call, because the
// host may change it between two. Lengths are millimetres.
#pragma once

#include <algorithm>
#include <cstdint>
#include <stdexcept>
#include <vector>

#include "inkconsumption/except.h"
#include "inkconsumption/param_dict.h"
#include "inkconsumption/table_ids.h"

namespace velora {

// 0 for a value that is not listed: tables give their first row to what they don't know.
inline size_t PositionOf(const Ints& list, int32_t value) {
  const auto found = std::find(list.begin(), list.end(), value);
  return found == list.end() ? 0 : static_cast<size_t>(found - list.begin());
}

class ModelValues {
 public:
  explicit ModelValues(const ParamDict& dictionary) : dictionary_(dictionary) {}

  template <class T>
  const std::vector<T>& Get(uint32_t id) const {
    return dictionary_.Get<T>(id);
  }
  template <class T>
  const std::vector<T>& Required(uint32_t id) const {
    const std::vector<T>& list = Get<T>(id);
    if (list.empty()) throw InvalidResource("{0} is empty.", id);
    return list;
  }
  template <class T>
  T ValueOr(uint32_t id, T otherwise) const {
    const std::vector<T>& list = Get<T>(id);
    return list.empty() ? otherwise : list[0];
  }
  // A list with one entry for each channel.
  template <class T>
  const std::vector<T>& RequiredPerChannel(uint32_t id) const {
    const std::vector<T>& list = Get<T>(id);
    if (list.size() != GetChannelCount())
      throw InvalidResource("{0} is empty or size mismatch to {1}.", id, uint32_t{VLIDS32_TB_CHANNEL_CODES});
    return list;
  }

  size_t GetChannelCount() const { return Required<int32_t>(VLIDS32_TB_CHANNEL_CODES).size(); }
  int32_t GetDsm() const;
  bool IsBidirectional() const;

  // The entry of a per-unit table.
  template <class T>
  T GetUnitValue(uint32_t table) const {
    const size_t unit = GetPrintUnitIndex();
    const std::vector<T>& list = Required<T>(table);
    if (unit >= list.size())
      throw InvalidResource("size mismatch between {0} and {1}.", table, uint32_t{VLIDS32_TB_PRINT_UNITS});
    return list[unit];
  }
  double GetDsmDouble(uint32_t table) const;

  // The row that a [row_list][channels] table has for `code`; zeros when there is no table or no row list.
  template <class T>
  Doubles GetChannelRow(uint32_t table, uint32_t row_list, int32_t code) const {
    const std::vector<T>& entries = Get<T>(table);
    const Ints& rows = Get<int32_t>(row_list);
    const size_t width = GetChannelCount();
    if (entries.empty() || rows.empty()) return Doubles(width);
    const size_t row = PositionOf(rows, code);
    if (row >= entries.size() / width) throw std::out_of_range("a table has too few rows");
    const auto first = entries.begin() + row * width;
    return Doubles(first, first + width);
  }

  double GetImageWidthMm() const;
  double GetImageLengthMm() const;
  double GetPassHeightMm() const;  // not above 0, or not finite, when the resource has no sound height

 private:
  size_t GetPrintUnitIndex() const;
  double GetImageSizeMm(uint32_t size_id, uint32_t resolution_id, char axis) const;

  const ParamDict& dictionary_;
};

}  // namespace velora
