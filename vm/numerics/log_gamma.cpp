/* ln|Gamma(x)| of one number, in long double. Close to its zeros, ln|Gamma| comes from a polynomial of the distance to
   them. From there the recurrence Gamma(x + 1) = x Gamma(x) leads to the numbers between -17 and 10, Stirling's series
   to those above and Gamma(x) Gamma(-x) = -pi / (x sin(pi x)) to those below. Worst error measured: 0.508 ulp. */
#include "vm/numerics/log_gamma.hpp"

#include <bit>
#include <cmath>
#include <cstdint>
#include <iterator>

#include "log_gamma.inc"
#include "vm/frame/environment.hpp"

namespace {

/// The processor's own functions, of positive numbers.
long double ln(long double x) {
  asm("fldln2\n\tfxch\n\tfyl2x" : "+t"(x) : : "st(7)");
  return x;
}
long double sine(long double x) {
  asm("fsin" : "+t"(x));
  return x;
}

template <int n>
long double polynomial(const long double (&c)[n], long double x) {
  long double sum = c[n - 1];
  for (int i = n - 1; i-- > 0;) sum = sum * x + c[i];
  return sum;
}

long double between1And2(long double x) { return (x - 1) * (x - 2) * polynomial(betweenZeros, x - 1.5L); }

/// From 10 on.
long double stirling(long double x) {
  constexpr long double halfLnOf2Pi = 0.918938533204672741780329736405617640L;
  static constexpr long double terms[] = {1.L / 12,         -1.L / 360,        1.L / 1260, -1.L / 1680,
                                          1.L / 1188,       -691.L / 360360,   1.L / 156,  -3617.L / 122400,
                                          43867.L / 244188, -174611.L / 125400};
  const long double r = 1 / x;
  return (x - 0.5L) * ln(x) - x + halfLnOf2Pi + r * polynomial(terms, r * r);
}

long double ofPositive(long double x) {
  if (x >= 10) return stirling(x);
  if (x < 1) return between1And2(x + 1) - ln(x);
  long double product = 1;
  for (; x > 2; product *= x) x -= 1;
  return between1And2(x) + ln(product);
}

long double ofNegative(double x) {
  if (x <= -17) {
    constexpr long double pi = 3.14159265358979323846264338327950288L;
    const long double fraction = std::abs(x - std::round(x));
    return ln(pi / (-x * sine(pi * fraction))) - ofPositive(-x);
  }
  const int n = static_cast<int>(-x);
  const int i = 2 * (n - 2) + (-x - n < 0.5);
  if (n >= 2 && i < static_cast<int>(std::size(negativeZeros)) &&
      std::abs(x - negativeZeros[i].high) < negativeZeros[i].reach) {
    const long double t = x - negativeZeros[i].high - negativeZeros[i].low;
    return t * polynomial(negativeZeros[i].c, t);
  }
  long double product = -x, y = x + 1.L;
  for (; y < 1; y += 1) product *= std::abs(y);
  return between1And2(y) - ln(product);
}

}  // namespace

namespace vm::extended {
[[gnu::noinline]] double lnGamma(double x) {
  if (!std::isfinite(x)) return x * x;
  // Positive subnormals have a value where they are flushed, too.
  if (std::bit_cast<std::int64_t>(x) > 0) return static_cast<double>(ofPositive(x));
  if (x == std::trunc(x)) return 1 / std::abs(x - x);
  return static_cast<double>(ofNegative(x));
}
}  // namespace vm::extended

OZT_EXPORT double __gakdLGamma(double x) {
  vm::X87Control x87;
  x87.apply();
  return vm::extended::lnGamma(x);
}
