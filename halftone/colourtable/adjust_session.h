// One edit of a colour table, as the halftone module asks for it: through an adjustment profile, under the
// ink limit, with inks that are made from the others.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "common/ink_layers.h"
#include "common/result.h"

namespace qxhr {

class CLutAdjustSession {
 public:
  // A device link, plain or packed. It comes first, whatever else is set.
  void SetAdjustData(std::span<const uint8_t> profile) { profile_ = profile; }
  // `inks`: the table's code for each of the manager's planes, which stand in the order of its channels.
  void SetInkLayers(InkLayerManager* layers, std::span<const uint8_t> inks) {
    layers_ = layers, inks_ = inks;
  }

  // `table` may be packed; the result is plain.
  Result GetResult(std::span<const uint8_t> table, std::vector<uint8_t>& result);

 private:
  static int32_t LutAdj_NodeCallback(uint8_t ink, uint8_t channels, const uint8_t* ink_codes,
                                     const int32_t* amounts, int32_t* out, void* session);
  void BeginNode(const int32_t* amounts);

  std::span<const uint8_t> profile_;
  InkLayerManager* layers_ = nullptr;
  std::span<const uint8_t> inks_;
  int amount_shift_ = 0;       // from a level to an amount of the table
  size_t asked_ = 0;           // channel, of the node below
  std::vector<int32_t> node_;  // its new amounts
  std::vector<uint8_t> levels_;
};

}  // namespace qxhr
