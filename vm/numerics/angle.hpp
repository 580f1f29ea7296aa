#pragma once

#include <bit>
#include <limits>

#include "two_over_pi.inc"
#include "vm/frame/vectors.hpp"

/// Angles as steps of some fraction of a turn and a small remainder.
namespace vm {

/// `step` steps and high + low radians, to the nearest step and but for whole turns: the bits of `step` above those
/// that count to one turn mean nothing.
template <class T>
struct Angle {
  typename Vec<T>::Bits step;
  Vec<T> high, low;
};

/// A sum with this is a whole number, in its low bits too.
template <class T>
inline constexpr T integers = T(1.5) / std::numeric_limits<T>::epsilon();

template <class T>
inline constexpr T perPi = 0x1.45f306dc9c883p-2;

/// pi as a sum. All parts are positive, so that -0 stays -0 when none of them is taken away.
template <class T>
inline constexpr int pi = 0;
template <>
inline constexpr float pi<float>[] = {0x1.921fb4p1, 0x1.4442dp-23, 0x1.84698ap-47};
template <>
inline constexpr double pi<double>[] = {0x1.921fb54442d18p1, 0x1.1a62633145c06p-53, 0x1.c1cd129024e09p-106};

/// x in steps of pi / steps, for arguments whose quotient is still exact enough. The first difference is exact. Without
/// a rest, `high` is as good as one number can be.
template <int steps, bool withRest, class T>
[[gnu::always_inline]] inline Angle<T> reduceByParts(Vec<T> x) {
  using V = Vec<T>;
  constexpr T part0 = pi<T>[0] / steps, part1 = pi<T>[1] / steps, part2 = pi<T>[2] / steps;
  const V t = fma(x, steps * perPi<T>, integers<T>), n = t - V(integers<T>);
  const V first = fnma(n, part0, x);
  if constexpr (!withRest) return {bits(t), fnma(n, part2, fnma(n, part1, first)), {}};
  const V second = n * part1, secondLow = fms(n, part1, second), r = first - second;
  return {bits(t), r, first - r - second - fma(n, part2, secondLow)};
}

namespace detail {
/// What of 1 / 2 pi counts for x, times 1 / scale.
template <class T>
struct Turns;

template <>
struct Turns<float> {
  static constexpr float scale = 0x1p-64f;
  Vec<float>::Bits i;
  explicit Turns(Vec<float> x) : i(bits(x) >> 26) {}
  Vec<float> operator[](int part) const { return lookup(load(turnsSingle + 16 * part), i); }
};
template <>
struct Turns<double> {
  static constexpr double scale = 0x1p-256;
  Vec<double>::Bits i;
  Vec<double>::Mask upper;
  explicit Turns(Vec<double> x) : i(bits(x) >> 57), upper((i & 16) == 16) {}
  Vec<double> operator[](int part) const {
    const double* t = turnsDouble + 32 * part;
    return select(upper, lookup(load(t + 16), load(t + 24), i), lookup(load(t), load(t + 8), i));
  }
};
}  // namespace detail

/// x of any size in steps of which a turn has a power of two (Payne and Hanek): x / 2 pi, but of 1 / 2 pi only the bits
/// whose products with x are neither whole turns nor too small to count. For 2 <= |x| < infinity; what other lanes get
/// means nothing.
template <int stepsPerTurn, bool withRest, class T>
[[gnu::always_inline]] inline Angle<T> reduceByTurns(Vec<T> x) {
  using V = Vec<T>;
  constexpr T steps = integers<T> / stepsPerTurn, turn = 2 * pi<T>[0], turnLow = 2 * pi<T>[1];
  const detail::Turns<T> perRadian(x);
  x = x * V(perRadian.scale);

  // The first product is whole turns, and what it lacks is no greater than the second one. So the sum of these two is
  // exact once the steps are taken away.
  const V t0 = perRadian[0], t1 = perRadian[1], t2 = perRadian[2], t3 = perRadian[3];
  const V lack0 = fms(x, t0, x * t0), product1 = x * t1, lack1 = fms(x, t1, product1);
  const V nearest = product1 + lack0 + steps, rest = product1 - (nearest - steps) + lack0;
  const V product2 = x * t2, tail = fma(x, t3, fms(x, t2, product2));

  const V small = product2 + lack1, sum = rest + small;
  const V sumTail = (rest - sum + small) + ((product2 - small + lack1) + tail);
  if constexpr (!withRest) return {bits(nearest), fma(sum, turn, fma(sum, turnLow, sumTail * turn)), {}};
  const V radians = sum * turn;
  return {bits(nearest), radians, fma(V(turn), sumTail, fma(V(turnLow), sum, fms(V(turn), sum, radians)))};
}

/// An angle that is exact: some steps, whose bits mean what they do in Angle, and a rest in the argument's own unit.
template <class T>
struct ExactAngle {
  typename Vec<T>::Bits step;
  Vec<T> rest;

  /// `unit` is that unit in radians, as a sum.
  template <bool withLowPart = true>
  [[gnu::always_inline]] Angle<T> inRadians(const T* unit) const {
    const Vec<T> high = rest * unit[0];
    if constexpr (!withLowPart) return {step, high, {}};
    return {step, high, fma(rest, unit[1], fms(rest, unit[0], high))};
  }
};

/// x half turns of any size in `steps` steps of one. What has no steps left, as it is too large or a NaN, gets 0.
template <int steps, class T>
[[gnu::always_inline]] inline ExactAngle<T> stepsOfHalfTurns(Vec<T> x) {
  constexpr int places = std::countr_zero(unsigned{steps});
  return {toIntegers(x * T(steps)), x - integral<nearestEven, places>(x)};
}

/// Degrees up to this limit in such steps.
template <class T>
inline constexpr T largestInDegrees = Vec<T>::count == 16 ? 0x1p21 : 0x1p50;
template <int steps, class T>
[[gnu::always_inline]] inline ExactAngle<T> stepsOfDegrees(Vec<T> x) {
  constexpr T step = T(180) / steps, perDegree = steps / T(180);
  const Vec<T> t = fma(x, perDegree, integers<T>);
  return {bits(t), fnma(t - Vec<T>(integers<T>), step, x)};
}

/// Greater numbers of degrees less so many whole turns that the limit holds. 2^12 x is x and whole turns for every
/// multiple of 8, since 4095 * 8 is 91 * 360.
template <class T>
inline Vec<T> degreesWithinLimit(Vec<T> x) {
  using V = Vec<T>;
  constexpr int multiplesOf8 = std::numeric_limits<T>::digits + 2;  // the exponent from which there are no others
  constexpr T perFold = T(1) / 12, perTurn = T(1) / 360,
              turns = integers<T> * 0x1p11;  // a sum with this is a multiple of 2^11
  const V folds = max(integral<down>((exponent(x) - V(T(multiplesOf8))) * perFold), T(0));
  const V folded = scale(x, folds * T(-12));
  return fnma(fma(folded, perTurn, turns) - V(turns), T(360), folded);
}
}  // namespace vm
