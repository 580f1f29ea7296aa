// Powers and the hypotenuse.
#include <map>
#include <string>

#include "tests/support/accuracy.hpp"
#include "tests/support/worked_values.hpp"

namespace {
// Squaring first makes negative bases positive before the root: -8 becomes 64 and then 4.
void pow2o3(arb_ptr y, arb_srcptr x, slong precision) {
  arb_sqr(y, x, precision);
  arb_root_ui(y, y, 3, precision);
}
// x is read again after y is written, so the two must not be the same variable.
void pow3o2(arb_ptr y, arb_srcptr x, slong precision) {
  arb_sqrt(y, x, precision);
  arb_mul(y, y, x, precision);
}
}  // namespace

TEST(Powers, FixedPowersAreAccurate) {
  constexpr double s = 0x1p-149, sMax = 0x1.fffffep127, d = 0x1p-1074, dMax = 0x1.fffffffffffffp1023;
  // Pow2o3 can't leave the range, since even 2^-149 only becomes about 2^-99. Pow3o2 can, so it
  // gets intervals whose results lie near both ends: in single precision from 2^-151.5 to 2^-99
  // and from 2^123 to 2^127.5.
  expectAccuracy({
      {"sPow2o3", pow2o3, {{s, sMax}, {-sMax, -s}}, {1.94, 0.62, 1700}},
      {"dPow2o3", pow2o3, {{d, dMax}, {-dMax, -d}}, {1.94, 0.6, 1.2e7}},
      {"sPow3o2", pow3o2, {{s, sMax}, {0x1p-101, 0x1p-66}, {0x1p82, 0x1p85}}, {2, 0.76, 1100}},
      {"dPow3o2", pow3o2, {{d, dMax}, {0x1p-717, 0x1p-640}, {0x1p670, 0x1p683}}, {2.4, 0.76, 5.1e7}},
  });
}

TEST(Powers, WorkedValuesOfFixedPowers) {
  // An integer stands for bits, so 1 is the smallest subnormal: as a double that is 2^-1074, and
  // its power 2/3 is 2^-716, about 2.9e-216. Pow3o2 overflows between the neighbours 0x6A214517
  // and 0x6A214518, and shows it in the flags while its status stays Ok.
  expectValues({
      {"Pow2o3", -8.0, 4.0, TupStatusOk, 0},
      {"Pow2o3", -0.0, 0.0, TupStatusOk, 0},
      {"Pow2o3", -INFINITY, INFINITY, TupStatusOk, 0},
      {"sPow2o3", 0xFF800001, 0xFFC00001, TupStatusOk, 0},
      {"sPow2o3", -27.0, {0x41100000, 0x41100000, 0x41100006}},
      {"sPow2o3", 0x7F7FFFFF, {0x6A214518, 0x6A214517, 0x6A214517}},
      {"sPow2o3", 1, 0x0DCB2FF5},
      {"dPow2o3", 4.0, 2.5198420997897464},
      {"dPow2o3", 1, 2.900835519859558e-216},

      {"Pow3o2", 4.0, 8.0, TupStatusOk, 0},
      {"Pow3o2", -0.0, 0.0, TupStatusOk, 0},
      {"Pow3o2", INFINITY, INFINITY, TupStatusOk, 0},
      {"Pow3o2", -1.0, NAN, TupStatusDomain, 0},
      {"Pow3o2", -INFINITY, NAN, TupStatusDomain, 0},
      {"sPow3o2", 0x80000001, NAN, TupStatusDomain},
      {"sPow3o2", 0xFFC00001, 0xFFC00001, TupStatusOk, 0},
      {"sPow3o2", 0xFF800001, 0xFFC00001, TupStatusOk, FE_INVALID},
      // The ends of the range, where no accuracy falls behind.
      {"sPow3o2", 0x6A214517, 0x7F7FFFFE, TupStatusOk, 0},
      {"sPow3o2", 0x6A214518, INFINITY, TupStatusOk, FE_OVERFLOW | FE_INEXACT},
      {"sPow3o2", 0x0F000000, 11, TupStatusOk, FE_UNDERFLOW | FE_INEXACT},
      {"sPow3o2", 0x0CFFFFFF, 0.0, TupStatusOk, FE_UNDERFLOW | FE_INEXACT},
      {"dPow3o2", 0x6A9965FEA53D6E3C, 0x7FEFFFFFFFFFFFFF},
      {"dPow3o2", 0x6A9965FEA53D6E3D, INFINITY},
      {"dPow3o2", 0x132FEFFFFFFFFFFF, 1},
      {"dPow3o2", 1, 0.0},
  });
  // A negative subnormal is still outside the domain of Pow3o2, although it would count as zero.
  // Results are flushed too: 2^-86 is an ordinary number, but its power 3/2 is 2^-129, which is
  // subnormal in single precision.
  expectValues(
      {
          {"Pow2o3", 1, 0.0},
          {"Pow3o2", 1, 0.0, TupStatusOk},
          {"sPow3o2", 0x80000001, NAN, TupStatusDomain},
          {"sPow3o2", 0x1p-86, 0.0},
      },
      TupModeFlushOn);
}

