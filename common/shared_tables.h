// Finished read-only tables, shared by all instances whose tables come from equal inputs: a job has
// one instance per thread, and the large tables take most of a job's start. The last instance to go frees
// them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

namespace qxhr {

// `Inputs` are whatever tells tables of one resource apart; they are compared whole.
template <class Table, class Inputs>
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
