// tan x, single precision. x = k pi/32 + r; a table in registers has T = tan(k pi/32), and
// tan x = (T + tan r) / (1 - T tan r). LA keeps the rounding errors of both sums, HA those of r and T as well.
// Worst errors over all floats: LA 3.9 ulp, next to poles; HA 0.55 ulp; EP 890 ulp.
#include "tangent.inc"
#include "vm/frame/exports.hpp"
#include "vm/numerics/periodic.hpp"
#include "vm/numerics/polynomial.hpp"
#include "vm/numerics/two_over_pi.hpp"

namespace vm {
namespace {
template <Accuracy A>
struct Tan : Unary<float, "vsTan"> {
  static constexpr int vectors = 2;

  template <Compare C>
  Mask core(V x, V& y) const {
    constexpr float perStep = 0x1.45f306p3f;  // 32 / pi
    constexpr float step1 = 0x1.921fb4p-4f, step2 = A == HA ? 0x1.444p-28f : 0x1.4442dp-28f,
                    step3 = A == HA ? 0x1.68c234p-43f : 0x1.84698ap-52f;
    constexpr float integers = 0x1.8p23f;  // a sum with this is an integer
    constexpr float limit = 8256;

    const V t = fma(x, perStep, integers), k = t - integers;
    const V r1 = fnma(k, step1, x), r2 = fnma(k, step2, r1), r = fnma(k, step3, r2);
    const V tail = A == HA ? fnma(k, step2, r1 - r2) - fma(k, step3, r - r2) : 0.0f;
    y = tangent(bits(t), r, tail);
    return ~lessEqual<C>(abs(x), limit);
  }

  Mask settle(V x, V& y, Mask special) const {
    Angle<float> angle = reduceByTurns<64>(x);
    if constexpr (A != HA) angle.high = angle.high + angle.low;
    y = select(special, tangent(angle.step, angle.high, angle.low), y);
    return special & isAny<Infinity | NotANumber>(x);
  }

  int special(float x, float& y) const { return withoutLimit(x, y); }

 private:
  /// tan(k pi/32 + r + tail)
  static V tangent(V::Bits k, V r, V tail) {
    constexpr float c3 = 0x1.55554cp-2f, c5 = 0x1.11711p-3f;
    const V node = lookup(load(tangent32), load(tangent32 + 16), k);
    const V z = r * r;
    if constexpr (A == EP) {
      const V t = fma(r * c3, z, r);
      return reciprocalEstimate(1.0f - node * t) * (t + node);
    }

    const V cubic = polynomial(z, c3, c5) * r;
    const V minus = fnms(z, cubic, tail);
    const V t = A == HA ? r - minus : fma(z, cubic, r);
    const V numerator = t + node, product = node * t, denominator = 1.0f - product;
    V above = t - (numerator - node), below = denominator - 1.0f + product;
    if constexpr (A == HA) {
      const V nodeTail = lookup(load(tangentLow32), load(tangentLow32 + 16), k), tTail = r - t - minus;
      above = above + nodeTail + tTail;
      below = fma(t, nodeTail, fma(tTail, node, below - fnma(node, t, product)));
    }
    // One correction of the first quotient, by what it leaves of the numerator.
    const V reciprocal = reciprocalEstimate(denominator), quotient = reciprocal * numerator;
    return fnma(reciprocal, fnma(quotient, below, fms(quotient, denominator, numerator)) - above, quotient);
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Tan, Z0LAynn, vm::Tan<vm::LA>)
EXPORT_UNARY(s, Tan, Z0HAynn, vm::Tan<vm::HA>)
EXPORT_UNARY(s, Tan, Z0EPnnn, vm::Tan<vm::EP>)
