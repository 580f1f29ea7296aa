// tan x, single precision. x = k pi/32 + r; a table in registers has T = tan(k pi/32), and
// tan x = (T + tan r) / (1 - T tan r). LA keeps the rounding errors of both sums, HA those of r and T as well.
// Worst errors over all floats: LA 3.8 ulp, next to poles; HA 0.55 ulp; EP 890 ulp.
#include "tangent.inc"
#include "vm/frame/exports.hpp"
#include "vm/numerics/angle.hpp"
#include "vm/numerics/periodic.hpp"
#include "simd/polynomial.hpp"

namespace vm {
namespace {
template <Accuracy A>
struct Tan : Unary<float, "vsTan"> {
  static constexpr int vectors = 2;

  template <Compare C>
  Mask core(V x, V& y) const {
    y = tangent(reduceByParts<32, A == HA>(x));
    return ~lessEqual<C>(abs(x), 0x1p16f);
  }
  void large(V x, V& y) const { y = tangent(reduceByTurns<64, A == HA>(x)); }
  int special(float x, float& y) const { return withoutLimit(x, y); }

 private:
  /// Only HA looks at the low part of x.
  static V tangent(const Angle<float>& x) {
    constexpr float c3 = 0x1.55554cp-2f, c5 = 0x1.11711p-3f;
    const V node = lookup(load(tangent32), load(tangent32 + 16), x.step), r = x.high, z = r * r;
    if constexpr (A == EP) {
      const V t = fma(r * c3, z, r);
      return reciprocalEstimate(1.0f - node * t) * (t + node);
    }

    const V cubic = polynomial(z, c3, c5) * r;
    const V minus = fnms(z, cubic, x.low);
    const V t = A == HA ? r - minus : fma(z, cubic, r);
    const V numerator = t + node, product = node * t, denominator = 1.0f - product;
    V above = t - (numerator - node), below = denominator - 1.0f + product;
    if constexpr (A == HA) {
      const V nodeTail = lookup(load(tangentLow32), load(tangentLow32 + 16), x.step), tTail = r - t - minus;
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