TEST(Powers, Accuracy) {
  // All bases, results over the whole range, and bases close to 1 with large exponents.
  const accuracy::Intervals sA = {{0x1p-149, 0x1.fffffep127}, {0.1, 10}, {1 - 0x1p-10, 1 + 0x1p-10}},
                            sB = {{-1, 1}, {-45, 39}, {-1e5, 1e5}},
                            dA = {{0x1p-1074, 0x1.fffffffffffffp1023}, {0.1, 10}, {1 - 0x1p-10, 1 + 0x1p-10}},
                            dB = {{-1, 1}, {-324, 309}, {-7.3e5, 7.3e5}};
  // Bases up to 10 need exponents of about 39 or 309 to overflow. A base of 1 + 2^-10 needs far
  // larger ones: 1e5 takes it to about e^97.6, past the single range, and 7.3e5 to about e^712.5,
  // past the double range.
  expectAccuracy({
      {"sPow", arb_pow, sA, sB, {1.5, 0.56, 320}},
      {"dPow", arb_pow, dA, dB, {1.5, 0.75, 2.1e7}},
  });
}

TEST(Powers, AccuracyWithOneExponent) {
  // Round exponents among them are roots and products with errors of their own.
  const accuracy::Intervals sA = {{0x1p-126, 0x1.fffffep127}, {0.1, 10}, {0.1, 10}, {0.1, 10}},
                            sB = {{-1, 1}, {1, 39}, {-45, -1}, {9, 9}},
                            dA = {{0x1p-1022, 0x1.fffffffffffffp1023}, sA[1], sA[2], sA[3]},
                            dB = {{-1, 1}, {1, 309}, {-324, -1}, {9, 9}};
  // The interval {9, 9} holds the exponent at exactly 9, which random numbers would hardly meet.
  expectAccuracy({
      {"sPowx", arb_pow, sA, sB, {0.6, 0.6, 1030}},
      {"dPowx", arb_pow, dA, dB, {4.6, 0.95, 5.1e7}},
  });
}

