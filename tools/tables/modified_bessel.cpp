// exp(-x) I0(x) and exp(-x) I1(x) / x, the modified Bessel functions without what makes them grow and vanish, by x + 1.
#include "tools/tables/expansions.hpp"

namespace {
/// The sum of (x/2)^2k / (k! (k + n)!) times exp(-x).
Real scaled(const Real& x, int n) {
  const Real square = x * x / 4;
  Real term = exp(-x), sum = term;
  for (int k = 1; static_cast<double>(term / sum) > 1e-60 || k < static_cast<double>(x) / 2; ++k) {
    term = term * square / (k * (k + n));
    sum = sum + term;
  }
  return sum;
}
}  // namespace

int main() {
  Real::precision = 256;
  expansions("scaledI0", 0, 152, [](const Real& y) { return scaled(y - 1, 0); });
  expansions("scaledI1", 0, 152, [](const Real& y) { return scaled(y - 1, 1) / 2; });
}
