// Reciprocals and roots.
#include "tests/support/accuracy.hpp"
#include "tests/support/worked_values.hpp"

namespace {
// Sign and size are handled apart, so that the root is taken of a number that is not negative: -8
// gives the sign -1 and the size 8, and the root 2 times -1 is -2. The sign goes into y before x
// is read again for its size, so y and x must be different numbers. If they were one, the result
// would be just the sign.
void cbrt(arb_ptr y, arb_srcptr x, slong precision) {
  arb_sgn(y, x);
  arb_struct size;
  arb_init(&size);
  arb_abs(&size, x);
  arb_root_ui(&size, &size, 3, precision);
  arb_mul(y, y, &size, precision);
  arb_clear(&size);
}
// Works in place on what cbrt leaves in y, so -8 goes over -2 to -0.5. The rule that y and x
// differ holds here too.
void invCbrt(arb_ptr y, arb_srcptr x, slong precision) {
  cbrt(y, x, precision);
  arb_inv(y, y, precision);
}
}  // namespace

TEST(Roots, Accuracy) {
  // Down to the subnormals, and negative numbers where there are roots of them. The bounds leave room for estimates of
  // other processors, good to 2^-14 as they all are.
  constexpr double s = 0x1p-149, sMax = 0x1.fffffep127, d = 0x1p-1074, dMax = 0x1.fffffffffffffp1023;
  // Odd functions get an interval on either side of zero, square roots the positive one alone. The
  // intervals start at the smallest subnormal and so leave out zero itself, whose results and
  // statuses are among the worked values.
  expectAccuracy({
      {"sInv", arb_inv, {{s, sMax}, {-sMax, -s}}, {0.57, 0.57, 1024}},
      {"dInv", arb_inv, {{d, dMax}, {-dMax, -d}}, {0.63, 0.63, 3.4e7}},
      {"sSqrt", arb_sqrt, {{s, sMax}}, {0.9, 0.6, 1024}},
      {"dSqrt", arb_sqrt, {{d, dMax}}, {1.8, 0.95, 5.1e7}},
      {"sInvSqrt", arb_rsqrt, {{s, sMax}}, {1.1, 0.6, 1024}},
      {"dInvSqrt", arb_rsqrt, {{d, dMax}}, {1.2, 0.67, 5.1e7}},
      {"sCbrt", cbrt, {{s, sMax}, {-sMax, -s}}, {2, 0.7, 1720}},
      {"dCbrt", cbrt, {{d, dMax}, {-dMax, -d}}, {1.9, 0.57, 1.8e7}},
      {"sInvCbrt", invCbrt, {{s, sMax}, {-sMax, -s}}, {2.2, 0.53, 2780}},
      {"dInvCbrt", invCbrt, {{d, dMax}, {-dMax, -d}}, {2, 0.59, 4e6}},
  });
}

