#pragma once

#include <type_traits>

#include "simd/lanes.hpp"

/// Sums and products with their rounding error, alike for vectors and for single numbers.
namespace simd {

/// A number as high + low; low is at most about half a last place of high.
template <class V, class Low = V>
struct Pair {
  V high;
  Low low;
};

/// In the place of a low part that a number doesn't have. It costs nothing.
struct Nothing {
  template <class V>
  friend V operator+(V a, Nothing) {
    return a;
  }
  template <class V>
  friend V operator-(V a, Nothing) {
    return a;
  }
  template <class V>
  friend Nothing operator-(Nothing, V) {
    return {};
  }
  template <class V>
  friend Nothing operator*(V, Nothing) {
    return {};
  }
  template <class V>
  friend Nothing operator^(Nothing, V) {
    return {};
  }
  template <class V>
  friend Nothing scale(Nothing, V) {
    return {};
  }
  template <class M>
  friend Nothing select(M, Nothing, Nothing) {
    return {};
  }
};

/// a·b + c and a·b − c with one rounding, as vectors have them.
inline double fma(double a, double b, double c) { return __builtin_fma(a, b, c); }
inline double fms(double a, double b, double c) { return __builtin_fma(a, b, -c); }
inline float fma(float a, float b, float c) { return __builtin_fmaf(a, b, c); }
inline float fms(float a, float b, float c) { return __builtin_fmaf(a, b, -c); }

/// a + b exactly.
template <class V>
[[gnu::always_inline]] inline Pair<V> twoSum(V a, V b) {
  const V sum = a + b, second = sum - a;
  return {sum, (a - (sum - second)) + (b - second)};
}
/// The same for |a| >= |b|, or a = 0.
template <class V>
[[gnu::always_inline]] inline Pair<V> fastTwoSum(V a, V b) {
  const V sum = a + b;
  return {sum, b - (sum - a)};
}
/// a·b exactly, unless it comes close to the subnormal numbers.
template <class V>
[[gnu::always_inline]] inline Pair<V> twoProduct(V a, V b) {
  const V product = a * b;
  return {product, fms(a, b, product)};
}
/// a·b + c·d as a pair that is right to some 100 bits, however much of it cancels.
template <class V>
[[gnu::always_inline]] inline Pair<V> sumOfProducts(V a, V b, V c, V d) {
  const auto first = twoProduct(a, b), second = twoProduct(c, d);
  const auto sum = twoSum(first.high, second.high), errors = twoSum(first.low, second.low);
  const auto total = fastTwoSum(sum.high, sum.low + errors.high);
  return {total.high, total.low + errors.low};
}
/// (a.high + a.low)·(b.high + b.low), rounded once but for last bits of the low parts.
template <class V>
[[gnu::always_inline]] inline V roundedProduct(const Pair<V>& a, const Pair<V>& b) {
  const auto first = twoProduct(a.high, b.high);
  return first.high + fma(a.low, b.high + b.low, fma(a.high, b.low, first.low));
}

// Arithmetic of pairs, good to some 100 bits, and the same of numbers without a low part.

template <class V>
[[gnu::always_inline]] inline Pair<V> operator+(Pair<V> a, Pair<V> b) {
  const auto sum = twoSum(a.high, b.high);
  return fastTwoSum(sum.high, sum.low + (a.low + b.low));
}
template <class V>
[[gnu::always_inline]] inline Pair<V> operator+(Pair<V> a, V b) {
  const auto sum = twoSum(a.high, b);
  return fastTwoSum(sum.high, sum.low + a.low);
}
template <class V>
[[gnu::always_inline]] inline Pair<V> operator*(Pair<V> a, Pair<V> b) {
  const auto product = twoProduct(a.high, b.high);
  return {product.high, fma(a.high, b.low, fma(a.low, b.high, product.low))};
}
template <class V>
[[gnu::always_inline]] inline Pair<V> operator*(Pair<V> a, V b) {
  const auto product = twoProduct(a.high, b);
  return {product.high, fma(a.low, b, product.low)};
}
template <class V>
[[gnu::always_inline]] inline Pair<V, Nothing> operator+(Pair<V, Nothing> a, Pair<V, Nothing> b) {
  return {a.high + b.high, {}};
}
template <class V>
[[gnu::always_inline]] inline Pair<V, Nothing> operator+(Pair<V, Nothing> a, V b) {
  return {a.high + b, {}};
}
template <class V>
[[gnu::always_inline]] inline Pair<V, Nothing> operator*(Pair<V, Nothing> a, Pair<V, Nothing> b) {
  return {a.high * b.high, {}};
}
template <class V>
[[gnu::always_inline]] inline Pair<V, Nothing> operator*(Pair<V, Nothing> a, V b) {
  return {a.high * b, {}};
}
/// a + b and a·b with the low part that is asked for.
template <class Low, class V>
[[gnu::always_inline]] inline Pair<V, Low> sum(V a, V b) {
  if constexpr (std::is_same_v<Low, Nothing>)
    return {a + b, {}};
  else
    return twoSum(a, b);
}
template <class Low, class V>
[[gnu::always_inline]] inline Pair<V, Low> product(V a, V b) {
  if constexpr (std::is_same_v<Low, Nothing>)
    return {a * b, {}};
  else
    return twoProduct(a, b);
}
template <class M, class V, class Low>
[[gnu::always_inline]] inline Pair<V, Low> select(M m, Pair<V, Low> yes, Pair<V, Low> no) {
  return {select(m, yes.high, no.high), select(m, yes.low, no.low)};
}
}  // namespace simd
