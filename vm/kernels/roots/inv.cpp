// 1/x: the processor's estimate of 14 bits, and as many Newton steps y + y (1 - x y) as the accuracy needs.
// Worst errors in ulps: HA 0.53 of all singles and 0.54 of 10^7 doubles, EP 710 and 1.7e7.
#include "vm/frame/exports.hpp"
#include "vm/kernels/roots/pole.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct Inv : Unary<T> {
  using V = Vec<T>;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 2;
  static constexpr int steps = (single ? 0 : 1) + (A == EP ? 0 : 1);

  typename V::Mask core(V x, V& y) const {
    y = reciprocalEstimate(x);
    // No step mends an estimate that is infinite or zero.
    const auto special = isAny<Zero | Infinity>(steps == 0 ? x : y);
    for (int i = 0; i < steps; ++i) y = fma(fnma(x, y, T(1)), y, y);
    return special;
  }
  int special(T x, T& y) const { return reciprocalOfSpecial(x, y); }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Inv, Z0HAynn, vm::Inv<float, vm::HA>)
EXPORT_UNARY(s, Inv, Z0EPnnn, vm::Inv<float, vm::EP>)
EXPORT_UNARY(d, Inv, Z0HAynn, vm::Inv<double, vm::HA>)
EXPORT_UNARY(d, Inv, Z0EPnnn, vm::Inv<double, vm::EP>)
