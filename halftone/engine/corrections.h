// Corrections of ink amounts: which of them apply, a line for every ink and dot size, and the table that
// tells where a printer's identification holds what was measured of its nozzles.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "halftone/engine/resources.h"

namespace qxhr {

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

// What applies to a job.
struct InkCorrections {
  bool adjust = true;     // the colour adjustments
  bool calibrate = true;  // the calibration table
  bool identify = true;   // the printer identification, by `table`
  std::optional<InkCorrectionTable> table;
};

// A job names a selection, which tells all of this, or the table alone; -1: none. Throws BadResource.
InkCorrections LoadInkCorrections(EngineResourceCache& cache, int32_t selection_id, int32_t table_id);

}  // namespace qxhr
