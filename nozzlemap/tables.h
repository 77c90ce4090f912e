// Small tables that come with a nozzle-mapping resource: which ink a nozzle prints, and how the groups of the
// head are shifted or switched for an ink. A table that is not enabled answers 0. What the host sets in them
// belongs to the logic engine, which has copies; it is contract, though no page of this module's sets any.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace qxhr {

// Ink steps: nozzle rows that print several inks or none, step by step along the row. One table row per ink
// position of the print unit. Its name is the resource's; it has nothing to do with the masks of masks.h.
struct NmTblNozzleMask {
  struct Row {
    std::vector<int16_t> starts;  // ascending nozzles at which each step begins
    std::vector<int16_t> values;  // of each step: the row's ink that prints; negative: the nozzle is idle
    std::vector<uint8_t> inks;    // of each step, with `substitution`
  };
  // Which of the rows print a page's inks.
  struct InkMap {
    struct Place {
      int column;  // of the ink's colour in `colours`
      int step;
    };
    std::vector<uint8_t> colours;  // of the rows, each once
    std::vector<Place> places;     // by ink
  };

  bool enabled = false;
  int steps = 0;
  bool two_rows = false;      // every ink code stands for two nozzle rows
  bool substitution = false;  // inks go to the rows that name them
  std::vector<Row> rows;

  int StepOfNozzle(int row, int nozzle) const;
  // The same by a nozzle's position in a run of shared lines: `thresholds` are the positions at which the
  // steps begin.
  int StepAt(std::span<const int16_t> thresholds, int position) const;
  // `row_colours`: the colour of each table row.
  InkMap MapInks(std::span<const uint8_t> ink_codes, std::span<const uint8_t> row_colours) const;
};

// Ink steps that stay idle in some nozzle rows, when the host chooses a list.
struct NmTblMaskFilter {
  bool enabled = false;
  std::vector<int16_t> kinds;               // by row; those of kind 2 are filtered
  std::vector<uint8_t> inks;                // by row
  std::vector<std::vector<int16_t>> lists;  // of the steps that print all the same
  int selected = 0;                         // 1 or 2: a list; else nothing is filtered

  bool Drops(uint8_t ink, int step) const;
};

// Shifts of an ink's nozzles within each group of the head, computed from factors that the host gives.
struct NmTblInkShift {
  struct Source {
    std::vector<int16_t> numerators, denominators;  // by group
  };

  bool enabled = false;
  int scale = 0;
  std::vector<int16_t> source_rows;           // by row
  std::vector<uint8_t> inks;                  // by row
  std::vector<std::vector<int16_t>> results;  // by row and group; empty until computed

  void Compute(const std::vector<Source>& sources);
  int Lookup(uint8_t ink, int group) const;
};

// Which group of the head prints an ink when the host uses only some of them.
struct NmTblGroupSwitch {
  bool enabled = false;
  int groups = 0;
  std::vector<int16_t> kinds;   // by row, 1 or 2
  std::vector<uint8_t> inks;    // by row
  std::vector<int16_t> values;  // by row; empty until the host sets them
  int reference_row = 0;

  void SetKindOffsets(int kind, std::span<const int16_t> used_groups);
  int ValueByInk(uint8_t ink) const;
  int Selected() const { return values.empty() ? 0 : values[reference_row]; }
  bool active() const { return enabled && !values.empty(); }
};

}  // namespace qxhr
