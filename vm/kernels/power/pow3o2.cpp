// x^(3/2) as the square root times x. HA adds the error of the root to the last product.
// Worst errors in ulps: LA 1.67 of all singles and 2.3 of 2·10^7 doubles, HA 0.5001 of both and 0.75 where the result
// is subnormal, EP 797 and 3.7e7.
#include <cmath>
#include <limits>

#include "vm/frame/exports.hpp"
#include "vm/numerics/square_root.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct Pow3o2 : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  using Bits = typename V::Bits;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 2;

  Mask core(V x, V& y) const {
    y = power<A>(x);
    // Between these bounds no step leaves the normal range.
    constexpr T least = single ? 0x1p-68 : 0x1p-646, tooLarge = single ? 0x1p84 : 0x1p681;
    return bits(x) - bits(V(least)) >= bits(V(tooLarge)) - bits(V(least));
  }

  /// Other positive numbers x = 4^q m take the same steps with m: x^(3/2) = 2^(3q) m^(3/2).
  Mask settle(V x, V& y, Mask special) const {
    const Bits word = bits(x);
    const Mask left = special & (word >= Bits(V::infinityBits)) & ~(word == Bits(V::signBit));
    const Mask zero = special & ~left & isAny<Zero>(x), scaled = special & ~(left | zero);
    const V q = integral<down>(exponent(x) * T(0.5));
    const V small = power<HA>(scale(x, q * T(-2)));
    y = select(scaled, scaleWithFlags(select(scaled, small, T(1)), select(scaled, q * T(3), T(0))), y);
    y = select(zero, T(0), y);
    return left;
  }

  /// Negative numbers, infinity and NaNs.
  int special(T x, T& y) const {
    if (std::signbit(x) && !std::isnan(x)) {
      y = std::numeric_limits<T>::quiet_NaN();
      return TupStatusDomain;
    }
    y = x + x;
    return TupStatusOk;
  }

 private:
  template <Accuracy B>
  static V power(V x) {
    SquareRoot<V> root(x);
    if constexpr (B == EP) return (single ? root.g : root.corrected()) * x;
    if constexpr (!single) root.step();
    if constexpr (B == LA) return root.corrected() * x;
    root.step();
    return fma(x, root.g, fnma(root.g, root.g, x) * (root.h * x));
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Pow3o2, Z0LAynn, vm::Pow3o2<float, vm::LA>)
EXPORT_UNARY(s, Pow3o2, Z0HAynn, vm::Pow3o2<float, vm::HA>)
EXPORT_UNARY(s, Pow3o2, Z0EPnnn, vm::Pow3o2<float, vm::EP>)
EXPORT_UNARY(d, Pow3o2, Z0LAynn, vm::Pow3o2<double, vm::LA>)
EXPORT_UNARY(d, Pow3o2, Z0HAynn, vm::Pow3o2<double, vm::HA>)
EXPORT_UNARY(d, Pow3o2, Z0EPnnn, vm::Pow3o2<double, vm::EP>)
