#pragma once

#include "arc_sine.inc"
#include "simd/polynomial.hpp"
#include "vm/frame/dispatch.hpp"
#include "vm/frame/error_report.hpp"
#include "vm/frame/vectors.hpp"
#include "vm/numerics/arc_unit.hpp"

namespace vm {

/// What arc sine and arc cosine have in common. With s = |x| below 1/2 and s = √(2 - 2|x|) from there on, the series
///
///     s + s^3/6 + …   is   asin |x|   or   acos |x|,
///
/// the second one being twice the arc sine of s/2. It is added to some quarter turns or taken from them.
template <Accuracy A, class T>
struct ArcSeries {
  using V = Vec<T>;
  static constexpr bool single = V::count == 16;
  typename V::Mask large;  // |x| >= 1/2
  V s, lost, z;            // what s lost in rounding; s^2 or (s/2)^2

  [[gnu::always_inline]] explicit ArcSeries(V a) {
    large = lessEqual<Compare::Quiet>(V(T(0.5)), a);
    const V square = fnma(V(T(2)), a, T(2)), root = sqrt(square);
    z = min(a * a, fnma(V(T(0.5)), a, T(0.5)));
    s = select(large, root, a);
    if constexpr (A == HA) {
      const V perRoot = min(V(T(0x1p60)), reciprocalRootEstimate(square));  // not infinite for 0
      lost = select(large, fnma(root, root, square) * (perRoot * T(0.5)), V(T(0)));
    }
  }

  /// base + the series, or less it where the sign of `signedS` says so. base(quarter turn, half a turn) picks one of
  /// these or 0.
  template <Unit U, class Base>
  [[gnu::always_inline]] V addedTo(Base base, V signedS) const {
    constexpr const T(&half)[2] = halfTurn<U, T>;
    if constexpr (A != HA) {
      constexpr int terms = single ? (A == EP ? 3 : 6) : A == EP ? 7 : 13;
      return fma(signedS, polynomial(z, arcSine<T, terms, U>), base(half[0] / 2, half[0]));
    }
    constexpr int terms = single ? 6 : 13;
    const V p = polynomial(z, arcSineRest<T, terms>), more = lost ^ signOf(signedS);
    if constexpr (U == Radians) {
      const V high = base(half[0] / 2, half[0]), low = base(half[1] / 2, half[1]), sum = high + signedS;
      return sum + (signedS - (sum - high) + (fma(signedS * z, p, more) + low));
    } else {
      // In a unit so small that no part of a sum is subnormal.
      constexpr const T(&perRadian)[2] = halfTurnsPerRadian<T>;
      constexpr T fine = single ? 0x1p64 : 0x1p128, factor = fine * perRadian[0], factorLow = fine * perRadian[1];
      const V high = base(fine / 2, fine), turns = signedS * V(factor), sum = high + turns;
      const V low = fma(signedS, factorLow, fms(signedS, factor, turns));
      return (sum + (turns - (sum - high) + fma(fma(signedS * z, p, more), factor, low))) * V(1 / fine);
    }
  }
};

/// Of numbers beyond ±1, infinities too. The quotient raises the flag.
template <class T>
int noSine(T x, T& y) {
  y = (x - x) / (x - x);
  return TupStatusDomain;
}
}  // namespace vm
