// Pack moves chosen elements of a vector side by side, Unpack spreads them again. They are chosen by an increment (I),
// by the entries of a mask that aren't zero (M) or by an index vector (V). Elements only move, bit for bit.
#include <immintrin.h>

#include <algorithm>
#include <complex>
#include <cstdint>

#include "platform/export.hpp"

namespace {
using std::int32_t, std::int64_t;

/// Complex elements move whole. Through vector registers the compiler joins neighbouring results into one store.
template <class T>
void move(const T* from, T* to) {
  if constexpr (sizeof(T) == 4)
    _mm_store_ss(reinterpret_cast<float*>(to), _mm_load_ss(reinterpret_cast<const float*>(from)));
  else if constexpr (sizeof(T) == 8)
    _mm_store_sd(reinterpret_cast<double*>(to), _mm_load_sd(reinterpret_cast<const double*>(from)));
  else
    _mm_storeu_pd(reinterpret_cast<double*>(to), _mm_loadu_pd(reinterpret_cast<const double*>(from)));
}

/// Element source(i) becomes element target(i), in ascending order. One by one is faster than the gather and scatter
/// instructions; unrolled, it doesn't depend on where the loop's few bytes happen to lie.
template <class T, class Source, class Target>
void moveEach(int64_t n, const T* from, Source source, T* to, Target target) {
#pragma GCC unroll 8
  for (int64_t i = 0; i < n; ++i) move(from + source(i), to + target(i));
}

constexpr auto inOrder = [](int64_t i) { return i; };
constexpr auto every(int64_t increment) {
  return [=](int64_t i) { return i * increment; };
}
template <class Int>
auto listed(const Int* index) {
  return [=](int64_t i) -> int64_t { return index[i]; };
}

/// The entries that aren't zero among the `active` ones of 16.
unsigned chosen(const int32_t* mask, __mmask16 active) {
  const __m512i entries = _mm512_maskz_loadu_epi32(active, mask);
  return _mm512_test_epi32_mask(entries, entries);
}
unsigned chosen(const int64_t* mask, __mmask16 active) {
  const __m512i low = _mm512_maskz_loadu_epi64(active, mask), high = _mm512_maskz_loadu_epi64(active >> 8, mask + 8);
  return _mm512_test_epi64_mask(low, low) | _mm512_test_epi64_mask(high, high) << 8;
}

/// Calls step(first element, its chosen 32-bit words) for every vector of elements.
template <class T, class Int, class Step>
void eachVector(int64_t n, const Int* mask, Step step) {
  constexpr int words = sizeof(T) / 4, lanes = 16 / words;
  constexpr unsigned allOfOne = (1 << words) - 1, firstOfEach = 0xFFFF / allOfOne;
  for (int64_t i = 0; i < n; i += 16) {
    unsigned set = chosen(mask + i, _bzhi_u32(0xFFFF, std::min<int64_t>(n - i, 16)));
    for (int part = 0; part < words; ++part, set >>= lanes)
      step(i + part * lanes, words == 1 ? set : _pdep_u32(set, firstOfEach) * allOfOne);
  }
}

// A compressing store takes 15 times as long as compressing in a register and storing the words that count.
template <class T, class Int>
void packByMask(int64_t n, const T* from, const Int* mask, T* to) {
  eachVector<T>(n, mask, [&](int64_t i, __mmask16 words) {
    const int count = _mm_popcnt_u32(words);
    const __m512i packed = _mm512_maskz_compress_epi32(words, _mm512_maskz_loadu_epi32(words, from + i));
    _mm512_mask_storeu_epi32(to, _bzhi_u32(0xFFFF, count), packed);
    to += count * 4 / sizeof(T);
  });
}
template <class T, class Int>
void unpackByMask(int64_t n, const T* from, T* to, const Int* mask) {
  eachVector<T>(n, mask, [&](int64_t i, __mmask16 words) {
    _mm512_mask_storeu_epi32(to + i, words, _mm512_maskz_expandloadu_epi32(words, from));
    from += _mm_popcnt_u32(words) * 4 / sizeof(T);
  });
}

// Callers have 32-bit integers when they say `width` 1, and 64-bit ones otherwise.
int64_t integer(int64_t x, int width) { return width == 1 ? static_cast<int32_t>(x) : x; }
template <class F>
void withIntegers(const void* integers, int width, F f) {
  width == 1 ? f(static_cast<const int32_t*>(integers)) : f(static_cast<const int64_t*>(integers));
}
}  // namespace

#define EXPORT_PACKING(t, T)                                                                                           \
  OZT_EXPORT void ozt_tup_kernel_##t##PackI_Z0HAynn(int64_t n, const T* from, int64_t inc, T* to, int width) {         \
    moveEach(integer(n, width), from, every(integer(inc, width)), to, inOrder);                                        \
  }                                                                                                                    \
  OZT_EXPORT void ozt_tup_kernel_##t##UnpackI_Z0HAynn(int64_t n, const T* from, T* to, int64_t inc, int width) {       \
    moveEach(integer(n, width), from, inOrder, to, every(integer(inc, width)));                                        \
  }                                                                                                                    \
  OZT_EXPORT void ozt_tup_kernel_##t##PackV_Z0HAynn(int64_t n, const T* from, const void* index, T* to, int width) {   \
    withIntegers(index, width, [=](auto at) { moveEach(integer(n, width), from, listed(at), to, inOrder); });          \
  }                                                                                                                    \
  OZT_EXPORT void ozt_tup_kernel_##t##UnpackV_Z0HAynn(int64_t n, const T* from, T* to, const void* index, int width) { \
    withIntegers(index, width, [=](auto at) { moveEach(integer(n, width), from, inOrder, to, listed(at)); });          \
  }                                                                                                                    \
  OZT_EXPORT void ozt_tup_kernel_##t##PackM_Z0HAynn(int64_t n, const T* from, const void* mask, T* to, int width) {    \
    withIntegers(mask, width, [=](auto entries) { packByMask(integer(n, width), from, entries, to); });                \
  }                                                                                                                    \
  OZT_EXPORT void ozt_tup_kernel_##t##UnpackM_Z0HAynn(int64_t n, const T* from, T* to, const void* mask, int width) {  \
    withIntegers(mask, width, [=](auto entries) { unpackByMask(integer(n, width), from, to, entries); });              \
  }
EXPORT_PACKING(s, float)
EXPORT_PACKING(d, double)
EXPORT_PACKING(c, std::complex<float>)
EXPORT_PACKING(z, std::complex<double>)
