// The sine and the cosine of x degrees. For HA x is taken in steps of 11.25 degrees, whose sines and cosines are in
// registers, and an exact rest. For LA and EP an odd polynomial gives the sine of what is left of half turns, which for
// the cosine are counted from 90 degrees on. Greater arguments take the steps of HA without their whole turns.
// Worst errors found: HA 0.53 ulp, next to subnormal results below 1; LA 2.1 in single and 2.9 in double precision; EP
// 2^-12.2 and 2^-27.1.
#include "vm/frame/exports.hpp"
#include "vm/numerics/periodic.hpp"
#include "vm/numerics/sine.hpp"

namespace vm {
namespace {
template <class T, Wave W, Accuracy A>
struct OfDegrees : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 4;
  /// Up to here the rest and the number of half turns are exact; double sines are as good as HA sooner.
  static constexpr T limit = A == HA ? largestInDegrees<T> : single ? 0x1.00005ap24 : W == Sine ? 0x1p26 : 0x1p52;

  Mask core(V x, V& y) const {
    const V a = abs(x);
    if constexpr (A == HA) {
      y = exact(a);
    } else {
      // For single cosines of EP a last place low, which shows next to the multiples of 180.
      constexpr T perHalfTurn = single && W == Cosine && A == EP ? T(0x1.6c16cp-8) : T(1) / 180;
      const V t = fma(W == Sine ? a : a + T(90), perHalfTurn, integers<T>), n = t - V(integers<T>);
      const V r = fnma(W == Sine ? n : n - T(0.5), T(180), a);
      y = ofRest(r ^ V(bits(t) << (8 * sizeof(T) - 1)));
    }
    if constexpr (W == Sine) y = y ^ signOf(x);
    return ~lessEqual(a, V(limit));
  }
  void large(V x, V& y) const {
    y = exact(degreesWithinLimit(abs(x)));
    if constexpr (W == Sine) y = y ^ signOf(x);
  }
  int special(T x, T& y) const { return withoutLimit(x, y); }

 private:
  /// By the steps of HA. A zero is positive.
  static V exact(V a) {
    const SineCosine<T> y = sineCosine(stepsOfDegrees<16>(a).inRadians(degree<T>));
    return (W == Sine ? y.sine : y.cosine) + T(0);
  }

  /// The sine of up to 90 degrees.
  static V ofRest(V r) {
    if constexpr (!single && A == LA) {
      // In degrees, since a rounded number of radians costs half a last place. Next to 90 the sine is 1.
      constexpr double almost90Squared = 0x1.fa3fff5edb09ep12;
      const V r2 = r * r;
      const V p =
          polynomial(r2, -0x1.dbb820d942f78p-21, 0x1.dad94eae10cc8p-37, -0x1.c368d9fa8e64p-54, 0x1.f4a604c74a65cp-72,
                     -0x1.6b7119b6266bcp-90, 0x1.74138adfb4176p-109, -0x1.1ad015de54da1p-128, 0x1.418b2e061313fp-148);
      const V y = fma(p * r2, r, r * degree<T>[0]);
      return select(less<Compare::Quiet>(V(almost90Squared), r2), V(1.0) | signOf(r), y);
    } else {
      const V radians = r * degree<T>[0], z = radians * radians;
      V p;
      if constexpr (!single)
        p = polynomial(z, -0x1.55554ad3eaf1fp-3, 0x1.110ea968a0185p-7, -0x1.9f67d9395d587p-13, 0x1.5d4567513da77p-19);
      else if constexpr (A == LA)
        p = polynomial(z, -0x1.55554cp-3, 0x1.110ecep-7, -0x1.9f6d8ap-13, 0x1.5d8676p-19);
      else
        p = polynomial(z, -0x1.53e37cp-3, 0x1.f0634ap-8);
      const V y = fma(p * z, radians, radians);
      return A == LA ? y : max(min(y, T(1)), T(-1));  // the short polynomials exceed 1 a little
    }
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Sind, Z0LAynn, vm::OfDegrees<float, vm::Sine, vm::LA>)
EXPORT_UNARY(s, Sind, Z0HAynn, vm::OfDegrees<float, vm::Sine, vm::HA>)
EXPORT_UNARY(s, Sind, Z0EPnnn, vm::OfDegrees<float, vm::Sine, vm::EP>)
EXPORT_UNARY(d, Sind, Z0LAynn, vm::OfDegrees<double, vm::Sine, vm::LA>)
EXPORT_UNARY(d, Sind, Z0HAynn, vm::OfDegrees<double, vm::Sine, vm::HA>)
EXPORT_UNARY(d, Sind, Z0EPnnn, vm::OfDegrees<double, vm::Sine, vm::EP>)
EXPORT_UNARY(s, Cosd, Z0LAynn, vm::OfDegrees<float, vm::Cosine, vm::LA>)
EXPORT_UNARY(s, Cosd, Z0HAynn, vm::OfDegrees<float, vm::Cosine, vm::HA>)
EXPORT_UNARY(s, Cosd, Z0EPnnn, vm::OfDegrees<float, vm::Cosine, vm::EP>)
EXPORT_UNARY(d, Cosd, Z0LAynn, vm::OfDegrees<double, vm::Cosine, vm::LA>)
EXPORT_UNARY(d, Cosd, Z0HAynn, vm::OfDegrees<double, vm::Cosine, vm::HA>)
EXPORT_UNARY(d, Cosd, Z0EPnnn, vm::OfDegrees<double, vm::Cosine, vm::EP>)
