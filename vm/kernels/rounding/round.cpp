// Round: to the nearest integral value, halfway cases away from zero, with the sign of x.
#include "vm/frame/exports.hpp"

namespace vm {
namespace {
template <class T>
struct Round : Unary<T, ""> {
  using V = Vec<T>;
  static constexpr int vectors = 2;

  V apply(V x) const {
    const V magnitude = abs(x), even = integral<nearestEven>(magnitude);
    // What went down to an even value from halfway has to go up after all.
    const auto halfway = equal(magnitude - even, T(0.5));
    return select(halfway, even + T(1), even) | signOf(x);
  }
};
}  // namespace
}  // namespace vm

EXPORT_UNARY(s, Round, Z0HAynn, vm::Round<float>)
EXPORT_UNARY(d, Round, Z0HAynn, vm::Round<double>)
