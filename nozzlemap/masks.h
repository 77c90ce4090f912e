// Masks for lines that two scans print: each scan takes the dots that its side of a mask leaves it. Two sides
// together are the whole line.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <vector>

#include "nozzlemap/resource.h"

namespace qxhr {

// Repeats along the line; reading may begin anywhere in the first period.
struct NmMaskRow {
  const uint8_t* bytes = nullptr;  // two periods; null: no mask
  int period = 0;
};

// Both sides of a mask, row by row.
class NmMaskPattern {
 public:
  NmMaskPattern(int rows, int blocks, int width);

  int rows() const { return rows_; }
  int width() const { return width_; }
  int blocks() const { return blocks_; }
  NmMaskRow Row(int side, int block, int64_t row, int64_t phase) const;
  // A row's bytes of side 1; side 2 gets the others.
  void SetRow(int block, int row, std::span<const uint8_t> bytes);
  void SetSide(int side, int block, int row, std::span<const uint8_t> bytes);

 private:
  int rows_, blocks_, width_, period_;
  std::vector<uint8_t> sides_[2];  // [block][row][two periods]
};

class NmMasks {
 public:
  explicit NmMasks(const NmResource& resource);
  void StartPage(std::span<const uint8_t> ink_codes);

  // Null: the nozzle has no mask.
  const NmMaskDefinition* Definition(int mask_id, int ink) const;
  // Made once for each definition. One without rows takes them from the run of nozzles that it is for.
  const NmMaskPattern* Pattern(const NmMaskDefinition& definition, int run);
  NmMaskRow Word(int side) const;

  // Where a pattern begins on the line, in bytes, by the scan that it is for.
  int Phase(int64_t scan, int group, int ink) const;

 private:
  NmMaskPattern Make(const NmMaskDefinition& definition, int rows) const;
  NmMaskPattern Rotating(const NmMaskDefinition& definition, int rows) const;
  NmMaskPattern Spread(const NmMaskDefinition& definition, int rows) const;
  NmMaskPattern Thresholds(const NmMaskDefinition& definition, int rows) const;
  NmMaskPattern Stored(const NmMaskDefinition& definition, int rows) const;
  int Level(const NmMaskDefinition& definition, int row, int rows) const;
  const std::vector<uint8_t>& SequenceOf(const NmMaskDefinition& definition) const;

  const NmResource& resource_;
  std::vector<uint8_t> sequence_63_, sequence_31_, phase_sequence_;
  std::vector<uint8_t> word_[2];   // two periods of each side
  std::vector<int> ink_places_;    // of the page's inks among the codes of the mask list
  std::vector<int> phase_places_;  // and among the row codes
  size_t mask_codes_ = 1;          // columns of the mask list
  std::map<std::pair<const NmMaskDefinition*, int>, NmMaskPattern> patterns_;
};

// masked[i] = line[i] & mask, and the same with two masks.
void NmMask_AndOne(std::span<const uint8_t> line, NmMaskRow mask, uint8_t* masked);
void NmMask_AndTwo(std::span<const uint8_t> line, NmMaskRow first, NmMaskRow second, uint8_t* masked);

}  // namespace qxhr
