// The tangent of x degrees. What x is beyond the nearest multiple of 11.25 (singles 5.625) degrees is exact. Greater
// arguments first lose their whole turns.
// Worst errors found: HA 0.55 ulp, next to subnormal results below 1; LA 3.7; EP 890 ulp in single and 2^-40 in double
// precision.
#include "vm/frame/exports.hpp"
#include "vm/numerics/periodic.hpp"
#include "vm/numerics/tangent.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct Tand : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 4;

  Mask core(V x, V& y) const {
    const V a = abs(x);
    y = ofDegrees(a) ^ signOf(x);
    return ~lessEqual(a, V(largestInDegrees<T>));
  }
  void large(V x, V& y) const { y = ofDegrees(degreesWithinLimit(abs(x))) ^ signOf(x); }
  int special(T x, T& y) const { return withoutLimit(x, y); }

 private:
  /// Doubles of LA do without the low part: half an ulp for a tenth of the time.
  static V ofDegrees(V a) {
    constexpr bool withLowPart = A == HA || (A == LA && single);
    return tangent<A, withLowPart>(stepsOfDegrees<tangentSteps<T>>(a), degree<T>);
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Tand, Z0LAynn, vm::Tand<float, vm::LA>)
EXPORT_UNARY(s, Tand, Z0HAynn, vm::Tand<float, vm::HA>)
EXPORT_UNARY(s, Tand, Z0EPnnn, vm::Tand<float, vm::EP>)
EXPORT_UNARY(d, Tand, Z0LAynn, vm::Tand<double, vm::LA>)
EXPORT_UNARY(d, Tand, Z0HAynn, vm::Tand<double, vm::HA>)
EXPORT_UNARY(d, Tand, Z0EPnnn, vm::Tand<double, vm::EP>)
