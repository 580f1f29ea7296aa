#pragma once

#include <bit>
#include <limits>

#include "simd/polynomial.hpp"
#include "tangent.inc"
#include "vm/frame/dispatch.hpp"
#include "vm/numerics/angle.hpp"

namespace vm {

/// Of the angles that `tangent` takes, in a half turn.
template <class T>
inline constexpr int tangentSteps = Vec<T>::count == 16 ? 32 : 16;

/// With a for the tangent of the nearest step and b for that of the remainder, tan x = (a + b) / (1 - a b). HA keeps
/// what every term loses in rounding; EP does without the low part of x, and LA may.
template <Accuracy A, bool withLowPart = A != EP, class T>
[[gnu::always_inline]] inline Vec<T> tangent(const Angle<T>& x) {
  using V = Vec<T>;
  constexpr bool single = V::count == 16;
  constexpr int steps = tangentSteps<T>;
  const auto find = [&](const T* table) { return lookup(load(table), load(table + V::count), x.step); };
  const V a = find(tangents<T, steps>), r = x.high, r2 = r * r;
  const V p = polynomial<A == EP>(r2, tangentOfRest<T, steps>);
  const V minus = fnms(r2, r * p, x.low), b = withLowPart ? r - minus : fma(r2, r * p, r), above = a + b;

  if constexpr (A == HA) {
    const V aLow = find(tangentsLow<T, steps>), bLow = r - b - minus, aboveLow = aLow + (b - (above - a)) + bLow;
    // The denominator is below - belowLow. In singles a b can be above a half: then below - 1 isn't exact.
    const V product = a * b, below = single ? T(1) - product : fnma(a, b, T(1));
    const V lost = single ? fms(a, b, product) + (product - (T(1) - below)) : fma(a, b, below - V(T(1)));
    const V belowLow = fma(aLow, b, fma(a, bLow, lost));
    V reciprocal = reciprocalEstimate(below);
    if constexpr (!single) {
      // The cubic step leaves so little of the estimate's error that the result doesn't depend on the processor.
      const V missing = fma(belowLow, reciprocal, fnma(below, reciprocal, T(1)));
      reciprocal = fma(fma(missing, missing, missing), reciprocal, reciprocal);
    }
    const V quotient = above * reciprocal;
    return fnma(reciprocal, fnma(belowLow, quotient, fms(below, quotient, above)) - aboveLow, quotient);
  }

  const V below = fnma(b, a, T(1));
  V reciprocal = reciprocalEstimate(below);
  if constexpr (A == EP && single) return reciprocal * above;
  if constexpr (!single) reciprocal = fma(fnma(below, reciprocal, T(1)), reciprocal, reciprocal);
  const V quotient = reciprocal * above;
  return fnma(fms(below, quotient, above), reciprocal, quotient);
}

/// The tangent of an exact angle, which can be that of a quarter turn: 0, infinity, -0, -infinity, and so on.
template <Accuracy A, bool withLowPart = A != EP, class T>
[[gnu::always_inline]] inline Vec<T> tangent(const ExactAngle<T>& x, const T* unit) {
  using V = Vec<T>;
  using Bits = typename V::Bits;
  constexpr T pole = std::numeric_limits<T>::infinity();
  alignas(64) static constexpr T ofQuarters[16] = {0, pole, -0.0, -pole, 0, pole, -0.0, -pole,
                                                   0, pole, -0.0, -pole, 0, pole, -0.0, -pole};
  constexpr int quarter = tangentSteps<T> / 2, shift = std::countr_zero(unsigned{quarter});
  const typename V::Mask whole = apart(equal(x.rest, T(0)), x.step, Bits(quarter - 1));
  return select(whole, lookup(load(ofQuarters), x.step >> shift),
                tangent<A, withLowPart>(x.template inRadians<withLowPart>(unit)));
}
}  // namespace vm
