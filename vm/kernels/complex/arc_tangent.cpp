// Atan and Atanh of complex numbers. For x >= 0
//
//     atanh(x + iy) = ln(1 + q) / 4 + i a / 2,   q = 4x / ((x - 1)^2 + y^2),
//
// where a is the angle of the point (1 - x^2 - y^2, 2y).
#include "vm/numerics/arc_tangent.hpp"

#include "vm/kernels/complex/by_doubles.hpp"
#include "vm/kernels/complex/scalar.hpp"
#include "vm/numerics/logarithm.hpp"

namespace vm {
namespace {
using V = Vec<double>;
using Mask = V::Mask;

struct Atanh {
  template <class Low>
  static Mask compute(V x, V y, V& re, V& im) {
    constexpr Accuracy accuracy = std::is_same_v<Low, V> ? HA : EP;
    const V a = abs(x), b = abs(y);
    const auto b2 = product<Low>(b, b);

    const auto distance = sum<Low>(a, V(-1.0)), square = distance * distance + b2;
    const V fourA = a * V(4.0), estimate = reciprocalEstimate(square.high);
    const V perSquare = fma(fnma(square.high, estimate, V(1.0)), estimate, estimate), near = fourA * perSquare;
    const V q = fma(fnma(near, square.high, fourA), perSquare, near);
    const V above1 = q + V(1.0), lost = q - (above1 - V(1.0));
    if constexpr (accuracy == HA) {
      const V qLow = fnma(q, square.low, fnma(q, square.high, fourA)) * perSquare;
      re = select(less<Compare::Quiet>(q, 0x1p-28), q + fma(q * q, V(-0.5), qLow), ln<HA>(above1, lost + qLow));
    } else {
      re = ln<EP>(above1, lost);
    }
    re = re * V(0.25) | signOf(x);

    const auto outside = product<Low>(a, a) + V(-1.0) + b2;
    const V twoB = b + b;
    const Pair<V> angle = angleInParts<accuracy>(TurnedPoint<double>(twoB, abs(outside.high)),
                                                 less<Compare::Quiet>(V(0.0), outside.high));
    // The lower part of `outside` turns the point as well.
    const auto turned = twoB * reciprocalEstimate(fma(outside.high, outside.high, twoB * twoB)) * outside.low;
    im = (angle.high + (angle.low + turned)) * V(0.5) | signOf(y);

    Mask special = isAny<NotANumber>(q);  // 1 and -1, infinities, NaNs and numbers beyond 2^511
    if constexpr (accuracy == HA) special = special | isTiny(a) | isTiny(b);
    return special;
  }
  static constexpr auto scalar = ozt_tup_kernel_catanh_scalar;
};

/// atan z = -i atanh(iz)
struct Atan {
  template <class Low>
  static Mask compute(V x, V y, V& re, V& im) {
    return Atanh::compute<Low>(y, x, im, re);
  }
  static constexpr auto scalar = ozt_tup_kernel_catan_scalar;
};
}  // namespace
}  // namespace vm

EXPORT_BY_DOUBLES(Atan)
EXPORT_BY_DOUBLES(Atanh)
