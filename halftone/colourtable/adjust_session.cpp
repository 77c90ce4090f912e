/*
 * Edits one colour table through a LutAdj handle: GetResult unpacks and checks the table, sets
 * what the session was given, runs the process and fetches the new table. When ink layers change
 * planes, the process calls back for single inks of a node. BeginNode then works out all inks of
 * that node at once, and the later calls for it read the kept amounts.
 */
#include "halftone/colourtable/adjust_session.h"

#include <algorithm>
#include <limits>
#include <memory>

#include "common/table_codec.h"
#include "halftone/colourtable/lut.h"
#include "halftone/colourtable/lut_adjust.h"

namespace qxhr {
namespace {

constexpr uint8_t kUnusedInk = 255;

struct Destroyer {
  void operator()(CLutAdjust* handle) const { LutAdj_Destroy(&handle); }
};

}  // namespace

Result CLutAdjustSession::GetResult(std::span<const uint8_t> table, std::vector<uint8_t>& result) {
  std::vector<uint8_t> plain;
  CColorTableLut lut;
  if (LutCodec_DecodeBlob(table, &plain) != 0 || !lut.Parse(plain)) return QXHR_ERR_RESOURCE;
  const auto size = static_cast<int32_t>(plain.size());
  CLutAdjust* handle = nullptr;
  int32_t code = LutAdj_Create(&handle, size, plain.data(), this);
  // Owns the handle on every way out, the early return below included; a null handle is left
  // alone. `plain` was declared earlier and so outlives it.
  const std::unique_ptr<CLutAdjust, Destroyer> owner(handle);
  // The first error sticks: later settings and steps are skipped, and the code is translated once
  // at the end.
  const auto set = [&](int32_t id, int32_t key, size_t value_size, const void* value) {
    if (code == 0) code = LutAdj_SetProperty(handle, id, key, static_cast<int32_t>(value_size), value);
  };

  const uint8_t raw = 1;  // packing takes as long as a whole job start
  set(LUTADJ_PROP_RAW_OUTPUT, 0, 1, &raw);
  int32_t flags = 0;
  if (!profile_.empty()) {
    set(LUTADJ_PROP_ADJUST_DATA, 0, profile_.size(), profile_.data());
    flags |= LUTADJ_APPLY_PROFILE;
  }
  const std::vector<size_t> changed = layers_ ? layers_->ChangedPlanes() : std::vector<size_t>();
  if (!changed.empty()) {
    const std::span<const uint8_t> codes = lut.GetInkCodes();
    // The callback finds an ink's plane by its place among the table's codes, so the codes before
    // the first unused one must equal `inks_` in number and order.
    if (!std::ranges::equal(codes.begin(), std::ranges::find(codes, kUnusedInk), inks_.begin(), inks_.end()))
      return QXHR_ERR_PARAM;
    amount_shift_ = lut.type() == CColorTableLut::kWords ? 8 : 0;
    // No channel is larger, so the first call begins a node.
    asked_ = std::numeric_limits<size_t>::max();
    for (const size_t plane : changed)
      set(LUTADJ_PROP_NODE_CALLBACK, inks_[plane], LUTADJ_CALLBACK_SIZE,
          reinterpret_cast<const void*>(&LutAdj_NodeCallback));
    flags |= LUTADJ_ASK_NODES;
  }
  if (code == 0) code = LutAdj_Process(handle, flags);

  int32_t result_size = 0;
  // Without a buffer the call tells the size only; the second one fills the result.
  if (code == 0) code = LutAdj_GetProperty(handle, LUTADJ_PROP_RESULT, &result_size, nullptr);
  if (code == 0) {
    result.resize(static_cast<size_t>(result_size));
    code = LutAdj_GetProperty(handle, LUTADJ_PROP_RESULT, &result_size, result.data());
  }
  return LutAdj_ToModuleError(code);
}

// A node's inks are asked for in the order of its channels.
int32_t CLutAdjustSession::LutAdj_NodeCallback(uint8_t ink, uint8_t, const uint8_t* ink_codes,
                                               const int32_t* amounts, int32_t* out, void* session) {
  auto& self = *static_cast<CLutAdjustSession*>(session);
  const auto channel =
      static_cast<size_t>(std::find(ink_codes, ink_codes + self.inks_.size(), ink) - ink_codes);
  // Channels rise within a node, so one that does not rise belongs to the next node. With channels
  // 0 and 2 changed the calls run 0, 2, 0, 2; with 2 alone they run 2, 2, which is why equal
  // counts too.
  if (channel <= self.asked_) self.BeginNode(amounts);
  self.asked_ = channel;
  *out = self.node_[channel];
  return 0;
}

void CLutAdjustSession::BeginNode(const int32_t* amounts) {
  const auto level_of = [&](size_t i) { return static_cast<uint8_t>(amounts[i] >> amount_shift_); };
  levels_.resize(inks_.size());
  for (size_t i = 0; i < levels_.size(); ++i) levels_[i] = level_of(i);
  layers_->ApplyToNode(levels_);
  node_.assign(amounts, amounts + inks_.size());
  // With a shift of 8, amount 0x1234 has level 0x12. It stays 0x1234 if the layers leave that
  // level, and becomes 0x1000 if they make it 0x10.
  for (size_t i = 0; i < levels_.size(); ++i)
    if (levels_[i] != level_of(i))
      node_[i] = levels_[i] << amount_shift_;  // else 16 bits keep their precision
}

}  // namespace qxhr
