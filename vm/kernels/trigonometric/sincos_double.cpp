// sin x and cos x, double precision. For HA x = n pi/16 + r with sixteen sines and cosines in registers. For LA
// x = k pi/2 + r, and two polynomials in r change places and signs with k. For EP |x| = n pi + r = (n ± 1/2) pi - q,
// and an odd polynomial of degree 9 gives the sines of r and q. Greater arguments are reduced by the bits of 2/pi.
// Worst errors found: HA 0.526 ulp at 0x1.18fbd55c577bbp+420, LA 1.63 at 0x1.896617b31f061p+14; EP 2^-27.1 up to 2^23,
// then as HA.
#include "vm/frame/exports.hpp"
#include "vm/kernels/trigonometric/cis.hpp"
#include "vm/numerics/periodic.hpp"
#include "vm/numerics/sine.hpp"

namespace vm {
namespace {
template <Accuracy A>
struct SinCos : TwoResults<double> {
  static constexpr int vectors = A == HA ? 1 : 2;

  Mask core(V x, V& s, V& c) const {
    const V a = abs(x);
    if constexpr (A == HA) {
      const SineCosine<double> y = sineCosine(reduceByParts<16, true>(x));
      s = select(equal(x, 0.0), x, y.sine);
      c = y.cosine;
    } else if constexpr (A == LA) {
      const auto [quarters, r, rest] = reduceByParts<2, false>(a);
      const V r2 = r * r;
      const V p = polynomial(r2, sineOfRest<double, 2>), q = polynomial(r2, cosineOfRest<double, 2>);
      const V sine = fma(p * r2, r, r), cosine = fma(q, r2, 1.0);
      const Mask odd = (quarters & 1) == 1;
      s = select(odd, cosine, sine) ^ signOf(V(quarters << 62) ^ x);
      c = select(odd, sine, cosine) ^ signOf(V((quarters + 1) << 62));
    } else {
      const V t = fma(a, perPi<double>, integers<double>), n = t - V(integers<double>), odd(bits(t) << 63);
      const V r = fnma(n, pi<double>[1], fnma(n, pi<double>[0], a));
      const V side = signOf(r), m = n + (V(0.5) | side), q = fma(m, pi<double>[1], fms(m, pi<double>[0], a));
      s = sineByDegree9(r) ^ odd ^ signOf(x);
      c = select(equal(x, 0.0), V(1.0), sineByDegree9(q) ^ odd ^ side);
    }
    return ~lessEqual(a, V(A == EP ? 0x1p23 : largestByParts<double>));
  }
  void large(V x, V& s, V& c) const {
    const SineCosine<double> y = sineCosine(A == EP ? reduceLarge(x) : reduceByTurns<32, true>(x));
    s = y.sine;
    c = y.cosine;
  }
  int special(double x, double& s, double& c) const {
    withoutLimit(x, s);
    return withoutLimit(x, c);
  }
};
}  // namespace
}  // namespace vm

EXPORT_TWO_RESULTS(d, SinCos, Z0LAynn, vm::SinCos<vm::LA>)
EXPORT_TWO_RESULTS(d, SinCos, Z0HAynn, vm::SinCos<vm::HA>)
EXPORT_TWO_RESULTS(d, SinCos, Z0EPnnn, vm::SinCos<vm::EP>)
EXPORT_UNARY(z, CIS, Z0LAynn, vm::Cis<vm::SinCos<vm::LA>>)
EXPORT_UNARY(z, CIS, Z0HAynn, vm::Cis<vm::SinCos<vm::HA>>)
EXPORT_UNARY(z, CIS, Z0EPnnn, vm::Cis<vm::SinCos<vm::EP>>)
