// What is left of a divided by b: a - n b for an integer n next to a/b, toward zero in Fmod, the nearest one in
// Remainder, of two the even one. Always exact.
//
// n comes from the reciprocal's estimate and is at most one off, which shows in the rest. Where a/b has too many bits
// for that, the elements are divided as integers.
#include <algorithm>
#include <cmath>
#include <limits>

#include "vm/frame/exports.hpp"

namespace vm {
namespace {
template <class T, bool Nearest>
struct Rest : Binary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 1;

  Mask core(V a, V b, V& y) const {
    constexpr T farthest = single ? 21 : 50;               // binary orders from b to a
    constexpr T smallest = single ? 0x1p-100f : 0x1p-967;  // rests of greater b are no subnormal numbers on the way
    const V x = abs(a), z = abs(b);
    V reciprocal = reciprocalEstimate(z);
    const Mask unfit = isAny<Zero | Infinity | Subnormal>(reciprocal);
    if constexpr (!single) reciprocal = fma(fnma(z, reciprocal, T(1)), reciprocal, reciprocal);
    const V q = x * reciprocal, quotient = fma(fnma(q, z, x), reciprocal, q);
    constexpr int direction = Nearest ? nearestEven : towardZero;
    const V r = fnma(integral<direction>(quotient), z, x);
    if constexpr (Nearest)
      y = select(less<Compare::Quiet>(z, abs(r) + abs(r)), r - (z | signOf(r)), r);
    else
      y = select(less<Compare::Quiet>(r, T(0)), r + z, r);
    y = select(equal(y, T(0)), V(T(0)), y) ^ signOf(a);
    return unfit | notLessEqual(exponent(x) - exponent(z), farthest) | less<Compare::Quiet>(z, smallest);
  }

  int special(T a, T b, T& y) const {
    if (std::isnan(a) || std::isnan(b)) {
      y = a - b;
      return TupStatusOk;
    }
    // For Fmod subnormal divisors are numbers also where the thread flushes them.
    const bool zero = Nearest ? b == 0 : bitsOfSize(b) == 0;
    if (zero || std::isinf(a)) {
      // The quotient has the other sign and raises the invalid flag.
      y = single || !Nearest ? std::numeric_limits<T>::quiet_NaN() : T(0) / T(0);
      if (!Nearest) return TupStatusSingularity;
      return zero ? TupStatusDomain : TupStatusOk;
    }
    // Subtracting 0 flushes where the thread does so. Not flushed are rests of subnormal divisors, in single precision
    // only those that are the dividend itself.
    const Bits size = bitsOfSize(b);
    const bool kept = size < Integer::leading && (!single || bitsOfSize(a) < size);
    y = std::isinf(b) ? a : kept ? byIntegers(a, b) : byIntegers(a, b) - T(0);
    return TupStatusOk;
  }

 private:
  using Bits = decltype(V::infinityBits);
  static constexpr int digits = std::numeric_limits<T>::digits;
  static Bits bitsOfSize(T x) { return std::bit_cast<Bits>(x) & ~V::signBit; }

  /// |x| as an integer times 2^(exponent - some constant). The least exponent is 1.
  struct Integer {
    static constexpr Bits leading = Bits{1} << (digits - 1);
    std::uint64_t significand;
    int exponent;
    explicit Integer(T x) {
      const Bits bits = bitsOfSize(x), fraction = bits % leading;
      exponent = std::max<int>(bits / leading, 1);
      significand = bits < leading ? fraction : fraction + leading;
    }
  };

  static T byIntegers(T a, T b) {
    auto [m, e] = Integer(a);
    auto [n, f] = Integer(b);
    if (e < f) {
      if (!Nearest || e < f - 1) return a;
      n *= 2;
      --f;
    }
    // The nearest quotient needs to know whether the one below is even.
    const std::uint64_t divisor = Nearest ? 2 * n : n;
    constexpr int room = 64 - digits - Nearest;  // bits that a rest leaves free
    for (int left = e - f; left > 0; left -= room) m = (m << std::min(left, room)) % divisor;
    const auto whole = static_cast<std::int64_t>(n);
    auto rest = static_cast<std::int64_t>(m % divisor);
    if (Nearest && 2 * rest > whole) rest -= 2 * rest < 3 * whole ? whole : 2 * whole;
    if (rest == 0) return std::copysign(T(0), a);

    const bool negative = std::signbit(a) != (rest < 0);
    m = std::abs(rest);
    const int shift = std::min(std::countl_zero(m) - (64 - digits), f - 1);
    const Bits bits = (static_cast<Bits>(f - shift - 1) << (digits - 1)) + static_cast<Bits>(m << shift);
    return std::bit_cast<T>(negative ? bits | V::signBit : bits);
  }
};
template <class T>
using Fmod = Rest<T, false>;
template <class T>
using Remainder = Rest<T, true>;
}  // namespace
}  // namespace vm

EXPORT_BINARY(s, Fmod, Z0HAynn, vm::Fmod<float>)
EXPORT_BINARY(d, Fmod, Z0HAynn, vm::Fmod<double>)
EXPORT_BINARY(s, Remainder, Z0HAynn, vm::Remainder<float>)
EXPORT_BINARY(d, Remainder, Z0HAynn, vm::Remainder<double>)
