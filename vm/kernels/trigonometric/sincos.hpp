#pragma once

#include "vm/frame/kernel.hpp"
#include "vm/numerics/periodic.hpp"
#include "vm/numerics/sine.hpp"

namespace vm {

/// sin x and cos x together. For HA x = n pi/16 + r with sixteen sines and cosines in registers. For LA, and EP of
/// singles, x = k pi/2 + r, and two polynomials in r change places and signs with k. For EP of doubles |x| = n pi + r =
/// (n ± 1/2) pi - q, and an odd polynomial of degree 9 gives the sines of r and q. Greater arguments are reduced by the
/// bits of 2/pi. Worst errors found, in ulps: HA 0.53, LA 2.4 in single (all numbers) and 1.6 in double precision; EP
/// of doubles 2^-27.1 up to 2^23, then as HA.
template <class T, Accuracy A>
struct SinCos : TwoResults<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = A == HA && !single ? 1 : 2;

  Mask core(V x, V& s, V& c) const {
    const V a = abs(x);
    if constexpr (A == HA) {
      const SineCosine<T> y = sineCosine(reduceByParts<16, true>(single ? a : x));
      s = single ? y.sine ^ signOf(x) : select(equal(x, T(0)), x, y.sine);
      c = y.cosine;
    } else if constexpr (A == LA) {
      const auto [quarters, r, rest] = reduceByParts<2, false>(a);
      const V r2 = r * r;
      const V p = polynomial(r2, sineOfRest<T, 2>), q = polynomial(r2, cosineOfRest<T, 2>);
      const V sine = fma(p * r2, r, r), cosine = fma(q, r2, T(1));
      constexpr int toSign = 8 * sizeof(T) - 2;  // of the second bit
      const Mask odd = (quarters & 1) == 1;
      s = select(odd, cosine, sine) ^ signOf(V(quarters << toSign) ^ x);
      c = select(odd, sine, cosine) ^ signOf(V((quarters + 1) << toSign));
    } else {
      const V t = fma(a, perPi<T>, integers<T>), n = t - V(integers<T>), odd(bits(t) << 63);
      const V r = fnma(n, pi<T>[1], fnma(n, pi<T>[0], a));
      const V side = signOf(r), m = n + (V(0.5) | side), q = fma(m, pi<T>[1], fms(m, pi<T>[0], a));
      s = sineByDegree9(r) ^ odd ^ signOf(x);
      c = select(equal(x, 0.0), V(1.0), sineByDegree9(q) ^ odd ^ side);
    }
    return ~lessEqual(a, V(A == EP ? T(0x1p23) : largestByParts<T>));
  }
  void large(V x, V& s, V& c) const {
    const SineCosine<T> y = sineCosine(A == EP ? reduceLarge(x) : reduceByTurns<32, true>(x));
    s = y.sine;
    c = y.cosine;
  }
  int special(T x, T& s, T& c) const {
    withoutLimit(x, s);
    return withoutLimit(x, c);
  }
};
}  // namespace vm
