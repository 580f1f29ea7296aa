#pragma once

#include <type_traits>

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
}  // namespace simd
