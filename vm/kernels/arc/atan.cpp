// atan x, in radians or in half turns: the angle of the point (1, x). See TurnedPoint for the method.
// Worst errors over all floats and 10^7 doubles, in ulps: LA 2.2 and 1.9, HA 0.78 and 0.75, EP 104 and 1.8e6.
#include "vm/frame/exports.hpp"
#include "vm/numerics/arc_tangent.hpp"

namespace vm {
namespace {
template <Unit U, class T, Accuracy A>
struct ArcTangent : Unary<T> {
  using V = Vec<T>;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 4;

  V apply(V x) const {
    const V a = signallingMin(V(T(0x1p60)), abs(x));  // already a quarter turn
    return angle<A, U>(TurnedPoint<T>(a, V(T(1)))) | signOf(x);
  }
};
template <class T, Accuracy A>
using Atan = ArcTangent<Radians, T, A>;
template <class T, Accuracy A>
using Atanpi = ArcTangent<HalfTurns, T, A>;

/// In HA tiny results need more care, and only signalling NaNs raise a flag.
template <class T>
struct AccurateAtanpi : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr int vectors = 4;

  Mask core(V x, V& y) const {
    const V a = min(V(T(0x1p60)), abs(x)), size = angle<HA, HalfTurns>(TurnedPoint<T>(a, V(T(1))));
    y = size | signOf(x);
    return isTiny(size, T(V::count == 16 ? 0x1p-90 : 0x1p-900)) | isAny<SignallingNaN>(x);
  }
  Mask settle(V x, V& y, Mask special) const {
    y = select(special, angleOfAnyPoint<HalfTurns>(x, V(T(1))), y);
    return special & isAny<SignallingNaN>(x);
  }
  void special(T x, T& y) const { y = x + x; }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Atan, Z0LAynn, vm::Atan<float, vm::LA>)
EXPORT_UNARY(s, Atan, Z0HAynn, vm::Atan<float, vm::HA>)
EXPORT_UNARY(s, Atan, Z0EPnnn, vm::Atan<float, vm::EP>)
EXPORT_UNARY(d, Atan, Z0LAynn, vm::Atan<double, vm::LA>)
EXPORT_UNARY(d, Atan, Z0HAynn, vm::Atan<double, vm::HA>)
EXPORT_UNARY(d, Atan, Z0EPnnn, vm::Atan<double, vm::EP>)
EXPORT_UNARY(s, Atanpi, Z0LAynn, vm::Atanpi<float, vm::LA>)
EXPORT_UNARY(s, Atanpi, Z0HAynn, vm::AccurateAtanpi<float>)
EXPORT_UNARY(s, Atanpi, Z0EPnnn, vm::Atanpi<float, vm::EP>)
EXPORT_UNARY(d, Atanpi, Z0LAynn, vm::Atanpi<double, vm::LA>)
EXPORT_UNARY(d, Atanpi, Z0HAynn, vm::AccurateAtanpi<double>)
EXPORT_UNARY(d, Atanpi, Z0EPnnn, vm::Atanpi<double, vm::EP>)
