// The reciprocal of the cube root, of negative numbers too. See thirdPower() for the method.
// Worst errors in ulps: LA 2.2 of all singles and 1.9 of 10^7 doubles, HA 0.52 and 0.57, EP 2770 and 3.8e6.
#include "simd/polynomial.hpp"
#include "vm/frame/exports.hpp"
#include "vm/kernels/roots/pole.hpp"
#include "vm/numerics/third_power.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct InvCbrt : Unary<T> {
  using V = Vec<T>;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 2;

  typename V::Mask core(V x, V& y) const {
    y = thirdPower<-1, A>(x, correction) | signOf(x);
    return isAny<Zero | Infinity | NotANumber>(x);
  }
  int special(T x, T& y) const { return reciprocalOfSpecial(x, y); }

  /// ((1 + t)^(-1/3) - 1) / t
  static V correction(V t) {
    if constexpr (single && A == EP)
      return -0x1.55782p-2f;
    else if constexpr (single && A == LA)
      return polynomial(t, -0x1.555554p-2f, 0x1.c759fp-3f, -0x1.623e28p-3f);
    else if constexpr (single)
      return polynomial(t, -0x1.555552p-2f, 0x1.c71c6ap-3f, -0x1.6251a4p-3f, 0x1.2751c4p-3f);
    else if constexpr (A == EP)
      return polynomial(t, -0x1.55555562c7918p-2, 0x1.c71bf14da34a3p-3, -0x1.61f8e7db62d5ep-3, 0x1.2850e4d89fdf4p-3,
                        -0x1.011d13cbc14c3p-3);
    else
      return polynomial(t, -0x1.5555555555563p-2, 0x1.c71c71c71c762p-3, -0x1.61f9add39f21ep-3, 0x1.26fabb859141cp-3,
                        -0x1.ff4c356f55a3p-4, 0x1.c67ca1f92050ap-4, -0x1.9b3079eb28ff6p-4, 0x1.78eb9cf4988cdp-4,
                        -0x1.6053c464e0b59p-4, 0x1.492cbdc40dcd9p-4);
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, InvCbrt, Z0LAynn, vm::InvCbrt<float, vm::LA>)
EXPORT_UNARY(s, InvCbrt, Z0HAynn, vm::InvCbrt<float, vm::HA>)
EXPORT_UNARY(s, InvCbrt, Z0EPnnn, vm::InvCbrt<float, vm::EP>)
EXPORT_UNARY(d, InvCbrt, Z0LAynn, vm::InvCbrt<double, vm::LA>)
EXPORT_UNARY(d, InvCbrt, Z0HAynn, vm::InvCbrt<double, vm::HA>)
EXPORT_UNARY(d, InvCbrt, Z0EPnnn, vm::InvCbrt<double, vm::EP>)
