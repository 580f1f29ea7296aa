// The constants of the translated biweight. The squared distance of a clean observation has the chi-square distribution
// with p degrees of freedom, and the mean loss must be that part of the loss of an outlier at infinity which the
// breakdown point says.
#include "vs/ss/covariance/biweight.hpp"

#include <cmath>

#include "vm/numerics/log_gamma.hpp"
#include "vs/mathematics.hpp"
#include "vs/ss/covariance/chi_square.hpp"

namespace ss::covariance {
namespace {

constexpr double tolerance = 1e-4;
constexpr int mostSteps = 100;

/// The loss at infinity.
double greatestLoss(Biweight b) { return b.full * b.full / 2 + b.width * b.width / 6 + 8 * b.full * b.width / 15; }

/// The mean loss of clean observations. The loss is d^2/2 at full weight, constant without any, and a polynomial
/// between them.
double meanLoss(double p, Biweight b) {
  const double m2 = b.full * b.full, c2 = b.width * b.width, m4 = m2 * m2, c4 = c2 * c2;
  const double end = (b.full + b.width) * (b.full + b.width);
  const struct {
    int power;
    double coefficient;
  } terms[] = {
      {0, m2 / 2 - m2 * (m4 - 5 * m2 * c2 + 15 * c4) / (30 * c4)},
      {2, 0.5 + m4 / (2 * c4) - m2 / c2},
      {3, 4 * b.full / (3 * c2) - 4 * m2 * b.full / (3 * c4)},
      {4, 3 * m2 / (2 * c4) - 1 / (2 * c2)},
      {5, -4 * b.full / (5 * c4)},
      {6, 1 / (6 * c4)},
  };
  double loss = p / 2 * __gakdChi2CDF(p + 2, m2) + greatestLoss(b) * (1 - __gakdChi2CDF(p, end));
  const double base = __gakdLGamma(p / 2);
  for (const auto [power, coefficient] : terms) {
    // The mean of d^power is 2^(power/2) Gamma((p + power)/2) / Gamma(p/2).
    double mean = __gakdLGamma((p + power) / 2) - base;
    vs::exp(1, &mean, vm::HA);
    mean *= std::sqrt(1 << power);
    loss += coefficient * mean * (__gakdChi2CDF(p + power, end) - __gakdChi2CDF(p + power, m2));
  }
  return loss;
}

/// How far a loss of d^2, cut off at some distance, would have to go for that breakdown point: the part of clean
/// observations beyond it.
double partBeyondSquare(double p, double breakdown) {
  double t = 2 * p, value = 1;
  for (int i = 0; i < mostSteps && std::abs(value) > tolerance; ++i) {
    const double rest = 1 - __gakdChi2CDF(p, t * t) - breakdown;
    value = p * __gakdChi2CDF(p + 2, t * t) + t * t * rest;
    const double next = t - value / (2 * t * rest);
    t = next >= 0 && rest != 0 ? next : t / 2;
  }
  return 1 - __gakdChi2CDF(p, t * t);
}
}  // namespace

Biweight chooseBiweight(std::int64_t variables, double breakdown, double rejected) {
  const double p = static_cast<double>(variables), end = std::sqrt(__gakdChi2ICDF(p, 1 - rejected));
  if (rejected >= partBeyondSquare(p, breakdown)) return {end, 0};
  Biweight b{std::sqrt(p), end - std::sqrt(p)};
  for (int i = 0; i < mostSteps; ++i) {
    const double loss = meanLoss(p, b), difference = loss - breakdown * greatestLoss(b);
    const double slope =
        (meanLoss(p, {b.full, b.width + tolerance}) - meanLoss(p, {b.full + tolerance, b.width})) / tolerance +
        breakdown * (7 * b.full / 15 + b.width / 5);
    const double next = b.full + difference / slope;
    b.full = next > 0 && next < end ? next : (b.full + end) / 2;
    b.width = end - b.full;
    if (!(std::abs(difference) > tolerance)) return b;
  }
  return {end, 0};
}

}  // namespace ss::covariance
