// Mul and MulByConj of complex numbers: (xu - yv) + (yu + xv) i.
// High accuracy: singles in double precision, which holds their products exactly; doubles as sums of products and their
// rounding errors. EP takes from each part the rounding error of its second product.
// Worst errors of each part in ulps: HA 0.501, EP 1.5.
#include "simd/pairs.hpp"
#include "vm/kernels/complex/arithmetic.hpp"

namespace vm {
namespace {
/// With an infinite part anywhere: an infinity in the direction of the product. A NaN beside an infinite part doesn't
/// count; else it leaves no result, nor does zero times infinity.
template <class T>
std::complex<T> infiniteProduct(std::complex<T> a, std::complex<T> b) {
  const bool aIsInfinite = hasInfinity(a), bIsInfinite = hasInfinity(b);
  if (a == T(0) || b == T(0) || !(aIsInfinite ? bIsInfinite || !hasNaN(b) : bIsInfinite && !hasNaN(a)))
    return withoutResult(a, b);
  if (aIsInfinite) a = direction(a);
  if (bIsInfinite) b = direction(b);
  const T x = a.real(), y = a.imag(), u = b.real(), v = b.imag();
  return {T(INFINITY) * (x * u - y * v), T(INFINITY) * (y * u + x * v)};
}

template <class T>
int productOfSpecial(std::complex<T> a, std::complex<T> b, std::complex<T>& r) {
  if (!isFinite(a) || !isFinite(b)) {
    r = infiniteProduct(a, b);
    return TupStatusOk;
  }
  const Exact<T> x = a.real(), y = a.imag(), u = b.real(), v = b.imag();
  r = {static_cast<T>(x * u - y * v), static_cast<T>(y * u + x * v)};
  return overflow(r);
}

template <class T, bool conjugated>
struct Factors {
  Vec<T> x, y, u, v;
  Factors(Vec<std::complex<T>> a, Vec<std::complex<T>> b)
      : x(a.re()), y(a.im()), u(b.re()), v(conjugated ? -b.im() : b.im()) {}
};

/// ab + cd, rounded once, unless it cancels to the size of the rounding errors or gets lost below the range: `doubtful`
/// are those lanes. Products that are the same but for these errors leave nothing else, and one rounding.
struct RoundedSum {
  Vec<double> value;
  Vec<double>::Mask doubtful;
  RoundedSum(Vec<double> a, Vec<double> b, Vec<double> c, Vec<double> d) {
    const auto first = twoProduct(a, b), second = twoProduct(c, d), sum = twoSum(first.high, second.high);
    value = sum.high + (sum.low + (first.low + second.low));
    const auto size = select(equal(sum.high, 0.0), first.high, value);
    doubtful = ~lessEqual<Compare::Quiet>(fma(abs(first.high), 0x1p-20, 0x1p-960), abs(size));
  }
};

template <class T, bool conjugated>
struct Product : Binary<std::complex<T>> {
  using V = Vec<std::complex<T>>;
  using Mask = typename V::Mask;
  static constexpr int vectors = 2;

  Mask core(V a, V b, V& r) const {
    const Factors<T, conjugated> f(a, b);
    if constexpr (sizeof(T) == sizeof(float)) {
      const Doubles x(f.x), y(f.y), u(f.u), v(f.v);
      r = {toSingle(fms(x, u, y * v)), toSingle(fma(y, u, x * v))};
      return notFinite(r);
    } else {
      const RoundedSum re(f.x, f.u, -f.y, f.v), im(f.y, f.u, f.x, f.v);
      r = {re.value, im.value};
      return re.doubtful | im.doubtful | isAny<Infinity | NotANumber>(re.value + im.value);
    }
  }

  /// Elements with zeros are common in doubles. Each part has only one product then, and one rounding.
  [[gnu::always_inline]] Mask settle(V a, V b, V& r, Mask special) const {
    if constexpr (sizeof(T) == sizeof(double)) {
      const Factors<T, conjugated> f(a, b);
      const Mask x0 = isAny<Zero>(f.x), y0 = isAny<Zero>(f.y), u0 = isAny<Zero>(f.u), v0 = isAny<Zero>(f.v);
      const Mask withZeros = special & (x0 | y0 | u0 | v0);
      // A product that is too small keeps its sign beside one with a zero.
      const Vec<T> yv = f.y * f.v, xv = f.x * f.v;
      const V product(select(y0 | v0, fms(f.x, f.u, yv), -yv), select(x0 | v0, fma(f.y, f.u, xv), xv));
      r = select(withZeros, product, r);
      special = (special & ~withZeros) | (withZeros & notFinite(r));
      if (special != 0) [[unlikely]] {
        V copy = r;  // so that the results stay in registers
        special = settleCancelling(a, b, copy, special);
        r = copy;
      }
    }
    return special;
  }
  int special(std::complex<T> a, std::complex<T> b, std::complex<T>& r) const {
    return productOfSpecial(a, conjugated ? std::conj(b) : b, r);
  }

 private:
  /// Where products cancel, all their rounding errors count.
  [[gnu::noinline]] static Mask settleCancelling(V a, V b, V& r, Mask special) {
    const Factors<T, conjugated> f(a, b);
    const Mask inRange = special & ~isExtreme(f.x, f.y, f.u, f.v);
    const auto re = sumOfProducts(f.x, f.u, -f.y, f.v), im = sumOfProducts(f.y, f.u, f.x, f.v);
    r = select(inRange, V(re.high + re.low, im.high + im.low), r);
    return special & ~inRange;
  }
};

template <class T, bool conjugated>
struct FastProduct : Binary<std::complex<T>> {
  using V = Vec<std::complex<T>>;
  using Mask = typename V::Mask;
  static constexpr int vectors = 2;

  Mask core(V a, V b, V& r) const {
    const auto [x, y, u, v] = Factors<T, conjugated>(a, b);
    const Vec<T> yv = y * v, xv = x * v;
    r = {fms(x, u, yv) - fms(y, v, yv), fma(y, u, xv) - fnma(x, v, xv)};
    return notFinite(r);
  }
  void special(std::complex<T> a, std::complex<T> b, std::complex<T>& r) const {
    productOfSpecial(a, conjugated ? std::conj(b) : b, r);
  }
};
}  // namespace
}  // namespace vm

EXPORT_BINARY(c, Mul, Z0HAynn, vm::Product<float, false>)
EXPORT_BINARY(c, Mul, L9EPnnn, vm::FastProduct<float, false>)
EXPORT_BINARY(c, MulByConj, Z0HAynn, vm::Product<float, true>)
EXPORT_BINARY(c, MulByConj, L9EPnnn, vm::FastProduct<float, true>)
EXPORT_BINARY(z, Mul, Z0HAynn, vm::Product<double, false>)
EXPORT_BINARY(z, Mul, L9EPnnn, vm::FastProduct<double, false>)
EXPORT_BINARY(z, MulByConj, Z0HAynn, vm::Product<double, true>)
EXPORT_BINARY(z, MulByConj, L9EPnnn, vm::FastProduct<double, true>)
