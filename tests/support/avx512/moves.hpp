#pragma once

#include <algorithm>
#include <bit>

#include "tests/support/avx512/steps.hpp"

// _MM_PERM_AAAA = 0 to _MM_PERM_DDDD = 255, a letter at a time.
#define LETTER4(x, n) _MM_PERM_##x##A = 4 * n, _MM_PERM_##x##B, _MM_PERM_##x##C, _MM_PERM_##x##D,
#define LETTER3(x, n) \
  LETTER4(x##A, (4 * n)) LETTER4(x##B, (4 * n + 1)) LETTER4(x##C, (4 * n + 2)) LETTER4(x##D, (4 * n + 3))
#define LETTER2(x, n) \
  LETTER3(x##A, (4 * n)) LETTER3(x##B, (4 * n + 1)) LETTER3(x##C, (4 * n + 2)) LETTER3(x##D, (4 * n + 3))
enum _MM_PERM_ENUM { LETTER2(A, 0) LETTER2(B, 1) LETTER2(C, 2) LETTER2(D, 3) };
#undef LETTER2
#undef LETTER3
#undef LETTER4

/// Loads, stores and lanes on new places. Bits only move.
namespace avx512 {

// ---- Memory. No lane outside a mask is touched there.

template <class V>
V read(const void* p) {
  V v;
  std::memcpy(&v, p, sizeof v);
  return v;
}
template <class V>
V readOnto(V others, std::uint64_t mask, const void* p) {
  const auto* const bytes = static_cast<const char*>(p);
  if constexpr (sizeof(V) == 64) {
    return join(readOnto(half(others, 0), mask, bytes), readOnto(half(others, 1), mask >> count<V> / 2, bytes + 32));
  } else if constexpr (sizeof(V) == 32 && sizeof(Element<V>) == 4) {
    const auto m = spread<V>(mask);
    return select(m, (V)_mm256_maskload_epi32(static_cast<const int*>(p), (__m256i)m), others);
  } else if constexpr (sizeof(V) == 32 && sizeof(Element<V>) == 8) {
    const auto m = spread<V>(mask);
    return select(m, (V)_mm256_maskload_epi64(static_cast<const long long*>(p), (__m256i)m), others);
  } else {
    for (int i = 0; i < count<V>; ++i)
      if (mask >> i & 1) others[i] = read<Element<V>>(bytes + i * sizeof others[0]);
    return others;
  }
}
template <class V>
void write(void* p, std::uint64_t mask, V v) {
  auto* const bytes = static_cast<char*>(p);
  if constexpr (sizeof(V) == 64) {
    write(bytes, mask, half(v, 0));
    write(bytes + 32, mask >> count<V> / 2, half(v, 1));
  } else if constexpr (sizeof(V) == 32 && sizeof(Element<V>) == 4) {
    _mm256_maskstore_epi32(static_cast<int*>(p), (__m256i)spread<V>(mask), (__m256i)v);
  } else if constexpr (sizeof(V) == 32 && sizeof(Element<V>) == 8) {
    _mm256_maskstore_epi64(static_cast<long long*>(p), (__m256i)spread<V>(mask), (__m256i)v);
  } else {
    for (int i = 0; i < count<V>; ++i) {
      const auto x = v[i];
      if (mask >> i & 1) std::memcpy(bytes + i * sizeof x, &x, sizeof x);
    }
  }
}

/// Named like the intrinsics.
template <class E, int bytes>
struct Memory {
  using R = Register<E, bytes>;
  using V = Vector<E, bytes>;
  using M = Mask<E, bytes>;

  static R load(const void* p) { return *static_cast<const R*>(p); }  // on an address that isn't aligned it traps
  static R loadu(const void* p) { return read<R>(p); }
  static R mask_loadu(R others, M mask, const void* p) { return (R)readOnto((V)others, mask, p); }
  static R maskz_loadu(M mask, const void* p) { return mask_loadu(R{}, mask, p); }
  static R mask_load(R others, M mask, const void* p) { return mask_loadu(others, mask, p); }
  static R maskz_load(M mask, const void* p) { return maskz_loadu(mask, p); }
  static void store(void* p, R a) { *static_cast<R*>(p) = a; }
  static void storeu(void* p, R a) { std::memcpy(p, &a, sizeof a); }
  static void mask_storeu(void* p, M mask, R a) { write(p, mask, (V)a); }
  static void mask_store(void* p, M mask, R a) { write(p, mask, (V)a); }
  static void stream(void* p, R a) { store(p, a); }

  /// The lanes in a mask side by side, and such lanes back on their places.
  static R mask_compress(R others, M mask, R a) {
    V r = (V)others;
    for (int i = 0, k = 0; i < count<V>; ++i)
      if (mask >> i & 1) r[k++] = ((V)a)[i];
    return (R)r;
  }
  static R mask_expand(R others, M mask, R a) {
    V r = (V)others;
    for (int i = 0, k = 0; i < count<V>; ++i)
      if (mask >> i & 1) r[i] = ((V)a)[k++];
    return (R)r;
  }
  static R maskz_compress(M mask, R a) { return mask_compress(R{}, mask, a); }
  static R maskz_expand(M mask, R a) { return mask_expand(R{}, mask, a); }
  static void mask_compressstoreu(void* p, M mask, R a) { mask_storeu(p, first(mask), maskz_compress(mask, a)); }
  static R mask_expandloadu(R others, M mask, const void* p) {
    return mask_expand(others, mask, maskz_loadu(first(mask), p));
  }
  static R maskz_expandloadu(M mask, const void* p) { return mask_expandloadu(R{}, mask, p); }

  static R mask_blend(M mask, R no, R yes) { return (R)select(mask, (V)yes, (V)no); }

  template <class... X>
  static R setr(X... x) {
    static_assert(sizeof...(x) == count<V>);
    return (R)V{static_cast<E>(x)...};
  }
  template <class... X>
  static R set(X... x) {
    const V v = (V)setr(x...);
    return (R)arrange<V>([&](int i) { return v[count<V> - 1 - i]; });
  }
  static R setzero() { return R{}; }
  static R undefined() { return R{}; }

 private:
  /// As many lanes from the first on.
  static M first(M mask) { return _bzhi_u64(~0ull, std::popcount(mask)); }
};

/// Lane i lies index[i] * scale bytes behind p. Indices have `I` bytes; they or the lanes fill the register.
template <int I, class E, int bytes>
struct Scattered {
  static constexpr int lanes = bytes / std::max<int>(I, sizeof(E));
  using R = RegisterFor<E, lanes>;
  using Index = RegisterFor<OfSize<I>, lanes>;
  using M = __mmask16;

  static R mask_gather(R others, M mask, Index index, const void* p, int scale) {
    auto r = as<E>(others);
    for (int i = 0; i < lanes; ++i)
      if (mask >> i & 1) r[i] = read<E>(static_cast<const char*>(p) + as<OfSize<I>>(index)[i] * std::int64_t{scale});
    return (R)r;
  }
  static R gather(Index index, const void* p, int scale) { return mask_gather(R{}, -1, index, p, scale); }
  static void mask_scatter(void* p, M mask, Index index, R a, int scale) {
    for (int i = 0; i < lanes; ++i) {
      const E x = as<E>(a)[i];
      if (mask >> i & 1)
        std::memcpy(static_cast<char*>(p) + as<OfSize<I>>(index)[i] * std::int64_t{scale}, &x, sizeof x);
    }
  }
  static void scatter(void* p, Index index, R a, int scale) { mask_scatter(p, -1, index, a, scale); }
};

// ---- Lanes from anywhere. Indices count modulo the lanes that there are.

inline constexpr auto same = [](auto a) { return a; };
inline constexpr auto permuted = [](auto index, auto a) {
  using V = decltype(a);
  const auto from = (Unsigned<V>)index;
  return arrange<V>([&](int i) { return a[from[i] % count<V>]; });
};
inline constexpr auto permutedOfTwo = [](auto a, auto index, auto b) {
  using V = decltype(a);
  const auto from = (Unsigned<V>)index;
  return arrange<V>([&](int i) { return (from[i] & count<V> ? b : a)[from[i] % count<V>]; });
};
/// Lanes b:a from number n on.
inline constexpr auto shiftedOut = [](auto b, auto a, int n) {
  constexpr int lanes = count<decltype(a)>;
  return arrange<decltype(a)>(
      [&](int i) { return i + n % lanes < lanes ? a[i + n % lanes] : b[i + n % lanes - lanes]; });
};

// ---- Lanes within groups: of 128 bits but for permutex, which has four lanes in each

/// Lane k of a group comes from lane pick(i, k) of the same group of a, i being its place in the vector.
template <int group, class V, class F>
V regrouped(V a, F pick) {
  return arrange<V>([&](int i) { return a[i / group * group + pick(i, i % group) % group]; });
}
template <class V>
constexpr int in128 = 16 / sizeof(Element<V>);
/// Two bits of the immediate operand for each lane of a group of four, one for each lane of all groups of two.
template <class V>
constexpr auto chosenBy(int immediate) {
  return [=](int i, int k) { return in128<V> == 2 ? immediate >> i & 1 : immediate >> 2 * k & 3; };
}
inline constexpr auto permutedInGroups = [](auto a, int immediate) {
  return regrouped<in128<decltype(a)>>(a, chosenBy<decltype(a)>(immediate));
};
inline constexpr auto permutedByLanes = [](auto a, auto index) {
  const auto from = (Unsigned<decltype(a)>)index;
  return regrouped<in128<decltype(a)>>(a, [&](int i, int) { return sizeof a[0] == 8 ? from[i] >> 1 : from[i]; });
};
inline constexpr auto permutedByFours = [](auto a, int immediate) {
  return regrouped<4>(a, [=](int, int k) { return immediate >> 2 * k & 3; });
};
/// The lower half of each group from a, the upper one from b.
inline constexpr auto shuffled = [](auto a, auto b, int immediate) {
  constexpr int group = in128<decltype(a)>;
  a = permutedInGroups(a, immediate), b = permutedInGroups(b, immediate);
  return arrange<decltype(a)>([&](int i) { return (i % group < group / 2 ? a : b)[i]; });
};
/// Lanes of a and b in turn, from the lower or upper halves of the groups.
template <int upper>
constexpr auto unpacked = [](auto a, auto b) {
  constexpr int group = in128<decltype(a)>;
  const auto from = [=](int, int k) { return k / 2 + upper * group / 2; };
  a = regrouped<group>(a, from), b = regrouped<group>(b, from);
  return arrange<decltype(a)>([&](int i) { return (i % 2 ? b : a)[i]; });
};
template <int odd>
constexpr auto doubled = [](auto a) { return regrouped<2>(a, [](int, int) { return odd; }); };

// ---- Parts of registers

/// 128-bit parts, the lower half of them from a and the upper one from b.
inline constexpr auto shuffledParts = [](auto a, auto b, int immediate) {
  constexpr int parts = sizeof a / 16, lanes = in128<decltype(a)>, bits = parts / 2;
  return arrange<decltype(a)>([&](int i) {
    const int part = i / lanes;
    return (part < parts / 2 ? a : b)[(immediate >> part * bits & (parts - 1)) * lanes + i % lanes];
  });
};
template <class E, int bytes>
constexpr auto repeatedNumber = [](E x) { return arrange<Vector<E, bytes>>([=](int) { return x; }); };
/// The first `lanes` lanes again and again.
template <class V, int lanes>
constexpr auto repeated = [](auto a) { return arrange<V>([&](int i) { return a[i % lanes]; }); };
template <class V>
constexpr auto extracted = [](auto a, int part) {
  return read<V>(reinterpret_cast<const char*>(&a) + part % (sizeof a / sizeof(V)) * sizeof(V));
};
inline constexpr auto inserted = [](auto a, auto part, int number) {
  std::memcpy(reinterpret_cast<char*>(&a) + number % (sizeof a / sizeof part) * sizeof part, &part, sizeof part);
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

#define WIDE_LANES(X, ...)    \
  AVX512_REAL(X, __VA_ARGS__) \
  AVX512_WORDS(X, epi, int, __VA_ARGS__)
#define ALL_LANES(X, ...)     \
  AVX512_REAL(X, __VA_ARGS__) \
  AVX512_INTEGERS(X, epi, int, __VA_ARGS__)

#define MEMORY(w, bytes, P, E, name) AVX512_NAME(w##_##name##_##P, (avx512::Memory<E, bytes>::name))
WIDE_LANES(MEMORY, load)
WIDE_LANES(MEMORY, store)
WIDE_LANES(MEMORY, mask_load)
WIDE_LANES(MEMORY, maskz_load)
WIDE_LANES(MEMORY, mask_store)
ALL_LANES(MEMORY, loadu)
ALL_LANES(MEMORY, mask_loadu)
ALL_LANES(MEMORY, maskz_loadu)
ALL_LANES(MEMORY, storeu)
ALL_LANES(MEMORY, mask_storeu)
WIDE_LANES(MEMORY, mask_compress)
WIDE_LANES(MEMORY, maskz_compress)
WIDE_LANES(MEMORY, mask_compressstoreu)
WIDE_LANES(MEMORY, mask_expand)
WIDE_LANES(MEMORY, maskz_expand)
WIDE_LANES(MEMORY, mask_expandloadu)
WIDE_LANES(MEMORY, maskz_expandloadu)
ALL_LANES(MEMORY, mask_blend)
ALL_LANES(MEMORY, set)
ALL_LANES(MEMORY, setr)
AVX512_REAL(MEMORY, setzero)
AVX512_REAL(MEMORY, undefined)
AVX512_REAL(MEMORY, stream)
#define WHOLE(name) MEMORY(_mm512, 64, si512, long long, name)
WHOLE(load)
WHOLE(loadu)
WHOLE(store)
WHOLE(storeu)
WHOLE(stream)
WHOLE(setzero)
WHOLE(undefined)
#undef WHOLE
#undef MEMORY
AVX512_NAME(_mm512_setzero_epi32, _mm512_setzero_si512)
AVX512_NAME(_mm512_undefined_epi32, _mm512_undefined_si512)

#define SCATTERED_BY(w, bytes, P, E, mask, I, size)                                           \
  AVX512_NAME(w##_##I##gather_##P, (avx512::Scattered<size, E, bytes>::gather))               \
  AVX512_NAME(w##_##mask##_##I##gather_##P, (avx512::Scattered<size, E, bytes>::mask_gather)) \
  AVX512_NAME(w##_##I##scatter_##P, (avx512::Scattered<size, E, bytes>::scatter))             \
  AVX512_NAME(w##_mask_##I##scatter_##P, (avx512::Scattered<size, E, bytes>::mask_scatter))
#define SCATTERED(w, bytes, P, E, mask)      \
  SCATTERED_BY(w, bytes, P, E, mask, i32, 4) \
  SCATTERED_BY(w, bytes, P, E, mask, i64, 8)
#define SCATTERED_LANES(P, E)        \
  SCATTERED(_mm, 16, P, E, mmask)    \
  SCATTERED(_mm256, 32, P, E, mmask) \
  SCATTERED(_mm512, 64, P, E, mask)
SCATTERED_LANES(ps, float)
SCATTERED_LANES(pd, double)
SCATTERED_LANES(epi32, std::int32_t)
SCATTERED_LANES(epi64, std::int64_t)
#undef SCATTERED_LANES
#undef SCATTERED
#undef SCATTERED_BY

#define SET1(w, bytes, P, E, ...) AVX512_FORMS(w, bytes, P, E, set1, Forms, (avx512::repeatedNumber<E, bytes>))
ALL_LANES(SET1)
#undef SET1

ALL_LANES(AVX512_FORMS, mov, Forms, avx512::same)
ALL_LANES(AVX512_FORMS, permutexvar, Forms, avx512::permuted)
ALL_LANES(AVX512_FORMS_ONTO_FIRST, permutex2var, Forms, avx512::permutedOfTwo)
/// mask2_permutex2var(a, index, mask, b), where the index is what the other lanes keep
#define ONTO_INDEX(w, bytes, P, E, ...) \
  AVX512_NAME(w##_mask2_permutex2var_##P, (avx512::Forms<E, bytes>::maskSecond), avx512::permutedOfTwo)
ALL_LANES(ONTO_INDEX)
#undef ONTO_INDEX
WIDE_LANES(AVX512_FORMS, alignr, Forms, avx512::shiftedOut)
AVX512_REAL(AVX512_FORMS, permute, Forms, avx512::permutedInGroups)
AVX512_REAL(AVX512_FORMS, permutevar, Forms, avx512::permutedByLanes)
AVX512_REAL(AVX512_FORMS, shuffle, Forms, avx512::shuffled)
AVX512_WIDTHS(AVX512_FORMS, epi32, std::int32_t, shuffle, Forms, avx512::permutedInGroups)
AVX512_WIDTHS(AVX512_FORMS, pd, double, permutex, Forms, avx512::permutedByFours)
AVX512_WIDTHS(AVX512_FORMS, epi64, std::int64_t, permutex, Forms, avx512::permutedByFours)
ALL_LANES(AVX512_FORMS, unpacklo, Forms, avx512::unpacked<0>)
ALL_LANES(AVX512_FORMS, unpackhi, Forms, avx512::unpacked<1>)
AVX512_WIDTHS(AVX512_FORMS, pd, double, movedup, Forms, avx512::doubled<0>)
AVX512_WIDTHS(AVX512_FORMS, ps, float, moveldup, Forms, avx512::doubled<0>)
AVX512_WIDTHS(AVX512_FORMS, ps, float, movehdup, Forms, avx512::doubled<1>)
AVX512_WIDTHS(AVX512_FORMS, f32x4, float, shuffle, Forms, avx512::shuffledParts)
AVX512_WIDTHS(AVX512_FORMS, f64x2, double, shuffle, Forms, avx512::shuffledParts)
AVX512_WIDTHS(AVX512_FORMS, i32x4, std::int32_t, shuffle, Forms, avx512::shuffledParts)
AVX512_WIDTHS(AVX512_FORMS, i64x2, std::int64_t, shuffle, Forms, avx512::shuffledParts)

#define BROADCAST(w, bytes, P, E, name, lanes) \
  AVX512_FORMS(w, bytes, P, E, name, Forms, (avx512::repeated<avx512::Vector<E, bytes>, lanes>))
AVX512_WIDTHS(BROADCAST, ps, float, broadcastss, 1)
BROADCAST(_mm256, 32, pd, double, broadcastsd, 1)
BROADCAST(_mm512, 64, pd, double, broadcastsd, 1)
AVX512_WIDTHS(BROADCAST, epi8, std::int8_t, broadcastb, 1)
AVX512_WIDTHS(BROADCAST, epi16, std::int16_t, broadcastw, 1)
AVX512_WIDTHS(BROADCAST, epi32, std::int32_t, broadcastd, 1)
AVX512_WIDTHS(BROADCAST, epi64, std::int64_t, broadcastq, 1)
AVX512_WIDTHS(BROADCAST, f32x2, float, broadcast, 2)
AVX512_WIDTHS(BROADCAST, f32x4, float, broadcast, 4)
AVX512_WIDTHS(BROADCAST, f32x8, float, broadcast, 8)
AVX512_WIDTHS(BROADCAST, f64x2, double, broadcast, 2)
AVX512_WIDTHS(BROADCAST, f64x4, double, broadcast, 4)
AVX512_WIDTHS(BROADCAST, i32x2, std::int32_t, broadcast, 2)
AVX512_WIDTHS(BROADCAST, i32x4, std::int32_t, broadcast, 4)
AVX512_WIDTHS(BROADCAST, i32x8, std::int32_t, broadcast, 8)
AVX512_WIDTHS(BROADCAST, i64x2, std::int64_t, broadcast, 2)
AVX512_WIDTHS(BROADCAST, i64x4, std::int64_t, broadcast, 4)
#undef BROADCAST

/// `size` is that of the part.
#define PART(w, bytes, size, P, E, part)                                                          \
  AVX512_FORMS(w, size, P, E, extract##part, Forms, (avx512::extracted<avx512::Vector<E, size>>)) \
  AVX512_NAME(w##_insert##part, (avx512::Forms<E, bytes>::plain), avx512::inserted)               \
  AVX512_NAME(w##_mask_insert##part, (avx512::Forms<E, bytes>::mask), avx512::inserted)           \
  AVX512_NAME(w##_maskz_insert##part, (avx512::Forms<E, bytes>::maskz), avx512::inserted)
PART(_mm512, 64, 16, ps, float, f32x4)
PART(_mm512, 64, 32, ps, float, f32x8)
PART(_mm512, 64, 16, pd, double, f64x2)
PART(_mm512, 64, 32, pd, double, f64x4)
PART(_mm512, 64, 16, epi32, std::int32_t, i32x4)
PART(_mm512, 64, 32, epi32, std::int32_t, i32x8)
PART(_mm512, 64, 16, epi64, std::int64_t, i64x2)
PART(_mm512, 64, 32, epi64, std::int64_t, i64x4)
PART(_mm256, 32, 16, ps, float, f32x4)
PART(_mm256, 32, 16, pd, double, f64x2)
PART(_mm256, 32, 16, epi32, std::int32_t, i32x4)
PART(_mm256, 32, 16, epi64, std::int64_t, i64x2)
#undef PART
#undef ALL_LANES
#undef WIDE_LANES

// ---- The same bits as another type, or in a register of another size

#define CAST(from, to, R) AVX512_NAME(_mm512_cast##from##_##to, avx512::cast<R>)
CAST(ps, pd, __m512d)
CAST(ps, si512, __m512i)
CAST(pd, ps, __m512)
CAST(pd, si512, __m512i)
CAST(si512, ps, __m512)
CAST(si512, pd, __m512d)
#define SIZES(P, suffix)                                                  \
  CAST(P##128, P##512, __m512##suffix)                                    \
  CAST(P##256, P##512, __m512##suffix)                                    \
  CAST(P##512, P##256, __m256##suffix)                                    \
  CAST(P##512, P##128, __m128##suffix)                                    \
  AVX512_NAME(_mm512_zext##P##128_##P##512, avx512::cast<__m512##suffix>) \
  AVX512_NAME(_mm512_zext##P##256_##P##512, avx512::cast<__m512##suffix>)
SIZES(ps, )
SIZES(pd, d)
SIZES(si, i)
#undef SIZES
#undef CAST
inline float _mm512_cvtss_f32(__m512 a) { return a[0]; }
inline double _mm512_cvtsd_f64(__m512d a) { return a[0]; }
inline int _mm512_cvtsi512_si32(__m512i a) { return a[0]; }
