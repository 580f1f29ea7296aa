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

/// x in steps of pi/16, for |x| <= 2^24: the middle part of pi/16 is so short that its products are exact.
inline Angle<double> reduceBySixteenths(Vec<double> x) {
  using V = Vec<double>;
  constexpr double perStep = 0x1.45f306dc9c883p2;
  constexpr double step[] = {0x1.921fb54442d18p-3, 0x1.1a62633p-57, 0x1.45c06e0e68948p-89};
  const V t = fma(x, perStep, integers), n = t - V(integers);
  const V r0 = fnma(n, step[0], x), r1 = fnma(n, step[1], r0), r = fnma(n, step[2], r1);
  return {bits(t), r, fnma(n, step[1], r0 - r1) - fma(n, step[2], r - r1)};
}

struct SineCosine {
  Vec<double> sine, cosine;
};

/// Sine and cosine of a node, each as a sum of two doubles.
struct Node {
  Vec<double> s, sLow, c, cLow;
};

/// At a distance of r + rest from the node, where sin r = r + r^3 p and cos r = 1 + r^2 q:
///     sin x = s + c r + (r^2 (s q + c r p) + …),   cos x = c - s r + (r^2 (c q - s r p) + …).
/// The sum of the first two terms is carried with its rounding error.
inline SineCosine sineCosineNear(const Node& node, Vec<double> r, Vec<double> rest, Vec<double> p, Vec<double> q) {
  using V = Vec<double>;
  const auto& [s, sLow, c, cLow] = node;
  const V r2 = r * r, sine = fma(c, r, s), cosine = fnma(s, r, c);
  const V sineError = fma(cLow, r, fms(c, r, sine - s)), cosineError = fma(sLow, r, fms(s, r, c - cosine));
  return {sine + fma(fma(p, c * r, s * q), r2, sineError + fma(cosine, rest, sLow)),
          cosine + fma(fnma(p, s * r, c * q), r2, fnma(sine, rest, cLow) - cosineError)};
}

/// For |x| <= 2^24, but the sine of -0 is 0. The nodes are the multiples of pi/16.
inline SineCosine sineCosine(Vec<double> x) {
  using V = Vec<double>;
  const auto [n, r, rest] = reduceBySixteenths(x);
  const auto find = [n = n](const double* table) { return lookup(load(table), load(table + V::count), n); };
  const V low = find(sineCosineLow16), r2 = r * r;
  const V p =
      polynomial(r2, -0x1.5555555555555p-3, 0x1.111111110e99dp-7, -0x1.a01a00ed01edep-13, 0x1.71c97d22a73ddp-19);
  const V q =
      polynomial(r2, -0x1.ffffffffffffcp-2, 0x1.555555554e8d6p-5, -0x1.6c16c075d73f8p-10, 0x1.9ffd7d9d749bcp-16);
  const SineCosine y = sineCosineNear({find(sine16), V(bits(low) << 32), find(cosine16), low}, r, rest, p, q);
  const V sign = signOf(V(n << 59));  // an odd number of half turns changes both
  return {y.sine ^ sign, y.cosine ^ sign};
}

/// For 2 <= |x| < infinity. The nodes are the multiples of pi/256.
inline SineCosine sineCosineOfLarge(Vec<double> x) {
  using V = Vec<double>;
  const auto [n, r, rest] = reduceByTurns(x);
  const auto [s, sLow, c, cLow] = rows(sineCosine512, n & 511);
  const V r2 = r * r, p = polynomial(r2, -0x1.5555555554448p-3, 0x1.1110fabb3551cp-7);
  const V q = polynomial(r2, -0.5, 0x1.5555555554ccfp-5, -0x1.6c16ab163b2d7p-10);
  return sineCosineNear({s, sLow, c, cLow}, r, rest, p, q);
}

/// For |r| <= pi/2 with a relative error of 7e-9.
inline Vec<double> sineByDegree9(Vec<double> r) {
  const Vec<double> r2 = r * r;
  return fma(
      polynomial(r2, -0x1.55554ad3eaf1fp-3, 0x1.110ea968a0185p-7, -0x1.9f67d9395d587p-13, 0x1.5d4567512bbd5p-19) * r2,
      r, r);
}
}  // namespace vm
