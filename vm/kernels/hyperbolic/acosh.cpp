// acosh x = ln(x + √(x² - 1)), from x - 1, which is exact. The logarithm gets what its argument lost in rounding, so
// that nothing is missing next to 1.
// Worst errors over all floats and 10^7 doubles, in ulps: HA 0.67 and 0.57, EP 61 and 5.0e6.
#include "vm/frame/exports.hpp"
#include "vm/kernels/hyperbolic/domain.hpp"
#include "vm/numerics/logarithm.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct Acosh : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 4;
  static constexpr T huge = single ? 0x1p63 : 0x1p511;  // whose square is still finite, and doesn't miss the 1

  Mask core(V x, V& y) const {
    const V d = x - V(T(1)), twice = d + d, square = fma(d, d, twice), root = sqrt(square), sum = x + root;
    V lost = root - (sum - x);
    if constexpr (A == HA) {
      const V missing = fnma(root, root, square) + fma(d, d, twice - square);
      lost = fma(missing, reciprocalRootEstimate(square) * T(0.5), lost);
    }
    y = ln<A>(sum, lost);
    return lessEqual(x, T(1)) | notLess(x, huge);
  }

  Mask settle(V x, V& y, Mask special) const {
    y = select(equal(x, T(1)), T(0), y);
    y = select(notLess<Compare::Quiet>(x, huge), select(isAny<Infinity>(x), x, ln<A>(x, Nothing(), V(T(1)))), y);
    return special & (less<Compare::Quiet>(x, T(1)) | isAny<NotANumber>(x));
  }
  int special(T x, T& y) const {
    if (x == x) return outsideDomain(x, y);  // x < 1 would raise a flag for NaNs
    y = x * x;
    return TupStatusOk;
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Acosh, Z0LAynn, vm::Acosh<float, vm::HA>)
EXPORT_UNARY(s, Acosh, Z0HAynn, vm::Acosh<float, vm::HA>)
EXPORT_UNARY(s, Acosh, Z0EPnnn, vm::Acosh<float, vm::EP>)
EXPORT_UNARY(d, Acosh, Z0LAynn, vm::Acosh<double, vm::HA>)
EXPORT_UNARY(d, Acosh, Z0HAynn, vm::Acosh<double, vm::HA>)
EXPORT_UNARY(d, Acosh, Z0EPnnn, vm::Acosh<double, vm::EP>)
