// The square root from the processor's estimate of 1/sqrt(x). Times x it is g, near the root; half of it is h, near
// 1/(2 g). A step of Goldschmidt's brings both closer. The last step corrects g alone, by 1/2 - g h, which is blind to
// half of the rounding error of g, or for HA by x - g g, which sees all of it.
// Worst errors in ulps: LA 0.80 of all singles and 1.4 of 10^7 doubles, HA 0.56 and 0.76, EP 739 and 3.5e7.
#include <limits>

#include "vm/frame/exports.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct Sqrt : Unary<T, ""> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr bool single = V::count == 16;
  static constexpr const char* name = single ? "vsSqrt" : "vdSqrt";
  static constexpr int vectors = 2, stridedVectors = single ? 2 : 4;

  template <Compare C>
  Mask core(V x, V& root) const {
    const V estimate = reciprocalRootEstimate(x);
    V g = x * estimate, h = estimate * T(0.5);
    if constexpr (!single && A != EP) {
      const V c = fnma(g, h, T(0.5));
      g = fma(g, c, g);
      h = fma(h, c, h);
    }
    if constexpr (A == HA)
      root = corrected<C>(x, g, h, estimate);
    else if constexpr (single && A == EP)
      root = g;
    else
      root = fma(g, fnma(g, h, T(0.5)), g);
    // Zeros, which are frequent, and infinity are their own roots.
    Mask special = isAny<Zero | Infinity | NegativeFinite>(x);
    if (special != 0) [[unlikely]] {
      root = select(special, x, root);
      special = isAny<NegativeFinite | NegativeInfinity>(x);
    }
    return special;
  }

  /// g + h (x - g g). The difference of a tiny x would be subnormal, so it is taken at a greater scale.
  template <Compare C>
  static V corrected(V x, V g, V h, V estimate) {
    constexpr T shift = single ? 39 : 458, tinyFrom = single ? 0x1p39 : 0x1p458;
    V difference = fnma(g, g, x);
    if (const Mask tiny = less<C>(V(tinyFrom), estimate); tiny != 0) [[unlikely]] {
      const V k = select(tiny, V(shift), V(T(0))), scaled = scale(g, k);
      difference = fnma(scaled, scaled, scale(x, k + k));
      h = scale(h, -(k + k));
    }
    return fma(h, difference, g);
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
