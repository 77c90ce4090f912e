/*
 * Answers reads of a tagged container in two ways: straight from its stored bytes, or from a tree
 * of values in memory that can also be changed. For stored bytes a StoredChunk walks the entry
 * tables, follows offsets and copies values out, while a budget limits what one read may cost.
 * Whatever is loaded or put into a tree goes through Merge, which keeps each tag once in a chunk.
 * The helpers throw, and the public methods turn that into error codes with TdffCatch.
 */
#include "common/tdff_node.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

namespace qxhr {
namespace {

// Bounds the recursion, which an offset leading back to an outer chunk would otherwise keep going.
// The root counts as level 1, so a read of the root takes 32 levels and refuses the next.
constexpr int kMaxDepth = 32;
constexpr uint64_t kEntrySize = 16;

// Entries may share a chunk or a value, so a small file could unfold to any size. One read may cost this many
// times the container's size; what our writer writes costs at most 1.
constexpr uint64_t kMaxUnfolding = 16;

[[noreturn]] void Fail(TdffError code) { throw TdffException(code); }

struct Entry {
  TdffItemInfo info;
  uint64_t field;  // offset of the four bytes that hold the value or its offset
};

// One chunk in a container's bytes. Offsets in its entries count from its own start.
class StoredChunk {
 public:
  StoredChunk(const ByteReader& image, uint64_t start)
      : image_(image), start_(start), count_(image.U32(start)) {
    // A container may end with a value of one to three bytes, without the rest of its field.
    const uint64_t table = count_ * kEntrySize;
    // An empty chunk must skip this check, because 0 - 3 would become a huge unsigned number.
    // Bytes that are missing at the end and do belong to a value are noticed later, when Value()
    // asks for them.
    if (table && !image.Holds(start + 4, table - 3)) throw BadResource();
  }

  uint32_t count() const { return count_; }

  // Does not check the index; callers keep it below count().
  Entry At(uint32_t index) const {
    const uint64_t at = start_ + 4 + index * kEntrySize;
    return {{image_.I32(at), image_.U32(at + 4), image_.U32(at + 8)}, at + 12};
  }

  // Where a tag is stored twice, the first entry is found.
  Entry Find(int32_t tag) const {
    for (uint32_t i = 0; i < count_; ++i)
      if (image_.I32(start_ + 4 + i * kEntrySize) == tag) return At(i);
    Fail(TDFF_ERR_NOTSUPPORT);
  }

  // The offset counts from this chunk, not from the container: 74 in a chunk at 28 leads to 102.
  // The sum has 64 bits, so it cannot wrap back to a small number.
  StoredChunk Nested(const Entry& entry) const {
    if (entry.info.type != kTdffChunk) Fail(TDFF_ERR_PARAM);
    return {image_, start_ + image_.U32(entry.field)};
  }

  StoredChunk Nested(std::span<const int32_t> tags) const {
    StoredChunk chunk = *this;
    for (const int32_t tag : tags) chunk = chunk.Nested(chunk.Find(tag));
    return chunk;
  }

  // `budget`: bytes that this read may still cost.
  std::vector<TdffValue> Items(int depth, uint64_t& budget) const {
    if (depth > kMaxDepth) Fail(TDFF_ERR_PARAM);
    // Paid before anything is reserved, so a chunk that the budget cannot cover takes no memory.
    Spend(count_ * kEntrySize, budget);
    std::vector<TdffValue> items;
    items.reserve(count_);
    for (uint32_t i = 0; i < count_; ++i) items.push_back(Value(At(i), depth, budget));
    return items;
  }

  // Copies a value out and turns it into native order, leaving the image untouched for other
  // readers. Up to four bytes lie in the entry itself: one int32 does, while three int16 take 6
  // bytes and are found through an offset. For a chunk the stored count is not consulted, since
  // its table has its own.
  TdffValue Value(const Entry& entry, int depth, uint64_t& budget) const {
    const auto& [tag, type, count] = entry.info;
    if (type == kTdffChunk) return {tag, type, {}, Nested(entry).Items(depth + 1, budget)};
    const uint32_t element_size = TdffElementSize(type);
    // An unknown type passes only with count 0, where no element size is needed.
    if (count && !element_size) Fail(TDFF_ERR_PARAM);
    const uint64_t size = uint64_t{count} * element_size;
    const bool is_inline = size <= 4;
    const auto bytes = image_.Bytes(is_inline ? entry.field : start_ + image_.U32(entry.field), size);
    // Inline bytes were already paid for with their entry.
    if (!is_inline) Spend(size, budget);
    TdffValue value{tag, type, {bytes.begin(), bytes.end()}, {}};
    TdffConvert(type, value.data, image_.order());
    return value;
  }

