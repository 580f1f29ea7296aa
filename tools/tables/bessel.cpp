// Bessel functions of the orders 0 and 1, J0, J1, Y0 and Y1 in this order: polynomials in doubles for results in single
// and in double precision.
#include <cmath>
#include <string>

#include "tools/tables/minimax.hpp"

namespace {

const Real pi = (Real::precision = 256, Real::pi());
const Real beside = exp2(Real(-60));  // in the place of a 0 at which a formula has no value

struct Function {
  Real (*f)(const Real&);
  int order;
  double phase;  // the zeros are close to (k + 1/2 - phase) pi
  int firstRow;  // below, Y has formulas with a logarithm
};
const Function functions[] = {{[](const Real& x) { return j0(x); }, 0, 0.75, 1},
                              {[](const Real& x) { return j1(x); }, 1, 0.25, 1},
                              {[](const Real& x) { return y0(x); }, 0, 0.25, 1},
                              {[](const Real& x) { return y1(x); }, 1, 0.75, 2}};
const Function &J0 = functions[0], &J1 = functions[1], &Y0 = functions[2];

void print(const char* name, int function, bool isSingle, const std::vector<Real>& entries) {
  const std::string arguments = std::to_string(function) + (isSingle ? ", float>" : ", double>");
  std::puts("template <>");
  table<double>((name + ("<" + arguments)).c_str(), entries.size(), [&](int i) { return entries[i]; });
}

/// The zero next to a point.
Real zeroOf(const Function& f, const Real& near) {
  Real from = near - 0.2, to = near + 0.2;
  const bool rises = static_cast<double>(f.f(to)) > 0;
  for (int i = 0; i < Real::precision; ++i) {
    const Real middle = (from + to) / 2;
    ((static_cast<double>(f.f(middle)) > 0) == rises ? to : from) = middle;
  }
  return from;
}

/// Sixteen rows for x from (k - phase) pi on, by columns: the zero z there, what it lacks, and the polynomial of
/// f(z + t) / t. In row 0, which has no zero, z = 0, and J0 is 1 + t p(t).
void rows(int function, bool isSingle) {
  const Function& f = functions[function];
  const int degree = isSingle ? 10 : f.f == J0.f || f.f == J1.f ? 16 : 19;
  std::vector<Real> columns(16 * (degree + 3));
  for (int k = 0; k < 16; ++k) {
    const Real from = k == 1 && f.f == Y0.f ? pi : (k - Real(f.phase)) * pi, to = (k + 1 - Real(f.phase)) * pi;
    Real z;
    std::vector<Real> c;
    if (k >= f.firstRow) {
      const Real near = (k + 0.5 - Real(f.phase)) * pi;
      z = zeroOf(f, near + (1 - 4 * f.order) / (8 * near));
      c = minimax([&](const Real& t) { return f.f(z + t) / t; }, from - z, to - z + beside, degree);
    } else if (f.f == J0.f) {
      for (const Real& even : minimax([](const Real& u) { return (j0(sqrt(u)) - 1) / u; }, beside, to * to, 6))
        c.insert(c.end(), {0, even});
      c.resize(degree + 1);
    } else if (f.f == J1.f) {
      c = minimax([](const Real& x) { return j1(x) / x; }, beside, to, degree);
    } else {
      continue;
    }
    const double high = static_cast<double>(z);
    columns[k] = high;
    columns[16 + k] = z - high;
    for (int i = 0; i <= degree; ++i) columns[16 * (i + 2) + k] = c[i];
  }
  print("besselRows", function, isSingle, columns);
}

/// Up to the first row of Y, z being its first zero:
///     Y0(x) = ln(x/z) P(s) + (x^2 - z^2) Q(s),   Y1(x) = ln(x/z) x P(s) + (x^2 - z^2) Q(s) / x
/// with s = x^2 - 6 for Y0 and x^2 - 7.5 for Y1: the errors of the coefficients show most at the upper end, where s
/// is to stay small. P belongs to J0 and J1 and needs no relative accuracy around their zeros.
void withLogarithm(int function, bool isSingle) {
  const Function &y = functions[function], &j = functions[y.order];
  const Real z = zeroOf(y, y.order == 0 ? 0.89 : 2.2), end = y.order == 0 ? pi : pi * 5 / 4;
  const double middle = y.order == 0 ? 6 : 7.5;
  const auto p = [&](const Real& s) {
    const Real x = sqrt(s + middle);
    return 2 / pi * j.f(x) / (y.order == 0 ? Real(1) : x);
  };
  const auto q = [&](const Real& s) {
    const Real x = sqrt(s + middle), rest = y.f(x) - 2 / pi * log(x / z) * j.f(x);
    return rest * (y.order == 0 ? Real(1) : x) / (x * x - z * z);
  };
  const Real from = beside - middle, to = end * end - middle;
  const int degree = (isSingle ? 7 : 11) + y.order;
  print("besselWithLogarithm", function, isSingle, minimax(p, from, to, degree, p));
  print("besselBesideLogarithm", function, isSingle, minimax(q, from, to, degree));
  if (isSingle) return;
  const auto pair = [&](const char* name, const Real& x) {
    const Real high = static_cast<double>(x);
    print(name, function, false, {high, x - high});
  };
  pair("besselPerFirstZero", 1 / z);
  pair("besselFirstZeroSquared", z * z);
}

/// Behind the rows J = M cos θ / √x and Y = M sin θ / √x with θ = x - (2 order + 1) pi/4 + D / x, where M and D are
/// polynomials in 1/x^2.
void farAway(int order, bool isSingle) {
  const auto at = [&](const Real& v, bool size) {
    const Real x = 1 / sqrt(v), j = functions[order].f(x), y = functions[2 + order].f(x), m = sqrt(j * j + y * y);
    const Real angle = x - (2 * order + 1) * pi / 4;
    return size ? m * sqrt(x) : asin((y * cos(angle) - j * sin(angle)) / m) * x;
  };
  const Real end = 1 / (pi * pi * 15.25 * 15.25), from = end * exp2(Real(-20));
  print("besselSize", order, isSingle,
        minimax([&](const Real& v) { return at(v, true); }, from, end, isSingle ? 2 : 4));
  print("besselAngle", order, isSingle,
        minimax([&](const Real& v) { return at(v, false); }, from, end, isSingle ? 3 : 4));
}

/// For the orders from 32 k on, the arguments below which J is taken for 0 and Y for infinite: where |J| of the order
/// 32 k is less than 2e-308, |Y| not less than 2^1024. They are whole numbers of tenths, later of ones. Debye's series
/// gives the functions to far more than is needed: J = e^s, Y = -e^-s times what their sizes share.
void limits(const char* name, bool ofY, int firstWhole) {
  const auto isBeyond = [&](int n, double x) {
    const double root = std::sqrt((1 - x / n) * (1 + x / n)), t = 1 / root;  // the hyperbolic tangent of arcosh(n / x)
    const double s = n * (root - std::atanh(root)), sign = ofY ? -1 : 1;
    const double t2 = t * t, first = t * (3 - 5 * t2) / 24, second = t2 * (81 + t2 * (385 * t2 - 462)) / 1152;
    const double series = 1 + (sign * first + second / n) / n;
    const double size = sign * s + std::log(series) - std::log((ofY ? M_PI / 2 : 2 * M_PI) * n * root) / 2;
    return ofY ? size >= 1024 * M_LN2 : size < std::log(2e-308);
  };
  std::vector<double> x(161);
  for (int k = 4; k <= 160; ++k) {
    const int unit = k < firstWhole ? 10 : 1;
    int tenths = static_cast<int>(x[k - 1] * unit);
    while (isBeyond(32 * k, (tenths + 1.0) / unit)) ++tenths;
    x[k] = static_cast<double>(tenths) / unit;
  }
  table<double>(name, x.size(), [&](int k) { return x[k]; });
}
}  // namespace

int main() {
  for (const char* name : {"besselRows", "besselWithLogarithm", "besselBesideLogarithm", "besselPerFirstZero",
                           "besselFirstZeroSquared", "besselSize", "besselAngle"})
    std::printf("template <int, class>\ninline constexpr void* %s = nullptr;\n", name);
  for (const bool isSingle : {false, true}) {
    for (int function = 0; function < 4; ++function) rows(function, isSingle);
    for (const int function : {2, 3}) withLogarithm(function, isSingle);
    for (const int order : {0, 1}) farAway(order, isSingle);
  }
  limits("besselJIsZeroBelow", false, 54);
  limits("besselYIsInfiniteBelow", true, 18);
}
