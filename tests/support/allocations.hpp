#pragma once

#include <cstdlib>

#include "platform/core.hpp"
#include "platform/export.hpp"

/// The program's own allocator takes the place of the core library's: a test counts the blocks that are still out, and
/// makes one allocation fail.
struct Allocations {
  static inline int live = 0, made = 0;
  static inline int failing = -1;  // allocations until the one that fails
  static inline int nulls = 0;     // blocks given back that were none: not every core library takes them
};

OZT_EXPORT void* ozt_serv_allocate(std::size_t size, std::size_t alignment) {
  if (Allocations::failing >= 0 && Allocations::failing-- == 0) return nullptr;
  ++Allocations::live;
  ++Allocations::made;
  return std::aligned_alloc(alignment, (size + alignment) / alignment * alignment);
}

OZT_EXPORT void ozt_serv_deallocate(void* block) {
  if (block == nullptr)
    ++Allocations::nulls;
  else
    --Allocations::live;
  std::free(block);
}
