#pragma once

#include <algorithm>
#include <bit>

#include "tests/support/avx512/steps.hpp"

enum _MM_PERM_ENUM { _MM_PERM_CCAA = 0b10'10'00'00 };

/// Loads, stores and lanes on new places. Bits only move.
namespace avx512 {

// ---- Memory. No lane outside a mask is touched there.

template <class V>
V read(const void* p) {
  V v;
  std::memcpy(&v, p, sizeof v);
  return v;
}
template <class E, int bytes>
Register<E, bytes> readOnto(Register<E, bytes> others, unsigned mask, const void* p) {
  auto v = (Vector<E, bytes>)others;
  for (int i = 0; i < count<decltype(v)>; ++i)
    if (mask >> i & 1) v[i] = read<E>(static_cast<const E*>(p) + i);
  return (Register<E, bytes>)v;
}
template <class E, int bytes>
void write(void* p, unsigned mask, Register<E, bytes> a) {
  const auto v = (Vector<E, bytes>)a;
  for (int i = 0; i < count<decltype(v)>; ++i) {
    const E x = v[i];
    if (mask >> i & 1) std::memcpy(static_cast<E*>(p) + i, &x, sizeof x);
  }
}
/// Lane i lies index[i] * scale bytes behind p.
inline constexpr auto gathered = [](auto others, unsigned mask, auto index, const void* p, long scale) {
  for (int i = 0; i < count<decltype(others)>; ++i)
    if (mask >> i & 1) others[i] = read<Element<decltype(others)>>(static_cast<const char*>(p) + index[i] * scale);
  return others;
};

/// The lanes in a mask side by side, zeros behind them.
inline constexpr auto compressed = [](unsigned mask, auto a) {
  decltype(a) r{};
  for (int i = 0, k = 0; i < count<decltype(a)>; ++i)
    if (mask >> i & 1) r[k++] = a[i];
  return r;
};
/// Such lanes back on their places among others.
inline constexpr auto expanded = [](auto others, unsigned mask, auto a) {
  for (int i = 0, k = 0; i < count<decltype(a)>; ++i)
    if (mask >> i & 1) others[i] = a[k++];
  return others;
};
inline constexpr auto blended = [](unsigned mask, auto no, auto yes) {
  return select(spread<decltype(no)>(mask), yes, no);
};

template <class E>
Register<E> repeated(E x) {
  return (Register<E>)arrange<Vector<E>>([=](int) { return x; });
}
/// From the first lane on or from the last.
template <class E, class... X>
Register<E> listed(X... x) {
  static_assert(sizeof...(x) == count<Vector<E>>);
  return (Register<E>)Vector<E>{static_cast<E>(x)...};
}
template <class E, class... X>
Register<E> listedFromLast(X... x) {
  const auto v = (Vector<E>)listed<E>(x...);
  return (Register<E>)arrange<Vector<E>>([&](int i) { return v[sizeof...(x) - 1 - i]; });
}

// ---- Lanes from anywhere. Indices count modulo the lanes that there are.

inline constexpr auto permuted = [](auto index, auto a) {
  using V = decltype(a);
  const auto from = (Integers<V>)index;
  return arrange<V>([&](int i) { return a[from[i] & (count<V> - 1)]; });
};
inline constexpr auto permutedOfTwo = [](auto a, auto index, auto b) {
  using V = decltype(a);
  const auto from = (Integers<V>)index;
  return arrange<V>([&](int i) { return (from[i] & count<V> ? b : a)[from[i] & (count<V> - 1)]; });
};
/// Lanes of a and b in turn, from the lower or upper halves of each 128 bits.
template <int upper>
constexpr auto unpacked = [](auto a, auto b) {
  constexpr int group = 16 / sizeof a[0];
  return arrange<decltype(a)>([&](int i) { return (i % 2 ? b : a)[i - i % group + (i % group + upper * group) / 2]; });
};

// ---- Parts of registers

template <class V>
constexpr auto extracted =
    [](auto a, int part) { return read<V>(reinterpret_cast<const char*>(&a) + part * sizeof(V)); };
inline constexpr auto inserted = [](auto a, auto part, int number) {
  std::memcpy(reinterpret_cast<char*>(&a) + number * sizeof part, &part, sizeof part);
  return a;
};
/// In a register of another size or type. Upper lanes that a has none for are zeros.
template <class V, class From>
V cast(From a) {
  V v{};
  std::memcpy(&v, &a, std::min(sizeof v, sizeof a));
  return v;
}
}  // namespace avx512

#define WHOLE(P, R)                                                             \
  AVX512_NAME(_mm512_loadu_##P, avx512::read<R>)                                \
  inline R _mm512_load_##P(const void* p) { return *static_cast<const R*>(p); } \
  inline void _mm512_storeu_##P(void* p, R a) { std::memcpy(p, &a, sizeof a); } \
  inline void _mm512_store_##P(void* p, R a) { *static_cast<R*>(p) = a; }
WHOLE(ps, __m512)
WHOLE(pd, __m512d)
WHOLE(si512, __m512i)
#undef WHOLE

#define MASKED(w, bytes, P, E)                                                                   \
  AVX512_NAME(w##_mask_loadu_##P, (avx512::readOnto<E, bytes>))                                  \
  AVX512_NAME(w##_maskz_loadu_##P, (avx512::readOnto<E, bytes>), (avx512::Register<E, bytes>{})) \
  AVX512_NAME(w##_mask_storeu_##P, (avx512::write<E, bytes>))
#define WIDTHS(P, E)       \
  MASKED(_mm, 16, P, E)    \
  MASKED(_mm256, 32, P, E) \
  MASKED(_mm512, 64, P, E)
WIDTHS(ps, float)
WIDTHS(pd, double)
WIDTHS(epi32, std::int32_t)
WIDTHS(epi64, std::int64_t)
MASKED(_mm256, 32, epi16, std::int16_t)
#undef WIDTHS
#undef MASKED
AVX512_NAME(_mm512_maskz_load_pd, _mm512_maskz_loadu_pd)

AVX512_NAME(_mm512_mask_i64gather_ps, avx512::gathered)
AVX512_NAME(_mm512_i64gather_pd, avx512::gathered, __m512d{}, -1)
AVX512_NAME(_mm512_mask_i32gather_epi32, avx512::onLanes<std::int32_t>, avx512::gathered)

#define NUMBERS(P, E)                               \
  AVX512_NAME(_mm512_set1_##P, avx512::repeated<E>) \
  AVX512_NAME(_mm512_setr_##P, avx512::listed<E>)   \
  AVX512_NAME(_mm512_set_##P, avx512::listedFromLast<E>)
NUMBERS(ps, float)
NUMBERS(pd, double)
NUMBERS(epi32, std::int32_t)
NUMBERS(epi64, std::int64_t)
#undef NUMBERS
inline __m512i _mm512_setzero_si512() { return __m512i{}; }

#define LANES(name, step) \
  AVX512_REAL(name, step) \
  AVX512_WORDS(name, epi, int, step)
LANES(mask_blend, avx512::blended)
LANES(maskz_compress, avx512::compressed)
LANES(mask_expand, avx512::expanded)
LANES(permutexvar, avx512::permuted)
LANES(permutex2var, avx512::permutedOfTwo)
LANES(unpacklo, avx512::unpacked<0>)
LANES(unpackhi, avx512::unpacked<1>)
#undef LANES
inline __m512i _mm512_maskz_set1_epi64(__mmask8 mask, long long x) {
  return _mm512_mask_blend_epi64(mask, __m512i{}, _mm512_set1_epi64(x));
}
inline __m512i _mm512_maskz_expandloadu_epi32(__mmask16 mask, const void* p) {
  const __mmask16 first = _bzhi_u32(~0u, std::popcount(mask));
  return _mm512_mask_expand_epi32(__m512i{}, mask, _mm512_maskz_loadu_epi32(first, p));
}

/// Two bits of the immediate operand for each lane, counted within its 128 bits.
inline __m512i _mm512_mask_shuffle_epi32(__m512i others, __mmask16 mask, __m512i a, int immediate) {
  const auto index =
      avx512::arrange<avx512::Vector<int>>([=](int i) { return i / 4 * 4 + (immediate >> i % 4 * 2 & 3); });
  return _mm512_mask_blend_epi32(mask, others, _mm512_permutexvar_epi32(index, a));
}
/// Two bits for each 128, the lower half of them from a and the upper one from b.
inline __m512i _mm512_shuffle_i64x2(__m512i a, __m512i b, int immediate) {
  return avx512::arrange<__m512i>([&](int i) { return (i < 4 ? a : b)[(immediate >> i / 2 * 2 & 3) * 2 + i % 2]; });
}
inline __m512i _mm512_broadcast_i64x2(__m128i a) {
  return avx512::arrange<__m512i>([&](int i) { return a[i % 2]; });
}

#define PART(part, P, R)                                        \
  AVX512_NAME(_mm512_extract##part##_##P, avx512::extracted<R>) \
  AVX512_NAME(_mm512_insert##part, avx512::inserted)
PART(f32x4, ps, __m128)
PART(f32x8, ps, __m256)
PART(f64x4, pd, __m256d)
PART(i64x4, epi64, __m256i)
#undef PART

// ---- The same bits as another type, or in a register of another size

#define CAST(from, to, R) AVX512_NAME(_mm512_cast##from##_##to, avx512::cast<R>)
CAST(ps, pd, __m512d)
CAST(ps, si512, __m512i)
CAST(pd, ps, __m512)
CAST(pd, si512, __m512i)
CAST(si512, ps, __m512)
CAST(si512, pd, __m512d)
#define SIZES(P, suffix)               \
  CAST(P##128, P##512, __m512##suffix) \
  CAST(P##256, P##512, __m512##suffix) \
  CAST(P##512, P##256, __m256##suffix) \
  CAST(P##512, P##128, __m128##suffix)
SIZES(ps, )
SIZES(pd, d)
SIZES(si, i)
#undef SIZES
#undef CAST
