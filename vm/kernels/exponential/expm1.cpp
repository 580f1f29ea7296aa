// e^x - 1 = (2^k - 1) + 2^k (e^r - 1). x = k ln 2 + r with k the nearest multiple of 1/16, for doubles of 1/8. HA keeps
// what both sums lose.
// Worst errors: singles HA 0.585 ulp, LA 1.45, EP 2^-13.6; doubles HA 0.547, LA 2.72, EP 2^-35.5.
#include "vm/frame/exports.hpp"
#include "vm/numerics/exponential.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct Expm1 : Unary<T> {
  using V = Vec<T>;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = single ? 2 : 4;
  static constexpr T ordinary = single ? T(0x1.5a92d6p6) : T(0x1.61da04cbafe44p9);  // from here on the 1 is lost
  static constexpr ExponentialRange<T> range = {
      .largest = single ? T(0x1.62e42ep6) : T(0x1.62e42fefa39efp9), .normal = 0, .smallest = 0};

  typename V::Mask core(V x, V& y) const {
    constexpr int fractions = single ? 16 : 8;
    constexpr T lowest = single ? -64 : -128;  // -1 is the result here and below
    const auto s = steps<fractions>(max(V(lowest), x), ln2<T>);
    const V power = scale(s.power(), s.k);
    if constexpr (A == EP) {
      const V r = s.coarse;
      y = fma(power, fma(r * r, exponentialRemainder<A>(r), r), power - V(T(1)));
    } else if constexpr (A == LA) {
      y = fma(power, fma(s.r * s.r, exponentialRemainder<A>(s.r), s.missing()) + s.r, power - V(T(1)));
    } else {
      const V missing = s.missing(),
              low = fma(s.r * s.r, exponentialRemainder<A>(s.r), fma(s.r, missing, s.rest + missing));
      const auto [less1, lost] = twoSum(power, V(T(-1)));
      const V sum = fma(s.r, power, less1);
      y = sum + (fma(low, power, lost) + fms(power, s.r, sum - less1));
    }
    y = y | signOf(x);
    return lessEqual(V(ordinary), x);
  }
  int special(T x, T& y) const {
    return range.finish(x, y, [](T x) { return static_cast<T>(exponential(x).value()); });
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Expm1, Z0LAynn, vm::Expm1<float, vm::LA>)
EXPORT_UNARY(s, Expm1, Z0HAynn, vm::Expm1<float, vm::HA>)
EXPORT_UNARY(s, Expm1, Z0EPnnn, vm::Expm1<float, vm::EP>)
EXPORT_UNARY(d, Expm1, Z0LAynn, vm::Expm1<double, vm::LA>)
EXPORT_UNARY(d, Expm1, Z0HAynn, vm::Expm1<double, vm::HA>)
EXPORT_UNARY(d, Expm1, Z0EPnnn, vm::Expm1<double, vm::EP>)
