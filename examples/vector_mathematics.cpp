// Functions of whole vectors in their three accuracies, with their errors against MPFR and their speed.
#include <mpfr.h>

#include <algorithm>
#include <cmath>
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
  mpfr_init2(exact, 120);
  mpfr_set_d(exact, x, MPFR_RNDN);
  f(exact, exact, MPFR_RNDN);
  const int exponent = static_cast<int>(mpfr_get_exp(exact));
  mpfr_sub_d(exact, exact, r, MPFR_RNDN);
  const double difference = mpfr_get_d(exact, MPFR_RNDN);
  mpfr_clear(exact);
  return std::ldexp(std::fabs(difference), 53 - exponent);
}

std::string timeOfAnElement(Kernel* kernel, const std::vector<double>& x, std::vector<double>& r) {
  constexpr int calls = showsTimes ? 100 : 1, n = 1000;
  const auto run = [&] {
    for (int i = 0; i < calls; ++i) kernel(n, x.data(), r.data());
  };
  return time(run, calls * n);
}

int replaceByZero(ErrorContext* context) {
  std::printf("  %s reports element %d: argument %g, status %d. The callback puts 0 in place of %g.\n",
              context->shortName, context->index, context->arg1, context->code, context->res1);
  context->res1 = 0;
  return 0;
}
}  // namespace

void showVectorMathematics(const Library& library) {
  const auto setMode = LOAD(library, ozt_tup_kernel_SetMode);
  const auto slot = LOAD(library, ozt_tup_kernel_GetTTableIndex);

  std::puts("Vector mathematics, double precision: worst error of 20000 elements and time an element\n");
  std::printf("%22s%24s%24s\n", "LA", "HA", "EP");
  const struct {
    const char *text, *name;
    decltype(mpfr_exp)* f;
    double from, to;
  } functions[] = {
      {"e^x", "Exp", mpfr_exp, -700, 700},
      {"ln x", "Ln", mpfr_log, 0, 1000},
      {"sin x", "Sin", mpfr_sin, -1000, 1000},
      {"cbrt x", "Cbrt", mpfr_cbrt, -1e9, 1e9},
      {"1/sqrt x", "InvSqrt", mpfr_rec_sqrt, 0, 1000},
  };
  for (const auto& function : functions) {
    std::mt19937_64 random;
    std::uniform_real_distribution<double> inside(function.from, function.to);
    std::vector<double> x(20000), r(x.size());
    std::ranges::generate(x, [&] { return inside(random); });

    // The thread's mode says the accuracy, and with it the kernel in the function's table.
    const auto table = library.symbol<Kernel*>(std::string("ozt_tup_kernel_d") + function.name + "_ttab");
    std::printf("%-9s", function.text);
    for (const std::uint32_t accuracy : {1, 2, 3}) {
      setMode(accuracy);
      Kernel* const kernel = table[slot()];
      kernel(static_cast<int>(x.size()), x.data(), r.data());
      double worst = 0;
      for (std::size_t i = 0; i < x.size(); ++i) worst = std::max(worst, error(function.f, x[i], r[i]));
      if (worst < 100)
        std::printf("%10.2f ulp", worst);
      else
        std::printf("%10.0e rel", std::ldexp(worst, -53));
      std::printf("%10s", timeOfAnElement(kernel, x, r).c_str());
    }
    std::puts("");
  }

  std::puts("\nElements without a result go to the caller's callback:");
  LOAD(library, ozt_tup_kernel_SetErrorCallBack)(replaceByZero);
  const double x[] = {1, 2, -3, 4};
  double r[4];
  library.symbol<Kernel>("_tupdLn")(4, x, r);
  std::printf("  ln(1, 2, -3, 4) = (%g, %g, %g, %g)\n", r[0], r[1], r[2], r[3]);
}
