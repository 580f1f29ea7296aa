#pragma once

#include "arc_tangent.inc"
#include "simd/pairs.hpp"
#include "simd/polynomial.hpp"
#include "vm/frame/dispatch.hpp"
#include "vm/frame/vectors.hpp"
#include "vm/numerics/arc_unit.hpp"

/// The angle of a point (x, y), for every function that gives one.
namespace vm {

/// A point turned back by atan c, the angle of the nearest of sixteen slopes c, and so next to the x axis:
///
///     atan(y/x) = atan c + atan(across/along),   across = y - c x,   along = x + c y,   |across/along| < 0.112.
///
/// No quotient is needed to find the slope: the difference of the bits of y and x is nearly a logarithm of y/x. For
/// y, x >= 0 that are not both 0.
template <class T>
struct TurnedPoint {
  using V = Vec<T>;
  typename V::Bits slope;
  V across, along;

  [[gnu::always_inline]] TurnedPoint(V y, V x) {
    using Words = Vec<std::uint32_t>;  // of doubles the upper ones count
    constexpr bool single = V::count == 16;
    constexpr std::uint32_t octave = 1u << (single ? 23 : 20);
    const Words logarithm = Words(bits(y).v) - Words(bits(x).v);
    const Words near = minSigned(maxSigned(logarithm, -4 * octave), 4 * octave - 1);
    slope = typename V::Bits(near.v) >> (single ? 22 : 51);
    const V c = lookup(slopes<T, 16>, slope);
    across = fnma(c, x, y);
    along = fma(c, y, x);
  }
};

namespace detail {
/// atan(across/along) as t + t^3 p, and what t lacks as missing · reciprocal.
template <Accuracy A, class T>
struct Remainder {
  using V = Vec<T>;
  static constexpr bool single = V::count == 16;
  V reciprocal, t, t2, missing;

