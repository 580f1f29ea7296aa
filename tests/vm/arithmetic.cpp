// Arithmetic and other functions of two numbers, and the exponent of one.
#include <mpfr.h>

#include <random>

#include "tests/support/accuracy.hpp"
#include "tests/support/worked_values.hpp"

namespace {
// A floating-point value and not bits, so one row serves both precisions.
constexpr double inf = INFINITY;
}

// The processor's own operations leave their flags and no status.
TEST(Arithmetic, WorkedValues) {
  // Flags are compared as a whole: a product that overflows has to raise FE_OVERFLOW and
  // FE_INEXACT and nothing else. The sum of 1 and 0x1.8p-53 lies three quarters of the way to the
  // next double and so rounds up to it.
  expectValues({
      {"Sub", {3.0, 5.0}, -2.0, TupStatusOk, 0},
      {"Sub", {-0.0, 0.0}, -0.0, TupStatusOk, 0},
      {"dAdd", {1.0, 0x1.8p-53}, 0x1.0000000000001p0, TupStatusOk, FE_INEXACT},
      {"sAdd", {inf, -inf}, 0xFFC00000, TupStatusOk, FE_INVALID},
      {"sAdd", {0x00000001, 0.0}, 0x00000001},
      {"sMul", {0x7F812345, 2.0}, 0x7FC12345, TupStatusOk, FE_INVALID},
      {"dMul", {1e308, 10.0}, inf, TupStatusOk, FE_OVERFLOW | FE_INEXACT},
      {"dMul", {0.0, inf}, 0xFFF8000000000000, TupStatusOk, FE_INVALID},
  });
  // The first row loses a subnormal argument, the second a subnormal result: 0x1p-1050 from two
  // normal factors.
  expectValues({{"sAdd", {0x00000001, 0.0}, 0.0}, {"dMul", {0x1p-1000, 0x1p-50}, 0.0}}, TupModeFlushOn);
}

TEST(Division, Accuracy) {
  // A bound of 0.5 ulp asks for correct rounding. The wide intervals let quotients overflow and
  // underflow, the narrow ones keep them ordinary and negative.
  expectAccuracy({
      {"sDiv", arb_div, {{0x1p-126, 0x1p127}, {-1e3, -1}}, {{0x1p-149, 0x1p127}, {1e-3, 1e3}}, {1.51, 0.5, 1024}},
      {"dDiv", arb_div, {{0x1p-1022, 0x1p1023}, {-1e3, -1}}, {{0x1p-1074, 0x1p1023}, {1e-3, 1e3}}, {1.5, 0.5, 4096}},
  });
}

TEST(Division, WorkedValues) {
  // The status follows the divisor: a zero gives TupStatusSingularity even below a NaN or an
  // infinity, where the processor's division by zero flag stays down. Overflow of 3e38 / 0.5
  // leaves neither status nor flag, unlike the product in the test of arithmetic above.
  expectValues({
      {"Div", {1.0, 0.0}, inf, TupStatusSingularity, FE_DIVBYZERO},
      {"Div", {-1.0, 0.0}, -inf, TupStatusSingularity},
      {"Div", {-inf, -0.0}, inf, TupStatusSingularity, 0},
      {"sDiv", {0.0, 0.0}, 0xFFC00000, TupStatusSingularity, FE_INVALID},
      {"sDiv", {0x7FC00005, 0.0}, 0x7FC00005, TupStatusSingularity},
      {"Div", {5.0, -inf}, -0.0},
      {"Div", {inf, -2.0}, -inf, TupStatusOk, 0},
      {"Div", {-0.0, 2.0}, -0.0, TupStatusOk, 0},
      {"sDiv", {0x1p-130, 0x1p-140}, 1024.0},
      {"sDiv", {1.0, 0x1p126}, 0x1p-126},
      {"sDiv", {1.0, 0x00000001}, inf},
      {"sDiv", {3e38, 0.5}, inf, TupStatusOk, 0},
      {"dDiv", {1.0, 0x1p1022}, 0x1p-1022},
      {"dDiv", {0x1p-1074, 0x1p-1074}, 1.0},
      {"dDiv", {0x1p-1074, 0.5}, 0x1p-1073, TupStatusOk, 0},
  });
  // Both 0x1p-130 and 0x1p-140 count as zero, which turns a quotient of 1024 into 0 / 0 and its
  // NaN.
  expectValues(
      {
          {"sDiv", {0x1p-130, 0x1p-140}, 0xFFC00000, TupStatusSingularity},
          {"dDiv", {1.0, 0x1p-1074}, inf, TupStatusSingularity},
          {"dDiv", {0x1p-1074, 0.5}, 0.0},
      },
      TupModeFlushOn);
}

