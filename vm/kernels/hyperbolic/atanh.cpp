// atanh |x| = ln(1 + 2|x| / (1 - |x|)) / 2. The logarithm gets what its argument lost in rounding, so that nothing is
// missing next to 1.
// Worst errors over all floats and 10^7 doubles, in ulps: HA 0.69 and 0.56, EP 61 and 5.0e6.
#include <cmath>

#include "vm/frame/exports.hpp"
#include "vm/kernels/hyperbolic/domain.hpp"
#include "vm/numerics/logarithm.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct Atanh : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 4;

  Mask core(V x, V& y) const {
    const V a = abs(x), above = a + a, below = V(T(1)) - a, quotient = above / below, sum = quotient + T(1);
    V lost = quotient - (sum - V(T(1)));
    if constexpr (A == HA) {
      const V belowLost = V(T(1)) - below - a;
      lost = fma(fnma(belowLost, quotient, fnma(below, quotient, above)), reciprocalEstimate(below), lost);
    }
    y = ln<A>(sum, lost);
    if constexpr (A == HA) y = select(less<Compare::Quiet>(a, T(single ? 0x1p-12 : 0x1p-27)), above, y);
    y = (y * T(0.5)) | signOf(x);
    return notLess(a, T(1));
  }

  int special(T x, T& y) const {
    if (x != x) {
      y = x * x;
      return TupStatusOk;
    }
    // Every finite double raises the flag of this division, which GCC would drop where the quotient isn't used.
    const bool atPole = std::abs(x) == 1;
    volatile T zero = 0, pole = single && !atPole ? x : x / zero;
    if (!atPole) return outsideDomain(x, y);
    y = pole;
    return TupStatusSingularity;
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Atanh, Z0LAynn, vm::Atanh<float, vm::HA>)
EXPORT_UNARY(s, Atanh, Z0HAynn, vm::Atanh<float, vm::HA>)
EXPORT_UNARY(s, Atanh, Z0EPnnn, vm::Atanh<float, vm::EP>)
EXPORT_UNARY(d, Atanh, Z0LAynn, vm::Atanh<double, vm::HA>)
EXPORT_UNARY(d, Atanh, Z0HAynn, vm::Atanh<double, vm::HA>)
EXPORT_UNARY(d, Atanh, Z0EPnnn, vm::Atanh<double, vm::EP>)
