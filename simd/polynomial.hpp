#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

#include "simd/lanes.hpp"

namespace simd {

/// c0 + c1 x + c2 x^2 + … by Horner's rule, every step fused.
template <class V>
[[gnu::always_inline]] inline V polynomial(V, std::type_identity_t<V> c0) {
  return c0;
}
template <class V, class... More>
[[gnu::always_inline]] inline V polynomial(V x, std::type_identity_t<V> c0, More... more) {
  return fma(polynomial(x, more...), x, c0);
}
/// The same with the coefficients in a table, but for some of the last ones.
template <int dropped = 0, class V, std::size_t n>
[[gnu::always_inline]] inline V polynomial(V x, const typename V::Element (&c)[n]) {
  return [&]<std::size_t... i>(std::index_sequence<i...>) __attribute__((always_inline)) {
    return polynomial(x, V(c[i])...);
  }
  (std::make_index_sequence<n - dropped>());
}
}  // namespace simd
