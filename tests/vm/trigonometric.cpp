// Trigonometric functions, single precision.
#include "tests/support/accuracy.hpp"
#include "tests/support/quarter_turns.hpp"
#include "tests/support/worked_values.hpp"

TEST(Trigonometric, Accuracy) {
  const accuracy::Intervals arguments = {{-10, 10}, {-0x1p20, 0x1p20}, {1, 0x1.fffffep127}};
  // The same bounds hold for the broad ranges and for the intervals of quarterTurns. The three
  // numbers of a row are the bounds for LA, HA and EP in that order, the tightest being the one
  // for HA.
  for (const accuracy::Intervals& intervals : {arguments, quarterTurns<float>()})
    expectAccuracy({
        accuracy::Row("sSin", arb_sin, intervals, {2.5, 0.55, 2540}).within(1),
        accuracy::Row("sCos", arb_cos, intervals, {2.5, 0.55, 2540}).within(1),
        {"sTan", arb_tan, intervals, {3.75, 0.57, 1030}},
        accuracy::Row("sSinCos", arb_sin_cos, intervals, {2.4, 0.55, 2.4}).within(1),
    });
  // A remainder that is rounded twice costs most here.
  constexpr double nextToPole = 0x1.d12d34p14;
  // Both ends of the interval are the same number, so one try covers it.
  expectAccuracy({accuracy::Row("sTan", arb_tan, {{nextToPole, nextToPole}}, {3, 0.57, 1030}).tries(1)});
  // Where the short reduction of EP ends, its short polynomial does too.
  const accuracy::Intervals large = {{10000.001, 1e6}, {1e6, 0x1.fffffep127}};
  // The first interval begins at the float that follows 10,000. From there on EP is held to 0.55
  // like HA, instead of the 2540 allowed over the full ranges.
  expectAccuracy({{"sSin", arb_sin, large, {2.5, 0.55, 0.55}}, {"sCos", arb_cos, large, {2.5, 0.55, 0.55}}});
}

TEST(Trigonometric, WorkedValues) {
  // Bit patterns of floats. The pattern noNumber is a quiet NaN with a payload, which must come
  // back unchanged, and defaultNaN is what an x86 processor makes of an invalid operation.
  constexpr std::uint32_t halfPi = 0x3FC90FDB, pi = 0x40490FDB, greatest = 0x7F7FFFFF, noNumber = 0xFFC12345,
                          defaultNaN = 0xFFC00000;
  // Integers are bit patterns. Three values in braces belong to LA, HA and EP, a single one to all
  // three, and the pair of sSinCos is the sine and the cosine. For the sine of 1, EP is 0x496 =
  // 1174 last-bit steps away from the others. The float pi lies about 8.7e-8 above the true one,
  // so its sine is a small negative number and not zero. An infinity sets the domain status, while
  // a NaN leaves the status alone; both raise FE_INVALID.
  expectValues({
      {"sSin", 1.0, {0x3F576AA4, 0x3F576AA4, 0x3F576F3A}},
      {"sSin", -1.0, {0xBF576AA4, 0xBF576AA4, 0xBF576F3A}},
      {"sSin", halfPi, {0x3F7FFFFF, 0x3F800000, 0x3F7FFFE2}},
      {"sSin", pi, {0xB3BBBD2E, 0xB3BBBD2E, 0xB3BBB7AB}},
      {"sSin", -0.0, -0.0},
      {"sSin", 0x1p-100, {0x0D800000, 0x0D800000, 0x0D7FF87C}},
      {"sSin", 0x39E8976B, {0x39E8976A, 0x39E8976A, 0x39E89097}},
      // Where the reduction changes: for EP at 10,000, else at 2^19.
      {"sSin", 10000.0, {0xBE9C797D, 0xBE9C797D, 0xBE9C7778}},
      {"sSin", 0x461C4001, 0xBE9CF359},
      {"sSin", 0x1p19, 0x3E2BA40F},
      {"sSin", 0x49000001, 0x3E6A5BF4},
      {"sSin", 1e6, 0xBEB33259},
      {"sSin", greatest, 0xBF0599B3},
      {"sSin", INFINITY, defaultNaN, TupStatusDomain, FE_INVALID},
      {"sSin", noNumber, noNumber, TupStatusOk, FE_INVALID},

      {"sCos", 0.5, {0x3F60A940, 0x3F60A940, 0x3F60AC08}},
      {"sCos", 1.0, {0x3F0A5140, 0x3F0A5140, 0x3F0A534C}},
      {"sCos", halfPi, {0xB33BBD2E, 0xB33BBD2E, 0xB33BB7AB}},
      {"sCos", pi, {0xBF7FFFFF, 0xBF800000, 0xBF7FFFD3}},
      {"sCos", -0.0, 1.0},
      {"sCos", 0x1.fffffep-25, 1.0},
      {"sCos", 0x1p-24, {0x3F800000, 0x3F800000, 0x3F7FFFD3}},
      {"sCos", 10000.0, {0xBF73C074, 0xBF73C074, 0xBF73BB58}},
      {"sCos", 0x461C4001, 0xBF73ACDD},
      {"sCos", 0x1p19, 0x3F7C60CC},
      {"sCos", 1e6, 0x3F6FCEFD},
      {"sCos", -0x1.fffffep127, 0x3F5A5F96},
      {"sCos", -INFINITY, defaultNaN, TupStatusDomain, FE_INVALID},

      // The accuracy EP leaves tangents to the processor's estimate of reciprocals.
      {"sTan", 0x3F490FDB, 1.0},
      {"sTan", -0.0, -0.0},
      {"sTan", 0.0, 0.0},
      {"sTan", 0x00000001, 0x00000001},
      {"sTan", INFINITY, defaultNaN, TupStatusDomain, FE_INVALID},
      {"sTan", noNumber, noNumber, TupStatusOk, FE_INVALID},

      {"sSinCos", 1.0, {0x3F576AA4, 0x3F0A5140}},
      {"sSinCos", halfPi, {0x3F800000, 0xB33BBD2E}},
      {"sSinCos", -0x1.921fb6p1, {0x33BBBD2E, 0xBF800000}},
      {"sSinCos", -0.0, {-0.0, 1.0}},
      {"sSinCos", 0x48FFFFFF, {0x3E0C03D2, 0x3F7D987B}},
      {"sSinCos", 0x1.f37c8ap95, {0x3F800000, 0xB0DDEEA9}},
      {"sSinCos", 0x1.f37c8ap94, {0xBF3504F3, 0xBF3504F3}},
      {"sSinCos", INFINITY, {defaultNaN, defaultNaN}, TupStatusDomain, FE_INVALID},
      {"sSinCos", noNumber, {noNumber, noNumber}, TupStatusOk, FE_INVALID},
  });
  // A flushed operand keeps its sign, so the odd functions return -0.0. Without flushing, the
  // tangent of the smallest subnormal is that number itself.
  expectValues(
      {
          {"sSin", 0x80000001, -0.0},
          {"sCos", 0x80000001, 1.0},
          {"sTan", 0x80000001, -0.0},
          {"sSinCos", 0x80000001, {-0.0, 1.0}},
      },
      TupModeFlushOn);
}