TEST(Roots, WorkedValues) {
  // An integer argument is a bit pattern and not a number: 1 is the smallest subnormal, 1.0 would
  // be one. So dCbrt of 1 is the root of 2^-1074, which is 2^-358. The rows with 0xFF800001 expect
  // a signalling NaN to come back quiet as 0xFFC00001, with its sign and the rest of its bits
  // kept.
  expectValues({
      {"Inv", 2.0, 0.5, TupStatusOk, 0},
      {"Inv", 0.0, INFINITY, TupStatusSingularity, FE_DIVBYZERO},
      {"Inv", -0.0, -INFINITY, TupStatusSingularity, FE_DIVBYZERO},
      {"Inv", -INFINITY, -0.0, TupStatusOk, 0},
      {"Inv", 1, INFINITY},
      {"sInv", 0x1p127, 0x1p-127, TupStatusOk, 0},
      {"sInv", 0xFF800001, 0xFFC00001, TupStatusOk, 0},

      {"Sqrt", 4.0, 2.0, TupStatusOk, 0},
      {"Sqrt", -0.0, -0.0, TupStatusOk, 0},
      {"Sqrt", INFINITY, INFINITY, TupStatusOk, 0},
      {"Sqrt", -1.0, NAN, TupStatusDomain},
      {"Sqrt", -INFINITY, NAN, TupStatusDomain},
      {"sSqrt", 0x80000001, NAN, TupStatusDomain},
      {"sSqrt", 0xFF800001, 0xFFC00001},

      {"InvSqrt", 4.0, 0.5, TupStatusOk, 0},
      {"InvSqrt", 0.0, INFINITY, TupStatusSingularity, FE_DIVBYZERO},
      {"InvSqrt", -0.0, -INFINITY, TupStatusSingularity, FE_DIVBYZERO},
      {"InvSqrt", INFINITY, 0.0, TupStatusOk, 0},
      {"InvSqrt", -1.0, NAN, TupStatusDomain, 0},
      {"InvSqrt", -INFINITY, -NAN, TupStatusDomain, FE_INVALID},
      {"sInvSqrt", 0xFF800001, 0xFFC00001, TupStatusOk, 0},

      {"Cbrt", -8.0, -2.0, TupStatusOk, 0},
      {"Cbrt", -0.0, -0.0, TupStatusOk, 0},
      {"Cbrt", -INFINITY, -INFINITY, TupStatusOk, 0},
      {"sCbrt", 2.0, 0x3FA14518},
      {"sCbrt", 3.0, {0x3FB89BA3, 0x3FB89BA2, 0x3FB89CE4}},
      {"sCbrt", 27.0, {0x403FFFFF, 0x40400000, 0x40400007}},
      {"sCbrt", -1000.0, {0xC1200000, 0xC1200000, 0xC120027F}},
      {"sCbrt", 0x7F7FFFFF, {0x54CB2FF6, 0x54CB2FF5, 0x54CB2FF6}},
      {"sCbrt", 1, 0x26A14518},
      {"sCbrt", 0xFF800001, 0xFFC00001, TupStatusOk, 0},
      {"dCbrt", 2.0, 0x3FF428A2F98D728B},
      {"dCbrt", 4.0, 0x3FF965FEA53D6E3D},
      {"dCbrt", 1, 0x1p-358},

      {"InvCbrt", -8.0, -0.5, TupStatusOk, 0},
      {"InvCbrt", -0.0, -INFINITY, TupStatusSingularity, FE_DIVBYZERO},
      {"InvCbrt", -INFINITY, -0.0, TupStatusOk, 0},
      {"sInvCbrt", 2.0, 0x3F4B2FF5},
      {"sInvCbrt", 4.0, 0x3F214518},
      {"sInvCbrt", -27.0, {0xBEAAAAAB, 0xBEAAAAAB, 0xBEAAAA9E}},
      {"sInvCbrt", 0x7F7FFFFF, 0x2A214518},
      {"sInvCbrt", 1, 0x584B2FF5},
      {"sInvCbrt", 0xFF800001, 0xFFC00001, TupStatusOk, FE_INVALID},
      {"dInvCbrt", 2.0, 0x3FE965FEA53D6E3D},
      {"dInvCbrt", 4.0, 0x3FE428A2F98D728B},
      {"dInvCbrt", 1, 0x1p358},
  });
  // With flushing on, a subnormal argument counts as a zero of its sign, hence the singularities,
  // and a subnormal result becomes zero: the reciprocal of 2^127 is 2^-127, below the least normal
  // float 2^-126. The square root differs, as it hands a subnormal argument back unchanged, even a
  // negative one.
  expectValues(
      {
          {"Inv", 1, INFINITY, TupStatusSingularity},
          {"sInv", 0x1p127, 0.0},
          {"dInv", -0x1p1023, -0.0},
          {"Sqrt", 1, 1},
          {"sSqrt", 0x80000001, 0x80000001},
          {"InvSqrt", 1, INFINITY, TupStatusSingularity},
          {"sInvSqrt", 0x80000001, -INFINITY, TupStatusSingularity},
          {"Cbrt", 1, 0.0},
          {"InvCbrt", 1, INFINITY, TupStatusSingularity},
      },
      TupModeFlushOn);
}
