// Identifiers of the calculators' tables in the resource file. Like those in qxhr/vl.h: bits 24-31 group,
// 16-23 element type (1 = int32, 6 = double), 0-15 index.
//
// "Per unit" tables follow VLIDS32_TB_PRINT_UNITS, "per DSM" ones VLIDS32_TB_DSM_VALUES. Tables of [a][b] are
// row-major: a row for each entry of the list a, a column for each entry of b. A channel is one ink. Dot size
// 3 belongs to pixels of value 1, dot size 1 to those of value 3.
#pragma once

#include <cstdint>

enum : uint32_t {
  VLIDS32_TB_CHANNEL_CODES = 0x2010002,           // ink code of each channel; required
  VLIDS32_TB_CHANNEL_FACTOR_DEFAULT = 0x2010003,  // one for all, in place of VLIDS32_TB_CHANNEL_FACTORS
  VLIDS32_TB_DOT_CODES = 0x2010004,               // DSM << 8 | dot size; bit 15: no special-mode factor
  VLIDS32_TB_DSM_VALUES = 0x2010005,              // accepted droplet-size modes; required
  VLIDS32_TB_FIXED_DOT_CODES = 0x2010007,         // dot codes of the four tables of fixed dots; required
  VLIDS32_TB_SCAN_DOTS = 0x2010008,               // [fixed dot codes][channels], in every scan event
  VLIDS32_TB_FIXED_DOTS_A = 0x2010009,   // [fixed dot codes][channels], in every job (DTG: every page)
  VLIDS32_TB_FIXED_DOTS_B = 0x201000a,   // [fixed dot codes][channels], in every job
  VLIDS32_TB_FIXED_DOTS_C = 0x201000b,   // [fixed dot codes][channels], in every job
  VLIDS32_TB_FIXED_TIMES_A = 0x201000c,  // how many times the dots of A are printed
  VLIDS32_TB_FIXED_TIMES_B = 0x201000d,
  VLIDS32_TB_FIXED_TIMES_C = 0x201000e,
  VLIDS32_TB_PRINT_UNITS = 0x201000f,      // print unit numbers
  VLIDS32_TB_PASS_RES = 0x2010011,         // per unit: dots per inch of VLIDS32_TB_PASS_DOTS
  VLIDS32_TB_UNIT_GROUP = 0x2010012,       // per unit: an entry of VLIDS32_TB_UNIT_GROUPS
  VLIDS32_TB_UNIT_PASSES_INT = 0x2010013,  // per unit: in place of VLIDS32_TB_UNIT_PASSES
  VLIDS32_TB_PASS_DOTS = 0x2010014,        // per unit: height of a pass in dots
  VLIDS32_TB_CRS_RATES = 0x2010015,
  VLIDS32_TB_SPECIAL_MODES = 0x2010016,
  VLIDS32_TB_UNIT_GROUPS = 0x2010018,
  VLIDS32_TB_PASS_RES_ALT = 0x201001a,     // per unit: replaces VLIDS32_TB_PASS_RES
  VLIDS32_TB_UNIT_DSM = 0x201001b,         // per unit: replaces the host's DSM
  VLIDS32_TB_LENGTH_REPEAT = 0x201001c,    // a print is n - 1 steps longer than its image
  VLIDS32_TB_CHANNEL_FACTORS = 0x201001d,  // per channel: weighs the scan dots and the fixed dots

  VLIDS32_TB_AMOUNT_DIVISOR = 0x2060001,      // per channel; required
  VLIDS32_TB_LENGTH_STEP = 0x2060002,         // millimetres
  VLIDS32_TB_SCAN_EXTRA = 0x2060003,          // millimetres that a scan is wider than the image
  VLIDS32_TB_DOT_AMOUNT = 0x2060004,          // [dot codes][channels], ink of one dot; required
  VLIDS32_TB_SCAN_INTERVAL = 0x2060005,       // seconds from one scan event to the next
  VLIDS32_TB_PASS_TIME = 0x2060006,           // [special modes][unit groups][CRS rates], seconds
  VLIDS32_TB_MODE_DOT_FACTOR = 0x2060007,     // [special modes][dot sizes 1 to 3]
  VLIDS32_TB_DSM_SPEED = 0x2060008,           // per DSM: millimetres a second
  VLIDS32_TB_CHANNEL_DOT_FACTOR = 0x2060009,  // per channel: weighs the counted dots
  VLIDS32_TB_SCAN_MARGIN = 0x206000a,         // millimetres
  VLIDS32_TB_DSM_TIME_A = 0x206000b,          // per DSM: milliseconds, added to those of B
  VLIDS32_TB_DSM_TIME_B = 0x206000c,
  VLIDS32_TB_UNIT_TIME = 0x206000d,   // per unit: seconds, in place of the two times above
  VLIDS32_TB_UNIT_PASSES = 0x206000e  // per unit: passes that print one line
};
