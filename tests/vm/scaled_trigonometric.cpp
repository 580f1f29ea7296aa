// Trigonometric functions of half turns and of degrees, in both precisions.
#include "tests/support/accuracy.hpp"
#include "tests/support/worked_values.hpp"

namespace {
// The function is a template argument so that each instance is a plain function of the type a Row
// takes. It works on the angle in radians, so 90 becomes pi/2. As pi is a ball with a radius here,
// a cosine of 90 degrees comes out as a ball around 0 and not as 0 itself. Exact results are
// therefore checked by the other tests of this file. Since y is written last, it may be the same
// number as x.
template <accuracy::Row::Unary f>
void ofDegrees(arb_ptr y, arb_srcptr x, slong precision) {
  arb_t radians;
  arb_init(radians);
  arb_const_pi(radians, precision);
  arb_mul(radians, radians, x, precision);
  arb_div_ui(radians, radians, 180, precision);
  f(y, radians, precision);
  arb_clear(radians);
}
}  // namespace

TEST(ScaledTrigonometric, Accuracy) {
  using accuracy::Row;
  // Next to subnormal numbers, what a result lacks is one itself.
  constexpr double tiny = 0x1p-115, tinyTwice = 0x1p-1010;
  // Besides the small and moderate angles of both signs there is a stretch up to the greatest
  // finite number, where nearly all of the angle is whole turns to be taken off. The gap around
  // zero is filled by tinySingles and tinyDoubles, whose rows allow a full unit in the second
  // bound.
  const accuracy::Intervals singles = {{tiny, 3}, {-720, -tiny}, {1, 0x1.fffffep127}},
                            doubles = {{tinyTwice, 3}, {-720, -tinyTwice}, {1, 0x1.fffffffffffffp1023}},
                            tinySingles = {{-tiny, tiny}}, tinyDoubles = {{-tinyTwice, tinyTwice}};
  // Over the long intervals the sines and cosines carry within(1), as their values end at 1. The
  // tangents have no such limit and go without.
  expectAccuracy({
      Row("sSinpi", arb_sin_pi, singles, {2.5, 0.53, 2.5}).within(1),
      Row("sCospi", arb_cos_pi, singles, {2.5, 0.53, 2.5}).within(1),
      Row("sSinCospi", arb_sin_cos_pi, singles, {0.53, 0.53, 0.53}).within(1),
      Row("sTanpi", arb_tan_pi, singles, {3.7, 0.57, 1030}),
      Row("sSind", ofDegrees<arb_sin>, singles, {2.1, 0.54, 2700}).within(1),
      Row("sCosd", ofDegrees<arb_cos>, singles, {2.1, 0.53, 2700}).within(1),
      Row("sTand", ofDegrees<arb_tan>, singles, {3.9, 0.57, 1030}),
      Row("dSinpi", arb_sin_pi, doubles, {2.5, 0.53, 4.7e5}).within(1),
      Row("dCospi", arb_cos_pi, doubles, {2.5, 0.53, 4.7e5}).within(1),
      Row("dSinCospi", arb_sin_cos_pi, doubles, {0.53, 0.53, 0.53}).within(1),
      Row("dTanpi", arb_tan_pi, doubles, {3, 0.53, 5300}),
      Row("dSind", ofDegrees<arb_sin>, doubles, {3, 0.54, 6.2e7}).within(1),
      Row("dCosd", ofDegrees<arb_cos>, doubles, {3, 0.53, 6.2e7}).within(1),
      Row("dTand", ofDegrees<arb_tan>, doubles, {3.5, 0.53, 5300}),
      {"sSinpi", arb_sin_pi, tinySingles, {2.5, 1, 2.5}},
      {"sTand", ofDegrees<arb_tan>, tinySingles, {3, 1, 1030}},
      {"dTanpi", arb_tan_pi, tinyDoubles, {3, 1, 5300}},
      {"dSind", ofDegrees<arb_sin>, tinyDoubles, {3, 1, 6.2e7}},
  });
}

