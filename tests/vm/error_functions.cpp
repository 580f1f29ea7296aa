// Error functions and their inverses.
#include <arb_hypgeom.h>

#include "tests/support/accuracy.hpp"
#include "tests/support/worked_values.hpp"

namespace {
/// exp(x^2) erfc(x), which is close to 1 / (√π x) where exp(x^2) has no exponent left
void erfcx(arb_ptr r, arb_srcptr x, slong precision) {
  // Holds x^2 and then its exponential, while r takes erfc(x). The two factors are needed at the
  // same time, so r can't serve for both.
  arb_t square;
  arb_init(square);
  arb_mul(square, x, x, precision);
  // An absolute error of the square turns into a relative error of the exponential. At x = 10 the
  // square is 100, which costs about 7 bits of the precision, and the radius of the ball keeps
  // account of it.
  arb_exp(square, square, precision);
  // The square is already taken from x, so writing r here does no harm even if r and x are the
  // same number.
  arb_hypgeom_erfc(r, x, precision);
  // For x = -1 this is 2.71828 times 1.84270, or 5.00898, as in the worked row of sErfcx.
  arb_mul(r, r, square, precision);
  // Numbers of Arb own memory, so each arb_init needs its arb_clear, or every reference value
  // computed would leak.
  arb_clear(square);
}
/// erfc(-x / √2) / 2
void cdfNorm(arb_ptr r, arb_srcptr x, slong precision) {
  // √2 has no exact binary form, so it is a ball of the working precision and not a constant of
  // type double, whose error would show in the reference.
  arb_t root;
  arb_init(root);
  arb_sqrt_ui(root, 2, precision);
  // From here on r carries the intermediate value, and x is not read again.
  arb_div(r, x, root, precision);
  // With the sign turned, the left tail is erfc of a positive number and comes out small directly,
  // not as a difference of numbers near 1. For x = -1 it is erfc(.70711) / 2 = .158655.
  arb_neg(r, r);
  arb_hypgeom_erfc(r, r, precision);
  // Halving by the exponent is exact and adds no error.
  arb_mul_2exp_si(r, r, -1);
  arb_clear(root);
}
/// -√2 erfcinv(2 x)
void cdfNormInv(arb_ptr r, arb_srcptr x, slong precision) {
  // The same factor √2 as in cdfNorm, which this function inverts.
  arb_t root;
  arb_init(root);
  // Doubling is exact and takes probabilities between 0 and 1 to the domain of erfcinv, between 0
  // and 2. The middle, .5, becomes 1, whose inverse is 0. Both ends are infinite and must stay out
  // of the ranges that use this reference.
  arb_mul_2exp_si(r, x, 1);
  arb_hypgeom_erfcinv(r, r, precision);
  arb_sqrt_ui(root, 2, precision);
  arb_mul(r, r, root, precision);
  // erfcinv is positive below 1, but quantiles of probabilities below one half are negative. For x
  // = .25 it gives .476936, times √2 .674490, and finally -.674490.
  arb_neg(r, r);
  arb_clear(root);
}
}  // namespace

