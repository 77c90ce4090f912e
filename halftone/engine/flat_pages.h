// Flat colours, and the dots that the resources of MakeHalftoneSet() print for them: the same through the
// engine's functions and through the module's.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace qxhr {

struct FlatPage {
  const char* name;
  std::vector<uint8_t> colour;  // RGB or CMYK
  int32_t bits;
  std::array<std::array<size_t, 3>, 4> dots;  // by ink 1 2 3 0 and size, per 16 x 16 pixels
};

inline const FlatPage kFlatPages[] = {
    {"white", {255, 255, 255}, 1, {}},
    {"white", {255, 255, 255}, 2, {}},
    {"black", {0, 0, 0}, 1, {{{}, {}, {}, {256}}}},
    {"black", {0, 0, 0}, 2, {{{}, {}, {}, {0, 0, 256}}}},
    {"grey", {130, 130, 130}, 1, {{{65}, {65}, {65}, {62}}}},
    {"grey", {130, 130, 130}, 2, {{{193}, {193}, {193}, {184}}}},
    {"inks", {129, 0, 0, 61}, 1, {{{130}, {}, {}, {62}}}},
    {"inks", {129, 0, 0, 61}, 2, {{{123, 133, 0}, {}, {}, {184}}}},
};

}  // namespace qxhr
