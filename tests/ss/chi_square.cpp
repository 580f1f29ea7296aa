/*
 * Checks the chi-square density, distribution function and inverse. From 0.1 to 200 degrees of
 * freedom, Reference computes both tails and the density with 400 bits, and the inverse is judged
 * by putting its result back into those tails. From 1e8 degrees on, asymptotic formulas take the
 * place of Reference. The last test covers the ends of the ranges, between clearing the error
 * status and reading it.
 */
#include "vs/ss/covariance/chi_square.hpp"

#include <arb_hypgeom.h>
#include <gtest/gtest.h>

#include <cmath>

#include "vm/frame/mode.hpp"

namespace {

/// The tails of the distribution at x, and its density.
struct Reference {
  double lower, upper, density;

  Reference(double k, double x) {
    arb_t a, half, value, factor;
    for (auto* number : {a, half, value, factor}) arb_init(number);
    arb_set_d(a, k / 2), arb_set_d(half, x / 2);
    constexpr slong bits = 400;
    auto read = [&] { return arf_get_d(arb_midref(value), ARF_RND_NEAR); };
    arb_hypgeom_gamma_lower(value, a, half, 1, bits);
    lower = read();
    arb_hypgeom_gamma_upper(value, a, half, 1, bits);
    upper = read();
    // x^(a-1) e^-x / Gamma(a), of half of x
    arb_rgamma(value, a, bits);
    arb_sub_ui(factor, a, 1, bits);
    arb_pow(factor, half, factor, bits);
    arb_mul(value, value, factor, bits);
    arb_neg(factor, half);
    arb_exp(factor, factor, bits);
    arb_mul(value, value, factor, bits);
    density = read() / 2;
    for (auto* number : {a, half, value, factor}) arb_clear(number);
  }
};

TEST(ChiSquare, IsRight) {
  for (const double k : {0.1, 1., 2., 3., 4.5, 7., 10., 20., 50., 200.}) {
    // The exponent's terms grow with k, and so does what their rounding does to it.
    const double tolerance = 4e-15 + k * 1e-15;
    for (const double part : {1e-6, 0.01, 0.3, 0.7, 0.95, 1., 1.05, 1.4, 3., 10.}) {
      const double x = k * part;
      const Reference exact(k, x);
      // Such values are too close to underflow for a relative comparison: k = 200 at x = 2e-4 has
      // a lower tail of about (1e-4)^100 / 100!.
      if (exact.density < 1e-300 || exact.lower < 1e-300) continue;
      EXPECT_NEAR(__gakdChi2PDF(k, x) / exact.density, 1, tolerance) << k << ' ' << x;
      EXPECT_NEAR(__gakdChi2CDF(k, x) / exact.lower, 1, tolerance) << k << ' ' << x;
    }
    for (const double p : {1e-12, 0.001, 0.01, 0.3, 0.5, 0.7, 0.95, 0.999, 1 - 0x1p-40}) {
      const double x = __gakdChi2ICDF(k, p);
      const Reference exact(k, x);
      // Uses the smaller tail, because the lower one rounds close to 1 and loses the digits that
      // matter. For p = 1 - 2^-40, 1 - p is exactly 2^-40. Both branches have the same sign.
      const double error = p < 0.5 ? exact.lower - p : (1 - p) - exact.upper;
      // Dividing by density times x turns an error in probability into a relative error of x. For
      // k = 0.1, x grows like p^20 near zero, which multiplies relative errors by 20, hence the
      // wider tolerance.
      EXPECT_NEAR(error / (exact.density * x), 0, k < 1 ? 1e-13 : tolerance) << k << ' ' << p;
    }
  }
}

TEST(ChiSquare, IsNormalForManyDegrees) {
  for (const double k : {1e8, 1e10, 1e16, 1e100}) {
    EXPECT_NEAR(__gakdChi2CDF(k, k), 0.5 + 1 / (3 * std::sqrt(M_PI * k)), 1e-12) << k;
    EXPECT_NEAR(__gakdChi2PDF(k, k) * std::sqrt(4 * M_PI * k), 1, 1e-8) << k;
    EXPECT_NEAR(__gakdChi2ICDF(k, 0.5) / k, 1 - 2 / (3 * k), 1e-15) << k;
  }
  // There's no step between the series and what stands in for them.
  const double last = 2e7, next = 2.0000001e7;
  for (const double p : {1e-6, 0.025, 0.5, 0.95, 1 - 1e-6}) {
    // Quantiles of different k are comparable only after subtracting the mean k and dividing by
    // the deviation sqrt(2k).
    const double x = __gakdChi2ICDF(last, p), y = __gakdChi2ICDF(next, p);
    EXPECT_NEAR((x - last) / std::sqrt(2 * last), (y - next) / std::sqrt(2 * next), 1e-6) << p;
    EXPECT_NEAR(__gakdChi2CDF(next, y), p, 1e-8 * p);
    EXPECT_NEAR(__gakdChi2PDF(last, x) / __gakdChi2PDF(next, y), 1, 1e-6);
  }
}

TEST(ChiSquare, HasEndsWhereNothingIsReported) {
  ozt_tup_kernel_ClearErrStatus();
  for (const double k : {1., 7., 60., 1e9}) {
    EXPECT_EQ(__gakdChi2ICDF(k, 0), 0);
    EXPECT_EQ(__gakdChi2ICDF(k, 1), INFINITY);
    for (const double outside : {-0.1, 1.1, double(NAN)}) EXPECT_TRUE(std::isnan(__gakdChi2ICDF(k, outside)));
    for (const double x : {-1., 0., 1e5 * k, double(INFINITY)}) {
      EXPECT_EQ(__gakdChi2PDF(k, x), 0);
      EXPECT_EQ(__gakdChi2CDF(k, x), x > 0);
    }
  }
  EXPECT_EQ(__gakdChi2CDF(0, 1), 0);
  EXPECT_NEAR(__gakdChi2CDF(1000, __gakdChi2ICDF(1000, 1e-300)) / 1e-300, 1, 1e-10);
  EXPECT_GE(__gakdChi2ICDF(1000, 1e-320), 0);
  EXPECT_EQ(ozt_tup_kernel_GetErrStatus(), 0);
}

}  // namespace
