// For the inverse error functions in single precision.
#include "tools/tables/inverse_error.hpp"

namespace {

/// Polynomials for g in the distance from the beginning of the interval, with `parts` intervals a binade from 2^-24 on.
/// All c0 come first, then all c1, and so on, each followed by zeros up to `length`. They are fitted to the c0 that a
/// single number can hold.
std::vector<Real> columns(int parts, int degree, int length, const Real& factor) {
  std::vector<Real> c(length * (degree + 1));
  for (int k = 0; k < 24 * parts; ++k) {
    const Real width = exp2(Real(k / parts - 24)) / parts, from = width * (parts + k % parts);
    const auto f = [&](const Real& r) { return factor * inverseQuotient(from + r); };
    const auto free = minimax(
        f, 0, width, degree, [](const Real&) { return Real(1); }, 64);
    const Real c0 = static_cast<double>(static_cast<float>(free[0]));
    const auto others = minimax([&](const Real& r) { return (f(r) - c0) / r; }, width / 64, width, degree - 1,
                                [&](const Real& r) { return (f(r) - c0) / f(r); });
    for (int i = 0; i <= degree; ++i) c[i * length + k] = i == 0 ? c0 : others[i - 1];
  }
  return c;
}
}  // namespace

int main() {
  Real::precision = 128;
  inverseQuotients("inverseErrorRows32", -24, 32);
  const auto print = [](const char* name, const std::vector<Real>& c) {
    table<float>(name, c.size(), [&](int i) { return c[i]; });
  };
  print("inverseErrorCubics", columns(1, 3, 32, 1));
  print("inverseErrorColumns", columns(2, 5, 48, 1));
  print("inverseNormalColumns", columns(4, 4, 96, sqrt(Real(2))));
}
