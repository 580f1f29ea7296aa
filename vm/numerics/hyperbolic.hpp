#pragma once

#include "hyperbolic.inc"
#include "simd/pairs.hpp"
#include "simd/polynomial.hpp"
#include "vm/numerics/exponential.hpp"

/// Hyperbolic functions from both powers of e. x = k ln 2 + r, and with s and d for the sum and the difference of 2^k
/// and 2^-k
///     2 cosh x = s cosh r + d sinh r,   2 sinh x = d cosh r + s sinh r.
namespace vm {

/// Still to be added, and to be multiplied by 2^k.
template <class T>
struct HyperbolicInParts {
  Pair<Vec<T>> cosh, sinh;
  Vec<T> k;
};

/// For x >= 0.
template <class T>
[[gnu::always_inline]] inline HyperbolicInParts<T> hyperbolicInParts(Vec<T> x) {
  using V = Vec<T>;
  constexpr int n = V::count == 16 ? 32 : 16;
  const Steps<T, n> s = steps<n>(x, ln2<T>), back{-s.k, {}, {}, {}, typename V::Bits(0) - s.index};
  const V k = integral<down>(s.k), up = s.power(), down = scale(back.power(), back.k - k);
  const Pair<V> sum = fastTwoSum(up, down), difference = fastTwoSum(up, -down);
  const V upLow = up * s.missing(), downLow = down * back.missing();
  // cosh r - 1 and sinh r - r
  constexpr int terms = V::count == 16 ? 1 : 3;
  const V r = s.r, r2 = r * r;
  const V even = polynomial(r2, coshOfRest<T, terms>) * r2, cubic = polynomial(r2, sinhOfRest<T, terms>) * r2 * r;

  const V coshLow = fma(sum.high, even, sum.low + (upLow + downLow));
  // Small x leave only the second term.
  const V sinh = fma(sum.high, r, difference.high), lost = fma(sum.high, r, difference.high - sinh);
  const V sinhLow = fma(sum.high, cubic + s.rest, fma(difference.high, even, difference.low + (upLow - downLow)));
  return {{sum.high, fma(difference.high, r + cubic, coshLow)}, {sinh, sinhLow + lost}, k - V(T(1))};
}
}  // namespace vm
