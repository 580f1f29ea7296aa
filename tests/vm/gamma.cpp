// Gamma, its logarithm, the exponential integral and the modified Bessel functions.
#include <arb_hypgeom.h>

#include <cerrno>

#include "tests/support/accuracy.hpp"
#include "tests/support/references.hpp"
#include "tests/support/worked_values.hpp"

namespace {
using accuracy::Row;

// The logarithm of the absolute value of gamma, which is what LGamma has to give where gamma is
// negative. For x = -0.5 gamma is about -3.5449, its absolute value 3.5449 and the result 1.2655.
void logGamma(arb_ptr r, arb_srcptr x, slong precision) {
  // arb_lgamma has a real result only for positive x. There it also spares forming gamma itself,
  // which for 2.55e305 would have an exponent about a thousand bits long.
  if (arb_is_positive(x)) return arb_lgamma(r, x, precision);
  arb_gamma(r, x, precision);
  // Without this step the logarithm would have no real value between those poles where gamma is
  // negative, as from -1 to 0.
  arb_abs(r, r);
  arb_log(r, r, precision);
}
// The exponential integral of order 1, taken from Arb's function for a general order. The order
// has to be an Arb number too; being exactly 1, it adds no error.
void e1(arb_ptr r, arb_srcptr x, slong precision) {
  arb_t one;
  arb_init(one);
  arb_one(one);
  arb_hypgeom_expint(r, one, x, precision);
  // arb_init and arb_clear belong together, or each reference value would leak memory.
  arb_clear(one);
}
// The order becomes part of the type, so that besselI<0> fits into the table like arb_gamma.
template <int order>
constexpr auto besselI = besselOfOrder<arb_hypgeom_bessel_i, order>;
}  // namespace

TEST(Gamma, Accuracy) {
  // The smallest normal numbers of the two widths. Ranges that come up to zero from below end
  // there, short of the negative subnormals.
  constexpr double single = 0x1p-126, normal = 0x1p-1022;
  // The ranges follow the shape of the functions. Near -2.457 the absolute value of gamma passes
  // 1, so its logarithm passes zero and gets a narrow range of its own. TGamma starts just above
  // 2^-128 or 2^-1024, where 1/x would overflow, and its negative ranges keep clear of the poles
  // at the integers. The Bessel ranges go slightly past overflow, which comes at about 91.9 and
  // 713.99.
  expectAccuracy({
      {"sLGamma", logGamma, {{0x1p-149, 1}, {0.5, 4}, {4, 600}, {600, 4.08e36}, {-1, -single}}, {0.51, 0.51, 0.51}},
      {"sLGamma", logGamma, {{-4, -1}, {-2.46, -2.45}, {-20, -4}, {-9000, -20}}, {0.51, 0.51, 0.51}},
      {"dLGamma", logGamma, {{0x1p-1074, 1}, {0.5, 4}, {4, 600}, {600, 2.55e305}, {-1, -normal}}, {0.54, 0.54, 0.54}},
      {"dLGamma", logGamma, {{-4, -1}, {-2.46, -2.45}, {-20, -4}, {-1e4, -20}}, {0.61, 0.61, 0.61}},
      {"sTGamma", arb_gamma, {{0x1.000004p-128, 3}, {2, 35.04}}, {0.54, 0.54, 0.54}},
      {"dTGamma", arb_gamma, {{0x1.0000001p-1024, 3}, {2, 171.62}}, {0.52, 0.52, 0.52}},
      // between poles
      {"sTGamma",
       arb_gamma,
       {{-0.999, -single}, {-1.999, -1.001}, {-17.99, -17.01}, {-39.99, -39.01}},
       {0.52, 0.52, 0.52}},
      {"dTGamma",
       arb_gamma,
       {{-0.999, -normal}, {-1.999, -1.001}, {-17.99, -17.01}, {-176.99, -176.01}},
       {0.52, 0.52, 0.52}},
      Row("dTGamma", arb_gamma, {{-168.99, -168.01}, {-164.99, -164.01}}, {0.54, 0.54, 0.54}).flushing(),
      Row("sExpInt1", e1, {{0x1p-149, 0.2}, {0.1, 3}, {1, 110}}, {0.51, 0.51, 5}).tries(1 << 14),
      Row("dExpInt1", e1, {{0x1p-1074, 0.2}, {0.1, 3}, {1, 701}}, {0.7, 0.7, 1.6e6}).tries(1 << 15),
      {"dExpInt1", e1, {{701, 750}}, {0.7, 0.7, 1.6e6}},
      {"sI0", besselI<0>, {{-92, 92}, {0x1p-20, 5}}, {0.51, 0.51, 0.51}},
      {"dI0", besselI<0>, {{-714, 714}, {0x1p-40, 5}}, {0.63, 0.63, 0.63}},
      {"sI1", besselI<1>, {{-92, 92}, {single, 5}}, {0.51, 0.51, 0.51}},
      {"dI1", besselI<1>, {{-714, 714}, {normal, 5}}, {0.63, 0.63, 0.63}},
  });
}

