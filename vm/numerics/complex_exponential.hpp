#pragma once

#include "vm/numerics/exponential.hpp"
#include "vm/numerics/sine.hpp"

namespace vm {

/// e^(x + low) (cos y + i sin y) for the angle y. High accuracy multiplies pairs, so that only the last addition
/// rounds; else rounded functions are multiplied. Powers of two come last: a part may be finite where e^x isn't, or
/// subnormal.
template <Accuracy A, class T, class Low = Nothing>
[[gnu::always_inline]] inline Vec<std::complex<T>> exponentialOfComplex(Vec<T> x, Vec<T> y, const Angle<T>& angle,
                                                                        Low low = {}) {
  using V = Vec<T>;
  // The products are formed higher up, so that those with tiny sines are normal numbers.
  constexpr int places = sizeof(T) == sizeof(float) ? 60 : 500;
  constexpr T up = sizeof(T) == sizeof(float) ? T(0x1p60) : T(0x1p500);
  constexpr T lowest = -10000;  // nothing is left of smaller powers
  const auto e = exponentialInParts(max(V(lowest), x), select(less<Compare::Quiet>(x, V(lowest)), Low{}, low));
  const Pair<V> power = {e.value.high * up, e.value.low * up};
  const V k = e.k - V(T(places));
  const auto [sine, cosine, sign] = sineCosineInParts(angle);
  const auto times = [&](const Pair<V>& f) __attribute__((always_inline)) {
    if constexpr (A == HA)
      return scale(roundedProduct(power, f) ^ sign, k);
    else
      return scale((power.high + power.low) * (f.high + f.low) ^ sign, k);
  };
  return {times(cosine), select(equal(y, T(0)), signOf(y), times(sine))};
}
}  // namespace vm
