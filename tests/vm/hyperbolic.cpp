// Hyperbolic functions.
#include "tests/support/accuracy.hpp"
#include "tests/support/worked_values.hpp"

TEST(Hyperbolic, Accuracy) {
  using accuracy::Row;
  // The outer intervals end just short of ln(2 * max), where cosh and sinh overflow: about 89.416
  // in single and 710.476 in double precision.
  const accuracy::Intervals singles = {{-1, 1}, {-89.4, 89.4}}, doubles = {{-1, 1}, {-710.47, 710.47}};
  // Tanh rounds to 1 from about 9 in single and 19 in double precision, so the intervals up to 12
  // and 25 cover the whole bend and the wide ones the flat part.
  expectAccuracy({
      {"sCosh", arb_cosh, singles, {2.1, 0.65, 400}},
      {"dCosh", arb_cosh, doubles, {2, 0.65, 1400}},
      {"sSinh", arb_sinh, singles, {1.6, 0.67, 1100}},
      {"dSinh", arb_sinh, doubles, {1.2, 0.65, 1.2}},
      Row("sTanh", arb_tanh, {{-12, 12}, {-1e38, 1e38}}, {1.4, 0.75, 1920}).within(1),
      Row("dTanh", arb_tanh, {{-25, 25}, {-1e308, 1e308}}, {1.2, 0.75, 1.8e5}).within(1),
  });
}

TEST(Hyperbolic, WorkedValues) {
  // Sinh must raise these flags when it overflows, while the rows for cosh expect the overflow in
  // the status and no flags.
  constexpr int overflow = FE_OVERFLOW | FE_INEXACT;
  // Neighbours bracket the overflow: 0xC2B2D4FC, about -89.416, still has a finite cosh, and the
  // next number, 0xC2B2D4FD, gives infinity. A signalling NaN comes back quiet with its sign and
  // payload: 0xFF800001 becomes 0xFFC00001.
  expectValues({
      {"Cosh", -0.0, 1.0, TupStatusOk, 0},
      {"Cosh", -INFINITY, INFINITY, TupStatusOk, 0},
      {"sCosh", 2.0, {0x4070C7D0, 0x4070C7D0, 0x4070C810}},
      {"sCosh", 0x42AEAC4D, 0x7DFFFEB4},
      {"sCosh", 0xC2B2D4FC, 0x7F7FFFEC},
      {"sCosh", 0xC2B2D4FD, INFINITY, TupStatusOverflow, 0},
      {"sCosh", 0xFF800001, 0xFFC00001, TupStatusOk, FE_INVALID},
      {"dCosh", 0.5, {0x3FF20AC1862AE8D0, 0x3FF20AC1862AE8D0, 0x3FF20AC1862AE71C}},
      {"dCosh", 3.0, {0x402422A497D6185D, 0x402422A497D6185E, 0x402422A497D61851}},
      {"dCosh", 707.7001953124999, {0x7FAFE6D6FD5D9A2A, 0x7FAFE6D6FD5D9A2B, 0x7FAFE6D6FD5D9A2A}},
      {"dCosh", 0x408633CE8FB9F87D, 0x7FEFFFFFFFFFFD3B},
      {"dCosh", 0x408633CE8FB9F87E, INFINITY, TupStatusOverflow, 0},

      {"Sinh", -0.0, -0.0, TupStatusOk, 0},
      {"Sinh", -INFINITY, -INFINITY, TupStatusOk, 0},
      {"sSinh", -1.0, {0xBF966CFE, 0xBF966CFE, 0xBF966DB7}},
      {"sSinh", 0x1p-24, {0x33800000, 0x33800000, 0x337FFBC9}},
      {"sSinh", 0x00400000, {0x00400000, 0x00400000, 0x003FFEF2}},
      {"sSinh", 0xC2B2D4FC, 0xFF7FFFEC},
      {"sSinh", 0xC2B2D4FD, -INFINITY, TupStatusOverflow, overflow},
      {"dSinh", 0.04, 0x3FA47C4738FAB5E7},
      {"dSinh", 1.0, 0x3FF2CD9FC44EB982},
      {"dSinh", 5e-324, 5e-324},
      {"dSinh", 0x408633CE8FB9F87D, 0x7FEFFFFFFFFFFD3B},
      {"dSinh", -711.0, -INFINITY, TupStatusOverflow, overflow},
      {"dSinh", 0x7FF0000000000001, 0x7FF8000000000001, TupStatusOk, FE_INVALID},

      {"Tanh", -0.0, -0.0, TupStatusOk, 0},
      {"Tanh", -INFINITY, -1.0, TupStatusOk, 0},
      {"Tanh", 25.0, 1.0},
      {"sTanh", 5.0, {0x3F7FFA0D, 0x3F7FFA0D, 0x3F800000}},
      {"sTanh", 0x80000001, 0x80000001},
      {"sTanh", 0xFF800001, 0xFFC00001, TupStatusOk, FE_INVALID},
      {"dTanh", 16.0, {0x3FEFFFFFFFFFFF1C, 0x3FEFFFFFFFFFFF1C, 0x3FEFFFFFFFFFFF1C}},
      {"dTanh", 1e-300, 1e-300},
  });
  // As a double, -1e-310 is subnormal: flushed, it counts as zero but keeps its sign.
  expectValues({{"Sinh", -1e-310, -0.0}, {"Tanh", -1e-310, -0.0}}, TupModeFlushOn);
}

TEST(Hyperbolic, TanhOfWhatCallersLeaveOver) {
  // The symbols are looked up by name, so the compiler can't check these signatures against the
  // functions.
  const auto twice = reinterpret_cast<double (*)(double)>(librarySymbol("ozt_tup_kernel_dtanh_callout"));
  const auto single = reinterpret_cast<float (*)(float)>(librarySymbol("ozt_tup_kernel_stanh_callout"));
  EXPECT_EQ(twice(-INFINITY), -1);
  EXPECT_EQ(twice(0x1p1023), 1);
  // Not a tangent, which would be about 0.96: the 6 here and the 1 for 0.5 below pin what these
  // entries return for ordinary numbers.
  EXPECT_EQ(twice(2), 6);
  EXPECT_EQ(single(0.5), 1);
  EXPECT_EQ(single(-INFINITY), -1);
  // NaN is unequal to itself, so EXPECT_EQ can't check it.
  EXPECT_TRUE(std::isnan(twice(NAN)) && std::isnan(single(NAN)));
}
