// tanh x, by intervals with a polynomial each, whose coefficients come from registers. EP of doubles is u / (u + 2)
// with u = e^2|x| - 1, EP of singles a quotient of two polynomials. Worst errors found, in ulps: HA 0.69, LA 1.39 in
// single and 1.14 in double precision, EP 1760 and 1.7e5.
#include <cmath>

#include "hyperbolic.inc"
#include "vm/frame/exports.hpp"
#include "vm/numerics/exponential.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct Tanh : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  using Bits = typename V::Bits;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 4;

  Mask core(V x, V& y) const {
    const V a = min(V(largest), abs(x));
    if constexpr (A == EP)
      y = byExponential(a);
    else
      y = byIntervals(a);
    y = y | signOf(x);
    return isAny<SignallingNaN>(x);
  }
  /// Raises their flag.
  void special(T x, T& y) const { y = x + x; }

 private:
  static constexpr T largest = single ? 10 : 24;

  static V byIntervals(V a) {
    // Halves of binades from 0.1875 on, or quarters from 0.0546875. The columns are the middle of an interval, the
    // result there as a sum, and the coefficients of the distance from it, of its square and so on.
    constexpr int intervals = single ? 32 : 16, degree = single ? 5 : 16, columns = degree + 3;
    constexpr int places = std::numeric_limits<T>::digits - (single ? 3 : 2);
    constexpr T below = single ? 0.046875 : 0.125;
    const Bits interval = (max(bits(a), bits(V(below))) - bits(V(below))) >> places;
    const auto column = [&](int k) {
      const T* c = &tanhColumns<T, columns * intervals>[k * intervals];
      return lookup(load(c), load(c + V::count), interval);
    };
    const V t = a - column(0);
    V p = column(columns - 1);
#pragma GCC unroll 16
    for (int k = columns - 2; k > 3; --k) p = fma(p, t, column(k));
    if constexpr (A == HA) return fma(column(3), t, fma(p * t, t, column(2))) + column(1);
    return fma(fma(p, t, column(3)), t, column(1));
  }

  static V byExponential(V a) {
    const auto s = steps<8>(a + a, ln2<T>);
    const V power = scale(s.power(), s.k), r = s.coarse, slope = fma(exponentialRemainder<EP>(r), r * r, r);
    const V u = fma(power, slope, power - V(T(1))), below = u + V(T(2)), estimate = reciprocalEstimate(below);
    // The second step serves results that are 1.
    const V reciprocal = fma(fnma(below, estimate, T(1)), estimate, estimate), quotient = u * reciprocal;
    return fnma(fms(below, quotient, u), reciprocal, quotient);
  }
};

/// The comparison raises the flag of NaNs. Behind its limit quotients may exceed 1, as estimates are only good to
/// 2^-14.
template <>
struct Tanh<float, EP> : Unary<float> {
  static constexpr int vectors = 4;

  V apply(V x) const {
    const V a = abs(x), s = a * a;
    const V above = fma(polynomial(s, -0x1.b3c32ap-15f, 0x1.a380cp-4f, 0x1.5f91ccp-11f), a, a);
    const V below = polynomial(s, 1.0f, 0x1.bde204p-2f, 0x1.a41508p-7f);
    return select(lessEqual(V(0x1.3d8p2f), a), 1.0f, reciprocalEstimate(below) * above) | signOf(x);
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Tanh, Z0LAynn, vm::Tanh<float, vm::LA>)
EXPORT_UNARY(s, Tanh, Z0HAynn, vm::Tanh<float, vm::HA>)
EXPORT_UNARY(s, Tanh, Z0EPnnn, vm::Tanh<float, vm::EP>)
EXPORT_UNARY(d, Tanh, Z0LAynn, vm::Tanh<double, vm::LA>)
EXPORT_UNARY(d, Tanh, Z0HAynn, vm::Tanh<double, vm::HA>)
EXPORT_UNARY(d, Tanh, Z0EPnnn, vm::Tanh<double, vm::EP>)

// For elements that a caller's own vector code leaves over, which are infinities, NaNs and numbers next to them.
OZT_EXPORT double ozt_tup_kernel_dtanh_callout(double x) {
  if (std::isnan(x)) return x + x;
  return std::fabs(x) >= 0x1p1023 ? std::copysign(1.0, x) : (x + 1) * x;
}
OZT_EXPORT float ozt_tup_kernel_stanh_callout(float x) { return std::isnan(x) ? x + x : std::copysign(1.0f, x); }
