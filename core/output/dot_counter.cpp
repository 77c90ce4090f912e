/*
 * Counts the dots of each ink and dot size on a page and scales the sums by the parameters.
 * StartPage sets up the list of inks, zeroes raw_ and counts_ and maps the planes of the bands to
 * places in that list. Count then adds each band to raw_, and EndPage turns raw_ into the adjusted
 * counts. Both arrays go ink by ink, with sizes() entries for each, and are written to the store
 * as plain 64-bit numbers.
 */
#include "core/output/dot_counter.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "core/page/page_description.h"
#include "core/params/param_store.h"

namespace qxhr {
namespace {

constexpr uint64_t kLowBits = 0x5555555555555555;  // of every pair

// Adds up 32 two-bit numbers at once. Pairs of at most 3 make nibbles of at most 6, then bytes of
// at most 12. The multiplication gathers all eight bytes in the top one, and as 8 x 12 = 96 is
// below 256, nothing is lost.
uint64_t SumPairs(uint64_t pairs) {
  constexpr uint64_t kLowPairs = 0x3333333333333333;
  constexpr uint64_t kLowNibbles = 0x0F0F0F0F0F0F0F0F;
  const uint64_t nibbles = (pairs & kLowPairs) + (pairs >> 2 & kLowPairs);
  return ((nibbles + (nibbles >> 4)) & kLowNibbles) * 0x0101010101010101 >> 56;
}

struct PairSums {
  uint64_t low = 0;   // pairs with the low bit set
  uint64_t high = 0;  // with the high bit set
  uint64_t both = 0;

