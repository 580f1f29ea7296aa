// The square root. See SquareRoot for the method.
// Worst errors in ulps: LA 0.80 of all singles and 1.4 of 10^7 doubles, HA 0.56 and 0.76, EP 739 and 3.5e7.
#include <limits>

#include "vm/frame/exports.hpp"
#include "vm/numerics/square_root.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct Sqrt : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 2;

  Mask core(V x, V& root) const {
    const V estimate = reciprocalRootEstimate(x);
    SquareRoot<V> near(x, estimate);
    if constexpr (!single && A != EP) near.step();
    if constexpr (A == HA)
      root = corrected(x, near, estimate);
    else
      root = single && A == EP ? near.g : near.corrected();
    // Zeros, which are frequent, and infinity are their own roots.
    Mask special = isAny<Zero | Infinity | NegativeFinite>(x);
    if (special != 0) [[unlikely]] {
      root = select(special, x, root);
      special = isAny<NegativeFinite | NegativeInfinity>(x);
    }
    return special;
  }

  /// The difference x - g g of a tiny x would be subnormal, so it is taken at a greater scale.
  static V corrected(V x, SquareRoot<V> root, V estimate) {
    constexpr T shift = single ? 39 : 458, tinyFrom = single ? 0x1p39 : 0x1p458;
    V difference = fnma(root.g, root.g, x);
    if (const Mask tiny = less(V(tinyFrom), estimate); tiny != 0) [[unlikely]] {
      const V k = select(tiny, V(shift), V(T(0))), scaled = scale(root.g, k);
      difference = fnma(scaled, scaled, scale(x, k + k));
      root.h = scale(root.h, -(k + k));
    }
    return root.corrected(difference);
  }

  /// Of negative numbers. The comparison raises the flag of subnormal ones.
  int special(T x, T& root) const {
    root = x < 0 ? std::numeric_limits<T>::quiet_NaN() : x;
    return TupStatusDomain;
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Sqrt, Z0LAynn, vm::Sqrt<float, vm::LA>)
EXPORT_UNARY(s, Sqrt, Z0HAynn, vm::Sqrt<float, vm::HA>)
EXPORT_UNARY(s, Sqrt, Z0EPnnn, vm::Sqrt<float, vm::EP>)
EXPORT_UNARY(d, Sqrt, Z0LAynn, vm::Sqrt<double, vm::LA>)
EXPORT_UNARY(d, Sqrt, Z0HAynn, vm::Sqrt<double, vm::HA>)
EXPORT_UNARY(d, Sqrt, Z0EPnnn, vm::Sqrt<double, vm::EP>)
