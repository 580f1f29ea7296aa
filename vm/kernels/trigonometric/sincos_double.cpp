// sin x and cos x, double precision. For HA x = n pi/16 + r with sixteen sines and cosines in registers; for LA and EP
// x = k pi/2 + r, and the two polynomials in r change places and signs with k. Greater arguments are reduced by the
// bits of 2/pi. Worst errors found: HA 0.523 ulp at -0x1.659ffcb24d984p+23, LA 1.59 at 0x1.7cda4c4641d62p+45, EP
// 2^-27.9.
#include "vm/frame/exports.hpp"
#include "vm/numerics/periodic.hpp"
#include "vm/numerics/sine_double.hpp"

namespace vm {
namespace {
template <Accuracy A>
struct SinCos : TwoResults<double, "vdSinCos"> {
  static constexpr int vectors = A == HA ? 1 : 2;

  template <Compare C>
  Mask core(V x, V& s, V& c) const {
    if constexpr (A == HA) {
      const SineCosine y = sineCosine(reduceBySixteenths<true>(x));
      s = select(equal(x, 0.0), x, y.sine);
      c = y.cosine;
    } else {
      const V a = abs(x), t = fma(a, 2 * perPi, integers), k = t - V(integers);
      const V r = fnma(k, pi[2] / 2, fnma(k, pi[1] / 2, fnma(k, pi[0] / 2, a))), r2 = r * r;
      V p, q;
      if constexpr (A == LA) {
        p = polynomial(r2, -0x1.5555555555547p-3, 0x1.111111110f5c8p-7, -0x1.a01a019bbe562p-13, 0x1.71de353111be3p-19,
                       -0x1.ae5e2faf36628p-26, 0x1.5d835586ffc7fp-33);
        q = polynomial(r2, -0x1.fffffffffff8ep-2, 0x1.555555554ea23p-5, -0x1.6c16c163a17c2p-10, 0x1.a019f7c0aa62cp-16,
                       -0x1.27df21a44b4b9p-22, 0x1.1b80f03b8a00ap-29);
      } else {
        p = polynomial(r2, -0x1.5555448e4e421p-3, 0x1.1106fdde76bbap-7, -0x1.992ed8f98a889p-13);
        q = polynomial(r2, -0x1.ffffffc8de978p-2, 0x1.55553b8b19ac4p-5, -0x1.6c0794165b4b9p-10, 0x1.9900c6f18a6d4p-16);
      }
      const V sine = fma(p * r2, r, r), cosine = fma(q, r2, 1.0);
      const Mask odd = (bits(t) & 1) == 1;
      s = select(odd, cosine, sine) ^ signOf(V(bits(t) << 62) ^ x);
      c = select(odd, sine, cosine) ^ signOf(V((bits(t) + 1) << 62));
    }
    return ~lessEqual<C>(abs(x), V(largestByParts));
  }
  Mask settle(V x, V& s, V& c, Mask large) const {
    const SineCosine y = sineCosine(reduceByTurns<32>(x));
    s = select(large, y.sine, s);
    c = select(large, y.cosine, c);
    return large & isAny<Infinity | NotANumber>(x);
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
