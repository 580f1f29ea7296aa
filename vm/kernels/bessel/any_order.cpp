// The Bessel functions Jn and Yn of any whole order, which is the same for all elements. Singles are computed in
// doubles.
//
// All lanes go from order to order together, by f(k-1) + f(k+1) = 2k/x f(k). Upwards that is stable for Y, and for J as
// long as the order is below x. Where it isn't, J comes down from above n, and all of it are multiples by a factor that
// J0 or J1 tells.
//
// Worst errors found up to the order 100,000: 0.503 ulp in single and 4.3 in double precision, for x above the order of
// the amplitude √(2 / πx).
#include <cmath>
#include <cstdint>

#include "vm/frame/exports.hpp"
#include "vm/kernels/bessel/orders_0_and_1.hpp"

namespace vm {
namespace {
/// An order cut to a whole number. What doesn't fit in 32 bits counts as -2^31.
class Order {
 public:
  template <class T>
  explicit Order(T order) {
    constexpr std::int64_t least = INT32_MIN;
    const std::int64_t bits = toIntegers(integral<towardZero>(Vec<T>(order))).v[0];  // vectors raise no flags
    const std::int64_t n = sizeof(T) == 4 ? static_cast<std::int32_t>(bits) : bits;
    isNegative = n < 0 || n > INT32_MAX;
    size = n < least || n > INT32_MAX ? -least : std::abs(n);
  }
  bool isOdd() const { return size % 2 == 1; }
  bool exists() const { return size <= INT32_MAX; }
  /// The argument below which J is 0, or Y infinite.
  double limit(const double (&table)[161]) const {
    return size < 32 * 161 ? table[size / 32] : 28.0 * (size / 32 - 160) + table[160];
  }

  std::int64_t size;
  bool isNegative;
};

// Singles in two vectors of doubles take each step side by side.
Vec<double> widened(Vec<double> x) { return x; }
Doubles widened(Vec<float> x) { return Doubles(x); }
Vec<double> rounded(Vec<double> x) { return x; }
Vec<float> rounded(Doubles x) { return toSingle(x); }

template <BesselFunction f>
Vec<double> besselOf(Vec<double> x) {
  return bessel<f, double>(x);
}
template <BesselFunction f>
Doubles besselOf(Doubles x) {
  return {bessel<f, float>(x.first), bessel<f, float>(x.second)};
}

// On the way from order to order doubles are pairs: the rounding errors of thousands of steps would show.
Pair<Vec<double>> started(Vec<double> x) { return {x, 0.0}; }
Doubles started(Doubles x) { return x; }
Vec<double> finished(Pair<Vec<double>> f) { return f.high + f.low; }
Doubles finished(Doubles f) { return f; }
Pair<Vec<double>> scaled(Pair<Vec<double>> f, Vec<double> power) { return {f.high * power, f.low * power}; }
Doubles scaled(Doubles f, Doubles power) { return f * power; }

/// factor f - before
[[gnu::always_inline]] inline Pair<Vec<double>> next(Pair<Vec<double>> factor, Pair<Vec<double>> f,
                                                     Pair<Vec<double>> before) {
  const auto product = twoProduct(factor.high, f.high), sum = twoSum(product.high, -before.high);
  const Vec<double> lost = product.low + sum.low - before.low;
  return {sum.high, fma(factor.high, f.low, fma(factor.low, f.high, lost))};
}
[[gnu::always_inline]] inline Doubles next(Pair<Doubles> factor, Doubles f, Doubles before) {
  return fms(factor.high, f, before);
}

/// Goes from the orders k - 1 and k to k + 1, or from k + 1 and k to k - 1.
template <class W>
class Step {
 public:
  explicit Step(W x) : inverse(W(1.0) / x), rest(fnma(x, inverse, W(1.0)) * inverse) {}
  /// With a multiple of 2k/x in its place.
  Step(const Step& step, W power) : inverse(step.inverse * power), rest(step.rest * power) {}
  template <class F>
  [[gnu::always_inline]] void operator()(std::int64_t k, F& before, F& f) const {
    const W twice = 2.0 * static_cast<double>(k), high = twice * inverse;
    const F last = f;
    f = next(Pair<W>{high, fma(twice, rest, fms(twice, inverse, high))}, f, before);
    before = last;
  }

