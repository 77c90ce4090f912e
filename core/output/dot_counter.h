// Counts the dots of halftoned rows per ink, and per dot size where pixels have two bits. The counts of a
// page are kept as they are (kParamJobRawDotCount), and scaled to what the printer really lays down
// (kParamJobDotCountValue).
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "common/result.h"
#include "core/output/band_buffer.h"
#include "qxhr/qxhr.h"

namespace qxhr {

class CPRTInfoSet;
class HSCtrl;

// Pixels of value 1, 2 and 3 in rows of two bits a pixel; set pixels, in [0], in rows of one bit.
using DotSizes = std::array<uint64_t, 3>;
DotSizes CountDots(int bits_per_pixel, std::span<const uint8_t> rows);

// How counted dots become printed ones.
struct DotCountAdjust {
  std::vector<int64_t> ratios;  // an ink; over `divisor`
  int32_t divisor = 1;
  double scale_x = 1;
  double scale_y = 1;
  int32_t image_size_x = 0;  // of the whole image when only a part of its pixels was halftoned; 0: unknown
  int32_t image_size_y = 0;
};
uint64_t ScaleDots(uint64_t dots, int64_t ratio, const DotCountAdjust& adjust);

class DotCounter {
 public:
  explicit DotCounter(CPRTInfoSet& store) : store_(store) {}

  // Clears the counts; `ink_codes` are the planes of the page's bands. On failure `text` says why.
  Result StartPage(const HSCtrl& page, std::span<const int32_t> ink_codes, const char** text);
  Result Count(const BandBufferList& band);
  Result EndPage();  // scales what was counted

  int sizes() const { return bits_ == 2 ? 3 : 1; }                 // counts per ink
  const std::vector<int32_t>& inks() const { return inks_; }       // in the order of the counts
  const std::vector<uint64_t>& counts() const { return counts_; }  // of the page, scaled
  const DotCountAdjust& adjust() const { return adjust_; }

 private:
  Result CountRecord(const HTIF_DO_OUTPUT& record);
  Result Store(int32_t id, const std::vector<uint64_t>& counts);

  CPRTInfoSet& store_;
  int bits_ = 0;
  size_t group_count_ = 1;
  std::vector<int32_t> inks_;
  std::vector<int32_t> positions_;  // of each plane in inks_; -1: not counted
  std::vector<uint64_t> raw_;
  std::vector<uint64_t> counts_;
  DotCountAdjust adjust_;
};

}  // namespace qxhr
