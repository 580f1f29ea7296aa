// Polynomials for asin(s) / s by s^2 up to s = 1/2, in radians (0) and in half turns (1), and for what this is more
// than 1, by s^2 more.
#include "tools/tables/minimax.hpp"

namespace {
Real ratio(const Real& z) { return asin(sqrt(z)) / sqrt(z); }
Real rest(const Real& z) { return (ratio(z) - 1) / z; }

template <class T>
void polynomials(int termsOfEP, int termsOfLA, int termsOfHA) {
  const auto fit = [](Real f(const Real&), int terms) { return minimax(f, exp2(Real(-60)), 0.25, terms - 1); };
  for (const int terms : {termsOfEP, termsOfLA}) {
    const auto c = fit(ratio, terms);
    member<T, 0>("arcSine", terms, [&](int i) { return c[i]; });
    member<T, 1>("arcSine", terms, [&](int i) { return c[i] / Real::pi(); });
  }
  const auto c = fit(rest, termsOfHA);
  member<T>("arcSineRest", termsOfHA, [&](int i) { return c[i]; });
}
}  // namespace

int main() {
  Real::precision = 256;
  family<1>("arcSine");
  family("arcSineRest");
  polynomials<float>(3, 6, 6);
  polynomials<double>(7, 13, 13);
}
