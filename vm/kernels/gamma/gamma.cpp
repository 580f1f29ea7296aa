// Gamma(x). A table has polynomials around the multiples of 1/16 in [1, 2] and in some later intervals of length 1.
// Gamma(x + 1) = x Gamma(x) leads from there to x, by 15 factors at most, which doubles have in two parts: so all
// factorials are exact. Negative arguments come by reflection. Singles are computed in doubles.
// Worst error found: 0.53 ulp.
#include "gamma.inc"

#include <limits>

#include "simd/pairs.hpp"
#include "simd/polynomial.hpp"
#include "simd/rows.hpp"
#include "vm/frame/exports.hpp"
#include "vm/kernels/gamma/reflection.hpp"
#include "vm/numerics/long_double.hpp"

namespace vm {
namespace {
using V = Vec<double>;
constexpr int steps = 17, rowLength = 16, lastRow = std::size(gammaRows) / rowLength - 1;

/// Gamma(x) for x from 1 on, Gamma(x + 1) for positive x below. Without a low part the result is good to some 30 bits.
template <class Low>
[[gnu::always_inline]] inline Pair<V, Low> from1(V x) {
  constexpr double sixteenths = 0x1.8p48;  // a sum with this is a multiple of 1/16
  const V whole = integral<down>(x), node = x + sixteenths - sixteenths, r = x - node;
  const V sixteens = integral<down>(whole * 0.0625);
  const auto step = bits(fma(node - whole, 16.0, fma(sixteens, steps, 0x1p52)));

  alignas(64) std::uint64_t row[V::count];
  _mm512_store_si512(row, (min(step - bits(V(0x1p52)), lastRow) << 4).v);
  const auto four = [&](int column) __attribute__((always_inline)) {
    return columns<double>([&](int lane) { return gammaRows + row[lane] + column; });
  };
  const auto [c0, c0Low, c1, c1Low] = four(0);
  const auto [c2, c3, c4, c5] = four(4);
  Pair<V, Low> y;
  if constexpr (std::is_same_v<Low, Nothing>) {
    y = {polynomial(r, c0, c1, c2, c3, c4, c5), {}};
  } else {
    const auto [c6, c7, c8, c9] = four(8);
    const auto [c10, none, none1, none2] = four(12);
    const V first = r * c1, lost = fms(r, c1, first) + fma(r, c1Low, c0Low);
    const V more = r * r * polynomial(r, c2, c3, c4, c5, c6, c7, c8, c9, c10);
    const auto a = fastTwoSum(c0, first), b = fastTwoSum(a.high, more);
    y = fastTwoSum(b.high, a.low + b.low + lost);
  }

  const V factors = whole - max(sixteens * 16.0, 1.0);  // from x - 1 down
  if constexpr (std::is_same_v<Low, Nothing>) {
    // In pairs from both ends, c + d and c - d. Of an odd number one remains.
    V d = (factors - 1.0) * 0.5;
    const V c = x - 1.0 - d, square = c * c;
    const auto isOdd = equal(d, integral<nearestEven>(d)) & notLess<Compare::Quiet>(d, 0.0);
    y.high = y.high * select(isOdd, c, 1.0);
    for (;; d = d - 1.0) {
      const auto missing = less<Compare::Quiet>(0.0, d);
      if (missing == 0) return y;
      y.high = select(missing, y.high * fnma(d, d, square), y.high);
    }
  } else {
    for (V i = 1.0;; i = i + 1.0) {
      const auto missing = lessEqual<Compare::Quiet>(i, factors);
      if (missing == 0) return y;
      y = y * Pair<V>{select(missing, x - i, 1.0), 0.0};
    }
  }
}

/// (a.high + a.low) / (b.high + b.low)
template <class Low>
[[gnu::always_inline]] inline V quotient(const Pair<V, Low>& a, const Pair<V, Low>& b) {
  const V y = a.high / b.high;
  if constexpr (std::is_same_v<Low, Nothing>)
    return y;
  else
    return y + (fnma(y, b.high, a.high) + fnma(y, b.low, a.low)) / b.high;
}

constexpr auto ofPositive = []<class Low>(V x) __attribute__((always_inline)) {
  const Pair<V, Low> y = from1<Low>(x);
  const auto below1 = less<Compare::Quiet>(x, 1.0);
  return below1 == 0 ? y.high + y.low : select(below1, quotient(y, {x, {}}), y.high + y.low);
};

/// Gamma(-x) = -pi / (sin(pi x) x Gamma(x)) for positive x.
constexpr auto ofNegative = []<class Low>(V x) __attribute__((always_inline)) {
  const auto [sine, sign] = sineOfHalfTurns<Low>(x);
  const Pair<V, Low> factor = {select(less<Compare::Quiet>(x, 1.0), V(1.0), x), {}};
  // Scaled, so that no part of a tiny quotient is lost where subnormals are flushed.
  Pair<V, Low> pi = {vm::pi<double>[0] * 0x1p100, {}};
  if constexpr (std::is_same_v<Low, V>) pi.low = vm::pi<double>[1] * 0x1p100;
  return quotient(pi, from1<Low>(x) * factor * sine) * V(-0x1p-100) ^ sign;
};

/// The same in long double, for numbers up to 185: at both ends only that has the range.
long double gamma(long double x) {
  const int whole = static_cast<int>(x), sixteens = std::min(whole / 16, 10);
  const int step = static_cast<int>((x - whole) * 16 + 0.5L);
  const double* const c = gammaRows + (sixteens * steps + step) * rowLength;
  const long double r = x - whole - step / 16.0L;
  long double y = 0;
  for (int i = 12; i > 3; --i) y = (y + c[i]) * r;
  y = (y + c[2] + c[3]) * r + c[0] + c[1];
  for (int i = whole - std::max(16 * sixteens, 1); i > 0; --i) y *= x - i;
  return whole == 0 ? y / x : y;
}

/// What vector code leaves: `smallest` is the greatest x whose reciprocal is infinite, from `largest` on the result is,
/// and below `vanishing` it is 0.
template <class T>
struct Range {
  T smallest, largest, vanishing;
  int underflow;  // the status of such a 0

