// The scaled function erfcx x = exp(x^2) erfc(x), from polynomials in t = 2 / (2 + |x|), one for each eighth of [0, 1].
// On the other side of 0 it is 2 exp(x^2) - erfcx |x|. Singles are computed in doubles.
#include "erfcx.inc"

#include <limits>

#include "simd/pairs.hpp"
#include "vm/frame/exports.hpp"
#include "vm/numerics/exponential.hpp"

namespace vm {
namespace {

/// t, and its polynomial's argument and columns.
struct Part {
  using V = Vec<double>;
  V t, d;
  V::Bits index;

  explicit Part(V t) : t(t) {
    constexpr double eighths = 0x1.8p49;  // a sum with this is a multiple of 1/8
    const V from = fma<down>(min(t, 0x1.fffffffffffffp-1), 1.0, eighths);
    d = t - (from - V(eighths)) - 0x1p-4;
    index = bits(from);
  }

  template <int... i>
  V polynomialOf(const double* columns, std::integer_sequence<int, i...>) const {
    return polynomial(d, lookup(load(columns + 8 * i), index)...);
  }
};

struct SingleErfcx : Unary<float> {
  V apply(V x) const {
    const Doubles wide(x);
    return toSingle(Doubles(half(wide.first), half(wide.second)));
  }

 private:
  static Vec<double> half(Vec<double> x) {
    const Vec<double> size = abs(x);
    const Part part(Vec<double>(2.0) / (size + 2.0));
    const Vec<double> r = part.t * part.polynomialOf(erfcxShort, std::make_integer_sequence<int, 6>());
    const Vec<double>::Mask negative = less<Compare::Quiet>(x, 0.0);
    if (negative == 0) return r;
    const Vec<double> limited = min(size, 27.0);
    return select(negative, 2.0 * exponential<EP>(limited * limited) - r, r);
  }
};

struct DoubleErfcx : Unary<double> {
  V apply(V x) const {
    const V size = min(std::numeric_limits<double>::max(), abs(x));  // finite, so that t = 0 has no rest
    const V sum = size + 2.0, sumLow = min(size, 2.0) - (sum - max(size, 2.0));
    const Part part(V(2.0) / (abs(x) + 2.0));
    const V t = part.t, tLow = fnma(t, sumLow, fnma(t, sum, 2.0)) * t * 0.5;

    const V c0 = lookup(load(erfcxLong), part.index), c0Low = lookup(load(erfcxLong + 8 * 12), part.index);
    const V slope = part.polynomialOf(erfcxLong + 8, std::make_integer_sequence<int, 11>());
    const V f = fma(slope, part.d, c0), fLow = fma(slope, part.d, c0 - f) + fma(slope, tLow, c0Low);
    const auto product = twoProduct(t, f);
    const V low = fma(t, fLow, fma(tLow, f, product.low));
    V r = product.high + low;

    const Mask others = bits(V(0x1p900)) < bits(x);  // huge or negative
    if (others == 0) return r;
    const Mask negative = less<Compare::Quiet>(x, 0.0);
    if ((others & ~negative) != 0) [[unlikely]]
      r = select(less<Compare::Quiet>(V(0x1p900), x) & less<Compare::Quiet>(x, INFINITY), ofHuge(x), r);
    if (negative == 0) return r;
    // With exp(x^2) = power (1 + p), the power is greater than what is taken from it.
    const auto square = twoProduct(size, size);
    const auto s = steps<8, towardZero>(square.high, ln2<double>, square.low);
    const V power = scale(s.power(), s.k + 1.0), p = fma(exponentialSlope(s.r), s.r, s.missing());
    const auto difference = fastTwoSum(power, -product.high);
    const V y = difference.high + (fma(p, power, difference.low) - low);
    constexpr double largest = 0x1.aa0f4d2e063cep4;
    return select(negative, select(less<Compare::Quiet>(V(largest), size), V(INFINITY), y), r);
  }

 private:
  /// 1 / (x √pi), scaled: the low parts of so small a number may be subnormal.
  static V ofHuge(V x) {
    constexpr double factor = 0x1.20dd750429b6dp-1, factorLow = 0x1.1ae3a914fed8p-57;
    const V scaled = x * V(0x1p-200), q = V(factor) / scaled;
    return (q + (fnma(q, scaled, factor) + factorLow) / scaled) * V(0x1p-200);
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Erfcx, EXHAynn, vm::SingleErfcx)
EXPORT_UNARY(d, Erfcx, EXHAynn, vm::DoubleErfcx)