// Ranges of the real functions end about where their results leave the format: erfc is no longer
// representable above 10.06 in single and 27.226 in double precision, and the left tail of CdfNorm
// below -14.17 and -38.485. A second range in a row usually draws more points from a difficult
// part, such as the last stretch before underflow, or the neighbourhood of a zero of the function.
// The inverses stop one step short of the arguments with infinite results.
TEST(ErrorFunctions, Accuracy) {
  // sErf has a second row since EP goes over to 1 early: at 2.59390068 the other results are still
  // 4094 places below 1, which the bound of 4096 just admits. Erfcx grows like 2 exp(x^2) on the
  // left, so -26.628 is close to overflow. On the right it falls like .564 / x and becomes
  // subnormal for the greatest doubles. With flushing the range therefore ends at 2^1021, where
  // the result is 1.128 times 2^-1022 and still normal.
  expectAccuracy({
      {"sErf", arb_hypgeom_erf, {{-2.59, 2.59}, {0x1p-149, 0x1p-100}}, {2.5, 0.56, 3000}},
      {"sErf", arb_hypgeom_erf, {{-5, 5}}, {4, 1, 4096}},  // ends at ±1
      {"dErf", arb_hypgeom_erf, {{-6, -0x1p-900}, {0x1p-9, 0x1p-5}}, {2.6, 0.51, 3.2e5}},
      {"dErf", arb_hypgeom_erf, {{0x1p-1074, 0x1p-1000}}, {0.7, 0.9, 0.7}},
      {"sErfc", arb_hypgeom_erfc, {{-5, 10.06}, {9, 10.05}}, {1.7, 0.8, 410}},
      {"dErfc", arb_hypgeom_erfc, {{-6, 27.226}, {26, 27.226}}, {1.9, 0.82, 7e6}},
      {"sErfcx", erfcx, {{-9.3, 1e38}, {-10, 10}}, {0.51, 0.51, 0.51}},
      {"dErfcx", erfcx, {{-26.628, 0}, {-10, 0}}, {0.8, 0.8, 0.8}},
      {"dErfcx", erfcx, {{0, 1e150}, {0, 10}}, {0.64, 0.64, 0.64}},
      accuracy::Row("dErfcx", erfcx, {{1e280, 0x1.fffffffffffffp1023}}, {0.76, 0.76, 0.76}).tries(300),
      accuracy::Row("dErfcx", erfcx, {{1e280, 0x1p1021}}, {0.64, 0.64, 0.64}).tries(300).flushing(),
      {"sCdfNorm", cdfNorm, {{-14.17, 6}, {-14.17, -12}}, {1.6, 0.8, 200}},
      {"dCdfNorm", cdfNorm, {{-38.485, 9}, {-38.485, -36}}, {1.7, 0.82, 3e6}},
      {"sErfInv", arb_hypgeom_erfinv, {{-0x1.fffffep-1, 0x1.fffffep-1}, {0x1p-149, 0x1p-20}}, {3, 0.51, 2350}},
      {"sErfcInv", arb_hypgeom_erfcinv, {{0x1p-149, 0x1.fffffep0}, {0.9, 1.1}}, {3.3, 0.51, 2350}},
      {"sCdfNormInv", cdfNormInv, {{0x1p-149, 0x1.fffffep-1}, {0.4, 0.6}}, {2.5, 0.51, 2350}},
      {"dErfInv", arb_hypgeom_erfinv, {{-0x1.fffffffffffffp-1, -0x1p-1000}, {0x1p-20, 0x1p-5}}, {1.3, 0.52, 6.6e7}},
      {"dErfInv", arb_hypgeom_erfinv, {{0x1p-1074, 0x1p-1000}}, {0.9, 0.9, 0.9}},
      {"dErfcInv", arb_hypgeom_erfcinv, {{0x1p-1074, 0x1.fffffffffffffp0}, {0.9, 1.1}}, {1.3, 0.52, 6.6e7}},
      {"dCdfNormInv", cdfNormInv, {{0x1p-1074, 0x1.fffffffffffffp-1}, {0.4, 0.6}}, {1.3, 0.52, 4.7e7}},
  });
}

