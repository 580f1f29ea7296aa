#pragma once

#include "sine_double.inc"
#include "vm/numerics/polynomial.hpp"
#include "vm/numerics/rows.hpp"
#include "vm/numerics/two_over_pi.hpp"

/// Sine and cosine in double precision, for the kernels that give one of them and for those that give both: what a
/// kernel doesn't use is not computed.
namespace vm {

inline constexpr double integers = 0x1.8p52;  // a sum with this is a whole number, in its low bits too
inline constexpr double perPi = 0x1.45f306dc9c883p-2;
inline constexpr double pi[] = {0x1.921fb54442d18p1, 0x1.1a62633145c06p-53, 0x1.c1cd129024e09p-106};

struct SineCosine {
  Vec<double> sine, cosine;
};

/// Good to 0.51 ulp for |x| <= 2^24, but the sine of -0 is 0. x = n pi/16 + r + rest, and from the sine s and the
/// cosine c of n pi/16
///     sin x = s + c r + (s (cos r - 1) + c (sin r - r) + …),   cos x = c - s r + (…).
/// The sum of the first two terms is carried with its rounding error; s and c are a sum of two doubles.
inline SineCosine sineCosine(Vec<double> x) {
  using V = Vec<double>;
  constexpr double perStep = 0x1.45f306dc9c883p2;
  constexpr double step[] = {0x1.921fb54442d18p-3, 0x1.1a62633p-57, 0x1.45c06e0e68948p-89};  // pi/16

  const V t = fma(x, perStep, integers), n = t - V(integers);
  const V r0 = fnma(n, step[0], x), r1 = fnma(n, step[1], r0), r = fnma(n, step[2], r1);
  const V rest = fnma(n, step[1], r0 - r1) - fma(n, step[2], r - r1);

  const auto find = [&](const double* table) { return lookup(load(table), load(table + V::count), bits(t)); };
  const V s = find(sine16), c = find(cosine16), cLow = find(sineCosineLow16), sLow(bits(cLow) << 32);

  const V r2 = r * r;
  const V p =
      polynomial(r2, -0x1.5555555555555p-3, 0x1.111111110e99dp-7, -0x1.a01a00ed01edep-13, 0x1.71c97d22a73ddp-19);
  const V q =
      polynomial(r2, -0x1.ffffffffffffcp-2, 0x1.555555554e8d6p-5, -0x1.6c16c075d73f8p-10, 0x1.9ffd7d9d749bcp-16);
  const V sine = fma(c, r, s), cosine = fnma(s, r, c);
  const V sineError = fma(cLow, r, fms(c, r, sine - s)), cosineError = fma(sLow, r, fms(s, r, c - cosine));

  // An odd number of half turns changes both signs.
  const V sign = signOf(V(bits(t) << 59));
  return {(sine + fma(fma(p, c * r, s * q), r2, sineError + fma(cosine, rest, sLow))) ^ sign,
          (cosine + fma(fnma(p, s * r, c * q), r2, fnma(sine, rest, cLow) - cosineError)) ^ sign};
}

/// For |r| <= pi/2 with a relative error of 7e-9.
inline Vec<double> sineByDegree9(Vec<double> r) {
  const Vec<double> r2 = r * r;
  return fma(
      polynomial(r2, -0x1.55554ad3eaf1fp-3, 0x1.110ea968a0185p-7, -0x1.9f67d9395d587p-13, 0x1.5d4567512bbd5p-19) * r2,
      r, r);
}

/// The sine of an argument that was reduced to steps of pi/256, good to 0.51 ulp; a quarter turn further it is the
/// cosine. Because the leading part of the step's cosine is a power of two, its product with the remainder is exact.
inline Vec<double> sine(const Angle<double>& a, int quarterTurns = 0) {
  using V = Vec<double>;
  const auto [cTail, cPower, s, sLow] = rows(sineRows512, (a.step + V::Bits(128 * quarterTurns)) & V::Bits(511));

  const V r = a.high, r2 = r * r, c = cTail + cPower;
  const V p = polynomial(r2, -0x1.5555555554448p-3, 0x1.1110fabb3551cp-7) * r2 * r;
  const V q = polynomial(r2, -0.5, 0x1.5555555554ccfp-5, -0x1.6c16ab163b2d7p-10) * r2;
  const V leading = fma(r, cPower, s), sum = fma(cTail, r, leading);
  const V error = fma(cTail, r, leading - sum) + fma(r, cPower, s - leading);
  return sum + (fma(s, q, fma(c, p, error)) + fma(a.low, fnma(r, s, c), sLow));
}
}  // namespace vm
