// asin x, in radians or in half turns. See ArcSeries for the method.
// Worst errors over all floats and 10^7 doubles, in ulps: LA 3.0 and 2.8, HA 0.75 and 0.75, EP 700 and 3.1e6.
#include "vm/frame/exports.hpp"
#include "vm/numerics/arc_sine.hpp"

namespace vm {
namespace {
template <Unit U, class T, Accuracy A>
struct ArcSine : Unary<T> {
  using V = Vec<T>;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 4;

  typename V::Mask core(V x, V& y) const {
    const V a = abs(x);
    const ArcSeries<A, T> series(a);
    const auto base = [&](T quarter, T) { return select(series.large, V(quarter), V(T(0))); };
    y = series.template addedTo<U>(base, select(series.large, -series.s, series.s)) | signOf(x);
    return less(V(T(1)), a);
  }
  int special(T x, T& y) const { return noSine(x, y); }
};
template <class T, Accuracy A>
using Asin = ArcSine<Radians, T, A>;
template <class T, Accuracy A>
using Asinpi = ArcSine<HalfTurns, T, A>;
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Asin, Z0LAynn, vm::Asin<float, vm::LA>)
EXPORT_UNARY(s, Asin, Z0HAynn, vm::Asin<float, vm::HA>)
EXPORT_UNARY(s, Asin, Z0EPnnn, vm::Asin<float, vm::EP>)
EXPORT_UNARY(d, Asin, Z0LAynn, vm::Asin<double, vm::LA>)
EXPORT_UNARY(d, Asin, Z0HAynn, vm::Asin<double, vm::HA>)
EXPORT_UNARY(d, Asin, Z0EPnnn, vm::Asin<double, vm::EP>)
EXPORT_UNARY(s, Asinpi, Z0LAynn, vm::Asinpi<float, vm::LA>)
EXPORT_UNARY(s, Asinpi, Z0HAynn, vm::Asinpi<float, vm::HA>)
EXPORT_UNARY(s, Asinpi, Z0EPnnn, vm::Asinpi<float, vm::EP>)
EXPORT_UNARY(d, Asinpi, Z0LAynn, vm::Asinpi<double, vm::LA>)
EXPORT_UNARY(d, Asinpi, Z0HAynn, vm::Asinpi<double, vm::HA>)
EXPORT_UNARY(d, Asinpi, Z0EPnnn, vm::Asinpi<double, vm::EP>)
