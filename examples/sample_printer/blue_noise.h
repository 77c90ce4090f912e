// A threshold screen without visible structure: the dots of every tone lie as evenly apart as they can.
#pragma once

#include <cstdint>
#include <vector>

namespace qxhr {

// The places of a tile of size x size dots, row by row, in the order in which they get their dots: each
// number from 0 to size * size - 1 once. The tile fits its neighbours on all sides.
std::vector<int32_t> BlueNoiseOrder(int32_t size);

}  // namespace qxhr
