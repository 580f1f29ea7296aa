// Memory, environment, locks and processor questions.
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "platform/core.hpp"
#include "platform/export.hpp"

// Hands out aligned memory, copies within bounds, reads the environment, guards data with spin
// locks and answers questions about the processor. Large blocks start on a 2 MiB boundary so that
// huge pages fit; the advice to use them is a mere hint, so its result isn't looked at. Blocks go
// back through free, and failure shows as null or -1.
OZT_EXPORT void* ozt_serv_allocate(std::size_t size, std::size_t alignment) {
  // The C library maps blocks from 32 MiB on anew each time. In small pages that may take longer than their use.
  const bool isMapped = size >= 32 << 20;
  constexpr std::size_t hugePage = 2 << 20;
  void* block = nullptr;
  if (posix_memalign(&block, isMapped ? std::max(alignment, hugePage) : alignment, size) != 0) return nullptr;
  if (isMapped) madvise(block, size, MADV_HUGEPAGE);
  return block;
}

OZT_EXPORT void ozt_serv_deallocate(void* block) { std::free(block); }

OZT_EXPORT int ozt_serv_memcpy_s(void* destination, std::size_t capacity, const void* source, std::size_t count) {
  if (count > capacity) return -1;
  if (count != 0) std::memcpy(destination, source, count);
  return 0;
}

OZT_EXPORT int ozt_serv_getenv(const char* name, char* buffer, int capacity) {
  if (capacity <= 0) return -1;
  buffer[0] = 0;
  const char* value = std::getenv(name);
  if (value == nullptr) return 0;
  const std::size_t length = std::strlen(value);
  // The closing zero needs room too: a capacity of 4 holds "abc", while "abcd" gives -1 and leaves
  // the buffer empty.
  if (length >= static_cast<std::size_t>(capacity)) return -1;
  std::memcpy(buffer, value, length + 1);
  return static_cast<int>(length);
}

OZT_EXPORT void ozt_serv_lock(std::uint32_t* lock) {
  // The caller's word is 0 when free. Acquire here pairs with release in the unlocking store, so
  // the next holder sees what the last one wrote.
  std::atomic_ref<std::uint32_t> word(*lock);
  while (word.exchange(1, std::memory_order_acquire) != 0) std::this_thread::yield();
}

OZT_EXPORT void ozt_serv_unlock(std::uint32_t* lock) {
  std::atomic_ref<std::uint32_t>(*lock).store(0, std::memory_order_release);
}

// 48 KB of first-level data cache came with the generation that has 512-bit vector AES.
OZT_EXPORT int ozt_serv_cpuisyvd() { return sysconf(_SC_LEVEL1_DCACHE_SIZE) >= 48 * 1024; }

OZT_EXPORT int ozt_serv_cpuiswbn() { return __builtin_cpu_supports("vaes") && __builtin_cpu_supports("avx512f"); }

OZT_EXPORT int ozt_dft_hoxGetMaxCacheSizeB(int* size) {
  // From the outermost level inwards: a level that is missing or unknown reports no positive size,
  // and the next is asked.
  for (int level : {_SC_LEVEL4_CACHE_SIZE, _SC_LEVEL3_CACHE_SIZE, _SC_LEVEL2_CACHE_SIZE}) {
    const long bytes = sysconf(level);
    if (bytes > 0 && bytes <= INT32_MAX) {
      *size = static_cast<int>(bytes);
      return 0;
    }
  }
  return -1;
}
