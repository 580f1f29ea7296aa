// a / b. HA leaves it to the processor. LA and EP multiply with a reciprocal: the processor's estimate of 14 bits times
// 1 + e + e² + …, e being what b times the estimate lacks of 1.
// Worst errors found: LA 1.51 ulp in single and 1.49 in double precision, EP 2^-14 and 2^-41.
#include "vm/frame/exports.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct Div : Binary<T> {
  using V = Vec<T>;
  static constexpr bool single = V::count == 16;
  static constexpr int vectors = 4;
  static constexpr int terms = (single ? 0 : 2) + (A == EP ? 0 : single ? 1 : 2);  // of the series behind the 1

  typename V::Mask core(V a, V b, V& y) const {
    if constexpr (A == HA) {
      y = a / b;
      return isAny<Zero>(b);
    }
    V reciprocal = reciprocalEstimate(b);
    const auto special = isAny<Zero | Infinity | Subnormal>(reciprocal);
    if constexpr (terms > 0) {
      const V e = fnma(b, reciprocal, T(1));
      V series = e;
      for (int i = 1; i < terms; ++i) series = fma(e, series, e);
      reciprocal = fma(series, reciprocal, reciprocal);
    }
    y = a * reciprocal;
    return special;
  }
  int special(T a, T b, T& y) const {
    y = a / b;
    return b == 0 ? TupStatusSingularity : TupStatusOk;
  }
};
}  // namespace
}  // namespace vm

EXPORT_BINARY(s, Div, Z0LAynn, vm::Div<float, vm::LA>)
EXPORT_BINARY(s, Div, Z0HAynn, vm::Div<float, vm::HA>)
EXPORT_BINARY(s, Div, Z0EPnnn, vm::Div<float, vm::EP>)
EXPORT_BINARY(d, Div, Z0LAynn, vm::Div<double, vm::LA>)
EXPORT_BINARY(d, Div, Z0HAynn, vm::Div<double, vm::HA>)
EXPORT_BINARY(d, Div, Z0EPnnn, vm::Div<double, vm::EP>)