namespace {
/// Multiples of 30 degrees of all sizes have the sines 0, 0.5, ?, 1, ?, 0.5 and so on, odd ones of 45 the tangents 1
/// and -1.
template <class T>
void expectExactResults(const std::string& type) {
  // Both kinds of argument are built without rounding, otherwise they would no longer be whole
  // multiples and the expected values would be wrong.
  constexpr int n = 4096;
  T x[n], sine[n], cosine[n], odd[n], tangent[n];
  for (int i = 0; i < n; ++i) {
    // The multiple runs from -540 to 510, below 2^10 in size, and the power of two goes up to
    // max_exponent - 11. The product stays below 2^(max_exponent - 1), which is 2^127 for float,
    // and so is finite.
    x[i] = std::ldexp(T(30 * (i % 36 - 18)), i % (std::numeric_limits<T>::max_exponent - 10));
    // The factor of 45 is odd, so a multiple of 90 never comes up. For float the greatest is 45 *
    // (63 * 2^10 * 2 + 1) = 5806125, below 2^24 and thus exact.
    odd[i] = 45 * (std::ldexp(T(i % 64), i % (std::numeric_limits<T>::digits - 13)) * 2 + 1);
  }
  const auto call = [&](const char* name, T* a, T* r) {
    callUnitStride(findOperation(type + name)->entry(HA), n, {a, r, nullptr});
  };
  call("Sind", x, sine), call("Cosd", x, cosine), call("Tand", odd, tangent);
  // The 2 marks sines of 60 degrees and the like, which no floating-point number holds exactly. It
  // can't be mistaken for an expected value, as no sine reaches it.
  constexpr T other = 2, sines[] = {0, 0.5, other, 1, other, 0.5, 0, -0.5, other, -1, other, -0.5};
  for (int i = 0; i < n; ++i) {
    // fmod is exact and keeps the sign, so the quotient is between -11 and 11, and adding 12 makes
    // it a valid index. For -90 it is -3 + 12 = 9, where the sine is -1. The cosine is the sine 90
    // degrees further on, three steps: 12 % 12 = 0 gives 0.
    const int step = static_cast<int>(std::fmod(x[i], T(360))) / 30 + 12;
    const T expectedSine = sines[step % 12], expectedCosine = sines[(step + 3) % 12];
    ASSERT_TRUE(expectedSine == other || sine[i] == expectedSine) << x[i];
    ASSERT_TRUE(expectedCosine == other || cosine[i] == expectedCosine) << x[i];
    // The angles are not negative, so the remainder is 45 or 135, and the tangent 1 or -1.
    ASSERT_EQ(tangent[i], std::fmod(odd[i], T(180)) == 45 ? 1 : -1) << odd[i];
  }
}
}  // namespace

TEST(ScaledTrigonometric, HighAccuracyIsExactWhereItCanBe) {
  expectExactResults<float>("s");
  expectExactResults<double>("d");
}

