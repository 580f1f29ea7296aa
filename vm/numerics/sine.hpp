#pragma once

#include "simd/pairs.hpp"
#include "simd/polynomial.hpp"
#include "sine.inc"
#include "vm/numerics/angle.hpp"

/// Sine and cosine, for the kernels that give one of them and for those that give both: what a kernel doesn't use is
/// not computed.
namespace vm {

enum Wave { Sine, Cosine };

/// Up to here the quotient is good enough to take away a multiple of pi in parts; for doubles that is just above 10^14.
template <class T>
inline constexpr T largestByParts = Vec<T>::count == 16 ? 0x1p19 : 0x1.8p46;

/// x in steps of pi/16 for kernels whose own reduction ends below that limit: by parts up to there, beyond by turns.
template <class T>
[[gnu::always_inline]] inline Angle<T> reduceLarge(Vec<T> x) {
  const Angle<T> parts = reduceByParts<16, true>(x);
  const typename Vec<T>::Mask huge = ~lessEqual<Compare::Quiet>(abs(x), Vec<T>(largestByParts<T>));
  if (huge == 0) return parts;
  const Angle<T> turns = reduceByTurns<32, true>(x);
  return {select(huge, turns.step, parts.step), select(huge, turns.high, parts.high),
          select(huge, turns.low, parts.low)};
}

template <class T>
struct SineCosine {
  Vec<T> sine, cosine;
};
template <class T>
struct SineCosineInParts {
  Pair<Vec<T>> sine, cosine;
  Vec<T> sign;  // of both, still to be applied
};

/// x in steps of pi/16. With s and c for the sine and the cosine of the nearest step, sin r = r + r^3 p and
/// cos r = 1 + r^2 q:
///     sin x = s + c r + (r^2 (s q + c r p) + …),   cos x = c - s r + (r^2 (c q - s r p) + …).
/// The sum of the first two terms is carried with its rounding error, and the last addition left open.
template <class T>
[[gnu::always_inline]] inline SineCosineInParts<T> sineCosineInParts(const Angle<T>& x) {
  using V = Vec<T>;
  constexpr int bitsOfT = 8 * sizeof(T);
  const auto find = [&](const T* table) {
    if constexpr (V::count == 16)
      return lookup(load(table), x.step);
    else
      return lookup(load(table), load(table + V::count), x.step);
  };
  const V s = find(sine16<T>), c = find(cosine16<T>);
  const V cLow = find(sineCosineLow16<T>), sLow(bits(cLow) << bitsOfT / 2);
  const V r = x.high, r2 = r * r;
  const V p = polynomial(r2, sineOfRest<T, 16>), q = polynomial(r2, cosineOfRest<T, 16>);

  const V sine = fma(c, r, s), cosine = fnma(s, r, c);
  const V sineError = fma(cLow, r, fms(c, r, sine - s)), cosineError = fma(sLow, r, fms(s, r, c - cosine));
  const V sineRest = fma(fma(p, c * r, s * q), r2, sineError + fma(cosine, x.low, sLow));
  const V cosineRest = fma(fnma(p, s * r, c * q), r2, fnma(sine, x.low, cLow) - cosineError);
  return {{sine, sineRest}, {cosine, cosineRest}, signOf(V(x.step << (bitsOfT - 5)))};
}

/// The sine of -0 is 0.
template <class T>
[[gnu::always_inline]] inline SineCosine<T> sineCosine(const Angle<T>& x) {
  const auto [sine, cosine, sign] = sineCosineInParts(x);
  return {(sine.high + sine.low) ^ sign, (cosine.high + cosine.low) ^ sign};
}

/// sin r for |r| <= pi/2, by a polynomial of degree 15, a fit with a relative error of 2e-16. Its last places matter
/// too little to take them from all of r.
inline Vec<double> sineByDegree15(Vec<double> r, Vec<double> r2) {
  const Vec<double> p =
      polynomial(r2, -0x1.55555555554a7p-3, 0x1.111111110a4a8p-7, -0x1.a01a019a5b87bp-13, 0x1.71de38030feap-19,
                 -0x1.ae63546002231p-26, 0x1.60e6857a2f22p-33, -0x1.9f0d60811aac8p-41);
  return fma(r2 * r, p, r);
}

/// The same with a relative error of 7e-9.
inline Vec<double> sineByDegree9(Vec<double> r) {
  const Vec<double> r2 = r * r;
  const Vec<double> p =
      polynomial(r2, -0x1.55554ad3eaf1fp-3, 0x1.110ea968a0185p-7, -0x1.9f67d9395d587p-13, 0x1.5d4567512bbd5p-19);
  return fma(p * r2, r, r);
}
}  // namespace vm
