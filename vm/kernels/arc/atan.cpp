// atan x, in radians or in half turns: the angle of the point (1, x). See TurnedPoint for the method.
// Worst errors over all floats and 10^7 doubles, in ulps: LA 2.2 and 1.9, HA 0.78 and 0.75, EP 104 and 1.8e6.
#include "vm/frame/exports.hpp"
#include "vm/numerics/arc_tangent.hpp"

namespace vm {
namespace {
template <Unit U, class T, Accuracy A>
struct ArcTangent : Unary<T, ""> {
  using V = Vec<T>;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 4, stridedVectors = single || (A == EP && U == Radians) ? 2 : 4;

  template <Compare C>
  V apply(V x) const {
    // Only signalling NaNs raise a flag here.
    if constexpr (A == HA && U == HalfTurns) x = x.v - V(T(0)).v;
    constexpr Compare how = A == HA && U == HalfTurns ? Compare::Quiet : C;
    const V a = min<how>(V(T(0x1p60)), abs(x));  // already a quarter turn
    return angle<A, U>(TurnedPoint<T>(a, V(T(1)))) | signOf(x);
  }
};
template <class T, Accuracy A>
using Atan = ArcTangent<Radians, T, A>;
template <class T, Accuracy A>
using Atanpi = ArcTangent<HalfTurns, T, A>;
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Atan, Z0LAynn, vm::Atan<float, vm::LA>)
EXPORT_UNARY(s, Atan, Z0HAynn, vm::Atan<float, vm::HA>)
EXPORT_UNARY(s, Atan, Z0EPnnn, vm::Atan<float, vm::EP>)
EXPORT_UNARY(d, Atan, Z0LAynn, vm::Atan<double, vm::LA>)
EXPORT_UNARY(d, Atan, Z0HAynn, vm::Atan<double, vm::HA>)
EXPORT_UNARY(d, Atan, Z0EPnnn, vm::Atan<double, vm::EP>)
EXPORT_UNARY(s, Atanpi, Z0LAynn, vm::Atanpi<float, vm::LA>)
EXPORT_UNARY(s, Atanpi, Z0HAynn, vm::Atanpi<float, vm::HA>)
EXPORT_UNARY(s, Atanpi, Z0EPnnn, vm::Atanpi<float, vm::EP>)
EXPORT_UNARY(d, Atanpi, Z0LAynn, vm::Atanpi<double, vm::LA>)
EXPORT_UNARY(d, Atanpi, Z0HAynn, vm::Atanpi<double, vm::HA>)
EXPORT_UNARY(d, Atanpi, Z0EPnnn, vm::Atanpi<double, vm::EP>)
