// The inverse error function, single precision. LA: with y = 2 - 2|x|, erfinv(x) = x g(y), where g is a polynomial of
// degree 5 for each half of a binade of y. The coefficients stay in registers. Worst error found: 3.21 ulp
// at 0x1.af3934p-1.
#include <cmath>

#include "inverse_error_single.inc"
#include "simd/polynomial.hpp"
#include "vm/frame/exports.hpp"

namespace vm {
namespace {
struct ErfInv : Unary<float, "vsErfInv"> {
  static constexpr int vectors = 2;

  template <Compare C>
  Mask core(V x, V& r) const {
    constexpr int dropped = 22;  // bits of y that don't choose the polynomial
    constexpr auto intervalOf = [](float y) { return std::bit_cast<std::uint32_t>(y) >> dropped; };

    const V y = fnma(abs(x), 2.0f, 2.0f);
    const auto interval = min(bits(y) >> dropped, intervalOf(1.5f)), k = interval - intervalOf(0x1p-23f);
    const auto coefficient = [k](int i) {
      const float* column = inverseErrorColumns + 48 * i;
      return select(k >= 32, lookup(load(column + 32), k), lookup(load(column), load(column + 16), k));
    };
    r = polynomial(y - V(interval << dropped), coefficient(0), coefficient(1), coefficient(2), coefficient(3),
                   coefficient(4), coefficient(5)) *
        x;
    return lessEqual<C>(y, 0.0f);
  }

  int special(float x, float& r) const {
    if (std::abs(x) == 1) {
      r = x / 0.0f;
      return TupStatusSingularity;
    }
    const float infinite = x * INFINITY;
    r = infinite - infinite;
    return TupStatusDomain;
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, ErfInv, Z0LAynn, vm::ErfInv)
