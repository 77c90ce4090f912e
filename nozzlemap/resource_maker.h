// Writes nozzle-mapping resources: print heads, feeds and masks as the module reads them. For the sample
// printer and the tests; it is no part of the module.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "examples/printed_page/printed_page.h"

namespace qxhr {

struct NmInkModel {
  uint8_t code = 0;       // as the halftone resource names it
  uint8_t colour = 0;     // as the printer commands name it
  int nozzle_offset = 0;  // page lines; 0 for the lowest row, larger ones lie further up the page
};

// A periodic feed pattern with a nozzle range for each step.
struct NmRuleModel {
  int code = 1;  // group * 200 + type
  int32_t start = 0, end = 0;
  std::vector<int> feeds;
  std::vector<std::array<int, 2>> nozzles;  // [first, end) for each feed
  std::vector<int> table_a = {1}, table_b = {1};
  std::vector<int> mask_ids;  // one for each feed, or none
  struct Window {
    uint8_t low_selector = 0, high_selector = 0;
    int32_t low = 0, high = 0;
  } window;  // written with mode flag bit 9
};

struct NmModeModel {
  uint32_t key = 1;
  int pitch = 1;       // page lines between two nozzles
  int top_offset = 0;  // page lines that the first scan begins above the page
  uint32_t flags = 0;
  int query_word = 0;
  std::vector<NmRuleModel> rules;
  std::vector<std::array<int, 5>> bottom = {
      {1, 0, 0, 0, 0}};                                      // height, use rest, offset, phase, window choice
  std::vector<std::array<int, 4>> tail;                      // height, add rest, offset, step
  std::vector<std::array<int, 3>> exit;                      // height, length, phases
  std::vector<std::array<int, 2>> special_scans;             // code, index
  int feed_base = 0, tail_extra_steps = 0, shift_range = 0;  // written with mode flag bits 6, 0 + 5 and 16
};

struct NmMaskModel {
  uint32_t flags = 0x20;
  std::vector<int> values;  // one for each row; a word mask has one
  int rows = -1;            // -1: as many as there are values
  int width = 0, table = 0, step = 0;
  std::array<int, 3> range = {};
};

struct NmMatrixModel {
  int width = 0, height = 0;
  std::vector<uint8_t> bytes;
};

// One print unit with up to four modes, on one print head.
struct NmCoreModel {
  int minor = 10;                   // format version 1.minor
  uint32_t unit = 0;                // print unit number, kParamPrintUnit
  uint32_t paper_sources = 1;       // bit j: paper source j
  std::vector<int> group_nozzles;   // the head's segments
  std::vector<int> group_overlaps;  // nozzles between one segment and the next
  std::vector<NmInkModel> inks;
  std::vector<int> row_kinds;  // by nozzle row, or none
  int resolution_x = 720, resolution_y = 720, fire_resolution = 720;
  int bits = 1;    // a dot
  int slices = 1;  // passes that share the dots of one line
  int fold_cycle = 1;
  int head_span = 1;   // page lines from the first nozzle of any row to the last of any row, both counted
  int top_offset = 0;  // page line of the first nozzle before the first paper move
  int top_margin = 0, bottom_margin = 0, minimum_length = 1;
  uint32_t flags = 0;
  std::vector<NmModeModel> modes;  // the first is the one that prints
  std::vector<NmMaskModel> masks;
  std::vector<int> mask_of_id;  // mask record of each mask id; empty: the id itself
  std::vector<uint32_t> base_patterns, spread_63, spread_31;
  std::vector<uint8_t> phase_offsets;
  std::vector<uint8_t> phase_table;
  std::vector<NmMatrixModel> thresholds, stored_masks;
  std::vector<std::vector<uint8_t>> blocks;  // bytes of the optional unit blocks, in the order they are read
  int compression = 0;                       // 0: none; else the shortest run, its sign picks the coder
  int vsl_e = 5, vsl_m = 6;
  std::vector<uint8_t> vsl_f = {0x11, 0x22};
  int base_unit = 1440;
  int command_flags = 0;

  std::vector<uint8_t> Item() const;
  PrintHead Head() const;  // for a PrintedPage of what the module prints with this model
};

// `nozzles` and `pitch` without a common divisor: the feed is the nozzle count and every line gets one pass.
// Pitch 1 is the plain single pass.
NmCoreModel InterleavedModel(std::vector<NmInkModel> inks, int nozzles, int pitch, int bits = 1);

// Lines near the seams of the feeds are printed in two passes that share their dots through a word mask.
NmCoreModel SharedLinesModel(std::vector<NmInkModel> inks);

// Two head segments that share two nozzles.
NmCoreModel TwoSegmentModel(NmInkModel ink);

// Two passes a line: one prints the even dots, one the odd ones.
NmCoreModel SlicedModel(std::vector<NmInkModel> inks);

// The resource of printers that take whole lines: `band_lines` lines of an ink in each raster block.
std::vector<uint8_t> SimpleTransformItem(int band_lines, int compression,
                                         const std::vector<NmInkModel>& inks);

constexpr int32_t kSimpleTransformItem = 768;  // the core items' default id is 256

// A container file of the module: items by id.
std::vector<uint8_t> NozzleContainer(const std::map<int32_t, std::vector<uint8_t>>& items);
void WriteNozzleContainer(const std::string& path, const std::map<int32_t, std::vector<uint8_t>>& items);

}  // namespace qxhr
