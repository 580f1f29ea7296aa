// tan(pi x). What x is beyond the nearest 1/16 (singles 1/32) of a half turn is exact, however large x is.
// Worst errors found: HA 0.55 ulp, next to subnormal results below 1; LA 3.7 in single and 2.9 in double precision; EP
// 890 ulp and 2^-40.
#include "vm/frame/exports.hpp"
#include "vm/numerics/tangent.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct Tanpi : Unary<T> {
  using V = Vec<T>;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 4;

  V apply(V x) const {
    const ExactAngle<T> angle = stepsOfHalfTurns<tangentSteps<T>>(abs(x));
    A == HA ? raiseFlags<_CMP_EQ_OS>(angle.rest) : raiseFlags(x);
    return tangent<A>(angle, halfTurn<T>) ^ signOf(x);
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Tanpi, Z0LAynn, vm::Tanpi<float, vm::LA>)
EXPORT_UNARY(s, Tanpi, Z0HAynn, vm::Tanpi<float, vm::HA>)
EXPORT_UNARY(s, Tanpi, Z0EPnnn, vm::Tanpi<float, vm::EP>)
EXPORT_UNARY(d, Tanpi, Z0LAynn, vm::Tanpi<double, vm::LA>)
EXPORT_UNARY(d, Tanpi, Z0HAynn, vm::Tanpi<double, vm::HA>)
EXPORT_UNARY(d, Tanpi, Z0EPnnn, vm::Tanpi<double, vm::EP>)
