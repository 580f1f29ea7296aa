// Inverse trigonometric functions.
#include "tests/support/accuracy.hpp"
#include "tests/support/worked_values.hpp"

using accuracy::greatest, accuracy::greatestDouble;

namespace {
/// A function's result in half turns.
template <auto f, class... X>
void perPi(arb_ptr r, X... x, slong precision) {
  // The angle lands in r first and is divided there, so Arb's error bounds of both steps end up in
  // r. Pi is worked out anew at the precision of each call.
  f(r, x..., precision);
  arb_t pi;
  arb_init(pi);
  arb_const_pi(pi, precision);
  arb_div(r, r, pi, precision);
  arb_clear(pi);
}
// Nothing here lets the compiler deduce X, so it is spelled out: one arb_srcptr for each argument
// that f takes before the precision.
constexpr auto arb_atanpi = perPi<arb_atan, arb_srcptr>;
constexpr auto arb_atan2pi = perPi<arb_atan2, arb_srcptr, arb_srcptr>;
}  // namespace

TEST(ArcTangent, Accuracy) {
  // The last interval of each list reaches across the smallest normal number, 0x1p-126 or
  // 0x1p-1022, so that subnormal arguments are drawn as well as small normal ones.
  const accuracy::Intervals single = {{-12, 12}, {-greatest, greatest}, {0x1p-140, 0x1p-120}},
                            real = {{-12, 12}, {-greatestDouble, greatestDouble}, {0x1p-1070, 0x1p-1010}};
  // The three numbers are bounds in ulps, one for each accuracy. A bound of 260, about 2^8, leaves
  // some 16 of the 24 bits of a float right; 8.3e6, about 2^23, some 30 of the 53 of a double.
  expectAccuracy({
      {"sAtan", arb_atan, single, {1.7, 0.75, 260}},
      {"dAtan", arb_atan, real, {1.7, 0.75, 8.3e6}},
      {"sAtanpi", arb_atanpi, single, {2.3, 0.8, 200}},
      {"dAtanpi", arb_atanpi, real, {2.3, 0.8, 5.3e6}},
  });
  // Of two tiny numbers or two great ones, and of numbers far apart.
  const accuracy::Intervals ofSingles[] = {{{-10, 10}}, {{-greatest, greatest}}, {{0x1p-149, 0x1p-85}}},
                            ofDoubles[] = {{{-10, 10}}, {{-greatestDouble, greatestDouble}}, {{5e-324, 0x1p-890}}};
  // The same list is given for y and x, so both come from one range and tiny numbers meet tiny
  // ones, whose quotient is still of any size.
  for (const accuracy::Intervals& all : ofSingles)
    expectAccuracy({
        {"sAtan2", arb_atan2, all, all, {3, 0.8, 1060}},
        {"sAtan2pi", arb_atan2pi, all, all, {3.7, 0.8, 1060}},
    });
  for (const accuracy::Intervals& all : ofDoubles)
    expectAccuracy({
        {"dAtan2", arb_atan2, all, all, {3, 0.8, 0x1p25}},
        {"dAtan2pi", arb_atan2pi, all, all, {3, 0.8, 0x1p25}},
    });
  // A small angle where the errors of all steps add up.
  constexpr double y = 0x1.845c41b22502fp0, x = 0x1.f53782f7d0912p9;
  // Intervals with equal ends pin both arguments, so a single try is enough. With y about 1.52 and
  // x about 1002 the angle is about 0.0015, or 0.00048 half turns.
  expectAccuracy({accuracy::Row("dAtan2pi", arb_atan2pi, {{y, y}}, {{x, x}}, {3, 0.8, 0x1p25}).tries(1)});
}

