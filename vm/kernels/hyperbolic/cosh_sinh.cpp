// cosh x and sinh x. |x| = k ln 2 + r, and with s and d for the sum and the difference of 2^k and 2^-k
//     2 cosh x = s cosh r + d sinh r,   2 sinh |x| = d cosh r + s sinh r.
// k is a multiple of 1/16 (singles 1/32), whose powers come from registers; for singles of LA and EP it is whole.
// Worst errors found, in ulps: HA 0.65; LA of Cosh 2.1, of Sinh 1.6 in single and 1.2 in double precision; EP 390 and
// 1300 of Cosh, 1100 of single Sinh.
#include <cmath>
#include <limits>

#include "hyperbolic.inc"
#include "vm/frame/exports.hpp"
#include "vm/numerics/exponential.hpp"

namespace vm {
namespace {
enum Function { Cosh, Sinh };

/// cosh r = 1 + r² p(r²) and sinh r = r + r³ q(r²), for Cosh with |r| <= ln2/32 (singles ln2/64). Sinh has up to twice
/// as much, without a sign.
template <Function F, class T>
constexpr auto& evenPart = coshOfRest<T, sizeof(T) == 4 ? 1 : 3>;
template <Function F, class T>
constexpr auto& oddPart = sinhOfRest<T, sizeof(T) == 4 ? 1 : 3>;
template <>
constexpr double evenPart<Cosh, double>[] = {0x1.0000000000004p-1, 0x1.5555555484f37p-5, 0x1.6c183da08f116p-10};
template <>
constexpr double oddPart<Cosh, double>[] = {0x1.5555555555543p-3, 0x1.1111111286a0cp-7, 0x1.a018d76da03dap-13};
template <>
constexpr float evenPart<Cosh, float>[] = {0x1.00021ep-1f};
template <>
constexpr float oddPart<Cosh, float>[] = {0x1.55559ap-3f};

template <class T, Function F, Accuracy A>
struct OfBothPowers : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  using Bits = typename V::Bits;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 4;
  /// The powers of greater arguments would overflow; from the second number on the results do.
  static constexpr T limit = single ? 0x1.5d589cp6 : 0x1.61d99ffffffffp9,
                     overflow = single ? 0x1.65a9fap6 : 0x1.633ce8fb9f87ep9;

  Mask core(V x, V& y) const {
    const V a = abs(x);
    if constexpr (single && A != HA)
      y = byWholePowers(a);
    else
      y = byFractions(a);
    if constexpr (F == Sinh) y = y | signOf(x);
    return bits(V(limit)) < bits(a);  // NaNs raise no flag
  }
  int special(T x, T& y) const {
    constexpr T greatest = std::numeric_limits<T>::max();
    const T a = std::fabs(x);
    if (!std::isfinite(x)) {
      y = F == Cosh ? x * x : x + x;
      return TupStatusOk;
    }
    if (a >= overflow) {
      y = F == Cosh ? std::numeric_limits<T>::infinity() : x * greatest;
      return TupStatusOverflow;
    }
    Exponential half = exponential(static_cast<double>(a));
    --half.exponent;
    y = static_cast<T>(F == Cosh ? half.value() : std::copysign(half.value(), static_cast<double>(x)));
    return TupStatusOk;
  }

 private:
  static V byFractions(V a) {
    constexpr int n = single ? 32 : 16;
    const Steps<T, n> s = steps < n, F == Cosh ? nearestEven : towardZero > (a, ln2<T>),
                      back{-s.k, {}, {}, {}, Bits(0) - s.index};
    const V up = scale(s.power(), s.k), down = scale(back.power(), back.k), sum = up + down, difference = up - down;
    const V r = s.r, r2 = r * r;
    const V even = polynomial<A == EP>(r2, evenPart<F, T>) * r2, odd = polynomial<A == EP>(r2, oddPart<F, T>) * r2;
    V twice;
    if constexpr (F == Cosh) {
      const V sinh = fma(odd, r, r);
      if constexpr (A == HA)
        twice = sum + fma(difference, sinh, fma(sum, even, fma(up, s.missing(), down - (sum - up))));
      else
        twice = fma(difference, sinh, fma(sum, even, sum));
    } else {
      V low = fnma(down, back.missing(), up * s.missing());
      if constexpr (A == HA) {
        const V first = fma(sum, r, difference), lost = fma(sum, r, difference - first);
        low = (up - difference) - down + low;
        twice = first + (fma(sum, fma(odd, r, s.rest), fma(difference, even, low)) + lost);
      } else {
        twice = difference + fma(sum, fma(odd, r, r), fma(difference, even, low));
      }
    }
    return twice * T(0.5);
  }

  static V byWholePowers(V a) {
    // 2^k / 2 and 2^-k / 2 from the bits of k alone. The polynomials are fits for |r| <= ln2/2, in EP without a 1 that
    // is exact.
    const auto s = steps<1>(a, ln2<T>);
    const Bits half = bits(V(T(0.5))), k = s.index << (std::numeric_limits<T>::digits - 1);
    const V up(half + k), down(half - k), r = s.r, r2 = r * r;
    const V first = F == Cosh ? up + down : up - down, second = F == Cosh ? up - down : up + down;
    if constexpr (A == LA) {
      const V even = polynomial(r2, 0x1p-1f, 0x1.5554e4p-5f, 0x1.6d5146p-10f) * r2;
      const V odd = polynomial(r2, 0x1.5554aep-3f, 0x1.1228c2p-7f) * r2;
      return fma(second, fma(odd, r, r), even * first) + first;
    } else {
      const V even = polynomial(r2, 0x1.fff65ep-2f, 0x1.59472ap-5f),
              odd = polynomial(r2, 0x1.fff792p-1f, 0x1.599a5cp-3f);
      return fma(fma(even * first, r, odd * second), r, first);
    }
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Cosh, Z0LAynn, vm::OfBothPowers<float, vm::Cosh, vm::LA>)
EXPORT_UNARY(s, Cosh, Z0HAynn, vm::OfBothPowers<float, vm::Cosh, vm::HA>)
EXPORT_UNARY(s, Cosh, Z0EPnnn, vm::OfBothPowers<float, vm::Cosh, vm::EP>)
EXPORT_UNARY(d, Cosh, Z0LAynn, vm::OfBothPowers<double, vm::Cosh, vm::LA>)
EXPORT_UNARY(d, Cosh, Z0HAynn, vm::OfBothPowers<double, vm::Cosh, vm::HA>)
EXPORT_UNARY(d, Cosh, Z0EPnnn, vm::OfBothPowers<double, vm::Cosh, vm::EP>)
EXPORT_UNARY(s, Sinh, Z0LAynn, vm::OfBothPowers<float, vm::Sinh, vm::LA>)
EXPORT_UNARY(s, Sinh, Z0HAynn, vm::OfBothPowers<float, vm::Sinh, vm::HA>)
EXPORT_UNARY(s, Sinh, Z0EPnnn, vm::OfBothPowers<float, vm::Sinh, vm::EP>)
EXPORT_UNARY(d, Sinh, Z0LAynn, vm::OfBothPowers<double, vm::Sinh, vm::LA>)
EXPORT_UNARY(d, Sinh, Z0HAynn, vm::OfBothPowers<double, vm::Sinh, vm::HA>)
