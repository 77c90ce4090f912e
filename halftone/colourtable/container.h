// The colour-table container: a 20-byte header, a directory and up to 64 tagged bodies. Reads one from bytes
// or a file, edits it tag by tag and writes it back. A packed container goes through common/table_codec.h
// first.
//
//   CColorTableProfile table;
//   CProfileRecord* grid = table.AddTag(TagSignature("clut"));
//   grid->SetValues(1, {3});           // input channels, then the other fields in order
//   std::vector<uint8_t> bytes = table.Serialize();
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <span>
#include <string>
#include <vector>

#include "halftone/colourtable/container_record.h"

namespace qxhr {

class CColorTableProfile {
 public:
  static constexpr size_t kMaxTags = 64;

  CColorTableProfile() { Clear(); }

  // False when the bytes are no container. One without the right first bytes leaves this one untouched; any
  // other failure empties it.
  bool LoadMemory(std::span<const uint8_t> bytes);
  bool LoadFile(const std::string& path);
  bool SaveFile(const std::string& path) const;

  size_t ComputeLayout() const;  // size of the written container
  std::vector<uint8_t> Serialize() const;

  // A new record under `tag`, in place of the one that is there; null when there is no room. Stays valid
  // until a tag is removed.
  CProfileRecord* AddTag(uint32_t tag, uint32_t type);
  CProfileRecord* AddTag(uint32_t tag) { return AddTag(tag, tag); }
  CProfileRecord* FindTag(uint32_t tag);  // the last one of that name, or null
  const CProfileRecord* FindTag(uint32_t tag) const;
  int RemoveTag(uint32_t tag);  // the number of tags left, -1 when it is absent
  void Clear();

  size_t GetTagCount() const { return tags_.size(); }
  uint32_t GetTagSignature(size_t index) const { return tags_[index].signature; }
  std::array<uint8_t, 20>& GetHeader() { return header_; }

 private:
  struct Tag {
    uint32_t signature;
    CProfileRecord record;
  };
  int Version() const;
  int FindEntry(uint32_t tag) const;

  std::array<uint8_t, 20> header_;
  std::deque<Tag> tags_;  // records keep their address when one is added
};

}  // namespace qxhr
