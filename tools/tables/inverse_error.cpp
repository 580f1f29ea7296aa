// Polynomials for the inverse error function near its pole: each is g(y) = erfinv(1 - y) / (1 - y) on a short interval.
#include <cmath>

#include "minimax.hpp"

namespace {

/// A better x for erfc(x) = y, by Halley's method.
template <class T>
T refined(const T& x, const T& y, const T& rootOfPi) {
  const T step = (erfc(x) - y) * rootOfPi / 2 * exp(x * x);
  return x + step / (1 - x * step);
}

Real g(const Real& y) {
  const double near = static_cast<double>(y);
  double x = std::sqrt(-std::log(near));
  for (int i = 0; i < 6; ++i) x = refined(x, near, std::sqrt(M_PI));
  return refined<Real>(x, y, sqrt(Real::pi())) / (1 - y);
}

}  // namespace

int main() {
  Real::precision = 128;

  // Double: cubics in the distance from the middle of [2^e (1 + j/16), 2^e (1 + (j + 1)/16)), then g(1) alone.
  std::vector<Real> rows;
  for (int e = -53; e < 0; ++e)
    for (int j = 0; j < 16; ++j) {
      const Real unit = exp2(Real(e)), middle = unit * (33 + 2 * j) / 32, radius = unit / 32;
      const bool endsAtOne = e == -1 && j == 15;  // where g can't be computed
      for (const Real& c : minimax([&](const Real& d) { return g(middle + d); }, -radius,
                                   endsAtOne ? radius - exp2(Real(-32)) : radius, 3))
        rows.push_back(c);
    }
  for (const Real& c : {sqrt(Real::pi()) / 2, Real(0), Real(0), Real(0)}) rows.push_back(c);
  table<double>("inverseErrorRows", rows.size(), [&](int i) { return rows[i]; });

  // Single: polynomials of degree 5 in 2y - from, where [from, to) for 2y is [2^e, 1.5 2^e) or [1.5 2^e, 2^(e + 1)) and
  // e goes from -23 to 0. All c0 come first, then all c1, and so on. In the lowest two intervals only 2^-23 occurs,
  // whose c0 is the function's value itself.
  constexpr int intervals = 48, degree = 5;
  std::vector<Real> columns(intervals * (degree + 1));
  const Real least = exp2(Real(-24));
  columns[0] = columns[1] = g(least) * (1 - least);
  for (int k = 2; k < intervals; ++k) {
    const Real width = exp2(Real(k / 2 - 24)), from = width * (2 + k % 2);
    const auto c = minimax([&](const Real& r) { return g((from + r) / 2); }, 0, width * (1 - exp2(Real(-25))), degree);
    for (int i = 0; i <= degree; ++i) columns[i * intervals + k] = c[i];
  }
  table<float>("inverseErrorColumns", columns.size(), [&](int i) { return columns[i]; });
}
