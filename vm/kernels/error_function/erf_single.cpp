// erf x, single precision: x p(x^2), beyond a limit ±1. For HA p has degree 16, and all steps are taken in doubles. The
// others square their polynomial: of degree 12 in doubles for LA, of degree 5 in singles for EP.
// Worst errors found: HA 0.550 ulp at 0x1.c56ebap-66, LA 2.46 at 0x1.f1573cp+0, EP 2^-12.6; next to the limits, where
// ±1 comes early, HA 1.0, LA 4.0, EP 2^-12.
#include "error_function.inc"
#include "simd/polynomial.hpp"
#include "vm/frame/exports.hpp"

namespace vm {
namespace {
template <Accuracy A>
struct Erf : Unary<float> {
  static constexpr int vectors = 2;

  V apply(V x) const {
    constexpr float one = A == HA ? 0x1.d604fep3f : A == LA ? 0x1.ab18b4p3f : 0x1.ae9cccp2f;  // squares with ±1
    const V square = x * x;
    return select(lessEqual(V(one), square), signOf(x) | V(1.0f), inside(x, square));
  }

 private:
  static V inside(V x, V square) {
    if constexpr (A == EP) {
      // The best polynomial for √(erf x / x) up to the limit, to 1.6e-4 of the result.
      const V root = polynomial(square, 0x1.0fea4ep0f, -0x1.68e31ap-3f, 0x1.2ebffep-5f, -0x1.5f1abap-8f,
                                0x1.e00e04p-12f, -0x1.1e31fp-16f);
      return root * root * x;
    }
    const Doubles wide(x), z = wide * wide;
    if constexpr (A == HA) return toSingle(wide * polynomial(z, erfQuotientHA));
    const Doubles root = polynomial(z, erfQuotientLA);
    return toSingle(root * root) * x;
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Erf, Z0LAynn, vm::Erf<vm::LA>)
EXPORT_UNARY(s, Erf, Z0HAynn, vm::Erf<vm::HA>)
EXPORT_UNARY(s, Erf, Z0EPnnn, vm::Erf<vm::EP>)