// Beware of the two kinds of literals: a floating-point one is a value, an integer one the bits of
// a value. So an expected 1 is the smallest subnormal number, and 1.0 is one. A single result
// holds for all accuracies, and three in braces belong to one each. The status and the
// floating-point exceptions follow where they are given.
TEST(ErrorFunctions, WorkedValues) {
  // Many rows are neighbours on both sides of a change: sErfc gives the smallest subnormal at
  // 0x4120DDFB, and one step further 0 with an underflow. Signaling NaNs come back quiet with
  // their payload, as 0xFFF4000000012345 becomes 0xFFFC000000012345, but Erfcx also clears the
  // sign. For the inverses an argument at the end of the domain is a singularity with an infinite
  // result, and one beyond it a domain error with a NaN. The sign of that NaN differs between
  // functions, so its bits are spelled out. Near zero ErfInv is √π/2 times x, hence the factor
  // .886 at 2^-60.
  expectValues({
      {"Erf", 0.0, 0.0},
      {"Erf", -0.0, -0.0},
      {"Erf", INFINITY, 1.0},
      {"Erf", -INFINITY, -1.0},
      {"sErf", 0xFFC12345, 0xFFC12345, TupStatusOk, FE_INVALID},
      {"sErf", 0x1p-149, 0x1p-149},
      {"sErf", 0x1p-126, {1.32640327e-38, 1.32640327e-38, 1.32619615e-38}},
      {"sErf", -1.0, {-0.842700779, -0.842700779, -0.842714131}},
      // Where each accuracy goes over to 1.
      {"sErf", 2.59390044, {0x3F7FF001, 0x3F7FF000, 0x3F7FE5C5}},
      {"sErf", 2.59390068, {0x3F7FF002, 0x3F7FF000, 0x3F800000}},
      {"sErf", 3.65332246, {0.999999821, 0.99999976, 1.0}},
      {"sErf", 3.6533227, {1.0, 0.99999976, 1.0}},
      {"sErf", -3.83250666, {-1.0, -0.99999994, -1.0}},
      {"sErf", -3.8325069, -1.0},
      {"dErf", 0xFFF4000000012345, 0xFFFC000000012345, TupStatusOk, 0},
      {"dErf", -0x1p-1074, -0x1p-1074, TupStatusOk, 0},
      {"dErf", 0.5, 0.5204998778130465},
      {"dErf", -5.93, -1.0},
      {"dErf", 1e300, 1.0},
      {"Erfc", 0.0, 1.0},
      {"Erfc", -0.0, 1.0},
      {"Erfc", INFINITY, 0.0},
      {"Erfc", -INFINITY, 2.0},
      {"Erfc", 1e30, 0.0, TupStatusUnderflow, 0},
      {"Erfc", -1e30, 2.0},
      {"sErfc", 0x1p-149, 1.0, TupStatusOk, 2},
      {"sErfc", 0x7FC12345, 0x7FC12345, TupStatusOk, FE_INVALID},
      {"sErfc", 0.5, 0x3EF5810A},
      {"sErfc", 2.0, 0x3B9947AF},
      {"sErfc", -2.0, 0x3FFF66B8},
      {"sErfc", 5.0, 0x2BD860D4},
      {"sErfc", 0xC07547CA, 0x3FFFFFFF},  // the last result below 2; EP is two places late
      {"sErfc", 0xC07547CE, 2.0},
      {"sErfc", 0x41131CDF, {0x00800083, 0x00800083, 0x00800066}},
      {"sErfc", 0x41131CE0, {0x007FFFEF, 0x007FFFEE, 0x007FFFD2}},
      {"sErfc", 0x4120DDFA, 1},
      {"sErfc", 0x4120DDFB, 1},
      {"sErfc", 0x4120DDFC, 0, TupStatusUnderflow},
      {"dErfc", 0x7FFC000000012345, 0x7FFC000000012345, TupStatusOk, FE_INVALID},
      {"dErfc", 0.5, 0.4795001221869535},
      {"dErfc", 1.0, 0.15729920705028513},
      {"dErfc", 26.0, 5.663192408856143e-296},
      {"dErfc", -5.8635847487536, 1.9999999999999998},
      {"dErfc", -5.8635847487552, 2.0},
      {"dErfc", 27.0, 5.23705e-319},
      {"dErfc", 27.226017111108362, 1},
      {"dErfc", 27.226017111108366, 0, TupStatusUnderflow, 0},
      {"Erfcx", 0.0, 1.0},
      {"Erfcx", -0.0, 1.0},
      {"Erfcx", -0x1p-1030, 1.0},
      {"Erfcx", INFINITY, 0.0},
      {"Erfcx", -INFINITY, INFINITY},
      {"sErfcx", 0xFFC12345, 0x7FC12345},
      {"sErfcx", 0.5, 0.615690351},
      {"sErfcx", 0x3F7FFFFF, 0x3EDAEC3D},
      {"sErfcx", 1.0, 0x3EDAEC3C},
      {"sErfcx", 2.0, 0.255395681},
      {"sErfcx", -1.0, 5.00898027},
      {"sErfcx", -2.0, 108.940903},
      {"sErfcx", 0x1p64, 0x1F106EBB},
      {"sErfcx", 0x7F7FFFFF, 1.65800373e-39},
      {"sErfcx", -9.38241386, 3.40281677e+38},
      {"sErfcx", -9.38241482, INFINITY},
      {"dErfcx", 0xFFF4000000000123, 0x7FFC000000000123},
      {"dErfcx", 0.5, 0x3FE3B3BC3C98B0F3},
      {"dErfcx", 1.0, 0x3FDB5D8780F956B2},
      {"dErfcx", -1.0, 0x401409321304C1FE},
      {"dErfcx", 0x1p512, 0x1FE20DD750429B6D},
      {"dErfcx", 0x5FEFFFFFFFFFFFFF, 0x1FE20DD750429B6E},
      {"dErfcx", 0x7FEFFFFFFFFFFFFF, 0x000241BAEA08536E},
      {"dErfcx", -26.62873571375149, 0x7FEFFFFFFFFFFEAE},
      {"dErfcx", -26.628735713751492, INFINITY},
      {"CdfNorm", 0.0, 0.5},
      {"CdfNorm", -0.0, 0.5},
      {"CdfNorm", INFINITY, 1.0},
      {"CdfNorm", -INFINITY, 0.0},
      {"CdfNorm", 1e30, 1.0},
      {"CdfNorm", -1e30, 0.0, TupStatusUnderflow, 0},
      {"sCdfNorm", 0xFFC12345, 0xFFC12345, TupStatusOk, FE_INVALID},
      {"sCdfNorm", 1.0, 0x3F57625E},
      {"sCdfNorm", -1.0, 0x3E227686},
      {"sCdfNorm", -10.0, 0x191363AF},
      {"sCdfNorm", 0x40AD707F, 0x3F7FFFFF},
      {"sCdfNorm", 0x40AD7081, 1.0},
      {"sCdfNorm", 0xC14F3301, {0x0080003F, 0x0080003F, 0x00800009}},
      {"sCdfNorm", 0xC14F3302, {0x007FFFD7, 0x007FFFD6, 0x007FFFA1}},
      {"sCdfNorm", 0xC162B913, 1},
      {"sCdfNorm", 0xC162B914, 1},
      {"sCdfNorm", 0xC162B915, 0, TupStatusUnderflow},
      {"dCdfNorm", 0xFFF8000000012345, 0xFFF8000000012345, TupStatusOk, FE_INVALID},
      {"dCdfNorm", -1.0, 0.15865525393145705},
      {"dCdfNorm", -2.0, 0.02275013194817921},
      {"dCdfNorm", 8.29, 0.9999999999999999},
      {"dCdfNorm", 8.3, 1.0},
      {"dCdfNorm", -38.48540833556733, {1, 1, 0}},
      {"dCdfNorm", -38.485408335567335, 1},
      {"dCdfNorm", -38.48540833556734, 0, TupStatusUnderflow, 0},
      {"ErfInv", 0.0, 0.0},
      {"ErfInv", -0.0, -0.0},
      {"ErfInv", 1.0, INFINITY, TupStatusSingularity, FE_DIVBYZERO},
      {"ErfInv", -1.0, -INFINITY, TupStatusSingularity, FE_DIVBYZERO},
      {"sErfInv", 0x1p-149, 0x1p-149},
      {"sErfInv", 0x1p-25, {2.64116196e-08, 2.64116213e-08, 2.6407978e-08}},
      {"sErfInv", 0.5, {0.476936221, 0.476936281, 0.476870239}},
      {"sErfInv", -0.75, {-0.81341976, -0.813419819, -0.813329101}},
      {"sErfInv", 0x3F7FFFFF, {3.8325069, 3.8325069, 3.83245301}},
      {"sErfInv", 1.5, 0xFFC00000, TupStatusDomain, FE_INVALID},
      {"sErfInv", -INFINITY, 0xFFC00000, TupStatusDomain, FE_INVALID},
      {"sErfInv", 0xFFC12345, {0x7FC12345, 0xFFC12345, 0x7FC12345}, TupStatusOk, FE_INVALID},
      {"sErfcInv", 0x1p-149, 10.0198345},
      {"sErfcInv", 0x1p-126, 9.19454956},
      {"sErfcInv", 0x337FFFFF, 3.8325069},
      {"sErfcInv", 0x1p-24, {3.8325069, 3.8325069, 3.83245301}},
      {"sErfcInv", 1.5, {-0.476936221, -0.476936281, -0.476870239}},
      {"sErfcInv", 0x3FFFFFFF, {-3.74392104, -3.74392128, -3.7438662}},
      {"sErfcInv", 0x7FC12345, 0x7FC12345, TupStatusOk, FE_INVALID},
      {"sCdfNormInv", 0x1p-149, -14.121427},
      {"sCdfNormInv", 0x1p-126, -12.949953},
      {"sCdfNormInv", 0x337FFFFF, -5.294704},
      {"sCdfNormInv", 0x1p-24, {-5.29470444, -5.29470396, -5.29462671}},
      {"sCdfNormInv", 0.75, {0.674489737, 0.674489737, 0.674396336}},
      {"sCdfNormInv", 0x3F7FFFFF, {5.29470444, 5.29470396, 5.29462671}},
      {"sCdfNormInv", 0x7FC12345, 0x7FC12345, TupStatusOk, FE_INVALID},
      {"dErfInv", 0x1p-60, 0.886226925452758 * 0x1p-60},
      {"dErfInv", 0x1p-1030, 7.702813923946e-311},
      {"dErfInv", 0.5, {0.4769362762044699, 0.4769362762044699, 0.47693627272854572}},
      {"dErfInv", 0x1.fffffffffffffp-2, {0.4769362762044698, 0.4769362762044698, 0.47693627272854566}},
      {"dErfInv", -0x1.fffffffffffffp-1, {-5.8635847487551676, -5.8635847487551676, -5.8635847465911182}},
      {"dErfInv", 2.0, 0x7FF8000000000000, TupStatusDomain, 0},
      {"dErfInv", INFINITY, 0x7FF8000000000000, TupStatusDomain, 0},
      {"dErfInv", 0x7FF8000012345678, 0x7FF8000012345678, TupStatusOk, FE_INVALID},
      {"ErfcInv", 0.0, INFINITY, TupStatusSingularity, FE_DIVBYZERO},
      {"ErfcInv", -0.0, INFINITY, TupStatusSingularity, FE_DIVBYZERO},
      {"ErfcInv", 2.0, -INFINITY, TupStatusSingularity, FE_DIVBYZERO},
      {"ErfcInv", 1.0, 0.0},
      {"dErfcInv", -1.0, 0xFFF8000000000000, TupStatusDomain, FE_INVALID},
      {"sErfcInv", -1.0, 0xFFC00000, TupStatusDomain, FE_INVALID},
      {"sErfcInv", 2.5, 0xFFC00000, TupStatusDomain, FE_INVALID},
      {"dErfcInv", 2.5, 0xFFF8000000000000, TupStatusDomain, FE_INVALID},
      {"dErfcInv", INFINITY, 0xFFF8000000000000, TupStatusDomain, FE_INVALID},
      {"dErfcInv", 0xFFF8000012345678, 0xFFF8000012345678, TupStatusOk, FE_INVALID},
      {"dErfcInv", 0x1p-1074, 27.21329321081295},
      {"dErfcInv", 1e-20, 6.601580622355143},
      {"dErfcInv", 0x1p-53, {5.8635847487551676, 5.8635847487551676, 5.8635847465911182}},
      {"dErfcInv", 1 - 0x1p-53, {9.839095376804142e-17, 9.839095376804142e-17, 9.8390953662250794e-17}},
      {"dErfcInv", 1.5, {-0.4769362762044699, -0.4769362762044699, -0.47693627272854572}},
      {"dErfcInv", 2 - 0x1p-52, {-5.805018683193453, -5.805018683193453, -5.805018681009203}},
      {"CdfNormInv", 0.0, -INFINITY, TupStatusSingularity, FE_DIVBYZERO},
      {"CdfNormInv", 1.0, INFINITY, TupStatusSingularity, FE_DIVBYZERO},
      {"CdfNormInv", 0.5, 0.0},
      {"dCdfNormInv", -1e-300, 0xFFF8000000000000, TupStatusDomain, FE_INVALID},
      {"sCdfNormInv", -INFINITY, 0xFFC00000, TupStatusDomain, FE_INVALID},
      {"sCdfNormInv", 1.5, 0xFFC00000, TupStatusDomain, FE_INVALID},
      {"dCdfNormInv", 1 + 0x1p-52, 0xFFF8000000000000, TupStatusDomain, FE_INVALID},
      {"dCdfNormInv", 0x7FF8000012345678, 0x7FF8000012345678, TupStatusOk, FE_INVALID},
      {"dCdfNormInv", 0x1p-1074, -38.467405617144344},
      {"dCdfNormInv", 0x1p-1022, -37.5193793471445},
      {"dCdfNormInv", 0x1.fffffffffffffp-55, -8.292361075813595},
      {"dCdfNormInv", 0.25, {-0.6744897501960817, -0.6744897501960817, -0.6744897452803827}},
      {"dCdfNormInv", 1 - 0x1p-53, {8.209536151601387, 8.209536151601387, 8.209536148512392}},
  });
}

