// sin x, double precision. For HA x = n pi/16 + r with sixteen sines and cosines in registers; for LA and EP
// x = n pi + r and an odd polynomial of degree 15 or 9. Greater arguments are reduced by the bits of 2/pi.
// Worst errors found: HA 0.526 ulp at 0x1.18fbd55c577bbp+420, LA 3.42 at 0x1.8bad299ddc03bp+0; EP 2^-27.1 up to 2^24,
// then as HA.
#include "vm/frame/exports.hpp"
#include "vm/numerics/periodic.hpp"
#include "vm/numerics/sine.hpp"

namespace vm {
namespace {
template <Accuracy A>
struct Sin : Unary<double> {
  static constexpr int vectors = 2;

  Mask core(V x, V& y) const {
    if constexpr (A == HA) {
      y = select(bits(x) == V::signBit, x, sineCosine(reduceByParts<16, true>(x)).sine);
    } else if constexpr (A == LA) {
      const V t = fma(x, perPi<double>, integers<double>), n = t - V(integers<double>);
      const V r0 = fnma(n, pi<double>[1], fnma(n, pi<double>[0], x)), r = fnma(n, pi<double>[2], r0);
      y = select(equal(x, 0.0), x, sineByDegree15(r, r0 * r0) ^ V(bits(t) << 63));
    } else {
      const V a = abs(x), t = fma(a, perPi<double>, integers<double>), n = t - V(integers<double>);
      const V r = fnma(n, pi<double>[1], fnma(n, pi<double>[0], a));
      y = sineByDegree9(r) ^ V(bits(t) << 63) ^ signOf(x);
    }
    return ~lessEqual(abs(x), V(A == EP ? 0x1p24 : largestByParts<double>));
  }
  void large(V x, V& y) const { y = sineCosine(A == EP ? reduceLarge(x) : reduceByTurns<32, true>(x)).sine; }
  int special(double x, double& y) const { return withoutLimit(x, y); }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(d, Sin, Z0LAynn, vm::Sin<vm::LA>)
EXPORT_UNARY(d, Sin, Z0HAynn, vm::Sin<vm::HA>)
EXPORT_UNARY(d, Sin, Z0EPnnn, vm::Sin<vm::EP>)
