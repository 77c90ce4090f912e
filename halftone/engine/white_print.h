// White print: a job may leave the blank ink out, print it alone, or keep it off the bare paper. All that an
// output type (OZR_LUT_ADJUST_W_PRINT_OUTPUT) asks of the inks stands in one row here.
#pragma once

#include <cstdint>

#include "halftone/kernels/records.h"

namespace qxhr {

struct WhitePrint {
  bool blank_of_table;      // the blank ink is printed as the colour table says
  bool blank_as_given;      // and as the host says: device inks, and the inks fixed for an object type
  bool others;              // all other inks are printed
  bool blank_on_paper;      // the blank ink is printed on the paper's white, too
  bool needs_colour_table;  // device inks have no such type

  bool TakesFromTable(int32_t ink_code) const { return ink_code == kBlankInk ? blank_of_table : others; }
  bool TakesAsGiven(int32_t ink_code) const { return ink_code == kBlankInk ? blank_as_given : others; }
};

inline constexpr WhitePrint kWhitePrints[] = {
    {true, true, true, true, false},    // 0, and every unknown type
    {false, true, true, true, true},    // 1
    {false, false, true, true, false},  // 2
    {true, true, true, false, true},    // 3
    {true, true, false, true, false},   // 4
    {true, true, false, false, true},   // 5
};

inline const WhitePrint& WhitePrintOf(int32_t output_type) {
  return kWhitePrints[output_type > 0 && output_type <= 5 ? output_type : 0];
}

}  // namespace qxhr
