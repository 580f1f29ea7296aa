#pragma once

#include <cstdint>

#include "df/points.hpp"
#include "simd/reals.hpp"
#include "simd/rows.hpp"

/// Vectors of cells, pieces and nodes, and of the coefficients of pieces.
namespace df {

using simd::Reals;

/// The cells, pieces or nodes of a vector of points.
template <class T>
class Indices {
 public:
  using Mask = typename simd::Vec<T>::Mask;
  static constexpr int count = simd::Vec<T>::count, parts = count / 8;

  /// Twice the same, for singles, whose vectors have twice the lanes.
  template <class Wide>
  explicit Indices(const Indices<Wide>& half) : v_{half.v_[0], half.v_[0]} {}
  /// Lanes behind the first `n` repeat the first one.
  Indices(Integers from, std::int64_t k, int n) {
    for (int i = 0; i < parts; ++i) {
      const auto mask = static_cast<__mmask8>(_bzhi_u32(0xffff, n) >> 8 * i);
      if (from.wide) {
        const auto* const p = static_cast<const std::int64_t*>(from.first) + k;
        v_[i] = n == count ? _mm512_loadu_si512(p + 8 * i)
                           : _mm512_mask_loadu_epi64(_mm512_set1_epi64(*p), mask, p + 8 * i);
      } else {
        const auto* const p = static_cast<const std::int32_t*>(from.first) + k;
        v_[i] = _mm512_cvtepi32_epi64(n == count ? _mm256_loadu_si256(reinterpret_cast<const __m256i*>(p + 8 * i))
                                                 : _mm256_mask_loadu_epi32(_mm256_set1_epi32(*p), mask, p + 8 * i));
      }
    }
  }

  /// Adds a number to some lanes.
  Indices plus(std::int64_t number, Mask lanes = static_cast<Mask>(-1)) const {
    Indices result = *this;
    for (int i = 0; i < parts; ++i)
      result.v_[i] =
          _mm512_mask_add_epi64(v_[i], static_cast<__mmask8>(lanes >> 8 * i), v_[i], _mm512_set1_epi64(number));
    return result;
  }
  /// A number and those that follow it.
  static Indices from(std::int64_t number) {
    static constexpr std::int64_t steps[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
    return Indices({steps, true}, 0, count).plus(number);
  }
  friend Mask less(const Indices& a, const Indices& b) {
    Mask result = 0;
    for (int i = 0; i < parts; ++i) result |= static_cast<Mask>(_mm512_cmplt_epi64_mask(a.v_[i], b.v_[i]) << 8 * i);
    return result;
  }
  friend Indices select(Mask lanes, const Indices& yes, Indices no) {
    for (int i = 0; i < parts; ++i)
      no.v_[i] = _mm512_mask_blend_epi64(static_cast<__mmask8>(lanes >> 8 * i), no.v_[i], yes.v_[i]);
    return no;
  }
  Indices times(std::int64_t number) const {
    Indices result = *this;
    for (__m512i& v : result.v_) v = _mm512_mullo_epi64(v, _mm512_set1_epi64(number));
    return result;
  }
  Indices clamped(std::int64_t low, std::int64_t high) const {
    Indices result = *this;
    for (__m512i& v : result.v_)
      v = _mm512_min_epi64(_mm512_max_epi64(v, _mm512_set1_epi64(low)), _mm512_set1_epi64(high));
    return result;
  }

  std::int64_t first() const { return _mm_cvtsi128_si64(_mm512_castsi512_si128(v_[0])); }
  bool allAre(std::int64_t number) const {
    unsigned equal = 0xff;
    for (const __m512i& v : v_) equal &= _mm512_cmpeq_epi64_mask(v, _mm512_set1_epi64(number));
    return equal == 0xff;
  }
  void store(std::int64_t* to) const {
    for (int i = 0; i < parts; ++i) _mm512_storeu_si512(to + 8 * i, v_[i]);
  }

  /// To the nearest numbers.
  Reals<T> real() const {
    if constexpr (parts == 1)
      return _mm512_cvt_roundepi64_pd(v_[0], simd::nearestEven);
    else
      return simd::join(_mm512_cvt_roundepi64_ps(v_[0], simd::nearestEven),
                        _mm512_cvt_roundepi64_ps(v_[1], simd::nearestEven));
  }

  /// The elements of an array, which may be single numbers for vectors of doubles. Neighbouring points often share one.
  template <class E>
  Reals<T> of(const E* array) const {
    if (allAre(first())) return T{array[first()]};
    if constexpr (sizeof(E) < sizeof(T))
      return _mm512_cvtps_pd(singles(0, array));
    else if constexpr (parts == 1)
      return _mm512_i64gather_pd(v_[0], array, 8);
    else
      return simd::join(singles(0, array), singles(1, array));
  }
  Reals<T> of(const Grid<T>& grid) const {
    return grid.uniform ? fma(real(), Reals<T>(grid.h), Reals<T>(grid.x[0])) : of(grid.x);
  }
  /// Subbotin knots, by the same steps as one of them alone.
  template <class E>
  Reals<T> of(const SubbotinKnots<E>& knots) const {
    if (allAre(first())) return T{knots[first()]};
    if constexpr (sizeof(E) < sizeof(T)) {
      return _mm512_cvtps_pd(_mm512_castps512_ps256(Indices<E>(*this).of(knots).v));
    } else {
      using V = Reals<T>;
      const Grid<T>& nodes = knots.nodes;
      const Indices right = clamped(1, nodes.nx - 1), left = right.plus(-1);
      const V inner = knots.given == nullptr ? (left.of(nodes) + right.of(nodes)) * V(T(0.5))
                      : knots.even           ? fma(left.real(), V(knots.step), V(knots.given[0]))
                                             : right.of(knots.given);
      return select(less(*this, right), V(nodes.first()), select(less(right, *this), V(nodes.last()), inner));
    }
  }

 private:
  template <class>
  friend class Indices;
  /// Those of a part. They go into zeros, so that GCC gathers the same ones only once.
  __m256 singles(int part, const float* array) const {
    return _mm512_mask_i64gather_ps(_mm256_setzero_ps(), 0xff, v_[part], array, 4);
  }

  __m512i v_[parts];
};

template <class V>
struct FourCoefficients {
  V c[4];
  V operator[](std::int64_t i) const { return c[i]; }
};

/// The coefficients of the pieces of a vector of points, `size` for each piece.
template <class V, class T = typename V::Element>
class Coefficients {
 public:
  Coefficients() = default;
  Coefficients(const T* all, std::int64_t size, const Indices<typename V::Element>& pieces)
      : all_(all), size_(size), first_(pieces.first()), onePiece_(pieces.allAre(first_)) {
    if (!onePiece_) pieces.store(pieces_);
  }

  std::int64_t size() const { return size_; }

  /// Those of `count` powers, at most four, from one on.
  [[gnu::always_inline]] FourCoefficients<V> read(std::int64_t power, int count) const {
    if (onePiece_) {
      const T* const c = all_ + size_ * first_ + power;
      const auto broadcast = [c](int i) { return V(typename V::Element{c[i]}); };
      return {broadcast(0), broadcast(count > 1 ? 1 : 0), broadcast(count > 2 ? 2 : 0), broadcast(count > 3 ? 3 : 0)};
    }
    const auto [a, b, c, d] =
        simd::columns<typename V::Element>([&](int lane) { return all_ + (size_ * pieces_[lane] + power); }, count);
    return {a, b, c, d};
  }

 private:
  const T* all_;
  std::int64_t size_, first_;
  bool onePiece_;
  alignas(64) std::int64_t pieces_[V::count];
};

}  // namespace df
