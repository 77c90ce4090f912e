// Moves a colour table through an adjustment profile, an ICC device link: every node gets what the unchanged
// table has at the place where the profile takes the node's own.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "halftone/colourtable/lut.h"

namespace qxhr {

class LutGridAdjuster {
 public:
  enum Code : int32_t {
    kDone = 0,
    kNoProfile = 0x100001,  // or one that doesn't fit the table's inputs
    kNoGrid = 0x100003,     // that can be interpolated, or one too large for it
    kInputs = 0x100004
  };

  explicit LutGridAdjuster(std::vector<uint8_t> profile) : profile_(std::move(profile)) {}
  Code Run(CColorTableLut& lut) const;  // a failure leaves the table as it was

 private:
  std::vector<uint8_t> profile_;
};

}  // namespace qxhr
