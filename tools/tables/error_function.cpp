// The integrals of exp(-t^2) in rows, from the nearest of which a kernel goes on to its argument: the value and what it
// lacks, the slope with its sign turned and what it lacks. For singles erf x / x also comes as polynomials in x^2.
#include <functional>
#include <string>

#include "tools/tables/minimax.hpp"

namespace {
using Function = std::function<Real(const Real&)>;

const Function erfSlope = [](const Real& y) { return 2 / sqrt(Real::pi()) * exp(-y * y); };

/// A row for each multiple of 1/steps up to `last`, times 2^scale: the functions fall below the range of their type.
template <class T>
void rows(const std::string& name, int steps, double last, int scale, const Function& f, const Function& slope) {
  table<T>(name.c_str(), 4 * (static_cast<int>(steps * last) + 1), [&](int i) {
    const Real exact = exp2(Real(scale)) * (i % 4 < 2 ? f : slope)(Real(i / 4) / steps);
    return i % 2 == 0 ? exact : exact - Real(static_cast<double>(static_cast<T>(exact)));
  });
}

/// erfc and the normal distribution function of -y.
template <class T>
void tails(const std::string& type, int steps, int scale, double lastErfc, double lastNormal) {
  const Real root = sqrt(Real(2));
  std::puts("template <>");
  rows<T>(
      "tailRows<" + type + ", false>", steps, lastErfc, scale, [](const Real& y) { return erfc(y); }, erfSlope);
  std::puts("template <>");
  rows<T>(
      "tailRows<" + type + ", true>", steps, lastNormal, scale, [&](const Real& y) { return erfc(y / root) / 2; },
      [&](const Real& y) { return erfSlope(y / root) / root / 2; });
}

/// For x^2 up to `end`. Where it says `squared`, the kernel squares the polynomial.
void quotient(const char* name, double end, int degree, bool squared) {
  const auto f = [&](const Real& x2) {
    const Real x = sqrt(x2), y = static_cast<double>(x) < 0x1p-99 ? erfSlope(0) : erf(x) / x;
    return squared ? sqrt(y) : y;
  };
  const auto c = minimax(
      f, 0, end, degree, [](const Real&) { return Real(1); }, 200);
  table<double>(name, degree + 1, [&](int i) { return c[i]; });
}
}  // namespace

int main() {
  Real::precision = 256;
  rows<double>(
      "erfRows", 128, 5.9921875, 0, [](const Real& y) { return erf(y); }, [](const Real& y) { return -erfSlope(y); });
  std::puts("template <class, bool isNormal> constexpr int tailRows = 0;");
  tails<float>("float", 64, 64, 10.0625, 14.1875);
  tails<double>("double", 128, 128, 27.25, 38.5);
  quotient("erfQuotientHA", 0x1.d604fep3, 16, false);
  quotient("erfQuotientLA", 0x1.ab18b4p3, 12, true);
}
