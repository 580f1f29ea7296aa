// Abs and Arg, the distance of a complex number from 0 and its angle. See Hypotenuse and TurnedPoint for the methods
// and their errors. Nothing is reported.
#include "vm/kernels/complex/arithmetic.hpp"
#include "vm/numerics/arc_tangent.hpp"
#include "vm/numerics/hypotenuse.hpp"

namespace vm {
namespace {
// The result is real, so two vectors of z go into each vector of y. All three stages pass the
// parts on to the same Hypotenuse, whose masks decide which lanes reach the next stage.
template <class T, Accuracy A>
struct Abs : Unary<std::complex<T>, T> {
  using V = Vec<T>;
  using Z = Vec<std::complex<T>>;
  using Mask = typename V::Mask;
  static constexpr int vectors = 2;
  static constexpr Hypotenuse<T, A> hypotenuse{};

  Mask core(Z z, V& y) const { return hypotenuse.core(z.re(), z.im(), y); }
  Mask settle(Z z, V& y, Mask special) const { return hypotenuse.settle(z.re(), z.im(), y, special); }
  void special(std::complex<T> z, T& y) const { hypotenuse.special(z.real(), z.imag(), y); }
};

// Lanes that `core` marks are computed again in `settle`, and of these only the ones with a NaN go
// on to `special`.
template <class T, Accuracy A>
struct Arg : Unary<std::complex<T>, T> {
  using V = Vec<T>;
  using Z = Vec<std::complex<T>>;
  using Mask = typename V::Mask;
  static constexpr int vectors = 2;

  // The imaginary part comes first, as in atan2(y, x); swapped, the angle of i would be 0 instead
  // of pi/2.
  Mask core(Z z, V& y) const { return angleOfPoint<A, Radians>(z.im(), z.re(), y); }
  Mask settle(Z z, V& y, Mask special) const {
    // Unmarked lanes keep the angle from `core`.
    y = select(special, angleOfAnyPoint<Radians>(z.im(), z.re()), y);
    return special & (isAny<NotANumber>(z.re()) | isAny<NotANumber>(z.im()));
  }
  // One part is a NaN here, so the sum is NaN whatever the other part is, even an infinity.
  void special(std::complex<T> z, T& y) const { y = z.real() + z.imag(); }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(c, Abs, Z0LAynn, vm::Abs<float, vm::LA>)
EXPORT_UNARY(c, Abs, Z0HAynn, vm::Abs<float, vm::HA>)
EXPORT_UNARY(c, Abs, L9EPnnn, vm::Abs<float, vm::EP>)
EXPORT_UNARY(z, Abs, Z0LAynn, vm::Abs<double, vm::LA>)
EXPORT_UNARY(z, Abs, Z0HAynn, vm::Abs<double, vm::HA>)
EXPORT_UNARY(z, Abs, Z0EPnnn, vm::Abs<double, vm::EP>)
EXPORT_UNARY(c, Arg, Z0LAynn, vm::Arg<float, vm::LA>)
EXPORT_UNARY(c, Arg, Z0HAynn, vm::Arg<float, vm::HA>)
EXPORT_UNARY(c, Arg, Z0EPnnn, vm::Arg<float, vm::EP>)
EXPORT_UNARY(z, Arg, Z0LAynn, vm::Arg<double, vm::LA>)
EXPORT_UNARY(z, Arg, Z0HAynn, vm::Arg<double, vm::HA>)
EXPORT_UNARY(z, Arg, Z0EPnnn, vm::Arg<double, vm::EP>)
