#pragma once

#include <memory>

#include "platform/core.hpp"

/// Arrays from the core library.
namespace core {

struct Deallocate {
  void operator()(void* block) const { ozt_serv_deallocate(block); }
};

/// An array from the core library that goes back there by itself.
template <class T>
using Block = std::unique_ptr<T[], Deallocate>;

/// Room for as many elements as the product of the counts, or null. They aren't initialised.
template <class T, class... Counts>
Block<T> allocate(Counts... counts) {
  std::size_t size = sizeof(T);
  if ((... || (counts < 0 || __builtin_mul_overflow(size, counts, &size)))) return nullptr;
  return Block<T>(static_cast<T*>(ozt_serv_allocate(size, blockAlignment)));
}

/// Gives a block back, if there is one.
template <class T>
void release(T*& block) {
  if (block != nullptr) ozt_serv_deallocate(block);
  block = nullptr;
}

}  // namespace core