  [[gnu::always_inline]] Remainder(V across, V along) {
    reciprocal = reciprocalEstimate(along);
    if constexpr (!single || A != EP) {
      // With e for its error, 1 + e times as much is better, and (1 + e) (1 + e^2) better still.
      const V e = fnma(along, reciprocal, T(1));
      reciprocal = fma(reciprocal, e, reciprocal);
      if constexpr (!single && A != EP) reciprocal = fma(reciprocal, e * e, reciprocal);
    }
    t = across * reciprocal;
    t2 = t * t;
    missing = fnma(along, t, across);
  }
  template <Unit U>
  [[gnu::always_inline]] V p() const {
    return polynomial(t2, arcTangentRest<T, (single ? 1 : 3) * (A == EP ? 1 : 2), U>);
  }
};

// Angles of points on the left are what is missing to half a turn.
template <class V>
V mirrored(V angle, V, Nothing) {
  return angle;
}
template <class V>
V mirrored(V angle, V halfTurn, typename V::Mask left) {
  return select(left, halfTurn - angle, angle);
}
}  // namespace detail

/// The angle in radians as a sum, whose parts are good to far more than a last place in HA. `left` are the points whose
/// x was negative.
template <Accuracy A, class T, class Left = Nothing>
[[gnu::always_inline]] inline Pair<Vec<T>> angleInParts(const TurnedPoint<T>& point, Left left = {}) {
  using V = Vec<T>;
  using detail::mirrored;
  constexpr const T(&half)[2] = halfTurn<Radians, T>;
  const detail::Remainder<A, T> rest(mirrored(point.across, V(T(0)), left), point.along);
  const V t = rest.t, cubic = t * rest.t2, p = rest.template p<Radians>();
  if constexpr (A == HA) {
    const V high = mirrored<V>(lookup(anglesHigh<T, 16, Radians>, point.slope), half[0], left), sum = high + t;
    const V low = mirrored<V>(lookup(anglesLow<T, 16, Radians>, point.slope), half[1], left);
    return {sum, t - (sum - high) + fma(cubic, p, fma(rest.missing, rest.reciprocal, low))};
  } else {
    return {mirrored<V>(lookup(angles<T, 16, Radians>, point.slope), half[0], left), fma(cubic, p, t)};
  }
}

/// The angle of a point with x, y >= 0, right to 66 bits: for those who multiply it by large numbers.
[[gnu::always_inline]] inline Pair<Vec<double>> preciseAngle(Vec<double> y, Vec<double> x) {
  using V = Vec<double>;
  const auto slope = TurnedPoint<double>(y, x).slope;
  const V c = lookup(slopes<double, 16>, slope);
  const auto cx = twoProduct(c, x), cy = twoProduct(c, y), across = twoSum(y, -cx.high), along = twoSum(x, cy.high);
  const detail::Remainder<HA, double> rest(across.high, along.high);
  const V t = rest.t, t2 = rest.t2;
  const V tLow = (rest.missing + fnma(t, along.low + cy.low, across.low - cx.low)) * rest.reciprocal;

  // atan t = t - t^3/3 + t^5 p, and the second term takes a lower part too.
  const auto cube = twoProduct(t, t2), third = twoProduct(cube.high, V(-0x1.5555555555555p-2));
  const V cubeLow = fma(t, fms(t, t, t2), cube.low);
  const V thirdLow = fma(cube.high, V(-0x1.5555555555555p-56), fnma(cubeLow, V(0x1.5555555555555p-2), third.low));
  const auto first = fastTwoSum(lookup(anglesHigh<double, 16, Radians>, slope), t);
  const auto sum = fastTwoSum(first.high, third.high);
  const V series = fma(cube.high * t2, polynomial(t2, arcTangentTail), fnma(tLow, t2, tLow));
  return {sum.high, sum.low + (first.low + (thirdLow + (series + lookup(anglesLow<double, 16, Radians>, slope))))};
}

/// The angle in radians or in half turns.
template <Accuracy A, Unit U, class T, class Left = Nothing>
[[gnu::always_inline]] inline Vec<T> angle(const TurnedPoint<T>& point, Left left = {}) {
  using V = Vec<T>;
  using detail::mirrored;
  if constexpr (U == Radians) {
    const Pair<V> parts = angleInParts<A>(point, left);
    return parts.high + parts.low;
  } else {
    constexpr const T(&perRadian)[2] = halfTurnsPerRadian<T>;
    detail::Remainder<A, T> rest(mirrored(point.across, V(T(0)), left), point.along);
    // Else the errors of quotient and factor add up to more than LA's 4 ulp, for one small angle in half a million.
    if constexpr (A == LA && V::count == 8 && !std::is_same_v<Left, Nothing>)
      rest.t = fma(rest.missing, rest.reciprocal, rest.t);
    const V t = rest.t;
    if constexpr (A == HA) {
      const V high = mirrored<V>(lookup(anglesHigh<T, 16, U>, point.slope), T(1), left);
      const V low = mirrored<V>(lookup(anglesLow<T, 16, U>, point.slope), T(0), left);
      const V sum = fma(t, perRadian[0], high), lost = fma(t, perRadian[0], high - sum);
      constexpr T lacking = perRadian[1] / perRadian[0];  // the series' constant term
      const V series = fma(rest.t2, rest.template p<Radians>(), lacking);
      return sum + (lost + fma(fma(t, series, rest.missing * rest.reciprocal), perRadian[0], low));
    } else {
      return fma(t, fma(rest.t2, rest.template p<U>(), perRadian[0]),
                 mirrored<V>(lookup(angles<T, 16, U>, point.slope), T(1), left));
    }
  }
}

/// Where a isn't 0 but below `least`, so that steps beside it lose their last bits among the subnormal numbers.
template <class T>
typename Vec<T>::Mask isTiny(Vec<T> a, T least) {
  using Bits = typename Vec<T>::Bits;
  return bits(a) - Bits(1) < bits(Vec<T>(least)) - Bits(1);
}

/// The angle of (x, y), with the sign of y. Returns the points that are left for angleOfAnyPoint(): those with a number
/// that may take a step out of the ordinary range, and NaNs.
template <Accuracy A, Unit U, Compare C = Compare::Signalling, class T>
[[gnu::always_inline]] inline typename Vec<T>::Mask angleOfPoint(Vec<T> y, Vec<T> x, Vec<T>& result) {
  using V = Vec<T>;
  // In HA quotients must not be tiny either.
  constexpr T least = V::count == 16 ? (A == HA ? 0x1p-48 : 0x1p-90) : A == HA ? 0x1p-480 : 0x1p-900, most = 1 / least;
  const V a = abs(y);
  const TurnedPoint<T> point(a, abs(x));
  result = angle<A, U>(point, less<Compare::Quiet>(x, T(0))) | signOf(y);
  // Both raise the flag: GCC makes the first one only where the second one is true, or the other way round.
  const typename V::Mask ordinary = lessEqual<C>(point.along, V(most)) & lessEqual<C>(V(least), point.along);
  return A == HA ? ~ordinary | isTiny(a, least) : ~ordinary;
}

/// The angle of any point, with the sign of y. Zeros and infinities have the limits of finite numbers; two zeros count
/// as a point on the x axis.
template <Unit U, class T>
Vec<T> angleOfAnyPoint(Vec<T> y, Vec<T> x) {
  using V = Vec<T>;
  // A point of the same direction with numbers of ordinary size. A quotient that is too small for that is as good as
  // its arc tangent, which can be scaled afterwards; one that is too great doesn't count.
  constexpr T farthest = V::count == 16 ? 40 : 80, beyond = 10000;
  const auto exponentOf = [](V a, T ofZero) { return min(max(exponent(a), V(ofZero)), V(beyond)); };
  const V distance = exponentOf(y, -2 * beyond) - exponentOf(x, -beyond);
  const V near = min(max(distance, V(-farthest)), V(farthest));
  const TurnedPoint<T> point(scale(abs(significand(y)), near), abs(significand(x)));
  const typename V::Mask left = bits(x) >= V::signBit;
  const V result = angle<HA, U>(point, left);
  return select(left, result, scale(result, min(distance - near, V(T(0))))) | signOf(y);
}
}  // namespace vm
