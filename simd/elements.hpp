#pragma once

#include <algorithm>
#include <complex>

#include "simd/lanes.hpp"

/// Moving elements between the caller's arrays and vectors.
namespace simd {

/// Elements without a first value. An array of complex ones would begin with zeros.
template <class T, int count>
union Room {
  Room() {}
  alignas(64) T elements[count];
};

inline Vec<float> load(const float* p) { return _mm512_loadu_ps(p); }
inline Vec<double> load(const double* p) { return _mm512_loadu_pd(p); }
inline void store(float* p, Vec<float> x) { _mm512_storeu_ps(p, x.v); }
inline void store(double* p, Vec<double> x) { _mm512_storeu_pd(p, x.v); }

/// The entry of a table that the low bits of each lane's index name. The table fills one, two or four registers.
template <class T, int n>
[[gnu::always_inline]] inline Vec<T> lookup(const T (&table)[n], typename Vec<T>::Bits index) {
  constexpr int lanes = Vec<T>::count;
  const auto two = [&](const T* t) __attribute__((always_inline)) { return lookup(load(t), load(t + lanes), index); };
  if constexpr (n == lanes) {
    return lookup(load(table), index);
  } else if constexpr (n == 2 * lanes) {
    return two(table);
  } else {
    static_assert(n == 4 * lanes);
    return select(meet(index, 2 * lanes), two(table + 2 * lanes), two(table));
  }
}

/// The lowest `k` lanes.
template <class V>
typename V::Mask firstLanes(int k) {
  return static_cast<typename V::Mask>(_bzhi_u32(~0u, k));
}

inline Vec<float> load(const float* p, int k, Vec<float> others) {
  return _mm512_mask_loadu_ps(others.v, firstLanes<Vec<float>>(k), p);
}
inline Vec<double> load(const double* p, int k, Vec<double> others) {
  return _mm512_mask_loadu_pd(others.v, firstLanes<Vec<double>>(k), p);
}

/// The first `k` elements; the other lanes repeat the first one, so that they can bring nothing new about: no flag and
/// no slow road. No other element is touched.
inline Vec<float> load(const float* p, int k) { return load(p, k, Vec<float>(*p)); }
inline Vec<double> load(const double* p, int k) { return load(p, k, Vec<double>(*p)); }
inline void store(float* p, int k, Vec<float> x) { _mm512_mask_storeu_ps(p, firstLanes<Vec<float>>(k), x.v); }
inline void store(double* p, int k, Vec<double> x) { _mm512_mask_storeu_pd(p, firstLanes<Vec<double>>(k), x.v); }

// Unsigned integers. Lanes behind the first `k` are `others`.
#define INTEGERS(T, W)                                                           \
  inline Vec<T> load(const T* p) { return _mm512_loadu_si512(p); }               \
  inline Vec<T> load(const T* p, int k, T others) {                              \
    return _mm512_mask_loadu_epi##W(Vec<T>(others).v, firstLanes<Vec<T>>(k), p); \
  }                                                                              \
  inline void store(T* p, Vec<T> x) { _mm512_storeu_si512(p, x.v); }             \
  inline void store(T* p, int k, Vec<T> x) { _mm512_mask_storeu_epi##W(p, firstLanes<Vec<T>>(k), x.v); }
INTEGERS(std::uint32_t, 32)
INTEGERS(std::uint64_t, 64)
#undef INTEGERS

namespace detail {
inline Vec<float> pick(Vec<float> a, Vec<float> b, __m512i index) { return _mm512_permutex2var_ps(a.v, index, b.v); }
inline Vec<double> pick(Vec<double> a, Vec<double> b, __m512i index) { return _mm512_permutex2var_pd(a.v, index, b.v); }

template <class R>
constexpr bool single = Vec<R>::count == 16;

/// Lanes 0, 2, 4, … of the pair (a, b); `first` = 1 gives lanes 1, 3, 5, …
template <class R>
Vec<R> everySecond(Vec<R> a, Vec<R> b, int first) {
  const __m512i even = single<R> ? _mm512_setr_epi32(0, 2, 4, 6, 8, 10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30)
                                 : _mm512_setr_epi64(0, 2, 4, 6, 8, 10, 12, 14);
  return pick(
      a, b,
      single<R> ? _mm512_add_epi32(even, _mm512_set1_epi32(first)) : _mm512_add_epi64(even, _mm512_set1_epi64(first)));
}

// Every second element, such as the real parts of a complex array; those between them stay untouched.
inline Vec<float> loadEven(const float* p) { return _mm512_maskz_loadu_ps(0x5555, p); }
inline Vec<double> loadEven(const double* p) { return _mm512_maskz_loadu_pd(0x55, p); }
inline void storeEven(float* p, Vec<float> x) { _mm512_mask_storeu_ps(p, 0x5555, x.v); }
inline void storeEven(double* p, Vec<double> x) { _mm512_mask_storeu_pd(p, 0x55, x.v); }
}  // namespace detail

/// Lanes a0, b0, a1, b1, … of the lower halves of a and b; `first` = half the lanes gives those of the upper halves.
template <class R>
Vec<R> zip(Vec<R> a, Vec<R> b, int first) {
  const __m512i low = detail::single<R> ? _mm512_setr_epi32(0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23)
                                        : _mm512_setr_epi64(0, 8, 1, 9, 2, 10, 3, 11);
  return detail::pick(a, b,
                      detail::single<R> ? _mm512_add_epi32(low, _mm512_set1_epi32(first))
                                        : _mm512_add_epi64(low, _mm512_set1_epi64(first)));
}

/// A vector of complex elements, as many as their real type has lanes. They lie in two registers as in memory, and
/// their parts are put side by side where a function asks for them: sums don't.
template <class R>
struct Vec<std::complex<R>> {
  using Element = std::complex<R>;
  using Mask = typename Vec<R>::Mask;
  static constexpr int count = Vec<R>::count;
  Vec<R> first, second;

  Vec() = default;
  Vec(Vec<R> re, Vec<R> im) : first(zip(re, im, 0)), second(zip(re, im, count / 2)) {}
  Vec(Element z) : Vec(Vec<R>(z.real()), Vec<R>(z.imag())) {}
  Vec<R> re() const { return detail::everySecond(first, second, 0); }
  Vec<R> im() const { return detail::everySecond(first, second, 1); }

  friend Vec select(Mask m, Vec yes, Vec no) { return {select(m, yes.re(), no.re()), select(m, yes.im(), no.im())}; }
  friend Vec compress(Mask m, Vec a) { return {compress(m, a.re()), compress(m, a.im())}; }
  friend Vec expand(Mask m, Vec packed, Vec others) {
    return {expand(m, packed.re(), others.re()), expand(m, packed.im(), others.im())};
  }
};

template <class R>
const R* parts(const std::complex<R>* z) {
  return reinterpret_cast<const R*>(z);
}
template <class R>
R* parts(std::complex<R>* z) {
  return reinterpret_cast<R*>(z);
}

template <class R>
Vec<std::complex<R>> load(const std::complex<R>* p) {
  Vec<std::complex<R>> z;
  z.first = load(parts(p));
  z.second = load(parts(p) + Vec<R>::count);
  return z;
}
template <class R>
void store(std::complex<R>* p, Vec<std::complex<R>> z) {
  store(parts(p), z.first);
  store(parts(p) + Vec<R>::count, z.second);
}
template <class R>
Vec<std::complex<R>> load(const std::complex<R>* p, int k) {
  constexpr int lanes = Vec<R>::count;
  const Vec<std::complex<R>> others(*p);
  Vec<std::complex<R>> z;
  z.first = load(parts(p), std::min(2 * k, lanes), others.first);
  z.second = load(parts(p) + lanes, std::max(2 * k - lanes, 0), others.second);
  return z;
}
template <class R>
void store(std::complex<R>* p, int k, Vec<std::complex<R>> z) {
  constexpr int lanes = Vec<R>::count;
  store(parts(p), std::min(2 * k, lanes), z.first);
  store(parts(p) + lanes, std::max(2 * k - lanes, 0), z.second);
}

namespace detail {
// One by one is faster than the gather and scatter instructions are.
inline Vec<double> gather(const double* p, long increment) {
  const auto four = [=](const double* p) {
    const auto two = [=](const double* p) { return _mm_loadh_pd(_mm_load_sd(p), p + increment); };
    return _mm256_set_m128d(two(p + 2 * increment), two(p));
  };
  return join(four(p), four(p + 4 * increment));
}
inline Vec<float> gather(const float* p, long increment) {
  const auto eight = [=](const float* p) {
    const auto four = [=](const float* p) {
      return _mm_setr_ps(p[0], p[increment], p[2 * increment], p[3 * increment]);
    };
    return _mm256_set_m128(four(p + 4 * increment), four(p));
  };
  return join(eight(p), eight(p + 8 * increment));
}
template <class T>
void scatter(T* p, long increment, Vec<T> x) {
#pragma GCC unroll 16
  for (int i = 0; i < Vec<T>::count; ++i) p[i * increment] = x.v[i];
}

// Complex elements move whole, in quarters of a register: one double each, or two singles. Through memory a long load
// would wait for the short stores before it, which takes longer than many a function.

/// Quarter i of a vector whose element k lies at at(k).
template <class R, class At>
[[gnu::always_inline]] inline __m128 quarter(At at, int i) {
  if constexpr (single<R>) {
    const auto half = [=](int k) { return reinterpret_cast<const __m64*>(at(k)); };
    return _mm_loadh_pi(_mm_loadl_pi(_mm_setzero_ps(), half(2 * i)), half(2 * i + 1));
  } else {
    return _mm_castpd_ps(_mm_loadu_pd(parts(at(i))));
  }
}
template <class R, class At>
[[gnu::always_inline]] inline void storeQuarter(At at, int i, __m128 x) {
  if constexpr (single<R>) {
    const auto half = [=](int k) { return reinterpret_cast<__m64*>(at(k)); };
    _mm_storel_pi(half(2 * i), x);
    _mm_storeh_pi(half(2 * i + 1), x);
  } else {
    _mm_storeu_pd(parts(at(i)), _mm_castps_pd(x));
  }
}

template <class R, class At>
[[gnu::always_inline]] inline Vec<std::complex<R>> gatherComplex(At at) {
  const auto four = [=](int i) __attribute__((always_inline)) {
    const __m512 x = join(quarter<R>(at, i), quarter<R>(at, i + 1), quarter<R>(at, i + 2), quarter<R>(at, i + 3));
    return Vec<R>(typename Vec<R>::Bits(_mm512_castps_si512(x)));
  };
  Vec<std::complex<R>> z;
  z.first = four(0);
  z.second = four(4);
  return z;
}
template <class R>
[[gnu::always_inline]] inline Vec<std::complex<R>> gather(const std::complex<R>* p, long increment) {
  return gatherComplex<R>([=](int i) { return p + i * increment; });
}
template <class R>
[[gnu::always_inline]] inline void scatter(std::complex<R>* p, long increment, Vec<std::complex<R>> z) {
  const auto at = [=](int i) { return p + i * increment; };
  const auto four = [=](int i, Vec<R> numbers) __attribute__((always_inline)) {
    const __m512 x = _mm512_castsi512_ps(bits(numbers).v);
    storeQuarter<R>(at, i, _mm512_castps512_ps128(x));
    storeQuarter<R>(at, i + 1, _mm512_extractf32x4_ps(x, 1));
    storeQuarter<R>(at, i + 2, _mm512_extractf32x4_ps(x, 2));
    storeQuarter<R>(at, i + 3, _mm512_extractf32x4_ps(x, 3));
  };
  four(0, z.first);
  four(4, z.second);
}
}  // namespace detail

/// A vector of elements `increment` apart.
template <class T>
[[gnu::always_inline]] inline Vec<T> gather(const T* p, long increment) {
  if constexpr (std::is_floating_point_v<T>)
    if (increment == 2) return detail::everySecond(detail::loadEven(p), detail::loadEven(p + Vec<T>::count), 0);
  return detail::gather(p, increment);
}
/// Elements that meet in one place leave the last of them there.
template <class T>
[[gnu::always_inline]] inline void scatter(T* p, long increment, Vec<T> x) {
  constexpr int lanes = Vec<T>::count;
  if constexpr (std::is_floating_point_v<T>)
    if (increment == 2) {
      detail::storeEven(p, zip(x, x, 0));
      detail::storeEven(p + lanes, zip(x, x, lanes / 2));
      return;
    }
  detail::scatter(p, increment, x);
}

namespace detail {
template <class T>
[[gnu::noinline]] Vec<T> gatherFirst(const T* p, long increment, int k) {
  constexpr int lanes = Vec<T>::count;
  if (k == lanes) return simd::gather(p, increment);
  Vec<T> x(*p);
#pragma GCC unroll 16
  for (int i = 1; i < lanes; ++i) {
    if (i >= k) break;
    x = select(static_cast<typename Vec<T>::Mask>(1u << i), Vec<T>(p[i * increment]), x);
  }
  return x;
}
template <class R>
[[gnu::noinline]] Vec<std::complex<R>> gatherFirst(const std::complex<R>* p, long increment, int k) {
  return gatherComplex<R>([=](int i) { return p + (i < k ? i * increment : 0); });
}
}  // namespace detail

/// The first `k` elements; the other lanes repeat the first one. Whole vectors of eight elements or of complex ones are
/// gathered in line: they are short enough, and another argument need not wait in memory for them.
template <class T>
Vec<T> gather(const T* p, long increment, int k) {
  if (!std::is_same_v<T, float> && k == Vec<T>::count) return gather(p, increment);
  return detail::gatherFirst(p, increment, k);
}
template <class T>
[[gnu::noinline]] void scatter(T* p, long increment, int k, Vec<T> x) {
  constexpr int lanes = Vec<T>::count;
  if (k == lanes) return scatter(p, increment, x);
  Room<T, lanes> copy;
  store(copy.elements, x);
#pragma GCC unroll 16
  for (int i = 0; i < lanes - 1; ++i) {
    if (i >= k) break;
    p[i * increment] = copy.elements[i];
  }
}
}  // namespace simd
