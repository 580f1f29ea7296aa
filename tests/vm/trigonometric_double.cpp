// Trigonometric functions, double precision.
#include "tests/support/accuracy.hpp"
#include "tests/support/quarter_turns.hpp"
#include "tests/support/worked_values.hpp"

namespace {
constexpr double greatest = accuracy::greatestDouble;
// The integer is below 2^53, so the product is exact. The argument misses an odd multiple of pi/2
// by about 4.7e-19, which is the cosine that WorkedValues expects; a reduction with too few digits
// of pi shows there first.
constexpr double nextToQuarterTurn = 6381956970095103 * 0x1p797;  // no double is closer to a multiple of pi/2
}  // namespace

TEST(TrigonometricDouble, Accuracy) {
  // The limits 2^25 and 2^47 lie just beyond 2^24 and 1.5 · 2^46, where the reduction changes, so
  // these intervals have arguments on both sides of each change.
  const accuracy::Intervals arguments = {
      {-10, 10}, {-0x1p25, 0x1p25}, {-0x1p47, 0x1p47}, {1, greatest}, {-greatest, -0x1p-1022}};
  // The last of the three bounds is for EP. Its sine of 1 in WorkedValues is off by 5.1e-9, some
  // 4.6e7 units in the last place, hence 6.2e7. Tangents exceed 1, so dTan goes without within(1).
  for (const accuracy::Intervals& intervals : {arguments, quarterTurns<double>()})
    expectAccuracy({
        accuracy::Row("dSin", arb_sin, intervals, {3.5, 0.53, 6.2e7}).within(1),
        accuracy::Row("dCos", arb_cos, intervals, {3.5, 0.53, 3.5}).within(1),
        {"dTan", arb_tan, intervals, {3, 0.53, 5300}},
        accuracy::Row("dSinCos", arb_sin_cos, intervals, {1.7, 0.53, 6.2e7}).within(1),
    });
  // A remainder that is rounded twice costs most here.
  constexpr double nextToPole = 0x1.ae08d5a3480bep36;
  // Both ends of the interval are the same number, so one try covers it.
  expectAccuracy({accuracy::Row("dTan", arb_tan, {{nextToPole, nextToPole}}, {3, 0.53, 5300}).tries(1)});
  // Where the short reduction of EP ends, its short polynomial does too.
  const accuracy::Intervals large = {{0x1.0000000000001p24, 0x1p47}, {0x1p47, greatest}};
  // The first interval starts one double above 2^24, as 2^24 itself still gets the short
  // reduction. From there on EP has to meet the same 0.53 as the second accuracy.
  expectAccuracy({{"dSin", arb_sin, large, {3.5, 0.53, 0.53}}, {"dSinCos", arb_sin_cos, large, {1.7, 0.53, 0.53}}});
}

// An element's results must not depend on which other arguments share the call, even if one of
// those needs another reduction.
TEST(TrigonometricDouble, HugeNeighboursChangeNothing) {
  for (const char* name : {"dSin", "dCos", "dTan", "dSinCos"})
    for (const Accuracy accuracy : accuracies) {
      // Only 0.5 is below 2^24, the next three are between that and 1.5 · 2^46, about 1.06e14, and
      // 1e30 is beyond both.
      double alone[] = {0.5, 3e7, 1e9, 1e11}, amidst[] = {0.5, 3e7, 1e9, 1e11, 1e30};
      // Four results of the first call and five of the second make nine. The second array matters
      // for dSinCos; where a function leaves it alone, its zeros compare equal.
      double r[9] = {}, s[9] = {};
      callUnitStride(findOperation(name)->entry(accuracy), 4, {alone, r, s});
      callUnitStride(findOperation(name)->entry(accuracy), 5, {amidst, r + 4, s + 4});
      // Elements 0 to 3 are compared with 4 to 7. The result for 1e30, at 8, is left out, and a
      // NaN would fail since it equals nothing.
      EXPECT_TRUE(std::equal(r, r + 4, r + 4) && std::equal(s, s + 4, s + 4)) << name << accuracyNames[accuracy];
    }
}

