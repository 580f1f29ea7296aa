// 1/sqrt(x) from the processor's estimate y: with e = 1 - x y y it is y (1 - e)^(-1/2), of which the accuracy decides
// the terms. Worst errors in ulps: LA 1.04 of all singles and 1.12 of 10^7 doubles, HA 0.58 and 0.64, EP 939 and 4.3e7.
#include <cmath>
#include <limits>

#include "simd/polynomial.hpp"
#include "vm/frame/exports.hpp"
#include "vm/kernels/roots/pole.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct InvSqrt : Unary<T> {
  using V = Vec<T>;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 2;

  typename V::Mask core(V x, V& y) const {
    y = reciprocalRootEstimate(x);
    if constexpr (!single || A != EP) {
      const V root = x * y;
      V e = fnma(root, y, T(1));
      if constexpr (A == HA) e = fnma(fms(x, y, root), y, e);  // what the rounding of the root took away
      const V terms =
          single || A == EP ? V(T(0.5)) : polynomial(e, T(0.5), T(0x1.8000004600001p-2), T(0x1.4000005e80001p-2));
      y = fma(terms, y * e, y);
    }
    return isAny<Zero | Infinity | NegativeFinite>(x);
  }

  int special(T x, T& y) const {
    if (!(x < 0)) return reciprocalOfSpecial(x, y);
    y = std::isinf(x) ? x / x : std::numeric_limits<T>::quiet_NaN();
    return TupStatusDomain;
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, InvSqrt, Z0LAynn, vm::InvSqrt<float, vm::LA>)
EXPORT_UNARY(s, InvSqrt, Z0HAynn, vm::InvSqrt<float, vm::HA>)
EXPORT_UNARY(s, InvSqrt, Z0EPnnn, vm::InvSqrt<float, vm::EP>)
EXPORT_UNARY(d, InvSqrt, Z0LAynn, vm::InvSqrt<double, vm::LA>)
EXPORT_UNARY(d, InvSqrt, Z0HAynn, vm::InvSqrt<double, vm::HA>)
EXPORT_UNARY(d, InvSqrt, Z0EPnnn, vm::InvSqrt<double, vm::EP>)
