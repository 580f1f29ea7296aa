#pragma once

#include <cmath>

#include "simd/pairs.hpp"
#include "vm/frame/kernel.hpp"
#include "vm/numerics/square_root.hpp"

namespace vm {

/// sqrt(a^2 + b^2), for a kernel's function to inherit. No element is ever reported.
/// Worst errors in ulps of 2·10^7 singles and as many doubles: LA 1.20 and 1.29, HA 0.57 and 0.77, EP 739 and 3.5e7;
/// HA 0.75 where the result is subnormal.
template <class T, Accuracy A>
struct Hypotenuse {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  using Bits = typename V::Bits;
  static constexpr bool single = V::count == 16;

  Mask core(V a, V b, V& y) const {
    const V squares = root<A>(a, b, y);
    // The sum has to be normal, and so far above the subnormal numbers that a smaller square which is flushed among
    // them would have changed nothing.
    constexpr T least = single ? 0x1p-94 : 0x1p-958, tooLarge = single ? 0x1p127 : 0x1p1023;
    return bits(squares) - bits(V(least)) >= bits(V(tooLarge)) - bits(V(least));
  }

  /// Other finite arguments take the same steps with the larger one in [1, 2).
  Mask settle(V a, V b, V& y, Mask special) const {
    const V k = max(exponent(a), exponent(b));
    const Mask left = special & isAny<Infinity | NotANumber>(k), scaled = special & ~left;
    const Mask zero = left & isAny<Zero>(a | b);
    V small;
    root<HA>(scale(a, -k), scale(b, -k), small);
    y = select(scaled, scaleWithFlags(select(scaled, small, T(1)), select(scaled, k, T(0))), y);
    y = select(zero, T(0), y);
    return left & ~zero;
  }

  /// An infinity counts more than a NaN.
  void special(T a, T b, T& y) const { y = std::isinf(a) || std::isinf(b) ? T(INFINITY) : a * b; }

 private:
  /// Returns the sum of the squares. HA carries it in two parts.
  template <Accuracy B>
  static V root(V a, V b, V& y) {
    if constexpr (B == HA) {
      const Pair<V> p = twoProduct(a, a), q = twoProduct(b, b);
      const Pair<V> sum = fastTwoSum(max(p.high, q.high), min(p.high, q.high));
      SquareRoot<V> s(sum.high);
      if (!single) s.step();
      y = s.corrected(fnma(s.g, s.g, sum.high) + (sum.low + (p.low + q.low)));
      return sum.high;
    } else {
      const V sum = fma(b, b, a * a);
      SquareRoot<V> s(sum);
      if constexpr (B == EP) {
        y = single ? s.g : s.corrected();
      } else {
        if (!single) s.step();
        y = s.corrected(fnma(s.g, s.g, sum));
      }
      return sum;
    }
  }
};
}  // namespace vm
