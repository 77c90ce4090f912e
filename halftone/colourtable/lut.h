// A colour table by the questions that its editors ask: one grid of 3 or 4 inputs to the printer's inks, in a
// container that may hold much else. Amounts have 8 bits or 16.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "halftone/colourtable/container.h"

namespace qxhr {

class CColorTableLut {
 public:
  enum Type : int32_t { kNone = 0, kBytes = 1, kWords = 2 };  // of the grid's numbers

  CColorTableLut() = default;
  CColorTableLut(const CColorTableLut&) = delete;  // it points into its container

  // False when the bytes hold no such table; nothing is left of an earlier one then. No bytes leave it.
  bool Parse(std::span<const uint8_t> bytes);
  std::vector<uint8_t> Serialize() const { return container_.Serialize(); }

  Type type() const { return type_; }
  size_t GetInputChannelCount() const { return grid_ ? grid_->Value(1) : 0; }
  size_t GetOutputChannelCount() const { return grid_ ? grid_->Value(2) : 0; }
  std::span<const uint8_t> GetInkCodes() const;
  std::vector<int32_t> GetAxis(size_t input) const;  // its grid's positions

  // One amount an ink for every node; the last input varies fastest. Empty unless there are 3 or 4 inputs.
  std::vector<int32_t> GetNodeData() const;
  void SetNodeData(std::span<const int32_t> values);  // as many; of each its lower bits

 private:
  void Reset();
  bool HasOneGrid() const;

  CColorTableProfile container_;
  CProfileRecord* grid_ = nullptr;  // in the container
  Type type_ = kNone;
};

}  // namespace qxhr
