#pragma once

#include "simd/pairs.hpp"
#include "vm/frame/vectors.hpp"

namespace vm {

/// 1 / x with a relative error below 2^-42: the cubic step leaves so little of the estimate's error that results hardly
/// depend on the processor.
template <class V>
[[gnu::always_inline]] inline V reciprocal(V x) {
  const V estimate = reciprocalEstimate(x), missing = fnma(x, estimate, V(typename V::Element(1)));
  return fma(fma(missing, missing, missing), estimate, estimate);
}

/// Quotients by one pair, rounded once but for last bits of the low parts. Nothing may leave the ordinary range.
template <class V>
class Divisor {
 public:
  explicit Divisor(const Pair<V>& x)
      : first(reciprocal(x.high)), rest(fnma(first, x.low, fnma(x.high, first, V(typename V::Element(1)))) * first) {}
  [[gnu::always_inline]] V divide(const Pair<V>& n) const {
    return fma(first, n.high, fma(first, n.low, n.high * rest));
  }

 private:
  V first, rest;  // of 1 / x
};
}  // namespace vm
