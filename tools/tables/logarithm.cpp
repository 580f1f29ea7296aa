// Logarithms of the reciprocals that the vector code multiplies a significand with, some as a number with few bits and
// the rest: the first can be added to a multiple of the upper part of log 2 without rounding.
#include "tools/tables/real.hpp"

/// `bits` of the first number stand behind the point.
template <class T, class Formula>
void twoParts(const char* high, const char* low, int count, int bits, Formula formula) {
  const Real unit = exp2(Real(-bits));
  const auto upper = [=](int j) { return rint(formula(j) / unit) * unit; };
  table<T>(high, count, upper);
  table<T>(low, count, [=](int j) { return formula(j) - upper(j); });
}

int main() {
  // Single precision multiplies with 1 + j/n, and its significands lie in [1/2, 1).
  twoParts<float>("lnHigh16", "lnLow16", 16, 15, [](int j) { return log(2 / (1 + Real(j) / 16)); });
  twoParts<float>("logHigh32", "logLow32", 32, 14, [](int j) { return log10(2 / (1 + Real(j) / 32)); });

  // Double precision multiplies with half of that. The tables are for the one of the two that is closer to 1.
  const auto factor = [](int j, int n) { return (1 + Real(j) / n) / (j < n / 2 ? 1 : 2); };
  const auto ln8 = [=](int j) { return -log(factor(j, 8)); };
  const auto log16 = [=](int j) { return -log10(factor(j, 16)); };
  table<double>("ln8", 8, ln8);
  twoParts<double>("lnHigh8", "lnLow8", 8, 40, ln8);
  table<double>("log16", 16, log16);
  twoParts<double>("logHigh16", "logLow16", 16, 40, log16);
}
