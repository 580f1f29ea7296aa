// Copies, zeros and one value for whole arrays.
#include <algorithm>
#include <cstring>

#include "vs/ss/order/arrays.hpp"

namespace {
// A count of 0 or less leaves the target alone and still returns it; as a size for memcpy a
// negative one would become huge. The two ranges must not overlap.
void* copy(const void* from, void* to, std::int64_t bytes) { return bytes > 0 ? std::memcpy(to, from, bytes) : to; }
void* zero(void* to, std::int64_t bytes) { return bytes > 0 ? std::memset(to, 0, bytes) : to; }

/// The place needn't be one for such values.
template <class T>
void* fill(T value, void* to, std::int64_t count) {
  // Copying bytes asks for no alignment of the target, as a store through a pointer to T would.
  for (std::int64_t i = 0; i < count; ++i) std::memcpy(static_cast<char*>(to) + i * sizeof(T), &value, sizeof(T));
  return to;
}
void* behind(void* to, std::int64_t bytes) { return static_cast<char*>(to) + bytes; }

// A null pointer is reported before a bad length, so where both are wrong the result is -8.
int check(bool pointers, int length) {
  return !pointers ? ArrayStatusNullPointer : length < 1 ? ArrayStatusBadSize : 0;
}
}  // namespace

// The check comes before any write, so the length is at least 1 when it is multiplied. sizeof
// makes the product 64 bits wide: 2^30 elements of 8 bytes are 2^33 bytes, more than an int holds.
#define COPIED(t, T)                                                    \
  int ozt_dft_avx2_hoxsCopy_##t(const T* from, T* to, int length) {     \
    const int status = check(from != nullptr && to != nullptr, length); \
    if (status == 0) copy(from, to, sizeof(T) * length);                \
    return status;                                                      \
  }                                                                     \
  int ozt_dft_avx2_hoxsZero_##t(T* to, int length) {                    \
    const int status = check(to != nullptr, length);                    \
    if (status == 0) zero(to, sizeof(T) * length);                      \
    return status;                                                      \
  }                                                                     \
  int ozt_dft_avx2_hoxsSet_##t(T value, T* to, int length) {            \
    const int status = check(to != nullptr, length);                    \
    if (status == 0) fill(value, to, length);                           \
    return status;                                                      \
  }
ARRAY_TYPES(COPIED)

#define COPY(name) \
  void* ozt_dft_avx2_ownsCopy_8u##name(const void* from, void* to, int bytes) { return copy(from, to, bytes); }
COPY()
COPY(_E9)
COPY(_repE9)
void* ozt_dft_avx2_ownsCopy_8u_AVX(const void* from, void* to, int bytes) {
  return behind(copy(from, to, bytes), bytes);
}

#define ZERO(name) \
  void* ozt_dft_avx2_ownsZero_8u##name(void* to, int bytes) { return zero(to, bytes); }
ZERO()
ZERO(_E9)
ZERO(_repE9)

#define SET(name, T) \
  void* ozt_dft_avx2_ownsSet_##name(T value, void* to, int count) { return fill(value, to, count); }
SET(8u, std::uint8_t)
SET(8u_E9, std::uint8_t)
SET(16u, std::uint16_t)
SET(16u_E9, std::uint16_t)
SET(32s, std::uint32_t)
SET(32s_E9, std::uint32_t)
void* ozt_dft_avx2_ownsSet_64s(std::uint64_t value, void* to, int count) {
  // The end is reckoned in 64 bits, as 2^28 values already take 2^31 bytes. A negative count fills
  // nothing and counts as 0 here, so that the result is the start.
  return behind(fill(value, to, count), std::int64_t{8} * std::max(count, 0));
}
void* ozt_dft_avx2_ownsSet_64sc(std::uint64_t re, std::uint64_t im, void* to, int count) {
  return fill(ComplexElement<std::uint64_t>{re, im}, to, count);
}
// The 16 bytes go into a local before the first write, so value needs no alignment and may lie
// within the target. They are read even where count is 0.
void* ozt_dft_avx2_ownsSet_64sc_M7(const void* value, void* to, int count) {
  ComplexElement<std::uint64_t> both;
  std::memcpy(&both, value, sizeof both);
  return fill(both, to, count);
}
