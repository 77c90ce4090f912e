// For one file of a test program: operator new for all of it, of which each thread can make one call fail.
#pragma once

#include <cstdlib>
#include <limits>
#include <new>

namespace qxhr {
constexpr int kNoneFails = std::numeric_limits<int>::max();
inline thread_local int allocations_left = kNoneFails;  // then one fails
}  // namespace qxhr

[[gnu::noinline]] void* operator new(size_t size) {
  void* const block = qxhr::allocations_left-- == 0 ? nullptr : std::malloc(size ? size : 1);
  if (!block) throw std::bad_alloc();
  return block;
}
[[gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { std::free(block); }
