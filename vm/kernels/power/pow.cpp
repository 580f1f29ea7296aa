// a^b, and the same for a >= 0 alone. See vm/numerics/power.hpp for the method.
// Worst errors in ulps of 2·10^7 singles and as many doubles: LA 1.02 and 1.05, HA 0.55 and 0.70, EP 257 and 2.1e7.
#include <bit>
#include <cmath>
#include <type_traits>

#include "vm/frame/exports.hpp"
#include "vm/numerics/power.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct OfTwoArrays : Binary<T> {
  using V = Vec<T>;
  using Mask = typename V::Mask;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 4;

  Mask core(V a, V b, V& y) const { return power<A>(a, b, y); }
};

template <class T, Accuracy A>
struct Pow : OfTwoArrays<T, A> {
  using typename OfTwoArrays<T, A>::V;
  using typename OfTwoArrays<T, A>::Mask;

  Mask settle(V a, V b, V& y, Mask special) const { return settlePower<A>(a, b, y, special); }
  int special(T a, T b, T& y) const {
    const int status = power(a, b, y);
    return status == TupStatusUnderflow ? TupStatusOk : status;
  }
};

/// The operation powr of IEEE 754: it knows no negative a, no 0^0, no infinity^0 and no 1^infinity.
template <class T, Accuracy A>
struct Powr : OfTwoArrays<T, A> {
  using typename OfTwoArrays<T, A>::V;
  using typename OfTwoArrays<T, A>::Mask;

  Mask settle(V a, V b, V& y, Mask special) const {
    const Mask zero = special & isAny<Zero>(a) & less<Compare::Quiet>(T(0), b);
    y = select(zero, T(0), y);
    return special & ~zero;
  }
  int special(T a, T b, T& y) const {
    using Word = std::remove_const_t<decltype(V::signBit)>;
    const T size = std::fabs(a);
    const bool zero = std::bit_cast<Word>(size) == 0;  // not a subnormal number that counts as one
    const bool negative = std::signbit(a) && !(zero && !std::isnan(b));
    if (std::isnan(a) || negative || (b == 0 && (zero || std::isinf(a))) || (a == 1 && !std::isfinite(b))) {
      y = T(0) / T(0);
      return negative && !std::isnan(a) ? TupStatusDomain : TupStatusOk;
    }
    const int status = power(size, b, y);
    return zero ? TupStatusOk : status;
  }
};
}  // namespace
}  // namespace vm

EXPORT_BINARY(s, Pow, Z0LAynn, vm::Pow<float, vm::LA>)
EXPORT_BINARY(s, Pow, Z0HAynn, vm::Pow<float, vm::HA>)
EXPORT_BINARY(s, Pow, Z0EPnnn, vm::Pow<float, vm::EP>)
EXPORT_BINARY(d, Pow, Z0LAynn, vm::Pow<double, vm::LA>)
EXPORT_BINARY(d, Pow, Z0HAynn, vm::Pow<double, vm::HA>)
EXPORT_BINARY(d, Pow, Z0EPnnn, vm::Pow<double, vm::EP>)
EXPORT_BINARY(s, Powr, Z0LAynn, vm::Powr<float, vm::LA>)
EXPORT_BINARY(s, Powr, Z0HAynn, vm::Powr<float, vm::HA>)
EXPORT_BINARY(s, Powr, Z0EPnnn, vm::Powr<float, vm::EP>)
EXPORT_BINARY(d, Powr, Z0LAynn, vm::Powr<double, vm::LA>)
EXPORT_BINARY(d, Powr, Z0HAynn, vm::Powr<double, vm::HA>)
EXPORT_BINARY(d, Powr, Z0EPnnn, vm::Powr<double, vm::EP>)
