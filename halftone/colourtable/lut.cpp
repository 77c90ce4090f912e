/*
 * Finds the one grid in a loaded container and answers questions about it from the numbered fields
 * of its record. The grid pointer leads into the container, so Reset clears both together. Without
 * a grid the getters return nothing, but SetNodeData uses the pointer unchecked and needs a
 * successful Parse before it.
 */
#include "halftone/colourtable/lut.h"

namespace qxhr {
namespace {

// Fields of a grid's record; 1 and 2 are its numbers of inputs and inks.
enum Field : int { kGridSizes = 4, kInkCodes = 5, kAxes = 6, kNodes = 7 };

constexpr uint32_t kByteGrid = TagSignature("clut"), kWordGrid = TagSignature("wlut");
constexpr uint32_t kByteCompanions[] = {TagSignature("mlut"), TagSignature("cgry"), TagSignature("gmcn")};
constexpr uint32_t kWordCompanions[] = {TagSignature("wmlt"), TagSignature("wgry"), TagSignature("wgcn")};

}  // namespace

void CColorTableLut::Reset() {
  container_.Clear();
  grid_ = nullptr;
  type_ = kNone;
}

bool CColorTableLut::Parse(std::span<const uint8_t> bytes) {
  if (bytes.empty()) return false;
  Reset();
  if (!container_.LoadMemory(bytes) || !HasOneGrid() || !container_.FindTag(TagSignature("rstp"))) {
    Reset();
    return false;
  }
  // Exactly one of the two names is present here, so without a byte grid there is a word grid, and
  // the pointer below isn't null.
  const bool bytes_wide = container_.FindTag(kByteGrid);
  const uint32_t tag = bytes_wide ? kByteGrid : kWordGrid;
  CProfileRecord* grid = container_.FindTag(tag);
  if (grid->type() != tag) {  // another record under that name has other fields
    Reset();
    return false;
  }
  type_ = bytes_wide ? kBytes : kWords;
  grid_ = grid;
  return true;
}

// And nothing that belongs to a grid of the other width.
bool CColorTableLut::HasOneGrid() const {
  const bool bytes = container_.FindTag(kByteGrid), words = container_.FindTag(kWordGrid);
  // Equal means both grids or neither.
  if (bytes == words) return false;
  for (const uint32_t tag : bytes ? kWordCompanions : kByteCompanions)
    if (container_.FindTag(tag)) return false;
  return true;
}

std::span<const uint8_t> CColorTableLut::GetInkCodes() const {
  return grid_ ? std::as_const(*grid_).Field(kInkCodes) : std::span<const uint8_t>();
}

std::vector<int32_t> CColorTableLut::GetAxis(size_t input) const {
  if (input >= GetInputChannelCount()) return {};
  size_t first = 0;
  // The axes lie one behind another in a single field: with sizes 2, 3 and 2, input 2 starts at 2
  // + 3 = 5.
  for (size_t i = 0; i < input; ++i) first += grid_->Value(kGridSizes, i);
  std::vector<int32_t> positions;
  for (size_t i = 0; i < grid_->Value(kGridSizes, input); ++i)
    positions.push_back(static_cast<int32_t>(grid_->Value(kAxes, first + i)));
  return positions;
}

std::vector<int32_t> CColorTableLut::GetNodeData() const {
  // This also guards against a missing grid, for which the count is 0.
  if (GetInputChannelCount() != 3 && GetInputChannelCount() != 4) return {};
  const std::vector<uint32_t> values = grid_->Values(kNodes);
  return {values.begin(), values.end()};
}

void CColorTableLut::SetNodeData(std::span<const int32_t> values) {
  grid_->SetValues(kNodes, {values.begin(), values.end()});
}

}  // namespace qxhr
