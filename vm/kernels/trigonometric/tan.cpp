// tan x. x = n pi/16 + r, for singles n pi/32 + r; the tangents of the steps come from a table in registers, that of r
// from an odd polynomial. Greater arguments are reduced by the bits of 2/pi.
// Worst errors found: singles (all of them) HA 0.548 ulp, LA 3.70 at 0x1.ff3e96p-5, EP 887; doubles HA 0.523 at
// 0x1.5923662fef508p+784, LA 2.89 at 0x1.88bb69f7d13fap+46, EP 2^-40.3.
#include "vm/frame/exports.hpp"
#include "vm/numerics/periodic.hpp"
#include "vm/numerics/tangent.hpp"

namespace vm {
namespace {
template <Accuracy A, class T>
struct TanOf : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr bool single = V::count == 16;
  static constexpr int steps = tangentSteps<T>, vectors = 2;
  static constexpr T largestByParts = single ? 0x1p16 : 0x1p38;

  Mask core(V x, V& y) const {
    y = tangent<A>(reduceByParts<steps, A != EP>(x));
    return ~lessEqual(abs(x), V(largestByParts));
  }
  void large(V x, V& y) const { y = tangent<A>(reduceByTurns<2 * steps, A != EP>(x)); }
  int special(T x, T& y) const { return withoutLimit(x, y); }
};
template <Accuracy A>
using SingleTan = TanOf<A, float>;
template <Accuracy A>
using DoubleTan = TanOf<A, double>;
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Tan, Z0LAynn, vm::SingleTan<vm::LA>)
EXPORT_UNARY(s, Tan, Z0HAynn, vm::SingleTan<vm::HA>)
EXPORT_UNARY(s, Tan, Z0EPnnn, vm::SingleTan<vm::EP>)
EXPORT_UNARY(d, Tan, Z0LAynn, vm::DoubleTan<vm::LA>)
EXPORT_UNARY(d, Tan, Z0HAynn, vm::DoubleTan<vm::HA>)
EXPORT_UNARY(d, Tan, Z0EPnnn, vm::DoubleTan<vm::EP>)
