#pragma once

#include "tools/tables/minimax.hpp"

/// The coefficients of p in f(r) = 1 + r^2 p(r^2), for what is left of arguments in steps of pi / steps. That is more
/// than half a step where the quotient of a large argument misses the nearest one.
template <class T, class F>
void polynomialOfRest(const char* name, F f, int steps, int degree, const Real& largestArgument) {
  const Real perPi = 1 / Real::pi(), missing = perPi - Real(static_cast<double>(static_cast<T>(perPi)));
  const Real largest = Real::pi() * (Real(0.5) / steps + largestArgument * sqrt(missing * missing));
  const auto c = minimaxBehind1(f, largest, degree);
  specialised<T>(name, {steps}, degree + 1, [&](int i) { return c[i]; });
}
