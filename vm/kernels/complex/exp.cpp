// e^z = e^x (cos y + i sin y). See vm/numerics/complex_exponential.hpp for the method.
// Worst errors of each part in ulps: HA 0.55, 0.75 where it is subnormal, LA 1.9.
#include "vm/kernels/complex/arithmetic.hpp"
#include "vm/kernels/complex/scalar.hpp"
#include "vm/numerics/complex_exponential.hpp"

namespace vm {
namespace {
/// Overflow is reported unless a part of z is zero.
template <class T, Accuracy A, class E = Environment>
struct Exp : Unary<std::complex<T>> {
  using Environment = E;
  using V = Vec<std::complex<T>>;
  using Mask = typename V::Mask;
  static constexpr int vectors = 1;

  [[gnu::always_inline]] Mask core(V z, V& r) const {
    r = exponentialOfComplex<A>(z.re(), z.im(), reduceByParts<16, true>(z.im()));
    return needsCare(z, r) | ~lessEqual(abs(z.im()), Vec<T>(largestByParts<T>));
  }
  Mask settle(V z, V& r, Mask special) const {
    r = select(special, exponentialOfComplex<A>(z.re(), z.im(), reduceLarge(z.im())), r);
    return special & needsCare(z, r);
  }
  int special(std::complex<T> z, std::complex<T>& r) const {
    r = static_cast<std::complex<T>>(ozt_tup_kernel_cexp_scalar(z));
    return isFinite(z) && z.real() != 0 && z.imag() != 0 ? overflow(r) : TupStatusOk;
  }

 private:
  /// Infinities and NaNs. High accuracy tells of single ones only where the double e^x overflows, too.
  static Mask needsCare(V z, V r) {
    Mask found = notFinite(r);
    if constexpr (A == HA && sizeof(T) == sizeof(float))
      found &= notLess<Compare::Quiet>(abs(z.re()), Vec<T>(0x1.6232bp9f)) |
               ~lessEqual<Compare::Quiet>(abs(z.im()), Vec<T>(10000.0f));
    return found;
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(c, Exp, Z0LAynn, vm::Exp<float, vm::LA>)
EXPORT_UNARY(c, Exp, Z0HAynn, vm::Exp<float, vm::HA>)
EXPORT_UNARY(z, Exp, Z0LAynn, vm::Exp<double, vm::LA>)
// The unit-stride form keeps its caller's treatment of subnormals, the strided one follows the thread's mode and has a
// name of its own.
EXPORT_KERNEL(z, Exp, L9HAynn, (int n, const std::complex<double>* a, std::complex<double>* r), (n, a, r),
              (vm::Kernel<vm::Exp<double, vm::HA, vm::MaskedExceptions>, "vzExp">::contiguous({}, {n, {{a}}, {{r}}})),
              (int n, const std::complex<double>* a, int inca, std::complex<double>* r, int incr),
              inca == 1 && incr == 1,
              (vm::Kernel<vm::Exp<double, vm::HA>, "vzExpI">::strided({}, {n, {{a, inca}}, {{r, incr}}})))
