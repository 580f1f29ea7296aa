// Polynomials for the hyperbolic functions.
#include <cmath>
#include <vector>

#include "tools/tables/minimax.hpp"

namespace {
/// cosh r = 1 + r^2 p(r^2) and sinh r / r = 1 + r^2 q(r^2) for |r| <= ln2 / parts
template <class T>
void ofRest(int parts, int even, int odd) {
  const Real largest = log(Real(2)) / parts;
  const auto print = [&](const char* name, auto f, int degree) {
    const auto c = minimaxBehind1(f, largest, degree);
    member<T>(name, degree + 1, [&](int i) { return c[i]; });
  };
  print(
      "coshOfRest", [](const Real& r) { return (exp(r) + exp(-r)) / 2; }, even);
  print(
      "sinhOfRest", [](const Real& r) { return (exp(r) - exp(-r)) / (2 * r); }, odd);
}

/// The hyperbolic tangent on intervals that begin at parts of powers of two, as a polynomial in t, the distance from
/// the middle of one. The columns are the middle, the tangent there as a sum of two numbers, and the coefficients of t,
/// t^2 and so on. The first interval ends at the second one's begin and has 0 for its middle; in the last one the
/// result is 1.
template <class T>
void tanhByIntervals(int intervals, int partsOfBinade, const Real& secondBegin, int degree) {
  std::vector<std::vector<Real>> columns(degree + 3, std::vector<Real>(intervals));
  // t + t^3 p(t^2)
  const auto first = minimaxBehind1([](const Real& t) { return tanh(t) / t; }, secondBegin, (degree - 1) / 2 - 1);
  columns[3][0] = 1;
  for (int i = 0; i < static_cast<int>(first.size()); ++i) columns[5 + 2 * i][0] = first[i];

  Real begin = secondBegin;
  for (int k = 1; k < intervals - 1; ++k) {
    const Real radius = exp2(Real(std::ilogb(static_cast<double>(begin)))) / partsOfBinade / 2, middle = begin + radius;
    const Real value = tanh(middle), high = static_cast<double>(static_cast<T>(value));
    auto c = minimax([&](const Real& t) { return tanh(middle + t); }, -radius, radius, degree);
    if (sizeof(T) == 4) {
      // What the coefficient of t loses in rounding goes into those of t^3 and t^5, where four fifths of it disappear:
      // t - 4 t^3 + 3.2 t^5 is a fifth of the fifth Chebyshev polynomial.
      const Real lost = c[1] - Real(static_cast<double>(static_cast<T>(c[1]))), r2 = radius * radius;
      c[3] = c[3] + 4 * lost / r2;
      c[5] = c[5] - Real(3.2) * lost / (r2 * r2);
    }
    columns[0][k] = middle;
    columns[1][k] = high;
    columns[2][k] = c[0] - high;
    for (int i = 1; i <= degree; ++i) columns[2 + i][k] = c[i];
    begin = begin + 2 * radius;
  }
  columns[1][intervals - 1] = 1;
  member<T>("tanhColumns", intervals * (degree + 3), [&](int i) { return columns[i / intervals][i % intervals]; });
}
}  // namespace

int main() {
  Real::precision = 256;
  family("coshOfRest");
  family("sinhOfRest");
  ofRest<double>(16, 2, 2);
  ofRest<float>(32, 0, 0);

  family("tanhColumns");
  tanhByIntervals<double>(16, 2, 0.1875, 16);
  tanhByIntervals<float>(32, 4, 0.0546875, 5);
}
