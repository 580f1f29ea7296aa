#pragma once

#include "bessel.inc"
#include "vm/numerics/logarithm.hpp"
#include "vm/numerics/sine.hpp"

/// J0, J1, Y0 and Y1 of 0 < x < infinity, in doubles for results of the type T. The ways of computing them differ by
/// argument, and each is taken when one lane at least needs it:
///   Y up to 3.1 and 3.9   ln(x/z) J(x) and a rest, z being the first zero. Both vanish there and nothing cancels.
///   up to 47.9 or 49.4    a row for each zero z: f(x) = t p(t) with t = x - z, accurate next to the zero too
///   beyond                M sin θ, where θ is x, some quarters of pi and a small rest
namespace vm {

enum BesselFunction { J0, J1, Y0, Y1 };

/// Row k begins at (k - phase) pi.
template <BesselFunction f>
inline constexpr double besselPhase = f == J0 || f == Y1 ? 0.75 : 0.25;

namespace detail {
/// A polynomial's value with what the last step loses.
template <std::size_t n>
[[gnu::always_inline]] inline Pair<Vec<double>> polynomialInParts(Vec<double> x, const double (&c)[n]) {
  Vec<double> slope = c[n - 1];
#pragma GCC unroll 20
  for (int i = n - 2; i > 0; --i) slope = fma(slope, x, c[i]);
  const Vec<double> sum = fma(slope, x, c[0]);
  return {sum, fma(slope, x, Vec<double>(c[0]) - sum)};
}

template <BesselFunction f, class T>
[[gnu::always_inline]] inline Vec<double> besselByLogarithm(Vec<double> x) {
  using V = Vec<double>;
  constexpr auto &perZero = besselPerFirstZero<f, double>, &square = besselFirstZeroSquared<f, double>;
  // What stands for the logarithm of a subnormal x that counts as 0. Y0 has a finite value there in double precision.
  constexpr double least = std::is_same_v<T, double> ? -0x1.77486e8cf858ep9 : -0x1p1000;

  const V m = significand(x), quotient = m * perZero[0];
  const V logarithm = ln<HA>(quotient, fma(m, perZero[1], fms(m, perZero[0], quotient)), exponent(x));
  const V limited = max(logarithm, least);

  const V s = fms(x, x, f == Y0 ? 6.0 : 7.5);
  if constexpr (std::is_same_v<T, float>) {
    const V p = polynomial(s, besselWithLogarithm<f, T>), q = polynomial(s, besselBesideLogarithm<f, T>);
    const V rest = (fms(x, x, square[0]) - V(square[1])) * q;
    return f == Y0 ? fma(limited, p, rest) : fma(limited * x, p, rest / x);
  }
  const auto p = polynomialInParts(s, besselWithLogarithm<f, T>), q = polynomialInParts(s, besselBesideLogarithm<f, T>);
  const auto x2 = twoProduct(x, x), difference = twoSum(x2.high, V(-square[0]));
  const auto rest = twoProduct(difference.high, q.high);
  const V restLow = fma(difference.high, q.low, fma(difference.low + (x2.low - V(square[1])), q.high, rest.low));
  if constexpr (f == Y1) return fma(limited * x, p.high, (rest.high + restLow) / x);
  const auto first = twoProduct(limited, p.high), sum = twoSum(first.high, rest.high);
  return sum.high + (sum.low + (fma(limited, p.low, first.low) + restLow));
}

template <BesselFunction f, class T>
[[gnu::always_inline]] inline Vec<double> besselByRows(Vec<double> x) {
  using V = Vec<double>;
  constexpr auto& table = besselRows<f, T>;
  constexpr int columns = std::size(table) / 16;
  const auto row = toIntegers(fma(x, perPi<double>, besselPhase<f> - 0.5));
  const auto column = [&](int i) { return lookup(load(table + 16 * i), load(table + 16 * i + 8), row); };

  const V t = x - column(0) - column(1);
  V slope = column(columns - 1);
#pragma GCC unroll 20
  for (int i = columns - 2; i > 2; --i) slope = fma(slope, t, column(i));
  const V p = fma(slope, t, column(2));
  // What that sum loses shows in doubles, since p(0) is greater than p elsewhere.
  const V rest = std::is_same_v<T, double> ? fma(slope, t, column(2) - p) * t : V(0.0);
  return fma(t, p, f == J0 ? select(row == V::Bits(0), V(1.0), rest) : rest);
}

template <BesselFunction f, class T>
[[gnu::always_inline]] inline Vec<double> besselFarAway(Vec<double> x) {
  using V = Vec<double>;
  constexpr int order = f % 2, cosine = f < Y0 ? 8 : 0;
  // 1/√x: the estimate times (1 - e)^(-1/2)
  const V estimate = reciprocalRootEstimate(x), e = fnma(x * estimate, estimate, 1.0);
  const V root = fma(estimate * e, polynomial(e, 0x1p-1, 0x1.8p-2, 0x1.4p-2, 0x1.18p-2), estimate);
  const V inverse = root * root, v = inverse * inverse;

  Angle<double> angle = reduceLarge(x);
  const V more = inverse * polynomial(v, besselAngle<order, T>), high = angle.high + more;
  angle = {angle.step + (cosine - 4 * (2 * order + 1)), high, angle.low + (angle.high - high + more)};
  return root * polynomial(v, besselSize<order, T>) * sineCosine(angle).sine;
}
}  // namespace detail

template <BesselFunction f, class T>
[[gnu::always_inline]] inline Vec<double> bessel(Vec<double> x) {
  using V = Vec<double>;
  constexpr double firstRows[] = {0, 0, pi<double>[0], pi<double>[0] * 5 / 4}, firstRow = firstRows[f];
  constexpr double endOfRows = (16 - besselPhase<f>)*pi<double>[0];
  constexpr V::Mask all = 0xFF;
  const V::Mask isFar = notLess<Compare::Quiet>(x, endOfRows);
  const V::Mask isNear = f < Y0 ? 0 : less<Compare::Quiet>(x, firstRow);
  V r;
  if ((isNear | isFar) != all) [[likely]]
    r = detail::besselByRows<f, T>(x);
  if constexpr (f >= Y0)
    if (isNear != 0) r = select(isNear, detail::besselByLogarithm<f, T>(x), r);
  if (isFar != 0) r = select(isFar, detail::besselFarAway<f, T>(x), r);
  return r;
}

/// Results of Y of any order: r where x is positive and finite. They go by the bits of x, so subnormals aren't zeros.
template <class T>
[[gnu::always_inline]] inline Vec<T> besselOfSecondKind(Vec<T> x, Vec<T> r, Vec<T> atInfinity = T(0)) {
  using V = Vec<T>;
  const typename V::Mask ordinary = bits(x) - 1 < typename V::Bits(V::infinityBits - 1);
  if (ordinary == static_cast<typename V::Mask>(-1)) [[likely]]
    return r;
  const V none = std::numeric_limits<T>::quiet_NaN();
  const V special = select(isAny<PositiveInfinity>(x), atInfinity, select((bits(x) << 1) == 0, V(-INFINITY), none));
  return select(ordinary, r, select(isAny<NotANumber>(x), x, special));
}
}  // namespace vm
