// The square root of complex numbers: with w = sqrt((|z| + |x|) / 2) and v = |y| / 2w its parts are w and v where x is
// positive, v and w where it is negative. The imaginary part has the sign of y.
//
// Singles are computed in doubles, which hold their squares. Doubles are scaled by a power of four first, and high
// accuracy carries what |z| and w lost in rounding. Nothing is reported.
// Worst errors of each part in ulps: LA 0.56 (single) and 2.6 (double), HA 0.501, but 0.75 where the part is subnormal.
#include "simd/pairs.hpp"
#include "vm/kernels/complex/arithmetic.hpp"
#include "vm/kernels/complex/scalar.hpp"
#include "vm/numerics/square_root.hpp"

namespace vm {
namespace {
template <class V>
struct Parts {
  V w, v;
};

template <Accuracy A>
SquareRoot<Vec<double>> root(Vec<double> x) {
  SquareRoot<Vec<double>> r(x);
  r.step();
  if constexpr (A == HA) r.step();
  return r;
}

/// For numbers whose squares are in range.
template <Accuracy A>
Parts<Vec<double>> plainParts(Vec<double> x, Vec<double> y) {
  const auto w = root<A>((root<A>(fma(x, x, y * y)).g + x) * 0.5);
  return {w.g, y * w.h};
}

template <Accuracy A>
[[gnu::always_inline]] inline Parts<Vec<float>> parts(Vec<float> x, Vec<float> y) {
  const Doubles a(x), b(y);
  const auto first = plainParts<A>(a.first, b.first), second = plainParts<A>(a.second, b.second);
  return {toSingle(Doubles(first.w, second.w)), toSingle(Doubles(first.v, second.v))};
}

template <Accuracy A>
[[gnu::always_inline]] inline Parts<Vec<double>> parts(Vec<double> x, Vec<double> y) {
  using V = Vec<double>;
  // The greater part comes to lie in [1, 4). y may be far smaller, so that its quotient has an exponent of its own.
  const V k = integral<down>(exponent(max(x, y)) * V(0.5)), a = scale(x, V(-2) * k), b = scale(y, V(-2) * k);
  const V m = significand(y), shift = exponent(y) - k;
  if constexpr (A == LA) {
    const auto w = root<HA>((root<HA>(fma(a, a, b * b)).g + a) * 0.5);
    return {scale(w.g, k), scale(m * w.h, shift)};
  } else {
    const Pair<V> square = sumOfProducts(a, a, b, b);
    const auto z = root<HA>(square.high);
    const V zLow = (fnma(z.g, z.g, square.high) + square.low) * z.h;
    const Pair<V> sum = twoSum(z.g, a);
    const auto w = root<HA>(sum.high * 0.5);
    const V wLow = (fnma(w.g, w.g, sum.high * 0.5) + (sum.low + zLow) * 0.5) * w.h;
    const V q = m * w.h, twice = q + q, rest = fnma(twice, wLow, fnma(twice, w.g, m));
    return {scale(w.g + wLow, k), scale(fma(rest, w.h, q), shift)};
  }
}

template <class T, Accuracy A, class E = Environment>
struct Sqrt : Unary<std::complex<T>> {
  using Environment = E;
  using V = Vec<std::complex<T>>;
  using Mask = typename V::Mask;
  static constexpr int vectors = A == HA ? 1 : 2;

  [[gnu::always_inline]] Mask core(V z, V& r) const {
    const Vec<T> x = z.re(), y = z.im();
    const auto [w, v] = parts<A>(abs(x), abs(y));
    const Mask negative = isAny<NegativeFinite | NegativeZero>(x);
    r = {select(negative, v, w), select(negative, w, v) | signOf(y)};
    return isAny<Infinity | NotANumber>(x) | isAny<Infinity | NotANumber>(y) | (isAny<Zero>(x) & isAny<Zero>(y));
  }
  Mask settle(V z, V& r, Mask special) const {
    const Mask zeros = special & isAny<Zero>(z.re()) & isAny<Zero>(z.im());
    r = select(zeros, V(Vec<T>(T(0)), signOf(z.im())), r);
    return special & ~zeros;
  }
  void special(std::complex<T> z, std::complex<T>& r) const {
    r = static_cast<std::complex<T>>(ozt_tup_kernel_csqrt_scalar(z));
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(c, Sqrt, L9LAynn, vm::Sqrt<float, vm::LA>)
EXPORT_UNARY(c, Sqrt, Z0HAynn, vm::Sqrt<float, vm::HA>)
EXPORT_UNARY(z, Sqrt, Z0LAynn, vm::Sqrt<double, vm::LA>)
// The unit-stride form keeps its caller's treatment of subnormals, the strided one follows the thread's mode.
EXPORT_KERNEL(z, Sqrt, EXHAynn, (int n, const std::complex<double>* a, std::complex<double>* r), (n, a, r),
              (vm::Kernel<vm::Sqrt<double, vm::HA, vm::MaskedExceptions>>::contiguous({}, {n, {{a}}, {{r}}})),
              (int n, const std::complex<double>* a, int inca, std::complex<double>* r, int incr),
              inca == 1 && incr == 1,
              (vm::Kernel<vm::Sqrt<double, vm::HA>>::strided({}, {n, {{a, inca}}, {{r, incr}}})))
