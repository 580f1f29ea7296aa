// z^w = e^(w ln z) of complex numbers. The error of the exponent becomes one of the result's size, so doubles take the
// logarithm, its products and their sums in pairs; singles take them in doubles.
// Worst distance from the exact power in ulps of its greater part: 0.50 (single) and 0.75 (double).
#include "vm/kernels/complex/by_doubles.hpp"
#include "vm/kernels/complex/scalar.hpp"
#include "vm/numerics/arc_tangent.hpp"
#include "vm/numerics/complex_exponential.hpp"
#include "vm/numerics/power.hpp"

namespace vm {
namespace {
using V = Vec<double>;

/// ln|z| and the angle of z, for x, y >= 0.
template <class Low>
struct Logarithm {
  Pair<V, Low> size, angle;
};
Logarithm<V> logarithm(V x, V y, V) {
  constexpr Pair<double> halfLn2 = {0x1.62e42fefa39efp-2, 0x1.abc9e3b39803fp-57};
  // With the greater part in [1, 2) no square leaves the range of ordinary numbers.
  const V k = exponent(max(x, y)), a = scale(x, -k), b = scale(y, -k);
  const auto square = sumOfProducts(a, a, b, b), log2 = log2InParts<HA>(square.high, square.low, k + k);
  return {fastTwoSum(log2.high, log2.low) * Pair<V>{halfLn2.high, halfLn2.low}, preciseAngle(b, a)};
}
Logarithm<Nothing> logarithm(V x, V y, Nothing) {
  const auto square = twoSum(x * x, y * y);
  const auto angle = angleInParts<LA>(TurnedPoint<double>(y, x));
  return {{ln<LA>(square.high, square.low) * V(0.5), {}}, {angle.high + angle.low, {}}};
}

Pair<V> mirrored(Pair<V> angle) {
  const auto rest = fastTwoSum(V(halfTurn<Radians, double>[0]), -angle.high);
  return {rest.high, rest.low + (V(halfTurn<Radians, double>[1]) - angle.low)};
}
Pair<V, Nothing> mirrored(Pair<V, Nothing> angle) { return {V(halfTurn<Radians, double>[0]) - angle.high, {}}; }

/// NaNs where scalar code has to compute the power.
template <class Low>
[[gnu::always_inline]] inline Vec<std::complex<double>> power(const Vec<std::complex<double>>& z,
                                                              const Vec<std::complex<double>>& w) {
  constexpr Accuracy accuracy = std::is_same_v<Low, V> ? HA : LA;
  const V x = z.re(), y = z.im(), u = w.re(), v = w.im();
  auto [size, angle] = logarithm(abs(x), abs(y), Low());
  angle = select(isAny<NegativeFinite | NegativeZero>(x), mirrored(angle), angle);
  angle = {angle.high ^ signOf(y), angle.low ^ signOf(y)};

  const auto re = size * u + angle * -v, im = angle * u + size * v;
  Angle<double> turned = reduceByParts<16, true>(im.high);
  if constexpr (accuracy == HA) {
    const auto sum = twoSum(turned.high, im.low);
    turned = {turned.step, sum.high, sum.low + turned.low};
  }
  const V withSign = select(equal(im.high, V(0.0)), angle.high * u + size.high * v, im.high);  // if it's a zero
  const V inRange = select(lessEqual<Compare::Quiet>(abs(im.high), V(largestByParts<double>)), re.high, V(NAN));
  return exponentialOfComplex<accuracy>(inRange, withSign, turned, re.low);
}

Vec<std::complex<double>> power(const Vec<std::complex<double>>& z, const Vec<std::complex<double>>& w) {
  return power<V>(z, w);
}
Vec<std::complex<float>> power(const Vec<std::complex<float>>& z, const Vec<std::complex<float>>& w) {
  return inDoubles([](const auto& z, const auto& w) { return power<Nothing>(z, w); }, z, w);
}

/// Overflow is reported where no part of z or w is zero, infinite or a NaN.
template <class T>
int powerOfSpecial(std::complex<T> z, std::complex<T> w, std::complex<T>& r) {
  if (hasNaN(r)) r = static_cast<std::complex<T>>(ozt_tup_kernel_cpow_scalar(z, w));
  const auto isOrdinary = [](std::complex<T> a) { return isFinite(a) && a.real() != 0 && a.imag() != 0; };
  return isOrdinary(z) && isOrdinary(w) ? overflow(r) : TupStatusOk;
}

template <class T>
struct Pow : Binary<std::complex<T>> {
  using Environment = MaskedExceptions;
  using V = Vec<std::complex<T>>;
  typename V::Mask core(V z, V w, V& r) const {
    r = power(z, w);
    return notFinite(r);
  }
  int special(std::complex<T> z, std::complex<T> w, std::complex<T>& r) const { return powerOfSpecial(z, w, r); }
};

template <class T>
struct Powx : Unary<std::complex<T>> {
  using Environment = MaskedExceptions;
  using V = Vec<std::complex<T>>;
  std::complex<T> w;
  Powx(std::complex<T> w) : w(w) {}

  typename V::Mask core(V z, V& r) const {
    r = power(z, V(w));
    return notFinite(r);
  }
  int special(std::complex<T> z, std::complex<T>& r) const { return powerOfSpecial(z, w, r); }
};
}  // namespace
}  // namespace vm

EXPORT_BINARY(c, Pow, EXHAynn, vm::Pow<float>)
EXPORT_BINARY(z, Pow, EXHAynn, vm::Pow<double>)
EXPORT_SCALAR(c, Powx, EXHAynn, vm::Powx<float>)
EXPORT_SCALAR(z, Powx, EXHAynn, vm::Powx<double>)
