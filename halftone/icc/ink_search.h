// Which inks make a printer give a colour. For every node of a CMYK-to-CMYK table four_inks.cpp asks this
// with the black already fixed; rows that lead from Lab to CMYK (rows.cpp) leave the black to the search.
#pragma once

#include <array>
#include <cstdint>

#include "halftone/icc/interpolation.h"

namespace qxhr::icc {

using Triple = std::array<int32_t, 3>;  // 16-bit Lab, or cyan, magenta and yellow, 0 to 0xFFFF
using Inks = std::array<int32_t, 4>;

class InkSearch {
 public:
  // `printer` leads from CMYK to 16-bit Lab, with 17 nodes an axis; it is borrowed. Nodes that reach
  // `ink_limit` with all their inks aren't looked at.
  InkSearch(const Clut& printer, int32_t ink_limit)
      : printer_(printer), reader_(printer), limit_(ink_limit) {}

  struct Found {
    Triple inks;
    bool reached;  // the printer makes this colour; else `inks` come as near as was found
  };
  Found Find(const Triple& lab, double black) const;
  // With the least black, in steps of a node, that reaches the colour; else as near as was found.
  Inks Find(const Triple& lab) const;

  Triple LabOf(const Inks& inks) const;

 private:
  class Slice;  // the printer's colours at one black
  struct Range {
    int first, last;
  };
  using Region = std::array<Range, 3>;  // nodes on the axes of cyan, magenta and yellow

  // Looks through the cells between every `step`th node.
  Found Invert(const Slice& slice, int step, const Region& region, const Triple& lab, bool* flat) const;
  int64_t DistanceAt(const Triple& inks, int32_t black, const Triple& lab) const;

  const Clut& printer_;
  ClutReader reader_;
  int32_t limit_;
};

}  // namespace qxhr::icc