  // Three words at a time: then a pair of bits can hold the sum of its pixels.
  void Add(const uint64_t (&words)[3]) {
    uint64_t low_pairs = 0;
    uint64_t high_pairs = 0;
    uint64_t both_pairs = 0;
    for (const uint64_t word : words) {
      low_pairs += word & kLowBits;
      high_pairs += word >> 1 & kLowBits;
      both_pairs += word & word >> 1 & kLowBits;
    }
    low += SumPairs(low_pairs);
    high += SumPairs(high_pairs);
    both += SumPairs(both_pairs);
  }
};

uint64_t Rounded(double value) {
  const double rounded = std::floor(value + 0.5);
  // Written this way round, the test catches NaN as well as zero and negative values.
  if (!(rounded > 0)) return 0;
  // Converting a double of 2^64 or more is undefined, so such values end at the largest count.
  return rounded < 0x1p64 ? static_cast<uint64_t>(rounded) : UINT64_MAX;
}

DotCountAdjust ReadAdjust(const CPRTInfoSet& store, const HSCtrl& page, size_t ink_count) {
  DotCountAdjust adjust;
  adjust.ratios.assign(ink_count, 1);
  const std::vector<int32_t> ratios = store.Ints(kParamDotCountRatios);
  // A step of 0, or none at all, leaves the ratios as they are.
  const int64_t step = int64_t{store.IntOr(kParamDotRatioStep, 0)} + 1;
  for (size_t i = 0; i < std::min(ratios.size(), ink_count); ++i) adjust.ratios[i] = ratios[i] * step;
  // A divisor of 0 keeps the default, so ScaleDots doesn't divide by it.
  if (const int32_t divisor = store.IntOr(kParamDotCountDivisor, 0)) adjust.divisor = divisor;

  const PageExtent extent = page.extent();
  const int32_t width = store.IntOr(kParamPrintWidth, 0);
  const int32_t height = store.IntOr(kParamPrintHeight, 0);
  if (width != 0 && height != 0 && extent.width > 0 && extent.height > 0) {
    const auto pixels = [&store](int32_t units, int32_t resolution, int32_t units_per_inch) {
      const int32_t divisor = store.IntOr(units_per_inch, 1);
      // The resolution is divided first, in whole numbers: 3000 units at 600 an inch and 1200 dots
      // an inch give 3000 x 2 = 6000 dots.
      return static_cast<int32_t>(int64_t{units} * (resolution / (divisor ? divisor : 1)));
    };
    adjust.image_size_x = pixels(width, extent.res_x, kParamPageResX);
    adjust.image_size_y = pixels(height, extent.res_y, kParamPageResY);
    // Scales from the page that was counted to the size in the print parameters. Without such a
    // size, the page's thinning is used both ways.
    adjust.scale_x = static_cast<double>(adjust.image_size_x) / extent.width;
    adjust.scale_y = static_cast<double>(adjust.image_size_y) / extent.height;
  } else {
    adjust.scale_x = adjust.scale_y = page.thinning;
  }
  return adjust;
}

}  // namespace

DotSizes CountDots(int bits_per_pixel, std::span<const uint8_t> rows) {
  PairSums sums;
  uint64_t words[3];
  for (; rows.size() >= sizeof(words); rows = rows.subspan(sizeof(words))) {
    std::memcpy(words, rows.data(), sizeof(words));
    sums.Add(words);
  }
  // The rest is counted together with zeros, which add no dots. If nothing is left, this adds
  // nothing.
  std::fill(std::begin(words), std::end(words), 0);
  if (!rows.empty()) std::memcpy(words, rows.data(), rows.size());
  sums.Add(words);
  // With 1 bit a dot, the low and high places of the pairs are all the dots. With 2 bits, the sums
  // are split into values 1, 2 and 3: for 0xE4, whose pairs are 3, 2, 1 and 0, low and high are 2
  // and both is 1, so each size gets one.
  if (bits_per_pixel == 1) return {sums.low + sums.high, 0, 0};
  return {sums.low - sums.both, sums.high - sums.both, sums.both};
}

uint64_t ScaleDots(uint64_t dots, int64_t ratio, const DotCountAdjust& adjust) {
  const double count = static_cast<double>(dots);
  const double factor = static_cast<double>(ratio);
  // A count that needs no change is returned without going through a double, which is exact only
  // up to 2^53. Otherwise 100 dots with ratio 3, divisor 2 and half the size both ways become
  // 37.5, rounded to 38.
  if (adjust.scale_x == 1.0 && adjust.scale_y == 1.0)
    return ratio == adjust.divisor ? dots : Rounded(count * factor / adjust.divisor);
  return Rounded(count * (adjust.scale_x * adjust.scale_y * factor / adjust.divisor));
}

Result DotCounter::StartPage(const HSCtrl& page, std::span<const int32_t> ink_codes, const char** text) {
  inks_ = store_.Ints(kParamHalftoneOutInksetAll);
  if (inks_.empty()) inks_ = store_.InkCodes(kParamPrintInksetAll);
  bits_ = store_.IntOr(kParamHalftoneBitsPerColor, 0);
  if (bits_ != 1 && bits_ != 2) {
    *text = "dotcount initialize error(not support bit_per_color)\n";
    return QXHR_ERR_INTERNAL;
  }
  if (inks_.empty()) {
    *text = "dotcount ajust param error\n";
    return QXHR_ERR_PARAM;
  }

  raw_.assign(inks_.size() * static_cast<size_t>(sizes()), 0);
  counts_ = raw_;
  *text = "dotcount initialize error\n";
  // The message is set beforehand for the case that this fails. It stays set on success too, so it
  // means something only with a result other than 0.
  if (Result r = Store(kParamJobDotCountValue, counts_)) return r;
  Store(kParamJobRawDotCount, raw_);  // print modes may lack it

  positions_.clear();
  for (const int32_t code : ink_codes) {
    const auto found = std::find(inks_.begin(), inks_.end(), code);
    // -1 marks a plane whose ink isn't in the list; CountRecord passes over it.
    positions_.push_back(found == inks_.end() ? -1 : static_cast<int32_t>(found - inks_.begin()));
  }
  group_count_ = static_cast<size_t>(std::max(page.group_count, 1));
  adjust_ = ReadAdjust(store_, page, inks_.size());
  return 0;
}

Result DotCounter::Count(const BandBufferList& band) {
  if (band.layers.empty()) return QXHR_ERR_PARAM;
  // The layers are added up, so dots that lie on each other in two layers count twice.
  for (const BandLayer& layer : band.layers)
    for (size_t group = 0; group < std::min(group_count_, layer.groups.size()); ++group)
      if (Result r = CountRecord(layer.groups[group])) return r;
  Store(kParamJobRawDotCount, raw_);
  return 0;
}

Result DotCounter::CountRecord(const HTIF_DO_OUTPUT& record) {
  // Comes before the checks below: a record without lines is simply skipped, whatever its other
  // fields say.
  if (record.outputLineNum <= 0) return 0;
  if (record.inkNum <= 0 || record.outputLineSize < 0) return QXHR_ERR_INTERNAL;
  const size_t plane_bytes =
      static_cast<size_t>(RowBytes(record)) * static_cast<size_t>(record.outputLineNum);
  // Planes behind the ink codes given to StartPage have no place to be counted in and are left
  // out.
  const size_t planes = std::min(static_cast<size_t>(record.inkNum), positions_.size());
  for (size_t plane = 0; plane < planes; ++plane) {
    if (positions_[plane] < 0) continue;
    const uint8_t* rows = record.outputData + plane * static_cast<size_t>(record.inkOffset);
    const DotSizes dots = CountDots(bits_, {rows, plane_bytes});
    uint64_t* counts = raw_.data() + positions_[plane] * sizes();
    for (int size = 0; size < sizes(); ++size) counts[size] += dots[static_cast<size_t>(size)];
  }
  return 0;
}

Result DotCounter::EndPage() {
  // The division finds the ink of an entry: with 3 sizes, entries 3 to 5 use the ratio of ink 1.
  // The result is added to counts_ and raw_ stays as it is, so one call belongs to each StartPage.
  for (size_t i = 0; i < raw_.size(); ++i)
    counts_[i] += ScaleDots(raw_[i], adjust_.ratios[i / static_cast<size_t>(sizes())], adjust_);
  return Store(kParamJobDotCountValue, counts_);
}

Result DotCounter::Store(int32_t id, const std::vector<uint64_t>& counts) {
  return store_.SetBytes(id,
                         {reinterpret_cast<const uint8_t*>(counts.data()), counts.size() * sizeof(uint64_t)});
}

}  // namespace qxhr