namespace {
/// The operation's results for all pairs of some numbers, against those of the C library: of the same kind and sign,
/// and near.
template <class T>
void expectPairs(const char* name) {
  constexpr T smallest = std::numeric_limits<T>::denorm_min(), most = std::numeric_limits<T>::max();
  // Among these are odd, even and fractional exponents, which decide whether a negative base gives
  // a negative result, a positive one or NaN. From 2^24 on, singles have no fractions left.
  std::vector<T> numbers = {0, smallest, T(0.3), 1, 2, T(2.5), 3, 4, 17, 1e9, 0x1p24, 0x1p60, most, INFINITY};
  // The size is taken beforehand because the list grows while it is read. Negating 0 adds -0,
  // which the signs of poles depend on.
  for (std::size_t i = 0, n = numbers.size(); i < n; ++i) numbers.push_back(-numbers[i]);
  numbers.push_back(NAN);
  const Operation& operation = *findOperation(name);
  for (const Accuracy accuracy : accuracies)
    for (const T b : numbers) {
      // One exponent fills the whole call, so that the same loop can serve the Powx operations,
      // which take just one.
      std::vector<T> exponents(numbers.size(), b), powers(numbers.size());
      const int n = static_cast<int>(numbers.size());
      callUnitStride(operation, accuracy, n, numbers.data(), exponents.data(), powers.data());
      for (int i = 0; i < n; ++i) {
        const T x = powers[i], y = std::pow(numbers[i], b);
        // Any NaN matches any other, and zeros and infinities must agree in sign. Elsewhere the
        // extra smallest subnormal matters at the bottom of the range, where 1e-4 of the result is
        // less than one step between numbers.
        const bool isNear = std::isnan(y)             ? std::isnan(x)
                            : y == 0 || std::isinf(y) ? x == y && std::signbit(x) == std::signbit(y)
                                                      : std::fabs(x - y) <= std::fabs(y) * 1e-4 + smallest;
        EXPECT_TRUE(isNear) << name << accuracyNames[accuracy] << " of " << numbers[i] << ", " << b << " is " << x
                            << " and not " << y;
      }
    }
}
}  // namespace

TEST(Powers, AgreeWithTheCLibraryOnSpecialNumbers) {
  expectPairs<float>("sPow");
  expectPairs<double>("dPow");
  expectPairs<float>("sPowx");
  expectPairs<double>("dPowx");
}

