// The chi-square distribution: half of a chi-square variable has the gamma distribution of shape a = k/2. Its tails are
// P(a, x), by the power series, and Q(a, x) = 1 - P(a, x), by the continued fraction. For large a the cube root of the
// variable is normal (Wilson and Hilferty).
#include "vs/ss/covariance/chi_square.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "vm/numerics/log_gamma.hpp"
#include "vs/mathematics.hpp"

namespace {
constexpr double precision = std::numeric_limits<double>::epsilon(), infinity = std::numeric_limits<double>::infinity();

/// A quantile takes up to ten steps, unless the probability is hardly a number.
constexpr int mostSteps = 100;

/// Above this shape the tails are normal to 8 digits. The series would be long, and no better: a density x^a e^-x of
/// that size has lost as many digits.
constexpr double normalShape = 1e7;

double logarithm(double x) {
  vs::ln(1, &x, vm::HA);
  return x;
}

/// 0 where the result isn't a normal number: the caller's error callback needn't hear of that.
double exponential(double x) {
  if (x < -708.39) return 0;
  vs::exp(1, &x, vm::HA);
  return x;
}

double normalTail(double z) {
  if (z < -37.5) return 0;
  vs::cdfNorm(1, &z, vm::HA);
  return z;
}

/// Where x lies among normal numbers, for large a.
double normalPlace(double a, double x) {
  const double root = std::cbrt(x / a), rest = (x - a) / a / (root * root + root + 1);  // root - 1, all digits of it
  return 3 * std::sqrt(a) * (rest + 1 / (9 * a));
}

/// The density of the logarithm of the gamma variable: x^a e^-x / Gamma(a).
double logDensity(double a, double x) {
  if (a <= normalShape) return exponential(std::fma(a, logarithm(x), -(__gakdLGamma(a) + x)));
  const double z = normalPlace(a, x), slope = std::sqrt(a) * std::cbrt(x / a);
  return exponential(-z * z / 2) * slope * (std::numbers::inv_sqrtpi / std::numbers::sqrt2);
}

double series(double a, double x) {
  double term = 1, sum = 1;
  for (double b = a + 1; term > precision * sum; ++b) {
    term *= x / b;
    sum += term;
  }
  return sum / a;
}

/// Lentz's method. For whole a the fraction ends.
double fraction(double a, double x) {
  double b = x + 1 - a, denominator = 1 / b, numerator = infinity, value = denominator, factor = 0;
  for (double i = 1; std::abs(factor - 1) > precision; ++i) {
    const double next = i * (a - i);
    b += 2;
    denominator = 1 / std::fma(next, denominator, b);
    numerator = b + next / numerator;
    factor = numerator * denominator;
    value *= factor;
  }
  return value;
}

struct Tails {
  double lower, upper;
};

Tails tails(double a, double x) {
  if (!(x > 0 && a > 0)) return {0, 1};
  if (x == infinity) return {1, 0};
  if (a > normalShape) return {normalTail(normalPlace(a, x)), normalTail(-normalPlace(a, x))};
  const double density = logDensity(a, x);
  if (density == 0) return x < a ? Tails{0, 1} : Tails{1, 0};
  if (x > 1 && x > a) {
    const double upper = density * fraction(a, x);
    return {1 - upper, upper};
  }
  const double lower = density * series(a, x);
  return {lower, 1 - lower};
}
}  // namespace

double __gakdChi2CDF(double k, double x) { return tails(k / 2, x / 2).lower; }

double __gakdChi2PDF(double k, double x) { return x > 0 && x < infinity ? logDensity(k / 2, x / 2) / x : 0; }

// The logarithms of both tails are concave functions of ln x, so that Newton's steps towards the smaller tail can't
// miss: from the second one on, all go in the same direction.
double __gakdChi2ICDF(double k, double probability) {
  if (!(k > 0 && probability >= 0 && probability <= 1)) return std::numeric_limits<double>::quiet_NaN();
  if (probability == 0) return 0;
  if (probability == 1) return infinity;
  const double a = k / 2;
  const bool low = probability < 0.5;
  const double tail = low ? probability : 1 - probability, lnTail = logarithm(tail);

  // The cube root of the variable is nearly normal. For small a the first term of the series is better, which is never
  // above the quantile.
  double deviate = tail;
  vs::cdfNormInv(1, &deviate, vm::HA);
  const double root = 1 - 1 / (9 * a) - (low ? -deviate : deviate) / (3 * std::sqrt(a));
  if (a > normalShape) return 2 * a * root * root * root;
  double x = std::max(a * root * root * root, exponential((logarithm(probability) + __gakdLGamma(a + 1)) / a));
  double step = 1;
  for (int i = 0; i < mostSteps && x > 0 && std::abs(step) > 1e-9; ++i) {
    const auto [lower, upper] = tails(a, x);
    const double found = low ? lower : upper;
    if (found == 0) {  // so far out that it can't be told from nothing
      x *= low ? 1.25 : 0.8;
      continue;
    }
    step = (logarithm(found) - lnTail) * found / logDensity(a, x);
    // Far below the quantile the upper tail hardly falls.
    step = low ? -step : std::min(step, 1.);
    x *= exponential(step);
  }
  return 2 * x;
}
