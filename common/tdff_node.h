// The items of a container, reached by tag paths. TdffDirectNode reads a container as it lies in memory,
// TdffChunkNode is a tree that can be changed. Both are owned by a TdffFile (common/tdff.h), through which
// everybody reads. All operations answer a TdffError code and throw nothing. Changing a tree is contract,
// although pages only read: nothing goes for want of a caller.
#pragma once

#include <bit>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <vector>

#include "common/byte_reader.h"
#include "common/tdff_value.h"

namespace qxhr {

// Tags from the root down to an item: {0x40000015, 7}. The empty path {} is the root chunk.
class TdffPath {
 public:
  TdffPath(std::initializer_list<int32_t> tags) : tags_(tags) {}
  explicit TdffPath(std::span<const int32_t> tags) : tags_(tags.begin(), tags.end()) {}

  std::span<const int32_t> tags() const { return tags_; }
  // Of a path that is not empty: the chunk that holds the item, and the item's tag in it.
  std::span<const int32_t> parent() const { return tags().first(tags_.size() - 1); }
  int32_t last() const { return tags_.back(); }

 private:
  std::vector<int32_t> tags_;
};

struct TdffItemInfo {
  int32_t tag = 0;
  uint32_t type = 0;
  uint32_t count = 0;  // elements; of a chunk: its size in bytes
};

// The operations of every node. One that a kind of node does not offer answers TDFF_ERR_NOTSUPPORT; so does
// this class itself, which stands for a container that is not open.
class TdffNode {
 public:
  virtual ~TdffNode() = default;

  // Reading. TDFF_ERR_NOTSUPPORT: no such item; TDFF_ERR_PARAM: the path leads through an item that is no
  // chunk. Outputs are only written on success.

  // The item at the path; a chunk comes with everything below it.
  virtual uint32_t GetValue(const TdffPath& path, TdffValue& value) const;
  // What stands in the chunk at the path at position `index`, without reading its value.
  virtual uint32_t GetItemInfo(const TdffPath& chunk, uint32_t index, TdffItemInfo& info) const;
  virtual uint32_t GetItemCount(const TdffPath& chunk, uint32_t& count) const;

  // Changing. A failed operation leaves the tree as it was, but for chunks in PutItem.

  // Replaces the item with value.tag in the chunk at the path, or appends it; chunks missing on the way are
  // made. An item that is there keeps its type, else TDFF_ERR_PARAM. Into a chunk that is there the value's
  // items are put one by one (those before a failing one stay put), and its other items stay.
  virtual uint32_t PutItem(const TdffPath& chunk, TdffValue value);
  // The same for the item at the path; value.tag is ignored.
  uint32_t SetValue(const TdffPath& path, TdffValue value);
  virtual uint32_t RemoveItem(const TdffPath& path);
  // `to` counts without the item that moves.
  virtual uint32_t MoveItem(const TdffPath& chunk, uint32_t from, uint32_t to);
  virtual uint32_t SortItems(const TdffPath& chunk, bool descending);
  // The item itself, for changes in place; valid until the next change elsewhere.
  virtual uint32_t FindItem(const TdffPath& path, TdffValue*& item);
};

// Reads the bytes of a container on demand. Reading changes nothing, so threads may share it.
class TdffDirectNode : public TdffNode {
 public:
  // `root` is the offset of the root chunk.
  TdffDirectNode(std::vector<uint8_t> image, std::endian order, uint32_t root)
      : image_(std::move(image)), reader_(image_, order), root_(root) {}
  TdffDirectNode(const TdffDirectNode&) = delete;
  TdffDirectNode& operator=(const TdffDirectNode&) = delete;

  uint32_t GetValue(const TdffPath& path, TdffValue& value) const override;
  uint32_t GetItemInfo(const TdffPath& chunk, uint32_t index, TdffItemInfo& info) const override;
  uint32_t GetItemCount(const TdffPath& chunk, uint32_t& count) const override;

 private:
  std::vector<uint8_t> image_;
  ByteReader reader_;
  uint32_t root_;
};

// A container's tree in memory. Every chunk holds a tag at most once.
class TdffChunkNode : public TdffNode {
 public:
  const TdffValue& root() const { return root_; }
  // Loads the items of another node's root, as PutItem puts them.
  uint32_t Load(const TdffNode& source);

  uint32_t GetValue(const TdffPath& path, TdffValue& value) const override;
  uint32_t GetItemInfo(const TdffPath& chunk, uint32_t index, TdffItemInfo& info) const override;
  uint32_t GetItemCount(const TdffPath& chunk, uint32_t& count) const override;
  uint32_t PutItem(const TdffPath& chunk, TdffValue value) override;
  uint32_t RemoveItem(const TdffPath& path) override;
  uint32_t MoveItem(const TdffPath& chunk, uint32_t from, uint32_t to) override;
  uint32_t SortItems(const TdffPath& chunk, bool descending) override;
  uint32_t FindItem(const TdffPath& path, TdffValue*& item) override;

 private:
  TdffValue root_{0, kTdffChunk, {}, {}};
};

}  // namespace qxhr
