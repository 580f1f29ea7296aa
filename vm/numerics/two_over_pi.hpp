#pragma once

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
struct Turn;  // 2 pi as a sum, and a number whose neighbours lie one step of a turn apart

template <>
struct Turn<float> {
  static constexpr int stepsPerTurn = 256;
  static constexpr float high = 0x1.921fb6p2f, low = -0x1.777a5cp-23f, steps = 0x1.8p15f, scale = 0x1p-64f;
  static Columns<float> perRadian(Vec<float> x) {
    const auto column = [i = bits(x) >> 26](int j) { return lookup(load(turnsSingle + 16 * j), i); };
    return {column(0), column(1), column(2), column(3)};
  }
};
template <>
struct Turn<double> {
  static constexpr int stepsPerTurn = 512;
  static constexpr double high = 0x1.921fb54442d18p2, low = 0x1.1a62633145c07p-52, steps = 0x1.8p43, scale = 0x1p-256;
  static Columns<double> perRadian(Vec<double> x) { return rows(turnsDouble, (bits(x) >> 55) & 127); }
};
}  // namespace detail

/// In steps of which a turn has 256 in single and 512 in double precision. For 2 <= |x| < infinity; what other lanes
/// get means nothing.
template <class T>
[[gnu::always_inline]] inline Angle<T> reduceByTurns(Vec<T> x) {
  using V = Vec<T>;
  using Turn = detail::Turn<T>;
  const auto [t0, t1, t2, t3] = Turn::perRadian(x);
  x = x * Turn::scale;

  // The first product is whole turns, and what it lacks is no greater than the second one. So the sum of these two is
  // exact once the steps are taken away.
  const V lack0 = fms(x, t0, x * t0), product1 = x * t1, lack1 = fms(x, t1, product1);
  const V nearest = product1 + lack0 + Turn::steps, rest = product1 - (nearest - Turn::steps) + lack0;
  const V product2 = x * t2, tail = fma(x, t3, fms(x, t2, product2));

  const V small = product2 + lack1, sum = rest + small;
  const V sumTail = (rest - sum + small) + ((product2 - small + lack1) + tail);
  const V radians = sum * Turn::high;
  return {bits(nearest), radians,
          fma(V(Turn::high), sumTail, fma(V(Turn::low), sum, fms(V(Turn::high), sum, radians)))};
}

/// The same angle in steps that are `times` as long. Halfway between two of these the remainder decides.
template <int times, class T>
[[gnu::always_inline]] inline Angle<T> inLongerSteps(const Angle<T>& angle) {
  using V = Vec<T>;
  using U = typename V::Bits;
  using Turn = detail::Turn<T>;
  constexpr T step = Turn::high / Turn::stepsPerTurn, stepLow = Turn::low / Turn::stepsPerTurn;
  const U rounded = angle.step + (U(times / 2) - (bits(angle.high) >> (8 * sizeof(T) - 1)));
  const V n = V::fromIntegers(angle.step - (rounded & U(-times)));
  const V high = fma(n, step, angle.high);
  return {rounded >> std::countr_zero(unsigned(times)), high,
          fma(n, stepLow, angle.high - fnma(n, step, high)) + angle.low};
}
}  // namespace vm
