// cos x, double precision. For HA x = n pi/16 + r with sixteen sines and cosines in registers; for LA the cosine is the
// sine of (n + 1/2) pi - |x|, an odd polynomial of degree 15. Greater arguments are reduced by the bits of 2/pi.
// Worst errors found: HA 0.526 ulp at 0x1.d8b4f8769222p+902, LA 3.45 at 0x1.8ccfcdcaa0a1fp-6.
#include "vm/frame/exports.hpp"
#include "vm/numerics/periodic.hpp"
#include "vm/numerics/sine.hpp"

namespace vm {
namespace {
template <Accuracy A>
struct Cos : Unary<double> {
  static constexpr int vectors = 2;

  Mask core(V x, V& y) const {
    const V a = abs(x);
    if constexpr (A == HA) {
      y = sineCosine(reduceByParts<16, true>(x)).cosine;
    } else {
      // Toward zero the sum is 2^52 + n, and the difference n + 1/2.
      const V t = fma<towardZero>(a, perPi<double>, 0x1p52), m = t - V(0x1p52 - 0.5);
      const V r0 = fma(m, pi<double>[1], fms(m, pi<double>[0], a)), r = fma(m, pi<double>[2], r0);
      y = select(less(a, V(0x1p-27)), V(1.0), sineByDegree15(r, r0 * r0) ^ V(bits(t) << 63));
    }
    return ~lessEqual(a, V(largestByParts<double>));
  }
  void large(V x, V& y) const { y = sineCosine(reduceByTurns<32, true>(x)).cosine; }
  int special(double x, double& y) const { return withoutLimit(x, y); }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(d, Cos, Z0LAynn, vm::Cos<vm::LA>)
EXPORT_UNARY(d, Cos, Z0HAynn, vm::Cos<vm::HA>)
