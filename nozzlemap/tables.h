// Small tables that come with a nozzle-mapping resource: which ink a nozzle prints, and how the groups of the
// head are shifted or switched for an ink. A table that is not enabled answers 0.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace qxhr {

// Nozzle rows that print several inks or none, step by step along the row. One table row per ink position of
// the print unit.
struct NmTblNozzleMask {
  struct Row {
    std::vector<int16_t> starts;  // ascending nozzles at which each step begins
    std::vector<int16_t>
        values;                 // of each step: which of the row's inks prints; negative: the nozzle is idle
    std::vector<uint8_t> inks;  // of each step, with `substitution`
    std::vector<int16_t> value_of_nozzle;  // filled by Expand and Select
  };
  struct InkPlace {
    int column;  // of the ink's colour in `colours`
    int step;
  };

  bool enabled = false;
  int steps = 0;
  bool two_rows = false;      // every ink code stands for two nozzle rows
  bool substitution = false;  // inks go to the rows that name them
  std::vector<Row> rows;
  std::vector<uint8_t> colours;      // of the rows that the page's inks use, each once
  std::vector<InkPlace> ink_places;  // by ink of the page

  // Gives every row a value for each nozzle.
  void Expand(int nozzles);
  // The value of one nozzle by its position in a run of shared lines: `thresholds` are the positions at which
  // the steps begin.
  void Select(int row, int nozzle, std::span<const int16_t> thresholds, int position);
  // `row_colours`: the colour of each table row.
  void MapInks(std::span<const uint8_t> ink_codes, std::span<const uint8_t> row_colours);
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
