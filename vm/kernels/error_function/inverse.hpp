#pragma once

#include <cmath>
#include <limits>

#include "simd/polynomial.hpp"
#include "simd/rows.hpp"
#include "vm/frame/error_report.hpp"
#include "vm/frame/vectors.hpp"

/// What the inverses of erf, erfc and the normal distribution function share. All lead to the h with erf(h) = e; for
/// the normal distribution the result is h √2.
namespace vm {

enum Inverted { OfErf, OfErfc, OfCdfNorm };

/// e, and t = 1 - |e|, which is exact where |e| is next to 1. A NaN gives NaNs.
template <class V>
struct Ends {
  V e, t;
};
template <Inverted f, class V>
[[gnu::always_inline]] inline Ends<V> ends(V x) {
  using T = typename V::Element;
  if constexpr (f == OfErf) return {x, T(1) - abs(x)};
  if constexpr (f == OfErfc) return {T(1) - x, min(x, T(2) - x)};
  const V half = min(x, T(1) - x);
  return {fms(x, T(2), T(1)), half + half};
}

/// h = e g(t), from one cubic for each interval of t: rows for all patterns of its bits from `least` on, but for some
/// of the last bits.
template <Inverted f, int dropped>
[[gnu::always_inline]] inline Vec<double> inverseByQuotient(const double* cubics, double least, Ends<Vec<double>> x) {
  constexpr std::uint64_t half = 1ull << (dropped - 1);
  constexpr double root2 = 0x1.6a09e667f3bcdp0;
  const auto interval = bits(x.t) >> dropped;
  const Vec<double> middle(interval << dropped | half);
  const auto [c0, c1, c2, c3] = rows(cubics, interval - (std::bit_cast<std::uint64_t>(least) >> dropped));
  return polynomial(x.t - middle, c0, c1, c2, c3) * (f == OfCdfNorm ? x.e * root2 : x.e);
}

/// The h with erfc(h) = t for 0 < t <= 1/8, right to some 60 bits: with w = √(-ln t), h is w times a quotient of
/// polynomials, one for t from 2^-53 on and one for all below. For scalar code, which has the x87 unit at 64 bits.
inline long double inverseOfTail(long double t) {
  struct Quotient {
    long double above[12], below[12];
  };
  static constexpr Quotient near = {
      {-0x1.e9df727076457be2p-15L, 0x1.c60b4f8979c49aacp-1L, 0x1.77125d12de13f204p1L, 0x1.9cb8f06e9a7a811cp2L,
       0x1.2b982c827626d5f8p3L, 0x1.3cad7d88b5ccdfcap3L, 0x1.db83abf2d81e9d34p2L, 0x1.bedd7c9ebab8549ep1L,
       0x1.e58a70a020d0071p-1L, 0x1.fe96d9cc13f02d86p-4L, 0x1.a69d304a097431f2p-8L, 0x1.85a88631245aa74ep-14L},
      {1, 0x1.a790ee25a6e1f158p1L, 0x1.f165f88bba81cc4ep2L, 0x1.86ea6761610a41e4p3L, 0x1.d526947462f0ca96p3L,
       0x1.9f44d6cd0d55b4aep3L, 0x1.104266770115211ep3L, 0x1.d7298975d1746606p1L, 0x1.ec4a1af2183cbbap-1L,
       0x1.ffacc1921528069p-4L, 0x1.a6a2e5dbb77fba1cp-8L, 0x1.85a779415902e806p-14L}};
  static constexpr Quotient far = {
      {0x1.6fec0deba867c0d6p-5L, 0x1.4efcb81460fc7d36p-1L, 0x1.0844cc42ad1e98a8p1L, 0x1.c3b308ff808e2d5ep0L,
       0x1.1c5c5d81c73565ccp1L, 0x1.2eadf0b381c1379ep0L, 0x1.ff7b19e65922708ep-3L, 0x1.815c69f31e81c3dep-6L,
       0x1.0e46733ebf0df5ecp-10L, 0x1.5815169bda132238p-16L, 0x1.635a431ac9279b4p-23L, 0x1.b10c87a0a52e7408p-32L},
      {1, 0x1.b7ce1abc5ea35c14p0L, 0x1.a4bcaa640351262cp1L, 0x1.6ba10b93e2d8d594p1L, 0x1.45b6a4c356b8313ep1L,
       0x1.38b626fbeb1c439ap0L, 0x1.01e60a4bcbe6e96cp-2L, 0x1.822fb97924bfbacep-6L, 0x1.0e674e8ad6449dbp-10L,
       0x1.581b6988036c897p-16L, 0x1.635a669a66e3bf1p-23L, 0x1.b10c7e0a055fbe8ap-32L}};
  const auto polynomial = [](const long double(&c)[12], long double x) {
    long double sum = 0;
    for (int i = 12; i-- > 0;) sum = sum * x + c[i];
    return sum;
  };

  const Quotient& q = t < 0x1p-53L ? far : near;
  asm("fldln2\n\tfxch\n\tfyl2x\n\tfchs\n\tfsqrt" : "+t"(t) : : "st(7)");
  return t * (polynomial(q.above, t) / polynomial(q.below, t));
}

/// One element that the vector code leaves, and its status.
template <Inverted f, class T>
int inverseOfSpecial(T x, T& r) {
  constexpr T begin = f == OfErf ? -1 : 0, end = f == OfErfc ? 2 : 1;
  if (std::isnan(x)) {
    r = x * x;
    return TupStatusOk;
  }
  if (x == begin || x == end) {
    r = (f == OfErf ? x : f == OfErfc ? 1 - x : 2 * x - 1) / T(0);
    return TupStatusSingularity;
  }
  if (!(begin < x && x < end)) {
    const T infinite = x * std::numeric_limits<T>::infinity();
    r = infinite - infinite;
    return TupStatusDomain;
  }
  constexpr long double root2 = 1.41421356237309504880168872420969808L;
  r = static_cast<T>(f == OfErfc ? inverseOfTail(x) : -root2 * inverseOfTail(2 * static_cast<long double>(x)));
  return TupStatusOk;
}
}  // namespace vm
