// cos x, double precision. For HA x = n pi/16 + r with sixteen sines and cosines in registers; for LA the cosine is the
// sine of (n + 1/2) pi - |x|, an odd polynomial of degree 15. Arguments beyond 2^24 or n beyond 2^23 are reduced by the
// bits of 2/pi. Worst errors found: HA 0.519 ulp at -0x1.2ad852a480decp+23, LA 3.33 at 0x1.747f8f48e78bcp+24.
#include "vm/frame/exports.hpp"
#include "vm/numerics/periodic.hpp"
#include "vm/numerics/sine_double.hpp"

namespace vm {
namespace {
template <Accuracy A>
struct Cos : Unary<double, "vdCos"> {
  static constexpr int vectors = 2;

  template <Compare C>
  Mask core(V x, V& y) const {
    const V a = abs(x);
    if constexpr (A == HA) {
      y = sineCosine(x).cosine;
      return ~lessEqual<C>(a, V(0x1p24));
    } else {
      // Toward zero the sum is 2^52 + n, and the difference n + 1/2.
      const V t = fma<towardZero>(a, perPi, 0x1p52), m = t - V(0x1p52 - 0.5);
      const V r0 = fma(m, pi[1], fms(m, pi[0], a)), r = fma(m, pi[2], r0), r2 = r0 * r0;
      const V p =
          polynomial(r2, -0x1.55555555554a7p-3, 0x1.111111110a4a8p-7, -0x1.a01a019a5b87bp-13, 0x1.71de38030feap-19,
                     -0x1.ae63546002231p-26, 0x1.60e6857a2f22p-33, -0x1.9f0d60811aac8p-41);
      y = fma(r2 * r, p, r) ^ V(bits(t) << 63);
      y = select(less<C>(a, V(0x1p-27)), V(1.0), y);
      return ~lessEqual<C>(t, V(0x1p52 + 8388606));
    }
  }
  Mask settle(V x, V& y, Mask large) const {
    y = select(large, sineCosineOfLarge(x).cosine, y);
    return large & isAny<Infinity | NotANumber>(x);
  }
  int special(double x, double& y) const { return withoutLimit(x, y); }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(d, Cos, Z0LAynn, vm::Cos<vm::LA>)
EXPORT_UNARY(d, Cos, Z0HAynn, vm::Cos<vm::HA>)
