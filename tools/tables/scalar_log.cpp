// For the scalar logarithm: 1 / (1 + j/64) to 12 bits, and what its logarithm stands for, in two doubles. The upper one
// ends in ten zero bits, so that it can be added to multiples of ln 2 without rounding.
#include <cmath>

#include "tools/tables/real.hpp"

int main() {
  const int n = 64, upperBits = 53 - 10;
  const auto reciprocal = [n](int j) { return std::round(4096 / (1 + j / double(n))) / 4096; };
  const auto upper = [=](const Real& x) { return rounded(x, upperBits, MPFR_RNDZ); };
  const auto logarithm = [=](int j) { return -log(Real(reciprocal(j))); };
  table<double>("reciprocal", n + 1, reciprocal);
  table<double>("logarithmHigh", n + 1, [=](int j) { return upper(logarithm(j)); });
  table<double>("logarithmLow", n + 1, [=](int j) { return logarithm(j) - upper(logarithm(j)); });
  table<double>("ln2", 2, [=](int j) { return j == 0 ? upper(log(Real(2))) : log(Real(2)) - upper(log(Real(2))); });
}
