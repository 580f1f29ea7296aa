// ln z = ln |z| + i arg z of complex numbers. ln |z| is half the logarithm of |z|^2, which is carried with what it lost
// in rounding: next to the unit circle little else is left. Nothing is reported. The imaginary part is Arg.
// Worst errors of the real part: HA 0.998 ulp, LA 3.3 ulp, EP 2^-17 (single) and 2^-30 (double).
#include "vm/kernels/complex/arithmetic.hpp"
#include "vm/kernels/complex/scalar.hpp"
#include "vm/numerics/arc_tangent.hpp"
#include "vm/numerics/logarithm.hpp"
#include "vm/numerics/squared_distance.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct Ln : Unary<std::complex<T>> {
  using V = Vec<std::complex<T>>;
  using Mask = typename V::Mask;
  static constexpr int vectors = 1;

  [[gnu::always_inline]] Mask core(V z, V& r) const {
    const Vec<T> x = z.re(), y = z.im(), logarithm = logarithmOfDistance(x, y);
    Vec<T> angle;
    const Mask special = angleOfPoint<A, Radians>(y, x, angle) | isAny<Infinity | NotANumber>(logarithm);
    r = {logarithm, angle};
    return special;
  }
  /// Only 0, infinities and NaNs remain.
  Mask settle(V z, V& r, Mask special) const {
    const Vec<T> logarithm = r.re();
    r = select(special, V(logarithm, angleOfAnyPoint<Radians>(z.im(), z.re())), r);
    return special & isAny<Infinity | NotANumber>(logarithm);
  }
  void special(std::complex<T> z, std::complex<T>& r) const {
    r = static_cast<std::complex<T>>(ozt_tup_kernel_clog_scalar(z));
  }

 private:
  static Vec<T> logarithmOfDistance(Vec<T> x, Vec<T> y) {
    const Vec<T> k = exponent(max(abs(x), abs(y))), a = scale(x, -k), b = scale(y, -k);
    if constexpr (A == EP) {
      const auto square = sumOfProducts(a, a, b, b);
      return ln<A>(square.high, square.low, k + k) * T(0.5);
    } else {
      const auto square = squaredDistance(a, b);
      return ln<A>(square.high, square.rest.high, k + k) * T(0.5);
    }
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(c, Ln, Z0LAynn, vm::Ln<float, vm::LA>)
EXPORT_UNARY(c, Ln, Z0HAynn, vm::Ln<float, vm::HA>)
EXPORT_UNARY(c, Ln, Z0EPnnn, vm::Ln<float, vm::EP>)
EXPORT_UNARY(z, Ln, Z0LAynn, vm::Ln<double, vm::LA>)
EXPORT_UNARY(z, Ln, Z0HAynn, vm::Ln<double, vm::HA>)
EXPORT_UNARY(z, Ln, Z0EPnnn, vm::Ln<double, vm::EP>)
