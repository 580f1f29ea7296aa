/*
 * Holds the scalar logarithm, floor and square root against known or more precise results. The
 * logarithm is checked at special arguments and then at two million random ones, where the worst
 * error in ulps decides; floor and square root must give the same results in four rounding modes.
 */
#include "vs/rng/scalar.hpp"

#include <gtest/gtest.h>

#include <cfenv>
#include <cmath>
#include <limits>
#include <random>

namespace {

TEST(ScalarFunctions, LogarithmIsRightToAnUlp) {
  EXPECT_EQ(__gakdLn(1), 0);
  EXPECT_EQ(__gaksLn(1), 0);
  const double smallest = -744.4400719213812;
  // Zero is treated like 2^-1074, the smallest positive double, whose logarithm is -1074 ln 2.
  EXPECT_EQ(__gakdLn(0), smallest);
  EXPECT_EQ(__gakdLn(std::numeric_limits<double>::denorm_min()), smallest);
  // Twice the logarithm of 2^k: callers divide by it and round.
  EXPECT_EQ(__gakdLn(8), 3 * 5.497923018708371e-14 + 3 * 0.6931471805598903);

  std::mt19937_64 random;
  double worst = 0, where = 0;
  for (int i = 0; i < 2000000; ++i) {
    // Every second argument lies near 1.
    const double significand = std::ldexp(static_cast<double>(random() >> 11), -53) + 0.5;
    // Odd rounds give 0.75 to 2.25. There the logarithm passes through 0, and a small absolute
    // error amounts to many ulps.
    const double x = i % 2 ? significand * 1.5 : std::ldexp(significand, static_cast<int>(random() % 2098) - 1073);
    const long double exact = std::log(static_cast<long double>(x));
    // The distance between doubles at the exact result: for 0.7 it is 2^(-1 - 52) = 2^-53.
    const double ulp = std::ldexp(1.0, std::ilogb(static_cast<double>(exact)) - 52);
    const double error = static_cast<double>(std::abs(__gakdLn(x) - exact)) / ulp;
    if (error > worst) worst = error, where = x;
  }
  RecordProperty("worst", std::to_string(worst));
  EXPECT_LT(worst, 1.01) << std::hexfloat << where;
}

TEST(ScalarFunctions, FloorAndSquareRootInEveryRoundingMode) {
  // From 2^51 to 2^52 doubles are 0.5 apart, the last range with fractions.
  const double half = 0x1p51 + 0.5;
  const struct {
    double x, floor;
  } cases[] = {{2.5, 2},
               {-2.5, -3},
               {-0.5, -1},
               {0.5, 0},
               {-0.0, -0.0},
               {half, 0x1p51},
               {-half, -0x1p51 - 1},
               {1e300, 1e300},
               {-INFINITY, -INFINITY}};
  for (int mode : {FE_TONEAREST, FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO}) {
    std::fesetround(mode);
    for (const auto& c : cases) {
      EXPECT_EQ(__gakdFloor(c.x), c.floor);
      // The comparison above takes -0.0 and 0 for equal, so the sign needs its own.
      EXPECT_EQ(std::signbit(__gakdFloor(c.x)), std::signbit(c.floor));
    }
    EXPECT_EQ(__gakdSqrt(6.25), 2.5);
  }
  std::fesetround(FE_TONEAREST);
  EXPECT_TRUE(std::isnan(__gakdFloor(NAN)));
  EXPECT_TRUE(std::isnan(__gakdSqrt(-1)));
}

}  // namespace
