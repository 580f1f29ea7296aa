#pragma once

#include "two_over_pi.inc"
#include "vm/numerics/rows.hpp"

/// Reduction of arguments of any size (Payne and Hanek): x / 2 pi, but of 1 / 2 pi only the bits whose products with x
/// are neither whole turns nor too small to count.
namespace vm {

/// x is `step` steps and high + low radians, to the nearest step and but for whole turns. A turn has 256 steps in
/// single and 512 in double precision; the bits of `step` above those mean nothing.
template <class T>
struct Angle {
  typename Vec<T>::Bits step;
  Vec<T> high, low;
};

namespace detail {
template <class T>
struct Turn;  // 2 pi in radians, and a number whose neighbours lie one step of a turn apart

template <>
struct Turn<float> {
  static constexpr float high = 0x1.921fb6p2f, low = -0x1.777a5cp-23f, steps = 0x1.8p15f, scale = 0x1p-64f;
  static Columns<float> perRadian(Vec<float> x) {
    const auto column = [i = bits(x) >> 26](int j) { return lookup(load(turnsSingle + 16 * j), i); };
    return {column(0), column(1), column(2), column(3)};
  }
};
template <>
struct Turn<double> {
  static constexpr double high = 0x1.921fb54442d18p2, low = 0x1.1a62633145c07p-52, steps = 0x1.8p43, scale = 0x1p-256;
  static Columns<double> perRadian(Vec<double> x) { return rows(turnsDouble, (bits(x) >> 55) & 127); }
};
}  // namespace detail

/// For 2 <= |x| < infinity; what other lanes get means nothing.
template <class T>
[[gnu::always_inline]] inline Angle<T> reduceByTurns(Vec<T> x) {
  using V = Vec<T>;
  using Turn = detail::Turn<T>;
  const auto [t0, t1, t2, t3] = Turn::perRadian(x);
  const auto fraction = [](V a) { return a - integral<nearestEven>(a); };
  x = x * Turn::scale;

  // The first product is a whole number. What it lacks has its fraction in the same places as the second product, so
  // that the sum of the two is exact.
  const V lack0 = fms(x, t0, x * t0), product1 = x * t1, lack1 = fms(x, t1, product1);
  const V product2 = x * t2, tail = fma(x, t3, fms(x, t2, product2));
  const V turns = fraction(lack0) + fraction(product1), nearest = turns + Turn::steps;

  const V rest = turns - (nearest - Turn::steps), small = product2 + lack1, sum = rest + small;
  const V sumTail = (rest - sum + small) + ((product2 - small + lack1) + tail);
  const V radians = sum * Turn::high;
  return {bits(nearest), radians,
          fma(V(Turn::high), sumTail, fma(V(Turn::low), sum, fms(V(Turn::high), sum, radians)))};
}
}  // namespace vm
