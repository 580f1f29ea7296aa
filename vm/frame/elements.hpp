#pragma once

#include <algorithm>
#include <complex>

#include "vm/frame/lanes.hpp"

/// Moving elements between the caller's arrays and vectors.
namespace vm {

/// A vector of complex elements: as many as their real type has lanes, real and imaginary parts apart.
template <class R>
struct Vec<std::complex<R>> {
  using Element = std::complex<R>;
  using Mask = typename Vec<R>::Mask;
  static constexpr int count = Vec<R>::count;
  Vec<R> re, im;
  Vec() = default;
  Vec(Vec<R> re, Vec<R> im) : re(re), im(im) {}
  Vec(Element z) : re(z.real()), im(z.imag()) {}
};

inline Vec<float> load(const float* p) { return _mm512_loadu_ps(p); }
inline Vec<double> load(const double* p) { return _mm512_loadu_pd(p); }
inline void store(float* p, Vec<float> x) { _mm512_storeu_ps(p, x.v); }
inline void store(double* p, Vec<double> x) { _mm512_storeu_pd(p, x.v); }

/// The lowest `k` lanes.
template <class V>
typename V::Mask firstLanes(int k) {
  return static_cast<typename V::Mask>(_bzhi_u32(~0u, k));
}

/// The first `k` elements; the other lanes repeat the first one, so that they can bring nothing new about: no flag and
/// no slow road. No other element is touched.
inline Vec<float> load(const float* p, int k) {
  return _mm512_mask_loadu_ps(_mm512_set1_ps(*p), firstLanes<Vec<float>>(k), p);
}
inline Vec<double> load(const double* p, int k) {
  return _mm512_mask_loadu_pd(_mm512_set1_pd(*p), firstLanes<Vec<double>>(k), p);
}
inline void store(float* p, int k, Vec<float> x) { _mm512_mask_storeu_ps(p, firstLanes<Vec<float>>(k), x.v); }
inline void store(double* p, int k, Vec<double> x) { _mm512_mask_storeu_pd(p, firstLanes<Vec<double>>(k), x.v); }

// Single elements moved one by one are over twice as fast as the gather and scatter instructions (0.15 and 0.23 ns an
// element against 0.37 and 0.43), and their offsets are 64 bits wide.
namespace detail {
inline __m128 gather4(const float* p, long increment) {
  __m128 x = _mm_load_ss(p);
  x = _mm_insert_ps(x, _mm_load_ss(p + increment), 0x10);
  x = _mm_insert_ps(x, _mm_load_ss(p + 2 * increment), 0x20);
  return _mm_insert_ps(x, _mm_load_ss(p + 3 * increment), 0x30);
}
inline __m128d gather2(const double* p, long increment) { return _mm_loadh_pd(_mm_load_sd(p), p + increment); }
inline void scatter4(float* p, long increment, __m128 x) {
  // Through general registers, since the shuffle ports are busy with the gathers.
  const auto low = static_cast<std::uint64_t>(_mm_cvtsi128_si64(_mm_castps_si128(x)));
  const auto high = static_cast<std::uint64_t>(_mm_extract_epi64(_mm_castps_si128(x), 1));
  p[0] = std::bit_cast<float>(static_cast<std::uint32_t>(low));
  p[increment] = std::bit_cast<float>(static_cast<std::uint32_t>(low >> 32));
  p[2 * increment] = std::bit_cast<float>(static_cast<std::uint32_t>(high));
  p[3 * increment] = std::bit_cast<float>(static_cast<std::uint32_t>(high >> 32));
}
inline void scatter2(double* p, long increment, __m128d x) {
  _mm_store_sd(p, x);
  _mm_storeh_pd(p + increment, x);
}
}  // namespace detail

inline Vec<float> gather(const float* p, long increment) {
  using detail::gather4;
  const long next = 4 * increment;
  const __m256 low = _mm256_set_m128(gather4(p + next, increment), gather4(p, increment));
  const __m256 high = _mm256_set_m128(gather4(p + 3 * next, increment), gather4(p + 2 * next, increment));
  return _mm512_insertf32x8(_mm512_castps256_ps512(low), high, 1);
}
inline Vec<double> gather(const double* p, long increment) {
  using detail::gather2;
  const long next = 2 * increment;
  const __m256d low = _mm256_set_m128d(gather2(p + next, increment), gather2(p, increment));
  const __m256d high = _mm256_set_m128d(gather2(p + 3 * next, increment), gather2(p + 2 * next, increment));
  return _mm512_insertf64x4(_mm512_castpd256_pd512(low), high, 1);
}

/// Stores the lanes in ascending order, so that the last one stays where they meet.
inline void scatter(float* p, long increment, Vec<float> x) {
  const long next = 4 * increment;
  detail::scatter4(p, increment, _mm512_castps512_ps128(x.v));
  detail::scatter4(p + next, increment, _mm512_extractf32x4_ps(x.v, 1));
  detail::scatter4(p + 2 * next, increment, _mm512_extractf32x4_ps(x.v, 2));
  detail::scatter4(p + 3 * next, increment, _mm512_extractf32x4_ps(x.v, 3));
}
inline void scatter(double* p, long increment, Vec<double> x) {
  const long next = 2 * increment;
  detail::scatter2(p, increment, _mm512_castpd512_pd128(x.v));
  detail::scatter2(p + next, increment, _mm512_extractf64x2_pd(x.v, 1));
  detail::scatter2(p + 2 * next, increment, _mm512_extractf64x2_pd(x.v, 2));
  detail::scatter2(p + 3 * next, increment, _mm512_extractf64x2_pd(x.v, 3));
}

// Complex elements lie interleaved in memory and apart in a vector.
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

/// Lanes a0, b0, a1, b1, … of the lower halves of a and b; `first` = half the lanes gives those of the upper halves.
template <class R>
Vec<R> zip(Vec<R> a, Vec<R> b, int first) {
  const __m512i low = single<R> ? _mm512_setr_epi32(0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23)
                                : _mm512_setr_epi64(0, 8, 1, 9, 2, 10, 3, 11);
  return pick(
      a, b,
      single<R> ? _mm512_add_epi32(low, _mm512_set1_epi32(first)) : _mm512_add_epi64(low, _mm512_set1_epi64(first)));
}
}  // namespace detail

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
  const Vec<R> a = load(parts(p)), b = load(parts(p) + Vec<R>::count);
  return {detail::everySecond(a, b, 0), detail::everySecond(a, b, 1)};
}
template <class R>
void store(std::complex<R>* p, Vec<std::complex<R>> z) {
  store(parts(p), detail::zip(z.re, z.im, 0));
  store(parts(p) + Vec<R>::count, detail::zip(z.re, z.im, Vec<R>::count / 2));
}
template <class R>
Vec<std::complex<R>> load(const std::complex<R>* p, int k) {
  std::complex<R> z[Vec<R>::count];
  for (int i = 0; i < Vec<R>::count; ++i) z[i] = p[i < k ? i : 0];
  return load(z);
}
template <class R>
void store(std::complex<R>* p, int k, Vec<std::complex<R>> z) {
  constexpr int lanes = Vec<R>::count;
  store(parts(p), std::min(2 * k, lanes), detail::zip(z.re, z.im, 0));
  store(parts(p) + lanes, std::max(2 * k - lanes, 0), detail::zip(z.re, z.im, lanes / 2));
}
template <class R>
Vec<std::complex<R>> gather(const std::complex<R>* p, long increment) {
  return {gather(parts(p), 2 * increment), gather(parts(p) + 1, 2 * increment)};
}
template <class R>
void scatter(std::complex<R>* p, long increment, Vec<std::complex<R>> z) {
  scatter(parts(p), 2 * increment, z.re);
  scatter(parts(p) + 1, 2 * increment, z.im);
}
}  // namespace vm
