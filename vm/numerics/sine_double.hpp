#pragma once

#include "sine_double.inc"
#include "vm/numerics/polynomial.hpp"
#include "vm/numerics/two_over_pi.hpp"

/// Sine and cosine in double precision, for the kernels that give one of them and for those that give both: what a
/// kernel doesn't use is not computed.
namespace vm {

inline constexpr double integers = 0x1.8p52;  // a sum with this is a whole number, in its low bits too
inline constexpr double perPi = 0x1.45f306dc9c883p-2;
inline constexpr double pi[] = {0x1.921fb54442d18p1, 0x1.1a62633145c06p-53, 0x1.c1cd129024e09p-106};

/// Up to here, just above 10^14, sines and cosines take away a multiple of pi in these parts. The quotient is still
/// good enough then, and the first difference is exact.
inline constexpr double largestByParts = 0x1.8p46;

/// x in steps of pi/16. Without a rest, `high` is as good as one number can be.
template <bool withRest>
Angle<double> reduceBySixteenths(Vec<double> x) {
  using V = Vec<double>;
  const V t = fma(x, 16 * perPi, integers), n = t - V(integers);
  const V first = fnma(n, pi[0] / 16, x);
  if constexpr (!withRest) return {bits(t), fnma(n, pi[2] / 16, fnma(n, pi[1] / 16, first)), {}};
  const V second = n * (pi[1] / 16), secondLow = fms(n, pi[1] / 16, second), r = first - second;
  return {bits(t), r, first - r - second - fma(n, pi[2] / 16, secondLow)};
}

struct SineCosine {
  Vec<double> sine, cosine;
};

/// With s and c for the sine and the cosine of the nearest multiple of pi/16, sin r = r + r^3 p and cos r = 1 + r^2 q:
///     sin x = s + c r + (r^2 (s q + c r p) + …),   cos x = c - s r + (r^2 (c q - s r p) + …).
/// The sum of the first two terms is carried with its rounding error. The sine of -0 is 0.
inline SineCosine sineCosine(const Angle<double>& x) {
  using V = Vec<double>;
  const auto find = [&](const double* table) { return lookup(load(table), load(table + V::count), x.step); };
  const V s = find(sine16), c = find(cosine16), cLow = find(sineCosineLow16), sLow(bits(cLow) << 32);
  const V r = x.high, r2 = r * r;
  const V p =
      polynomial(r2, -0x1.5555555555555p-3, 0x1.111111110e99dp-7, -0x1.a01a00ed01edep-13, 0x1.71c97d22a73ddp-19);
  const V q =
      polynomial(r2, -0x1.ffffffffffffcp-2, 0x1.555555554e8d6p-5, -0x1.6c16c075d73f8p-10, 0x1.9ffd7d9d749bcp-16);

  const V sine = fma(c, r, s), cosine = fnma(s, r, c);
  const V sineError = fma(cLow, r, fms(c, r, sine - s)), cosineError = fma(sLow, r, fms(s, r, c - cosine));
  const V sineRest = fma(fma(p, c * r, s * q), r2, sineError + fma(cosine, x.low, sLow));
  const V cosineRest = fma(fnma(p, s * r, c * q), r2, fnma(sine, x.low, cLow) - cosineError);
  const V sign = signOf(V(x.step << 59));  // an odd number of half turns changes both
  return {(sine + sineRest) ^ sign, (cosine + cosineRest) ^ sign};
}

/// sin r for |r| <= pi/2, by a polynomial of degree 15. Its last places matter too little to take them from all of r.
inline Vec<double> sineByDegree15(Vec<double> r, Vec<double> r2) {
  const Vec<double> p =
      polynomial(r2, -0x1.55555555554a7p-3, 0x1.111111110a4a8p-7, -0x1.a01a019a5b87bp-13, 0x1.71de38030feap-19,
                 -0x1.ae63546002231p-26, 0x1.60e6857a2f22p-33, -0x1.9f0d60811aac8p-41);
  return fma(r2 * r, p, r);
}
}  // namespace vm
