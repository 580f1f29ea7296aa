/*
 * Checks __gakdLGamma against MPFR and against a table of exact results. Random numbers from many
 * intervals, and the numbers on both sides of its negative zeros, must be within 0.52 units of the
 * last place, where 0.5 is the best that rounding can promise. The table is run with the x87 unit
 * set to single precision, to show that the function neither suffers from its caller's control
 * word nor changes it.
 */
#include "vm/numerics/log_gamma.hpp"

#include <cfenv>
#include <random>

#include "tests/support/accuracy.hpp"

namespace {

/// In units of the last place.
double error(double x) {
  mpfr_t exact;
  // 64 bits are what an x87 long double holds, so mpfr_get_ld loses nothing. They are 11 more than
  // a double has, which keeps the reference's own rounding far below the 0.02 to spare.
  mpfr_init2(exact, 64);
  mpfr_set_d(exact, x, MPFR_RNDN);
  int sign;
  // The sign of Gamma is dropped, because the function under test returns the logarithm of
  // |Gamma|.
  mpfr_lgamma(exact, &sign, exact, MPFR_RNDN);
  const long double value = mpfr_get_ld(exact, MPFR_RNDN);
  mpfr_clear(exact);
  return accuracy::error(__gakdLGamma(x), value, value);
}

TEST(LogGamma, IsRightToTheLastPlace) {
  const struct {
    double from, to;
  } intervals[] = {{0, 0.9},    {0.9, 1.1}, {1.1, 1.9},   {1.9, 2.1},   {2.1, 10},    {10, 1000},  {1e5, 1e300},
                   {-0.01, 0},  {-2, 0},    {-2.8, -2.7}, {-2.5, -2.4}, {-3, -2},     {-4, -3},    {-7, -4},
                   {-12.5, -7}, {-15, -12}, {-17, -15},   {-20, -17},   {-1000, -20}, {-1e9, -1e6}};
  // The default seed gives the same numbers in each run.
  std::mt19937_64 random;
  for (const auto& interval : intervals)
    for (int i = 0; i < 1000; ++i) {
      const double x = std::uniform_real_distribution(interval.from, interval.to)(random);
      ASSERT_LT(error(x), 0.52) << x;
    }
  EXPECT_LT(error(2.5599833278516383e+305), 0.52);  // the last one before infinity
  // The numbers next to the zeros: |Gamma| is 1 there.
  for (int n = 2; n < 16; ++n)
    for (double positive : {-n - 1., -n - 0.}) {
      // The logarithm is infinite at both integers and negative halfway between them, so a zero
      // lies on each side. This starts at n = 2: between -2 and -1, |Gamma| stays above 1.
      double negative = -n - 0.5;
      // Bisects until no double lies between the two ends, which are then the neighbours of the
      // zero.
      for (double middle; (middle = (positive + negative) / 2) != positive && middle != negative;)
        (__gakdLGamma(middle) > 0 ? positive : negative) = middle;
      ASSERT_LT(error(positive), 0.52) << positive;
      ASSERT_LT(error(negative), 0.52) << negative;
    }
}

TEST(LogGamma, HasItsSpecialValuesWhateverTheCallersPrecision) {
  using Limits = std::numeric_limits<double>;
  const struct {
    double x, value;
  } cases[] = {{1, 0},
               {2, 0},
               {3, M_LN2},
               {0.5, 0.5723649429247001},
               {-0.5, 1.2655121234846454},
               {-2.5, -0.056243716497674054},
               {Limits::denorm_min(), 744.4400719213812},
               {2.5599833278516387e+305, INFINITY},
               {INFINITY, INFINITY},
               {-INFINITY, INFINITY},
               {0.0, INFINITY},
               {-0.0, INFINITY},
               {-1, INFINITY},
               {-3e10, INFINITY},
               {-0x1p53, INFINITY}};
  // All exceptions masked, rounding to nearest, and a 24-bit significand.
  const std::uint16_t singlePrecision = 0x007F;
  std::uint16_t before, after;
  asm volatile("fnstcw %0\n\tfldcw %1" : "=m"(before) : "m"(singlePrecision));
  for (const auto& c : cases) EXPECT_EQ(__gakdLGamma(c.x), c.value) << c.x;
  // Reads the word that the calls left behind and restores the caller's in one step.
  asm volatile("fnstcw %0\n\tfldcw %1" : "=m"(after) : "m"(before));
  EXPECT_EQ(after, singlePrecision);
  EXPECT_TRUE(std::isnan(__gakdLGamma(NAN)));
  // Flags left by the calls above could otherwise satisfy the check.
  std::feclearexcept(FE_ALL_EXCEPT);
  __gakdLGamma(-4);
  EXPECT_TRUE(std::fetestexcept(FE_DIVBYZERO));
}

}  // namespace
