// Cosh, Sinh, Cos and Sin of complex numbers, by
//
//     cosh(a + ib) = cosh a cos b + i sinh a sin b,   sinh(a + ib) = sinh a cos b + i cosh a sin b,
//     cos z = cosh iz,   sin z = -i sinh iz.
//
// Both factors come in parts, so that only the last addition rounds, and powers of two come last: a part may be finite
// where cosh a isn't. Worst errors of each part in ulps: 0.55, 0.79 where it is subnormal.
#include "vm/kernels/complex/arithmetic.hpp"
#include "vm/kernels/complex/scalar.hpp"
#include "vm/numerics/hyperbolic.hpp"
#include "vm/numerics/sine.hpp"

namespace vm {
namespace {
enum Curve { Cosh, Sinh, Cos, Sin };
using Scalar = std::complex<double>(std::complex<double>);

/// Reports overflow of numbers without a zero, and doesn't read the thread's mode.
template <class T, Curve F, Scalar scalar>
struct SineOrCosine : Unary<std::complex<T>> {
  using Environment = MaskedExceptions;
  using V = Vec<std::complex<T>>;
  using Mask = typename V::Mask;
  static constexpr int vectors = 1;
  static constexpr bool circular = F == Cos || F == Sin;

  [[gnu::always_inline]] Mask core(V z, V& r) const {
    const Vec<T> b = abs(circular ? z.re() : z.im());
    r = fromParts(z, reduceByParts<16, true>(b));
    return notFinite(r) | ~lessEqual<Compare::Quiet>(b, Vec<T>(largestByParts<T>));
  }
  Mask settle(V z, V& r, Mask special) const {
    r = select(special, fromParts(z, reduceLarge(abs(circular ? z.re() : z.im()))), r);
    return special & notFinite(r);
  }
  int special(std::complex<T> z, std::complex<T>& r) const {
    r = static_cast<std::complex<T>>(scalar(z));
    return isFinite(z) && z.real() != 0 && z.imag() != 0 ? overflow(r) : TupStatusOk;
  }

 private:
  [[gnu::always_inline]] static V fromParts(V z, const Angle<T>& angle) {
    using R = Vec<T>;
    const R a = circular ? z.im() : z.re(), b = circular ? z.re() : z.im();
    const auto h = hyperbolicInParts(min(R(T(10000)), abs(a)));
    const auto [sine, cosine, sign] = sineCosineInParts(angle);
    // The products are formed higher up, so that those of tiny numbers are normal.
    constexpr int places = sizeof(T) == sizeof(float) ? 60 : 500;
    constexpr T up = sizeof(T) == sizeof(float) ? T(0x1p60) : T(0x1p500);
    const auto times = [&](const Pair<R>& f, const Pair<R>& g) __attribute__((always_inline)) {
      // A sum of zeros loses the sign that sinh 0 gets from a negative sine or cosine.
      const R product = roundedProduct({f.high * up, f.low * up}, g) | signOf(f.high * up * g.high);
      return scale(product ^ sign, h.k - R(T(places)));
    };
    if constexpr (F == Cosh || F == Cos) {
      const R im = times(h.sinh, sine) ^ signOf(a ^ b);
      return {times(h.cosh, cosine), F == Cos ? -im : im};
    } else {
      const R odd = times(h.sinh, cosine) ^ signOf(a), even = times(h.cosh, sine) ^ signOf(b);
      return F == Sinh ? V(odd, even) : V(even, odd);
    }
  }
};
}  // namespace
}  // namespace vm

#define EXPORT(Func, scalar)                                                \
  EXPORT_UNARY(c, Func, EXHAynn, vm::SineOrCosine<float, vm::Func, scalar>) \
  EXPORT_UNARY(z, Func, EXHAynn, vm::SineOrCosine<double, vm::Func, scalar>)
EXPORT(Cosh, ozt_tup_kernel_ccosh_scalar)
EXPORT(Sinh, ozt_tup_kernel_csinh_scalar)
EXPORT(Cos, ozt_tup_kernel_ccos_scalar)
EXPORT(Sin, ozt_tup_kernel_csin_scalar)
