// Logarithms of the reciprocals that the vector code multiplies a significand with, some as a number with few bits and
// the rest: the first can be added to a multiple of the upper part of log 2 without rounding.
#include "tools/tables/minimax.hpp"

/// `bits` of the first number stand behind the point.
template <class T, class Formula>
void twoParts(const char* high, const char* low, int count, int bits, Formula formula) {
  const Real unit = exp2(Real(-bits));
  const auto upper = [=](int j) { return rint(formula(j) / unit) * unit; };
  member<T>(high, count, upper);
  member<T>(low, count, [=](int j) { return formula(j) - upper(j); });
}

int main() {
  for (const char* name :
       {"lnNearest", "lnHigh", "lnLow", "log2Nearest", "log2High", "log2Low", "log10Nearest", "log10High", "log10Low"})
    family(name);

  // Single precision multiplies with 1 + j/n, and its significands lie in [1/2, 1).
  const auto reciprocal = [](int j, int n) { return 2 / (1 + Real(j) / n); };
  twoParts<float>("lnHigh", "lnLow", 16, 15, [=](int j) { return log(reciprocal(j, 16)); });
  twoParts<float>("log2High", "log2Low", 32, 16, [=](int j) { return log2(reciprocal(j, 32)); });
  twoParts<float>("log10High", "log10Low", 32, 14, [=](int j) { return log10(reciprocal(j, 32)); });
  member<float>("log2Nearest", 16, [=](int j) { return log2(reciprocal(j, 16)); });

  // Double precision multiplies with half of that. The tables are for the one of the two that is closer to 1.
  const auto factor = [](int j, int n) { return (1 + Real(j) / n) / (j < n / 2 ? 1 : 2); };
  const auto ln8 = [=](int j) { return -log(factor(j, 8)); };
  const auto log10of16 = [=](int j) { return -log10(factor(j, 16)); };
  member<double>("lnNearest", 8, ln8);
  twoParts<double>("lnHigh", "lnLow", 8, 40, ln8);
  member<double>("log10Nearest", 16, log10of16);
  twoParts<double>("log10High", "log10Low", 16, 40, log10of16);
  for (const int n : {16, 32}) {
    const auto binary = [=](int j) { return -log2(factor(j, n)); };
    member<double>("log2Nearest", n, binary);
    twoParts<double>("log2High", "log2Low", n, 40, binary);
  }

  // (ln(1 + r) - r + r^2 / 2) / r^3 for the significands of single precision
  const auto rest = [](const Real& r) { return r.isZero() ? Real(1) / 3 : (log(1 + r) - r + r * r / 2) / (r * r * r); };
  const auto c = minimax(rest, -Real(1) / 32, Real(1) / 32, 2);
  table<float>("lnRest", 3, [&](int i) { return c[i]; });
}