// Covers both effects of the mode: subnormal arguments count as zeros, and subnormal results
// become zeros. The sign is kept, so Erf of -2^-1030 is -0.
TEST(ErrorFunctions, FlushSubnormals) {
  // sErfcInv of 2^-130 shows the first effect: taken as 0 it gives infinity and the status of a
  // singularity, whereas without flushing even 2^-149 has the finite result 10.02. dErfc of 27
  // shows the second: the argument is ordinary, but its result of 5.2e-319 is subnormal and turns
  // into 0. CdfNorm of 2^-1030 is .5 either way. The mode is an argument of the whole table, so
  // rows for the default mode can't be mixed in.
  expectValues(
      {
          {"Erf", -0x1p-1030, -0.0},
          {"sErf", 0x1p-130, 0.0},
          {"sErfc", 9.5, 0.0},
          {"sErfc", 0x4120DDFB, 0.0},
          {"dErfc", 27.0, 0.0},
          {"dErfc", 27.226017111108362, 0.0},
          {"sErfcx", 0x7F7FFFFF, 0.0},
          {"dErfcx", 0x7FEFFFFFFFFFFFFF, 0.0},
          {"sCdfNorm", -13.5, 0.0},
          {"sCdfNorm", 0xC162B914, 0.0},
          {"dCdfNorm", -38.0, 0.0},
          {"dCdfNorm", -38.485408335567335, 0.0},
          {"CdfNorm", 0x1p-1030, 0.5},
          {"dErfInv", -0x1p-1030, -0.0},
          {"sErfInv", 0x1p-130, 0.0},
          {"sErfcInv", 0x1p-130, INFINITY, TupStatusSingularity},
          {"dErfcInv", 0x1p-1030, INFINITY, TupStatusSingularity},
          {"sCdfNormInv", 0x1p-130, -INFINITY, TupStatusSingularity},
          {"dCdfNormInv", 0x1p-1030, -INFINITY, TupStatusSingularity},
      },
      TupModeFlushOn);
}
