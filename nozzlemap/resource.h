// The nozzle-mapping resource: one printer model's head, feeds, masks and command parameters, as read for one
// print unit and paper source. Everything the core job knows about a printer is in here.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <vector>

#include "nozzlemap/commands.h"
#include "nozzlemap/tables.h"

namespace qxhr {

enum NmUnitFlag : uint32_t {
  kNmUnitRescan = 1u << 0,
  kNmUnitStartPosition = 1u << 2,
  kNmUnitSkipTable = 1u << 5,
  kNmUnitPositions = 1u << 6,
  kNmUnitMaskIdCount = 1u << 7,
  kNmUnitFeedUnits = 1u << 8,
  kNmUnitSubRows = 1u << 9,
  kNmUnitInkMasks = 1u << 10,  // a mask map for every ink
  kNmUnitCorrection = 1u << 12,
  kNmUnitCycleList = 1u << 13,
  kNmUnitInkSteps = 1u << 16,
  kNmUnitNozzleList = 1u << 17,
  kNmUnitStepFilter = 1u << 18,
  kNmUnitInkShift = 1u << 22,
  kNmUnitGroupSwitch = 1u << 23
};

enum NmMaskFlag : uint32_t {
  kNmMaskRotating63 = 0x1,  // 64-bit patterns that turn from row to row, by a sequence of 63 or 31 steps
  kNmMaskRotating31 = 0x2,
  kNmMaskSpread63 = 0x4,
  kNmMaskSpread31 = 0x8,
  kNmMaskWordByParity = 0x10,  // one byte for the whole line; scans take its sides in turn
  kNmMaskWord = 0x20,
  kNmMaskThreshold = 0x40,
  kNmMaskStored = 0x200,
  kNmMaskPattern = 0x24F,  // any of the families that have rows
  kNmMaskRowsFromEnd = 0x1000,
  kNmMaskSecondPhase = 0x2000,
  kNmMaskLevels = 0x4000,  // a range of levels instead of a value for each row
  kNmMaskFirstPhase = 0x8000
};

enum NmModeFlag : uint32_t {
  kNmModeExitFeed = 1u << 0,
  kNmModeTailWalk = 1u << 1,
  kNmModeNoLastFeed = 1u << 2,
  kNmModeTailMasks = 1u << 4,
  kNmModeTailSteps = 1u << 5,
  kNmModeCorrectedFeeds = 1u << 6,
  kNmModeFolded = 1u << 8,
  kNmModeWindows = 1u << 9,
  kNmModePairedValues = 1u << 14,
  kNmModeSplitValues = 1u << 15,
  kNmModeShiftRange = 1u << 16,
  kNmModeBodyValues = 1u << 18
};

inline bool NmIsOneOf(int value, std::initializer_list<int> values) {
  return std::find(values.begin(), values.end(), value) != values.end();
}

struct NmRange {
  int first = 0, end = 0;
  bool empty() const { return first >= end; }
  int size() const { return end - first; }
};

// A periodic feed pattern with a nozzle range for every step.
struct NmRule {
  int code = 0;  // group * 200 + type
  int type() const { return code < 0 ? -1 : code % 200; }
  int group() const { return code / 200; }

  int64_t start = 0, end = 0;  // raster lines
  std::vector<int32_t> feeds;
  std::vector<NmRange> nozzles;  // by step
  std::vector<int16_t> table_a, table_b;
  std::vector<int16_t> mask_ids;  // by step; -1: none
  int cycle() const { return int(feeds.size()); }

  struct Bound {
    uint8_t selector = 0;
    int32_t value = 0;
  };
  Bound low, high;  // window modes only
};

struct NmMode {
  struct BottomRow {  // table A: where the lead-out begins
    int64_t height;
    bool add_rest;
    int offset, phase, window;
  };
  struct TailRow {  // table B
    int64_t height;
    bool add_rest;
    int offset, step;
  };
  struct ExitRow {  // table C
    int64_t height;
    int length, phases;
  };
  struct SpecialScan {
    int code;
    int32_t index;
  };

