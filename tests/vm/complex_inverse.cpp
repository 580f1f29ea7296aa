// Inverse functions and powers of complex numbers.
#include "tests/support/accuracy.hpp"
#include "tests/support/worked_values.hpp"
#include "vm/frame/environment.hpp"

TEST(ComplexInverse, Accuracy) {
  // Parts of any size, ordinary ones, and points next to 1 and -1 on both sides of the cuts, which end there.
  const accuracy::Intervals along = {{-0x1p126, 0x1p126}, {-9, 9}, {1 - 0x1p-20, 1 + 0x1p-20}, {-1 - 0x1p-20, -1}},
                            across = {{0x1p-126, 0x1p126}, {-9, -0x1p-60}, {0x1p-100, 0x1p-20}, {-0x1p-20, -0x1p-100}};
  constexpr accuracy::Ulps single = {0.57, 0.57, 0.57}, twice = {0.8, 0.8, 0.8};
  expectAccuracy({
      accuracy::Row("cAcos", acb_acos, along, across, single).tries(1 << 15),
      accuracy::Row("zAcos", acb_acos, along, across, twice).tries(1 << 15),
      accuracy::Row("cAsin", acb_asin, along, across, single).tries(1 << 15),
      accuracy::Row("zAsin", acb_asin, along, across, twice).tries(1 << 15),
      accuracy::Row("cAtan", acb_atan, across, along, single).tries(1 << 15),
      accuracy::Row("zAtan", acb_atan, across, along, twice).tries(1 << 15),
      accuracy::Row("cAcosh", acb_acosh, along, across, single).tries(1 << 15),
      accuracy::Row("zAcosh", acb_acosh, along, across, twice).tries(1 << 15),
      accuracy::Row("cAsinh", acb_asinh, across, along, single).tries(1 << 15),
      accuracy::Row("zAsinh", acb_asinh, across, along, twice).tries(1 << 15),
      accuracy::Row("cAtanh", acb_atanh, along, across, single).tries(1 << 15),
      accuracy::Row("zAtanh", acb_atanh, along, across, twice).tries(1 << 15),
  });
}

// By the distance from the exact power: one part may be far smaller than the error of the exponent.
TEST(ComplexPowers, Accuracy) {
  const accuracy::Intervals re = {{0.5, 9}, {-9, -0.5}}, im = {{-9, 9}}, large = {{0.5, 250}, {-250, -0.5}};
  constexpr accuracy::Ulps single = {0.51, 0.51, 0.51}, twice = {0.75, 0.75, 0.75};
  expectAccuracy({
      accuracy::Row("cPow", acb_pow, re, im, single).asAWhole().tries(1 << 15),
      accuracy::Row("zPow", acb_pow, re, im, twice).asAWhole().tries(1 << 15),
      accuracy::Row("zPow", acb_pow, large, large, twice).asAWhole().tries(1 << 15),
      accuracy::Row("cPowx", acb_pow, re, im, single).asAWhole().tries(1 << 15),
      accuracy::Row("zPowx", acb_pow, re, im, twice).asAWhole().tries(1 << 15),
  });
}

