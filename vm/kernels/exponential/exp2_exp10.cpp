// 2^x and 10^x; 2^x is what powers end with. 10^x = 2^k 10^r with k a multiple of 1/16, for doubles of 1/8, and r not
// negative: 2^k comes from a table and the scale instruction, 10^r - 1 from a polynomial. Powers that are numbers come
// out exactly. Worst errors: 2^x 0.541 ulp for singles and 0.685 for doubles, 10^x 0.682 and 0.783.
#include "vm/frame/exports.hpp"
#include "vm/numerics/exponential.hpp"

namespace vm {
namespace {
template <class T>
struct Exp2 : Unary<T> {
  using V = Vec<T>;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 4;
  static constexpr T ordinary = single ? 126 : 1022;
  static constexpr ExponentialRange<T> range = {.largest = single ? T(0x1.fffffep6) : T(0x1.fffffffffffffp9),
                                                .normal = -ordinary,
                                                .smallest = single ? T(-0x1.2bfffep7) : T(-0x1.0cbffffffffffp10)};

  typename V::Mask core(V x, V& y) const {
    y = exp2<HA>(x).value();
    return lessEqual(V(ordinary), abs(x));
  }
  int special(T x, T& y) const {
    return range.finish(x, y, [](T x) { return static_cast<T>(exponentialOf2(x, 0).value()); });
  }
};

template <class T>
constexpr LogarithmOf2<T> log10of2;
template <>
constexpr LogarithmOf2<float> log10of2<float> = {0x1.a934fp1f, 0x1.344136p-2f, -0x1.ec10cp-27f};
template <>
constexpr LogarithmOf2<double> log10of2<double> = {0x1.a934f0979a371p1, 0x1.34413509f79ffp-2, -0x1.9dc1da994fd21p-59};

template <class T>
struct Exp10 : Unary<T> {
  using V = Vec<T>;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 4;
  static constexpr T ordinary = single ? T(0x1.2f703p5) : T(0x1.33a7146f72a41p8);
  static constexpr ExponentialRange<T> range = {.largest = single ? T(0x1.344134p5) : T(0x1.34413509f79fep8),
                                                .normal = -ordinary,
                                                .smallest = single ? T(-0x1.693c6ap5) : T(-0x1.439b746e36b52p8)};

  typename V::Mask core(V x, V& y) const {
    constexpr int fractions = single ? 16 : 8, coefficients = single ? 3 : 7;
    const auto s = steps<fractions, towardZero>(x, log10of2<T>);
    y = s.times(polynomial(s.r, powerOf10<T, coefficients>)).value();
    return lessEqual(V(ordinary), abs(x));
  }
  int special(T x, T& y) const {
    return range.finish(x, y, [](T x) { return static_cast<T>(exponentialOf10(x).value()); });
  }

 private:
  static Exponential exponentialOf10(double x) {
    constexpr double perStep = 0x1.a934f0979a371p7;  // 64 / log10(2)
    constexpr double stepHigh = 0x1.34413509fp-8, stepLow = 0x1.e7fbcc47c4acdp-46, ln10 = 0x1.26bb1bbb55516p1;
    const double steps = nearestInteger(x * perStep);
    return exponential(steps, ((x - steps * stepHigh) - steps * stepLow) * ln10);
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Exp2, Z0HAynn, vm::Exp2<float>)
EXPORT_UNARY(d, Exp2, Z0HAynn, vm::Exp2<double>)
EXPORT_UNARY(s, Exp10, Z0HAynn, vm::Exp10<float>)
EXPORT_UNARY(d, Exp10, Z0HAynn, vm::Exp10<double>)
