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

std::vector<ByteReader> ListEntries(const ByteReader& resource, uint32_t count_at) {
  const ByteReader body = Body(resource);
  const uint32_t count = body.U32(count_at);
  if (Form(resource) != 1 || count < 1 || count > kMaxClasses) throw BadResource("bad list of resources");
  std::vector<ByteReader> entries;
  for (const ByteReader& offset : body.Records(uint64_t{count_at} + 4, count, 4))
    entries.push_back(resource.From(offset.U32(0)));
  return entries;
}

}  // namespace qxhr
