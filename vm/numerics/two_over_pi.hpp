#pragma once

#include <limits>

#include "two_over_pi.inc"
#include "vm/numerics/rows.hpp"

/// Reduction of arguments of any size (Payne and Hanek): x / 2 pi, but of 1 / 2 pi only the bits whose products with x
/// are neither whole turns nor too small to count.
namespace vm {

/// x is `step` steps and high + low radians, to the nearest step and but for whole turns: the bits of `step` above
/// those that count to one turn mean nothing.
template <class T>
struct Angle {
  typename Vec<T>::Bits step;
  Vec<T> high, low;
};

namespace detail {
template <class T>
struct Turn;  // 2 pi as a sum, and what of 1 / 2 pi counts for x, times 1 / scale

template <>
struct Turn<float> {
  static constexpr float high = 0x1.921fb6p2f, low = -0x1.777a5cp-23f, scale = 0x1p-64f;
  static Columns<float> perRadian(Vec<float> x) {
    const auto column = [i = bits(x) >> 26](int j) { return lookup(load(turnsSingle + 16 * j), i); };
    return {column(0), column(1), column(2), column(3)};
  }
};
template <>
struct Turn<double> {
  static constexpr double high = 0x1.921fb54442d18p2, low = 0x1.1a62633145c07p-52, scale = 0x1p-256;
  static Columns<double> perRadian(Vec<double> x) {
    const auto i = bits(x) >> 57;
    const auto column = [i, upper = (i & 16) == 16](int j) {
      const double* t = turnsDouble + 32 * j;
      return select(upper, lookup(load(t + 16), load(t + 24), i), lookup(load(t), load(t + 8), i));
    };
    return {column(0), column(1), column(2), column(3)};
  }
};
}  // namespace detail

/// In steps of which a turn has a power of two. For 2 <= |x| < infinity; what other lanes get means nothing.
template <int stepsPerTurn, class T>
[[gnu::always_inline]] inline Angle<T> reduceByTurns(Vec<T> x) {
  using V = Vec<T>;
  using Turn = detail::Turn<T>;
  constexpr T steps = T(1.5) / std::numeric_limits<T>::epsilon() / stepsPerTurn;  // its neighbours lie one step apart
  const auto [t0, t1, t2, t3] = Turn::perRadian(x);
  x = x * Turn::scale;

  // The first product is whole turns, and what it lacks is no greater than the second one. So the sum of these two is
  // exact once the steps are taken away.
  const V lack0 = fms(x, t0, x * t0), product1 = x * t1, lack1 = fms(x, t1, product1);
  const V nearest = product1 + lack0 + steps, rest = product1 - (nearest - steps) + lack0;
  const V product2 = x * t2, tail = fma(x, t3, fms(x, t2, product2));

  const V small = product2 + lack1, sum = rest + small;
  const V sumTail = (rest - sum + small) + ((product2 - small + lack1) + tail);
  const V radians = sum * Turn::high;
  return {bits(nearest), radians,
          fma(V(Turn::high), sumTail, fma(V(Turn::low), sum, fms(V(Turn::high), sum, radians)))};
}
}  // namespace vm
