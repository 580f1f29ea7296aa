#pragma once

#include <cmath>

#include "vm/frame/error_report.hpp"
#include "vm/frame/vectors.hpp"

namespace vm {

/// Kinds of numbers without a finite logarithm.
inline constexpr int withoutLogarithm = Zero | Infinity | NegativeFinite;

/// A logarithm's result and status for such numbers and NaN. Subnormals are zeros where the thread
/// flushes them.
template <class T>
int logarithmOfSpecial(T x, T& y) {
  if (x == 0) {
    y = -INFINITY;
    return TupStatusSingularity;
  }
  if (std::isless(x, T(0))) {
    y = NAN;
    return TupStatusDomain;
  }
  y = x * x;
  return TupStatusOk;
}
}  // namespace vm
