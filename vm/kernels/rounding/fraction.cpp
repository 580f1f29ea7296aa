// Frac and Modf: the fraction is x less its integral part; every zero has the sign of x.
#include <cmath>

#include "vm/frame/exports.hpp"

namespace vm {
namespace {
template <class T>
struct Split {
  using V = Vec<T>;
  using Mask = typename V::Mask;

  static Mask split(V x, V& whole, V& fraction) {
    whole = integral<towardZero>(x);
    fraction = (x - whole) | signOf(x);
    return bits(abs(x)) >= V::infinityBits;
  }
  // The sum makes a signalling NaN quiet and says so.
  static T fractionOfSpecial(T x) { return std::isnan(x) ? x + x : std::copysign(T(0), x); }
};

template <class T>
struct Frac : Unary<T>, Split<T> {
  using V = Vec<T>;
  static constexpr int vectors = 2;

  typename V::Mask core(V x, V& y) const {
    V whole;
    return Frac::split(x, whole, y);
  }
  void special(T x, T& y) const { y = Frac::fractionOfSpecial(x); }
};

template <class T>
struct Modf : TwoResults<T>, Split<T> {
  using V = Vec<T>;
  static constexpr int vectors = 2;

  typename V::Mask core(V x, V& whole, V& fraction) const { return Modf::split(x, whole, fraction); }
  void special(T x, T& whole, T& fraction) const {
    fraction = Modf::fractionOfSpecial(x);
    whole = std::isnan(x) ? fraction : x;
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Frac, Z0HAynn, vm::Frac<float>)
EXPORT_UNARY(d, Frac, Z0HAynn, vm::Frac<double>)
EXPORT_TWO_RESULTS(s, Modf, Z0HAynn, vm::Modf<float>)
EXPORT_TWO_RESULTS(d, Modf, Z0HAynn, vm::Modf<double>)
