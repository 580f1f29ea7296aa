// The Bessel functions J0, J1, Y0 and Y1. Singles are computed in doubles. Worst errors found: 0.503 ulp in single and
// 3.2 in double precision, there beyond x = 47.9 of their amplitude √(2 / πx).
#include "vm/kernels/bessel/orders_0_and_1.hpp"

#include "vm/frame/exports.hpp"

namespace vm {
namespace {
template <BesselFunction f, class T>
struct Bessel : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;

  V apply(V x) const {
    if constexpr (f < Y0) {
      const V size = abs(x), r = f == J0 ? compute(size) : compute(size) ^ signOf(x);
      const Mask special = notLess<Compare::Quiet>(size, INFINITY);
      if (special == 0) [[likely]]
        return r;
      // A NaN stays as it is, but for the sign of a double's.
      return select(isAny<NotANumber>(x), f == J0 && V::count == 8 ? size : x,
                    select(special, f == J0 ? V(T(0)) : signOf(x), r));
    } else {
      return besselOfSecondKind(x, compute(x));
    }
  }

 private:
  static V compute(V x) {
    if constexpr (V::count == 8) {
      return bessel<f, double>(x);
    } else {
      const Doubles wide(x);
      return toSingle(Doubles(bessel<f, float>(wide.first), bessel<f, float>(wide.second)));
    }
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, J0, L9HAynn, vm::Bessel<vm::J0, float>)
EXPORT_UNARY(s, J1, EXHAynn, vm::Bessel<vm::J1, float>)
EXPORT_UNARY(s, Y0, EXHAynn, vm::Bessel<vm::Y0, float>)
EXPORT_UNARY(s, Y1, EXHAynn, vm::Bessel<vm::Y1, float>)
EXPORT_UNARY(d, J0, EXHAynn, vm::Bessel<vm::J0, double>)
EXPORT_UNARY(d, J1, EXHAynn, vm::Bessel<vm::J1, double>)
EXPORT_UNARY(d, Y0, EXHAynn, vm::Bessel<vm::Y0, double>)
EXPORT_UNARY(d, Y1, EXHAynn, vm::Bessel<vm::Y1, double>)
