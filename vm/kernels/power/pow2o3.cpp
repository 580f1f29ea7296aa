// |x|^(2/3), the square of the real cube root. See thirdPower() for the method.
// Worst errors in ulps: LA 1.94 of all singles and 1.93 of 2·10^7 doubles, HA 0.62 and 0.59, EP 1691 and 1.2e7.
#include "simd/polynomial.hpp"
#include "vm/frame/exports.hpp"
#include "vm/numerics/third_power.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct Pow2o3 : Unary<T> {
  using V = Vec<T>;
  static constexpr int vectors = 4;

  V apply(V x) const { return thirdPower<2, A>(x, correction); }

  /// ((1 + t)^(2/3) - 1) / t
  static V correction(V t) {
    if constexpr (V::count == 16 && A == EP)
      return 0x1.556068p-1f;
    else if constexpr (V::count == 16)
      return polynomial(t, 0x1.555554p-1f, -0x1.c7350ap-4f, 0x1.951878p-5f);
    else if constexpr (A == EP)
      return polynomial(t, 0x1.55555240e2736p-1, -0x1.c71c290bab632p-4, 0x1.95501d69a974ap-5, -0x1.d9f0034ccc20fp-6);
    else
      return polynomial(t, 0x1.5555555555556p-1, -0x1.c71c71c71c72bp-4, 0x1.948b0fcd63c5bp-5, -0x1.d7f7926f812d4p-6,
                        0x1.3aa50cb7f1091p-6, -0x1.c67ca14562a8ap-7, 0x1.5a44bc5aff4fcp-7, -0x1.12204b061f118p-7,
                        0x1.c240d84c33054p-8, -0x1.77d9a85e1d9dap-8);
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Pow2o3, Z0LAynn, vm::Pow2o3<float, vm::LA>)
EXPORT_UNARY(s, Pow2o3, Z0HAynn, vm::Pow2o3<float, vm::HA>)
EXPORT_UNARY(s, Pow2o3, Z0EPnnn, vm::Pow2o3<float, vm::EP>)
EXPORT_UNARY(d, Pow2o3, Z0LAynn, vm::Pow2o3<double, vm::LA>)
EXPORT_UNARY(d, Pow2o3, Z0HAynn, vm::Pow2o3<double, vm::HA>)
EXPORT_UNARY(d, Pow2o3, Z0EPnnn, vm::Pow2o3<double, vm::EP>)