namespace {
/// HA results of tiny numbers, quotients and products, as far as they are ordinary numbers themselves.
template <class T>
void expectSameWhenFlushing(const char* name) {
  const Operation& operation = *findOperation(name);
  const bool quotient = operation.arguments() == 2;
  // For float this is -125 + 4 = -121, a few powers of two above the smallest normal number,
  // 0x1p-126. The distance leaves room for a division by pi and by the leading digits of b.
  constexpr int n = 4096, lowest = std::numeric_limits<T>::min_exponent + 4;
  T a[n], b[n], kept[n], flushed[n];
  for (int i = 0; i < n; ++i) {
    // Runs from -4 down in 64 steps. For float the last one is -117 * 63 / 64 - 4 = -119, so a
    // result stays normal even after the division by pi, and the largest arguments stay well
    // inside the domain of the arc sine.
    const int exponent = (lowest + 4) * (i % 64) / 64 - 4;
    // For two arguments the exponent is split between a and b: -119 gives -59 and -59 + 119 = 60,
    // whose difference is -119 again however the halving rounds. Both numbers are then far from
    // subnormal, and only their quotient is tiny.
    a[i] = std::ldexp(T(1 + i * 0x1.23456789p-12), quotient ? exponent / 2 : exponent);
    b[i] = std::ldexp(T(1 + i * 0x1.98765432p-13), exponent / 2 - exponent);
  }
  // The pairs hold pointers to the two arrays, so each round writes its results into the outer
  // array and not into a copy.
  for (const auto& [mode, r] : {std::pair{TupModeFlushOff, kept}, {TupModeFlushOn, flushed}}) {
    ozt_tup_kernel_SetMode(ERRMODE_IGNORE | mode);
    callUnitStride(operation, HA, n, a, b, r);
  }
  ozt_tup_kernel_SetMode(ERRMODE_IGNORE | TupModeFlushOff);
  // Compares values, so a result that became zero because some step in between was flushed shows
  // up as a difference.
  EXPECT_TRUE(std::equal(kept, kept + n, flushed)) << name;
}
}  // namespace

// The type given has to fit the first letter of the names, which are looked up as they stand,
// unlike those in expectValues.
TEST(Arc, FlushingChangesNoOrdinaryResult) {
  for (const char* name : {"sAtan", "sAtanpi", "sAtan2", "sAtan2pi", "sAsin", "sAsinpi"})
    expectSameWhenFlushing<float>(name);
  for (const char* name : {"dAtan", "dAtanpi", "dAtan2", "dAtan2pi", "dAsin", "dAsinpi"})
    expectSameWhenFlushing<double>(name);
}