TEST(TrigonometricDouble, WorkedValues) {
  // Setting the top bit of the fraction turns the signalling NaN into the quiet one, so sign and
  // payload 0x12345 have to survive. Infinities give the default NaN instead, and a domain status
  // besides.
  constexpr std::uint64_t defaultNaN = 0xFFF8000000000000, signalling = 0xFFF0000000012345, quiet = 0xFFF8000000012345;
  // A single value holds for all accuracies, three are for one each, and dSinCos has pairs of sine
  // and cosine. Integers are the bits of a double: the sine of M_PI is 0x3CA1A62633145C07, about
  // 1.2e-16, because M_PI falls short of pi by that much.
  expectValues({
      {"dSin", 0.0, 0.0},
      {"dSin", -0.0, -0.0},
      {"dSin", 5e-324, 5e-324},
      {"dSin", 1.0, {0.8414709848078965, 0.8414709848078965, 0.84147097966979767}},
      {"dSin", M_PI, {0x3CA1A62633145C07, 0x3CA1A62633145C07, 0x3CA1A62633145C06}},
      // Where the reduction changes: for EP at 2^24, else at 1.5 · 2^46.
      {"dSin", 0x1p24, {-0.77956367321777786, -0.77956367321777775, -0.7795636681736432}},
      {"dSin", 16777216.000000004, {-0.7795636708845429, -0.77956367088454281, -0.77956367088454281}},
      {"dSin", 0x1p30, {-0.617326415046042, -0.6173264150460421, -0.6173264150460421}},
      {"dSin", 0x1.8p46, 0.6718475949879671},
      {"dSin", 0x1.8000000000001p46, 0.6601927828172085},
      {"dSin", 1e22, -0.85220084976718879},
      {"dSin", nextToQuarterTurn, 1.0},
      {"dSin", -greatest, -0.004961954789184062, TupStatusOk, 0},
      {"dSin", INFINITY, defaultNaN, TupStatusDomain, FE_INVALID},
      {"dSin", signalling, quiet, TupStatusOk, FE_INVALID},

      {"dCos", -0.0, 1.0},
      {"dCos", 0x1p-27, {0.99999999999999989, 1.0, 0.99999999999999989}},
      {"dCos", 1.0, {0.54030230586813965, 0.54030230586813977, 0.54030230586813965}},
      {"dCos", M_PI_2, 0x3C91A62633145C07},
      {"dCos", M_PI, -1.0},
      {"dCos", 1e7, {-0.9072703861817395, -0.9072703861817396, -0.9072703861817395}},
      {"dCos", 0x1p24, 0.62632298329153291},
      {"dCos", 16777216.000000004, 0.62632298619563387},
      {"dCos", -1e22, 0.52321478539513899},
      {"dCos", nextToQuarterTurn, -4.6871659242546277e-19},
      {"dCos", greatest, -0.99998768942655991, TupStatusOk, 0},
      {"dCos", -INFINITY, defaultNaN, TupStatusDomain, FE_INVALID},
      {"dCos", signalling, quiet, TupStatusOk, FE_INVALID},

      // Other tangents depend on the processor's estimate of reciprocals.
      {"dTan", 0.0, 0.0, TupStatusOk, 0},
      {"dTan", -0.0, -0.0},
      {"dTan", 5e-324, 5e-324},
      {"dTan", INFINITY, defaultNaN, TupStatusDomain, FE_INVALID},
      {"dTan", signalling, quiet, TupStatusOk, FE_INVALID},

      {"dSinCos", 0.0, {0.0, 1.0}},
      {"dSinCos", -0.0, {-0.0, 1.0}},
      {"dSinCos", 1e-300, {1e-300, 1.0, 1e-300, 1.0, 1e-300, 0x3FEFFFFFFFFFFFF0}},
      {"dSinCos", M_PI_2, {1.0, 0x3C91A62633145C07, 1.0, 0x3C91A62633145C07, 0x3FEFFFFFFFFFFFF0, 0x3C91A62633145C06}},
      {"dSinCos", 8388608.000000002, {0.4322482005771488, -0.9017546745638844}},
      {"dSinCos", 0x1p23 + 2, {-0.9998419264492276, -0.017779823235824894}},
      {"dSinCos", 0x1p24, {-0.7795636732177778, 0.6263229832915329}},
      {"dSinCos", 0x1p30, {-0.6173264150460421, 0.7867071229411882}},
      {"dSinCos", -1e300, {0.8178819121159085, -0.5753861119575491}},
      {"dSinCos", nextToQuarterTurn, {1.0, -4.6871659242546277e-19}},
      {"dSinCos", greatest, {0.004961954789184062, -0.9999876894265599}, TupStatusOk, 0},
      {"dSinCos", -INFINITY, {defaultNaN, defaultNaN}, TupStatusDomain, FE_INVALID},
      {"dSinCos", signalling, {quiet, quiet}, TupStatusOk, FE_INVALID},
  });
  // With flushing on, a subnormal argument may count as zero or come through unchanged, depending
  // on function and accuracy, so these rows need a call of their own.
  expectValues(
      {
          {"dSin", -5e-324, {-5e-324, 0.0, -0.0}},
          {"dCos", -5e-324, 1.0},
          {"dTan", -5e-324, -0.0},
          {"dSinCos", -5e-324, {-0.0, 1.0, -5e-324, 1.0, -0.0, 1.0}},
      },
      TupModeFlushOn);
}
