/*
 * Runs a colour table through an optional profile and optional callbacks, behind a C interface
 * with a handle. Creating the handle fixes the number of inputs and the list of inks; properties
 * then set the profile, the callbacks and the output form, and Process builds a result that is
 * fetched as a property. Inside, failures are thrown by Require and turned into codes by Answer at
 * the border.
 */
#include "halftone/colourtable/lut_adjust.h"

#include <algorithm>
#include <memory>
#include <new>
#include <span>
#include <vector>

#include "common/result.h"
#include "common/table_codec.h"
#include "halftone/colourtable/grid_adjuster.h"
#include "halftone/colourtable/lut.h"

namespace qxhr {
namespace {

using Bytes = std::vector<uint8_t>;

struct LutAdjustError {
  int32_t code;
};

void Require(bool valid, int32_t code) {
  if (!valid) throw LutAdjustError{code};
}

// Nothing thrown in `work` gets past here, so no exception reaches a C caller.
template <class Work>
int32_t Answer(Work&& work) noexcept {
  try {
    work();
    return 0;
  } catch (const LutAdjustError& e) {
    return e.code;
  } catch (const std::bad_alloc&) {
    return LUTADJ_ERR_MEMORY;
  } catch (...) {
    return LUTADJ_ERR_UNKNOWN;
  }
}

Bytes Decode(std::span<const uint8_t> blob, int32_t failure) {
  Bytes bytes;
  Require(LutCodec_DecodeBlob(blob, &bytes) == 0, failure);
  return bytes;
}

// A null pointer or a size of 0 or less gives an empty view.
std::span<const uint8_t> BytesAt(const void* data, int32_t size) {
  return {static_cast<const uint8_t*>(data), data && size > 0 ? static_cast<size_t>(size) : 0};
}

}  // namespace
}  // namespace qxhr

using namespace qxhr;

// Declared for C, so it lives outside the namespace.
struct CLutAdjust {
 public:
  CLutAdjust(std::span<const uint8_t> table, void* user) : user_(user) {
    CColorTableLut lut;
    Parse(table, lut);
    // AskNodes steps by the number of channels and would never end with none.
    Require(!lut.GetInkCodes().empty(), LUTADJ_ERR_DATA);
    inputs_ = lut.GetInputChannelCount();
    for (const uint8_t ink : lut.GetInkCodes()) channels_.push_back({ink, nullptr});
    // Kept as given, still encoded. Process decodes it afresh each time, so results don't build on
    // one another.
    input_.assign(table.begin(), table.end());
  }

  void GetProperty(int32_t id, int32_t* size, void* buffer) const {
    Require(size, LUTADJ_ERR_NULL);
    const std::span<const uint8_t> value = Property(id);
    Require(!value.empty(), LUTADJ_ERR_EMPTY);
    // Without a buffer the caller learns the size; with one it must pass exactly that size, not
    // merely enough.
    if (!buffer) {
      *size = static_cast<int32_t>(value.size());
      return;
    }
    Require(*size == static_cast<int32_t>(value.size()), LUTADJ_ERR_SIZE);
    std::ranges::copy(value, static_cast<uint8_t*>(buffer));
  }

