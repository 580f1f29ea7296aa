// tan x, double precision. x = n pi/16 + r; with a = tan(n pi/16) from a table in registers and b = tan r from an odd
// polynomial the result is (a + b) / (1 - a b). For HA every term is a sum of two doubles. Arguments beyond 2^38 are
// reduced by the bits of 2/pi.
// Worst errors found: HA 0.523 ulp at 0x1.5923662fef508p+784, LA 3.46 at 0x1.fbb2189b5da34p-4, EP 2^-40.3.
#include "tangent.inc"
#include "vm/frame/exports.hpp"
#include "vm/numerics/angle.hpp"
#include "vm/numerics/periodic.hpp"
#include "simd/polynomial.hpp"

namespace vm {
namespace {
template <Accuracy A>
struct Tan : Unary<double, "vdTan"> {
  static constexpr int vectors = 2, stridedVectors = 4;

  template <Compare C>
  Mask core(V x, V& y) const {
    y = tangent(reduceByParts<16, A == HA>(x));
    return ~lessEqual<C>(abs(x), V(0x1p38));
  }
  void large(V x, V& y) const { y = tangent(reduceByTurns<32, A == HA>(x)); }
  int special(double x, double& y) const { return withoutLimit(x, y); }

 private:
  /// Only HA looks at the low part of x.
  static V tangent(const Angle<double>& x) {
    constexpr double c1 = 0x1.55555555555dcp-2, c2 = 0x1.11111110b0802p-3, c3 = 0x1.ba1ba489d25cap-5,
                     c4 = 0x1.664ab664efba9p-6, c5 = 0x1.25cccc7c9fa5dp-7;
    const auto find = [&](const double* table) { return lookup(load(table), load(table + V::count), x.step); };
    const V a = find(tangent16), r = x.high, r2 = r * r;
    const V p = A == EP ? polynomial(r2, c1, c2, c3, c4) : polynomial(r2, c1, c2, c3, c4, c5);
    if constexpr (A == HA) {
      const V minus = fnms(r2, r * p, x.low), b = r - minus, bLow = r - b - minus;
      const V aLow = find(tangentLow16), above = a + b, aboveLow = aLow + (b - (above - a)) + bLow;
      // The denominator is below - belowLow.
      const V below = fnma(a, b, 1.0), belowLow = fma(aLow, b, fma(a, bLow, fma(a, b, below - V(1.0))));
      // The cubic step leaves so little of the estimate's error that the result doesn't depend on the processor.
      const V estimate = reciprocalEstimate(below), missing = fma(belowLow, estimate, fnma(below, estimate, 1.0));
      const V reciprocal = fma(fma(missing, missing, missing), estimate, estimate), quotient = above * reciprocal;
      return fnma(reciprocal, fnma(belowLow, quotient, fms(below, quotient, above)) - aboveLow, quotient);
    } else {
      const V b = fma(p * r, r2, r), above = b + a, below = fnma(b, a, 1.0);
      const V estimate = reciprocalEstimate(below);
      const V reciprocal = fma(fnma(below, estimate, 1.0), estimate, estimate), quotient = reciprocal * above;
      return fnma(fms(below, quotient, above), reciprocal, quotient);
    }
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(d, Tan, Z0LAynn, vm::Tan<vm::LA>)
EXPORT_UNARY(d, Tan, Z0HAynn, vm::Tan<vm::HA>)
EXPORT_UNARY(d, Tan, Z0EPnnn, vm::Tan<vm::EP>)