// Gamma of i + 1 is i!, and 170! is the largest factorial that a double can hold. With n = 171 the
// last argument is 171, so a larger n would compare infinities.
TEST(Gamma, HasExactFactorials) {
  const Operation* const gamma = findOperation("dTGamma");
  constexpr int n = 171;
  double x[n], y[n];
  for (int i = 0; i < n; ++i) x[i] = i + 1;
  // An operation of one argument and one result doesn't use the third array.
  callUnitStride(gamma->entry(HA), n, {x, y, nullptr});
  mpfr_t factorial;
  // With the 53 bits of a double, MPFR rounds the factorial once, to nearest, and mpfr_get_d has
  // nothing left to round. From 23! on a double can't hold the whole number, and exact means this
  // nearest one.
  mpfr_init2(factorial, 53);
  for (int i = 0; i < n; ++i) {
    mpfr_fac_ui(factorial, i, MPFR_RNDN);
    EXPECT_EQ(y[i], mpfr_get_d(factorial, MPFR_RNDN)) << i << '!';
  }
  mpfr_clear(factorial);
}

TEST(Gamma, WorkedValues) {
  constexpr std::uint64_t noValue = 0x7FF8000000000000;
  constexpr std::uint32_t noSingle = 0x7FC00000;
  // At the poles LGamma gives positive infinity from either side. TGamma follows the sign of a
  // zero, but is a domain error at negative integers, where its two sides disagree. Between poles
  // its sign alternates and survives even in a zero: -43.5 gives 0.0 and -44.5 gives -0.0. I0 is
  // even and clears the sign of a NaN, while I1 is odd and keeps it. For tiny x, I1 is x/2 with
  // ties to even: three units of the smallest subnormal become two, and one becomes zero.
  expectValues({
      {"LGamma", 1.0, 0.0},
      {"LGamma", 2.0, 0.0},
      {"LGamma", 0.0, INFINITY, TupStatusSingularity, FE_DIVBYZERO},
      {"LGamma", -0.0, INFINITY, TupStatusSingularity, FE_DIVBYZERO},
      {"LGamma", -2.0, INFINITY, TupStatusSingularity, FE_DIVBYZERO},
      {"LGamma", -8388608.0, INFINITY, TupStatusSingularity},
      {"LGamma", -INFINITY, INFINITY},
      {"LGamma", INFINITY, INFINITY},
      {"LGamma", NAN, NAN},
      {"sLGamma", 0x7C44AF8D, 0x7F7FFFFE},
      {"sLGamma", 0x7C44AF8E, INFINITY, TupStatusOverflow},
      {"sLGamma", -1e-30, 69.077553},
      {"dLGamma", 2.5599833278516384e305, 1.7976931348623157e308},
      {"dLGamma", 2.5599833278516387e305, INFINITY, TupStatusOverflow},
      {"dLGamma", -15.5, -28.133024629191414},
      {"dLGamma", -2251799813685248.5, -7.735046348042312e16},
      {"dLGamma", 5e-324, 744.4400719213812},

      {"TGamma", 0.0, INFINITY, TupStatusSingularity, FE_DIVBYZERO},
      {"TGamma", -0.0, -INFINITY, TupStatusSingularity, FE_DIVBYZERO},
      {"TGamma", INFINITY, INFINITY},
      {"TGamma", NAN, NAN},
      {"sTGamma", -INFINITY, noSingle, TupStatusDomain},
      {"sTGamma", -43.0, noSingle, TupStatusDomain},
      {"sTGamma", -8388608.0, noSingle, TupStatusDomain},
      {"sTGamma", 0x00200000, INFINITY, TupStatusOverflow},
      {"sTGamma", 0x80200000, -INFINITY, TupStatusOverflow},
      {"sTGamma", 0x00200001, 0x7F7FFFF8},
      {"sTGamma", 0x80200001, 0xFF7FFFF8},
      {"sTGamma", 0x420C290F, 3.40279791e38},
      {"sTGamma", 0x420C2910, INFINITY, TupStatusOverflow},
      {"sTGamma", -42.5, -0.0},
      {"sTGamma", 0xC223FFFF, 0x80000006},
      {"sTGamma", -43.5, 0.0, TupStatusUnderflow},
      {"sTGamma", -44.5, -0.0, TupStatusUnderflow},
      {"dTGamma", -INFINITY, noValue, TupStatusDomain},
      {"dTGamma", -185.0, noValue, TupStatusDomain},
      {"dTGamma", -0x1p52, noValue, TupStatusDomain},
      {"dTGamma", 0x1p-1024, INFINITY, TupStatusOverflow},
      {"dTGamma", -0x1p-1024, -INFINITY, TupStatusOverflow},
      {"dTGamma", 0x0004000000000001, 1.7976931348623143e308},
      {"dTGamma", 171.62437695630271, 1.7976931348622299e308},
      {"dTGamma", 171.62437695630274, INFINITY, TupStatusOverflow},
      {"dTGamma", -176.5, -1.196e-321},
      {"dTGamma", -184.5, -0.0},
      {"dTGamma", -185.5, 0.0},
      {"dTGamma", -186.5, -0.0},
      {"dTGamma", -4503599627370495.5, 0.0},

      {"ExpInt1", 0.0, INFINITY, TupStatusSingularity},
      {"ExpInt1", -0.0, INFINITY, TupStatusSingularity},
      {"ExpInt1", INFINITY, 0.0},
      {"ExpInt1", NAN, NAN},
      {"sExpInt1", -1.0, noSingle, TupStatusDomain},
      {"sExpInt1", -INFINITY, noSingle, TupStatusDomain},
      {"sExpInt1", 0x1p-149, 102.70171},
      {"sExpInt1", 0x42C6BA0C, {0x00000001, 0x00000001, 0x00000000}},
      {"sExpInt1", 0x42C6BA0D, 0.0},
      {"dExpInt1", -1.0, noValue, TupStatusDomain},
      {"dExpInt1", -INFINITY, noValue, TupStatusDomain},
      {"dExpInt1", 5e-324, 743.8628562564797},
      {"dExpInt1", 738.5272098491088, 5e-324},
      {"dExpInt1", 738.5272098491089, 0.0},

      {"I0", 0.0, 1.0},
      {"I0", -0.0, 1.0},
      {"I0", 0x1p-40, 1.0},
      {"I0", -INFINITY, INFINITY},
      {"sI0", 0xFFC12345, 0x7FC12345},
      {"sI0", -91.9007645, 3.40282306e38},
      {"sI0", 91.9007721, INFINITY, TupStatusOverflow},
      {"dI0", 0xFFF8000012345678, 0x7FF8000012345678},
      {"dI0", 713.9869085439682, 1.7976931348621858e308},
      {"dI0", -713.9869085439683, INFINITY, TupStatusOverflow},
      {"I1", -INFINITY, -INFINITY},
      {"I1", 1e38, INFINITY, TupStatusOverflow},
      {"sI1", -0.0, 0.0},
      {"sI1", 0x80000001, 0.0},
      {"sI1", 0x80000003, 0x80000002},
      {"sI1", 0xFFC12345, 0xFFC12345},
      {"sI1", -91.9062576, -3.40279913e38},
      {"sI1", -91.9062653, -INFINITY, TupStatusOverflow},
      {"dI1", -0.0, -0.0},
      {"dI1", -5e-324, -0.0},
      {"dI1", 15e-324, 10e-324},
      {"dI1", 0xFFF8000012345678, 0xFFF8000012345678},
      {"dI1", 713.9876098185422, 1.7976931348621227e308},
      {"dI1", -713.9876098185423, -INFINITY, TupStatusOverflow},
  });
}

