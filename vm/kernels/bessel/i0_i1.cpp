// The modified Bessel functions I0 and I1: exp|x| times functions that change slowly. Singles are computed in doubles.
// Small I1(x) are x/2 to the last place. Worst errors found: 0.503 ulp in single, 0.613 in double precision.
#include "modified_bessel.inc"
#include "vm/frame/exports.hpp"
#include "vm/numerics/expansion.hpp"
#include "vm/numerics/exponential.hpp"

namespace vm {
namespace {
template <int order>
constexpr auto ofPositive = []<class Low>(Vec<double> x) __attribute__((always_inline)) {
  auto f = expansion<Low>(order == 0 ? scaledI0 : scaledI1, x, 1.0);
  if constexpr (order == 1) f = f * Pair<Vec<double>, Low>{x, {}};
  if constexpr (std::is_same_v<Low, Nothing>) {
    return exponential<EP>(x) * f.high;
  } else {
    const auto e = exponentialInParts(x);
    return scale(roundedProduct(e.value, f), e.k);
  }
};

/// The last arguments with finite results.
template <class T, int order>
constexpr T largest = order == 0 ? 713.9869085439682 : 713.9876098185422;
template <int order>
constexpr float largest<float, order> = order == 0 ? 91.9007645f : 91.9062576f;

template <class T, int order>
struct I : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr bool single = V::count == 16;

  Mask core(V x, V& y) const {
    const V size = abs(x);
    y = inDoubles(ofPositive<order>, size);
    if constexpr (order == 1) {
      constexpr T small = single ? 0x1p-13 : 0x1p-28;
      y = select(less<Compare::Quiet>(size, small), size * T(0.5), y) | signOf(x);
      if constexpr (single) y = y + T(0);  // a single result of 0 has no sign
    }
    return notLessEqual(size, largest<T, order>);
  }
  int special(T x, T& y) const {
    const T size = std::fabs(x) + T(INFINITY);
    y = order == 1 ? std::copysign(size, x) : size;
    return std::isfinite(x) ? TupStatusOverflow : TupStatusOk;
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, I0, EXHAynn, vm::I<float, 0>)
EXPORT_UNARY(d, I0, EXHAynn, vm::I<double, 0>)
EXPORT_UNARY(s, I1, EXHAynn, vm::I<float, 1>)
EXPORT_UNARY(d, I1, EXHAynn, vm::I<double, 1>)
