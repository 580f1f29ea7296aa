#pragma once

#include <cstdint>

#include "platform/export.hpp"

/// Plain arrays, sorted, copied and filled. The functions return 0 or an ArrayStatus, and write nothing then.
enum ArrayStatus { ArrayStatusBadSize = -6, ArrayStatusNullPointer = -8 };

/// A complex number by value. Its parts are in the same registers as those of C's complex numbers.
template <class T>
struct ComplexElement {
  T re, im;
};

#define ARRAY_INDEX_TYPES(X) \
  X(8u, std::uint8_t)        \
  X(16s, std::int16_t) X(16u, std::uint16_t) X(32s, std::int32_t) X(32u, std::uint32_t) X(32f, float)
#define ARRAY_TYPES(X)                  \
  X(8u, std::uint8_t)                   \
  X(16s, std::int16_t)                  \
  X(32s, std::int32_t)                  \
  X(64s, std::int64_t)                  \
  X(32f, float)                         \
  X(64f, double)                        \
  X(16sc, ComplexElement<std::int16_t>) \
  X(32sc, ComplexElement<std::int32_t>) \
  X(64sc, ComplexElement<std::int64_t>) X(32fc, ComplexElement<float>) X(64fc, ComplexElement<double>)

/// Sorts an array in place: real numbers in the order -NaN, -infinity, ..., -0, 0, ..., infinity, NaN. `work` has room
/// for as many elements.
#define SORTED(t, T)                                                                  \
  OZT_EXPORT int ozt_dft_avx2_hoxsSortRadixAscend_##t##_I(T* x, T* work, int length); \
  OZT_EXPORT int ozt_dft_avx2_hoxsSortRadixDescend_##t##_I(T* x, T* work, int length);
ARRAY_INDEX_TYPES(SORTED)
SORTED(64f, double)
#undef SORTED

/// Finds the numbers, from 0 on, of the elements in that order; equal ones keep theirs. The elements are `stride` bytes
/// apart.
#define INDEXED(t, T)                                                                                      \
  OZT_EXPORT int ozt_dft_avx2_hoxsSortRadixIndexAscend_##t(const T* x, int stride, std::int32_t* indices,  \
                                                           std::int32_t* work, int length);                \
  OZT_EXPORT int ozt_dft_avx2_hoxsSortRadixIndexDescend_##t(const T* x, int stride, std::int32_t* indices, \
                                                            std::int32_t* work, int length);
ARRAY_INDEX_TYPES(INDEXED)
#undef INDEXED

#define COPIED(t, T)                                                          \
  OZT_EXPORT int ozt_dft_avx2_hoxsCopy_##t(const T* from, T* to, int length); \
  OZT_EXPORT int ozt_dft_avx2_hoxsZero_##t(T* to, int length);                \
  OZT_EXPORT int ozt_dft_avx2_hoxsSet_##t(T value, T* to, int length);
ARRAY_TYPES(COPIED)
#undef COPIED

// The same without a check, for bytes and for patterns of 1 to 16 bytes. They return `to`, or what lies behind the end
// where that is said.
#define COPY(name) OZT_EXPORT void* ozt_dft_avx2_ownsCopy_8u##name(const void* from, void* to, int bytes);
COPY()
COPY(_E9)
COPY(_repE9)
COPY(_AVX)  // the end
#undef COPY
#define ZERO(name) OZT_EXPORT void* ozt_dft_avx2_ownsZero_8u##name(void* to, int bytes);
ZERO()
ZERO(_E9)
ZERO(_repE9)
#undef ZERO
#define SET(name, T) OZT_EXPORT void* ozt_dft_avx2_ownsSet_##name(T value, void* to, int count);
SET(8u, std::uint8_t)
SET(8u_E9, std::uint8_t)
SET(16u, std::uint16_t)
SET(16u_E9, std::uint16_t)
SET(32s, std::uint32_t)
SET(32s_E9, std::uint32_t)
SET(64s, std::uint64_t)  // the end
SET(64sc_M7, const void*)
#undef SET
OZT_EXPORT void* ozt_dft_avx2_ownsSet_64sc(std::uint64_t re, std::uint64_t im, void* to, int count);
