#pragma once

#include <bit>
#include <cmath>
#include <cstdint>

#include "exp2.inc"
#include "simd/pairs.hpp"
#include "simd/polynomial.hpp"
#include "vm/frame/dispatch.hpp"
#include "vm/frame/error_report.hpp"
#include "vm/frame/vectors.hpp"

namespace vm {

/// 2^k power (1 + part), 1 <= power < 2. Of k only the whole part counts.
template <class V>
struct PowerOfTwo {
  using T = typename V::Element;
  V power, part, k;

  /// For ordinary results.
  V value() const { return scale(fma(part, power, power), k); }

  /// For subnormal ones, rounded but once: the upper part of `power` is exact at the scale of the result.
  V subnormalValue() const {
    constexpr T lastPlace = V::count == 16 ? -149 : -1074, integers = V::count == 16 ? 0x1.8p23 : 0x1.8p52;
    const V places = scale(V(integers), min(lastPlace - integral<down>(k), T(60))), upper = power + places - places;
    return scale(upper, k) + scale(fma(part, power, power - upper), k);
  }
};

/// b^x = 2^k b^r with k a multiple of 1/n.
template <class T, int n>
struct Steps {
  using V = Vec<T>;
  V k, r;
  V rest;                  // what r lost in rounding
  V coarse;                // r without the lower part of k log_b 2, for the least accuracy
  typename V::Bits index;  // its low bits are those of k behind the point

