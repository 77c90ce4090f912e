/*
 * Answers readers over resources that are fetched from the host on first request and stored
 * unpacked in a map; the list helpers then follow offsets inside such a reader. A fetch that fails
 * leaves no entry, so the next request asks the host again. An id that is stored is answered
 * whatever kind is asked for.
 */
#include "halftone/engine/resources.h"

#include "common/table_codec.h"

namespace qxhr {

std::optional<ByteReader> EngineResourceCache::Find(int32_t id, ResourceKind kind) {
  auto found = resources_.find(id);
  if (found == resources_.end()) {
    uint32_t size = 0;
    const auto release = [this](const uint8_t* data) { host_.release_resource(host_.user, data); };
    const std::unique_ptr<const uint8_t, decltype(release)> data(
        host_.get_resource(host_.user, &size, id, static_cast<int32_t>(kind)), release);
    std::vector<uint8_t> bytes;
    if (!data || LutCodec_Decode({data.get(), size}, &bytes) != 0) return std::nullopt;
    bytes.resize(bytes.size() + 24);
    found = resources_.emplace(id, std::move(bytes)).first;
  }
  return ByteReader(found->second);
}

ByteReader EngineResourceCache::Get(int32_t id, ResourceKind kind) {
  const auto resource = Find(id, kind);
  if (!resource) throw BadResource("the host lacks engine resource " + std::to_string(id));
  return *resource;
}

void CheckClassCount(const ByteReader& resource, uint32_t count) {
  if (Form(resource) != 1 || count < 1 || count > 64) throw BadResource("bad list of resources");
}

ByteReader FirstEntry(const ByteReader& resource, uint32_t count_at) {
  const ByteReader body = Body(resource);
  CheckClassCount(resource, body.U32(count_at));
  // The entry's offset counts from the start of the resource, not from its body.
  return resource.From(body.U32(uint64_t{count_at} + 4));
}

}  // namespace qxhr
