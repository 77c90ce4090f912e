// The engine's only way to resources: fetched from the host by number, unpacked and kept for one job start.
// Also what all its formats share: the head, the lists and the signatures.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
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

constexpr uint32_t kMaxClasses = 64;

// The entries of a list (1 to kMaxClasses), each from its first byte on: an int16 id, then what the list's
// kind adds. The count stands `count_at` bytes into the body.
std::vector<ByteReader> ListEntries(const ByteReader& resource, uint32_t count_at = 0);

// One record per class; classes with equal keys share theirs. load(key) answers the record.
template <class Record, class Key, class Load>
std::vector<std::shared_ptr<const Record>> LoadClasses(const std::vector<Key>& keys, Load&& load) {
  std::map<Key, std::shared_ptr<const Record>> loaded;
  std::vector<std::shared_ptr<const Record>> records;
  for (const Key& key : keys) {
    std::shared_ptr<const Record>& record = loaded[key];
    if (!record) record = std::make_shared<const Record>(load(key));
    records.push_back(record);
  }
  return records;
}

}  // namespace qxhr