 private:
  static void Spend(uint64_t size, uint64_t& budget) {
    // Compared before subtracting, because an unsigned budget would wrap to a huge one.
    if (size > budget) Fail(TDFF_ERR_PARAM);
    budget -= size;
  }

  ByteReader image_;
  uint64_t start_;
  uint32_t count_;
};

// Puts items into a chunk of a tree: those with a tag that is there are replaced, chunks item by item.
void Merge(TdffValue& chunk, std::vector<TdffValue> items) {
  // Holds indexes rather than pointers, since push_back below may move the items.
  std::unordered_map<int32_t, size_t> positions;
  for (size_t i = 0; i < chunk.items.size(); ++i) positions.emplace(chunk.items[i].tag, i);
  const auto put = [](TdffValue& target, TdffValue& item) {
    // Also stops a path that leads through a plain value: the item there is no chunk, the one to
    // be put is.
    if (target.type != item.type) Fail(TDFF_ERR_PARAM);
    if (item.type == kTdffChunk)
      Merge(target, std::move(item.items));
    else
      target.data = std::move(item.data);
  };
  for (TdffValue& item : items) {
    if (!TdffIsEditable(item.type)) Fail(TDFF_ERR_ALLOC_MEM);
    // For a new tag this records the index at which push_back will place it. A second item with
    // the same tag in `items` therefore meets the first one and replaces it or is merged into it.
    const auto [position, is_new] = positions.emplace(item.tag, chunk.items.size());
    if (!is_new) {
      put(chunk.items[position->second], item);
      continue;
    }
    TdffValue added{item.tag, item.type, {}, {}};  // complete before it joins the tree
    put(added, item);
    chunk.items.push_back(std::move(added));
  }
}

// `Value` is const where the tree is.
template <class Value>
Value& ItemAt(Value& root, std::span<const int32_t> tags) {
  // With no tags the loop does not run and the root itself is the answer.
  Value* item = &root;
  for (const int32_t tag : tags) {
    if (item->type != kTdffChunk) Fail(TDFF_ERR_PARAM);
    const auto next = std::ranges::find(item->items, tag, &TdffValue::tag);
    if (next == item->items.end()) Fail(TDFF_ERR_NOTSUPPORT);
    item = &*next;
  }
  return *item;
}

template <class Value>
auto& ItemsAt(Value& root, std::span<const int32_t> tags) {
  Value& chunk = ItemAt(root, tags);
  if (chunk.type != kTdffChunk) Fail(TDFF_ERR_PARAM);
  return chunk.items;
}

}  // namespace

// What a kind of node does not offer

uint32_t TdffNode::GetValue(const TdffPath&, TdffValue&) const { return TDFF_ERR_NOTSUPPORT; }
uint32_t TdffNode::GetItemInfo(const TdffPath&, uint32_t, TdffItemInfo&) const { return TDFF_ERR_NOTSUPPORT; }
uint32_t TdffNode::GetItemCount(const TdffPath&, uint32_t&) const { return TDFF_ERR_NOTSUPPORT; }
uint32_t TdffNode::PutItem(const TdffPath&, TdffValue) { return TDFF_ERR_NOTSUPPORT; }
uint32_t TdffNode::RemoveItem(const TdffPath&) { return TDFF_ERR_NOTSUPPORT; }
uint32_t TdffNode::MoveItem(const TdffPath&, uint32_t, uint32_t) { return TDFF_ERR_NOTSUPPORT; }
uint32_t TdffNode::SortItems(const TdffPath&, bool) { return TDFF_ERR_NOTSUPPORT; }
uint32_t TdffNode::FindItem(const TdffPath&, TdffValue*&) { return TDFF_ERR_NOTSUPPORT; }

uint32_t TdffNode::SetValue(const TdffPath& path, TdffValue value) {
  // The root has no parent and no tag, and parent() and last() need at least one tag.
  if (path.tags().empty()) return TDFF_ERR_PARAM;
  value.tag = path.last();
  return PutItem(TdffPath(path.parent()), std::move(value));
}

// Bytes as they are stored

uint32_t TdffDirectNode::GetValue(const TdffPath& path, TdffValue& value) const {
  return TdffCatch([&] {
    // Each read starts with a full budget: 1952 bytes for a container of 122.
    uint64_t budget = uint64_t{image_.size()} * kMaxUnfolding;
    const StoredChunk root(reader_, root_);
    if (path.tags().empty()) {
      // The root has no entry of its own, so it gets tag 0, as the root of a TdffChunkNode has.
      value = TdffChunkOf(0, root.Items(1, budget));
      return;
    }
    const StoredChunk chunk = root.Nested(path.parent());
    // Assigned only once the value is complete, so a failure leaves the output as it was.
    value = chunk.Value(chunk.Find(path.last()), 1, budget);
  });
}

uint32_t TdffDirectNode::GetItemInfo(const TdffPath& chunk, uint32_t index, TdffItemInfo& info) const {
  return TdffCatch([&] {
    const StoredChunk stored = StoredChunk(reader_, root_).Nested(chunk.tags());
    if (index >= stored.count()) Fail(TDFF_ERR_NOTSUPPORT);
    info = stored.At(index).info;
  });
}

uint32_t TdffDirectNode::GetItemCount(const TdffPath& chunk, uint32_t& count) const {
  return TdffCatch([&] { count = StoredChunk(reader_, root_).Nested(chunk.tags()).count(); });
}

// A tree

uint32_t TdffChunkNode::Load(const TdffNode& source) {
  TdffValue loaded;
  if (const uint32_t error = source.GetValue({}, loaded)) return error;
  return TdffCatch([&] { Merge(root_, std::move(loaded.items)); });
}

uint32_t TdffChunkNode::GetValue(const TdffPath& path, TdffValue& value) const {
  return TdffCatch([&] { value = ItemAt(root_, path.tags()); });
}

uint32_t TdffChunkNode::GetItemInfo(const TdffPath& chunk, uint32_t index, TdffItemInfo& info) const {
  return TdffCatch([&] {
    const std::vector<TdffValue>& items = ItemsAt(root_, chunk.tags());
    if (index >= items.size()) Fail(TDFF_ERR_NOTSUPPORT);
    const TdffValue& item = items[index];
    // stored_size() gives what a stored entry says about a chunk: 4 bytes of count and 16 for one
    // inline item make 20.
    const uint64_t count = item.type == kTdffChunk ? item.stored_size() : item.count();
    info = {item.tag, item.type, static_cast<uint32_t>(count)};
  });
}

uint32_t TdffChunkNode::GetItemCount(const TdffPath& chunk, uint32_t& count) const {
  return TdffCatch([&] { count = static_cast<uint32_t>(ItemsAt(root_, chunk.tags()).size()); });
}

uint32_t TdffChunkNode::PutItem(const TdffPath& chunk, TdffValue value) {
  return TdffCatch([&] {
    // Wraps the value from the inside out: for path {1, 2} it goes into a chunk 2, and that into a
    // chunk 1. Merging the result at the root then reuses the chunks that exist and adds the rest.
    for (size_t i = chunk.tags().size(); i > 0; --i) {
      TdffValue outer = TdffChunkOf(chunk.tags()[i - 1], {});
      outer.items.push_back(std::move(value));
      value = std::move(outer);
    }
    std::vector<TdffValue> items;
    items.push_back(std::move(value));
    Merge(root_, std::move(items));
  });
}

uint32_t TdffChunkNode::RemoveItem(const TdffPath& path) {
  if (path.tags().empty()) return TDFF_ERR_PARAM;
  return TdffCatch([&] {
    std::vector<TdffValue>& items = ItemsAt(root_, path.parent());
    const auto item = std::ranges::find(items, path.last(), &TdffValue::tag);
    if (item == items.end()) Fail(TDFF_ERR_NOTSUPPORT);
    items.erase(item);
  });
}

uint32_t TdffChunkNode::MoveItem(const TdffPath& chunk, uint32_t from, uint32_t to) {
  return TdffCatch([&] {
    std::vector<TdffValue>& items = ItemsAt(root_, chunk.tags());
    if (to >= items.size()) Fail(TDFF_ERR_PARAM);
    if (from >= items.size()) Fail(TDFF_ERR_UNKNOWN);
    // Turning the range between the two positions by one keeps the other items in order. Moving 0
    // to 2 in 1534 rotates 153 to 531 and gives 5314; with from equal to `to` nothing moves.
    const auto at = [&](uint32_t index) { return items.begin() + static_cast<ptrdiff_t>(index); };
    if (from < to)
      std::rotate(at(from), at(from + 1), at(to + 1));
    else
      std::rotate(at(to), at(from), at(from + 1));
  });
}

uint32_t TdffChunkNode::SortItems(const TdffPath& chunk, bool descending) {
  return TdffCatch([&] {
    std::ranges::sort(ItemsAt(root_, chunk.tags()), [&](const TdffValue& a, const TdffValue& b) {
      // Swapping the operands keeps the order strict, as sort requires; negating the comparison
      // would make equal tags precede each other.
      return descending ? b.tag < a.tag : a.tag < b.tag;
    });
  });
}

uint32_t TdffChunkNode::FindItem(const TdffPath& path, TdffValue*& item) {
  // Changes through this pointer bypass Merge, so the caller has to keep tags unique and the data
  // fitting the type.
  return TdffCatch([&] { item = &ItemAt(root_, path.tags()); });
}

}  // namespace qxhr
