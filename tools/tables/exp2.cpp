// 2^(j/n): the nearest value, and what is missing from it as a fraction of it.
#include "tools/tables/minimax.hpp"

template <class T>
void powers(int n) {
  const auto exact = [n](int j) { return exp2(Real(j) / n); };
  const auto nearest = [=](int j) { return Real(static_cast<double>(static_cast<T>(exact(j)))); };
  member<T>("exp2High", n, nearest);
  member<T>("exp2Low", n, [=](int j) { return (exact(j) - nearest(j)) / nearest(j); });
}

/// (10^r - 1) / r for r up to what makes 2^(1/steps), by polynomials
template <class T>
void powerOf10(int degree, int steps) {
  const Real ln10 = log(Real(10));
  const auto c = minimax([&](const Real& r) { return r.isZero() ? ln10 : (exp(r * ln10) - 1) / r; }, 0,
                         log10(Real(2)) / steps, degree);
  member<T>("powerOf10", degree + 1, [&](int i) { return c[i]; });
}

/// (e^r - 1 - r) / r^2 for |r| up to ln 2 / 16
void exponentialRest(int degree) {
  const Real end = log(Real(2)) / 16;
  const auto c =
      minimax([](const Real& r) { return r.isZero() ? Real(0.5) : (exp(r) - 1 - r) / (r * r); }, -end, end, degree);
  member<double>("exponentialRest", degree + 1, [&](int i) { return c[i]; });
}

int main() {
  family("exp2High");
  family("exp2Low");
  powers<float>(16);
  powers<float>(32);
  powers<double>(8);
  powers<double>(16);
  powers<double>(64);

  family("powerOf10");
  powerOf10<float>(2, 16);
  powerOf10<double>(6, 8);
  family("exponentialRest");
  for (const int degree : {3, 5, 6}) exponentialRest(degree);
}
