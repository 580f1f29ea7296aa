// The cube root, of negative numbers too. See thirdPower() for the method.
// Worst errors in ulps: LA 1.94 of all singles and 1.8 of 10^7 doubles, HA 0.68 and 0.55, EP 1709 and 1.8e7.
#include "simd/polynomial.hpp"
#include "vm/frame/exports.hpp"
#include "vm/numerics/third_power.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct Cbrt : Unary<T> {
  using V = Vec<T>;
  static constexpr int vectors = 2;

  V apply(V x) const { return thirdPower<1, A>(x, correction) | signOf(x); }

  /// ((1 + t)^(1/3) - 1) / t
  static V correction(V t) {
    if constexpr (V::count == 16 && A == EP)
      return 0x1.556534p-2f;
    else if constexpr (V::count == 16)
      return polynomial(t, 0x1.555554p-2f, -0x1.c746c6p-4f, 0x1.fa0af8p-5f);
    else if constexpr (A == EP)
      return polynomial(t, 0x1.55554b9ad3fadp-2, -0x1.c71c22fd7918ap-4, 0x1.fae4431211e62p-5, -0x1.5270e22838b58p-5);
    else
      return polynomial(t, 0x1.5555555555557p-2, -0x1.c71c71c71c741p-4, 0x1.f9add3c0b7e31p-5, -0x1.511e8d2b0363ep-5,
                        0x1.ee71141dcf569p-6, -0x1.8090d77f2468ep-6, 0x1.374ed9398b914p-6, -0x1.036b87c71d55fp-6,
                        0x1.bda24bae48875p-7, -0x1.82e3b6adeca62p-7);
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Cbrt, Z0LAynn, vm::Cbrt<float, vm::LA>)
EXPORT_UNARY(s, Cbrt, Z0HAynn, vm::Cbrt<float, vm::HA>)
EXPORT_UNARY(s, Cbrt, Z0EPnnn, vm::Cbrt<float, vm::EP>)
EXPORT_UNARY(d, Cbrt, Z0LAynn, vm::Cbrt<double, vm::LA>)
EXPORT_UNARY(d, Cbrt, Z0HAynn, vm::Cbrt<double, vm::HA>)
EXPORT_UNARY(d, Cbrt, Z0EPnnn, vm::Cbrt<double, vm::EP>)
