// asinh |x| = ln(|x| + √(x² + 1)). The logarithm gets what its argument lost in rounding, so that nothing is missing
// next to 1.
// Worst errors over all floats and 10^7 doubles, in ulps: HA 0.69 and 0.57, EP 690 and 5.6e6.
#include "vm/frame/exports.hpp"
#include "vm/numerics/logarithm.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct Asinh : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 4;
  static constexpr T huge = single ? 0x1p63 : 0x1p511;  // whose square is still finite, and doesn't miss the 1
  static constexpr T tiny = A == EP ? (single ? 0x1p-6 : 0x1p-14) : single ? 0x1p-12 : 0x1p-27;

  Mask core(V x, V& y) const {
    const V a = abs(x), square = fma(a, a, T(1)), root = sqrt(square), sum = root + a;
    V lost = a - (sum - root);
    if constexpr (A == HA) {
      const V estimate = reciprocalRootEstimate(square), perRoot = fma(fnma(root, estimate, T(1)), estimate, estimate);
      const V missing = fnma(root, root, square) + fma(a, a, V(T(1)) - square);
      lost = fma(missing, perRoot * T(0.5), lost);
    }
    // The sum with 0 flushes subnormals where the thread does.
    y = select(less<Compare::Quiet>(a, tiny), a + T(0), ln<A>(sum, lost)) | signOf(x);
    return notLess(a, huge);
  }

  Mask settle(V x, V& y, Mask special) const {
    const V ofTwice = ln<A>(abs(x), Nothing(), V(T(1))) | signOf(x);
    y = select(special, select(isAny<Infinity>(x), x, ofTwice), y);
    return special & isAny<NotANumber>(x);
  }
  void special(T x, T& y) const { y = x * x; }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Asinh, Z0LAynn, vm::Asinh<float, vm::HA>)
EXPORT_UNARY(s, Asinh, Z0HAynn, vm::Asinh<float, vm::HA>)
EXPORT_UNARY(s, Asinh, Z0EPnnn, vm::Asinh<float, vm::EP>)
EXPORT_UNARY(d, Asinh, Z0LAynn, vm::Asinh<double, vm::HA>)
EXPORT_UNARY(d, Asinh, Z0HAynn, vm::Asinh<double, vm::HA>)
EXPORT_UNARY(d, Asinh, Z0EPnnn, vm::Asinh<double, vm::EP>)
