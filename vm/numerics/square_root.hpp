#pragma once

#include "vm/frame/vectors.hpp"

namespace vm {

/// The square root of x from the processor's estimate of 1/sqrt(x). Times x it is g, near the root; half of it is h,
/// near 1/(2 g).
template <class V>
struct SquareRoot {
  using T = typename V::Element;
  V g, h;

  explicit SquareRoot(V x) : SquareRoot(x, reciprocalRootEstimate(x)) {}
  SquareRoot(V x, V estimate) : g(x * estimate), h(estimate * T(0.5)) {}

  /// A step of Goldschmidt's brings both closer.
  void step() {
    const V c = fnma(g, h, T(0.5));
    g = fma(g, c, g);
    h = fma(h, c, h);
  }
  /// The last step corrects g alone: by 1/2 - g h, which is blind to half of the rounding error of g, or by x - g g,
  /// which sees all of it.
  V corrected() const { return fma(g, fnma(g, h, T(0.5)), g); }
  V corrected(V difference) const { return fma(h, difference, g); }
};

/// y·2^k for the last step of a result that may be out of range. The products are ordinary ones, so that overflow and
/// underflow leave their flags.
template <class T>
Vec<T> scaleWithFlags(Vec<T> y, Vec<T> k) {
  const Vec<T> half = integral<down>(k * T(0.5));  // 2^k may be out of range where the result isn't
  return y.v * scale(Vec<T>(T(1)), half).v * scale(Vec<T>(T(1)), k - half).v;
}
}  // namespace vm
