#pragma once

#include "simd/lanes.hpp"

/// Eight successive terms of a sequence side by side, and what they are delivered as.
namespace rng {

using Lanes = simd::Vec<std::uint64_t>;
using Real = simd::Vec<double>;

/// first, first·ratio, first·ratio², and so on. The ratio becomes its 8th power.
template <class V, class Times>
V geometric(V first, V& ratio, Times times) {
  for (int lanes : {0b10101010, 0b11001100, 0b11110000}) {
    first = select(lanes, times(first, ratio), first);
    ratio = times(ratio, ratio);
  }
  return first;
}

/// first, first + 1 and so on.
inline Lanes countFrom(std::uint64_t first) { return Lanes(_mm512_setr_epi64(0, 1, 2, 3, 4, 5, 6, 7)) + first; }

/// Of two successive vectors of terms the second one or, when n isn't a multiple of 8, the eight terms that begin n % 8
/// places after the first one does.
template <class V>
V following(V first, V second, int n) {
  return n % 8 == 0 ? second : lookup(first, second, countFrom(n % 8));
}

/// The lanes that have one of the numbers i to i + 7 of n.
inline __mmask8 lanesOf(std::int64_t i, std::int64_t n) { return n - i < 8 ? (1 << (n - i)) - 1 : 0xFF; }

/// Delivers words as they are. store() writes number i of n, and the seven after it, to their places in r.
struct Words {
  void store(Lanes word, std::uint64_t* r, std::int64_t i, std::int64_t n) const {
    _mm512_mask_storeu_epi64(r + i, lanesOf(i, n), word.v);
  }
  void store(Lanes word, std::uint32_t* r, std::int64_t i, std::int64_t n) const {
    _mm256_mask_storeu_epi32(r + i, lanesOf(i, n), _mm512_cvtepi64_epi32(word.v));
  }
  void store(Real word, std::uint32_t* r, std::int64_t i, std::int64_t n) const {
    _mm256_mask_storeu_epi32(r + i, lanesOf(i, n), _mm512_cvttpd_epu32(word.v));
  }
};

/// Delivers shift + scale·word, rounded to nearest.
template <class T>
struct Numbers {
  simd::Vec<T> scale, shift;

  void store(Lanes word, T* r, std::int64_t i, std::int64_t n) const {
    store(Real(_mm512_cvt_roundepu64_pd(word.v, simd::nearestEven)), r, i, n);
  }
  void store(Real word, T* r, std::int64_t i, std::int64_t n) const {
    if constexpr (sizeof(T) == sizeof(double)) {
      _mm512_mask_storeu_pd(r + i, lanesOf(i, n), fma(word, scale, shift).v);
    } else {
      const simd::Vec<float> x = _mm512_castps256_ps512(_mm512_cvt_roundpd_ps(word.v, simd::nearestEven));
      _mm256_mask_storeu_ps(r + i, lanesOf(i, n), _mm512_castps512_ps256(fma(x, scale, shift).v));
    }
  }
};

}  // namespace rng
