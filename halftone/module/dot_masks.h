// Clears dots where the page's planes say so: a conversion channel gives each pixel to one conversion, a
// switching image turns single inks off. Belongs to one module object; the line pair brings the planes'
// lines.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "halftone/module/job_input.h"
#include "halftone/module/line_pair.h"

namespace qxhr {

// Which dots of some inks stay, by the byte of the pixel that they come from.
struct DotRule {
  size_t plane;   // without a line of it, a channel keeps no dot, a switching image all
  bool switches;  // dots stay where byte and value share a bit, else where they are equal
  uint8_t value;
  std::vector<int32_t> inks;  // codes
  bool operator==(const DotRule&) const = default;
};

// Of one conversion of a page.
struct DotRules {
  std::vector<MarkPlane> planes;  // of the conversion channels, then of the switching images
  std::vector<DotRule> rules;
  bool operator==(const DotRules&) const = default;
};

// Passes over what names other conversions, images or inks. Throws QxhrException for channels without an
// image and for more planes than a record has room for.
DotRules ReadDotRules(const JobInput& job);

// A row of one ink in an output record.
inline uint8_t* OutputRow(const HTIF_DO_OUTPUT& output, size_t ink, int32_t line) {
  const int32_t row_bytes = output.inkOffset / output.bufferHeight;
  return output.outputData + static_cast<ptrdiff_t>(ink) * output.inkOffset + line * row_bytes;
}

class DotMasks {
 public:
  void StartPage(const DotRules& rules, const LineFormat& format, int32_t mark_ratio);

  // Masks the rows of one call, `bits` a dot. Ink amounts (8 bits) obey the channels alone.
  void Apply(const LinePair& lines, const HTIF_DO_OUTPUT& rows, int32_t bits);

 private:
  std::span<const uint8_t> Make(const DotRule& rule, const uint8_t* marks, int32_t bits);

  std::vector<DotRule> rules_;
  int32_t width_ = 0;             // dots of a row
  std::vector<int32_t> columns_;  // of the planes' lines, by dot; empty: the same
  std::vector<uint8_t> marks_;    // of a line, by dot
  std::vector<uint8_t> mask_;     // laid out like a row
};

}  // namespace qxhr
