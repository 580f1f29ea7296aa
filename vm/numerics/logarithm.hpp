#pragma once

#include <cmath>

#include "logarithm.inc"
#include "simd/pairs.hpp"
#include "simd/polynomial.hpp"
#include "vm/frame/dispatch.hpp"
#include "vm/frame/error_report.hpp"
#include "vm/frame/vectors.hpp"

/// Logarithms of x + lost, `lost` being what x lost in rounding. Whoever has an exact x leaves it out.
namespace vm {

/// log x = k log 2 - log c + log(1 + r + rest): c is close to the reciprocal of x's significand and has so few bits
/// that r is exact and small. `index` names c in the tables.
template <class T, class Rest>
struct Reduced {
  Vec<T> k, r;
  Rest rest;
  typename Vec<T>::Bits index;
};

/// c, in [1, 2], has `Places` bits behind the point, and `index` is c - 1 in units of the last one. Tables have
/// log(2/c). `more` is added to k.
template <int Places, class Lost = Nothing, class More = Nothing>
[[gnu::always_inline]] inline Reduced<float, Lost> reduced(Vec<float> x, Lost lost = {}, More more = {}) {
  using V = Vec<float>;
  const V m = significandOfPositive<_MM_MANT_NORM_p5_1>(x), c = integral<nearestEven, Places>(reciprocalEstimate(m));
  const V e = exponent(x);
  // A tiny `lost` would lose its last bit if it were halved first.
  return {e - exponent(c) + more, fms(m, c, 1.0f), scale(c * lost, V(-1) - e), bits(c) >> (23 - Places)};
}

/// c, in [1/2, 1], has `Places` bits behind the point, and `index` is c - 1/2 in units of the last one. Where c < 3/4,
/// k is one more and the tables have -log 2c: so near x = 1 both vanish and nothing cancels.
template <int Places, class Lost = Nothing, class More = Nothing>
[[gnu::always_inline]] inline Reduced<double, Lost> reduced(Vec<double> x, Lost lost = {}, More more = {}) {
  using V = Vec<double>;
  const V m = significandOfPositive<_MM_MANT_NORM_1_2>(x), c = integral<nearestEven, Places>(reciprocalEstimate(m));
  const V e = exponent(x);
  constexpr std::uint64_t half = 1ull << 51;  // added to c, it makes -1 the exponent below 3/4 and 0 from there on
  return {e - exponent(V(bits(c) + V::Bits(half))) + more, fms(m, c, 1.0), scale(c * lost, -e),
          bits(c) >> (53 - Places)};
}

/// ln(x + lost) + more ln 2 in two parts, still to be added, and a sum on the way there. That one isn't finite where
/// there is no finite logarithm, and is a NaN for NaNs and negative numbers alone.
struct LogarithmInParts {
  Pair<Vec<double>> value;
  Vec<double> sum;
};
template <class... Rest>
[[gnu::always_inline]] inline LogarithmInParts lnInParts(Vec<double> x, Rest... lostAndMore) {
  using V = Vec<double>;
  constexpr double ln2High = 0x1.62e42fefap-1, ln2Low = 0x1.cf79abc9ep-40;
  const auto [k, r, rest, index] = reduced<4>(x, lostAndMore...);
  const V s = r + rest;
  const V p = polynomial(s, -0x1.0000000000008p-1, 0x1.555555555558p-2, -0x1.ffffffffda662p-3, 0x1.9999999959ea2p-3,
                         -0x1.55555626f41e5p-3, 0x1.24924a36e51ffp-3, -0x1.fffc466af551dp-4, 0x1.c718497bdd31fp-4,
                         -0x1.9d4d94c6a34bdp-4, 0x1.7811843796acap-4);
  const V high = fma(k, ln2High, lookup(lnHigh<double, 8>, index)),
          low = fma(k, ln2Low, lookup(lnLow<double, 8>, index));
  const V sum = high + s, lost = s - (sum - high);
  return {{sum, fma(p, s * s, lost) + (low + (rest - (s - r)))}, high + r};
}

/// The same with the parts added.
struct TracedLogarithm {
  Vec<double> value, sum;
};
template <Accuracy A, class... Rest>
[[gnu::always_inline]] inline TracedLogarithm tracedLn(Vec<double> x, Rest... lostAndMore) {
  using V = Vec<double>;
  if constexpr (A == HA) {
    const auto [value, sum] = lnInParts(x, lostAndMore...);
    return {value.high + value.low, sum};
  } else {
    const auto [k, r, rest, index] = reduced<4>(x, lostAndMore...);
    const V s = r + rest;
    V p;
    if constexpr (A == LA)
      p = polynomial(s, -0x1.0000000000007p-1, 0x1.555555554c04ap-2, -0x1.ffffffffdc42cp-3, 0x1.99999a2dfbb47p-3,
                     -0x1.5555562046f41p-3, 0x1.2490abaa89cdep-3, -0x1.fffc5826cf903p-4, 0x1.cac8227f9f69ep-4,
                     -0x1.9d45bafa806c9p-4);
    else
      p = polynomial(s, -0x1.00000006661efp-1, 0x1.555502024aab1p-2, -0x1.ffff289b15435p-3, 0x1.9b53be7ead47dp-3,
                     -0x1.570fad80a4b64p-3);
    // Next to 1 the table's value and r cancel, without an error.
    const V sum = fma(k, 0x1.62e42fefa39efp-1, lookup(lnNearest<double, 8>, index)) + r;
    return {fma(p, s * s, sum) + rest, sum};
  }
}

// log(1 + r) = r (row 0 + row 1 r + …). Column j is for 1 + r from 1 + j/16 on, columns 8 to 15 for half of that.
alignas(64) inline constexpr float lnCubic[3][16] = {
    {0x1p+0f, 0x1.ffec1ep-1f, 0x1.ffaab4p-1f, 0x1.ff2ec4p-1f, 0x1.fe73c2p-1f, 0x1.fd79ecp-1f, 0x1.fc4438p-1f,
     0x1.fad70cp-1f, 0x1.018d2ep+0f, 0x1.00eafep+0f, 0x1.0081cp+0f, 0x1.0040e4p+0f, 0x1.001be2p+0f, 0x1.000938p+0f,
     0x1.0001bep+0f, 0x1p+0f},
    {-0x1.ff7b3ep-2f, -0x1.fa9916p-2f, -0x1.f26822p-2f, -0x1.e80e9cp-2f, -0x1.dc58e8p-2f, -0x1.cfd5f2p-2f,
     -0x1.c2ea02p-2f, -0x1.b5db76p-2f, -0x1.b57f32p-2f, -0x1.cc9fa6p-2f, -0x1.de2034p-2f, -0x1.eb1036p-2f,
     -0x1.f448c8p-2f, -0x1.fa78bep-2f, -0x1.fe2d94p-2f, -0x1.ffda72p-2f},
    {0x1.3eb40ep-2f, 0x1.170d1cp-2f, 0x1.ec1cc4p-3f, 0x1.b4ab5p-3f, 0x1.85ae9ep-3f, 0x1.5d8c74p-3f, 0x1.3b065ap-3f,
     0x1.1d2232p-3f, 0x1.361edp-1f, 0x1.1bba2ap-1f, 0x1.046d96p-1f, 0x1.df883ep-2f, 0x1.babaep-2f, 0x1.99d34p-2f,
     0x1.7c4bf4p-2f, 0x1.61b4ecp-2f},
};
alignas(64) inline constexpr float lnQuartic[4][16] = {
    {0x1p+0f, 0x1.fffeaap-1f, 0x1.fff6c8p-1f, 0x1.ffe1b6p-1f, 0x1.ffb978p-1f, 0x1.ff796ap-1f, 0x1.ff1e58p-1f,
     0x1.fea658p-1f, 0x1.ff4112p-1f, 0x1.ffa1b8p-1f, 0x1.ffd588p-1f, 0x1.ffef3ap-1f, 0x1.fffa98p-1f, 0x1.fffec4p-1f,
     0x1.ffffdep-1f, 0x1p+0f},
    {-0x1.fffd26p-2f, -0x1.ff8516p-2f, -0x1.fe0ee6p-2f, -0x1.fb6ed6p-2f, -0x1.f7a9f6p-2f, -0x1.f2dc4p-2f,
     -0x1.ed2ac2p-2f, -0x1.e6bc52p-2f, -0x1.0c1e5p-1f, -0x1.06f58cp-1f, -0x1.03bc44p-1f, -0x1.01d1b4p-1f,
     -0x1.00c34p-1f, -0x1.003f48p-1f, -0x1.000be2p-1f, -0x1.000036p-1f},
    {0x1.546d76p-2f, 0x1.4d1672p-2f, 0x1.416806p-2f, 0x1.3362f2p-2f, 0x1.24490ep-2f, 0x1.14e3cp-2f, 0x1.05af8cp-2f,
     0x1.edeeecp-3f, 0x1.8d09fcp-3f, 0x1.eb1e7ap-3f, 0x1.17d52ap-2f, 0x1.304262p-2f, 0x1.411188p-2f, 0x1.4bf91ap-2f,
     0x1.524c16p-2f, 0x1.5511f4p-2f},
    {-0x1.d063dep-3f, -0x1.80811cp-3f, -0x1.419c4ap-3f, -0x1.0f768ap-3f, -0x1.ce0ae2p-4f, -0x1.8c23e2p-4f,
     -0x1.55f10cp-4f, -0x1.28fcfp-4f, -0x1.2bdd1ap-1f, -0x1.0817aep-1f, -0x1.d362e4p-2f, -0x1.9f67eep-2f,
     -0x1.72b756p-2f, -0x1.4c1826p-2f, -0x1.2a8df6p-2f, -0x1.0d4bcp-2f},
};
/// log x = k log 2 + r p(r) with 1 + r in [3/4, 3/2), sixteen intervals of it having a polynomial each.
struct ByIntervals {
  Vec<float> k, r, p;
};
template <int degree, class Lost = Nothing, class More = Nothing>
[[gnu::always_inline]] inline ByIntervals byIntervals(Vec<float> x, const float (&coefficients)[degree][16],
                                                      Lost lost = {}, More more = {}) {
  using V = Vec<float>;
  const V m = significandOfPositive<_MM_MANT_NORM_p75_1p5>(x), k = exponent(x) - exponent(m);
  const V r = m - V(1) + scale(lost, -k);
  const auto c = [&](int i) { return lookup(coefficients[i], bits(m) >> 19); };
  V p = c(degree - 1);
#pragma GCC unroll 4
  for (int i = degree - 2; i >= 0; --i) p = fma(p, r, c(i));
  return {k + more, r, p};
}

/// ln(x + lost) + more ln 2
template <Accuracy A, class... Rest>
[[gnu::always_inline]] inline Vec<double> ln(Vec<double> x, Rest... lostAndMore) {
  return tracedLn<A>(x, lostAndMore...).value;
}
template <Accuracy A, class... Rest>
[[gnu::always_inline]] inline Vec<float> ln(Vec<float> x, Rest... lostAndMore) {
  using V = Vec<float>;
  if constexpr (A == HA) {
    constexpr float ln2High = 0x1.62e4p-1f, ln2Low = 0x1.7f7d1cp-20f;
    const auto [k, r, rest, index] = reduced<4>(x, lostAndMore...);
    const V high = fma(k, ln2High, lookup(lnHigh<float, 16>, index)),
            low = fma(k, ln2Low, lookup(lnLow<float, 16>, index));
    const V s = r + rest, p = fma(polynomial(s, lnRest), s, -0.5f), sum = high + s;
    return sum + (fma(p, s * s, low + (rest - (s - r))) + (s - (sum - high)));
  } else {
    const auto [k, r, p] =
        A == LA ? byIntervals(x, lnQuartic, lostAndMore...) : byIntervals(x, lnCubic, lostAndMore...);
    return fma(p, r, k * V(0x1.62e43p-1f));
  }
}

/// 1 + x and what that loses in rounding.
template <class T>
[[gnu::always_inline]] inline Pair<Vec<T>> onePlus(Vec<T> x) {
  const Vec<T> one = T(1), sum = one + x;
  return {sum, min(one, x) - (sum - max(one, x))};
}

/// Kinds of numbers without a finite logarithm.
inline constexpr int withoutLogarithm = Zero | Infinity | NegativeFinite;

/// A logarithm's result and status for such numbers and NaN. Subnormals are zeros where the thread
/// flushes them.
template <class T>
int logarithmOfSpecial(T x, T& y) {
  if (x == 0) {
    y = -INFINITY;
    return TupStatusSingularity;
  }
  if (std::isless(x, T(0))) {
    y = NAN;
    return TupStatusDomain;
  }
  y = x * x;
  return TupStatusOk;
}
}  // namespace vm
