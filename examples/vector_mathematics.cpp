// Functions of whole vectors in their three accuracies, with their errors against MPFR and their speed.
#include <mpfr.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <random>
#include <vector>

#include "examples/sections.hpp"
#include "vm/frame/error_report.hpp"
#include "vm/frame/mode.hpp"

namespace {
using Kernel = void(int n, const double* a, double* r);

/// The distance of r from f(x) in units of the last place.
double error(decltype(mpfr_exp) f, double x, double r) {
  mpfr_t exact;
  // With 120 bits against the 53 of a double, the rounding of the reference hardly shows in the
  // measured error.
  mpfr_init2(exact, 120);
  mpfr_set_d(exact, x, MPFR_RNDN);
  f(exact, exact, MPFR_RNDN);
  // MPFR writes a number as m * 2^exponent with m from 0.5 up to 1, so a double's last place is
  // 2^(exponent - 53). For an exact value of 1 the exponent is 1 and the unit 2^-52. It has to be
  // read before the subtraction overwrites the number.
  const int exponent = static_cast<int>(mpfr_get_exp(exact));
  // Subtracted at full precision: rounding the exact value to a double first would lose the
  // fractions of a unit.
  mpfr_sub_d(exact, exact, r, MPFR_RNDN);
  const double difference = mpfr_get_d(exact, MPFR_RNDN);
  mpfr_clear(exact);
  return std::ldexp(std::fabs(difference), 53 - exponent);
}

std::string timeOfAnElement(Kernel* kernel, const std::vector<double>& x, std::vector<double>& r) {
  // A thousand elements take 8 KB in and 8 KB out, and a hundred calls make a run long enough for
  // the clock. Only the first thousand entries of x and r are used.
  constexpr int calls = showsTimes ? 100 : 1, n = 1000;
  const auto run = [&] {
    for (int i = 0; i < calls; ++i) kernel(n, x.data(), r.data());
  };
  return time(run, calls * n);
}

/// Functions of complex numbers, each undone by its inverse.
void showComplexFunctions(const Library& library) {
  using Complex = std::complex<double>;
  using ComplexKernel = void(int n, const Complex* a, Complex* r);
  std::puts("\nComplex numbers, there and back again: farthest of 20000 from where it began, and time an element\n");
  std::mt19937_64 random;
  // Both parts stay between 0 and pi / 2, about 1.571, where each of the inverses leads back to
  // the number it began with and not to another branch.
  std::uniform_real_distribution<double> inside(0.1, 1.5);
  std::vector<Complex> z(20000), there(z.size()), back(z.size());
  std::ranges::generate(z, [&] { return Complex(inside(random), inside(random)); });
  const int n = static_cast<int>(z.size());
  for (const auto& [f, inverse] : {std::pair("Exp", "Ln"), {"Cosh", "Acosh"}, {"Sin", "Asin"}, {"Tan", "Atan"}}) {
    ComplexKernel* const kernels[] = {library.symbol<ComplexKernel>(std::string("_tupz") + f),
                                      library.symbol<ComplexKernel>(std::string("_tupz") + inverse)};
    // The entries of a braced list are evaluated in order, which matters here: the second kernel
    // reads what the first has written.
    const std::string times[] = {time([&] { kernels[0](n, z.data(), there.data()); }, n),
                                 time([&] { kernels[1](n, there.data(), back.data()); }, n)};
    double farthest = 0;
    for (int i = 0; i < n; ++i) farthest = std::max(farthest, std::abs(back[i] - z[i]));
    std::printf("%-6s%-6s%10.0e%10s%10s\n", f, inverse, farthest, times[0].c_str(), times[1].c_str());
  }
}

int replaceByZero(ErrorContext* context) {
  std::printf("  %s reports element %d: argument %g, status %d. The callback puts 0 in place of %g.\n",
              context->shortName, context->index, context->arg1, context->code, context->res1);
  // The callback changes the result through the context, after printing the one it was given.
  context->res1 = 0;
  return 0;
}
}  // namespace

void showVectorMathematics(const Library& library) {
  const auto setMode = LOAD(library, ozt_tup_kernel_SetMode);
  const auto slot = LOAD(library, ozt_tup_kernel_GetTTableIndex);

  std::puts("Vector mathematics, double precision: worst error of 20000 elements and time an element\n");
  std::printf("%28s%24s%24s\n", "low (LA)", "high (HA)", "fastest (EP)");
  const struct {
    const char *text, *name;
    decltype(mpfr_exp)* f;
    double from, to;
  } functions[] = {
      {"e^x", "Exp", mpfr_exp, -700, 700},     {"ln x", "Ln", mpfr_log, 0, 1000},
      {"sin x", "Sin", mpfr_sin, -1000, 1000}, {"atan x", "Atan", mpfr_atan, -100, 100},
      {"erfc x", "Erfc", mpfr_erfc, -5, 25},   {"cbrt x", "Cbrt", mpfr_cbrt, -1e9, 1e9},
  };
  for (const auto& function : functions) {
    // A fresh generator with its default seed gives the same inputs in each run of the demo.
    std::mt19937_64 random;
    std::uniform_real_distribution<double> inside(function.from, function.to);
    std::vector<double> x(20000), r(x.size());
    std::ranges::generate(x, [&] { return inside(random); });

    // The thread's mode says the accuracy, and with it the kernel in the function's table.
    const auto table = library.symbol<Kernel*>(std::string("ozt_tup_kernel_d") + function.name + "_ttab");
    std::printf("%-9s", function.text);
    for (const std::uint32_t accuracy : {1, 2, 3}) {
      setMode(accuracy);
      // The slot is asked for after the mode is set, because it depends on the mode; an index kept
      // from before would pick the kernel of another accuracy.
      Kernel* const kernel = table[slot()];
      kernel(static_cast<int>(x.size()), x.data(), r.data());
      double worst = 0;
      // Measured before the timing below, which writes to r again.
      for (std::size_t i = 0; i < x.size(); ++i) worst = std::max(worst, error(function.f, x[i], r[i]));
      // Large errors are shown relative to the result instead: the units times 2^-53, which is the
      // relative error to within a factor of two. A million units become about 1e-10.
      if (worst < 100)
        std::printf("%10.2f ulp", worst);
      else
        std::printf("%10.0e rel", std::ldexp(worst, -53));
      std::printf("%10s", timeOfAnElement(kernel, x, r).c_str());
    }
    std::puts("");
  }

  // The loop leaves accuracy 3 set, and nothing from here on changes it.
  showComplexFunctions(library);

  std::puts("\nElements without a result go to the caller's callback:");
  // Set before the logarithm below, whose third element, -3, has no real result.
  LOAD(library, ozt_tup_kernel_SetErrorCallBack)(replaceByZero);
  const double x[] = {1, 2, -3, 4};
  double r[4];
  library.symbol<Kernel>("_tupdLn")(4, x, r);
  std::printf("  ln(1, 2, -3, 4) = (%g, %g, %g, %g)\n", r[0], r[1], r[2], r[3]);
}