TEST(ScaledTrigonometric, WorkedValues) {
  // The x86 flag for a subnormal operand, for which the standard header has no macro.
  constexpr int denormal = 0x02;  // of the flags
  // The quiet form is the signalling one with the top fraction bit, 0x00400000, set and its
  // payload kept. The masks with INT_MAX below clear the sign, which the cosine doesn't pass on.
  constexpr std::uint32_t greatest = 0x7F7FFFFF, defaultNaN = 0xFFC00000, signalling = 0xFF812345, quiet = 0xFFC12345;
  constexpr std::uint64_t defaultNaN2 = 0xFFF8000000000000, signalling2 = 0xFFF0000000012345,
                          quiet2 = 0xFFF8000000012345;
  // A zero of a tangent has the sign of sine over cosine: at one half turn 0 / -1 is -0, at -1 it
  // is +0. The greatest float gives an exact 0 in degrees because it is 2^104 * (2^24 - 1) and
  // 2^24 - 1 = 45 * 372827, which makes it a multiple of 360. The smallest subnormal becomes 3 of
  // its kind, pi rounded.
  expectValues({
      // Half turns: exact where the function is, at any size.
      {"Sinpi", 0.5, 1.0, TupStatusOk, 0},
      {"Sinpi", -1.5, 1.0},
      {"Sinpi", 8388607.5, -1.0},
      {"Sinpi", 3.0, 0.0},
      {"Sinpi", -2.0, -0.0},
      {"Sinpi", -3e38, -0.0},
      {"sSinpi", -2.75, {0xBF3504F4, 0xBF3504F3, 0xBF3504F4}},
      {"sSinpi", 0x00000001, 0x00000003, TupStatusOk, denormal},
      {"sSinpi", -INFINITY, defaultNaN, TupStatusOk, 0},
      {"sSinpi", signalling, quiet, TupStatusOk, 0},
      {"dSinpi", 0.75, {0.7071067811865475, 0.7071067811865476, 0.7071067811865477}},
      {"dSinpi", 1 / 6.0, {0.5, 0.5, 0.5000000000141336}},
      {"dSinpi", signalling2, quiet2, TupStatusOk, 0},

      {"Cospi", 0.5, 0.0, TupStatusOk, 0},
      {"Cospi", -1.5, 0.0},
      {"Cospi", -0.0, 1.0},
      {"Cospi", -8388609.0, -1.0},
      {"Cospi", 3e38, 1.0},
      {"sCospi", 0x3EAAAAAB, {0x3F000000, 0x3EFFFFFF, 0x3F000000}},
      {"sCospi", INFINITY, 0x7FC00000, TupStatusOk, 0},
      {"sCospi", signalling, quiet & INT_MAX, TupStatusOk, 0},
      {"dCospi", 0.25, {0x3FE6A09E667F3BCC, 0x3FE6A09E667F3BCD, 0x3FE6A09E667F3BCE}},
      {"dCospi", 0.5000000000000001, -3.487868498008632e-16},
      {"dCospi", -INFINITY, {0x7FF8000000000000, 0xFFF8000000000000, 0x7FF8000000000000}},

      {"SinCospi", -1.0, {-0.0, -1.0}},
      {"SinCospi", -1.5, {1.0, 0.0}},
      {"sSinCospi", quiet, {quiet, quiet & INT_MAX}, TupStatusOk, FE_INVALID},
      {"sSinCospi", INFINITY, {defaultNaN, 0x7FC00000}, TupStatusOk, FE_INVALID},
      {"dSinCospi", 1 / 3.0, {0x3FEBB67AE8584CAA, 0x3FE0000000000000}},
      {"dSinCospi", 1e-310, {0x000039D4E551FE8B, 0x3FF0000000000000}},

      {"Tanpi", -0.0, -0.0, TupStatusOk, 0},
      {"Tanpi", 1.0, -0.0},
      {"Tanpi", -1.0, 0.0},
      {"Tanpi", -2.0, -0.0},
      {"Tanpi", 0.5, INFINITY, TupStatusOk, 0},
      {"Tanpi", -0.5, -INFINITY},
      {"Tanpi", 8388607.5, -INFINITY},
      {"Tanpi", 0.75, -1.0},
      {"sTanpi", quiet, quiet},
      {"dTanpi", 1e-20, 3.141592653589793e-20},

      // Degrees
      {"Sind", 90.0, 1.0, TupStatusOk, 0},
      {"Sind", -90.0, -1.0},
      {"Sind", 180.0, 0.0},
      {"Sind", -540.0, -0.0},
      {"sSind", 210.0, {-0.5, -0.5, -0.50007355}},
      {"sSind", 16777306.0, {-0.71933980, -0.71933980, -0.71949393}},
      {"sSind", 16777308.0, -0.7431448},
      {"sSind", greatest, 0.0, TupStatusOk, 0},
      {"sSind", INFINITY, defaultNaN, TupStatusDomain, FE_INVALID},
      {"sSind", signalling, quiet, TupStatusOk, FE_INVALID},
      {"dSind", 30.0, {0.49999999999999994, 0.5, 0.5000000031000726}},
      {"dSind", 89.99999914622634, {0.9999999999999998, 0.9999999999999999, 0.9999999999999954}},
      {"dSind", 90.0000005, {1.0, 1.0, 0.9999999999999974}},
      {"dSind", 0x1p26, {-0.0697564737441253, -0.0697564737441253, -0.06975647377028554}},
      {"dSind", 0x1.0000000000001p26, -0.0697564740035661},
      {"dSind", 1e300, 0.0, TupStatusOk, 0},
      {"dSind", -0x1.fffffffffffffp1023, -0.7880107536067219},
      {"dSind", -INFINITY, defaultNaN2, TupStatusDomain, FE_INVALID},

      {"Cosd", 90.0, 0.0, TupStatusOk, 0},
      {"Cosd", -270.0, 0.0},
      {"Cosd", 180.0, -1.0},
      {"Cosd", -0.0, 1.0},
      {"sCosd", 60.0, {0.5, 0.5, 0.50007355}},
      {"sCosd", 65520.00390625, 1.0},
      {"sCosd", 16777308.0, -0.6691306},
      {"dCosd", 60.0, {0.49999999999999994, 0.5, 0.5000000031000726}},
      {"dCosd", 1e10, {0.17364817766693033, 0.17364817766693036, 0.1736481780382554}},
      {"dCosd", 4503599627370498.0, 0.9510565162951535},
      {"dCosd", 0x5Ap0 + 0x168p40, 0.0},

      {"Tand", 45.0, 1.0, TupStatusOk, 0},
      {"Tand", 90.0, INFINITY, TupStatusOk, 0},
      {"Tand", 270.0, -INFINITY},
      {"Tand", 180.0, -0.0},
      {"Tand", -180.0, 0.0},
      {"Tand", -0.0, -0.0},
      {"sTand", 737100.0, -0.0},
      {"sTand", greatest, 0.0},
      {"sTand", 0x000AE398, 0x000030A7},
      {"sTand", signalling, quiet, TupStatusOk, FE_INVALID},
      {"dTand", INFINITY, defaultNaN2, TupStatusDomain, FE_INVALID},
  });
  // The argument is the negative number nearest to zero. It counts as -0 here, so the sign has to
  // survive in the sines and tangents, while the cosine is 1.
  expectValues(
      {
          {"sSinpi", 0x80000001, -0.0},
          {"sSinCospi", 0x80000001, {-0.0, 1.0}},
          {"sTanpi", 0x80000001, -0.0},
          {"sSind", 0x80000001, -0.0},
          {"sTand", 0x80000001, -0.0},
      },
      TupModeFlushOn);
}
