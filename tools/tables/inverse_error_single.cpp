// For the inverse error functions in single precision.
#include "tools/tables/inverse_error.hpp"

int main() {
  Real::precision = 128;

  // Polynomials of degree 5 in 2y - from, where [from, to) for 2y is [2^e, 1.5 2^e) or [1.5 2^e, 2^(e + 1)) and
  // e goes from -23 to 0. All c0 come first, then all c1, and so on. In the lowest two intervals only 2^-23 occurs,
  // whose c0 is the function's value itself.
  constexpr int intervals = 48, degree = 5;
  std::vector<Real> columns(intervals * (degree + 1));
  const Real least = exp2(Real(-24));
  columns[0] = columns[1] = inverseQuotient(least) * (1 - least);
  for (int k = 2; k < intervals; ++k) {
    const Real width = exp2(Real(k / 2 - 24)), from = width * (2 + k % 2);
    const auto c = minimax([&](const Real& r) { return inverseQuotient((from + r) / 2); }, 0,
                           width * (1 - exp2(Real(-25))), degree);
    for (int i = 0; i <= degree; ++i) columns[i * intervals + k] = c[i];
  }
  table<float>("inverseErrorColumns", columns.size(), [&](int i) { return columns[i]; });
}
