/*
 * Provides an array whose first access past the end faults at once. The constructors form a chain:
 * the size is rounded up to whole pages, these are mapped with one more that is then closed, and
 * the elements are placed right against it.
 */
#pragma once

#include <sys/mman.h>

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <span>

/// An array that ends right before a page that can't be touched.
template <class T>
class GuardedArray : public std::span<T> {
 public:
  explicit GuardedArray(std::size_t size, T value = {}) : GuardedArray(size, pages(size * sizeof(T))) {
    std::fill(this->begin(), this->end(), value);
  }
  // A copy would unmap the same pages a second time.
  GuardedArray(const GuardedArray&) = delete;
  GuardedArray& operator=(const GuardedArray&) = delete;
  ~GuardedArray() { munmap(memory_, bytes_ + page); }

 private:
  static constexpr std::size_t page = 4096;
  static std::size_t pages(std::size_t bytes) { return (bytes + page - 1) / page * page; }
  static char* map(std::size_t bytes) {
    void* memory = mmap(nullptr, bytes + page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED || mprotect(static_cast<char*>(memory) + bytes, page, PROT_NONE) != 0) std::abort();
    return static_cast<char*>(memory);
  }
  GuardedArray(std::size_t size, std::size_t bytes) : GuardedArray(size, bytes, map(bytes)) {}
  // Five doubles take 40 bytes of one page, so they start at byte 4056.
  GuardedArray(std::size_t size, std::size_t bytes, char* memory)
      : std::span<T>(reinterpret_cast<T*>(memory + bytes) - size, size), memory_(memory), bytes_(bytes) {}

  char* memory_;
  std::size_t bytes_;
};
