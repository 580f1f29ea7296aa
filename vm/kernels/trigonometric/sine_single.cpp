// sin x and cos x, single precision: |x| = k pi + r with an integer k for the sine and half an odd one for the cosine;
// both are ±sin r, an odd polynomial in r. HA takes these steps in double precision.
// Greater arguments are reduced by the bits of 2/pi to the nearest 256th of a turn, whose sine and slope a table has.
// Worst errors over all floats: LA 2.5 ulp; HA 0.61 ulp up to 10^4 and 0.88 near 2^19, where r can exceed pi/2; EP
// 1.6e-4 of 1; 0.61 ulp for greater arguments.
#include "sine.inc"
#include "vm/frame/exports.hpp"
#include "vm/numerics/periodic.hpp"
#include "vm/numerics/polynomial.hpp"
#include "vm/numerics/rows.hpp"
#include "vm/numerics/two_over_pi.hpp"

namespace vm {
namespace {
enum Wave { Sine, Cosine };

template <Wave W, Accuracy A>
struct SineWave : Unary<float, W == Sine ? "vsSin" : "vsCos"> {
  using V = Vec<float>;
  using Mask = V::Mask;
  static constexpr int vectors = 2;

  template <Compare C>
  Mask core(V x, V& y) const {
    constexpr float limit = A == EP ? 10000 : 0x1p19f;
    constexpr float halfPi = 0x1.921fb6p0f, perPi = 0x1.45f306p-2f;
    constexpr float integers = 0x1.8p23f;  // a sum with this is an integer

    const V a = abs(x), shifted = W == Sine ? a : a + halfPi;
    const V t = fma(shifted, perPi, integers);
    const V k = W == Sine ? t - integers : t - integers - 0.5f;
    const V sign = V(bits(t) << 31);
    y = A == HA ? inDouble(a, k) ^ sign : inSingle(a, k, sign);
    if constexpr (W == Sine) y = y ^ signOf(x);
    // For tiny x the polynomial is next to 1.
    if constexpr (W == Cosine && A != HA) y = select(equal(shifted, halfPi), 1.0f, y);
    return ~lessEqual<C>(a, limit);
  }

  Mask settle(V x, V& y, Mask special) const {
    y = select(special, fromTable(x), y);
    return special & isAny<Infinity | NotANumber>(x);
  }

  int special(float x, float& y) const { return withoutLimit(x, y); }

 private:
  /// ±sin(a - k pi)
  static V inSingle(V a, V k, V sign) {
    constexpr float pi1 = 0x1.921fb6p1f, pi2 = -0x1.777a5cp-24f, pi3 = -0x1.ee59dap-49f;
    V r = fnma(k, pi2, fnma(k, pi1, a));
    if constexpr (A == LA) r = fnma(k, pi3, r);
    const V z = r * r, s = r ^ sign;
    V linear, p;
    if constexpr (A == EP) {
      constexpr float c1 = 0x1.fff0f8p-1f, c3 = W == Sine ? -0x1.53ce5ep-3f : -0x1.53ce7ep-3f, c5 = 0x1.f08a48p-8f;
      linear = s * c1;
      p = polynomial(z, c3, c5);
    } else {
      constexpr float c3 = -0x1.55554cp-3f;
      constexpr float c5 = W == Sine ? 0x1.110eccp-7f : 0x1.110ec8p-7f;
      constexpr float c7 = W == Sine ? -0x1.9f6ffep-13f : -0x1.9f6d9ep-13f;
      constexpr float c9 = W == Sine ? 0x1.5dbdfp-19f : 0x1.5d866ap-19f;
      linear = s;
      p = polynomial(z, c3, c5, c7, c9);
    }
    return W == Sine ? fma(p * z, s, linear) : fma(p, s * z, linear);
  }

  /// sin(a - k pi)
  static V inDouble(V a, V k) {
    constexpr double piHigh = 0x1.921fb5444p1, piLow = 0x1.68c234c4c6629p-38;
    constexpr double c3 = -0x1.55554bc836587p-3, c5 = 0x1.110ed3804ca96p-7, c7 = -0x1.9f6ffeea73463p-13,
                     c9 = 0x1.5dbdf0e4c7deep-19;
    const Doubles m(k), r = fnma(m, piLow, fnma(m, piHigh, Doubles(a))), z = r * r;
    return toSingle(fma(polynomial(z, c3, c5, c7, c9) * z, r, r));
  }

  /// For arguments beyond the limit: sin(v + r) = sin v cos r + cos v sin r, with the rounding errors of the large
  /// terms.
  static V fromTable(V x) {
    constexpr float s3 = -0x1.555556p-3f, s5 = 0x1.1110b8p-7f, c2 = -0.5f, c4 = 0x1.5554f8p-5f;
    constexpr int quarter = 64;
    const Angle<float> angle = reduceByTurns<256>(x);
    const V r = angle.high, z = r * r;
    const auto step = W == Sine ? angle.step : angle.step + quarter;
    const auto [value, valueTail, power, slopeTail] = rows(sineRows256, step & V::Bits(255));

    const V slope = fnma(value, r, slopeTail + power);
    const V line1 = fma(r, power, value), line = fma(slopeTail, r, line1);
    const V lineTail = fma(slopeTail, r, line1 - line) + fma(r, power, value - line1);
    const V curve = fma(value, polynomial(z, c2, c4) * z, fma(slope, angle.low, valueTail));
    return line + (curve + fma(polynomial(z, s3, s5) * z * r, slope, lineTail));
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
