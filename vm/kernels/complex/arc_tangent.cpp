// Atan and Atanh of complex numbers. For x >= 0
//
//     atanh(x + iy) = ln(1 + q) / 4 + i t / 2,   q = 4x / ((x - 1)^2 + y^2),
//
// where t is the angle of the point (1 - x^2 - y^2, 2y).
// Worst errors of each part in ulps: 0.52 (single) and 0.77 (double).
#include "vm/numerics/arc_tangent.hpp"

#include "vm/kernels/complex/by_doubles.hpp"
#include "vm/kernels/complex/scalar.hpp"
#include "vm/numerics/logarithm.hpp"

namespace vm {
namespace {
using V = Vec<double>;

/// Both parts for x, y >= 0. The real one is NaN for 1, infinities, NaNs and numbers beyond 2^511.
template <class Low>
struct ArcTangent {
  static constexpr Accuracy accuracy = std::is_same_v<Low, V> ? HA : EP;
  V real, imaginary;

  ArcTangent(V x, V y) {
    const auto y2 = product<Low>(y, y);
    const auto from1 = sum<Low>(x, V(-1.0)), distance2 = from1 * from1 + y2;
    real = quarterOfLogarithm(x * V(4.0), distance2);
    imaginary = halfOfAngle(y + y, product<Low>(x, x) + V(-1.0) + y2);
    if constexpr (accuracy == HA) real = select(isTiny(x, 0x1p-450) | isTiny(y, 0x1p-450), V(NAN), real);
  }

 private:
  /// ln(1 + a/b) / 4
  static V quarterOfLogarithm(V a, Pair<V, Low> b) {
    const V estimate = reciprocalEstimate(b.high), perB = fma(fnma(b.high, estimate, V(1.0)), estimate, estimate);
    const V near = a * perB, q = fma(fnma(near, b.high, a), perB, near), sum = q + V(1.0), rest = q - (sum - V(1.0));
    if constexpr (accuracy == HA) {
      const V qLow = fnma(q, b.low, fnma(q, b.high, a)) * perB;
      const V ofSmall = q + fma(q * q, V(-0.5), qLow);
      return select(less<Compare::Quiet>(q, 0x1p-28), ofSmall, ln<HA>(sum, rest + qLow)) * V(0.25);
    } else {
      return ln<EP>(sum, rest) * V(0.25);
    }
  }
  /// Half the angle of (-x, y).
  static V halfOfAngle(V y, Pair<V, Low> x) {
    const auto left = less<Compare::Quiet>(V(0.0), x.high);
    const Pair<V> t = angleInParts<accuracy>(TurnedPoint<double>(y, abs(x.high)), left);
    const auto ofLow = y * reciprocalEstimate(fma(x.high, x.high, y * y)) * x.low;
    return (t.high + (t.low + ofLow)) * V(0.5);
  }
};

struct Atanh {
  template <class Low>
  static Vec<std::complex<double>> of(V x, V y) {
    const ArcTangent<Low> z(abs(x), abs(y));
    return {z.real | signOf(x), z.imaginary | signOf(y)};
  }
  static constexpr auto scalar = ozt_tup_kernel_catanh_scalar;
};
/// atan z = -i atanh(iz)
struct Atan {
  template <class Low>
  static Vec<std::complex<double>> of(V x, V y) {
    const ArcTangent<Low> z(abs(y), abs(x));
    return {z.imaginary | signOf(x), z.real | signOf(y)};
  }
  static constexpr auto scalar = ozt_tup_kernel_catan_scalar;
};
}  // namespace
}  // namespace vm

EXPORT_BY_DOUBLES(Atan)
EXPORT_BY_DOUBLES(Atanh)
