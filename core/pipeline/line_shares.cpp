#include "core/pipeline/line_shares.h"

#include <algorithm>

namespace qxhr {
namespace {

// Output rows of `lines` lines; exact for multiples of a unit.
int64_t RowsOf(int64_t lines, int32_t percent) { return lines * percent / 100; }

// The fewest lines, a multiple of `step`, that give a multiple of `group` whole rows; 0 when that takes all
// lines.
int32_t SmallestUnit(const LinesToShare& band, int32_t group, int32_t step) {
  for (int32_t unit = step; unit < band.lines; unit += step)
    if (int64_t{unit} * band.percent % (int64_t{100} * group) == 0) return unit;
  return 0;
}

// Lines of the first share: with the rows that were kept it ends with a whole group. 0: there is no such
// share.
int32_t FirstShare(const LinesToShare& band, int32_t share) {
  if (band.kept_rows == 0) return share;
  const int32_t step = SmallestUnit(band, 1, 1);
  while (share > 0 && (RowsOf(share, band.percent) + band.kept_rows) % band.group != 0) share -= step;
  return std::max(share, 0);
}

}  // namespace

LineShares::LineShares(const LinesToShare& band) {
  const int32_t unit = band.threads > 1 ? SmallestUnit(band, band.group, band.smallest) : 0;
  const int32_t per_thread = (band.lines + band.threads - 1) / band.threads;
  const int32_t share = unit > 0 ? (per_thread + unit - 1) / unit * unit : 0;
  const int32_t first = unit > 0 ? FirstShare(band, share) : 0;
  if (first == 0) {
    shares_[count_++] = {band.first_thread, 0, band.lines, 0};
    return;
  }

  for (int32_t top = 0; top < band.lines;) {
    const int32_t index = static_cast<int32_t>(count_);
    const bool last = index == band.threads - 1;
    const int32_t bottom = last ? band.lines : std::min(top + (index == 0 ? first : share), band.lines);
    const int64_t row = top == 0 ? 0 : RowsOf(top, band.percent) + band.kept_rows;
    shares_[count_++] = {(band.first_thread + index) % band.threads, top, bottom, static_cast<int32_t>(row)};
    top = bottom;
  }
}

}  // namespace qxhr