namespace {
/// Compares an operation with MPFR where quotients are whole or end in a half, and elsewhere, over all exponents.
template <class T>
void expectExactRests(const char* name, int (*reference)(mpfr_ptr, mpfr_srcptr, mpfr_srcptr, mpfr_rnd_t), bool flush) {
  using Bits = std::conditional_t<sizeof(T) == 4, std::uint32_t, std::uint64_t>;
  // digits is 24 or 53, the precision of T with its leading bit.
  constexpr int n = 1 << 17, digits = std::numeric_limits<T>::digits;
  // Zeros, infinities and NaNs are left to the worked values. With flushing subnormal arguments go
  // too, as they may count as zero and would not match the reference.
  const auto isFit = [=](T x) { return flush ? std::isnormal(x) : std::isfinite(x) && x != 0; };
  // The fixed seed draws the same numbers in every run, so a failure can be repeated.
  std::mt19937_64 random(1);
  std::vector<T> a(n), b(n), r(n);
  for (int i = 0; i < n; ++i) do {
      // Random bits spread the divisors evenly over all exponents, subnormal ones included.
      b[i] = std::bit_cast<T>(static_cast<Bits>(random()));
      // Clears the low 12 bits of a float or 26 of a double in every other divisor. The 12 or 27
      // bits left, times up to 12 or 26 bits of halves, fit into T, so the product below is exact.
      if (i % 2 == 0) b[i] = std::bit_cast<T>(std::bit_cast<Bits>(b[i]) >> digits / 2 << digits / 2);
      // The shift leaves between 1 and digits / 2 bits, so small quotients turn up as often as
      // great ones.
      const std::uint64_t halves = random() >> (63 - random() % (digits / 2));
      // Makes a / b equal to halves / 2. With b = 2 and halves = 7, a is 7 and the quotient 3.5:
      // Fmod leaves 1, while Remainder takes the even 4 and leaves -1. Where b kept its low bits
      // the product may round, which puts the quotient just beside such a point. Every eighth a is
      // independent of b. A product that overflows is drawn again.
      a[i] = i % 8 == 0 ? std::bit_cast<T>(static_cast<Bits>(random())) : static_cast<T>(halves) * (b[i] / 2);
    } while (!isFit(a[i]) || !isFit(b[i]));

  ozt_tup_kernel_SetMode(ERRMODE_IGNORE | (flush ? TupModeFlushOn : TupModeFlushOff));
  callUnitStride(findOperation(name)->entry(HA), n, {a.data(), b.data(), r.data()});
  ozt_tup_kernel_SetMode(ERRMODE_IGNORE | TupModeFlushOff);

  mpfr_t x, y;
  // The precision of T is enough: a and b fit into it, and so does the rest of their division. No
  // rounding below changes a value, and results can be compared for equality.
  mpfr_inits2(digits, x, y, nullptr);
  int wrong = 0;
  for (int i = 0; i < n; ++i) {
    mpfr_set_d(x, a[i], MPFR_RNDN);
    mpfr_set_d(y, b[i], MPFR_RNDN);
    reference(x, x, y, MPFR_RNDN);
    const T expected = static_cast<T>(mpfr_get_d(x, MPFR_RNDN));
    // What becomes of a subnormal rest under flushing is left to the worked values. An exact zero
    // is still compared.
    if (flush && expected != 0 && !std::isnormal(expected)) continue;
    // Signs are compared apart, since -0.0 equals 0.0. A NaN differs from every expected value and
    // is counted. All mismatches count, but only the first three are printed.
    if ((r[i] != expected || std::signbit(r[i]) != std::signbit(expected)) && ++wrong < 4)
      ADD_FAILURE() << name << (flush ? ", flushing: " : ": ") << std::hexfloat << a[i] << " by " << b[i] << " leaves "
                    << r[i] << " and not " << expected;
  }
  EXPECT_EQ(wrong, 0);
  mpfr_clears(x, y, nullptr);
}
}  // namespace

TEST(Remainder, IsExact) {
  // mpfr_fmod cuts the quotient to a whole number, mpfr_remainder rounds it to the nearest, halves
  // to even.
  for (const bool flush : {false, true}) {
    expectExactRests<float>("sFmod", mpfr_fmod, flush);
    expectExactRests<double>("dFmod", mpfr_fmod, flush);
    expectExactRests<float>("sRemainder", mpfr_remainder, flush);
    expectExactRests<double>("dRemainder", mpfr_remainder, flush);
  }
}

