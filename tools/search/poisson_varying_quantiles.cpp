// Fits the quantiles of Poisson numbers as functions of a Gaussian number z and of the mean, and prints the
// coefficients as vs/rng/distributions/poisson_varying_quantiles.inc has them. That takes some seconds.
//
// With continued factorials the distribution function has a value between the integers too, and the quantile x(z) is
// where it reaches that of the normal distribution. In each octave of the mean, with t its place there from 0 to 1,
//
//     x = mean + 1 + a(t) + (sqrt(mean) + b(t)) z (c0(t) + c1(t) z + c2(t) z^2 + c3(t) z^3)
//
// where a and b are lines and the others cubics. Four rows are established ones.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <vector>

namespace {

using Real = long double;

/// The probability that a Poisson number is less than x, and that it isn't.
struct Split {
  Real below, above;
};
Split split(Real x, Real mean) {
  const Real density = std::exp(x * std::log(mean) - mean - std::lgamma(x));  // times x
  if (mean < x) {                                                             // the series of the upper part
    Real term = 1 / x, sum = term;
    for (int k = 1; term > sum * 1e-19L; ++k) sum += term *= mean / (x + k);
    return {1 - density * sum, density * sum};
  }
  // Lentz's continued fraction of the lower one.
  Real b = mean + 1 - x, c = 1e300L, d = 1 / b, product = d;
  for (int k = 1;; ++k) {
    const Real a = -k * (k - x);
    b += 2;
    d = 1 / (a * d + b);
    c = b + a / c;
    product *= c * d;
    if (std::abs(c * d - 1) < 1e-19L) break;
  }
  return {density * product, 1 - density * product};
}

Real quantile(Real z, Real mean) {
  const Real tail = std::erfc(std::abs(z) / std::sqrt(Real(2))) / 2;
  Real low = 1e-12L, high = mean + 12 * std::sqrt(mean) + 40;
  for (int i = 0; i < 70; ++i) {
    const Real middle = (low + high) / 2;
    const auto [below, above] = split(middle, mean);
    const bool isBelow = z > 0 ? above > tail : below < tail;
    (isBelow ? low : high) = middle;
  }
  return low;
}

/// The line through values at these places that has the least squares of differences.
std::array<Real, 2> line(const std::vector<Real>& t, const std::vector<Real>& y) {
  Real st = 0, sy = 0, stt = 0, sty = 0;
  for (std::size_t i = 0; i < t.size(); ++i) st += t[i], sy += y[i], stt += t[i] * t[i], sty += t[i] * y[i];
  const Real n = t.size(), slope = (n * sty - st * sy) / (n * stt - st * st);
  return {(sy - slope * st) / n, slope};
}

/// Solves a system of linear equations, each given as its coefficients and its right side. It must not need pivoting.
template <int n>
std::array<Real, n> solve(std::array<std::array<Real, n + 1>, n> rows) {
  for (int k = 0; k < n; ++k)
    for (int i = 0; i < n; ++i) {
      if (i == k) continue;
      const Real factor = rows[i][k] / rows[k][k];
      for (int j = k; j <= n; ++j) rows[i][j] -= factor * rows[k][j];
    }
  std::array<Real, n> x;
  for (int k = 0; k < n; ++k) x[k] = rows[k][n] / rows[k][k];
  return x;
}

using Row = std::array<double, 20>;

/// For means from 2^octave on.
Row fit(int octave) {
  constexpr int places = 17, steps = 60;
  std::vector<Real> t, offsets, scales;
  for (int i = 0; i < places; ++i) {
    t.push_back((1 - std::cos(M_PIl * (i + 0.5L) / places)) / 2);
    const Real mean = std::ldexp(1 + t[i], octave), h = 1e-3L;
    offsets.push_back(quantile(0, mean) - mean - 1);
    scales.push_back((quantile(h, mean) - quantile(-h, mean)) / (2 * h) - std::sqrt(mean));
  }
  const auto a = line(t, offsets), b = line(t, scales);

  // Least squares of the rest. What counts are frequent values; below the first integer all results are 0 anyway.
  std::array<std::array<Real, 17>, 16> equations{};
  for (int i = 0; i < places; ++i)
    for (int j = -steps; j <= steps; ++j) {
      const Real mean = std::ldexp(1 + t[i], octave), z = 4.5L * j / steps, x = quantile(z, mean);
      const Real scale = std::sqrt(mean) + b[0] + t[i] * b[1];
      const Real weight = x < 0.6L ? 1e-9L : std::exp(-z * z / 2) + 3e-4L;
      std::array<Real, 17> terms;
      for (int k = 0; k < 16; ++k) terms[k] = scale * std::pow(z, k / 4 + 1) * std::pow(t[i], k % 4);
      terms[16] = x - (mean + 1 + a[0] + t[i] * a[1]);
      for (int k = 0; k < 16; ++k)
        for (int l = 0; l <= 16; ++l) equations[k][l] += weight * terms[k] * terms[l];
    }
  Row row = {static_cast<double>(a[0]), static_cast<double>(a[1]), static_cast<double>(b[0]),
             static_cast<double>(b[1])};
  std::ranges::copy(solve<16>(equations), row.begin() + 4);
  return row;
}

}  // namespace

