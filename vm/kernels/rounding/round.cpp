// Round: to the nearest integral value, halfway cases away from zero, with the sign of x.
#include "vm/frame/exports.hpp"

namespace vm {
namespace {
template <class T>
struct Round : Unary<T> {
  using V = Vec<T>;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 2;

  V apply(V x) const {
    const V magnitude = abs(x), even = integral<nearestEven>(magnitude), rest = magnitude - even;
    // What went down to an even value from halfway has to go up after all.
    typename V::Mask halfway;
    if constexpr (single)
      halfway = _mm512_cmp_ps_mask(rest.v, V(T(0.5)).v, _CMP_EQ_OQ);  // raises the flag of subnormal arguments
    else
      halfway = equal(rest, T(0.5));
    return select(halfway, even + T(1), even) | signOf(x);
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Round, Z0HAynn, vm::Round<float>)
EXPORT_UNARY(d, Round, Z0HAynn, vm::Round<double>)