TEST(ComplexPowers, SpecialValues) {
  constexpr double inf = INFINITY;
  expectValues({
      {"czPow", {2.0, 0.0, 3.0, 0.0}, {8.0, 0.0}},
      {"czPow", {2.0, -0.0, 3.0, -0.0}, {8.0, -0.0}},
      {"czPow", {-2.0, 0.0, 0.0, 0.0}, {1.0, 0.0}},
      {"czPow", {0.0, -2.0, 0.5, 0.0}, {1.0, -1.0}},
      {"czPow", {0.0, 0.0, 2.0, 0.0}, {0.0, 0.0}},
      {"czPow", {0.0, 0.0, -1.0, 0.0}, {inf, NAN}},
      {"czPow", {0.0, 0.0, 0.0, 0.0}, {NAN, NAN}},
      {"czPow", {inf, 0.0, -2.0, 0.0}, {0.0, 0.0}},
      {"czPow", {2.0, 1.0, NAN, 1.0}, {NAN, NAN}},
      // Overflow is reported where no part of an argument is zero.
      {"czPow", {10.0, 0.0, 400.0, 0.0}, {inf, 0.0}},
      {"zPow", {10.0, 1.0, 400.0, 1.0}, {-inf, -inf}, TupStatusOverflow},
      {"cPow", {10.0, 1.0, 40.0, 1.0}, {inf, 0x7EB8CD9A}, TupStatusOverflow},
      {"czPowx", {1e30, 1.0, 400.0, 0.0}, {inf, inf}},
      {"cPowx", {10.0, 1.0, 40.0, 1.0}, {inf, 0x7EB8CD9A}, TupStatusOverflow},
      // Exponents far below the range.
      {"czPow", {2.0, 0.0, -1e37, 0.0}, {0.0, 0.0}},
      {"zPow", {2.0, 0.0, -1e300, 0.0}, {0.0, 0.0}},
      {"zPow", {-1.0, 0.0, 0.25, 1e100}, {0.0, 0.0}},
      {"zPowx", {0.5, 0.0, 1e50, 0.0}, {0.0, 0.0}},
  });
}

// Little else is known of 2^iy where y is large.
TEST(ComplexPowers, KeepTheirSizeAtAnyAngle) {
  for (const double y : {1e15, 1e20, 1e300}) {
    std::complex<double> z = 2, w(0, y), r;
    callUnitStride(findOperation("zPow")->entry(HA), 1, {&z, &w, &r});
    EXPECT_NEAR(std::abs(r), 1, 1e-15) << y;
  }
}

TEST(ComplexFunctions, FlushSubnormals) {
  expectValues(
      {
          {"zLn", {1e-310, 0.0}, {-INFINITY, 0.0}},
          {"zMul", {2e-162, 3e-162, 1e-150, -1e-150}, {0.0, 0.0}},
          {"zDiv", {1e-160, 1e-160, 1e155, 2e155}, {0.0, -0.0}},
          {"cExp", {0.0, 0x1}, {1.0, 0.0}},
      },
      TupModeFlushOn);
}

namespace {
/// The real and imaginary parts that functions treat in their own ways, for single precision as well.
constexpr double parts[] = {0.0,  -0.0,     1,       -1,        0.5,      -3,        0x1p-140, -0x1p-126,
                            1e30, -0x1p127, 0x1p600, -0x1p-600, INFINITY, -INFINITY, NAN};

/// Apart by a last place at most; zeros and infinities with their signs, and any NaN for another.
template <class T>
bool areClose(T x, T y) {
  if (std::isnan(x) || std::isnan(y)) return std::isnan(x) && std::isnan(y);
  return std::signbit(x) == std::signbit(y) && (std::nextafter(x, y) == y || x == y) && std::isinf(x) == std::isinf(y);
}

/// Compares an operation with the function of single numbers on all pairs of such parts.
template <class T>
void expectValuesOf(const std::string& scalar, const std::string& operation) {
  using Complex = std::complex<double>;
  const auto f = reinterpret_cast<Complex (*)(Complex)>(librarySymbol("ozt_tup_kernel_" + scalar + "_scalar"));
  std::vector<std::complex<T>> z;
  for (const double x : parts)
    for (const double y : parts) z.emplace_back(x, y);
  std::vector<std::complex<T>> r(z.size());
  callUnitStride(findOperation(operation)->entry(HA), static_cast<int>(z.size()), {z.data(), r.data()});
  vm::X87Control x87;
  x87.apply();
  for (std::size_t i = 0; i < z.size(); ++i) {
    const auto expected = std::complex<T>(f(Complex(z[i])));
    EXPECT_TRUE(areClose(r[i].real(), expected.real()) && areClose(r[i].imag(), expected.imag()))
        << operation << z[i] << " is " << r[i] << " and not " << expected;
  }
}
}  // namespace

TEST(ComplexInverse, SpecialValues) {
  for (const std::string name : {"Acos", "Asin", "Atan", "Acosh", "Asinh", "Atanh"}) {
    std::string scalar = "c" + name;
    scalar[1] = 'a';
    expectValuesOf<float>(scalar, "c" + name);
    expectValuesOf<double>(scalar, "z" + name);
  }
}
