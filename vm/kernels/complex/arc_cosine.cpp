// Acos, Asin, Acosh and Asinh of complex numbers. With acos(x + iy) = t - is for a point of the first quadrant,
//
//     x = cos t cosh s,   y = sin t sinh s,   sinh^2 s and sin^2 t = √(m^2 + y^2) ± m,   m = (x^2 + y^2 - 1) / 2.
//
// One of these roots is y divided by the other. s is ln(cosh s + sinh s), and t the angle of the point
// (x, sin t cosh s). Differences cancel in m alone, and never so much that its error matters next to y.
#include "vm/kernels/complex/by_doubles.hpp"
#include "vm/kernels/complex/scalar.hpp"
#include "vm/numerics/arc_tangent.hpp"
#include "vm/numerics/logarithm.hpp"
#include "vm/numerics/square_root.hpp"

namespace vm {
namespace {
using V = Vec<double>;
using Mask = V::Mask;

/// A square root with half its reciprocal, which is good to 2^-27.
template <class Low>
struct Root {
  Pair<V, Low> root;
  V half;
  explicit Root(Pair<V, Low> x) {
    SquareRoot<V> s(x.high);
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

/// For x, y >= 0.
template <class Low>
struct ArcCosine {
  static constexpr Accuracy accuracy = std::is_same_v<Low, V> ? HA : EP;
  Pair<V, Low> sinh, cosh, height;  // height = sin t cosh s
  V perCosh;
  Mask special;

  ArcCosine(V x, V y) {
    const auto m = product<Low>(x, x * V(0.5)) + V(-0.5) + product<Low>(y, y * V(0.5));
    const auto root = Root(m * m + product<Low>(y, y)).root;
    const V sign = signOf(m.high);
    const Root greater(root + Pair<V, Low>{m.high ^ sign, m.low ^ sign});
    const auto smaller = greater.divide(y);
    const Mask outside = less<Compare::Quiet>(V(0.0), m.high);
    const auto sine = select(outside, smaller, greater.root);
    sinh = select(outside, greater.root, smaller);
    const Root root2(sinh * sinh + V(1.0));
    cosh = root2.root;
    perCosh = root2.half + root2.half;
    height = sine * cosh;
    // 1 and -1, infinities, NaNs and numbers beyond 2^255 have no height.
    special = isAny<NotANumber>(height.high);
    if constexpr (accuracy == HA) special = special | isTiny(x) | isTiny(y);
  }

  V logarithm() const {
    const V sum = cosh.high + sinh.high, lost = sinh.high - (sum - cosh.high);
    constexpr double tiny = accuracy == HA ? 0x1p-27 : 0x1p-14;  // s is sinh s
    return select(less<Compare::Quiet>(sinh.high, tiny), sinh.high + sinh.low,
                  ln<accuracy>(sum, lost + (cosh.low + sinh.low)));
  }

  /// t, or pi - t where x is negative.
  V fromRealAxis(V x) const {
    const auto left = less<Compare::Quiet>(x, 0.0);
    const Pair<V> t = angleInParts<accuracy>(TurnedPoint<double>(height.high, abs(x)), left);
    return t.high + (t.low + x * missing());
  }
  /// pi/2 - t
  V fromImaginaryAxis(V x) const {
    const Pair<V> t = angleInParts<accuracy>(TurnedPoint<double>(x, height.high));
    return t.high + (t.low - x * missing());
  }

 private:
  /// What the lower part of the height adds to the angle, divided by x: the point has the distance cosh s.
  Low missing() const { return perCosh * perCosh * height.low; }
};

struct Acos {
  template <class Low>
  static Mask compute(V x, V y, V& re, V& im) {
    const ArcCosine<Low> z(abs(x), abs(y));
    re = z.fromRealAxis(x);
    im = z.logarithm() | signOf(-y);
    return z.special;
  }
  static constexpr auto scalar = ozt_tup_kernel_cacos_scalar;
};

struct Asin {
  template <class Low>
  static Mask compute(V x, V y, V& re, V& im) {
    const ArcCosine<Low> z(abs(x), abs(y));
    re = z.fromImaginaryAxis(abs(x)) | signOf(x);
    im = z.logarithm() | signOf(y);
    return z.special;
  }
  static constexpr auto scalar = ozt_tup_kernel_casin_scalar;
};

struct Acosh {
  template <class Low>
  static Mask compute(V x, V y, V& re, V& im) {
    const ArcCosine<Low> z(abs(x), abs(y));
    re = z.logarithm();
    im = z.fromRealAxis(x) | signOf(y);
    return z.special;
  }
  static constexpr auto scalar = ozt_tup_kernel_cacosh_scalar;
};

struct Asinh {
  template <class Low>
  static Mask compute(V x, V y, V& re, V& im) {
    return Asin::compute<Low>(y, x, im, re);
  }
  static constexpr auto scalar = ozt_tup_kernel_casinh_scalar;
};
}  // namespace
}  // namespace vm

EXPORT_BY_DOUBLES(Acos)
EXPORT_BY_DOUBLES(Asin)
EXPORT_BY_DOUBLES(Acosh)
EXPORT_BY_DOUBLES(Asinh)