TEST(Gamma, LeavesErrnoAlone) {
  // Library functions set errno but don't clear it, so an error left by an earlier test would be
  // counted here.
  errno = 0;
  expectValues({{"TGamma", INFINITY, INFINITY}, {"TGamma", -INFINITY, NAN, TupStatusDomain}});
  EXPECT_EQ(errno, 0);
}

TEST(Gamma, FlushesSubnormals) {
  // Flushing doesn't reach every kernel, so a result can't be carried over from one width to the
  // other. sTGamma turns the subnormal 0x80000006 into -0.0, but dTGamma keeps -1.196e-321. LGamma
  // of a positive subnormal is infinite for floats, while dLGamma still gives 744.44 for 5e-324.
  expectValues(
      {
          {"sLGamma", 0x1p-130, INFINITY, TupStatusSingularity},
          {"LGamma", -0x1p-1030, INFINITY, TupStatusSingularity},
          {"dLGamma", 5e-324, 744.4400719213812},
          {"TGamma", -0x1p-1030, -INFINITY, TupStatusSingularity},
          {"sTGamma", 0xC223FFFF, -0.0},
          {"dTGamma", -176.5, -1.196e-321},
          {"ExpInt1", 0x1p-1030, INFINITY, TupStatusSingularity},
          {"sExpInt1", 82.906982421875, 0.0},
          {"dExpInt1", 738.5272098491088, 5e-324},
          {"I0", 0x1p-1030, 1.0},
          {"sI1", -0x1p-130, 0.0},
          {"dI1", -0x1p-1022, -0.0},
      },
      TupModeFlushOn);
}