  int pitch = 0;           // raster lines between two nozzles
  int64_t top_offset = 0;  // lines that the first scan begins above the page
  uint32_t flags = 0;      // NmModeFlag
  int query_word = 0;      // the page's start can be asked for when it is negative
  int32_t head_lines = 0;  // kNmModeShiftRange
  std::vector<NmRule> rules;
  std::vector<BottomRow> bottom;
  std::vector<TailRow> tail;
  std::vector<ExitRow> exit;
  std::vector<SpecialScan> special_scans;
  int32_t feed_base = 0;     // kNmModeCorrectedFeeds
  int tail_extra_steps = 0;  // the same, with kNmModeExitFeed and kNmModeTailSteps
};

// How the dots of a line that two scans print are shared between them.
struct NmMaskDefinition {
  uint32_t flags = 0;  // NmMaskFlag
  int rows = 0;        // of a word mask: its mode
  std::vector<int16_t> values;
  int width = 0, table = 0, step = 0;  // threshold masks
  int low = 0, high = 0;               // kNmMaskLevels
  int stored_width = 0, stored_table = 0;
};

struct NmByteTable {
  int width = 0, height = 0;
  std::vector<uint8_t> bytes;
  std::span<const uint8_t> Row(int row) const { return std::span(bytes).subspan(size_t(row) * width, width); }
};

struct NmResource {
  // The head. Lengths are in 1/length_unit inch.
  int length_unit = 0;
  int32_t page_rest = 0;  // a length, for the bottom start
  int32_t top_off = 0, bottom_off = 0;
  std::vector<int> group_nozzles;   // by group
  std::vector<int> group_overlaps;  // nozzles that a group shares with the next
  std::vector<int> row_distances;   // by nozzle row, for the feed correction
  int groups() const { return int(group_nozzles.size()); }

  // Ink codes and what the layout calls them.
  std::vector<uint8_t> ink_codes, mapped_codes;

  // The print unit.
  int resolution_x = 0, resolution_y = 0, fire_resolution = 0;
  int bits = 1;    // a dot
  int slices = 1;  // passes that share the dots of one line
  int fold_cycle = 0;
  int32_t bottom_step_flags = 0;
  uint32_t flags = 0;  // NmUnitFlag
  bool has(NmUnitFlag flag) const { return flags & flag; }

  int32_t top_offset = 0, top_offset_kind = 0, top_margin = 0, bottom_margin = 0, minimum_length = 0;
  // Pages shorter than the minimum go on with blank lines. No head needs more than the most of them; a
  // damaged minimum would.
  int32_t PlannedLength(int32_t length) const {
    constexpr int32_t kMostLines = 1 << 16;
    return std::max(length, std::min(minimum_length, kMostLines));
  }
  int32_t reported_position = 0, bottom_override = 0;
  int32_t limit_value = 0, limit_kind = 0, limit_from_first = 0, limit_add = 0;
  std::vector<uint8_t> group_use;  // by group

  int ink_positions = 0;               // nozzle rows of a group
  std::vector<uint8_t> row_codes;      // ink_positions codes for every group; one group with kNmUnitSubRows
  std::vector<int> nozzle_offsets;     // by ink position; larger ones lie further up the page
  std::vector<uint8_t> phase_table;    // mask phases
  int skip_repeat = 2;                 // kNmUnitSkipTable
  int feed_unit = 0;                   // kNmUnitFeedUnits: what a paper move counts in, per inch
  std::vector<int> feed_values;        // added to the moves in turn
  int sub_row_kind = 0, sub_rows = 1;  // kNmUnitSubRows
  std::vector<uint8_t> sub_row_codes;  // [group][ink position][sub-row]
  int cycle_factor = 0;                // kNmUnitCycleList
  std::vector<int> cycle_list, cycle_positions;  // [cycle index][slice]
  struct {                                       // kNmUnitPositions: inks that share a nozzle row
    std::vector<uint8_t> rows, inks;
    std::vector<int> shifts;  // nozzles
  } positions;

  // Masks.
  std::vector<NmMaskDefinition> masks;
  std::vector<int> mask_list;  // mask definition by mask id, or by ink and mask id
  int mask_ids = 0;
  std::vector<uint32_t> base_patterns, spread_63, spread_31;  // 64-bit patterns, high half first
  std::vector<uint8_t> sequence_63, sequence_31, phase_offsets, phase_sequence;
  std::vector<NmByteTable> thresholds, stored_masks;

  std::vector<NmMode> modes;                         // those that the unit's slots name
  std::array<int, 4> mode_slots = {-1, -1, -1, -1};  // index into modes
  const NmMode* Mode(int slot) const { return mode_slots[slot] < 0 ? nullptr : &modes[mode_slots[slot]]; }

  NmCommandInfo commands;
  int32_t head_lines = 0;  // that a scan may read below its position

  NmTblNozzleMask ink_steps;
  NmTblInkShift ink_shift;
  NmTblGroupSwitch group_switch;
  NmTblMaskFilter step_filter;
  struct {
    int value = 0;
    std::vector<int> nozzles;
  } nozzle_list;
};

// Reads a plain resource item. Throws NmError; 20809 for an item that ends early or contradicts itself.
NmResource NmReadResource(std::span<const uint8_t> item, int32_t unit, int32_t paper_source);

}  // namespace qxhr
