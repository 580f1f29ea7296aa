#pragma once

#include "simd/elements.hpp"
#include "simd/polynomial.hpp"
#include "vm/numerics/logarithm.hpp"
#include "vs/rng/distributions/distribution.hpp"

/// Integers by rejection: points are drawn evenly from under a hat, which lies above the probabilities, and those that
/// lie below the probabilities too are taken. Heights are in units of the probability of the mode.
namespace rng {

using Singles = simd::Vec<float>;
using Doubles = simd::Vec<double>;

inline __mmask16 operator<=(Singles a, Singles b) { return lessEqual<simd::Compare::Quiet>(a, b); }
inline __mmask8 operator<=(Doubles a, Doubles b) { return lessEqual<simd::Compare::Quiet>(a, b); }

/// They lie over the integers that x has before the decimal point; those below 0 lie over none.
struct Points {
  Singles x, height;
  friend Points select(__mmask16 m, const Points& yes, const Points& no) {
    return {select(m, yes.x, no.x), select(m, yes.height, no.height)};
  }
};

/// ln u for uniform numbers, 0 being taken for the smallest normal one.
inline Singles lnOfUniform(Singles u) { return vm::ln<vm::LA>(max(u, Singles(std::numeric_limits<float>::min()))); }

/// ln Gamma(x + d) - ln Gamma(x) - d ln x for x and x + d from 1 on. Logarithms of factorials have ten digits before
/// the point; here none of them is lost.
struct GammaRatio {
  double x, xInverse = 1 / x, correction = stirling(x).v[0];

  static Doubles stirling(Doubles x) {
    const Doubles estimate = reciprocalEstimate(x), r = estimate * fnma(x, estimate, 2);
    return r * simd::polynomial(r * r, 1 / 12., -1 / 360., 1 / 1260., -1 / 1680.);
  }
  Doubles operator()(Doubles d) const {
    const Doubles step = d * xInverse, ratio = step + 1, y = d + x;
    return (y - 0.5) * vm::ln<vm::LA>(ratio, step - (ratio - 1)) - d + (stirling(y) - correction);
  }
};

/// The largest integer result that is a single-precision number.
inline constexpr float largestInteger = 0x1.fffffep30f;

/// Draws n results under a hat, which has
///     float last, mode;                           // of the results, which begin with 0
///     Points points(Singles u, Singles v) const;  // from uniform numbers
///     Doubles logarithm(Doubles d) const;         // of the probability of mode + d
template <class Hat>
int underHat(Stream* stream, int n, std::int32_t* r, const Hat hat) {
  // As many points as results are missing: none is ever left over.
  constexpr int block = 512;
  const Singles last = 1 - std::numeric_limits<float>::epsilon() / 2;
  int status = RngStatusOk;
  while (n > 0) {
    alignas(64) float u[block], v[block];
    const int m = std::min(n, block);
    status = drawPairs<float, block>(stream, m, u, v);
    if (status < 0) break;
    for (int i = 0; i < m; i += Singles::count) {
      const auto [x, height] = hat.points(min(simd::load(u + i), last), min(simd::load(v + i), last));
      const Singles integer = integral<simd::towardZero>(x);
      const simd::Doubles d(integer - hat.mode);
      const Singles probability = toSingle(simd::Doubles(hat.logarithm(d.first), hat.logarithm(d.second)));
      const __mmask16 taken = simd::firstLanes<Singles>(std::min(m - i, Singles::count)) & (0 <= x) &
                              (integer <= hat.last) & (lnOfUniform(height) <= probability);
      const int count = std::popcount(taken);
      const __m512i results = _mm512_cvttps_epi32(min(compress(taken, integer), Singles(largestInteger)).v);
      _mm512_mask_storeu_epi32(r, simd::firstLanes<Singles>(count), results);
      r += count;
      n -= count;
    }
  }
  return status;
}

/// Kachitvichyanukul and Schmeiser's hat: a triangle, which lies below the probabilities, a parallelogram around it,
/// and exponential tails.
struct FourPieces {
  float last, mode;
  float triangle, parallelogram, left, right;  // areas up to the end of each piece
  float height;                                // that the parallelogram adds
  float middle, leftEdge, rightEdge;
  float leftRate, rightRate;

  /// From what a stream keeps.
  template <class Kept>
  FourPieces(const Kept& k, float last)
      : last(last),
        mode(k.mode),
        triangle(k.triangle),
        parallelogram(k.parallelogram),
        left(k.left),
        right(k.right),
        height(k.height),
        middle(k.middle),
        leftEdge(k.leftEdge),
        rightEdge(k.rightEdge),
        leftRate(k.leftRate),
        rightRate(k.rightRate) {}

  Points points(Singles u, Singles v) const {
    const Singles area = u * right, lnV = lnOfUniform(v);
    const Singles x = (area - triangle) * (1 / height) + leftEdge;
    Points p = {rightEdge - lnV * (1 / rightRate), (area - left) * v * rightRate};
    p = select(area <= left, {leftEdge + lnV * (1 / leftRate), (area - parallelogram) * v * leftRate}, p);
    p = select(area <= parallelogram, {x, v * height + 1 - abs(x - middle) * (1 / triangle)}, p);
    return select(area <= triangle, {middle - v * triangle + area, 0}, p);
  }
};

}  // namespace rng
