// Inverse functions and powers of complex numbers.
#include "tests/support/accuracy.hpp"
#include "vm/frame/environment.hpp"

TEST(ComplexInverse, Accuracy) {
  // Parts of any size, ordinary ones, and those next to the points 1 and -1, where the functions have their cuts.
  const accuracy::Intervals along = {{-0x1p126, 0x1p126}, {-9, 9}, {1 - 0x1p-20, 1 + 0x1p-20}, {-1 - 0x1p-20, -1}},
                            across = {{-0x1p126, 0x1p126}, {-9, 9}, {-0x1p-20, 0x1p-20}, {-0x1p-20, 0x1p-20}};
  constexpr accuracy::Ulps single = {0.54, 0.54, 0.54}, twice = {0.8, 0.8, 0.8};
  expectAccuracy({
      {"cAcos", acb_acos, along, across, single},
      {"zAcos", acb_acos, along, across, twice},
      {"cAsin", acb_asin, along, across, single},
      {"zAsin", acb_asin, along, across, twice},
      {"cAtan", acb_atan, across, along, single},
      {"zAtan", acb_atan, across, along, twice},
      {"cAcosh", acb_acosh, along, across, single},
      {"zAcosh", acb_acosh, along, across, twice},
      {"cAsinh", acb_asinh, across, along, single},
      {"zAsinh", acb_asinh, across, along, twice},
      {"cAtanh", acb_atanh, along, across, single},
      {"zAtanh", acb_atanh, along, across, twice},
  });
}

namespace {
/// The real and imaginary parts that functions treat in their own ways, for single precision as well.
constexpr double parts[] = {0.0, -0.0, 1, -1, 0.5, -3, 0x1p-140, -0x1p-126, 1e30, -0x1p127, INFINITY, -INFINITY, NAN};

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