TEST(Powers, WorkedValues) {
  constexpr int domain = TupStatusDomain, overflow = TupStatusOverflow, underflow = TupStatusUnderflow;
  constexpr int tooLarge = FE_OVERFLOW | FE_INEXACT, tooSmall = FE_UNDERFLOW | FE_INEXACT;
  // Pow gives 1 for an exponent of 0, while Powr gives NaN for 0^0, for infinity^0 and for
  // 1^-infinity. Powr also ignores the sign of a zero base: -0 to the power -3 is +infinity, where
  // Pow has -infinity. 2^-150 lies halfway between 0 and the smallest single and rounds to the
  // even one, 0. Pow keeps the status Ok on underflow; Powr reports it, but in single precision
  // only from 2^-137 and not yet at 2^-136, though both are subnormal.
  expectValues({
      {"Pow", {2.0, 10.0}, 1024.0, TupStatusOk, 0},
      {"Pow", {1.0, -1e30}, 1.0, TupStatusOk, 0},
      {"Pow", {1, 0.0}, 1.0, TupStatusOk, 0},
      {"Pow", {-2.0, 3.0}, -8.0, TupStatusOk, FE_INVALID},
      {"Pow", {0.0, -1.0}, INFINITY, domain},
      {"Pow", {-0.0, -3.0}, -INFINITY, domain},
      {"Pow", {-2.0, 0.5}, -NAN, domain},
      {"sPow", {2.0, 125.5}, 0x7E3504F3, TupStatusOk, 0},
      {"sPow", {2.0, -125.5}, 0x00B504F3, TupStatusOk, 0},
      {"sPow", {2.0, 127.0}, 0x1p127, TupStatusOk},
      {"sPow", {-3.0, 16777218.0}, INFINITY, overflow},
      {"sPow", {2.0, 128.0}, INFINITY, overflow, tooLarge},
      {"sPow", {2.0, 0x1p60}, INFINITY, overflow, tooLarge},
      {"sPow", {2.0, -149.0}, 1},
      {"sPow", {2.0, -150.0}, 0.0, TupStatusOk, tooSmall},
      {"sPow", {2.0, -0x1p60}, 0.0, TupStatusOk},
      {"sPow", {10.0, -40.0}, 0x000116C2},
      {"sPow", {0x1p-140, 0.5}, 0x1p-70, TupStatusOk, 0},
      {"dPow", {2.0, -1021.5}, 0x1.6a09e667f3bcdp-1022, TupStatusOk, 0},
      {"dPow", {2.0, 1024.0}, INFINITY, overflow, tooLarge},
      {"dPow", {0.1, -1e300}, INFINITY, overflow, tooLarge},
      {"dPow", {2.0, -1074.0}, 1, TupStatusOk},
      {"dPow", {-2.0, -1075.0}, -0.0, TupStatusOk},
      {"dPow", {10.0, 1e300}, INFINITY, overflow, tooLarge},

      {"Powr", {2.0, -0.0}, 1.0, TupStatusOk, 0},
      {"Powr", {1.0, 5.0}, 1.0, TupStatusOk, 0},
      {"Powr", {NAN, 0.0}, -NAN},
      {"Powr", {INFINITY, 0.0}, -NAN},
      {"Powr", {-0.0, -0.0}, -NAN},
      {"Powr", {1.0, -INFINITY}, -NAN},
      {"Powr", {1.0, NAN}, -NAN},
      {"Powr", {2.0, NAN}, NAN},
      {"Powr", {0.0, NAN}, NAN},
      {"Powr", {-0.0, NAN}, -NAN, domain},
      {"Powr", {-0.0, -3.0}, INFINITY},
      {"Powr", {-0.0, -INFINITY}, INFINITY},
      {"Powr", {-0.0, 3.0}, 0.0},
      {"Powr", {0.0, INFINITY}, 0.0},
      {"Powr", {-2.0, 2.0}, -NAN, domain},
      {"Powr", {-INFINITY, 0.0}, -NAN, domain},
      {"Powr", {0.5, -INFINITY}, INFINITY},
      {"Powr", {INFINITY, -2.0}, 0.0},
      {"Powr", {2.0, 2e3}, INFINITY, overflow},
      {"Powr", {2.0, -2e3}, 0.0, underflow},
      {"sPowr", {2.0, -136.0}, 0x1p-136},
      {"sPowr", {2.0, -137.0}, 0x1p-137, underflow},
      {"dPowr", {2.0, -1032.0}, 0x1p-1032},
      {"dPowr", {2.0, -1033.0}, 0x1p-1033, underflow},
  });
  // Simple exponents are products, roots and the like.
  constexpr float third = 1.0f / 3;
  // An exponent of 1 is a copy that leaves even a signalling NaN as it was. Overflow leaves the
  // status Ok here, unlike that of Pow. The square of 1e-30 is zero in single precision, and for
  // its reciprocal the last of the three statuses is Singularity while the result is infinity
  // throughout.
  expectValues({
      {"Powx", {NAN, -0.0}, 1.0, TupStatusOk, 0},
      {"sPowx", {0xFF800001, 1.0}, 0xFF800001, TupStatusOk, 0},
      {"Powx", {-3.0, 2.0}, 9.0, TupStatusOk, 0},
      {"sPowx", {1e30, 2.0}, INFINITY, TupStatusOk, tooLarge},
      {"sPowx", {1.3, 4.0}, 0x4036CA56},
      {"sPowx", {27.0, third}, {0x40400000, 0x40400000, 0x40400007}},
      {"Powx", {-1.0, 0.5}, NAN, domain},
      {"Powx", {-1.0, 1.5}, NAN, domain},
      {"Powx", {-2.0, 11.0}, -2048.0, TupStatusOk, 0},
      {"Powx", {-2.0, 2.5}, -NAN, domain},
      {"Powx", {0.0, -2.5}, INFINITY, domain},
      {"sPowx", {10.0, 46.0}, INFINITY, TupStatusOk},
      {"sPowx", {10.0, -40.0}, 0x000116C2, TupStatusOk},
      {"dPowx", {2.0, 10.5}, 1448.1546878700494},
      {"dPowx", {0x1p520, -2.0}, 0x1p-1040, TupStatusOk},
      {"sPowx", {1e-30, -2.0}, INFINITY, {TupStatusOk, TupStatusOk, TupStatusSingularity}},
  });
  // Numbers that count as zeros make poles where true zeros don't.
  expectValues(
      {
          {"sPow", {0x80000001, -1.0}, -INFINITY, domain},
          {"Powr", {1, -1.0}, INFINITY, domain},
          {"Powr", {1, 0.0}, 1.0},
          {"Powr", {1, 2.0}, 0.0},
          {"sPowr", {2.0, -130.0}, 0.0},
          {"dPowr", {2.0, -1030.0}, 0.0},
          {"dPowr", {2.0, -1022.0000001}, 0.0},
          {"Powx", {1, 1.0}, 1},
          {"Powx", {1, 2.0}, 0.0},
          {"sPowx", {10.0, -40.0}, 0.0},
          {"dPowx", {0x1p-341, -3.0}, 0x1p1023, TupStatusOk},  // the reciprocal of a subnormal number
      },
      TupModeFlushOn);
  // The caller's own control doesn't make a tiny exponent whole.
  const std::uint32_t control = _mm_getcsr();
  // The exponent below is the smallest subnormal. Read as zero under these settings it would be
  // whole, and -1 to that power would be 1 instead of a domain error.
  _mm_setcsr(control | _MM_FLUSH_ZERO_ON | _MM_DENORMALS_ZERO_ON);
  expectValues({{"Powx", {-1.0, 1}, -NAN, domain}});
  // The control word belongs to the thread, so later tests would inherit the change.
  _mm_setcsr(control);
}

