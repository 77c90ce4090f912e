// The engine's only way to resources: fetched from the host by number, unpacked and kept for one job start.
// Also what its formats share: the head, the lists and the signatures, and the double gamma.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "common/byte_reader.h"
#include "halftone/engine/engine.h"

namespace qxhr {

// For the host alone: resource ids are one name space.
enum class ResourceKind : int32_t {
  kNamedIds = 0,
  kColorTable = 1,
  kColorLutList = 2,
  kDotModelSet = 3,
  kDotModelList = 4,
  kInkCorrection = 5,
  kCorrectionSelection = 6,
  kLevelTable = 7,
  kDitherMember = 8,
  kScreen = 9,
  kDitherList = 10,
  kPhaseTable = 11,
  kPhaseList = 12,
};

// Resource ids that no row of the named-id text gives.
constexpr int32_t kNamedIdsId = 0;
constexpr int32_t kLevelTableId = 991;

// Owns a copy of every resource that was asked for. The readers it answers stay valid while it lives, moved
// or not.
class EngineResourceCache {
 public:
  explicit EngineResourceCache(const OZR_CPR_HOST_FUNC& host) : host_(host) {}

  // The resource and the 24 zero bytes that follow it here; nothing when the host lacks it or it cannot be
  // unpacked.
  std::optional<ByteReader> Find(int32_t id, ResourceKind kind);
  ByteReader Get(int32_t id, ResourceKind kind);  // throws BadResource instead

 private:
  OZR_CPR_HOST_FUNC host_;
  std::map<int32_t, std::vector<uint8_t>> resources_;
};

// Most resources carry their signature at byte 4, the form at 8 and the offset of the body at 12.
inline uint32_t Signature(const ByteReader& resource) { return resource.U32(4); }
inline int32_t Form(const ByteReader& resource) { return resource.I32(8); }
inline ByteReader Body(const ByteReader& resource) { return resource.From(resource.U32(12)); }

// Lists name a resource for each of up to 64 colour classes. The engine has one class: all others are left
// unread. Throws BadResource for another count.
void CheckClassCount(const ByteReader& resource, uint32_t count);

// The first entry of a list, from its first byte on: an int16 id, then what the list's kind adds. The count
// stands `count_at` bytes into the body.
ByteReader FirstEntry(const ByteReader& resource, uint32_t count_at = 0);

struct DoubleGamma {
  int32_t at_0 = -1;  // hundredths; -1: absent
  int32_t at_255 = -1;
  bool operator==(const DoubleGamma&) const = default;
};

}  // namespace qxhr
