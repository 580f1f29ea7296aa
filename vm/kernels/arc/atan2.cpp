// atan2(y, x), the angle of the point (x, y), in radians or in half turns. See TurnedPoint for the method.
// Worst errors found in 10^7 pairs of either precision, in ulps: LA 3.4 and 2.8, HA 0.78 and 0.79, EP 910 and 2.7e7.
#include "vm/frame/exports.hpp"
#include "vm/numerics/arc_tangent.hpp"

namespace vm {
namespace {
template <Unit U, class T, Accuracy A>
struct ArcTangent2 : Binary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 4;

  Mask core(V y, V x, V& r) const {
    constexpr Compare how = A == HA && U == HalfTurns ? Compare::Quiet : Compare::Signalling;
    return angleOfPoint<A, U, how>(y, x, r);
  }
  Mask settle(V y, V x, V& r, Mask special) const {
    r = select(special, angleOfAnyPoint<U>(y, x), r);
    Mask left = isAny<NotANumber>(y) | isAny<NotANumber>(x);
    if constexpr (U == HalfTurns) left = left | (isAny<Zero>(y) & isAny<Zero>(x));
    return special & left;
  }

  /// Two zeros have no angle, and are given the one of the x axis.
  int special(T y, T x, T& r) const {
    if (y == 0 && x == 0) return TupStatusDomain;
    r = y != y ? y + y : x + x;
    return TupStatusOk;
  }
};
template <class T, Accuracy A>
using Atan2 = ArcTangent2<Radians, T, A>;
template <class T, Accuracy A>
using Atan2pi = ArcTangent2<HalfTurns, T, A>;
}  // namespace
}  // namespace vm

EXPORT_BINARY(s, Atan2, Z0LAynn, vm::Atan2<float, vm::LA>)
EXPORT_BINARY(s, Atan2, Z0HAynn, vm::Atan2<float, vm::HA>)
EXPORT_BINARY(s, Atan2, Z0EPnnn, vm::Atan2<float, vm::EP>)
EXPORT_BINARY(d, Atan2, Z0LAynn, vm::Atan2<double, vm::LA>)
EXPORT_BINARY(d, Atan2, Z0HAynn, vm::Atan2<double, vm::HA>)
EXPORT_BINARY(d, Atan2, Z0EPnnn, vm::Atan2<double, vm::EP>)
EXPORT_BINARY(s, Atan2pi, Z0LAynn, vm::Atan2pi<float, vm::LA>)
EXPORT_BINARY(s, Atan2pi, Z0HAynn, vm::Atan2pi<float, vm::HA>)
EXPORT_BINARY(s, Atan2pi, Z0EPnnn, vm::Atan2pi<float, vm::EP>)
EXPORT_BINARY(d, Atan2pi, Z0LAynn, vm::Atan2pi<double, vm::LA>)
EXPORT_BINARY(d, Atan2pi, Z0HAynn, vm::Atan2pi<double, vm::HA>)
EXPORT_BINARY(d, Atan2pi, Z0EPnnn, vm::Atan2pi<double, vm::EP>)
