// NextAfter and Logb. Numbers of one sign are ordered as their bits are, so the neighbour of a number is that of its
// bits, and the next greater exponent follows the greatest significand.
#include <cmath>

#include "vm/frame/exports.hpp"

namespace vm {
namespace {
template <class T>
typename Vec<T>::Mask notNormal(Vec<T> x) {
  return isAny<Zero | Subnormal | Infinity | NotANumber>(x);
}

/// The number next to a on the side of b.
template <class T>
struct NextAfter : Binary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 2;

  Mask core(V a, V b, V& y) const {
    using Bits = typename V::Bits;
    const Mask away = less<Compare::Quiet>(abs(a), abs(b)) & (bits(signOf(a ^ b)) == Bits(0));
    y = V(select(away, bits(a) + Bits(1), bits(a) - Bits(1)));
    y = select(bits(a) == bits(b), a, y);
    return notNormal(a) | notNormal(b) | notNormal(y);
  }

  int special(T a, T b, T& y) const {
    if (std::isnan(a) || std::isnan(b)) {
      y = a - b;
      return TupStatusOk;
    }
    if (a == b) {
      y = b;
      return TupStatusOk;
    }
    using Bits = decltype(V::infinityBits);
    const Bits x = std::bit_cast<Bits>(a), z = std::bit_cast<Bits>(b), size = x & ~V::signBit;
    // Where subnormals are flushed, single precision steps from them as from zero.
    const bool fromZero = single ? a == 0 : size == 0;
    const bool away = (x ^ z) < V::signBit && size < (z & ~V::signBit);
    const Bits next = fromZero ? (z & V::signBit) + 1 : away ? x + 1 : x - 1;
    y = std::bit_cast<T>(next);
    if ((next & ~V::signBit) == V::infinityBits) return TupStatusOverflow;
    return (next & V::infinityBits) == 0 ? TupStatusUnderflow : TupStatusOk;
  }
};

/// The greatest integer e with 2^e <= |x|.
template <class T>
struct Logb : Unary<T> {
  using V = Vec<T>;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 2;

  typename V::Mask core(V x, V& y) const {
    y = exponent(x);
    return notNormal(x);
  }
  int special(T x, T& y) const {
    x = x - T(0);  // flushed where the thread asks for it
    y = std::logb(std::fabs(x));
    return x == 0 ? TupStatusDomain : TupStatusOk;
  }
};
}  // namespace
}  // namespace vm

EXPORT_BINARY(s, NextAfter, Z0HAynn, vm::NextAfter<float>)
EXPORT_BINARY(d, NextAfter, Z0HAynn, vm::NextAfter<double>)
EXPORT_UNARY(s, Logb, Z0HAynn, vm::Logb<float>)
EXPORT_UNARY(d, Logb, Z0HAynn, vm::Logb<double>)
