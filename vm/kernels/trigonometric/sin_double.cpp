// sin x, double precision. For HA x = n pi/16 + r with sixteen sines and cosines in registers; for LA and EP
// x = n pi + r and an odd polynomial of degree 15 or 9. Arguments beyond 2^24 are reduced by the bits of 2/pi.
// Worst errors found: HA 0.516 ulp at 0x1.6041e4d3e773p+6, LA 3.15 at 0x1.f4feb660fab1p+2, EP 2^-27.1.
#include "vm/frame/exports.hpp"
#include "vm/numerics/periodic.hpp"
#include "vm/numerics/sine_double.hpp"

namespace vm {
namespace {
template <Accuracy A>
struct Sin : Unary<double, "vdSin"> {
  static constexpr int vectors = 2;

  template <Compare C>
  Mask core(V x, V& y) const {
    if constexpr (A == HA) {
      y = select(bits(x) == V::signBit, x, sineCosine(x).sine);
    } else if constexpr (A == LA) {
      const V t = fma(x, perPi, integers), n = t - V(integers);
      const V r0 = fnma(n, pi[1], fnma(n, pi[0], x)), r = fnma(n, pi[2], r0), r2 = r0 * r0;
      const V p =
          polynomial(r2, -0x1.55555555554a8p-3, 0x1.111111110a573p-7, -0x1.a01a019a659ddp-13, 0x1.71de3806add1ap-19,
                     -0x1.ae6355aaa4a53p-26, 0x1.60e6bee01d83ep-33, -0x1.9f1517e9f65fp-41);
      y = fma(p, r2 * r, r) ^ V(bits(t) << 63);
      y = select(equal(x, 0.0), x, y);
    } else {
      const V a = abs(x), t = fma(a, perPi, integers), n = t - V(integers);
      const V r = fnma(n, pi[1], fnma(n, pi[0], a));
      y = sineByDegree9(r) ^ V(bits(t) << 63) ^ signOf(x);
    }
    return ~lessEqual<C>(abs(x), V(0x1p24));
  }
  Mask settle(V x, V& y, Mask large) const {
    y = select(large, sineCosineOfLarge(x).sine, y);
    return large & isAny<Infinity | NotANumber>(x);
  }
  int special(double x, double& y) const { return withoutLimit(x, y); }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(d, Sin, Z0LAynn, vm::Sin<vm::LA>)
EXPORT_UNARY(d, Sin, Z0HAynn, vm::Sin<vm::HA>)
EXPORT_UNARY(d, Sin, Z0EPnnn, vm::Sin<vm::EP>)
