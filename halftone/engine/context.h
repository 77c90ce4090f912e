// What a job reads from the engine's resources: colour tables, dot models, screens, phases and corrections,
// as the parsers hand them to the builders of the job's tables. The records borrow the cached resource bytes,
// so they live as long as the context, which is only until the job has started: builders copy what they keep.
// Table data is read by the builders, through the ByteReaders; a table that is too short throws BadResource
// there.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/byte_reader.h"
#include "halftone/engine/engine.h"
#include "halftone/engine/resources.h"

namespace qxhr {

// ---- Colour tables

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

struct DoubleGamma {
  int32_t at_0 = -1;  // hundredths; -1: absent
  int32_t at_255 = -1;
  bool operator==(const DoubleGamma&) const = default;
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

// ---- Dot models

struct DotModelInk {
  int32_t ink_code = 0;
  int32_t level_count = 0;           // input levels; usable tables say 256
  int32_t full_amount = 0;           // the amount of full coverage; usable tables say 4080
  int32_t amount_stride = 0;         // bytes from one amount to the next
  std::vector<int32_t> size_weight;  // relative ink of one dot, by dot size: 1 to 6 sizes
  DoubleGamma double_gamma;
  ByteReader amounts;  // 16-bit amount of level l and size k at amount_stride x (l + 256 x k)
};

struct DotModelSet {
  int32_t cumulative = -1;  // 0 or 1; -1: the resource does not say
  std::vector<DotModelInk> inks;
  const DotModelInk* Find(int32_t ink_code) const;  // null: the set lacks the ink
};

// ---- Ink corrections

struct CorrectionFlags {
  int32_t adjust = 1;     // colour adjustment applies
  int32_t calibrate = 1;  // the calibration table applies
  int32_t identify = 1;   // the printer identification applies
};

class InkCorrectionTable {
 public:
  explicit InkCorrectionTable(const ByteReader& resource);

  // The line x1, y1, x2, y2 that corrects an ink's dot size `column`; nothing when the table has none.
  std::optional<std::array<int32_t, 4>> Segment(int32_t ink_code, int32_t column) const;

  // Where that line stands at input 0 to 255: 0x8000 + 256 x (0 to 255), 0x10000 leaves the amount alone.
  // Nothing without a line that can be evaluated.
  std::optional<int32_t> Correction(int32_t ink_code, int32_t column, int32_t input) const;

 private:
  ByteReader bytes_;
  int32_t rows_ = 0;
  int32_t columns_ = 0;
};

// ---- Screens

struct ThresholdScreen {
  int32_t width = 0;
  int32_t height = 0;
  int32_t x_shift = 0;  // at most one of the two is not 0
  int32_t y_shift = 0;
  int32_t entry_bits = 16;  // 12 or 16: bits of a matrix entry; cells hold 16-bit entries
  int32_t cell_width = 0;   // 0: a plain matrix
  int32_t cell_height = 0;
  ByteReader data;

  // width x height thresholds in rows, 0 to 4095.
  std::vector<uint16_t> Thresholds() const;
};

// Where each ink starts in its screen.
class PhaseTable {
 public:
  PhaseTable() = default;
  PhaseTable(ByteReader entries, int32_t count) : entries_(entries), count_(count) {}

  int32_t X(int32_t slot, int32_t width) const { return Phase(slot, width, 0); }
  int32_t Y(int32_t slot, int32_t height) const { return Phase(slot, height, 3); }

 private:
  int32_t Phase(int32_t slot, int32_t size, int32_t part) const;  // throws BadResource

  ByteReader entries_;
  int32_t count_ = 0;
};

// By slot, that is InkSetDefinition::dither_index. Slots with the same screen share the pointer.
struct ScreenSet {
  std::array<std::shared_ptr<const ThresholdScreen>, 32> screens;
  PhaseTable phases;
};

// ---- Halftone level table

class LevelTable {
 public:
  explicit LevelTable(const ByteReader& resource);

  int32_t value_size() const { return value_size_; }  // 1 or 2

  // The block of a job; nothing when the table has none for it.
  std::optional<ByteReader> FindBlock(int32_t output_type, int32_t bit_per_color, const std::string& micro,
                                      const std::string& ink_set) const;

  // Up to four values of an ink's level (0 is the first) in a block; none when the block lacks them.
  std::vector<int32_t> Values(const ByteReader& block, int32_t ink_code, int32_t level,
                              const InkSetDefinition& ink_set) const;

 private:
  struct Name {
    std::string text;
    int32_t value;
    bool operator==(const Name& other) const { return text == other.text; }
  };
  struct Key {
    std::array<uint8_t, 4> values;  // output type, bits per colour, values of the two names; 255: any name
    ByteReader block;
    bool operator==(const Key& other) const { return values == other.values; }
  };
  static std::vector<Name> ReadNames(const ByteReader& list, int32_t error);

  int32_t value_size_ = 1;
  std::vector<Name> micro_names_, ink_set_names_;
  std::vector<Key> keys_;
};

// ---- The job's choice

// The row of the named-id text that fits the job: resource ids (-1: none) and names.
struct NamedIdSelection {
  int32_t color_luts = -1;
  int32_t ink_correction = -1;
  int32_t correction_selection = -1;
  int32_t dot_models = -1;
  int32_t black_dot_models = -1;
  int32_t dither_list = -1;
  int32_t phase_list = -1;
  std::string ink_set;
  std::string micro;
  int32_t ink_set_number = -1;  // stands in for ink code 0 in the output order
  DoubleGamma double_gamma;
};

struct HalftoneContext {
  explicit HalftoneContext(const OZR_CPR_HOST_FUNC& host = {}) : cache(host) {}

  EngineResourceCache cache;
  NamedIdSelection selection;
  InkSetDefinition ink_set;
  ColorLutRecord lut;
  DotModelSet dot_models;
  std::optional<DotModelSet> black_dot_models;
  CorrectionFlags correction_flags;
  std::optional<InkCorrectionTable> correction;
  ScreenSet screens;
  std::optional<LevelTable> levels;
};

// Reads everything that the job's row names. Throws BadResource.
HalftoneContext CreateHalftoneContext(const OZR_CPR_HALFTONE& halftone, const OZR_CPR_HOST_FUNC& host);

}  // namespace qxhr
