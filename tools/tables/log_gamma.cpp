// Polynomials for ln|Gamma| around its zeros: one between 1 and 2, then one around each negative zero above -16. Then
// short ones for vectors, from 1/2 to 512, without the zeros at 1 and 2.
#include "tools/tables/expansions.hpp"

namespace {

Real logarithm(const Real& x) { return log(abs(gamma(x))); }

/// The zero between a point where ln|Gamma| is positive and one where it's negative.
Real zeroBetween(Real above, Real below) {
  for (int i = 0; i < Real::precision; ++i) {
    const Real middle = (above + below) / 2;
    (static_cast<double>(logarithm(middle)) > 0 ? above : below) = middle;
  }
  return below;
}

void print(const std::vector<Real>& coefficients) {
  std::printf("{");
  for (const Real& c : coefficients) std::printf("%LaL, ", static_cast<long double>(c));
  std::printf("}");
}

}  // namespace

int main() {
  Real::precision = 320;

  // ln Gamma(3/2 + s) / ((s + 1/2) (s - 1/2)); the quotient is computed beside the zeros.
  const Real beside = exp2(Real(-100)), end = Real(0.5) - beside;
  const auto between = minimax([](const Real& s) { return logarithm(s + 1.5) / (s * s - 0.25); }, -end, end, 24);
  std::printf("inline constexpr long double betweenZeros[] = ");
  print(between);
  std::printf(";\n");

  // Two zeros between -n - 1 and -n: each with the distance up to which its polynomial serves, an eighth of that to the
  // pole. The polynomials are those of ln|Gamma(z + t)| / t.
  constexpr int degree = 16;
  std::printf(
      "inline constexpr struct {\n  double high;\n  long double low;\n  double reach;\n  long double c[%d];\n} "
      "negativeZeros[] = {\n",
      degree + 1);
  for (int n = 2; n < 16; ++n)
    for (const int pole : {-n - 1, -n}) {
      const Real z = zeroBetween(pole, -n - Real(0.5)), reach = abs(z - pole) / 8;
      const double high = static_cast<double>(z);
      std::printf("{%a, %LaL, %a, ", high, static_cast<long double>(z - high), static_cast<double>(reach));
      // No sample point is the zero itself.
      print(
          minimax([&](const Real& t) { return logarithm(z + t) / t; }, -reach, reach * (1 + exp2(Real(-40))), degree));
      std::printf("},\n");
    }
  std::printf("};\n");

  expansions("lnGammaWithoutZeros", -1, 160, [](const Real& x) { return logarithm(x) / ((x - 1) * (x - 2)); });
}
