#pragma once

#include "simd/polynomial.hpp"
#include "simd/rows.hpp"
#include "vm/frame/dispatch.hpp"
#include "vm/frame/vectors.hpp"

/// The integrals of exp(-t^2) from one value and slope in a table to the argument:
///     f(y + d) = f(y) - slope d F(y d, d^2),   F(p, q) = integral of exp(-2 p s - q s^2) for s from 0 to 1.
/// F(p, q) - 1 is a polynomial of both, which each function brings for its own range.
namespace vm {

/// f(y + d) for f(y) = value + rest. LA and EP do without the rest, HA also looks at what the first sum loses.
template <Accuracy A, class V>
[[gnu::always_inline]] inline V integralFromNode(V value, V rest, V slope, V d, V fMinus1) {
  if constexpr (A != HA) return fnma(fma(fMinus1, slope, slope), d, value);
  const V sum = fnma(slope, d, value), lost = fnma(slope, d, value - sum);
  return sum + fnma(fMinus1, slope * d, lost + rest);
}
}  // namespace vm