// The frame's test of calls in place puts results over first arguments only.
TEST(Powers, MayReplaceTheirExponents) {
  double a[100], b[100], r[100];
  // Bases run from -3 to 6 and exponents from -2 to 4, and the periods 10 and 7 bring all 70 pairs
  // together within the 100 elements.
  for (int i = 0; i < 100; ++i) a[i] = i % 10 - 3, b[i] = i % 7 - 2;
  for (const int n : {2, 100}) {
    // The reference is computed anew in each round because the call after it overwrites b. The
    // first round leaves 1/9 and -0.5 in front, so the second has negative bases with fractional
    // exponents.
    callUnitStride(findOperation("dPow")->entry(HA), n, {a, b, r});
    callUnitStride(findOperation("dPow")->entry(HA), n, {a, b, b});
    // Comparing bytes lets equal NaNs match.
    EXPECT_EQ(std::memcmp(b, r, n * sizeof *r), 0);
  }
}

namespace {
// The callback is a plain function and can't carry state, so its report goes here. A later report
// replaces an earlier one.
std::string reported;
int keepName(ErrorContext* context) {
  reported = context->shortName + std::string(" ") + std::to_string(context->code);
  return 0;
}
}  // namespace

TEST(Powers, SimpleExponentsReportAsTheOperationsThatTheyAre) {
  // Four results at a stride of 2 reach up to r[6].
  double zeros[4] = {}, r[8];
  ozt_tup_kernel_SetErrorCallBack(keepName);
  // SetMode returns the former mode, which is put back at the end.
  const auto before = static_cast<std::uint32_t>(ozt_tup_kernel_SetMode(ERRMODE_CALLBACK));
  // With a base of zero, -1 and -2 are reported under the name of the reciprocal and -0.5 under
  // that of the inverse root. -2.5 has no simpler form and keeps the name vdPowx. Zero to the
  // power 9 is an ordinary zero, so nothing may be reported.
  for (const auto& [b, expected] : std::map<double, std::string>{
           {-2.5, "vdPowx 1"}, {-2, "vdInv 2"}, {-1, "vdInv 2"}, {-0.5, "vdInvSqrt 2"}, {9, ""}})
    for (const bool strided : {false, true}) {
      // Without this, the exponent 9 would be judged by the report of the call before it.
      reported.clear();
      if (strided)
        callStrided(findOperation("dPowx")->entry(LA, true), 4, {{{zeros}, {r, 2}}}, std::array{b});
      else
        callUnitStride(findOperation("dPowx")->entry(LA), 4, {zeros, r}, std::array{b});
      EXPECT_EQ(reported, expected) << b;
    }
  // Both settings outlive the test and are undone for those that follow.
  ozt_tup_kernel_SetMode(before);
  ozt_tup_kernel_ClearErrorCallBack();
}

