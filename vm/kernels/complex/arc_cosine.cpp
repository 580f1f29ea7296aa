// Acos, Asin, Acosh and Asinh of complex numbers. With acos(x + iy) = t - is for a point of the first quadrant,
//
//     x = cos t cosh s,   y = sin t sinh s,   sinh^2 s and sin^2 t = √(m^2 + y^2) ± m,   m = (x^2 + y^2 - 1) / 2.
//
// One of these roots is y divided by the other. s is ln(cosh s + sinh s), and t the angle of the point
// (x, sin t cosh s). Differences cancel in m alone, and never so much that its error matters next to y.
// Worst errors of each part in ulps: 0.54 (single) and 0.75 (double).
#include "vm/kernels/complex/by_doubles.hpp"
#include "vm/kernels/complex/scalar.hpp"
#include "vm/numerics/arc_tangent.hpp"
#include "vm/numerics/logarithm.hpp"
#include "vm/numerics/square_root.hpp"

namespace vm {
namespace {
using V = Vec<double>;
using Result = Vec<std::complex<double>>;

/// A square root with half its reciprocal, which is good to 2^-27.
template <class Low>
struct Root {
  Pair<V, Low> root;
  V half;
  explicit Root(Pair<V, Low> x) {
    SquareRoot<V> s(x.high, min(reciprocalRootEstimate(x.high), V(0x1p520)));  // finite, so that the root of 0 is 0
    s.step();
    half = s.h;
    root.high = s.corrected(fnma(s.g, s.g, x.high));
    if constexpr (std::is_same_v<Low, V>) root.low = (fnma(root.high, root.high, x.high) + x.low) * half;
  }
  /// y / root
  Pair<V, Low> divide(V y) const {
    const V perRoot = half + half, estimate = y * perRoot;
    const V quotient = fma(fnma(estimate, root.high, y), perRoot, estimate);
    if constexpr (std::is_same_v<Low, V>)
      return {quotient, fnma(quotient, root.low, fnma(quotient, root.high, y)) * perRoot};
    else
      return {quotient, {}};
  }
};

/// For x, y >= 0. The angles are NaN for infinities, NaNs and numbers beyond 2^255.
template <class Low>
class ArcCosine {
  static constexpr Accuracy accuracy = std::is_same_v<Low, V> ? HA : EP;
  Pair<V, Low> sinh, cosh, height;  // height = sin t cosh s
  Low lost;                         // what its lower part adds to the angle, divided by x

 public:
  ArcCosine(V x, V y) {
    const auto m = product<Low>(x, x * V(0.5)) + V(-0.5) + product<Low>(y, y * V(0.5));
    const auto root = Root(m * m + product<Low>(y, y)).root;
    const V sign = signOf(m.high);
    const Root greater(root + Pair<V, Low>{m.high ^ sign, m.low ^ sign});
    const auto smaller = greater.divide(y);
    const auto outside = less<Compare::Quiet>(V(0.0), m.high);
    sinh = select(outside, greater.root, smaller);
    const Root rootOfCosh(sinh * sinh + V(1.0));
    cosh = rootOfCosh.root;
    height = select(outside, smaller, greater.root) * cosh;
    const V perCosh = rootOfCosh.half + rootOfCosh.half;  // cosh s is the distance of the point
    lost = perCosh * perCosh * height.low;
    // Rounding errors of smaller numbers could be lost.
    if constexpr (accuracy == HA) height.high = select(isTiny(x, 0x1p-450) | isTiny(y, 0x1p-450), V(NAN), height.high);
  }

  /// s
  V logarithm() const {
    constexpr double tiny = accuracy == HA ? 0x1p-27 : 0x1p-14;  // up to there it is sinh s
    const V sum = cosh.high + sinh.high, rest = sinh.high - (sum - cosh.high);
    return select(less<Compare::Quiet>(sinh.high, tiny), sinh.high + sinh.low,
                  ln<accuracy>(sum, rest + (cosh.low + sinh.low)));
  }
  /// t, or pi - t where x is negative.
  V angleFromRealAxis(V x) const {
    const auto left = less<Compare::Quiet>(x, V(0.0));
    const Pair<V> t = angleInParts<accuracy>(TurnedPoint<double>(height.high, abs(x)), left);
    return t.high + (t.low + x * lost);
  }
  /// pi/2 - t
  V angleFromImaginaryAxis(V x) const {
    const Pair<V> t = angleInParts<accuracy>(TurnedPoint<double>(x, height.high));
    return t.high + (t.low - x * lost);
  }
};

struct Acos {
  template <class Low>
  static Result of(V x, V y) {
    const ArcCosine<Low> z(abs(x), abs(y));
    return {z.angleFromRealAxis(x), z.logarithm() | signOf(-y)};
  }
  static constexpr auto scalar = ozt_tup_kernel_cacos_scalar;
};
struct Asin {
  template <class Low>
  static Result of(V x, V y) {
    const ArcCosine<Low> z(abs(x), abs(y));
    return {z.angleFromImaginaryAxis(abs(x)) | signOf(x), z.logarithm() | signOf(y)};
  }
  static constexpr auto scalar = ozt_tup_kernel_casin_scalar;
};
struct Acosh {
  template <class Low>
  static Result of(V x, V y) {
    const ArcCosine<Low> z(abs(x), abs(y));
    return {z.logarithm(), z.angleFromRealAxis(x) | signOf(y)};
  }
  static constexpr auto scalar = ozt_tup_kernel_cacosh_scalar;
};
/// asinh z = -i asin(iz)
struct Asinh {
  template <class Low>
  static Result of(V x, V y) {
    const ArcCosine<Low> z(abs(y), abs(x));
    return {z.logarithm() | signOf(x), z.angleFromImaginaryAxis(abs(y)) | signOf(y)};
  }
  static constexpr auto scalar = ozt_tup_kernel_casinh_scalar;
};
}  // namespace
}  // namespace vm

EXPORT_BY_DOUBLES(Acos)
EXPORT_BY_DOUBLES(Asin)
EXPORT_BY_DOUBLES(Acosh)
EXPORT_BY_DOUBLES(Asinh)
