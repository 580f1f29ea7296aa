// Div of complex numbers: ((xu + yv) + (yu - xv) i) / (u^2 + v^2).
// Singles are divided in double precision, which holds all products exactly and needs no scaling. High accuracy for
// doubles takes all three sums with their rounding errors; EP scales both numbers by powers of two instead, and nothing
// is special there: without a finite quotient its parts are NaN.
// Worst errors of each part: HA 0.501 ulp, EP 2^-14 (single) and 2^-50 (double, of numbers whose parts are less than
// 2^1300 apart).
#include "vm/numerics/quotient.hpp"

#include "simd/pairs.hpp"
#include "vm/kernels/complex/arithmetic.hpp"

namespace vm {
namespace {
/// The quotient where a part is infinite or NaN, or the divisor zero.
template <class T>
std::complex<T> quotientWithoutValue(std::complex<T> a, std::complex<T> b) {
  if (b == T(0)) {
    if (hasNaN(a) && !hasInfinity(a)) return withoutResult(a, b);
    return a * (1 / b.real());
  }
  T scale = 1;
  if (hasInfinity(b)) {
    if (!isFinite(a)) return withoutResult(a, b);
    a *= T(0.25);  // so that the sums below are finite
    b = direction(b);
    scale = 0;
  } else {
    if (!hasInfinity(a) || hasNaN(b)) return withoutResult(a, b);
    a = direction(a);
    scale = INFINITY;
  }
  const T x = a.real(), y = a.imag(), u = b.real(), v = b.imag();
  return {scale * (x * u + y * v), scale * (y * u - x * v)};
}

template <class T>
int quotientOfSpecial(std::complex<T> a, std::complex<T> b, std::complex<T>& r) {
  if (!isFinite(a) || !isFinite(b) || b == T(0)) {
    r = quotientWithoutValue(a, b);
    return TupStatusOk;
  }
  const Exact<T> x = a.real(), y = a.imag(), u = b.real(), v = b.imag(), square = u * u + v * v;
  r = {static_cast<T>((x * u + y * v) / square), static_cast<T>((y * u - x * v) / square)};
  return overflow(r);
}

/// In double precision, for singles.
template <Accuracy A>
Vec<std::complex<float>> quotient(const Vec<std::complex<float>>& a, const Vec<std::complex<float>>& b) {
  const Doubles x(a.re()), y(a.im()), u(b.re()), v(b.im());
  const Doubles square = fma(u, u, v * v);
  Doubles r(reciprocalEstimate(square.first), reciprocalEstimate(square.second));
  if constexpr (A == HA) r = {reciprocal(square.first), reciprocal(square.second)};
  return {toSingle(fma(x, u, y * v) * r), toSingle(fms(y, u, x * v) * r)};
}

struct SingleQuotient : Binary<std::complex<float>> {
  static constexpr int vectors = 2;
  Mask core(V a, V b, V& r) const {
    r = quotient<HA>(a, b);
    return notFinite(r);
  }
  int special(std::complex<float> a, std::complex<float> b, std::complex<float>& r) const {
    return quotientOfSpecial(a, b, r);
  }
};

struct FastSingleQuotient : Binary<std::complex<float>> {
  static constexpr int vectors = 2;
  V apply(V a, V b) const { return quotient<EP>(a, b); }
};

struct DoubleQuotient : Binary<std::complex<double>> {
  static constexpr int vectors = 2;
  Mask core(V a, V b, V& r) const {
    const auto x = a.re(), y = a.im(), u = b.re(), v = b.im();
    const Divisor square(sumOfProducts(u, u, v, v));
    r = {square.divide(sumOfProducts(x, u, y, v)), square.divide(sumOfProducts(y, u, -x, v))};
    return isExtreme(x, y, u, v);
  }

  /// The steps hold for zeros too, unless the divisor is zero; but a zero that they give has yet to get its sign, that
  /// of the numerator. The numerator itself needn't be zero: the quotient may be too small.
  Mask settle(V a, V b, V& r, Mask special) const {
    const auto x = a.re(), y = a.im(), u = b.re(), v = b.im();
    const Mask withZeros = special & ~isExtremeButZero(x, y, u, v) & ~(isAny<Zero>(u) & isAny<Zero>(v));
    const auto re = r.re(), im = r.im();
    r = V(select(withZeros & isAny<Zero>(re), signOf(fma(x, u, y * v)), re),
          select(withZeros & isAny<Zero>(im), signOf(fms(y, u, x * v)), im));
    return special & ~withZeros;
  }
  int special(std::complex<double> a, std::complex<double> b, std::complex<double>& r) const {
    return quotientOfSpecial(a, b, r);
  }
};

struct FastDoubleQuotient : Binary<std::complex<double>> {
  static constexpr int vectors = 2;
  V apply(V a, V b) const {
    // The greater part of the first number comes to lie in [2^660, 2^661), that of the second in [2^340, 2^341).
    // Products stay finite, and most of the range is left to the smaller parts and to what they give.
    const auto order = [](const V& z, double place) {
      const auto e = exponent(max(max(abs(z.re()), abs(z.im())), Vec<double>(0x1p-1022)));
      return e + (e - e) - Vec<double>(place);  // NaN for infinities
    };
    const auto ea = order(a, 660), eb = order(b, 340);
    const auto x = scale(a.re(), -ea), y = scale(a.im(), -ea), u = scale(b.re(), -eb), v = scale(b.im(), -eb);
    const auto square = fma(u, u, v * v), estimate = reciprocal(square);
    const auto r0 = fma(estimate, fnma(square, estimate, 1.0), estimate), yv = y * v, xv = x * v;
    return {scale((fma(x, u, yv) + fms(y, v, yv)) * r0, ea - eb), scale((fms(y, u, xv) - fms(x, v, xv)) * r0, ea - eb)};
  }
};
}  // namespace
}  // namespace vm

EXPORT_BINARY(c, Div, L9HAynn, vm::SingleQuotient)
EXPORT_BINARY(c, Div, Z0EPnnn, vm::FastSingleQuotient)
EXPORT_BINARY(z, Div, Z0HAynn, vm::DoubleQuotient)
EXPORT_BINARY(z, Div, Z0EPnnn, vm::FastDoubleQuotient)
