// Finished read-only tables, shared by all instances whose tables come from equal inputs: a job has
// one instance per thread, and the large tables take most of a job's start. The last instance to go frees
// them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <type_traits>
#include <vector>

namespace qxhr {

// The settings that a table was built with, byte by byte.
class TableKey {
 public:
  template <class T>
  TableKey& Add(const T& value) {
    static_assert(std::has_unique_object_representations_v<T>, "padding would make equal inputs differ");
    return Append(&value, sizeof(T));
  }
  template <class T>
  TableKey& AddAll(std::span<const T> values) {
    static_assert(std::has_unique_object_representations_v<T>);
    return Add(static_cast<uint64_t>(values.size())).Append(values.data(), values.size_bytes());
  }
  bool operator==(const TableKey&) const = default;

 private:
  TableKey& Append(const void* data, size_t size) {
    const auto* bytes = static_cast<const uint8_t*>(data);
    bytes_.insert(bytes_.end(), bytes, bytes + size);
    return *this;
  }
  std::vector<uint8_t> bytes_;
};

// `Inputs` are whatever tells tables of one resource apart; they are compared whole.
template <class Table, class Inputs = TableKey>
class SharedTables {
 public:
  // The live table of these inputs and this resource, or what build() makes. Others wait meanwhile: they
  // mostly want the same one.
  template <class Build>
  std::shared_ptr<const Table> Get(Inputs inputs, std::span<const uint8_t> resource, Build&& build) {
    const std::lock_guard lock(mutex_);
    std::erase_if(entries_, [](const Entry& entry) { return entry.table.expired(); });
    for (const Entry& entry : entries_)
      if (entry.inputs == inputs &&
          std::equal(entry.resource.begin(), entry.resource.end(), resource.begin(), resource.end()))
        if (auto table = entry.table.lock()) return table;
    std::shared_ptr<const Table> table = build();
    entries_.push_back({std::move(inputs), {resource.begin(), resource.end()}, table});
    return table;
  }

 private:
  struct Entry {
    Inputs inputs;
    std::vector<uint8_t> resource;
    std::weak_ptr<const Table> table;
  };
  std::mutex mutex_;
  std::vector<Entry> entries_;
};

}  // namespace qxhr
