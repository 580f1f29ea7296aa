#pragma once

#include <cmath>

#include "tools/tables/minimax.hpp"

/// The x with erfc(x) = y, for 0 < y <= 1, by Halley's method: in doubles first.
template <class T>
T refined(const T& x, const T& y, const T& rootOfPi) {
  const T step = (erfc(x) - y) * rootOfPi / 2 * exp(x * x);
  return x + step / (1 - x * step);
}

inline Real erfcInverse(const Real& y) {
  const double near = static_cast<double>(y);
  double x = std::sqrt(-std::log(near));
  for (int i = 0; i < 6; ++i) x = refined(x, near, std::sqrt(M_PI));
  const Real root = sqrt(Real::pi());
  return refined<Real>(refined<Real>(x, y, root), y, root);
}

/// With a = 1 - y, erfinv(a) = a g(y), which is smooth up to a = 0.
inline Real inverseQuotient(const Real& y) { return erfcInverse(y) / (1 - y); }