int main() {
  const struct {
    int octave;
    Row row;
  } established[] = {
      {-4, {-0.7784668838132114,   0.029461530258082718,   -0.06517070906207373,  0.0036449873888969348,
            1.6205362989562542,    -0.46699528871421164,   0.23304269836518293,   -0.07922767895873659,
            0.5930275870746857,    -0.34760651856416375,   0.28535078668918984,   -0.09676892212962193,
            -0.01824465021393026,  0.017711836753638327,   -0.026868714436064506, 0.008095052737288775,
            0.0006098103914128319, -0.0012341802068427158, 0.0022642616243167724, -0.0006192578274675482}},
      {1, {-0.6761186300431019,    0.005192061320685996,   -0.019921593563636153,  0.006458298136555045,
           1.0039264163917032,     -0.003621631073380711,  0.0017390892781961324,  -0.0005365654403205354,
           0.12095287671761262,    -0.056006154108103806,  0.02778156800424295,    -0.007817278429581827,
           -0.006404836839695972,  0.0025686242967488857,  0.0005287814925039467,  -0.0008557133122428778,
           0.00047858462070916825, -5.019442385548588e-05, -0.0002349052496726087, 0.0001781978367024117}},
      {7, {-0.6668146784240219,    8.19252691708664e-05,   -0.002414104969389278,  0.0007573322950558965,
           1.0000015055804827,     2.8333518711041206e-05, -5.6145278989628e-05,   2.2865888798285833e-05,
           0.014732951853394311,   -0.0071600172842914735, 0.004177347758371186,   -0.0013446831766714292,
           -0.0001105166026158837, 0.00010747072707499636, -7.996003324822075e-05, 2.854939366866137e-05,
           2.6465254082900527e-06, -3.893430263068771e-06, 3.5308329881654255e-06, -1.3675347828902494e-06}},
      {13,
       {-0.6666820010897254,
        0,
        -0.0007703976275531421,
        0,
        1.0000018477147035,
        0,
        0,
        0,
        0.0005292644082678417,
        0,
        0,
        0,
        -2.9979684774583143e-07,
        0,
        0,
        0,
        2.0756382616430046e-10,
        0,
        0,
        0}},
  };
  for (int octave = -4; octave <= 13; ++octave) {
    const auto known = std::ranges::find_if(established, [=](const auto& e) { return e.octave == octave; });
    const Row row = known != std::end(established) ? known->row : fit(octave);
    for (int i = 0; i < 20; ++i) std::printf("%s%.17g", i == 0 ? "{" : ", ", row[i]);
    std::printf("},\n");
  }
}
