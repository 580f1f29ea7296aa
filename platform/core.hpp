#pragma once

#include <cstddef>
#include <cstdint>

/// Services of the core library, `libozt_core.so.2`, that this library calls.
extern "C" {

/// A block of at least `size` bytes on a multiple of `alignment`, or null. It goes back through ozt_serv_deallocate.
void* ozt_serv_allocate(std::size_t size, std::size_t alignment);
void ozt_serv_deallocate(void* block);

/// Copies `count` bytes; returns 0, or non-zero and copies nothing when they don't fit into `capacity`.
int ozt_serv_memcpy_s(void* destination, std::size_t capacity, const void* source, std::size_t count);

/// Copies the value of an environment variable into `buffer`, always terminated, and returns its length;
/// 0 when it is unset or empty, negative when it doesn't fit.
int ozt_serv_getenv(const char* name, char* buffer, int capacity);

/// A lock is a 32-bit word, 0 when free.
void ozt_serv_lock(std::uint32_t* lock);
void ozt_serv_unlock(std::uint32_t* lock);

/// Prints a numbered message with `count` values. `channel` is always 1.
int ozt_serv_print(int channel, int message, int count, ...);

/// Processor generations: non-zero for one with 48 KB of first-level data cache, and for one with 512-bit vector AES.
int ozt_serv_cpuisyvd();
int ozt_serv_cpuiswbn();

/// Finds a routine of threads.hpp or linear_algebra.hpp by name; null when there is none.
void* ozt_serv_load_thread_fun(const char* name);

/// Stores the size in bytes of the largest cache; non-zero when it isn't known.
int ozt_dft_hoxGetMaxCacheSizeB(int* size);
}

/// Every block that the library takes lies on this boundary.
inline constexpr std::size_t blockAlignment = 128;