  void SetProperty(int32_t id, int32_t key, int32_t size, const void* value) {
    switch (id) {
      case LUTADJ_PROP_INPUT:
        Require(size != 0, LUTADJ_ERR_SIZE);
        return ReplaceInput(BytesAt(value, size));
      case LUTADJ_PROP_RAW_OUTPUT: {
        Require(size == 1, LUTADJ_ERR_SIZE);
        // A null value means 0, though the size must still be 1.
        const uint8_t flag = value ? *static_cast<const uint8_t*>(value) : 0;
        Require(flag <= 1, LUTADJ_ERR_FLAG);
        raw_output_ = flag;
        return;
      }
      case LUTADJ_PROP_ADJUST_DATA: {
        // A null value clears the profile, whatever the size. A new one isn't decoded before
        // Process.
        Require(!value || size > 0, LUTADJ_ERR_SIZE);
        const std::span<const uint8_t> profile = BytesAt(value, size);
        adjustment_.assign(profile.begin(), profile.end());
        return;
      }
      case LUTADJ_PROP_NODE_CALLBACK: {
        Require(size == LUTADJ_CALLBACK_SIZE, LUTADJ_ERR_SIZE);
        const auto row = std::ranges::find(channels_, static_cast<uint8_t>(key), &Channel::ink);
        // The search sees only the key's low byte, so the whole key is compared too: 263 would
        // otherwise pass for ink 7.
        Require(row != channels_.end() && key == row->ink, LUTADJ_ERR_NO_CHANNEL);
        // The value is the function's own address, not a pointer to it; null takes the callback
        // away.
        row->callback = reinterpret_cast<LutAdjNodeFunc>(const_cast<void*>(value));
        return;
      }
      default:
        throw LutAdjustError{LUTADJ_ERR_PROPERTY};
    }
  }

  // A failure leaves the last result.
  void Process(int32_t flags) {
    Require((flags & ~(LUTADJ_APPLY_PROFILE | LUTADJ_ASK_NODES)) == 0, LUTADJ_ERR_PROPERTY);
    CColorTableLut lut;
    Parse(input_, lut);
    Require(inputs_ == 3 || inputs_ == 4, LUTADJ_ERR_DATA);
    if (flags & LUTADJ_APPLY_PROFILE) {
      Require(!adjustment_.empty(), LUTADJ_ERR_EMPTY);
      Require(LutGridAdjuster(Decode(adjustment_, LUTADJ_ERR_ADJUST)).Run(lut) == 0, LUTADJ_ERR_ADJUST);
    }
    // This comes after the profile, so callbacks are shown amounts already adjusted.
    if (flags & LUTADJ_ASK_NODES) AskNodes(lut);

    Bytes result = lut.Serialize();
    if (!raw_output_ && lut.type() == CColorTableLut::kBytes) {  // other tables have no packed form
      const Bytes plain = std::exchange(result, {});
      Require(LutCodec_EncodeBlob(plain, &result) == 0, LUTADJ_ERR_DATA);
    }
    result_ = std::move(result);
  }

 private:
  struct Channel {
    uint8_t ink;
    LutAdjNodeFunc callback;
  };

  static void Parse(std::span<const uint8_t> blob, CColorTableLut& lut) {
    Require(lut.Parse(Decode(blob, LUTADJ_ERR_DATA)), LUTADJ_ERR_DATA);
  }

  std::span<const uint8_t> Property(int32_t id) const {
    switch (id) {
      case LUTADJ_PROP_INPUT:
        return input_;
      case LUTADJ_PROP_RAW_OUTPUT:
        return {&raw_output_, 1};
      case LUTADJ_PROP_ADJUST_DATA:
        return adjustment_;
      case LUTADJ_PROP_RESULT:
        return result_;
      default:
        throw LutAdjustError{LUTADJ_ERR_PROPERTY};
    }
  }

  // Ink codes must match in order too, since callbacks stay tied to their channels: 0, 7 can't be
  // replaced by 7, 0. A refused table leaves the old input, and an accepted one leaves the last
  // result until Process succeeds again.
  void ReplaceInput(std::span<const uint8_t> table) {
    CColorTableLut lut;
    Parse(table, lut);
    Require(lut.GetInputChannelCount() == inputs_ &&
                std::ranges::equal(lut.GetInkCodes(), channels_, {}, {}, &Channel::ink),
            LUTADJ_ERR_DATA);
    input_.assign(table.begin(), table.end());
  }

