// ln|Gamma(x)|: short polynomials from 1/2 to 512, with the zeros at 1 and 2 as factors of their own, Stirling's series
// from there on, and Gamma(x) = Gamma(x + 1) / x below. Negative arguments come by reflection; next to their zeros,
// scalar code is needed. Singles are computed in doubles. Worst errors found: 0.501 ulp in single, 0.60 in double
// precision.
#include "log_gamma.inc"

#include <limits>

#include "vm/frame/exports.hpp"
#include "vm/kernels/gamma/reflection.hpp"
#include "vm/numerics/expansion.hpp"
#include "vm/numerics/log_gamma.hpp"
#include "vm/numerics/logarithm.hpp"

namespace vm {
namespace {
using V = Vec<double>;

template <class Low>
[[gnu::always_inline]] inline Pair<V, Low> logarithm(const Pair<V, Low>& x) {
  if constexpr (std::is_same_v<Low, Nothing>)
    return {ln<LA>(x.high), {}};
  else
    return lnInParts(x.high, x.low).value;
}
template <class V, class Low>
[[gnu::always_inline]] inline Pair<V, Low> minus(const Pair<V, Low>& x) {
  return {-x.high, V(-1.0) * x.low};
}

/// (x - 1/2) ln x - x + ln √(2π) + 1 / 12x - …
template <class Low>
[[gnu::always_inline]] inline Pair<V, Low> stirling(V x) {
  constexpr double lnRootOf2Pi = 0x1.d67f1c864beb5p-1, term1 = 1. / 12, term3 = 1. / 360;
  const Pair<V, Low> ln = logarithm<Low>({x, {}});
  const V r = V(1.0) / x, series = r * fnma(r * r, term3, term1);
  return (ln + V(-1.0)) * Pair<V, Low>{x, {}} + fnma(ln.high + ln.low, 0.5, series + lnRootOf2Pi);
}

/// ln Gamma(x) for x from 1/2 on, ln Gamma(x + 1) for positive x below. Without a low part the result is good to some
/// 30 bits.
template <class Low>
[[gnu::always_inline]] inline Pair<V, Low> fromHalf(V x) {
  const V shift = select(less<Compare::Quiet>(x, 0.5), V(1.0), V(0.0));
  const Pair<V, Low> fromFirst = {x - (V(1.0) - shift), {}}, fromSecond = sum<Low>(x, shift - V(2.0));
  const Pair<V, Low> y = fromFirst * fromSecond * expansion<Low, -1>(lnGammaWithoutZeros, x, shift);
  const auto large = notLess<Compare::Quiet>(x, 512.0);
  return large == 0 ? y : select(large, stirling<Low>(x), y);
}

constexpr auto ofPositive = []<class Low>(V x) __attribute__((always_inline)) {
  Pair<V, Low> y = fromHalf<Low>(x);
  if (const auto small = less<Compare::Quiet>(x, 0.5); small != 0)
    y = select(small, y + minus(logarithm<Low>({x, {}})), y);
  return V(0.0) + y.high + y.low;  // zeros are positive
};

/// ln|Gamma(-x)| = ln pi - ln|x sin(pi x)| - ln Gamma(x) for positive x. Where too much of it cancels, it's a NaN.
constexpr auto ofNegative = []<class Low>(V x) __attribute__((always_inline)) {
  constexpr double tooMuch = std::is_same_v<Low, Nothing> ? 64 : 12;
  constexpr double lnPi = 0x1.250d048e7a1bdp0, lnPiLow = 0x1.7abf2ad8d5088p-57;
  const Pair<V, Low> factor = {select(less<Compare::Quiet>(x, 0.5), V(1.0), x), {}};
  const auto ofProduct = logarithm<Low>(sineOfHalfTurns<Low>(x).size * factor), ofGamma = fromHalf<Low>(x);
  const Pair<V, Low> rest = minus(ofProduct + ofGamma) + V(lnPi);
  const V y = rest.high + (V(lnPiLow) + rest.low);
  return select(less<Compare::Quiet>(abs(y) * tooMuch, abs(ofGamma.high) + 1.0), V(NAN), y);
};

template <class T>
struct LGamma : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr bool single = V::count == 16;
  static constexpr const char* name = single ? "vaZGamma" : "vdLGamma";
  static constexpr T largest = single ? 0x1.895f1ap121 : 0x1.754d9278b51a7p1014;  // with a finite result
  static constexpr T normal = std::numeric_limits<T>::min(), withFractions = single ? 0x1p23 : 0x1p52;

  Mask core(V x, V& y) const {
    y = inDoubles(ofPositive, abs(x));  // negative numbers, which come later, then take no branch
    return notLessEqual(normal, x) | less(largest, x);
  }
  Mask settle(V x, V& y, Mask special) const {
    return reflect(ofNegative, x, y, special, -withFractions, single ? -normal : T(-0x1p-900));
  }
  int special(T x, T& y) const {
    y = static_cast<T>(extended::lnGamma(x));
    if (!std::isinf(y) || std::isinf(x)) return TupStatusOk;
    return x > 0 ? TupStatusOverflow : TupStatusSingularity;
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, LGamma, EXHAynn, vm::LGamma<float>)
EXPORT_UNARY(d, LGamma, EXHAynn, vm::LGamma<double>)
