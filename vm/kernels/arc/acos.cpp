// acos x, in radians or in half turns. See ArcSeries for the method.
// Worst errors over all floats and 10^7 doubles, in ulps: LA 2.5 and 2.3, HA 0.62 and 0.62, EP 530 and 2.3e6.
#include "vm/frame/exports.hpp"
#include "vm/numerics/arc_sine.hpp"

namespace vm {
namespace {
template <Unit U, class T, Accuracy A>
struct ArcCosine : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 4;

  Mask core(V x, V& y) const {
    const V a = abs(x);
    const ArcSeries<A, T> series(a);
    const Mask negative = less<Compare::Quiet>(x, T(0));
    const auto base = [&](T quarter, T half) {
      return select(series.large, select(negative, V(half), V(T(0))), V(quarter));
    };
    y = series.template addedTo<U>(base, select(series.large, series.s, -series.s) ^ signOf(x));
    return ~lessEqual(a, V(T(1)));
  }
  /// NaNs keep their sign, which the steps may have changed.
  Mask settle(V x, V& y, Mask special) const {
    const Mask nan = isAny<NotANumber>(x);
    y = select(nan, x + x, y);
    return special & ~nan;
  }
  int special(T x, T& y) const { return noSine(x, y); }
};
template <class T, Accuracy A>
using Acos = ArcCosine<Radians, T, A>;
template <class T, Accuracy A>
using Acospi = ArcCosine<HalfTurns, T, A>;
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Acos, Z0LAynn, vm::Acos<float, vm::LA>)
EXPORT_UNARY(s, Acos, Z0HAynn, vm::Acos<float, vm::HA>)
EXPORT_UNARY(s, Acos, Z0EPnnn, vm::Acos<float, vm::EP>)
EXPORT_UNARY(d, Acos, Z0LAynn, vm::Acos<double, vm::LA>)
EXPORT_UNARY(d, Acos, Z0HAynn, vm::Acos<double, vm::HA>)
EXPORT_UNARY(d, Acos, Z0EPnnn, vm::Acos<double, vm::EP>)
EXPORT_UNARY(s, Acospi, Z0LAynn, vm::Acospi<float, vm::LA>)
EXPORT_UNARY(s, Acospi, Z0HAynn, vm::Acospi<float, vm::HA>)
EXPORT_UNARY(s, Acospi, Z0EPnnn, vm::Acospi<float, vm::EP>)
EXPORT_UNARY(d, Acospi, Z0LAynn, vm::Acospi<double, vm::LA>)
EXPORT_UNARY(d, Acospi, Z0HAynn, vm::Acospi<double, vm::HA>)
EXPORT_UNARY(d, Acospi, Z0EPnnn, vm::Acospi<double, vm::EP>)
