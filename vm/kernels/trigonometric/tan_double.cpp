// tan x, double precision. x = n pi/16 + r; with a = tan(n pi/16) from a table in registers and b = tan r from an odd
// polynomial the result is (a + b) / (1 - a b). For HA every term is a sum of two doubles. Arguments beyond `largest`
// are reduced by the bits of 2/pi.
#include "tangent_double.inc"
#include "vm/frame/exports.hpp"
#include "vm/numerics/periodic.hpp"
#include "vm/numerics/sine_double.hpp"

namespace vm {
namespace {
template <Accuracy A>
struct Tan : Unary<double, "vdTan"> {
  static constexpr int vectors = 4;
  static constexpr double largest = A == HA ? 0x1.000000e4db24cp16 : 128000;

  template <Compare C>
  Mask core(V x, V& y) const {
    constexpr double perStep = 0x1.45f306dc9c883p2;
    // pi/16 as a sum. For HA the middle part is so short that its products are exact.
    constexpr double step[] = {0x1.921fb54442d18p-3, A == HA ? 0x1.1a62633p-57 : 0x1.1a62633145c06p-57,
                               A == HA ? 0x1.45c06e0e68948p-89 : 0x1.c1cd129024e09p-110};
    const V t = fma(x, perStep, integers), n = t - V(integers);
    const V r0 = fnma(n, step[0], x), r1 = fnma(n, step[1], r0), r = fnma(n, step[2], r1);
    const V excess = fma(n, step[2], r - r1) - fnma(n, step[1], r0 - r1);
    y = tangent(bits(t), r, excess);
    return ~lessEqual<C>(abs(x), V(largest));
  }

  Mask settle(V x, V& y, Mask large) const {
    constexpr double step = 0x1.921fb54442d18p-7, stepLow = 0x1.1a62633145c07p-61;  // pi/256
    const Angle<double> a = reduceByTurns(abs(x));
    // On to the nearest multiple of pi/16; halfway between two of them the remainder decides.
    const V::Bits near = a.step + V::Bits(8) - (bits(a.high) >> 63);
    const V n = V(bits(V(integers)) + a.step - (near & V::Bits(~15ull))) - V(integers);
    V r, excess;
    if constexpr (A == HA) {
      r = fma(n, step, a.high);
      excess = fnma(n, stepLow, fnma(n, step, r) - a.high) - a.low;
    } else {
      r = fma(n, step, fma(n, stepLow, a.low) + a.high);
    }
    y = select(large, tangent(near >> 4, r, excess) ^ signOf(x), y);
    return large & isAny<Infinity | NotANumber>(x);
  }

  int special(double x, double& y) const { return withoutLimit(x, y); }

 private:
  /// tan(n pi/16 + r - excess); only HA looks at the excess.
  static V tangent(V::Bits n, V r, V excess) {
    constexpr double c1 = 0x1.55555555555dcp-2, c2 = 0x1.11111110b0802p-3, c3 = 0x1.ba1ba489d25cap-5,
                     c4 = 0x1.664ab664efba9p-6, c5 = 0x1.25cccc7c9fa5dp-7;
    const V a = lookup(load(tangent16), load(tangent16 + V::count), n), r2 = r * r;
    const V p = A == EP ? polynomial(r2, c1, c2, c3, c4) : polynomial(r2, c1, c2, c3, c4, c5);
    if constexpr (A == HA) {
      const V aLow = lookup(load(tangentLow16), load(tangentLow16 + V::count), n);
      const V less = fnma(r2, r * p, excess), b = r - less, bLow = r - b - less;
      const V top = a + b, topLow = aLow + (b - (top - a)) + bLow;
      // The denominator is bottom - more.
      const V bottom = fnma(a, b, 1.0), more = fma(aLow, b, fma(a, bLow, fma(a, b, bottom - V(1.0))));
      // The cubic step leaves so little of the estimate's error that the result doesn't depend on the processor.
      const V estimate = reciprocalEstimate(bottom), missing = fma(more, estimate, fnma(bottom, estimate, 1.0));
      const V reciprocal = fma(fma(missing, missing, missing), estimate, estimate);
      const V quotient = top * reciprocal;
      return fnma(reciprocal, fnma(more, quotient, fms(bottom, quotient, top)) - topLow, quotient);
    } else {
      const V b = fma(p * r, r2, r), top = b + a, bottom = fnma(b, a, 1.0);
      const V estimate = reciprocalEstimate(bottom);
      const V reciprocal = fma(fnma(bottom, estimate, 1.0), estimate, estimate), quotient = reciprocal * top;
      return fnma(fms(bottom, quotient, top), reciprocal, quotient);
    }
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(d, Tan, Z0LAynn, vm::Tan<vm::LA>)
EXPORT_UNARY(d, Tan, Z0HAynn, vm::Tan<vm::HA>)
EXPORT_UNARY(d, Tan, Z0EPnnn, vm::Tan<vm::EP>)