TEST(ArcTangent, WorkedValues) {
  // Flags come after the status in a row, so rows that check flags have to give the status too. A
  // flag value of 0 demands that none is raised.
  constexpr int valid = TupStatusOk;
  // A signalling NaN comes out quiet with its sign and payload, as 0xFF800001 does as 0xFFC00001.
  // Subnormal results are rounded, not cut: 0x00000003 over pi is 0.95 units and gives 0x00000001,
  // and 0x1p-126 over pi is 2^23 / pi = 2670177 units, 0x0028BE61.
  expectValues({
      {"Atan", 0.0, 0.0, valid, 0},
      {"Atan", -0.0, -0.0, valid, 0},
      {"sAtan", 0x1p-12, 0x39800000},
      {"sAtan", 0x80000001, 0x80000001},
      {"sAtan", 3e38, 0x3FC90FDB},
      {"sAtan", -INFINITY, 0xBFC90FDB, valid, 0},
      {"sAtan", 0xFF800001, 0xFFC00001, valid, FE_INVALID},
      {"dAtan", 1e-20, 1e-20},
      {"dAtan", 1e300, M_PI_2},
      {"dAtan", INFINITY, M_PI_2, valid, 0},
      {"dAtan", 0x7FF8000000000001, 0x7FF8000000000001, valid, FE_INVALID},

      {"Atanpi", -0.0, -0.0, valid, 0},
      {"Atanpi", -INFINITY, -0.5, valid, 0},
      {"sAtanpi", 0x1p-126, 0x0028BE61},
      {"sAtanpi", 0x00000003, 0x00000001},
      {"sAtanpi", 0x7FC00001, 0x7FC00001},
      {"sAtanpi", 0x7F800001, 0x7FC00001, valid, FE_INVALID},
      {"dAtanpi", 0x1p-1022, 0x000517CC1B727221},
      {"dAtanpi", 0x7FF0000000000001, 0x7FF8000000000001, valid, FE_INVALID},
  });

  // Bits of pi/4, pi/2, 3 pi/4 and pi in single precision. Being integers they are taken as bits,
  // so they fit rows of "sAtan2" only.
  constexpr std::uint32_t quarter = 0x3F490FDB, half = 0x3FC90FDB, threeQuarters = 0x4016CBE4, whole = 0x40490FDB;
  // The sign of a zero picks the side: 0.0 over -0.0 is pi, over 0.0 it is 0. Two infinities count
  // as equally great. Of two NaNs the first comes out. Two zeros give the same kind of angle in
  // both functions, but only Atan2pi reports TupStatusDomain for them.
  expectValues({
      {"Atan2", {0.0, 0.0}, 0.0, valid, 0},
      {"Atan2", {-0.0, 0.0}, -0.0},
      {"sAtan2", {0.0, -0.0}, whole},
      {"sAtan2", {-0.0, -INFINITY}, 0xC0490FDB},
      {"sAtan2", {1.0, -0.0}, half},
      {"sAtan2", {0x00000001, 0.0}, half},
      {"sAtan2", {INFINITY, INFINITY}, quarter},
      {"sAtan2", {INFINITY, -INFINITY}, threeQuarters},
      {"sAtan2", {INFINITY, greatest}, half},
      {"sAtan2", {greatest, INFINITY}, 0.0},
      {"sAtan2", {0x00000001, 0x00000001}, quarter},
      {"sAtan2", {greatest, -greatest}, threeQuarters},
      {"sAtan2", {0x1p-126, 4.0}, 0x00200000},
      {"sAtan2", {1.0, 0x1p127}, 0x00400000},
      {"sAtan2", {0x1p-100, -0x1p100}, whole},
      {"sAtan2", {0xFFC00001, 0x7FC00002}, 0xFFC00001, valid, FE_INVALID},
      {"sAtan2", {1.0, 0xFF800002}, 0xFFC00002, valid, FE_INVALID},
      {"dAtan2", {-0.0, -0.0}, -M_PI},
      {"dAtan2", {5e-324, 1.0}, 5e-324},
      {"dAtan2", {5e-324, 5e-324}, M_PI_4},
      {"dAtan2", {-INFINITY, -INFINITY}, 0xC002D97C7F3321D2},
      {"dAtan2", {1.0, 0x1p-80}, M_PI_2},

      {"Atan2pi", {0.0, 0.0}, 0.0, TupStatusDomain},
      {"Atan2pi", {-0.0, 0.0}, -0.0, TupStatusDomain},
      {"Atan2pi", {0.0, -0.0}, 1.0, TupStatusDomain},
      {"Atan2pi", {-0.0, -0.0}, -1.0, TupStatusDomain},
      {"Atan2pi", {-0.0, -2.0}, -1.0},
      {"Atan2pi", {5.0, -0.0}, 0.5},
      {"Atan2pi", {-INFINITY, INFINITY}, -0.25},
      {"Atan2pi", {INFINITY, -INFINITY}, 0.75},
      {"Atan2pi", {3.0, -INFINITY}, 1.0},
      {"sAtan2pi", {0x7FC00001, 0.0}, 0x7FC00001},
      {"dAtan2pi", {0x1p-1070, 0x1p-1070}, 0.25},
  });
  // Subnormal arguments count as zeros of their sign, so two equal negative ones give -pi here and
  // no longer an odd multiple of pi/4. The smallest normal number goes in whole, but its result
  // over pi is subnormal and becomes 0.
  expectValues(
      {
          {"sAtan", 0x80000001, -0.0},
          {"sAtanpi", 0x1p-126, 0.0},
          {"sAtan2", {0x1p-126, -3.0}, whole},
          {"sAtan2", {0x80000001, 0x80000001}, 0xC0490FDB},
          {"dAtan2pi", {5e-324, 0.0}, 0.0, TupStatusDomain},
          {"dAtan2pi", {5e-324, 1.0}, 0.0},
      },
      TupModeFlushOn);
}
TEST(ArcSine, Accuracy) {
  const accuracy::Intervals single = {{-1, 1}, {0x1p-140, 0x1p-120}}, real = {{-1, 1}, {0x1p-1070, 0x1p-1010}};
  expectAccuracy({
      {"sAsin", arb_asin, single, {2.8, 0.65, 600}},
      {"dAsin", arb_asin, real, {2.8, 0.65, 2.5e6}},
      {"sAcos", arb_acos, single, {2.8, 0.65, 600}},
      {"dAcos", arb_acos, real, {2.8, 0.65, 2.5e6}},
      {"sAsinpi", perPi<arb_asin, arb_srcptr>, single, {3, 0.76, 800}},
      {"dAsinpi", perPi<arb_asin, arb_srcptr>, real, {3, 0.76, 3.5e6}},
      {"sAcospi", perPi<arb_acos, arb_srcptr>, single, {3, 0.76, 800}},
      {"dAcospi", perPi<arb_acos, arb_srcptr>, real, {3, 0.76, 3.5e6}},
  });
}