 private:
  W inverse, rest;
};

/// f of the order n >= 1, from those of the orders 0 and 1.
template <class W>
W upwards(std::int64_t n, W x, W f0, W f1) {
  const Step<W> step(x);
  auto before = started(f0), f = started(f1);
  for (std::int64_t k = 1; k < n; ++k) step(k, before, f);
  return finished(f);
}

/// The powers of two above x/n.
Vec<double> powerAbove(Vec<double> x, double n) { return scale(Vec<double>(2.0), exponent(x / Vec<double>(n))); }
Doubles powerAbove(Doubles x, double n) { return {powerAbove(x.first, n), powerAbove(x.second, n)}; }

/// Multiples of J by the same factor.
template <class W>
struct Multiples {
  W j0, j1, jn;
};
template <class W>
Multiples<W> downwards(std::int64_t n, W x) {
  // Some orders above n any two values do to begin with. From there to n J(k) is p^k j, so that j changes slowly and
  // all results but 0 have room. The low parts have it too: they would be lost where subnormals are flushed.
  const double size = static_cast<double>(n);
  const W p = powerAbove(x, size), square = p * p;
  const Step<W> step(x), first(step, p);
  auto before = started(W(0.0)), j = started(W(0x1p-900));
  for (std::int64_t k = n + static_cast<std::int64_t>(7.5 * std::cbrt(size)) + 3; k > n; --k) {
    before = scaled(before, square);
    first(k, before, j);
  }
  before = scaled(before, p);
  const W jn = finished(j);
  for (std::int64_t k = n; k > 0; --k) step(k, before, j);
  return {finished(j), finished(before), jn};
}

/// J from the multiple of J0 or J1 that isn't next to a zero. It is 0 where they went to infinity.
Vec<double> divided(Multiples<Vec<double>> m, Vec<double> j0, Vec<double> j1) {
  const auto byJ1 = less<Compare::Quiet>(abs(m.j0), abs(m.j1));
  const Vec<double> r = select(byJ1, j1, j0) / select(byJ1, m.j1, m.j0) * m.jn;
  return select(unordered(r, r), Vec<double>(0.0), r);
}
Doubles divided(Multiples<Doubles> m, Doubles j0, Doubles j1) {
  return {divided({m.j0.first, m.j1.first, m.jn.first}, j0.first, j1.first),
          divided({m.j0.second, m.j1.second, m.jn.second}, j0.second, j1.second)};
}

template <class T>
struct Jn : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  Order n;

  explicit Jn(T order) : n(order) {}

  V apply(V x) const {
    const V size = abs(x);
    const Mask isZero = less<Compare::Quiet>(size, V(T(n.limit(besselJIsZeroBelow)))), isInfinite = isAny<Infinity>(x);
    V r = T(NAN);
    if (isZero != static_cast<Mask>(-1) && n.exists()) r = compute(size);
    r = select(isZero | isInfinite, V(T(0)), r);
    if (n.isOdd()) {
      // Some zeros have no sign: those of singles at infinity and those of doubles below the limit.
      const Mask isSigned = V::count == 16 ? ~isInfinite : ~isZero | ((bits(x) << 1) == 0);
      r = r ^ select(isSigned, signOf(n.isNegative ? -x : x), V(T(0)));
    }
    return select(isAny<NotANumber>(x), x, r);
  }

 private:
  V compute(V x) const {
    const auto wide = widened(x);
    if (n.size == 0) return rounded(besselOf<J0>(wide));
    const auto j1 = besselOf<J1>(wide);
    if (n.size == 1) return rounded(j1);
    const auto j0 = besselOf<J0>(wide);
    const Mask below = less<Compare::Quiet>(x, V(T(n.size)));
    V r;
    if (below != static_cast<Mask>(-1)) r = rounded(upwards(n.size, wide, j0, j1));
    if (below != 0) r = select(below, rounded(divided(downwards(n.size, wide), j0, j1)), r);
    return r;
  }
};

/// As a double that is too large to be computed does.
void raiseOverflow() {
  volatile double large = 0x1p1000;
  large = large * large;
}

template <class T>
struct Yn : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  Order n;

  explicit Yn(T order) : n(order) {}

  V apply(V x) const {
    const Mask isInfinite = less<Compare::Quiet>(x, V(T(n.limit(besselYIsInfiniteBelow))));
    V r = T(NAN);
    if (isInfinite != static_cast<Mask>(-1) && n.exists()) r = compute(x);
    if (isInfinite != 0) r = select(isInfinite, V(-INFINITY), r);
    if constexpr (V::count == 8)
      if ((isInfinite & ~lessEqual<Compare::Quiet>(x, T(0))) != 0) raiseOverflow();
    const V sign = n.isNegative && n.isOdd() ? T(-0.0) : T(0);
    return besselOfSecondKind(x, r ^ sign, sign);
  }

 private:
  V compute(V x) const {
    const auto wide = widened(x);
    if (n.size == 0) return rounded(besselOf<Y0>(wide));
    const auto y1 = besselOf<Y1>(wide);
    if (n.size == 1) return rounded(y1);
    const V r = rounded(upwards(n.size, wide, besselOf<Y0>(wide), y1));
    return select(unordered(r, r), V(-INFINITY), r);  // behind infinity
  }
};
}  // namespace
}  // namespace vm

EXPORT_SCALAR(s, Jn, EXHAynn, vm::Jn<float>)
EXPORT_SCALAR(d, Jn, EXHAynn, vm::Jn<double>)
EXPORT_SCALAR(s, Yn, EXHAynn, vm::Yn<float>)
EXPORT_SCALAR(d, Yn, EXHAynn, vm::Yn<double>)
