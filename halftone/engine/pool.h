// The memory of one engine instance: blocks from the host's services, all returned when the pool is
// destroyed. One pool is used by one thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <new>
#include <utility>

namespace qxhr {

using PoolAllocFunc = void* (*)(uint32_t count, uint32_t size);  // zero-filled
using PoolReleaseFunc = void (*)(void* block);

// Stands in front of the memory that a block hands out.
struct PoolBlock {
  PoolBlock* next;
  void* data;
  void (*destroy)(void* data);  // null for plain memory
  uint32_t size;
};
inline constexpr uint32_t kPoolHead = 32;  // bytes from a block to its data
static_assert(sizeof(PoolBlock) <= kPoolHead);

struct OzrPool {
  PoolBlock* first;  // oldest first
  PoolAllocFunc alloc;
  PoolReleaseFunc release;
};

enum PoolError : int32_t { kNoPool = 300001, kNotInPool = 300002 };

// Null without memory or services.
inline OzrPool* OZR_PoolCreate(PoolAllocFunc alloc, PoolReleaseFunc release) {
  if (!alloc || !release) return nullptr;
  void* memory = alloc(sizeof(OzrPool), 1);
  return memory ? new (memory) OzrPool{nullptr, alloc, release} : nullptr;
}

// Zero-filled memory, or null.
inline void* OZR_PoolAlloc(OzrPool* pool, uint32_t size) {
  if (!pool || size > UINT32_MAX - kPoolHead) return nullptr;
  void* memory = pool->alloc(size + kPoolHead, 1);
  if (!memory) return nullptr;
  PoolBlock** last = &pool->first;
  while (*last) last = &(*last)->next;
  return (*last = new (memory) PoolBlock{nullptr, static_cast<char*>(memory) + kPoolHead, nullptr, size})
      ->data;
}

inline void ReleaseBlock(const OzrPool& pool, PoolBlock* block) {
  if (block->destroy) block->destroy(block->data);
  pool.release(block);
}

inline int32_t OZR_PoolFree(OzrPool* pool, void* data) {
  if (!data) return 0;
  if (!pool) return kNoPool;
  for (PoolBlock** link = &pool->first; *link; link = &(*link)->next) {
    if ((*link)->data != data) continue;
    PoolBlock* block = *link;
    *link = block->next;
    ReleaseBlock(*pool, block);
    return 0;
  }
  return kNotInPool;
}

inline int32_t OZR_PoolDestroy(OzrPool* pool) {
  if (!pool) return kNoPool;
  for (PoolBlock* block = pool->first; block;) {
    PoolBlock* next = block->next;
    ReleaseBlock(*pool, block);
    block = next;
  }
  pool->release(pool);
  return 0;
}

// An object in the pool, destroyed with its block; it must not use other objects of the pool then. Throws
// bad_alloc.
template <class T, class... Arguments>
T* PoolMake(OzrPool* pool, Arguments&&... arguments) {
  static_assert(alignof(T) <= alignof(std::max_align_t));
  void* memory = OZR_PoolAlloc(pool, sizeof(T));
  if (!memory) throw std::bad_alloc();
  T* object = new (memory) T{std::forward<Arguments>(arguments)...};
  auto* block = reinterpret_cast<PoolBlock*>(static_cast<char*>(memory) - kPoolHead);
  block->destroy = [](void* data) { static_cast<T*>(data)->~T(); };
  return object;
}

}  // namespace qxhr
