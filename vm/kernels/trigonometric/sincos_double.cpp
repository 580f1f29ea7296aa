// sin x and cos x, double precision. For HA x = n pi/16 + r with sixteen sines and cosines in registers; for LA and EP
// |x| = n pi + r = (n ± 1/2) pi - q, and an odd polynomial of degree 15 or 9 gives the sines of r and q. Arguments
// beyond `largest` are reduced by the bits of 2/pi.
// Worst errors found: HA 0.519 ulp at -0x1.2ad852a480decp+23, LA 3.23 at 0x1.99c3949827ef4p+2, EP 2^-27.1.
#include "vm/frame/exports.hpp"
#include "vm/numerics/periodic.hpp"
#include "vm/numerics/sine_double.hpp"

namespace vm {
namespace {
template <Accuracy A>
struct SinCos : TwoResults<double, "vdSinCos"> {
  static constexpr int vectors = A == HA ? 1 : 2;
  static constexpr double largest = A == HA ? 0x1p24 : 0x1p23;

  template <Compare C>
  Mask core(V x, V& s, V& c) const {
    const V a = abs(x);
    if constexpr (A == HA) {
      const SineCosine y = sineCosine(x);
      s = select(equal(x, 0.0), x, y.sine);
      c = y.cosine;
    } else {
      const V t = fma(a, perPi, integers), n = t - V(integers), odd(bits(t) << 63);
      V r = fnma(n, pi[1], fnma(n, pi[0], a));
      const V side = signOf(r), m = n + (V(0.5) | side);
      V q = fma(m, pi[1], fms(m, pi[0], a));
      if constexpr (A == LA) {
        r = fnma(n, pi[2], r);
        q = fma(m, pi[2], q);
      }
      s = sineOf(r) ^ odd ^ signOf(x);
      c = select(equal(x, 0.0), V(1.0), sineOf(q) ^ odd ^ side);
    }
    return ~lessEqual<C>(a, V(largest));
  }
  Mask settle(V x, V& s, V& c, Mask large) const {
    const SineCosine y = sineCosineOfLarge(x);
    s = select(large, y.sine, s);
    c = select(large, y.cosine, c);
    return large & isAny<Infinity | NotANumber>(x);
  }
  int special(double x, double& s, double& c) const {
    withoutLimit(x, s);
    return withoutLimit(x, c);
  }

 private:
  static V sineOf(V r) {
    if constexpr (A == EP) return sineByDegree9(r);
    const V r2 = r * r;
    const V p = polynomial(r2, -0x1.55555555554a7p-3, 0x1.111111110a4a6p-7, -0x1.a01a019a5b86dp-13,
                           0x1.71de38030feap-19, -0x1.ae63546002231p-26, 0x1.60e6857a2f22p-33, -0x1.9f0d60811aac8p-41);
    return fma(p * r2, r, r);
  }
};
}  // namespace
}  // namespace vm

EXPORT_TWO_RESULTS(d, SinCos, Z0LAynn, vm::SinCos<vm::LA>)
EXPORT_TWO_RESULTS(d, SinCos, Z0HAynn, vm::SinCos<vm::HA>)
EXPORT_TWO_RESULTS(d, SinCos, Z0EPnnn, vm::SinCos<vm::EP>)