  /// 2^k without its exponent, and what is missing from it as a fraction of it.
  V power() const { return lookup(exp2High<T, n>, index); }
  V missing() const { return lookup(exp2Low<T, n>, index); }
  /// b^x, p being (b^r - 1) / r.
  PowerOfTwo<V> times(V p) const { return {power(), fma(p, r, missing()), k}; }
};

/// The logarithm of 2 to some base.
template <class T>
struct LogarithmOf2 {
  T reciprocal, high, low;
};
template <class T>
inline constexpr LogarithmOf2<T> ln2;
template <>
inline constexpr LogarithmOf2<float> ln2<float> = {0x1.715476p0f, 0x1.62e43p-1f, -0x1.05c61p-29f};
template <>
inline constexpr LogarithmOf2<double> ln2<double> = {0x1.71547652b82fep0, 0x1.62e42fefa39efp-1, 0x1.abc9e3b39803fp-56};

/// For b^(x + low): k is the multiple of 1/n nearest to x / log_b 2, or with `towardZero` the one below, so that r
/// isn't negative.
template <int n, int Direction = nearestEven, class T, class Low = Nothing>
[[gnu::always_inline]] inline Steps<T, n> steps(Vec<T> x, const LogarithmOf2<T>& log2, Low low = {}) {
  using V = Vec<T>;
  // A sum with this has as many bits behind the point as k.
  static constexpr T fractions = (V::count == 16 ? T(0x1.8p23) : T(0x1.8p52)) / n;
  const V t = fma<Direction>(x, log2.reciprocal, fractions), k = t - V(fractions);
  const V coarse = fnma(k, log2.high, x), r = fnma(k, log2.low, coarse) + low;
  return {k, r, fnma(k, log2.low, coarse - r) + low, coarse, bits(t)};
}

/// (e^r - 1) / r for 0 <= r < ln2 / 8
inline Vec<double> exponentialSlope(Vec<double> r) {
  return polynomial(r, 0x1.000000000001p0, 0x1.fffffffffc27cp-2, 0x1.555555581ecfp-3, 0x1.5555535a28874p-5,
                    0x1.1111d488f67bep-7, 0x1.6bc377afab2ep-10, 0x1.b28056ea3d8b9p-13);
}

/// e^(x + low) for ordinary results.
template <Accuracy A, class Low = Nothing>
[[gnu::always_inline]] inline Vec<double> exponential(Vec<double> x, Low low = {}) {
  const auto s = steps<8, towardZero>(x, ln2<double>, low);
  if constexpr (A == EP) {
    const auto p =
        polynomial(s.coarse, 0x1.fffffe7109a3p-1, 0x1.000090ee70bf8p-1, 0x1.550bf0b8c5804p-3, 0x1.646ae66c82c5dp-5);
    return scale(fma(s.power() * s.coarse, p, s.power()), s.k);
  } else {
    const auto p = exponentialSlope(s.r);
    if constexpr (A == HA) return s.times(p).value();
    return scale(fma(s.power() * s.r, p, s.power()), s.k);
  }
}
template <Accuracy A, class Low = Nothing>
[[gnu::always_inline]] inline Vec<float> exponential(Vec<float> x, Low low = {}) {
  constexpr float slope = 0x1.05986ep0f;  // e^r is close to 1 + slope r
  constexpr float c0 = 0x1.fff44ep-2f, c1 = 0x1.5aefe2p-3f;
  const auto s = steps<16, towardZero>(x, ln2<float>, low);
  const Vec<float> power = scale(s.power(), s.k);
  if constexpr (A == EP) return fma(s.coarse, slope, 1.0f) * power;
  const Vec<float> first = A == HA ? s.missing() + s.r : s.r;
  return fma(power, fma(fma(s.r, c1, c0), s.r * s.r, first), power);
}

/// (e^r - 1 - r) / r² for |r| <= ln2/16, of singles up to half of that.
template <Accuracy A>
[[gnu::always_inline]] inline Vec<double> exponentialRemainder(Vec<double> r) {
  constexpr int coefficients = A == HA ? 7 : A == LA ? 6 : 4;
  return polynomial(r, exponentialRest<double, coefficients>);
}
template <Accuracy A>
[[gnu::always_inline]] inline Vec<float> exponentialRemainder(Vec<float> r) {
  if constexpr (A == EP) return 0x1.00029p-1f;
  return polynomial(r, 0.5f, 0x1.555d88p-3f, 0x1.555d88p-5f);
}

template <class T>
struct ExponentialInParts {
  Pair<Vec<T>> value;  // still to be added
  Vec<T> k;            // and to be multiplied by 2^floor(k)
};

/// e^(x + low) for those who multiply it.
template <class T, class Low = Nothing>
[[gnu::always_inline]] inline ExponentialInParts<T> exponentialInParts(Vec<T> x, Low low = {}) {
  constexpr int fractions = sizeof(T) == sizeof(float) ? 16 : 8;
  const auto s = steps<fractions>(x, ln2<T>, low);
  const Vec<T> power = s.power(), more = fma(s.r * s.r, exponentialRemainder<HA>(s.r), s.missing() + s.rest) + s.r;
  return {{power, power * more}, s.k};
}

/// 2^(y + low). y + low = k + r with k a multiple of 1/n and 0 <= r < 1/n; the fraction of 2^k comes from a table,
/// 2^r - 1 from a polynomial.
template <Accuracy A, class T, class Low = Nothing>
[[gnu::always_inline]] inline PowerOfTwo<Vec<T>> exp2(Vec<T> y, Low low = {}) {
  using V = Vec<T>;
  constexpr bool single = V::count == 16;
  constexpr int n = single && A == HA ? 32 : 16;
  constexpr T fractions = (single ? 0x1.8p23 : 0x1.8p52) / n;  // a sum with this has as many bits behind the point as k
  const V t = fma<down>(y + low, T(1), fractions), k = t - V(fractions), r = (y - k) + low;
  V p;
  if constexpr (single && A == HA)
    p = polynomial(r, 0x1.62e432p-1f, 0x1.ebf5acp-3f, 0x1.cba51cp-5f);
  else if constexpr (single && A == LA)
    p = polynomial(r, 0x1.62e444p-1f, 0x1.ebe2d8p-3f, 0x1.d0a996p-5f);
  else if constexpr (single)
    p = polynomial(r, 0x1.62f98p-1f, 0x1.ec148p-3f);
  else if constexpr (A == EP)
    p = polynomial(r, 0x1.62e444056bf23p-1, 0x1.ebe2d518e7c49p-3, 0x1.d0a9942a3d753p-5);
  else
    p = polynomial(r, 0x1.62e42fefa398bp-1, 0x1.ebfbdff84554dp-3, 0x1.c6b08d4ad8eb9p-5, 0x1.3b2ad1b14ebaap-7,
                   0x1.5d7472783d279p-10, 0x1.4a1d7f58c2d59p-13);
  return {lookup(exp2High<T, n>, bits(t)), A == HA ? fma(p, r, lookup(exp2Low<T, n>, bits(t))) : p * r, k};
}

// The rest is scalar arithmetic, for the elements that vector code leaves.

/// 2^n for a normal result.
inline double power2(int n) { return std::bit_cast<double>(static_cast<std::uint64_t>(n + 1023) << 52); }

/// A power as (high + tail) 2^exponent, good to 0.5x ulp of a double: high is 2^(j/64), 1 <= high < 2.
struct Exponential {
  double high, tail;
  int exponent;