  int finish(T x, T& y) const {
    constexpr T tiny = std::numeric_limits<T>::min(), huge = std::numeric_limits<T>::max();
    const T size = std::fabs(x), whole = std::trunc(size);
    const int sign = std::trunc(whole / 2) * 2 == whole ? -1 : 1;  // of negative numbers' results
    const auto is = [&](T value, int status) {
      y = value;
      return status;
    };
    if (std::isnan(x) || x == T(INFINITY)) return is(x + x, TupStatusOk);
    if (x == 0) return is(1 / x, TupStatusSingularity);
    if (size <= smallest) return is(std::copysign(huge, x) * huge, TupStatusOverflow);
    if (x >= largest) return is(INFINITY, TupStatusOverflow);
    if (x < 0 && size == whole) return is(NAN, TupStatusDomain);
    if (x < vanishing) return is(sign * tiny * tiny, underflow);
    if (x > 0) return is(static_cast<T>(gamma(x)), TupStatusOk);

    // Gamma(x) Gamma(-x) = -pi / (x sin(pi x))
    constexpr long double pi = 3.14159265358979323846264338327950288L;
    const long double a = size, sine = extended::sineCosine(pi * std::fabs(a - std::nearbyint(size))).sine;
    const auto result = static_cast<double>(sign * pi / (a * sine * gamma(a)));
    return is(static_cast<T>(result), TupStatusOk);  // a single is flushed where the thread does so
  }
};

template <class T>
constexpr Range<T> range = {0x1p-1024, 171.62437695630274, -185, TupStatusOk};
template <>
constexpr Range<float> range<float> = {0x1p-128f, 0x1.18522p5f, -43, TupStatusUnderflow};

template <class T>
struct TGamma : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr bool single = V::count == 16;
  static constexpr T normal = std::numeric_limits<T>::min();

  Mask core(V x, V& y) const {
    y = inDoubles(ofPositive, x);
    return less(x, normal) | notLess(x, range<T>.largest);
  }
  /// For doubles between these numbers no product leaves the range.
  Mask settle(V x, V& y, Mask special) const {
    return reflect(ofNegative, x, y, special, single ? range<T>.vanishing : T(-170), single ? -normal : T(-0x1p-900));
  }
  int special(T x, T& y) const { return range<T>.finish(x, y); }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, TGamma, Z0HAynn, vm::TGamma<float>)
EXPORT_UNARY(d, TGamma, L9HAynn, vm::TGamma<double>)
