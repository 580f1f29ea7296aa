// sin x and cos x together, single precision. For HA x = n pi/16 + r with sixteen sines and cosines in a register; LA
// and EP are one kernel: x = k pi/2 + r, and the two polynomials in r change places and signs with k. Greater arguments
// are reduced by the bits of 2/pi. Worst errors over all floats: HA 0.54 ulp, LA 2.2 ulp.
#include "vm/frame/exports.hpp"
#include "vm/kernels/trigonometric/cis.hpp"
#include "vm/numerics/periodic.hpp"
#include "vm/numerics/sine.hpp"

namespace vm {
namespace {
template <Accuracy A>
struct SinCos : TwoResults<float> {
  static constexpr int vectors = 2;

  Mask core(V x, V& s, V& c) const {
    const V a = abs(x);
    if constexpr (A == HA) {
      const SineCosine<float> y = sineCosine(reduceByParts<16, true>(a));
      s = y.sine ^ signOf(x);
      c = y.cosine;
    } else {
      constexpr float quarter1 = 0x1.921fb6p0f, quarter2 = -0x1.777a5cp-25f, quarter3 = -0x1.ee59dap-50f;
      const V t = fma(a, 2 * perPi<float>, integers<float>), k = t - integers<float>;
      const V r = fnma(k, quarter3, fnma(k, quarter2, fnma(k, quarter1, a))), r2 = r * r;
      const V cosine = polynomial(r2, 1.0f, -0x1.ffff96p-2f, 0x1.553ba6p-5f, -0x1.63f9d6p-10f);
      const V sine = fma(polynomial(r2, -0x1.bd0e1ap-29f, -0x1.55554p-3f, 0x1.110606p-7f, -0x1.98fb9cp-13f), r, r);
      const Mask odd = (bits(t) & 1) == 1;
      s = select(odd, cosine, sine) ^ signOf(V(bits(t) << 30) ^ x);
      c = select(odd, sine, cosine) ^ signOf(V((bits(t) + 1) << 30));
    }
    return ~lessEqual(a, largestByParts<float>);
  }
  void large(V x, V& s, V& c) const {
    const SineCosine<float> y = sineCosine(reduceByTurns<32, true>(x));
    s = y.sine;
    c = y.cosine;
  }
  int special(float x, float& s, float& c) const {
    withoutLimit(x, s);
    return withoutLimit(x, c);
  }
};
}  // namespace
}  // namespace vm

EXPORT_TWO_RESULTS(s, SinCos, Z0LAynn, vm::SinCos<vm::LA>)
EXPORT_TWO_RESULTS(s, SinCos, Z0HAynn, vm::SinCos<vm::HA>)
EXPORT_TWO_RESULTS(s, SinCos, Z0EPnnn, vm::SinCos<vm::LA>)
EXPORT_UNARY(c, CIS, Z0LAynn, vm::Cis<vm::SinCos<vm::LA>>)
EXPORT_UNARY(c, CIS, Z0HAynn, vm::Cis<vm::SinCos<vm::HA>>)
EXPORT_UNARY(c, CIS, Z0EPnnn, vm::Cis<vm::SinCos<vm::LA>>)