  /// Rounded once, subnormal results too.
  double value() const {
    if (exponent < -1080) return 0;
    const double sum = high + tail;
    if (exponent + (sum >= 1) > -1022) return sum * power2(exponent / 2) * power2(exponent - exponent / 2);
    // 60 binary orders higher nothing is lost yet. What leaves the subnormal range is an upper part that is exact there
    // and the rest, unless so few bits remain that a second rounding does no harm.
    const double power = power2(exponent + 60), a = high * power, b = tail * power, scaled = a + b;
    const double rounded = scaled * 0x1p-60;
    // Where subnormal numbers are flushed, the upper part alone could still be the smallest normal one.
    if (exponent <= -1033 || rounded == 0) return rounded;
    const double split = scaled * 0x1.8p32, upper = scaled + split - split;
    return upper * 0x1p-60 + (a - scaled + b + (scaled - upper)) * 0x1p-60;
  }
};

/// 2^(steps/64) e^r for whole steps and |r| <= ln2/128: a table of 64 pairs and a polynomial of degree 6.
inline Exponential exponential(double steps, double r) {
  constexpr double c3 = 0x1.55555555548f8p-3, c4 = 0x1.5555555558fccp-5, c5 = 0x1.111123aaf20d3p-7,
                   c6 = 0x1.6c16a1c2a3ffdp-10;
  const int n = static_cast<int>(steps), j = n & 63;
  const double p = r + ((((r * c6 + c5) * r + c4) * r + c3) * r + 0.5) * r * r;
  return {exp2High<double, 64>[j], exp2High<double, 64>[j] * (p + exp2Low<double, 64>[j]), (n - j) / 64};
}

/// For |x| < 2^51.
inline double nearestInteger(double x) { return x + 0x1.8p52 - 0x1.8p52; }

/// e^x for |x| < 2^16.
inline Exponential exponential(double x) {
  constexpr double perStep = 0x1.71547652b82fep+6;  // 64 / ln 2
  constexpr double stepHigh = 0x1.62e42fefap-7, stepLow = 0x1.cf79abc9e3b3ap-46;
  const double steps = nearestInteger(x * perStep);
  return exponential(steps, (x - steps * stepHigh) - steps * stepLow);
}

/// 2^(y + low)
inline Exponential exponentialOf2(double y, double low) {
  // Far outside the range any power does that is out of range.
  if (std::fabs(y) > 1080) return {1, 0, y > 0 ? 1080 : -1080};
  const double steps = nearestInteger((y + low) * 64);
  return exponential(steps, ((y - steps / 64) + low) * 0x1.62e42fefa39efp-1);
}

/// Where an exponential function leaves the range of its numbers.
template <class T>
struct ExponentialRange {
  T largest;   // greater x overflow
  T normal;    // smaller x give subnormal results
  T smallest;  // smaller x give zero

  /// Vector results: where the power of two is infinite or zero, they may be anything.
  template <class V>
  V bound(V x, V y) const {
    y = select(less<Compare::Quiet>(V(largest), x), T(INFINITY), y);
    return select(less<Compare::Quiet>(x, smallest), T(0), y);
  }

  /// One element and its status; `inside` is the function between the ends.
  template <class F>
  int finish(T x, T& y, F inside) const {
    if (x > largest) {
      y = INFINITY;
      return std::isinf(x) ? TupStatusOk : TupStatusOverflow;
    }
    if (x < smallest) {
      y = 0;
      return std::isinf(x) ? TupStatusOk : TupStatusUnderflow;
    }
    y = inside(x);
    return x < normal ? TupStatusUnderflow : TupStatusOk;
  }
};
}  // namespace vm
