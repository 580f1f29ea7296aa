// e^x. x = k ln 2 + r with k a multiple of 1/16 in single and 1/8 in double precision, and r from 0 to one such part of
// ln 2. 2^k comes from a table in a register and the scale instruction, e^r - 1 from a polynomial: of degree 3 in
// single and 7 in double precision, for EP of degree 1 and 4.
//
// Worst errors, over all floats and those found in doubles:
//   single   HA 0.731 ulp at -0x1.0bed02p-13,          LA 2.60 at 0x1.61b5c2p+6,           EP 2^-12.1
//   double   HA 0.757 ulp at -0x1.4900c6c2223f5p-22,   LA 1.119 at -0x1.e8f2158a72d6ap-1,  EP 2^-32.6
#include "vm/frame/exports.hpp"
#include "vm/numerics/exponential.hpp"

namespace vm {
namespace {
/// Smaller |x| give normal results without further care: 126 ln 2 and 1021 ln 2.
template <class T>
constexpr T ordinary = 0x1.61da04cbafe44p9;
template <>
constexpr float ordinary<float> = 0x1.5d589ep6f;

template <class T>
constexpr ExponentialRange<T> range = {
    .largest = 0x1.62e42fefa39efp9, .normal = -0x1.6232bdd7abcd2p9, .smallest = -0x1.74910d52d3051p9};
template <>
constexpr ExponentialRange<float> range<float> = {
    .largest = 0x1.62e42ep6f, .normal = -ordinary<float>, .smallest = -0x1.9fe368p6f};

/// e^x in single-precision steps, for LA and EP. The last factor of a tiny result is applied on its own, so that it is
/// rounded into the subnormal range only once.
float expByPolynomial(float x) {
  constexpr float log2e = 0x1.715476p0f, ln2High = 0x1.62e4p-1f, ln2Low = 0x1.7f7d1cp-20f, integers = 0x1.8p23f;
  constexpr float c0 = 0x1.000002p0f, c2 = 0x1.fffd0ap-2f, c3 = 0x1.55538cp-3f, c4 = 0x1.57636cp-5f,
                  c5 = 0x1.12a1dep-7f;
  const float n = x * log2e + integers - integers;
  const float r = (x - n * ln2High) - n * ln2Low;
  const float p = c0 + r * (c0 + r * (c2 + r * (c3 + r * (c4 + r * c5))));
  const auto power = [](float n) { return std::bit_cast<float>((static_cast<int>(n) + 127) << 23); };
  if (x < -ordinary<float>) return p * power(n + 60) * 0x1p-60f;
  return n < 128 ? p * power(n) : p * power(127) * 2;
}

template <class T>
T expByTable(T x) {
  return static_cast<T>(exponential(static_cast<double>(x)).value());
}

template <class T, Accuracy A>
struct Exp : Unary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 4;
  static constexpr bool silentSpecials = true;

  Mask core(V x, V& y) const {
    y = exponential<A>(x);
    return lessEqual(V(ordinary<T>), abs(x));
  }
  Mask settle(V x, V& y, Mask special) const {
    y = range<T>.bound(x, y);
    return special;
  }
  int special(T x, T& y) const {
    if constexpr (single && A != HA)
      return range<T>.finish(x, y, expByPolynomial);
    else
      return range<T>.finish(x, y, expByTable<T>);
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Exp, Z0LAynn, vm::Exp<float, vm::LA>)
EXPORT_UNARY(s, Exp, Z0HAynn, vm::Exp<float, vm::HA>)
EXPORT_UNARY(s, Exp, Z0EPnnn, vm::Exp<float, vm::EP>)
EXPORT_UNARY(d, Exp, Z0LAynn, vm::Exp<double, vm::LA>)
EXPORT_UNARY(d, Exp, Z0HAynn, vm::Exp<double, vm::HA>)
EXPORT_UNARY(d, Exp, Z0EPnnn, vm::Exp<double, vm::EP>)