TEST(Remainder, WorkedValues) {
  // Fmod keeps the sign of the dividend, even on a zero. Remainder rounds the quotient, halves to
  // even: 3 / 2 = 1.5 goes to 2 and leaves -1, 5 / 2 = 2.5 goes to 2 and leaves 1, and 166782206.5
  // / 49 = 3403718.5 goes down and leaves 24.5. Fmod reports an infinite dividend in its status;
  // Remainder does so only for a zero divisor and otherwise raises FE_INVALID.
  expectValues({
      {"Fmod", {-5.5, 2.0}, -1.5, TupStatusOk, 0},
      {"Fmod", {-6.0, 3.0}, -0.0},
      {"Fmod", {3.0, inf}, 3.0},
      {"sFmod", {0x1p127, -3.0}, 2.0},
      {"sFmod", {0x7F7FFFFF, 0x0000000B}, 0x0000000A},
      {"sFmod", {0x1.70d53p-126, 0x1.70d53p-126}, 0.0},
      {"dFmod", {1e300, 1e-300}, 4.891554850853602e-301},
      {"sFmod", {1.0, -0.0}, 0x7FC00000, TupStatusSingularity, 0},
      {"dFmod", {-inf, 2.0}, 0x7FF8000000000000, TupStatusSingularity, 0},
      {"sFmod", {0x7FC00005, 0.0}, 0x7FC00005},
      {"dFmod", {inf, 0xFFF0000000000005}, 0xFFF8000000000005},
      {"Remainder", {3.0, 2.0}, -1.0, TupStatusOk, 0},
      {"Remainder", {5.0, 2.0}, 1.0},
      {"Remainder", {1.0, -2.0}, 1.0},
      {"Remainder", {-4.0, 2.0}, -0.0},
      {"Remainder", {-0.0, inf}, -0.0},
      {"sRemainder", {0x7149F2CA, 7.0}, 1.0},
      {"dRemainder", {166782206.5, 49.0}, 24.5},
      {"dRemainder", {0x1.8p1023, 0x1.ep1023}, -0x1.8p1021},
      {"sRemainder", {1.0, 0.0}, 0x7FC00000, TupStatusDomain},
      {"dRemainder", {inf, 0.0}, 0xFFF8000000000000, TupStatusDomain},
      {"dRemainder", {inf, 3.0}, 0xFFF8000000000000, TupStatusOk, FE_INVALID},
      {"sRemainder", {0x7F800001, 0.0}, 0x7FC00001},
  });
  // Smaller divisors than all normal numbers, and results.
  expectValues(
      {
          {"Fmod", {0.0, 0x1p-149}, 0.0},
          {"sFmod", {1.0, 0x00000003}, 0.0},
          {"dFmod", {1.0, 0x0000000000000003}, 0x0000000000000001},
          {"sFmod", {0x80000005, 1.0}, -0.0},
          {"sFmod", {0x80000005, 0x1p-120}, -0.0},
          {"sFmod", {0x00000002, 0x00000003}, 0x00000002},
          {"dFmod", {0x0000000000000005, 0x1p-1000}, 0.0},
          {"sRemainder", {0.0, 0x00000001}, 0x7FC00000, TupStatusDomain},
      },
      TupModeFlushOn);
}

