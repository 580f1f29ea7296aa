#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "simd/pairs.hpp"
#include "simd/polynomial.hpp"
#include "vm/numerics/exponential.hpp"
#include "vm/numerics/logarithm.hpp"

/// a^b = 2^(b log2 a). The exponent multiplies the error of the logarithm as well, so that has two parts.
namespace vm {

/// log2(a + lost) + more, `lost` being for HA alone. The lower part may be as large as 2^-12 of the upper one. Where
/// there is no finite logarithm, the sum is infinite or a NaN.
template <Accuracy A, class T, class... Rest>
[[gnu::always_inline]] inline Pair<Vec<T>> log2InParts(Vec<T> a, Rest... lostAndMore) {
  using V = Vec<T>;
  constexpr bool single = V::count == 16;
  constexpr int places = single ? 5 : 6;
  const auto [k, r, rest, index] = reduced<places>(a, lostAndMore...);
  const V table = k + lookup(log2High<T, 32>, index), tableLow = lookup(log2Low<T, 32>, index);
  // Of r/ln 2 the sum holds t and loses e.
  constexpr T log2e = single ? 0x1.715476p0 : 0x1.71547652b82fep0;
  const V sum = fma(r, log2e, table), t = sum - table, e = fms(r, log2e, t);
  if constexpr (single && A != HA) {
    const V p = polynomial(r, 0x1.4ae198p-26f, -0x1.715476p-1f, 0x1.ec709ep-2f, -0x1.7167dap-2f, 0x1.278e0ap-2f);
    return {sum, fma(p, r, tableLow) + e};
  } else {
    // The next term of log2(1 + r) is -r/2 times the first one, and its sum too goes without a loss.
    const V half = r * T(0.5), high = fnma(half, t, sum);
    const V lost = fnma(half, e, e) - fms(half, t, sum - high);
    V p;
    if constexpr (single)
      p = polynomial(r, 0x1.4ae198p-26f, -0x1.5d100ep-28f, 0x1.ec709ep-2f, -0x1.7167dap-2f, 0x1.278e0ap-2f);
    else
      p = polynomial(r, 0x1.777df70b75d1p-56, -0x1.778d9c7190437p-57, 0x1.ec709dc3a03fdp-2, -0x1.71547652b82fcp-2,
                     0x1.2776c50effbdep-2, -0x1.ec709dc3b71a1p-3, 0x1.a617607e55815p-3, -0x1.715473528efc1p-3,
                     0x1.4873cf87141d1p-3, -0x1.27a394386376fp-3);
    return {high, fma(p, r, tableLow) + lost + fnma(r, log2e, V(log2e)) * rest};
  }
}

/// The same in one part.
template <class T>
[[gnu::always_inline]] inline Vec<T> log2ForEP(Vec<T> a) {
  constexpr bool single = Vec<T>::count == 16;
  constexpr int places = single ? 4 : 5;
  const auto [k, r, rest, index] = reduced<places>(a);
  Vec<T> p;
  if constexpr (single)
    p = polynomial(r, 0x1.715476p0f, -0x1.715472p-1f, 0x1.ecbad2p-2f, -0x1.71b13cp-2f);
  else
    p = polynomial(r, 0x1.71547652b82f4p0, -0x1.71547652e11ecp-1, 0x1.ec709dc4a43c9p-2, -0x1.71546c21a4d6p-2,
                   0x1.2776b43a8c495p-2, -0x1.ed12fe625de19p-3, 0x1.a6d10104c2777p-3);
  return fma(p, r, k + lookup(log2Nearest<T, 16>, index));
}

/// b log2 a in two parts, for EP in one. An infinite product would end in a NaN, whose comparison raises a flag;
/// rounded toward zero, none is.
template <Accuracy A, class T>
[[gnu::always_inline]] inline auto exponentOfPower(Vec<T> a, Vec<T> b) {
  using V = Vec<T>;
  if constexpr (A == EP) {
    return Pair<V, Nothing>{fma<towardZero>(log2ForEP(a), b, T(0)), {}};
  } else {
    const auto [log, low] = log2InParts<A>(a);
    const V high = fma<towardZero>(log, b, T(0));
    return Pair<V>{high, fma<towardZero>(low, b, fms<towardZero>(log, b, high))};
  }
}

/// a^b for positive a; returns the lanes in which it isn't an ordinary number, whatever the reason.
template <Accuracy A, Compare C = Compare::Signalling, class T>
[[gnu::always_inline]] inline typename Vec<T>::Mask power(Vec<T> a, Vec<T> b, Vec<T>& y) {
  constexpr T normal = Vec<T>::count == 16 ? 126 : 1022;  // smaller |b log2 a| give normal results
  const auto [high, low] = exponentOfPower<A>(a, b);
  y = exp2<A>(high, low).value();
  return notLess<C>(abs(high + low), normal);
}

/// The lanes with an odd whole number; `whole` are those with any whole number.
template <class T>
inline typename Vec<T>::Mask oddNumbers(Vec<T> x, typename Vec<T>::Mask& whole) {
  const auto isWhole = [](Vec<T> x) { return equal(integral<nearestEven>(x), x); };
  whole = isWhole(x);
  return whole & ~isWhole(x * T(0.5));
}

/// Leaves the flags of a result that is too small.
inline void raiseUnderflow() {
  constexpr unsigned flags = _MM_EXCEPT_UNDERFLOW | _MM_EXCEPT_INEXACT;
  if (const unsigned control = _mm_getcsr(); (control & flags) != flags) _mm_setcsr(control | flags);
}

/// What power() leaves and vectors can still do: whole powers of negative numbers, positive ones of zeros, and results
/// that are subnormal or 0. Returns the rest of the special lanes.
template <Accuracy A, class T>
[[gnu::noinline]] typename Vec<T>::Mask settlePower(Vec<T> a, Vec<T> b, Vec<T>& y, typename Vec<T>::Mask special) {
  using V = Vec<T>;
  constexpr T normal = std::numeric_limits<T>::min(), orderOfNormal = V::count == 16 ? -126 : -1022;
  constexpr auto quiet = Compare::Quiet;
  typename V::Mask whole;
  const V sign = select(oddNumbers(b, whole), signOf(a), T(0));
  const auto [high, low] = exponentOfPower<A>(abs(a), b);
  const auto power = exp2<A>(high, low);
  V size = power.value();
  if (const auto small = less<quiet>(high + low, orderOfNormal); small != 0)
    size = select(small, power.subnormalValue(), size);
  // Far outside the range the polynomial may have any sign; an infinity is for the caller to look into.
  size = abs(size);
  const auto settled = special & less<quiet>(size, T(INFINITY)) & (whole | ~isAny<NegativeFinite>(a));
  const auto zero = special & isAny<Zero>(a) & less<quiet>(T(0), b);
  if ((settled & less<quiet>(size, normal)) != 0) raiseUnderflow();
  y = select(settled, size | sign, select(zero, sign, y));
  return special & ~(settled | zero);
}

/// a^b for any two numbers, as ISO C has it, and its status. A pole is outside the domain; results count as too small
/// below 2^-136, or 2^-1032 for doubles.
template <class T>
int power(T a, T b, T& y) {
  const bool whole = std::nearbyint(b) == b, odd = whole && std::nearbyint(b / 2) != b / 2;
  const T sign = std::signbit(a) && odd ? -1 : 1, size = std::fabs(a);
  if (a == 1 || b == 0) {
    y = 1;
  } else if (std::isnan(a) || std::isnan(b)) {
    y = a + b;
  } else if (a == 0) {
    y = b < 0 ? sign / size : sign * 0;
    return b < 0 ? TupStatusDomain : TupStatusOk;
  } else if (std::isinf(a) || std::isinf(b)) {
    y = size == 1 ? 1 : (size > 1) == (b > 0) ? sign * T(INFINITY) : sign * 0;
  } else if (a < 0 && !whole) {
    y = T(0) / T(0);
    return TupStatusDomain;
  } else {
    const auto [high, low] = log2InParts<HA>(Vec<double>(size));
    // Where a greater exponent would end in a NaN, this one is large enough.
    const double log = high.v[0], power = std::clamp<double>(b, -0x1p80, 0x1p80), exponent = log * power;
    const double rest = simd::fma(low.v[0], power, fms(log, power, exponent));
    y = sign * static_cast<T>(exponentialOf2(exponent, rest).value());
    if (std::isinf(y)) return TupStatusOverflow;
    if (exponent + rest < (sizeof y == 4 ? -136 : -1032)) return TupStatusUnderflow;
  }
  return TupStatusOk;
}
}  // namespace vm
