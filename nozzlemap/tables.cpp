#include "nozzlemap/tables.h"

#include <algorithm>

#include "nozzlemap/engine.h"

namespace qxhr {
namespace {

// Row 0 stands for inks that the table doesn't list.
size_t RowOf(std::span<const uint8_t> inks, uint8_t ink) {
  const auto found = std::find(inks.begin(), inks.end(), ink);
  return found == inks.end() ? 0 : found - inks.begin();
}

}  // namespace

void NmTblNozzleMask::Expand(int nozzles) {
  for (Row& row : rows) {
    row.value_of_nozzle.assign(nozzles, 0);
    if (!enabled || steps < 1) continue;
    int step = steps - 1;
    for (int n = nozzles - 1; n >= 0; --n) {
      while (step > 0 && n < row.starts[step]) --step;
      row.value_of_nozzle[n] = row.values[step];
    }
  }
}

void NmTblNozzleMask::Select(int row, int nozzle, std::span<const int16_t> thresholds, int position) {
  if (!enabled || row < 0 || size_t(row) >= rows.size() || steps < 1) return;
  size_t step = thresholds.size() < 2 ? 0 : thresholds.size() - 1;
  for (size_t i = 0; i + 1 < thresholds.size(); ++i) {
    if (thresholds[i] > position || position >= thresholds[i + 1]) continue;
    step = i;
    break;
  }
  rows[row].value_of_nozzle[nozzle] = rows[row].values[std::min<size_t>(step, steps - 1)];
}

void NmTblNozzleMask::MapInks(std::span<const uint8_t> ink_codes, std::span<const uint8_t> row_colours) {
  colours.clear();
  ink_places.clear();
  for (const uint8_t ink : ink_codes) {
    const auto row = std::find_if(rows.begin(), rows.end(), [&](const Row& r) {
      return std::find(r.inks.begin(), r.inks.end(), ink) != r.inks.end();
    });
    NmCheck(row != rows.end(), 110101);
    const int step = int(std::find(row->inks.begin(), row->inks.end(), ink) - row->inks.begin());
    const uint8_t colour = row_colours[row - rows.begin()];
    auto known = std::find(colours.begin(), colours.end(), colour);
    if (known == colours.end()) known = colours.insert(known, colour);
    ink_places.push_back({int(known - colours.begin()), step});
  }
}

void NmTblInkShift::Compute(const std::vector<Source>& sources) {
  if (!enabled) return;
  results.assign(inks.size(), {});
  for (size_t row = 0; row < results.size(); ++row) {
    const int from = row < source_rows.size() ? source_rows[row] : -1;
    if (from < 0 || size_t(from) >= sources.size()) continue;
    const Source& source = sources[from];
    for (size_t group = 0; group < source.numerators.size(); ++group) {
      const int by = source.denominators[group];
      results[row].push_back(by ? int16_t(int64_t{scale} * source.numerators[group] / by) : 0);
    }
  }
}

int NmTblInkShift::Lookup(uint8_t ink, int group) const {
  if (!enabled || results.empty() || group < 0) return 0;
  const auto& row = results[RowOf(inks, ink)];
  return size_t(group) < row.size() ? row[group] : 0;
}

void NmTblGroupSwitch::SetKindOffsets(int kind, std::span<const int16_t> used_groups) {
  if (kind != 1 && kind != 2) return;
  values.resize(kinds.size());
  const auto last = std::max_element(used_groups.begin(), used_groups.end());
  const int offset = last == used_groups.end() ? 0 : groups - *last - 1;
  const int reference_kind = std::find(kinds.begin(), kinds.end(), 2) == kinds.end() ? 1 : 2;
  for (size_t row = 0; row < kinds.size(); ++row) {
    if (kinds[row] != kind) continue;
    values[row] = int16_t(offset);
    if (kind == reference_kind) reference_row = int(row);
  }
}

int NmTblGroupSwitch::ValueByInk(uint8_t ink) const { return active() ? values[RowOf(inks, ink)] : 0; }

}  // namespace qxhr