  void AskNodes(CColorTableLut& lut) const {
    Require(std::ranges::any_of(channels_, [](const Channel& c) { return c.callback; }), LUTADJ_ERR_EMPTY);
    const std::span<const uint8_t> codes = lut.GetInkCodes();
    std::vector<int32_t> values = lut.GetNodeData();
    Require(!values.empty(), LUTADJ_ERR_EMPTY);
    // With two inks, node 1 has values 2 and 3. Each answer is stored at once, so a callback sees
    // what earlier channels answered for the same node. A failing call ends the loop before the
    // table is changed.
    for (size_t node = 0; node < values.size(); node += channels_.size())
      for (size_t i = 0; i < channels_.size(); ++i) {
        if (!channels_[i].callback) continue;
        // A callback that reports success without writing an amount sets 0.
        int32_t amount = 0;
        Require(channels_[i].callback(channels_[i].ink, static_cast<uint8_t>(channels_.size()), codes.data(),
                                      &values[node], &amount, user_) == 0,
                LUTADJ_ERR_EMPTY);
        values[node + i] = amount;
      }
    lut.SetNodeData(values);
  }

  Bytes input_;
  Bytes adjustment_;
  Bytes result_;
  std::vector<Channel> channels_;
  size_t inputs_ = 0;
  uint8_t raw_output_ = 0;
  // Handed to each callback unchanged; not owned.
  void* user_;
};

int32_t LutAdj_Create(CLutAdjust** handle, int32_t size, const void* table, void* user) {
  if (!handle) return LUTADJ_ERR_NULL;
  *handle = nullptr;
  // When the constructor throws, `new` frees the memory and the handle stays null.
  return Answer([&] { *handle = new CLutAdjust(BytesAt(table, size), user); });
}

int32_t LutAdj_Destroy(CLutAdjust** handle) {
  if (!handle) return LUTADJ_ERR_NULL;
  // The caller's handle becomes null, so a second call deletes nothing.
  delete std::exchange(*handle, nullptr);
  return 0;
}

int32_t LutAdj_GetProperty(CLutAdjust* handle, int32_t id, int32_t* size, void* buffer) {
  return handle ? Answer([&] { handle->GetProperty(id, size, buffer); }) : LUTADJ_ERR_NULL;
}

int32_t LutAdj_SetProperty(CLutAdjust* handle, int32_t id, int32_t key, int32_t size, const void* value) {
  return handle ? Answer([&] { handle->SetProperty(id, key, size, value); }) : LUTADJ_ERR_NULL;
}

int32_t LutAdj_Process(CLutAdjust* handle, int32_t flags) {
  return handle ? Answer([&] { handle->Process(flags); }) : LUTADJ_ERR_NULL;
}

uint32_t LutAdj_ToModuleError(int32_t code) {
  constexpr struct {
    int32_t code;
    Result result;
  } kResults[] = {{0, 0},
                  {LUTADJ_ERR_MEMORY, QXHR_ERR_MEMORY},
                  {LUTADJ_ERR_NULL, QXHR_ERR_BUFFER_SHORT},
                  {LUTADJ_ERR_DATA, QXHR_ERR_RESOURCE},
                  {LUTADJ_ERR_SIZE, QXHR_ERR_BUFFER_SHORT},
                  {LUTADJ_ERR_NO_CHANNEL, QXHR_ERR_RESOURCE},
                  {LUTADJ_ERR_PROPERTY, QXHR_ERR_PARAM_NOT_SUPPORT},
                  {LUTADJ_ERR_ADJUST, QXHR_ERR_RESOURCE},
                  {LUTADJ_ERR_EMPTY, QXHR_ERR_PARAM}};
  // Codes without a row, such as LUTADJ_ERR_FLAG and LUTADJ_ERR_UNKNOWN, become the internal
  // error.
  const auto row = std::ranges::find(kResults, code, &std::remove_cvref_t<decltype(kResults[0])>::code);
  return row == std::end(kResults) ? Result{QXHR_ERR_INTERNAL} : row->result;
}