// A NaN beside a number counts as missing; of two the second one comes out.
TEST(Extremes, WorkedValues) {
  // Equal arguments give the second one, which shows in the sign of zeros for Fmax and Fmin, and
  // in that of all numbers for MaxMag and MinMag. Fdim differs with NaNs: one beside a number
  // comes out. It also gives 0 for two equal infinities, where a plain subtraction would give a
  // NaN.
  expectValues({
      {"Fmax", {3.0, 1.0}, 3.0, TupStatusOk, 0},
      {"Fmin", {3.0, 1.0}, 1.0, TupStatusOk, 0},
      {"Fmax", {0.0, -0.0}, -0.0},
      {"Fmin", {-0.0, 0.0}, 0.0},
      {"Fmin", {inf, -inf}, -inf},
      {"sFmax", {1.0, 0x7F800005}, 1.0, TupStatusOk, 0},
      {"sFmin", {0x7FC00000, -0.0}, -0.0, TupStatusOk, 0},
      {"sFmin", {0x7FC00000, 0xFF800005}, 0xFFC00005, TupStatusOk, FE_INVALID},
      {"sFmax", {0x7F800007, 0xFFC00005}, 0xFFC00005, TupStatusOk, FE_INVALID},
      {"dFmax", {0x7FF8000000000007, 0xFFF8000000000005}, 0xFFF8000000000005, TupStatusOk, 0},
      {"MaxMag", {3.0, -5.0}, -5.0, TupStatusOk, 0},
      {"MinMag", {3.0, -5.0}, 3.0, TupStatusOk, 0},
      {"MaxMag", {-2.0, 2.0}, 2.0},
      {"MinMag", {2.0, -2.0}, -2.0},
      {"MaxMag", {-0.0, 0.0}, -0.0},
      {"MinMag", {0.0, -0.0}, 0.0},
      {"MaxMag", {-inf, inf}, inf},
      {"sMinMag", {0x7FC00000, -7.0}, -7.0, TupStatusOk, FE_INVALID},
      {"dMaxMag", {0x7FF8000000000000, 0xFFF0000000000005}, 0xFFF8000000000005},
      {"Fdim", {3.0, 1.0}, 2.0, TupStatusOk, 0},
      {"Fdim", {1.0, 3.0}, 0.0},
      {"Fdim", {-0.0, 0.0}, 0.0},
      {"Fdim", {inf, inf}, 0.0},
      {"Fdim", {5.0, -inf}, inf},
      {"sFdim", {3e38, -3e38}, inf, TupStatusOk, 0},
      {"sFdim", {0x7FC00003, 0xFFC00005}, 0xFFC00005},
      {"dFdim", {0x7FF0000000000003, 1.0}, 0x7FF8000000000003, TupStatusOk, FE_INVALID},
  });
  // MinMag hands its subnormal argument on unchanged, while Fmax and Fmin turn theirs into a zero
  // of the same sign.
  expectValues(
      {
          {"sFmax", {0x7FC00000, 0x00000001}, 0.0},
          {"sFmin", {0x80000001, 1.0}, -0.0},
          {"sMinMag", {0x00000001, 1.0}, 0x00000001},
          {"dFdim", {0x1p-1073, 0x1p-1074}, 0.0},
      },
      TupModeFlushOn);
}

TEST(Neighbours, WorkedValues) {
  constexpr double largest = 0x1.fffffep127;
  // A step changes the bits by one, upwards when it leads away from zero. TupStatusUnderflow marks
  // a step that ends on a subnormal number or zero, so 0x007FFFFF to 0x00800000 has none. Equal
  // arguments give the second, hence -0.0 after 0.0. Logb takes subnormal numbers by their true
  // exponent, -149 for the smallest float, and drops the sign of a NaN.
  expectValues({
      {"sNextAfter", {1.0, 2.0}, 0x3F800001, TupStatusOk, 0},
      {"sNextAfter", {1.0, -2.0}, 0x3F7FFFFF},
      {"sNextAfter", {-1.0, -2.0}, 0xBF800001},
      {"dNextAfter", {-1.0, 0.0}, 0xBFEFFFFFFFFFFFFF},
      {"NextAfter", {1.0, 1.0}, 1.0},
      {"NextAfter", {-inf, -inf}, -inf},
      {"NextAfter", {0.0, -0.0}, -0.0},
      {"sNextAfter", {0.0, -1.0}, 0x80000001, TupStatusUnderflow},
      {"dNextAfter", {-0.0, inf}, 0x0000000000000001, TupStatusUnderflow},
      {"sNextAfter", {0x80000001, 1.0}, -0.0, TupStatusUnderflow},
      {"sNextAfter", {0x00800000, -1.0}, 0x007FFFFF, TupStatusUnderflow},
      {"sNextAfter", {0x007FFFFF, 1.0}, 0x00800000},
      {"sNextAfter", {largest, inf}, inf, TupStatusOverflow},
      {"sNextAfter", {inf, 0.0}, largest},
      {"sNextAfter", {0x7F800003, 0x7FC00005}, 0x7FC00003, TupStatusOk, FE_INVALID},
      {"sNextAfter", {1.0, 0xFFC00005}, 0xFFC00005},
      {"Logb", 0.75, -1.0, TupStatusOk, 0},
      {"Logb", -8.0, 3.0},
      {"sLogb", largest, 127.0},
      {"sLogb", 0x80000001, -149.0},
      {"dLogb", 0x000FFFFFFFFFFFFF, -1023.0},
      {"Logb", -0.0, -inf, TupStatusDomain, FE_DIVBYZERO},
      {"Logb", -inf, inf, TupStatusOk, 0},
      {"sLogb", 0xFF800005, 0x7FC00005, TupStatusOk, FE_INVALID},
  });
  // Single precision steps from subnormals as from zero, double precision from where they are.
  expectValues(
      {
          {"sNextAfter", {0x007FFFFF, 1.0}, 0x00000001, TupStatusUnderflow},
          {"dNextAfter", {0x000FFFFFFFFFFFFF, 1.0}, 0x0010000000000000},
          {"sNextAfter", {0x00000005, 0x00000003}, 0x00000003},
          {"Logb", 0x1p-1074, -inf, TupStatusDomain},
      },
      TupModeFlushOn);
}
