#pragma once

#include <limits>

#include "thirds.inc"
#include "vm/frame/kernel.hpp"
#include "vm/frame/vectors.hpp"

namespace vm {

/// |x|^(P/3) for P = -1, 1 or 2. With the exponent of x times P as 3 q + j, its significand as m and c close to 1/|m|,
///
///     |x|^(P/3) = 2^q 2^(j/3) (1/c)^(P/3) (1 + t)^(P/3),   t = |m| c - 1.
///
/// The second and third factor come from tables in registers, as pairs where the accuracy asks for it; the last one is
/// 1 + t p(t). Zeros, infinities and NaNs take the same road and come out right.
template <int P, Accuracy A, class T, class Polynomial>
[[gnu::always_inline]] inline Vec<T> thirdPower(Vec<T> x, Polynomial p) {
  using V = Vec<T>;
  constexpr int digits = std::numeric_limits<T>::digits - 1;
  constexpr int places = V::count == 16 ? 5 : 4;                // of c behind the point
  constexpr T integers = V::count == 16 ? 0x1.8p23 : 0x1.8p52;  // a sum with this has its integer in the low bits
  // Above 1/3, so that a multiple of three isn't rounded down to the integer below.
  constexpr T third = V::count == 16 ? 0x1.555556p-2 : 0x1.5555555555556p-2;

  const V n = fma(exponent(x), T(P), integers);
  const V q = integral<down>(fms(n, third, integers / 3));
  const typename V::Bits j = bits(fnma(q, T(3), n));

  const V m = significand(x);
  const V c = integral<nearestEven, places>(reciprocalEstimate(m));
  const typename V::Bits i = bits(c) >> (digits + 1 - places);
  const V t = fms(m, c, T(1));

  const V root = lookup(load(thirdsHigh<T>), j);
  const V step = lookup(load(stepsHigh<T, P>), load(stepsHigh<T, P> + V::count), i);
  if constexpr (A == HA) {
    const V rootLow = lookup(load(thirdsLow<T>), j);
    const V stepLow = lookup(load(stepsLow<T, P>), load(stepsLow<T, P> + V::count), i);
    const V high = root * step;
    const V low = fma(rootLow, step, fma(root, stepLow, fms(root, step, high)));
    return scale(fma(high * t, p(t), low) + high, q);
  } else if constexpr (A == LA) {
    return (fma(root * t, p(t), lookup(load(thirdsLow<T>), j)) + root) * scale(step, q);
  } else {
    return fma(root * t, p(t), root) * scale(step, q);
  }
}
}  // namespace vm
