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

/// The inverse is erfinv(e) = e g(1 - |e|), where g(t) is smooth up to t = 1.
inline Real inverseQuotient(const Real& t) {
  return static_cast<double>(1 - t) < 0x1p-40 ? sqrt(Real::pi()) / 2 : erfcInverse(t) / (1 - t);
}

/// Cubics for g in the distance from the middle of [2^e (1 + j/parts), 2^e (1 + (j + 1)/parts)), from e = lowest on,
/// then g(1) alone.
inline void inverseQuotients(const char* name, int lowest, int parts) {
  std::vector<Real> rows;
  for (int e = lowest; e < 0; ++e)
    for (int j = 0; j < parts; ++j) {
      const Real radius = exp2(Real(e)) / parts / 2, middle = radius * (2 * (parts + j) + 1);
      for (const Real& c : minimax([&](const Real& d) { return inverseQuotient(middle + d); }, -radius, radius, 3))
        rows.push_back(c);
    }
  for (const Real& c : {inverseQuotient(1), Real(0), Real(0), Real(0)}) rows.push_back(c);
  table<double>(name, rows.size(), [&](int i) { return rows[i]; });
}
