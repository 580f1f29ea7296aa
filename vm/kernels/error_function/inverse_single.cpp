// The inverses of erf, erfc and the normal distribution function, single precision: e g(1 - |e|). For HA g is one cubic
// for each 32nd of a binade, in doubles. EP has a cubic for each binade, LA a polynomial of degree 5 for each half or,
// for the normal distribution, of degree 4 for each quarter; their coefficients stay in registers. Worst errors found:
// HA 0.508 ulp, LA 3.22 (ErfInv 2.75), EP 1.38e-4.
#include "inverse_error_single.inc"
#include "vm/frame/exports.hpp"
#include "vm/kernels/error_function/inverse.hpp"

namespace vm {
namespace {
template <Inverted f, Accuracy A>
struct Inverse : Unary<float> {
  using V = Vec<float>;
  using Mask = V::Mask;
  static constexpr int vectors = 2;

  [[gnu::always_inline]] Mask core(V x, V& r) const {
    const auto [e, t] = ends<f>(x);
    if constexpr (A == HA) {
      const Doubles wide(x);
      r = toSingle(Doubles(precise(wide.first), precise(wide.second)));
      return ~lessEqual(V(least), t);
    }
    if constexpr (A == EP)
      r = polynomialOf<23, 4>(inverseErrorCubics, t) * (f == OfCdfNorm ? e * 0x1.6a09e6p0f : e);
    else if constexpr (f == OfCdfNorm)
      r = polynomialOf<21, 5>(inverseNormalColumns, t) * e;
    else
      r = polynomialOf<22, 6>(inverseErrorColumns, t) * e;
    return less(t, V(least));
  }

  int special(float x, float& r) const { return inverseOfSpecial<f>(x, r); }

 private:
  /// Smaller t belong to scalar code. From the normal distribution comes twice the argument.
  static constexpr float least = f == OfCdfNorm ? 0x1p-23f : 0x1p-24f;

  [[gnu::always_inline]] static Vec<double> precise(Vec<double> x) {
    const auto [e, t] = ends<f>(x);
    return inverseByQuotient<f, 47>(inverseErrorRows32, 0x1p-24, {e, max(t, 0x1p-24)});
  }

  /// The polynomial of the interval that all bits of t name but for the last ones; t = 1 belongs to the last interval.
  template <int dropped, int coefficients, int n>
  [[gnu::always_inline]] static V polynomialOf(const float (&columns)[n], V t) {
    constexpr auto intervalOf = [](float t) { return std::bit_cast<std::uint32_t>(t) >> dropped; };
    constexpr int length = n / coefficients;
    const auto interval = min(bits(t) >> dropped, intervalOf(0x1.fffffep-1f)), k = interval - intervalOf(0x1p-24f);
    const V r = t - V(interval << dropped);
    const auto c = [&](int i) __attribute__((always_inline)) {
      const float* column = columns + length * i;
      V r = lookup(load(column), load(column + 16), k);
      if constexpr (length == 48) r = select(k >= 32, lookup(load(column + 32), k), r);
      if constexpr (length == 96) {
        r = select(k >= 32, lookup(load(column + 32), load(column + 48), k), r);
        r = select(k >= 64, lookup(load(column + 64), load(column + 80), k), r);
      }
      return r;
    };
    return [&]<int... i>(std::integer_sequence<int, i...>) __attribute__((always_inline)) {
      return polynomial(r, c(i)...);
    }
    (std::make_integer_sequence<int, coefficients>());
  }
};
template <Accuracy A>
using ErfInv = Inverse<OfErf, A>;
template <Accuracy A>
using ErfcInv = Inverse<OfErfc, A>;
template <Accuracy A>
using CdfNormInv = Inverse<OfCdfNorm, A>;
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, ErfInv, Z0LAynn, vm::ErfInv<vm::LA>)
EXPORT_UNARY(s, ErfInv, Z0HAynn, vm::ErfInv<vm::HA>)
EXPORT_UNARY(s, ErfInv, Z0EPnnn, vm::ErfInv<vm::EP>)
EXPORT_UNARY(s, ErfcInv, Z0LAynn, vm::ErfcInv<vm::LA>)
EXPORT_UNARY(s, ErfcInv, Z0HAynn, vm::ErfcInv<vm::HA>)
EXPORT_UNARY(s, ErfcInv, Z0EPnnn, vm::ErfcInv<vm::EP>)
EXPORT_UNARY(s, CdfNormInv, Z0LAynn, vm::CdfNormInv<vm::LA>)
EXPORT_UNARY(s, CdfNormInv, Z0HAynn, vm::CdfNormInv<vm::HA>)
EXPORT_UNARY(s, CdfNormInv, Z0EPnnn, vm::CdfNormInv<vm::EP>)
