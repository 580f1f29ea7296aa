// erfcx x = exp(x^2) erfc(x) = t f(t) with t = 2 / (2 + x): polynomials for f on each eighth of [0, 1], in the distance
// from its middle. All c0 come first, then all c1, and so on; the last column has what the doubles c0 lack.
#include "tools/tables/minimax.hpp"

namespace {
Real f(const Real& t) {
  if (static_cast<double>(t) < 1e-9) return 1 / sqrt(Real::pi()) / 2;  // where erfc leaves the range of any number
  const Real x = 2 / t - 2;
  return exp(x * x) * erfc(x) / t;
}

void columns(const char* name, int degree) {
  std::vector<Real> c(8 * (degree + 2));
  for (int k = 0; k < 8; ++k) {
    const Real radius = Real(1) / 16, middle = radius * (2 * k + 1);
    const auto p = minimax([&](const Real& d) { return f(middle + d); }, -radius, radius, degree);
    for (int i = 0; i <= degree; ++i) c[8 * i + k] = p[i];
    c[8 * (degree + 1) + k] = p[0] - Real(static_cast<double>(p[0]));
  }
  table<double>(name, c.size(), [&](int i) { return c[i]; });
}
}  // namespace

int main() {
  Real::precision = 256;
  columns("erfcxShort", 5);
  columns("erfcxLong", 11);
}
