// sin x, double precision. For HA x = n pi/16 + r with sixteen sines and cosines in registers; for LA and EP
// x = n pi + r and an odd polynomial of degree 15 or 9. Greater arguments are reduced by the bits of 2/pi.
// Worst errors found: HA 0.523 ulp at 0x1.78609965aed4p+22, LA 3.25 at -0x1.e29bf4436ce68p+23, EP 2^-27.1.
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
      y = select(bits(x) == V::signBit, x, sineCosine(reduceBySixteenths<true>(x)).sine);
    } else if constexpr (A == LA) {
      const V t = fma(x, perPi, integers), n = t - V(integers);
      const V r0 = fnma(n, pi[1], fnma(n, pi[0], x)), r = fnma(n, pi[2], r0);
      y = select(equal(x, 0.0), x, sineByDegree15(r, r0 * r0) ^ V(bits(t) << 63));
    } else {
      const V a = abs(x), t = fma(a, perPi, integers), n = t - V(integers);
      const V r = fnma(n, pi[1], fnma(n, pi[0], a)), r2 = r * r;
      const V p =
          polynomial(r2, -0x1.55554ad3eaf1fp-3, 0x1.110ea968a0185p-7, -0x1.9f67d9395d587p-13, 0x1.5d4567512bbd5p-19);
      y = fma(p * r2, r, r) ^ V(bits(t) << 63) ^ signOf(x);
    }
    return ~lessEqual<C>(abs(x), V(A == EP ? 0x1p24 : largestByParts));
  }
  Mask settle(V x, V& y, Mask large) const {
    if constexpr (A == EP) {
      // Two parts of pi are no longer enough, but three may be.
      constexpr Sin<LA> exact;
      V z;
      const Mask left = large & exact.template core<Compare::Quiet>(x, z);
      y = select(large, z, y);
      return left == 0 ? left : exact.settle(x, y, left);
    } else {
      y = select(large, sineCosine(reduceByTurns<32>(x)).sine, y);
      return large & isAny<Infinity | NotANumber>(x);
    }
  }
  int special(double x, double& y) const { return withoutLimit(x, y); }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(d, Sin, Z0LAynn, vm::Sin<vm::LA>)
EXPORT_UNARY(d, Sin, Z0HAynn, vm::Sin<vm::HA>)
EXPORT_UNARY(d, Sin, Z0EPnnn, vm::Sin<vm::EP>)
