// Colour tables as the resources hold them: what a container has for colour conversion, direct inks of greys
// and monochrome photos. Values are read later, through the ByteReaders, by the builders of the job's tables.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "halftone/engine/resources.h"

namespace qxhr {

// Node table or curve of a colour table. Values are bytes (0 to 255) in format 1, 16-bit (0 to 65280) in
// format 2.
struct LutTable {
  int32_t inputs = 0;              // 3 or 4 in a grid, 1 in a curve
  int32_t stride = 0;              // output values of one node, the unused ones included
  int32_t nodes = 0;               // per axis
  std::vector<int32_t> ink_codes;  // the used outputs in order; empty in a curve
  std::vector<int32_t> axis;       // `nodes` input values, from 0 to the largest, never falling
  ByteReader data;                 // nodes^inputs x stride values, the last input fastest
};

// Direct inks of grey inputs ("egry"): `rows` rows of `stride` 16-bit values.
struct DirectTable {
  int32_t inputs = 0;
  int32_t stride = 0;
  int32_t rows = 0;
  int32_t gamma = 0;  // hundredths
  int32_t value_max = 0;
  std::vector<int32_t> ink_codes;
  std::vector<int32_t> axis;  // bytes
  ByteReader data;
};

// How the inks of monochrome photos follow a tint: piecewise-linear lists of six inputs and six outputs. [0]
// and [1] belong to the two tinting inks or their light versions, [2] to the ink of code 3.
struct ToningLists {
  int32_t mode = 0;
  std::array<std::array<int32_t, 6>, 3> inputs{};
  std::array<std::array<int32_t, 6>, 3> outputs{};
};

// Inks of monochrome photos ("mtnd"): `rows` rows of `stride` 16-bit values.
struct MonoToneTable {
  int32_t stride = 0;
  int32_t rows = 0;
  int32_t gamma = 0;  // hundredths
  int32_t value_max = 0;
  std::vector<int32_t> ink_codes;
  std::vector<int32_t> axis;  // bytes
  ByteReader data;
  std::optional<int32_t> ink_limit;  // of ink code 20
  std::optional<ToningLists> toning;
};

struct ColorLutRecord {
  int32_t format = 0;  // 1: 8-bit values, 2: 16-bit values or monochrome photo
  std::optional<LutTable> grid;
  std::optional<LutTable> curve;
  std::optional<DirectTable> direct;
  std::optional<MonoToneTable> mono_tone;
  DoubleGamma colour_gamma;
  DoubleGamma mono_gamma;
  int32_t gamma = -1;                   // hundredths; -1: absent
  std::vector<int32_t> node_positions;  // the working grid that the list asks for; empty: the engine's own
  ByteReader container;                 // all bytes of the table, for telling equal tables
};

// All of it throws BadResource for whatever breaks the format's rules.
ColorLutRecord ParseColorTable(const ByteReader& container);
ColorLutRecord OZR_LoadColorLutRecord(EngineResourceCache& cache, int32_t list_id);

}  // namespace qxhr