TEST(Hypotenuse, Accuracy) {
  // All numbers, ordinary ones of similar size, and those whose squares come near the ends of the range.
  constexpr double s = 0x1p-149, sMax = 0x1.6p127, d = 0x1p-1074, dMax = 0x1.6p1023;
  // Two numbers of 1.375 * 2^127 have a hypotenuse of about 1.945 * 2^127, which is still finite.
  // Squares from the third interval run from 2^-80 down to 2^-140, into the subnormals, and those
  // from the last run from 2^120 to 2^130, across the overflow. The intervals for doubles do the
  // same around 2^-1022 and 2^1024.
  const accuracy::Intervals sA = {{s, sMax}, {1, 2}, {-0x1p-40, -0x1p-70}, {0x1p60, 0x1p65}},
                            sB = {{-sMax, -s}, {0x1p-15, 2}, {0x1p-70, 0x1p-40}, {0x1p60, 0x1p65}},
                            dA = {{d, dMax}, {1, 2}, {-0x1p-470, -0x1p-515}, {0x1p508, 0x1p514}},
                            dB = {{-dMax, -d}, {0x1p-30, 2}, {0x1p-515, 0x1p-470}, {0x1p508, 0x1p514}};
  // The flushing rows start at the smallest normal number, as anything below counts as zero. They
  // keep the third interval, whose numbers are normal although their squares may not be.
  expectAccuracy({
      {"sHypot", arb_hypot, sA, sB, {1.2, 0.76, 1100}},
      {"dHypot", arb_hypot, dA, dB, {1.6, 0.95, 5.1e7}},
      accuracy::Row("sHypot", arb_hypot, {{0x1p-126, sMax}, sA[1], sA[2]}, {{0x1p-126, sMax}, sB[1], sB[2]},
                    {1.2, 0.6, 1100})
          .flushing(),
      accuracy::Row("dHypot", arb_hypot, {{0x1p-1022, dMax}, dA[1], dA[2]}, {{0x1p-1022, dMax}, dB[1], dB[2]},
                    {1.6, 0.95, 5.1e7})
          .flushing(),
  });
}

TEST(Hypotenuse, WorkedValues) {
  // An infinity wins even over a NaN on either side. The double 0x1.8p1022 with 0x1p1023 is a
  // triangle of 3, 4 and 5 times 2^1021, so the result is exact although both squares overflow.
  // Two smallest subnormals give 1.41 of them, which rounds to one.
  expectValues({
      {"Hypot", {-4.0, 0.0}, 4.0, TupStatusOk, 0},
      {"Hypot", {-0.0, -0.0}, 0.0, TupStatusOk, 0},
      {"Hypot", {NAN, -INFINITY}, INFINITY, TupStatusOk, 0},
      {"Hypot", {-INFINITY, NAN}, INFINITY, TupStatusOk, 0},
      {"Hypot", {-INFINITY, 1.0}, INFINITY, TupStatusOk, 0},
      {"Hypot", {NAN, 0.0}, NAN, TupStatusOk, 0},
      {"Hypot", {1.0, NAN}, NAN, TupStatusOk, 0},
      {"Hypot", {1, 1}, 1},
      {"sHypot", {0x1p127, 0x1p127}, 0x7F3504F3, TupStatusOk, 0},
      {"sHypot", {0x7F7FFFFF, 0x7F7FFFFF}, INFINITY, TupStatusOk, FE_OVERFLOW | FE_INEXACT},
      {"dHypot", {0x1.8p1022, 0x1p1023}, 0x1.4p1023},
      {"dHypot", {0x7FEFFFFFFFFFFFFF, 0x7FEFFFFFFFFFFFFF}, INFINITY},
  });
  // The same two subnormals count as zeros here, and so does their hypotenuse.
  expectValues({{"Hypot", {1, 1}, 0.0}}, TupModeFlushOn);
}
