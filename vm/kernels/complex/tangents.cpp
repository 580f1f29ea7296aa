// Tanh and Tan of complex numbers, by
//
//     tanh(a + ib) = (sinh a cosh a + i sin b cos b) / (sinh^2 a + cos^2 b),   tan z = -i tanh iz.
//
// Nothing cancels below, and all factors come in parts. Nothing is reported.
// Worst errors of each part in ulps: 0.63, 0.77 where it is subnormal.
#include "vm/kernels/complex/arithmetic.hpp"
#include "vm/kernels/complex/scalar.hpp"
#include "vm/numerics/hyperbolic.hpp"
#include "vm/numerics/quotient.hpp"
#include "vm/numerics/sine.hpp"

namespace vm {
namespace {
template <class T, bool circular>
struct Tangent : Unary<std::complex<T>> {
  using Environment = MaskedExceptions;
  using V = Vec<std::complex<T>>;
  using Mask = typename V::Mask;
  static constexpr int vectors = 1;

  [[gnu::always_inline]] Mask core(V z, V& r) const {
    const Vec<T> b = abs(circular ? z.re() : z.im());
    r = fromParts(z, reduceByParts<16, true>(b));
    return notFinite(z) | ~lessEqual<Compare::Quiet>(b, Vec<T>(largestByParts<T>));
  }
  Mask settle(V z, V& r, Mask special) const {
    r = select(special, fromParts(z, reduceLarge(abs(circular ? z.re() : z.im()))), r);
    return special & notFinite(z);
  }
  void special(std::complex<T> z, std::complex<T>& r) const {
    r = static_cast<std::complex<T>>(circular ? ozt_tup_kernel_ctan_scalar(z) : ozt_tup_kernel_ctanh_scalar(z));
  }

 private:
  [[gnu::always_inline]] static V fromParts(V z, const Angle<T>& angle) {
    using R = Vec<T>;
    const R a = circular ? z.im() : z.re(), b = circular ? z.re() : z.im();
    const auto whole = [](const Pair<R>& x) { return fastTwoSum(x.high, x.low); };
    const auto h = hyperbolicInParts(min(R(T(10000)), abs(a)));
    const auto waves = sineCosineInParts(angle);
    const Pair<R> sinh = whole(h.sinh), cosh = whole(h.cosh), sine = whole(waves.sine), cosine = whole(waves.cosine);

    // The hyperbolic factors are divided by 2^k. Products of tiny numbers are formed higher up.
    constexpr int places = sizeof(T) == sizeof(float) ? 60 : 500;
    constexpr T up = sizeof(T) == sizeof(float) ? T(0x1p60) : T(0x1p500);
    const auto raised = [](const Pair<R>& x) { return Pair<R>{x.high * up, x.low * up}; };
    const R perSquare = h.k * T(-2);
    const Pair<R> square = cosine * cosine;
    const Divisor below(sinh * sinh + Pair<R>{scale(square.high, perSquare), scale(square.low, perSquare)});
    const R re = scale(below.divide(raised(sinh) * cosh), R(T(-places))) ^ signOf(a);
    const R im = scale(below.divide(raised(sine) * cosine), perSquare - R(T(places))) ^ signOf(b);
    return circular ? V(im, re) : V(re, im);
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(c, Tanh, EXHAynn, vm::Tangent<float, false>)
EXPORT_UNARY(z, Tanh, EXHAynn, vm::Tangent<double, false>)
EXPORT_UNARY(c, Tan, EXHAynn, vm::Tangent<float, true>)
EXPORT_UNARY(z, Tan, EXHAynn, vm::Tangent<double, true>)
