// sin x and cos x, single precision. For HA x = n pi/16 + r with sixteen sines and cosines in a register; for LA and EP
// |x| = k pi + r with an integer k for the sine and half an odd one for the cosine, and both are ±sin r, an odd
// polynomial in r. Greater arguments are reduced by the bits of 2/pi.
// Worst errors over all floats: HA 0.541 ulp, LA 2.47 ulp; EP 1.52e-4 of 1 up to 10,000, then as HA.
#include "vm/frame/exports.hpp"
#include "vm/numerics/periodic.hpp"
#include "vm/numerics/sine.hpp"

namespace vm {
namespace {
template <Wave W, Accuracy A>
struct SineWave : Unary<float> {
  using V = Vec<float>;
  using Mask = V::Mask;
  static constexpr int vectors = 2;

  Mask core(V x, V& y) const {
    const V a = abs(x);
    if constexpr (A == HA) {
      y = exact(reduceByParts<16, true>(a));
    } else {
      constexpr float halfPi = 0x1.921fb6p0f;
      const V shifted = W == Sine ? a : a + halfPi, t = fma(shifted, perPi<float>, integers<float>);
      const V k = W == Sine ? t - integers<float> : t - integers<float> - 0.5f;
      y = byPolynomial(a, k, V(bits(t) << 31));
      // For tiny x the polynomial is next to 1.
      if constexpr (W == Cosine) y = select(equal(shifted, halfPi), 1.0f, y);
    }
    if constexpr (W == Sine) y = y ^ signOf(x);
    return ~lessEqual(a, A == EP ? 10000.0f : largestByParts<float>);
  }
  void large(V x, V& y) const { y = exact(A == EP ? reduceLarge(x) : reduceByTurns<32, true>(x)); }
  int special(float x, float& y) const { return withoutLimit(x, y); }

 private:
  static V exact(const Angle<float>& x) { return W == Sine ? sineCosine(x).sine : sineCosine(x).cosine; }

  /// ±sin(a - k pi)
  static V byPolynomial(V a, V k, V sign) {
    constexpr float pi1 = 0x1.921fb6p1f, pi2 = -0x1.777a5cp-24f, pi3 = -0x1.ee59dap-49f;
    const V r = fnma(k, pi3, fnma(k, pi2, fnma(k, pi1, a))), z = r * r, s = r ^ sign;
    if constexpr (A == EP) {
      constexpr float c1 = 0x1.fff0f8p-1f, c3 = W == Sine ? -0x1.53ce5ep-3f : -0x1.53ce7ep-3f, c5 = 0x1.f08a48p-8f;
      return W == Sine ? fma(polynomial(z, c3, c5) * z, s, s * c1) : fma(polynomial(z, c3, c5), s * z, s * c1);
    } else {
      constexpr float c3 = -0x1.55554cp-3f;
      constexpr float c5 = W == Sine ? 0x1.110eccp-7f : 0x1.110ec8p-7f;
      constexpr float c7 = W == Sine ? -0x1.9f6ffep-13f : -0x1.9f6d9ep-13f;
      constexpr float c9 = W == Sine ? 0x1.5dbdfp-19f : 0x1.5d866ap-19f;
      const V p = polynomial(z, c3, c5, c7, c9);
      return W == Sine ? fma(p * z, s, s) : fma(p, s * z, s);
    }
  }
};

template <Accuracy A>
using Sin = SineWave<Sine, A>;
template <Accuracy A>
using Cos = SineWave<Cosine, A>;
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Sin, Z0LAynn, vm::Sin<vm::LA>)
EXPORT_UNARY(s, Sin, Z0HAynn, vm::Sin<vm::HA>)
EXPORT_UNARY(s, Sin, Z0EPnnn, vm::Sin<vm::EP>)
EXPORT_UNARY(s, Cos, Z0LAynn, vm::Cos<vm::LA>)
EXPORT_UNARY(s, Cos, Z0HAynn, vm::Cos<vm::HA>)
EXPORT_UNARY(s, Cos, Z0EPnnn, vm::Cos<vm::EP>)
