/*
 * Answers the questions that the plan asks of its ink tables. RowOf finds an ink's row for the
 * filter, shift and switch tables and sends unlisted inks to row 0, while MapInks demands that
 * each ink be listed. Shifts and switch values are worked out once, by Compute and SetKindOffsets,
 * and the lookups answer 0 until then.
 */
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

int NmTblNozzleMask::StepOfNozzle(int row, int nozzle) const {
  // Searches from the last step down, so a nozzle in front of the first start still gets step 0.
  // With starts 0, 100 and 200, nozzle 150 fails at 200 and stops at 100: step 1.
  int step = steps - 1;
  while (step > 0 && nozzle < rows[row].starts[step]) --step;
  return step;
}

int NmTblNozzleMask::StepAt(std::span<const int16_t> thresholds, int position) const {
  // The last step is the answer when no interval holds the position, even for one before the first
  // threshold. With 0, 10 and 20, position 12 gives 1, and both 25 and -3 give 2.
  int step = std::max(int(thresholds.size()) - 1, 0);
  for (size_t i = 0; i + 1 < thresholds.size(); ++i) {
    if (thresholds[i] > position || position >= thresholds[i + 1]) continue;
    step = int(i);
    break;
  }
  return std::min(step, steps - 1);
}

NmTblNozzleMask::InkMap NmTblNozzleMask::MapInks(std::span<const uint8_t> ink_codes,
                                                 std::span<const uint8_t> row_colours) const {
  InkMap map;
  for (const uint8_t ink : ink_codes) {
    const auto row = std::find_if(rows.begin(), rows.end(), [&](const Row& r) {
      return std::find(r.inks.begin(), r.inks.end(), ink) != r.inks.end();
    });
    NmCheck(row != rows.end(), 110101);
    const int step = int(std::find(row->inks.begin(), row->inks.end(), ink) - row->inks.begin());
    const uint8_t colour = row_colours[row - rows.begin()];
    auto known = std::find(map.colours.begin(), map.colours.end(), colour);
    // The insertion may move the elements, so the iterator it returns has to replace the old one
    // before the column is taken from it.
    if (known == map.colours.end()) known = map.colours.insert(known, colour);
    map.places.push_back({int(known - map.colours.begin()), step});
  }
  return map;
}

bool NmTblMaskFilter::Drops(uint8_t ink, int step) const {
  constexpr int kFiltered = 2;
  const size_t row = RowOf(inks, ink);
  if (!enabled || selected < 1 || selected > 2 || size_t(selected) > lists.size()) return false;
  const auto& list = lists[selected - 1];
  return row < kinds.size() && kinds[row] == kFiltered &&
         std::find(list.begin(), list.end(), step) == list.end();
}

void NmTblInkShift::Compute(const std::vector<Source>& sources) {
  if (!enabled) return;
  // Old results go first. A row without a valid source stays empty, and Lookup then gives 0 for
  // it.
  results.assign(inks.size(), {});
  for (size_t row = 0; row < results.size(); ++row) {
    const int from = row < source_rows.size() ? source_rows[row] : -1;
    if (from < 0 || size_t(from) >= sources.size()) continue;
    const Source& source = sources[from];
    for (size_t group = 0; group < source.numerators.size(); ++group) {
      const int by = source.denominators[group];
      // The product is formed in 64 bits before the division, which cuts towards zero: scale 600
      // with 1/7 gives 85. A zero denominator gives no shift.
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
  // Counts the groups beyond the highest used one: of 4 groups with 0 to 2 in use, the offset is
  // 1.
  const int offset = last == used_groups.end() ? 0 : groups - *last - 1;
  const int reference_kind = std::find(kinds.begin(), kinds.end(), 2) == kinds.end() ? 1 : 2;
  for (size_t row = 0; row < kinds.size(); ++row) {
    if (kinds[row] != kind) continue;
    values[row] = int16_t(offset);
    // The last row of the reference kind wins; kind 1 serves as reference only if no row has kind
    // 2.
    if (kind == reference_kind) reference_row = int(row);
  }
}

int NmTblGroupSwitch::ValueByInk(uint8_t ink) const { return active() ? values[RowOf(inks, ink)] : 0; }

}  // namespace qxhr
