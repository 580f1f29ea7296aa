#pragma once

#include "simd/elements.hpp"

namespace ss::basic {

/// Sums of weight * d^k, from k = 1 on.
template <class T, int orders>
struct PowerSums {
  using V = simd::Vec<T>;
  V sum[orders];

  PowerSums() {
#pragma GCC unroll 4
    for (V& s : sum) s = T(0);
  }
  /// Sums and products keep different units busy. What weighs nothing counts for nothing, even if its square is
  /// infinite.
  template <bool weighted>
  [[gnu::always_inline]] void add(V d, V weight) {
    const V first = weighted ? d * weight : d;
    sum[0] = sum[0] + first;
    if constexpr (orders == 2) sum[1] = fma(first, d, sum[1]);
    if constexpr (orders > 2) {
      const V second = first * d;
      sum[1] = sum[1] + second;
      sum[2] = fma(second, d, sum[2]);
      if constexpr (orders > 3) sum[3] = weighted ? fma(second * d, d, sum[3]) : fma(second, second, sum[3]);
    }
  }
  void add(const PowerSums& other) {
#pragma GCC unroll 4
    for (int k = 0; k < orders; ++k) sum[k] = sum[k] + other.sum[k];
  }
};

}  // namespace ss::basic