TEST(ArcSine, WorkedValues) {
  // The default NaN has its sign bit set, as the one x86 processors make for an invalid operation.
  constexpr std::uint32_t half = 0x3FC90FDB, whole = 0x40490FDB, defaultNaN = 0xFFC00000;
  constexpr std::uint64_t defaultNaNDouble = 0xFFF8000000000000;
  constexpr int valid = TupStatusOk, domain = TupStatusDomain;
  // 0x3F800001 and 0x3FF0000000000001 are the next numbers above 1, the first outside the domain.
  // Those give the default NaN and TupStatusDomain, while a NaN argument keeps its payload and an
  // ordinary status; both raise FE_INVALID.
  expectValues({
      {"Asin", -0.0, -0.0, valid, 0},
      {"sAsin", 1.0, half, valid, 0},
      {"sAsin", 0x80000001, 0x80000001},
      {"sAsin", 0x3F800001, defaultNaN, domain, FE_INVALID},
      {"sAsin", -INFINITY, defaultNaN, domain, FE_INVALID},
      {"sAsin", 0xFF800001, 0xFFC00001, valid, FE_INVALID},
      {"dAsin", -1.0, -M_PI_2, valid, 0},
      {"dAsin", 1e300, defaultNaNDouble, domain, FE_INVALID},

      {"sAcos", -0.0, half, valid, 0},
      {"sAcos", 1.0, 0.0, valid, 0},
      {"sAcos", -1.0, whole, valid, 0},
      {"sAcos", 0x80000001, half},
      {"sAcos", -3e38, defaultNaN, domain, FE_INVALID},
      {"sAcos", 0x7F800001, 0x7FC00001, valid, FE_INVALID},
      {"dAcos", 0.0, M_PI_2, valid, 0},
      {"dAcos", 1.0, 0.0, valid, 0},
      {"dAcos", -1.0, M_PI, valid, 0},
      {"dAcos", 0x3FF0000000000001, defaultNaNDouble, domain, FE_INVALID},
      {"dAcos", 0xFFF8000000000001, 0xFFF8000000000001, valid, FE_INVALID},

      {"Asinpi", 0.0, 0.0, valid, 0},
      {"Asinpi", -1.0, -0.5, valid, 0},
      {"sAsinpi", 0x00000003, 0x00000001},
      {"sAsinpi", INFINITY, defaultNaN, domain, FE_INVALID},
      {"dAsinpi", 0x7FF8000000000001, 0x7FF8000000000001, valid, FE_INVALID},
      {"Acospi", -0.0, 0.5, valid, 0},
      {"Acospi", 1.0, 0.0, valid, 0},
      {"Acospi", -1.0, 1.0, valid, 0},
      {"dAcospi", -INFINITY, defaultNaNDouble, domain, FE_INVALID},
  });
  // The arc cosine of a tiny number rounds to pi/2 whether the argument is flushed or not.
  expectValues(
      {
          {"sAsin", 0x80000001, -0.0},
          {"sAcos", 0x80000001, half},
          {"sAsinpi", 0x1p-126, 0.0},
      },
      TupModeFlushOn);
}
